/*
 * Runs scripts in engines on worker threads and checks what the host gets back: the value or the
 * kind of error, the console lines, and the calls that reached its functions. Tables of scripts
 * become one test per row, first for values, then for failures and for scripts that try to use up
 * time or memory. Single tests follow for what needs its own setup, such as late answers, closing
 * and memory. Most tests share one sandbox, so a thread may serve several of them, and anything
 * that one script left behind could show in a later one.
 */
import { afterAll, expect, test, vi } from "vitest";
import { PluginError } from "../lib/errors.ts";
import { QuickJsSandbox } from "./quickjs-sandbox.ts";
import type { HostFunction, SandboxLimits, SandboxRequest } from "./types.ts";

const sandbox = new QuickJsSandbox();
afterAll(() => sandbox.close());

/**
 * One tool for each way in which a host function can behave. `refuse` rejects with a PluginError,
 * which comes back as permanent, and `fail` with a plain Error, which doesn't. `hang` never
 * settles, so only the time limit for a call ends it. `nothing` answers undefined, which reaches
 * the script as null.
 */
const api = new Map<string, HostFunction>([
  ["echo", async (input) => input],
  ["nothing", async () => undefined],
  ["refuse", async () => Promise.reject(new PluginError("not allowed"))],
  ["fail", async () => Promise.reject(new Error("connection lost"))],
  ["hang", () => new Promise(() => {})],
  ["huge", async () => "x".repeat(200 * 1024 * 1024)],
]);

/**
 * `rest` is spread last, so a test can put its own `api` in place of the shared one.
 */
const run = (source: string, rest: Partial<SandboxRequest> = {}) =>
  sandbox.run({ source, api, ...rest });

/**
 * For a script that unexpectedly succeeds, this gives its value, so the failed comparison shows
 * what came back.
 */
async function errorOf(source: string, limits?: Partial<SandboxLimits>) {
  const result = await run(source, { limits });
  return result.ok ? { value: result.value } : result.error;
}

/**
 * Scripts that must succeed. In the row with the Set and the Map, both become lists because they
 * leave the engine, one in the result and one as the input of echo: `new Map([['b', 2]])` arrives
 * as `[["b", 2]]`. In the next row the script calls JSON.stringify itself, so its replacer still
 * sees a real Map. The last row ends the async function around the script and opens another, whose
 * 2 is the result.
 */
const values = [
  { name: "nothing returned is no value", source: "", value: undefined },
  {
    name: "an object is copied out",
    source: "return { a: [1, 'b', null] }",
    value: { a: [1, "b", null] },
  },
  {
    name: "what a Set or a Map holds is copied out too",
    source: "return [new Set(['a']), await tools.echo(new Map([['b', 2]]))]",
    value: [["a"], [["b", 2]]],
  },
  {
    name: "a script writes a Map as JSON in its own way",
    source:
      "return JSON.stringify(new Map([['b', 2]]), (_, v) => v instanceof Map ? Object.fromEntries(v) : v)",
    value: '{"b":2}',
  },
  { name: "params are at hand", source: "return params.n + 1", params: { n: 1 }, value: 2 },
  {
    name: "a tool without an argument gets null, and nothing answered is null",
    source: "return [await tools.echo(), await tools.nothing()]",
    value: [null, null],
  },
  {
    name: "a failed call can be caught",
    source: "try { await tools.fail() } catch (e) { return e.message }",
    value: "tool fail failed: connection lost",
  },
  {
    name: "calls run side by side",
    source: "return Promise.all([1, 2, 3].map((n) => tools.echo(n)))",
    value: [1, 2, 3],
  },
  {
    name: "params that look like code stay text",
    source: "return params",
    params: "`});\u2028${1}'\"",
    value: "`});\u2028${1}'\"",
  },
  {
    name: "the script may close its own wrapper",
    source: "return 1 })(); (async () => { return 2",
    value: 2,
  },
];
for (const { name, source, value, params } of values) {
  test(name, async () => {
    // A script that returns nothing has a result without the key `value`. Expecting `value:
    // undefined` would ask for that key, so only `ok` is compared then.
    expect(await run(source, { params })).toMatchObject({
      ok: true,
      ...(value !== undefined && { value }),
    });
  });
}

/**
 * Scripts that must fail, with the kind that the host sees. `JSON.parse('')` fails only while the
 * script runs, yet counts as `compile`, just like source that can't be read. A message begins with
 * the name of the error unless that is plain "Error": "TypeError: no", but only "no".
 */
const failures = [
  { source: "return (", kind: "compile" },
  { source: "JSON.parse('')", kind: "compile" },
  { source: "throw new Error('no')", kind: "runtime", message: "no" },
  { source: "throw new TypeError('no')", kind: "runtime", message: "TypeError: no" },
  { source: "throw 'text'", kind: "runtime", message: "text" },
  { source: "throw null", kind: "runtime", message: "null" },
  {
    source: "await new Promise(() => {})",
    kind: "runtime",
    message: "script is waiting on a promise that can never settle",
  },
  { source: "await tools.refuse()", kind: "host-call", message: "tool refuse failed: not allowed" },
  { source: "await tools.fail()", kind: "host-call", permanent: false },
  {
    source: "const a = {}; a.a = a; return a",
    kind: "runtime",
    message: /^the result cannot be returned: .*circular/,
  },
];
// Failures are expected to be permanent unless a row says otherwise, as the one for `tools.fail()`
// does, whose plain Error might not happen again.
for (const { source, kind, message, permanent = true } of failures) {
  test(`${source} ends as ${kind}`, async () => {
    const error = await errorOf(source);
    expect(error).toMatchObject({ kind, permanent });
    // Rows without a message check only the kind. A pattern needs `stringMatching`, because
    // `toHaveProperty` compares for equality.
    if (message)
      expect(error).toHaveProperty(
        "message",
        typeof message === "string" ? message : expect.stringMatching(message),
      );
  });
}

// Each of these scripts has to end with a message, and the host must stay responsive all the time.
const short = { cpuMs: 300, wallMs: 20_000, hostCallTimeoutMs: 1_000 };
/** Using up all memory takes time of its own, on a busy machine more than the scripts above get. */
const patient = { cpuMs: 20_000 };
/**
 * `error` is matched in part, so a row names only what is certain. Where either of two limits can
 * be reached first, a pattern accepts both: endless promises may use up the time or the memory.
 * The search through 2 ** 53 - 1 places may never let the engine check its limits. Then the host's
 * own timer ends it, after 1,500 ms of wall time and 1,000 ms of grace.
 */
const attacks: {
  name: string;
  source: string;
  error: object;
  limits?: Partial<SandboxLimits>;
}[] = [
  {
    name: "an endless loop",
    source: "for (;;);",
    error: { kind: "cpu-limit", message: "CPU limit exceeded" },
  },
  {
    name: "an endless loop that catches",
    source: "for (;;) try { for (;;); } catch {}",
    error: { kind: "cpu-limit" },
  },
  {
    name: "a loop inside the engine that never asks",
    source: "Array.prototype.indexOf.call({ length: 2 ** 53 - 1 }, 1)",
    error: { kind: expect.stringMatching(/^(cpu|wall)-limit$/) },
    limits: { wallMs: 1_500 },
  },
  {
    name: "a slow regular expression",
    source: "/^(a+)+$/.test('a'.repeat(40) + 'b')",
    error: { kind: "cpu-limit" },
  },
  {
    name: "endless promises",
    source: "const next = () => Promise.resolve().then(next); await next()",
    error: { kind: "cpu-limit" },
  },
  {
    name: "endless promises all at once",
    source: "for (;;) Promise.resolve().then(() => {})",
    error: { kind: expect.stringMatching(/^(cpu|memory)-limit$/) },
  },
  {
    name: "endless memory",
    source: "const a = []; for (;;) a.push(new Array(1e5).fill(1))",
    error: { kind: "memory-limit", message: "out of memory" },
    limits: patient,
  },
  {
    name: "endless buffers",
    source: "const a = []; for (;;) a.push(new Uint8Array(1e7))",
    error: { kind: "memory-limit" },
    limits: patient,
  },
  {
    name: "deep recursion",
    source: "const f = () => f(); f()",
    error: { kind: "runtime", message: expect.stringContaining("stack overflow") },
  },
  {
    name: "a huge input",
    source: "await tools.echo('x'.repeat(18e6))",
    error: { kind: "runtime", message: expect.stringContaining("the input of echo is too large") },
  },
  {
    name: "a deep result",
    source: "let a = 1; for (let n = 0; n < 1e5; n++) a = [a]; return a",
    error: { kind: "runtime", message: expect.stringContaining("stack overflow") },
  },
  {
    name: "deep data",
    source: "JSON.parse('['.repeat(1e6))",
    error: { kind: expect.anything(), message: expect.anything() },
  },
  {
    name: "a huge result",
    source: "return 'x'.repeat(18e6)",
    error: { kind: "runtime", message: expect.stringContaining("too large") },
  },
  {
    name: "a huge error",
    source: "throw 'x'.repeat(2e7)",
    error: { kind: "runtime", message: "x".repeat(2000) },
  },
  {
    name: "an error that writes itself",
    source: "Object.prototype.toJSON = () => ({ message: 'x'.repeat(2e6) }); throw new Error('no')",
    error: { kind: "runtime", message: "no" },
  },
  {
    name: "a huge answer",
    source: "return (await tools.huge()).length",
    error: { message: expect.stringMatching(/memory|large/) },
  },
  {
    name: "a result that never ends being written",
    source: "return { toJSON() { for (;;); } }",
    error: { kind: "cpu-limit" },
  },
  {
    name: "an error that never ends being read",
    source: "throw { get message() { for (;;); } }",
    error: { kind: "cpu-limit" },
  },
  {
    name: "calls without end",
    source: "for (;;) tools.echo('x'.repeat(1000))",
    error: { kind: expect.stringMatching(/-limit$/) },
  },
  {
    name: "calls without end that wait",
    source: "for (;;) await tools.echo(1)",
    error: { kind: expect.stringMatching(/-limit$/) },
    limits: { wallMs: 1_500 },
  },
  {
    name: "work that goes on behind an answer until the time is up",
    source: "(async () => { for (;;) await tools.echo(1); })(); return 'done'",
    error: { kind: expect.stringMatching(/-limit$/) },
    limits: { wallMs: 1_500 },
  },
  {
    name: "a tool that never answers",
    source: "await tools.hang()",
    error: {
      kind: "host-call",
      permanent: false,
      message: "tool hang failed: tool hang timed out after 1000ms",
    },
  },
  { name: "a tool that does not exist", source: "await tools.other()", error: { kind: "runtime" } },
  {
    name: "reaching for the host",
    source: "return require('fs')",
    error: { kind: "runtime", message: "ReferenceError: 'require' is not defined" },
  },
  { name: "modules", source: "return await import('fs')", error: { kind: "runtime" } },
  {
    name: "changing the tools",
    source: "'use strict'; tools.more = 1",
    error: { kind: "runtime" },
  },
];
for (const { name, source, error, limits } of attacks) {
  test(`${name} ends in a sentence`, async () => {
    // The limits of a row replace single entries of `short`. With `{ wallMs: 1_500 }` the script
    // gets 300 ms of CPU time, 1,500 ms in all and 1,000 ms for each call; `patient` raises only
    // the CPU time, to 20,000 ms.
    expect(await errorOf(source, { ...short, ...limits })).toMatchObject(error);
  });
}

test("a script can read far more than its memory holds, one piece after another", async () => {
  // 150 pieces of 500,000 characters make the 75,000,000 that are expected below. Only the length
  // is kept, so each piece can be freed before the next arrives. If inputs or answers stayed in
  // the engine, the memory limit would end the run.
  const source = `
    let length = 0;
    for (let n = 0; n < 150; n++) length += (await tools.echo("x".repeat(500_000))).length;
    return length;`;
  expect(await run(source, { limits: { cpuMs: 60_000, wallMs: 60_000 } })).toMatchObject({
    value: 75_000_000,
  });
});

test("the host goes on while a script loops", async () => {
  let beats = 0;
  // This timer shares its thread with the test. If the script ran there too, the timer couldn't
  // fire during the 300 ms of the loop.
  const beat = setInterval(() => beats++, 1);
  await errorOf("for (;;);", short);
  clearInterval(beat);
  // Far fewer beats than 300 ms allow, so that a busy machine passes too.
  expect(beats).toBeGreaterThan(5);
});

test("what a script changes in its engine is gone with it, and fools nobody", async () => {
  // Each change hits something that the code around the script could rely on: inherited
  // properties, `join` for console lines, `stringify` for results, `then` for waiting and the name
  // of an error. The returned object has a key of its own named `__proto__`, which must not become
  // a prototype on the host.
  const tricks = `
    Object.prototype.permanent = true; Array.prototype.join = () => "joined";
    JSON.stringify = () => "{}"; Promise.prototype.then = () => 1; Error.prototype.name = "SyntaxError";
    console.log("a", { b: 1 });
    return JSON.parse('{"__proto__": {"polluted": true}}');`;
  const result = await run(tricks);
  // The line of the console is right only if the prelude uses the `join` and `stringify` that it
  // saved before the script ran.
  expect(result).toMatchObject({ ok: true, console: [{ level: "log", text: 'a {"b":1}' }] });
  // `toHaveProperty` also finds inherited properties, so a new empty object shows whether the
  // host's own Object.prototype was changed.
  expect({}).not.toHaveProperty("polluted");
  expect({}).not.toHaveProperty("permanent");
  // The next script may well run in the same thread. It sees an unchanged `join` and no
  // `permanent`, which needs a new set of built-ins for each script.
  expect(await run("return [typeof JSON.parse('{}').permanent, [1, 2].join()]")).toMatchObject({
    value: ["undefined", "1,2"],
  });
  // The host's functions are handed to the prelude as arguments, so a script must find none of
  // them by name among its globals.
  expect(
    await run(
      "return Object.getOwnPropertyNames(globalThis).filter((n) => /host|call|std|os|worker|process/i.test(n))",
    ),
  ).toMatchObject({ value: [] });
});

// Both ends come right after the loop, before any answer can have arrived. A script that throws
// must not take back the calls it has already made.
test("what a script asks for is done, also when it doesn't wait for it", async () => {
  for (const end of ["return 1", "throw new Error('enough')"]) {
    const made: unknown[] = [];
    const own = new Map<string, HostFunction>([["make", async (n) => void made.push(n)]]);
    await run(`for (let n = 0; n < 100; n++) tools.make(n); ${end}`, { api: own });
    // The host begins these calls one per turn, so some may start only after `run` has resolved.
    // That is why the list is waited for. It must hold 0 to 99 in the order of the calls.
    await vi.waitFor(() => expect(made).toEqual(Array.from({ length: 100 }, (_, n) => n)), 60_000);
  }
});

/**
 * In each of these, the script's own code is over while work that it began still has calls to
 * make: in a function without `await`, in async callbacks of `forEach`, and behind timers of 50
 * ms.
 */
const unawaited = [
  "async function main() { for (const n of [1, 2, 3]) await tools.make(n); } main();",
  "[1, 2, 3].forEach(async (n) => { await tools.echo(n); await tools.make(n); }); return 'made';",
  "const pause = () => new Promise((end) => setTimeout(end, 50)); (async () => { for (const n of [1, 2, 3]) { await pause(); await tools.make(n); } })();",
];
for (const source of unawaited) {
  test(`no half of the work is left out: ${source.slice(0, 40)}`, async () => {
    const made: unknown[] = [];
    const own = new Map([...api, ["make", async (n: unknown) => void made.push(n)] as const]);
    expect(await run(source, { api: own })).toMatchObject({ ok: true });
    // Checked at once, without waiting: the run may only resolve when the work behind the script
    // is done. A run that ended with the script's last line would leave a part of 1, 2, 3 out.
    expect(made).toEqual([1, 2, 3]);
  });
}

/**
 * What the engine says about `({}).user.name`, with the name of the error in front.
 */
const NO_NAME = "TypeError: cannot read property 'name' of undefined";
/**
 * Pairs of a script and the message it must end with; without a second entry, it is the one from
 * `tools.refuse()`. Some only look as if they waited. `await` on a list doesn't wait for the
 * promises in it. `Promise.all` waits for the objects `{ n, made }`, but not for `made` inside
 * them. In the row with `catch`, the refusal is dealt with and the error thrown while doing so is
 * the one that counts.
 */
const failing = [
  ["async function main() { await tools.echo(1); await tools.refuse(); } main();"],
  ["(async () => { await tools.echo(1); ({}).user.name; })()\nreturn 1", NO_NAME],
  ["[1].forEach(async () => ({}).user.name);", NO_NAME],
  ["new Map([[1, 2]]).forEach(async () => { await tools.refuse(); }); return 'done'"],
  ["const all = [1]; if (all) all.map(async () => ({}).user.name)", NO_NAME],
  ["const work = tools.refuse(); return 'begun'"],
  ["const all = await [1, 2].map(async () => { await tools.refuse(); }); return all.length"],
  ["return Promise.all([1].map(async (n) => ({ n, made: tools.refuse() })))"],
  ["const all = []; all.push(tools.refuse()); return all.length"],
  [
    "return [1].map(async () => { try { await tools.refuse(); } catch { ({}).user.name; } }).length",
    NO_NAME,
  ],
  ["void (async () => tools.refuse())()"],
  ["setTimeout(() => ({}).user.name, 1);", NO_NAME],
] as const;
for (const [source, text = "tool refuse failed: not allowed"] of failing) {
  test(`what fails behind the script's back is a failure of its run: ${source}`, async () => {
    // The run fails even where the script has returned something, such as 'done' or 'begun': the
    // failure takes the place of the value.
    expect(await run(source)).toMatchObject({ ok: false, error: { message: text } });
  });
}

test("a failure that the script deals with is not told", async () => {
  // Waiting with `await`, `catch` or `allSettled` marks a promise as dealt with. In the last two
  // lines the first failure leaves the `try`, so nobody ever waits for the second promise. It
  // still isn't told, because it is in one group with a failure that was waited for.
  const source = `
    const refused = tools.refuse()
    tools.refuse().catch(() => {})
    try { await refused } catch {}
    await Promise.allSettled([1, 2].map(() => tools.refuse()))
    const both = [tools.refuse(), tools.refuse()]
    try { await both[0]; await both[1] } catch {}
    try { for (const one of [1, 2].map(async () => tools.refuse())) await one } catch {}`;
  // Both parts are needed. The first failure that nobody waited for would make the run fail, and
  // further ones would appear as error lines in the console.
  expect(await run(source)).toMatchObject({ ok: true, console: [] });
});

test("a limit on time that was not reached holds nobody up", async () => {
  const source = `
    const late = new Promise((_, reject) => setTimeout(() => reject(new Error("late")), 20_000));
    return Promise.race([tools.echo(1), late]);`;
  const result = await run(source);
  expect(result).toMatchObject({ value: 1 });
  // The timer runs for 20 s. A run that waited for it would take twice as long as is allowed here.
  expect(result.stats.wallMs).toBeLessThan(10_000);
});

test("an answer that comes after its script's end reaches no other script", async () => {
  // A sandbox of its own, so that the thread of the first script is the idle one that the second
  // script takes.
  const alone = new QuickJsSandbox();
  const answers: ((value: string) => void)[] = [];
  const asking = new Map<string, HostFunction>([
    ...api,
    ["ask", () => new Promise((resolve) => answers.push(resolve))],
  ]);
  const first = "return Promise.race([tools.ask(), tools.echo(1)])";
  const limits = { wallMs: 6_000 };
  expect(await alone.run({ source: first, api: asking, limits })).toMatchObject({ value: 1 });
  const second = alone.run({ source: "return tools.ask()", api: asking });
  // Once both scripts have asked, `answers[0]` belongs to the ended one and `answers[1]` to the
  // one that is running.
  await vi.waitFor(() => expect(answers).toHaveLength(2), 60_000);
  answers[0]!("for the first");
  // Gives a wrongly delivered answer time to arrive. The second script would then return "for the
  // first".
  await new Promise((resolve) => setTimeout(resolve, 50));
  answers[1]!("for the second");
  expect(await second).toMatchObject({ value: "for the second" });
  await alone.close();
});

test("more scripts than threads take turns", async () => {
  // These runs have no group, so 16 can have a place at once and the other 24 wait. Each returns
  // its own number, which would show an answer that went to the wrong script.
  const all = await Promise.all(
    Array.from({ length: 40 }, (_, n) => run(`return await tools.echo(${n})`)),
  );
  expect(all.map((result) => result.ok && result.value)).toEqual(all.map((_, n) => n));
});

test("closing ends what runs and what waits for its turn", async () => {
  const closing = new QuickJsSandbox();
  // 20 runs for 16 places: most hang in a thread, and four are still in the queue when the sandbox
  // closes. Both sorts must reject with the same message, while a run that resolved would add ""
  // to the set.
  const runs = Array.from({ length: 20 }, () =>
    closing.run({ source: "await tools.hang()", api }).then(
      () => "",
      (error: Error) => error.message,
    ),
  );
  await new Promise((resolve) => setTimeout(resolve, 100));
  await closing.close();
  expect(new Set(await Promise.all(runs))).toEqual(new Set(["the workspace has been closed"]));
});

test("what the engines held is given back, however they ended", async () => {
  const ends = [
    "return 1",
    "throw 1",
    "return (",
    "await new Promise(() => {})",
    "for (;;) tools.nothing()",
  ];
  // The resident size covers the whole process, so it includes what the engines hold in other
  // threads, which the size of the main heap would not.
  const before = process.memoryUsage().rss;
  for (let n = 0; n < 30; n++) {
    // Each of the five ends gets its turn six times. The endless one reaches its CPU limit, which
    // costs it its thread; after the others the thread is used again, so there the engine itself
    // has to give its memory back.
    await run(`const held = new Uint8Array(4e7); ${ends[n % ends.length]}`, {
      limits: { cpuMs: 50 },
    });
  }
  // If this memory weren't freed, it would be more than a gigabyte.
  expect(process.memoryUsage().rss - before).toBeLessThan(600 * 1024 * 1024);
});
