/*
 * Puts script drafts through the validator with a working QuickJS engine and type checker, so that
 * only the tool table is made up. Both are shared by the table-driven cases and closed once at the
 * end. A draft passes the grant check, the type check and a trial run in this order, and the
 * expected lists show which of them stopped it.
 */
import { afterAll, expect, test } from "vitest";
import type { ToolDefinition } from "../tools/tool-registry.ts";
import { toGrant } from "./grants.ts";
import { QuickJsSandbox } from "./quickjs-sandbox.ts";
import { ScriptChecker } from "./script-checker.ts";
import { createScriptValidator } from "./script-validator.ts";

const engine = new QuickJsSandbox();
const checker = new ScriptChecker();
afterAll(() => Promise.all([engine.close(), checker.close()]));

const text = { type: "string" };
/**
 * Only the schemas matter here. "weather" has an answer schema, so its answers are typed and
 * sampled, while "odd-name" has none and answers null in the trial run.
 */
const tools: Record<string, Partial<ToolDefinition>> = {
  weather: {
    inputSchema: { type: "object", properties: { city: text }, required: ["city"] },
    outputSchema: {
      type: "object",
      properties: { degrees: { type: "number" } },
      required: ["degrees"],
    },
  },
  "odd-name": { inputSchema: { type: "object" } },
};
const validate = createScriptValidator({
  engine,
  check: checker.check,
  lookupTool: (name) => tools[name],
});

/**
 * The cases write grants in the input form, such as doc_types, and toGrant converts them. Cases
 * that leave out grant or params pass undefined, which selects the defaults.
 */
const draft = (source: string, grant: object = {}, paramsSchema = {}) =>
  validate({ name: "s", description: "d", paramsSchema, source, grant: toGrant(grant) });

/**
 * These must give neither problems nor warnings, so the trial run has to succeed too. The params
 * case throws unless the sample for an integer is 1.
 */
const good = [
  {
    name: "types are taken out",
    source: "const n: number = 1;\nreturn n;",
    compiled: "    const n = 1;\n    return n;",
  },
  {
    name: "a caught error and untyped answers need no types",
    source:
      'try { const all = await tools["odd-name"](); return all?.map((one) => one.title) } catch (e) { return e.message }',
    grant: { tools: ["odd-name"] },
  },
  {
    name: "a tool's answer is known from its schema",
    source: 'return (await tools.weather({ city: "Oslo" })).degrees.toFixed(1)',
    grant: { tools: ["weather"] },
  },
  {
    name: "params have the shape of their schema",
    source: "if (params.count !== 1) throw 1; return params.count.toFixed()",
    params: { type: "object", properties: { count: { type: "integer" } }, required: ["count"] },
  },
  {
    name: "documents are made up",
    source:
      'const { id } = await tools.store_create({ type: "habit", title: "Run" }); return (await tools.store_get({ id }))!.title',
    grant: { doc_types: ["habit"] },
  },
];
for (const { name, source, grant, params, compiled } of good) {
  test(name, async () => {
    const { problems, warnings, compiledSource } = await draft(source, grant, params);
    expect([...problems, ...warnings]).toEqual([]);
    // The four spaces in the expected text come from the function that is wrapped around a script
    // for compiling.
    if (compiled) expect(compiledSource).toBe(compiled);
  });
}

/**
 * The first source is broken as well, yet only its grant is reported, because the validator
 * returns before the type check. The endless loop is a problem and not a warning because its
 * source never mentions params.
 */
const bad = [
  {
    name: "an unknown tool stops all else",
    source: "return (",
    grant: { tools: ["no_tool"] },
    problems: ['grant names unknown tool "no_tool" — remove it or use a registered tool name'],
  },
  {
    name: "a missing argument is named by its line",
    source: "const a = 1;\nreturn tools.weather({});",
    grant: { tools: ["weather"] },
    problems: [expect.stringMatching(/^line 2: .*city/)],
  },
  {
    name: "other types are not granted",
    source: 'return tools.store_list({ type: "note" })',
    grant: { doc_types: ["habit"] },
    problems: [expect.stringContaining('"note"')],
  },
  {
    name: "without a grant there are no tools",
    source: 'return tools.store_list({ type: "note" })',
    problems: [expect.stringContaining("name the document types under the grant's doc_types")],
  },
  {
    name: "a loop does not end",
    source: "for (;;) {}",
    problems: [expect.stringMatching(/-limit\): .* limit exceeded/)],
  },
  {
    name: "files of this computer stay unread",
    source: 'const a: typeof import("/etc/hostname") = 1 as any; return a',
    problems: [expect.stringContaining("Cannot find module")],
  },
];
for (const { name, source, grant, problems } of bad) {
  test(name, async () => {
    expect(await draft(source, grant)).toEqual({ problems, warnings: [] });
  });
}

// The made-up answer holds no JSON, so parsing it fails although the script may work with a real
// one. The pattern also fixes the order: failure, console lines, then the advice.
test("a failure on a made-up answer is only a warning", async () => {
  const source =
    'console.log("asking"); return JSON.parse((await tools.fetch({ url: "https://a.example/x" })).text)';
  const { problems, warnings } = await draft(source, { network: ["a.example"] });
  expect(problems).toEqual([]);
  expect(warnings).toEqual([
    expect.stringMatching(/^dry-run failed \(compile\).*\nconsole\.log: asking\nIt is saved\. /),
  ]);
});

// Uses a checker of its own, as a limit of 1 ms would spoil the other cases. Both checks start
// together, so each must get its own answer when time runs out.
test("a check that does not end is a problem of the script", async () => {
  const hasty = new ScriptChecker({ limitMs: 1 });
  const late = { problems: ["the type check did not end — write simpler types"] };
  expect(await Promise.all([hasty.check("return 1", ""), hasty.check("return 2", "")])).toEqual([
    late,
    late,
  ]);
  await hasty.close();
  // After closing, a check has to reject and not wait for ever.
  await expect(hasty.check("return 1", "")).rejects.toThrow("the workspace has been closed");
});
