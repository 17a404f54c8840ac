/*
 * Checks how a conversation is condensed, cut and counted, on small transcripts whose positions
 * and sizes can be worked out by hand. Whole contexts go through prepare, which notes what reached
 * the summarizer, and replies of the model through summaryOf, which also checks the request.
 * Neither calls a real model.
 */
import { expect, test } from "vitest";
import type { TaskMessage } from "../../shared/agent.ts";
import {
  COMPACTION,
  estimateMessageTokens,
  estimateTokens,
  fitWindow,
  summarizeWith,
  prepareContext,
} from "./compaction.ts";
import type { ChatRequest, CompactionRecord, CompactionSummary } from "./types.ts";

const empty: CompactionSummary = {
  goal: "",
  approach: "",
  decisions: [],
  constraints: [],
  corrections: [],
  entities: [],
  openQuestions: [],
  state: "",
};

/**
 * A transcript with a system prompt and a question, then a call with its result for each output.
 */
function aTranscript(outputs: string[]): TaskMessage[] {
  // With the system prompt at 0, turn n has its reply at 2n + 1 and its output at 2n + 2, which
  // the expected positions rest on.
  return [
    { role: "system", content: "S" },
    ...outputs.flatMap((content, turn): TaskMessage[] => [
      { role: "assistant", content: `reply ${turn}` },
      { role: "tool", content, tool_call_id: `c${turn}` },
    ]),
  ];
}

function prepare(
  messages: TaskMessage[],
  records: CompactionRecord[] = [],
  summary: Partial<CompactionSummary> = {},
  overrides: Partial<Parameters<typeof prepareContext>[0]> = {},
) {
  const folded: string[] = [];
  // By default just the pause triggers compaction: 900,000 ms is exactly this mode's idle limit,
  // and the window is far too large for these transcripts to fill.
  const prepared = prepareContext({
    messages,
    records,
    config: COMPACTION["aggressive-squash"],
    windowTokens: 1e6,
    lastMessageAtMs: -900_000,
    nowMs: 0,
    summarize: async (input) => {
      folded.push(...input.messages.map((message) => message.content ?? ""));
      return { ...empty, ...summary };
    },
    ...overrides,
  });
  return prepared.then((result) => ({ ...result, folded }));
}

test("each generation folds in only what has aged since, and repeats no fact", async () => {
  const messages = aTranscript(["0", "1", "2", "3", "4"]);
  const first = await prepare(messages, [], { constraints: ["a", " "], corrections: ["b", "a"] });
  // Replies stand at 1, 3, 5, 7 and 9. The last four stay, so positions 1 and 2 are folded.
  expect(first.folded).toEqual(["reply 0", "0"]);
  expect(first.compaction!.record.promotedFrozen).toEqual(["a", "b"]);

  const again = await prepare(messages, [first.compaction!.record]);
  // The pause is still long enough, but the boundary is still 3 and the record covers up to 2, so
  // nothing has aged.
  expect([again.compaction, again.messages]).toEqual([undefined, first.messages]);

  const longer = aTranscript(["0", "1", "2", "3", "4", "5"]);
  const facts = { decisions: ["b", "c"] };
  const second = await prepare(longer, [first.compaction!.record], facts);
  expect(second.folded).toEqual(["reply 1", "1"]);
  // The sixth reply moves the boundary to 5, and "b" is already frozen by the first record.
  expect(second.compaction!.record).toMatchObject({
    gen: 2,
    coveredThroughSeq: 4,
    promotedFrozen: ["c"],
  });
});

test("large outputs give way to a stub, except in the latest turns", async () => {
  const outputs = ["x", "é".repeat(100), "y".repeat(199), "z".repeat(300), "z".repeat(300)];
  const { compaction, messages } = await prepare(aTranscript(outputs));
  // Position 4 has 100 characters but 200 bytes, which just reaches the limit, and 6 is one byte
  // short. The last two turns, from 7 on, are spared.
  expect(compaction!.record.elidedSeqs).toEqual([4]);
  expect(messages.map((message) => message.content)).toContain(
    "[output elided — 200B, expand_result(message_id=4)]",
  );
});

test("an output longer than the window does not end the conversation, and costs no other one", () => {
  const messages = aTranscript(["short", "z".repeat(5_000_000), "y".repeat(90_000)]);
  const fitting = fitWindow(messages, 128_000);
  const tokens = fitting.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
  expect(tokens).toBeLessThan(128_000 * 0.9);
  // Uncut messages come back as the same objects. The limit is halved down to 262,144 characters,
  // which leaves the 90,000 of the third output alone.
  expect(fitting.filter((message, at) => message !== messages[at])).toEqual([
    expect.objectContaining({ content: expect.stringMatching(/^z+\n\[cut off: .* of 5000000 /) }),
  ]);
});

test("what the tools have said since the question is cut last, so that it can be answered", () => {
  const question: TaskMessage = { role: "user", content: "When does the hut open?" };
  const summary: TaskMessage = { role: "user", content: "s".repeat(2_000) };
  const messages = [summary, question, ...aTranscript(["o".repeat(2_000)])];
  const fitting = fitWindow(messages, 400, question);
  expect(estimateTokens(fitting)).toBeLessThan(400);
  // The limit for outputs pauses at 1,024 while other texts shrink further. Without the question
  // as an argument, this output would shrink with them.
  expect(fitting.at(-1)?.content?.length).toBeGreaterThan(1_000);
});

test("an output is not cut in the middle of an emoji, which servers refuse", () => {
  // Each tulip takes two UTF-16 units, and the dot moves the pairs to odd offsets, so a cut at a
  // power of two would split one.
  const fitting = fitWindow(aTranscript([`.${"🌷".repeat(500_000)}`]), 128_000);
  expect(fitting.every(({ content }) => content?.isWellFormed() ?? true)).toBe(true);
});

test.each([
  ["nothing", { lastMessageAtMs: 0 }, undefined],
  ["a full window", { windowTokens: 1 }, "high-water"],
  ["a cold cache", { cacheTtlMs: 5, lastMessageAtMs: -5 }, "cache-expiry"],
  ["a pause", {}, "idle"],
])("%s decides", async (_name, overrides, reason) => {
  // Five turns leave at least one to fold; with nothing aged, no reason would be reported.
  const { compaction } = await prepare(aTranscript(["0", "1", "2", "3", "4"]), [], {}, overrides);
  expect(compaction?.reason).toBe(reason);
});

test("an image counts the same whatever its size", () => {
  const image = { mediaType: "image/png", data: "x".repeat(9999) };
  // 5 / 4 is rounded up to 2, then come 4 for the message and 1,500 for the image.
  expect(estimateMessageTokens({ role: "user", content: "12345", attachments: [image] })).toBe(
    1506,
  );
});

test.each([
  ["fenced", '```json\n{"state":"s","goal":4,"decisions":["d",5]}\n```'],
  ["inside prose", 'Here: {"state":"s","decisions":["d"]} as asked.'],
])("a summary %s is read", async (_name, content) => {
  // The goal 4 has the wrong type and becomes empty, while the 5 is dropped without losing "d".
  expect(await summaryOf(content)).toEqual({ ...empty, state: "s", decisions: ["d"] });
});

test("without a usable summary the earlier state is carried forward", async () => {
  const state = "(summary unavailable — prior state carried forward)";
  // With no previous summary, the first user message becomes the goal.
  expect(await summaryOf("no")).toEqual({ ...empty, goal: "Find it", state });
  const previous = { ...empty, goal: "g", entities: ["e"], state: "old" };
  expect(await summaryOf(new Error("down"), previous)).toEqual({ ...previous, state });
});

async function summaryOf(content: string | Error, previous: CompactionSummary | null = null) {
  const requests: ChatRequest[] = [];
  const client = {
    complete: async (request: ChatRequest) => {
      requests.push(request);
      if (content instanceof Error) throw content;
      const usage = { prompt_tokens: 0, completion_tokens: 0 };
      return { choices: [{ message: { content }, finish_reason: "stop" }], usage };
    },
  };
  const summary = await summarizeWith(
    client,
    "m",
  )({
    previous,
    messages: [{ role: "user", content: "Find it" }],
  });
  const asked = requests[0]!.messages[1]!.content as string;
  expect(asked.endsWith("NEW MESSAGES TO FOLD IN:\n[user]\nFind it")).toBe(true);
  expect(asked.includes("PREVIOUS SUMMARY (JSON):\n{")).toBe(previous !== null);
  return summary;
}
