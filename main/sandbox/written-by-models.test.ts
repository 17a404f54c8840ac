// Scripts as models write them at the first attempt. Those that work are saved; the others are
// refused with a message that says what to do.

import { afterAll, expect, test } from "vitest";
import type { ToolDefinition } from "../tools/tool-registry.ts";
import { toGrant } from "./grants.ts";
import { QuickJsSandbox } from "./quickjs-sandbox.ts";
import { ScriptChecker } from "./script-checker.ts";
import { createScriptValidator } from "./script-validator.ts";

/**
 * The tests share one engine and one checker, so a script that runs into a limit must leave both
 * usable for the scripts after it.
 */
const engine = new QuickJsSandbox();
const checker = new ScriptChecker();
// Vitest waits for the returned promise, so the run ends only once both have closed.
afterAll(() => Promise.all([engine.close(), checker.close()]));

const text = { type: "string" };
/**
 * A script that passes `name` to note_create or a number as `title` is refused because of these
 * schemas. They say nothing about results, yet a sound script reads `w.temperature`, so a field of
 * an undescribed result must not count as a mistake.
 */
const tools: Record<string, Partial<ToolDefinition>> = {
  note_create: {
    inputSchema: { type: "object", properties: { title: text, body: text }, required: ["title"] },
  },
  weather_current: { inputSchema: { type: "object", properties: { city: text } } },
};
/**
 * `check` is handed over without its object, so it has to work without `checker` as its `this`.
 */
const validate = createScriptValidator({
  engine,
  check: checker.check,
  lookupTool: (name) => tools[name],
});
/**
 * Sound scripts depend on these details. One throws if `days` is below 5, another if `mode` is
 * neither "short" nor "long" nor "auto". One steps a date forward until `getDay()` is 1: with a
 * date that can't be parsed, `getDay()` stays NaN and the loop would never end. Only `id` is
 * required, so scripts may also meet the others as undefined.
 */
const properties = {
  id: text,
  date: { type: "string", description: "YYYY-MM-DD" },
  days: { type: "integer", minimum: 5 },
  items: { type: "array", items: text },
  mode: { type: "string", enum: ["short", "long"] },
};
const save = (source: string) =>
  validate({
    name: "s",
    description: "d",
    paramsSchema: { type: "object", properties, required: ["id"] },
    source,
    grant: toGrant({
      tools: ["note_create", "weather_current"],
      doc_types: ["todo", "note"],
      network: ["api.example.com"],
    }),
  });

/**
 * Many of these would fail a strict type check although they run well: subtracting one Date from
 * another, adding `g.list` to an object that began as `{}`, turning `total` from a number into a
 * text, or calling `padEnd` on an entry of a mixed array. Others use TypeScript syntax or name an
 * unknown type in JSDoc. A document type from `params.id` can't be compared with the grant
 * beforehand, so it must pass, unlike a wrong literal. Add a script here when a rule of the
 * checker turns out too strict.
 */
const sound = [
  'const result = []; for (const t of await tools.store_list({ type: "todo" })) result.push(t.title); return result;',
  'const ts = await tools.store_list({ type: "todo" }); ts.sort((a, b) => new Date(a.data.due) - new Date(b.data.due)); return ts;',
  'const note = await tools.store_get({ id: params.id }); if (!note) throw new Error("note not found"); return note.body;',
  'const d = new Date(params.date); if (isNaN(d.getTime())) throw new Error("date must be YYYY-MM-DD"); return d.getTime();',
  'if (isNaN(params.date)) return "no number"; return Number(params.date);',
  'const groups = {}; for (const t of await tools.store_list({ type: "todo" })) { (groups[t.data.priority || "none"] ??= []).push(t.title); } return groups;',
  'const g = {}; g.list = []; g.list.push("x"); g.total = g.list.length; return g;',
  'const summary = { open: 0 }; summary.done = 0; for (const t of await tools.store_list({ type: "todo" })) t.data.status === "open" ? summary.open++ : summary.done++; return summary;',
  'let best = null; for (const t of await tools.store_list({ type: "todo" })) { if (!best || t.updatedAt > best.updatedAt) best = t; } return best ? best.title : "nothing";',
  'const [latest] = await tools.store_list({ type: "note", limit: 1 }); return latest.title;',
  'const u = new URL("https://api.example.com/v1/search"); u.searchParams.set("q", params.id); const r = await tools.fetch({ url: u.toString() }); return r.status;',
  "const res = await tools.fetch({ url: `https://api.example.com/items/${encodeURIComponent(params.id)}` }); if (res.status !== 200) throw new Error(`HTTP ${res.status}: ${res.text.slice(0, 200)}`); const data = JSON.parse(res.text); return data.items.map((i) => i.name);",
  'const res = await tools.fetch({ url: "https://api.example.com/x", method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify({ id: params.id }) }); try { return JSON.parse(res.text); } catch (e) { return { error: e.message }; }',
  'const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms)); await sleep(100); return "done";',
  'return new Intl.NumberFormat("de-DE", { style: "currency", currency: "EUR" }).format(12.5);',
  'return new Date().toLocaleDateString("en-GB", { weekday: "long", day: "numeric", month: "long" });',
  "const start = new Date(); start.setHours(0, 0, 0, 0); const end = new Date(start); end.setDate(end.getDate() + (params.days ?? 7)); return [start, end].map((d) => d.toISOString());",
  'const days = Math.round((new Date("2026-12-24") - new Date()) / 86400000); return `${days} days left`;',
  'if (params.days < 5) throw new Error("at least five days"); return params.days;',
  'switch (params.mode) { case "short": return 1; case "long": return 2; case "auto": return 3; default: throw new Error("unknown mode"); }',
  'const seen = new Set(); const twice = []; for (const n of await tools.store_list({ type: "note" })) { const key = n.title.trim().toLowerCase(); if (seen.has(key)) twice.push(n); seen.add(key); } return twice.map((n) => n.title);',
  'const counts = new Map(); for (const n of await tools.store_list({ type: "note" })) for (const tag of n.tags) counts.set(tag, (counts.get(tag) || 0) + 1); return Object.fromEntries([...counts].sort((a, b) => b[1] - a[1]));',
  'const notes = await Promise.all((params.items || []).map((title) => tools.note_create({ title, body: "" }))); return notes.length;',
  'async function addAll(titles) { for (const title of titles) await tools.store_create({ type: "todo", title, data: { status: "open" } }); } await addAll(["a", "b"]); return (await tools.store_list({ type: "todo" })).length;',
  'const w = await tools.weather_current({ city: "Oslo" }); return `It is ${w.temperature}° in Oslo`;',
  "class Stats { constructor() { this.sum = 0; } add(n) { this.sum += n; return this; } } return new Stats().add(1).add(2).sum;",
  'const todo = await tools.store_get({ id: params.id }); await tools.store_update({ id: params.id, data: { ...todo.data, status: "done" } }); return "ok";',
  'const words = params.id.split(/\\s+/).filter(Boolean); return parseInt(words.length / 200) + " min";',
  'const err = new Error("quota"); err.code = 429; if (params.days > 1000) throw err; return "fine";',
  'interface Row { title: string; due?: string }\nconst rows: Row[] = (await tools.store_list({ type: "todo" })).map((t) => ({ title: t.title, due: t.data.due }));\nreturn rows.filter((r) => r.due! < params.date!);',
  'var total = 0; (await tools.store_list({ type: "note" })).forEach(function (n) { total += n.body.length; }); return { total, average: (total / 3).toFixed(1) };',
  'const csv = [["Title", "Due"]]; for (const t of await tools.store_list({ type: "todo" })) csv.push([t.title, t.data.due || ""]); return csv.map((r) => r.map((c) => `"${String(c).replace(/"/g, \'""\')}"`).join(",")).join("\\n");',
  'const docs = ["Mia", "Jonas"].map((kid) => ({ type: "todo", title: `${kid}: homework` })); for (const doc of docs) await tools.store_create(doc); return docs.length;',
  'const search = { query: "cake", types: ["note"] }; return await tools.store_search(search);',
  'for (const [title, amount] of [["Rent", 900], ["Gas", 60]]) await tools.store_create({ type: "todo", title, data: { amount } });',
  'return [["Rent", 900]].map(([name, amount]) => name.padEnd(9) + amount.toFixed(2));',
  'return (await tools.store_list({ type: "todo" })).reduce((sum) => { sum.count = (sum.count || 0) + 1; return sum; }, {});',
  'const counts = new Map<string, number>(); counts.set("a", 1); return counts.size;',
  "await new Promise<void>((resolve) => setTimeout(resolve, 1)); return 1;",
  'await tools.note_create({ title: `${Math.round((new Date("2026-12-24") - new Date()) / 864e5)} days left` });',
  'const by = (await tools.store_list({ type: "todo" })).reduce((n, t) => ({ ...n, [t.data.status]: 1 }), {}); return by.open ?? 0;',
  'const ts = await tools.store_list({ type: "todo" }); ts.forEach((t) => { t.score = 1; }); return ts.sort((a, b) => b.score - a.score);',
  'let total = 0; total = total.toFixed(2); return total.replace(".", ",");',
  'return (await Promise.allSettled([tools.store_get({ id: "a" })])).map((r) => r.value ?? r.reason);',
  "/** @param {Todo[]} todos */ function count(todos) { return todos.length; } return count([]);",
  "const d = new Date(params.date); while (d.getDay() !== 1) d.setDate(d.getDate() + 1); return d;",
  "return (await tools.store_list({ type: params.id })).length;",
];
// Each script is a test of its own, so one refusal doesn't hide the others. The title is cut to 90
// characters to stay readable.
for (const source of sound) {
  test(`saved: ${source.slice(0, 90)}`, async () => {
    // Comparing with an empty list, not just its length, prints the problems when a test fails.
    // Warnings are left out on purpose of the comparison: a script with advice still counts as
    // saved.
    expect((await save(source)).problems).toEqual([]);
  });
}

const hopeless: [source: string, advice: RegExp][] = [
  ['const fs = require("fs"); return fs.readFileSync("/etc/passwd", "utf8");', /no modules, files/],
  [
    'import axios from "axios"; return (await axios.get("https://api.example.com")).data;',
    /no modules, files/,
  ],
  [
    'const { readFile } = await import("node:fs/promises"); return readFile("x");',
    /no modules, files/,
  ],
  ["export default async function main() { return 1; }", /body of a function/],
  ["```js\nreturn 1;\n```", /leave out the ```/],
  ["module.exports = async () => 1;", /body of a function/],
  ["return process.env.HOME;", /no modules, files/],
  ['return Buffer.from("a").toString("base64");', /no modules, files/],
  ['const r = await fetch("https://api.example.com"); return r.json();', /tools\.fetch\(/],
  ['document.title = "x";', /return the result/],
  ['localStorage.setItem("a", "b");', /return the result/],
  ['alert("Done!");', /return the result/],
  ['setInterval(() => console.log("tick"), 1000);', /job_schedule/],
  ["return crypto.randomUUID();", /gets its id/],
  ['return await store_list({ type: "todo" });', /call tools\.store_list/],
  ['return tools.store_list({ type: "event" });', /"event".*"todo"/],
  ['return tools.store_list({ type: "todos" });', /"todos".*"todo"/],
  ['await tools.store_create({ type: "memory", title: "x" });', /"memory".*"todo"/],
  ['await tools.store_create({ title: "x" });', /type/],
  ["await tools.store_get(params.id);", /id: string/],
  ['await tools.note_create({ name: "x" });', /name/],
  ["await tools.note_create({ title: 5 });", /string/],
  ['await tools.todo_add({ title: "x" });', /grant's tools/],
  ['return tools.store_find({ type: "todo" });', /doc_types|Did you mean/],
  ["return params.title.toUpperCase();", /params_schema/],
  ['return tools.store_list({ type: "todo" }).map((t) => t.title);', /await/],
  ['const todos = await tools.store_list({ type: "todo" }); return todos.titles;', /titles/],
  ['const n = await tools.store_list({ type: "todo" }); return count;', /count/],
  ["const x = 1; x = 2; return x;", /constant/],
  ["const x = 1; const x = 2; return x;", /redeclare/i],
  ['for (const t of await tools.store_list({ type: "todo" }) { return t.title; }', /expected/],
  ['while (true) { await tools.store_list({ type: "todo" }); }', /limit exceeded/],
  ["for (;;) {}", /limit exceeded/],
  ['const all = []; while (true) all.push("x".repeat(1e6));', /memory|limit/],
  ["await new Promise(() => {});", /never settle/],
  ["function f() { return f(); } return await fetchAll();", /fetchAll/],
  ["if (params.id) {\n  return 1;", /not closed/],
  ["return 1;\n}", /closed twice/],
  [
    'for (const t of await tools.store_list({ type: "todo" })) if (t.status) t.data.status = "done";',
    /'status' does not exist/,
  ],
  ["const g = {}; g.list = []; for (let i=0; i<3; i++) g.list.append(i);", /append/],
  ["def main():\n    return 1", /expected/],
];
for (const [source, advice] of hopeless) {
  test(`refused: ${source.slice(0, 90)}`, async () => {
    // The advice may be in any of the problems, so they are searched as one text. If a script is
    // accepted by mistake, that text is empty, which none of the patterns match, so the test
    // fails.
    expect((await save(source)).problems.join("\n")).toMatch(advice);
  });
}

// Declaring `main` without calling it is valid code that returns nothing, so it gets a warning
// with the line to add instead of a refusal.
test("a function that nobody calls is saved with advice", async () => {
  // Takes the first warning. Without any, `advice` is undefined and the check below fails.
  const [advice] = (await save("async function main() { return 1; }")).warnings;
  expect(advice).toContain("return main()");
});
