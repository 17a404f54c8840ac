/*
 * Checks how the assistant's steps are built in both phases of a run and then joined.
 * `reasoningArrived` grows the live list piece by piece, `groupRailBlocks` rebuilds turns from
 * stored messages, and `mergeTrail` puts stored results into the live steps. Call ids are repeated
 * on purpose, because matching by id alone would mix up results.
 */
import { expect, test } from "vitest";
import type { TaskMessage } from "../../shared/agent.ts";
import {
  endsWithoutAnswer,
  groupRailBlocks,
  mergeTrail,
  reasoningArrived,
  thinkLabel,
  type WorkStep,
} from "./work-steps.ts";

function reply(...calls: [id: string, args: string][]): TaskMessage {
  return {
    role: "assistant",
    content: null,
    tool_calls: calls.map(([id, args]) => ({
      id,
      type: "function",
      function: { name: `tool-${id}`, arguments: args },
    })),
  };
}
const result = (id: string, content: string): TaskMessage => ({
  role: "tool",
  tool_call_id: id,
  content,
});

test("each call keeps its own result, good or bad, also when ids come again and results out of order", () => {
  const blocks = groupRailBlocks([
    { role: "user", content: "go" },
    reply(["a", '{"x":1}'], ["b", "{}"]),
    result("b", "B1"),
    result("a", "A1"),
    reply(["a", "{}"], ["lost", "{}"]),
    result("a", '{"error":"no event"}'),
    { role: "assistant", content: "done" },
    { role: "user", content: null },
  ]);
  // The second "a" must not take "A1" from the first. Arguments are put before a result unless
  // they are "{}", so "b" shows just "B1". A null user message becomes an empty string.
  expect(blocks).toMatchObject([
    { kind: "user", content: "go" },
    {
      kind: "assistant",
      answer: "done",
      steps: [
        { result: '→ {"x":1}\n\n← A1' },
        { status: "done", result: "B1" },
        { status: "failed" },
        { callId: "lost" },
      ],
    },
    { kind: "user", content: "" },
  ]);
  // `toMatchObject` accepts extra properties, so the missing result needs a check of its own.
  expect((blocks[1] as { steps: WorkStep[] }).steps[3]).not.toHaveProperty("result");
});

test("an answer written beside the last call stays, and a turn without any word is told", () => {
  const end: TaskMessage = { role: "assistant", content: null };
  const messages: TaskMessage[] = [
    { role: "user", content: "What and when?" },
    { ...reply(["a", "{}"]), content: "Tomorrow. I noted it." },
    result("a", "ok"),
    end,
    { role: "user", content: "Thanks" },
    end,
  ];
  // User blocks have no `answer` and give false. The first empty ending takes the words written
  // beside the call; the second finds none since "Thanks" and gives "".
  const answers = groupRailBlocks(messages).map((block) => "answer" in block && block.answer);
  expect(answers).toEqual([false, "Tomorrow. I noted it.", false, ""]);
  expect(messages.filter((_, at) => endsWithoutAnswer(messages, at))).toEqual([end]);
});

test("the trail keeps its order, thoughts and failures, and takes the stored results", () => {
  const tool = (status: "running" | "failed"): WorkStep => ({
    id: status,
    kind: "tool",
    callId: "a",
    name: "t",
    status,
  });
  // Both calls share the id "a", so results are handed out in order: "one" to the first, "two" to
  // the second. The live "failed" outweighs the stored "done", and the running call becomes done.
  const trail: WorkStep[] = [
    { id: "w0", kind: "think", text: "hm", active: true },
    tool("failed"),
    tool("running"),
  ];
  const stored = ["one", "two"].map((text) => ({
    id: "a",
    kind: "tool" as const,
    callId: "a",
    name: "t",
    status: "done" as const,
    result: text,
  }));
  expect(mergeTrail(stored, trail)).toMatchObject([
    { text: "hm", active: false },
    { status: "failed", result: "one" },
    { status: "done", result: "two" },
  ]);
});

test("a new reply's thoughts begin a new step", () => {
  const id = () => "w";
  let steps = reasoningArrived([], { delta: "one", reset: true }, id);
  steps = reasoningArrived(steps, { delta: " more", reset: false }, id);
  // `reset` marks a new reply: it ends the open thought and starts another instead of extending
  // "one more".
  steps = reasoningArrived(steps, { delta: "two", reset: true }, id);
  expect(steps).toMatchObject([
    { text: "one more", active: false },
    { text: "two", active: true },
  ]);
});

test("a thought is named by its first line", () => {
  expect(thinkLabel("\n  \n  look at the notes \nthen")).toBe("look at the notes");
  // Up to 48 characters stay whole; a longer line is cut to 45 plus an ellipsis.
  expect(thinkLabel("x".repeat(48))).toHaveLength(48);
  expect(thinkLabel("x".repeat(60))).toBe(`${"x".repeat(45)}…`);
  expect(thinkLabel(" ")).toBe("Thought");
});
