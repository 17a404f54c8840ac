/*
 * Runs calls through a registry of stub tools and checks the text that a model gets back, how
 * often the tool ran, and in which order outcomes are reported. The later tests leave calls aside:
 * they check the parameter schemas offered to model servers and the rewriting of instants in a
 * text. Most stubs are called "probe" and count or log their runs, since an outcome alone doesn't
 * show whether a tool ran again.
 */
import { describe, expect, test } from "vitest";
import { toLocalIso } from "../../shared/time.ts";
import type { JsonSchema, ToolCall } from "../../shared/agent.ts";
import { PluginError } from "../lib/errors.ts";
import { localizeTimestamps, ToolRegistry, type ToolDefinition } from "./tool-registry.ts";

/**
 * Without delays, the tests of failing tools go through all their tries at once.
 */
const fast = { baseDelayMs: 0, jitterMs: 0 };

function aTool(execute: ToolDefinition["execute"], fields: Partial<ToolDefinition> = {}) {
  return { name: "probe", description: "", execute, ...fields };
}

/**
 * All calls share the id "c1", so a test that tells calls apart does it by their arguments.
 */
function aCall(text = "{}", name = "probe"): ToolCall {
  return { id: "c1", type: "function", function: { name, arguments: text } };
}

describe("what the model reads of a call", () => {
  const fail = (error: unknown) => async () => Promise.reject(error);
  const circular: Record<string, unknown> = {};
  circular.self = circular;

  // Each row holds a title, the tool, the arguments as the model wrote them, and the expected
  // content. Empty arguments become {}, but the text "null" is valid JSON and reaches the tool as
  // null.
  const cases: [string, ToolDefinition["execute"], string, string][] = [
    ["a text as it is", async () => "plain", "{}", "plain"],
    ["nothing as null", async () => undefined, "{}", "null"],
    ["a value as JSON", async (input) => input, '{"a":[1]}', '{"a":[1]}'],
    ["empty arguments as an empty object", async (input) => input, "", "{}"],
    ["null arguments as null", async (input) => input, "null", "null"],
    ["broken arguments", async () => 1, "{", '{"error":"tool arguments are not valid JSON"}'],
    [
      "a refusal",
      fail(new PluginError("no such note")),
      "{}",
      '{"error":"tool failed (permanent): no such note"}',
    ],
    [
      "a thrown object with the flag",
      fail(Object.assign(new Error("no"), { permanent: true })),
      "{}",
      '{"error":"tool failed (permanent): no"}',
    ],
    ["a failure", fail("odd"), "{}", '{"error":"tool failed (exhausted retries): odd"}'],
  ];
  test.each(cases)("%s", async (_name, execute, text, content) => {
    const outcome = await new ToolRegistry([aTool(execute)]).executeCall(aCall(text), "t", fast);
    expect(outcome.content).toBe(content);
    // No successful row returns a text that begins like an error, so the content alone tells which
    // ok to expect.
    expect(outcome.ok).toBe(!content.startsWith('{"error"'));
  });

  // The circular result fails only after the tool has finished. Writing it as JSON happens outside
  // the retries, so the tool isn't run again for it.
  test("an unknown tool and a result without a JSON form are told, not thrown", async () => {
    const registry = new ToolRegistry([aTool(async () => circular)]);
    expect(await registry.executeCall(aCall("{}", "gone"), "t")).toEqual({
      callId: "c1",
      toolName: "gone",
      content: expect.stringContaining("unknown tool: gone"),
      ok: false,
    });
    expect((await registry.executeCall(aCall(), "t")).content).toContain("cannot be written");
  });
});

test("a failing call is tried four times", async () => {
  let runs = 0;
  const attempts: number[] = [];
  const execute = async () => {
    runs++;
    throw new Error("busy");
  };
  const onRetry = (_call: ToolCall, notice: { attempt: number }) => attempts.push(notice.attempt);

  await new ToolRegistry([aTool(execute)]).executeCall(aCall(), "t", fast, { onRetry });
  // Four runs have three retries between them, counted from 0. The last failure gets no notice,
  // because no try follows it.
  expect([runs, attempts]).toEqual([4, [0, 1, 2]]);
});

test("what acts is tried again only when it certainly hasn't acted", async () => {
  // A refused connection means that the request never reached the other side, so repeating it
  // can't act twice. A 502 is an answer from a server, and the work behind it may have been done.
  const unheard = new Error("fetch failed", { cause: { code: "ECONNREFUSED" } });
  for (const [error, runs] of [
    [unheard, 4],
    [new Error("502"), 1],
  ] as const) {
    let ran = 0;
    const execute = async () => {
      ran++;
      throw error;
    };
    const registry = new ToolRegistry([aTool(execute, { runsOnce: true })]);
    const { content } = await registry.executeCall(aCall(), "t", fast);
    expect(ran).toBe(runs);
    expect(content.includes("may have acted")).toBe(runs === 1);
  }
});

test("outcomes are told as they end and returned in call order", async () => {
  const wait = aTool(async (input) => {
    const { ms } = input as { ms: number };
    await new Promise((resolve) => setTimeout(resolve, ms));
    return ms;
  });
  // The first call takes 30 ms and the second 1 ms, so the second ends first. It is told first,
  // yet stays second in the returned list.
  const calls = [30, 1].map((ms) => aCall(JSON.stringify({ ms })));
  const told: string[] = [];
  const tell = (outcome: { content: string }) => void told.push(outcome.content);
  const registry = new ToolRegistry([wait]);

  const outcomes = await registry.executeBatch(calls, "t", tell);
  expect(outcomes.map((outcome) => outcome.content)).toEqual(["30", "1"]);
  expect(told).toEqual(["1", "30"]);
});

test("a call that stands twice in a reply is made once", async () => {
  let timers = 0;
  const start = aTool(async () => void timers++);
  // Calls are the same if name and arguments match. The second "5" gets an outcome without
  // reaching the tool, so "5" and "6" make two runs.
  const calls = [aCall("5"), aCall("5"), aCall("6")];
  const registry = new ToolRegistry([start]);
  const outcomes = await registry.executeBatch(calls, "t", () => {});
  expect(timers).toBe(2);
  expect(outcomes[1]?.content).toContain("not done again");
});

test("a call that only writes is told before the next one starts", async () => {
  const log: string[] = [];
  const write = aTool(async (input) => void log.push(`write ${String(input)}`));
  const calls = ["1", "2"].map((text) => aCall(text));
  const tell = () => void log.push("stored");
  await new ToolRegistry([write]).executeBatch(calls, "t", tell);
  // If both calls started together, the two writes would come first in the log, and a process that
  // ended then would leave both unreported.
  expect(log).toEqual(["write 1", "stored", "write 2", "stored"]);
});

test("nobody waits for a tool after a stop, and it is not tried again", async () => {
  const stop = new AbortController();
  let fail = (_: Error) => {};
  let runs = 0;
  // The promise stays open until the test calls fail, which stands for a tool that ignores the
  // signal.
  const hanging = aTool(() => new Promise((_resolve, reject) => (runs++, (fail = reject))));
  const registry = new ToolRegistry([hanging]);
  const call = () => registry.executeCall(aCall(), "t", fast, {}, stop.signal);
  const running = call();
  stop.abort();
  expect((await running).content).toContain("stopped before the tool answered");
  expect((await call()).content).toContain("stopped before this call");
  // The late error reaches the retry loop after the stop. Each try checks the signal before it
  // runs the tool, so the count stays at 1. The short wait gives a wrong second run time to show
  // up.
  fail(new Error("late"));
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(runs).toBe(1);
});

const text = { type: "string" };
/**
 * The schemas are malformed or unusual on purpose. An unknown type such as "age" becomes {}, which
 * allows anything, a list gets the items it lacks, and keywords with a value of the wrong kind are
 * dropped. The properties of alternative forms are merged into one object.
 */
const written: [what: string, inputSchema: unknown, parameters: object][] = [
  ["nothing", undefined, {}],
  ["types alone", { properties: { name: "string", age: "age" } }, { name: text, age: {} }],
  [
    "a list of anything",
    { properties: { a: { type: "array" } } },
    { a: { type: "array", items: {} } },
  ],
  [
    "a word in the place of a list",
    { required: "a", properties: { a: { ...text, required: true, enum: "x|y" } } },
    { a: text },
  ],
  [
    "one of several forms",
    { anyOf: [{ properties: { a: text } }, { properties: { b: text } }], properties: { c: text } },
    { a: text, b: text, c: text },
  ],
];
for (const [what, inputSchema, properties] of written) {
  test(`model servers take the parameters of a tool that asks for ${what}`, () => {
    const tool = aTool(async () => 1, { inputSchema: inputSchema as JsonSchema });
    const [offered] = new ToolRegistry([tool]).toChatTools();
    expect(offered?.function.parameters).toEqual({ type: "object", properties });
  });
}

describe("instants in a result", () => {
  const instant = "2024-06-01T13:00:00.000Z";
  // Computed rather than written out, so that the tests pass in any time zone.
  const local = toLocalIso(new Date(instant));

  test.each([
    `{"at":"${instant}"}`,
    `at ${instant}.`,
    `${instant},${instant}`,
    `line\n(${instant})`,
    `"text ${instant}\\nmore"`,
    `"text\\n\\n${instant} ${instant}"`,
  ])("%s is put on the user's clock", async (text) => {
    expect(await localizeTimestamps(text)).toBe(text.replaceAll(instant, local));
  });

  // The first three are parts of a longer word or number, and the next three lack an offset with a
  // colon. The last one has the right form, but there is no month 13, so the text is put back as
  // it was.
  test.each([
    `x${instant}`,
    `${instant}7`,
    `${instant}.5`,
    "2024-06-01T13:00:00+0200",
    "2024-06-01",
    "2024-06-01T13:00",
    "2024-13-01T13:00Z",
  ])("%s stays", async (text) => expect(await localizeTimestamps(text)).toBe(text));
});
