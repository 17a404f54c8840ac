/*
 * Runs both transcript tools over a task store in memory and checks what the model would get back.
 * A helper stores the given messages in order and then calls the tools through their execute
 * methods. Two numberings meet here: expand_result takes the position in the stored task, system
 * message included, while chat_history counts only the messages that it lets through.
 */
import { expect, test } from "vitest";
import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import { SqliteTaskStore } from "./task-store.ts";
import { createChatHistoryTool, createExpandResultTool } from "./transcript-tools.ts";

interface History {
  entries: { index: number; role: string; text: string; name?: string; truncated?: true }[];
  oldest_index: number;
  has_more: boolean;
  dropped_for_size?: number;
}

function aCall(name: string): ToolCall {
  // The id is the same in every reply, as with some servers.
  return { id: "call_0", type: "function", function: { name, arguments: "{}" } };
}

/**
 * Four messages make one turn. As long as nothing but the system message is hidden, turn n has its
 * question at history index 4n, its call at 4n + 1 and its answer at 4n + 3.
 */
function exchange(turn: number, answer = `answer ${turn}`, tool = "look"): TaskMessage[] {
  return [
    { role: "user", content: `question ${turn}` },
    { role: "assistant", content: null, tool_calls: [aCall(tool)] },
    { role: "tool", content: `result ${turn}`, tool_call_id: "call_0" },
    { role: "assistant", content: answer },
  ];
}

function toolsOver(messages: TaskMessage[]) {
  const store = new SqliteTaskStore(":memory:");
  store.createTask("t", "{}");
  for (const message of messages) store.appendMessage("t", message);
  const context = { taskId: "t", callId: "c" };
  const history = createChatHistoryTool(store);
  const expand = createExpandResultTool(store);
  return {
    history: async (input: object) => (await history.execute(input, context)) as History,
    expand: (message_id: unknown) => expand.execute({ message_id }, context),
  };
}

const system: TaskMessage = { role: "system", content: "S" };
const texts = ({ entries }: History) => entries.map((entry) => entry.text);

test("a conversation is paged through from its end", async () => {
  const turns = Array.from({ length: 10 }, (_, turn) => exchange(turn)).flat();
  const { history } = toolsOver([system, ...turns]);
  const latest = await history({});
  expect(texts(latest)).toHaveLength(12);
  // Ten turns take the indexes 0 to 39. The default of six turns reaches back to turn 4, whose
  // question is at 4 × 4 = 16.
  expect(latest).toMatchObject({ oldest_index: 16, has_more: true });
  expect(texts(latest)[0]).toBe("question 4");

  // The limit is rounded down to 2, and the window ends before index 16, so turns 2 and 3 remain.
  const earlier = await history({ before: latest.oldest_index, limit: 2.7 });
  expect(texts(earlier)).toEqual(["question 2", "answer 2", "question 3", "answer 3"]);
  const activity = await history({ before: latest.oldest_index, limit: "2", detail: "tools" });
  expect(activity.entries).toEqual([
    { index: 9, role: "tool", name: "look", arguments: "{}", text: "result 2" },
    { index: 13, role: "tool", name: "look", arguments: "{}", text: "result 3" },
  ]);
  expect(await history({ before: 0 })).toEqual({ entries: [], oldest_index: 0, has_more: false });
});

test("earlier looks at the history are no part of it, whatever their call ids", async () => {
  const { history } = toolsOver([
    ...exchange(0),
    ...exchange(1, "seen", "chat_history"),
    ...exchange(2),
  ]);
  const activity = await history({ detail: "tools" });
  expect(texts(activity)).toEqual(["result 0", "result 2"]);
  // Of the 12 stored messages the result of turn 1 is hidden. That leaves 11, so the last index is
  // 10.
  expect((await history({})).entries.at(-1)).toMatchObject({ index: 10, text: "answer 2" });
});

test("long texts are cut, and the oldest dropped when all are too long together", async () => {
  const long = exchange(0, "x".repeat(5000));
  const { history } = toolsOver(Array.from({ length: 6 }, () => long).flat());
  const page = await history({});
  expect(page.entries.at(-1)).toMatchObject({ text: `${"x".repeat(2000)}…`, truncated: true });
  // Six questions of 10 characters and six cut answers of 2001 make 12066, which is over 12000.
  // Without the first question it is still 12056, without the first answer 10055.
  expect(page.dropped_for_size).toBe(2);
  expect(page.oldest_index).toBe(page.entries[0]!.index);
});

test("any tool result can be read in full again", async () => {
  const { expand } = toolsOver([system, ...exchange(0)]);
  // The system message is number 0 in the store, so the result of turn 0 is number 3.
  expect(await expand("3")).toEqual({ message_id: 3, content: "result 0" });
  for (const id of [2.5, undefined, ""]) {
    await expect(expand(id)).rejects.toThrow("message_id must be an integer");
  }
  // Message 1 exists, but it is the user's question.
  await expect(expand(1)).rejects.toThrow("no elided tool result with message_id 1");
});

test("a wrong page is refused", async () => {
  const { history } = toolsOver(exchange(0));
  for (const limit of [0, "many", -1]) {
    await expect(history({ limit })).rejects.toThrow("limit must be a positive integer");
  }
  await expect(history({ before: -1 })).rejects.toThrow("before must be a non-negative integer");
});
