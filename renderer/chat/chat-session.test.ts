/*
 * Drives chat sessions through a fake bridge: `bridge.answer` decides what host requests return,
 * `bridge.push` delivers events, and `bridge.calls` shows what was requested. Every test starts
 * with a new bridge and a started session that has no conversation open, then acts and compares
 * snapshots. Several tests hold a request open with a promise of their own, so that events, typing
 * or a second view fall into the middle of a run. The image cases call `encodeAttachment`
 * directly.
 */
import { beforeEach, expect, test } from "vitest";
import type { BackendEvent } from "../../bridge/events.ts";
import type { ConversationSummary, HarnessEvent, TaskMessage } from "../../shared/agent.ts";
import type { ChatSendInput } from "../../shared/chat.ts";
import { createFakeBridge, type FakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { clearUndo, undo, undoable } from "../lib/undo.ts";
import { createChatSession, type ChatSession } from "./chat-session.ts";
import { encodeAttachment } from "./attachments.ts";

const at = "2026-03-02T08:00:00.000Z";
function chat(id: string, more: Partial<ConversationSummary> = {}): ConversationSummary {
  const status = "completed" as const;
  return { id, title: id, status, model: null, error: null, createdAt: at, updatedAt: at, ...more };
}
/**
 * A transcript with one entry per role. Tests shorten it with `slice`: the first two entries are a
 * question without an answer, and the first alone is a chat with nothing to show, because the
 * session leaves out system messages.
 */
const say = (content: string): TaskMessage[] => [
  { role: "system", content: "be kind" },
  { role: "user", content: "hello" },
  { role: "assistant", content },
];

let bridge: FakeBridge;
let session: ChatSession;
const state = () => session.getSnapshot();
/**
 * A timer fires after the promise callbacks that are already queued. This gives work that the
 * session starts without awaiting it, such as `readOutcome` after an event, time to finish before
 * the assertions.
 */
const turn = () => new Promise((done) => setTimeout(done));
const run = (taskId: string, event: object) =>
  bridge.push({ type: "harness", event: { taskId, ...event } as HarnessEvent });

beforeEach(async () => {
  bridge = createFakeBridge([], {
    conversationsList: () => [chat("old"), chat("other")],
    transcriptGet: (id) => ({ task: chat(id), messages: say(`answer of ${id}`) }),
  });
  // This has to come before `start`, which subscribes through the global at once.
  globalThis.assistant = bridge.api;
  // Undo entries are kept outside the session, so those of an earlier test would otherwise still
  // be there.
  clearUndo();
  session = createChatSession();
  session.start();
  session.show();
  await turn();
});

test("a message the host rejects comes back with its pictures, before what was typed since", async () => {
  const rejected = Promise.withResolvers<ConversationSummary>();
  bridge.answer({ chatSend: () => rejected.promise });
  await session.addImages([new File(["x"], "cat.png", { type: "image/png" })]);
  session.setDraft("look");
  const sending = session.send();
  // Checked without an await in between: `send` empties the field and sets `busy` before its first
  // pause, so text typed from now on is a new draft.
  expect(state()).toMatchObject({ draft: "", images: [], busy: true });

  session.setDraft("and this");
  rejected.reject(new Error("No model server"));
  await sending;
  // No run event has named the new conversation, so `activeId` is still null and the message
  // counts as not received. It goes back in front of the later text, with a blank line between.
  // The picture's single byte "x" is "eA==" in base64. Nothing is stored, so there is nothing to
  // retry.
  expect(state()).toMatchObject({
    draft: "look\n\nand this",
    images: [{ name: "cat.png", mediaType: "image/png", data: "eA==" }],
    messages: [],
    busy: false,
    error: { text: "No model server", canRetry: false },
  });
});

test("a message waits in its field until the conversation it belongs to is there", async () => {
  // Not awaited on purpose: `loading` is already true when `select` returns its promise, and that
  // is what makes `send` leave without a request.
  const selecting = session.select("old");
  session.setDraft("hello");
  await session.send();
  expect(bridge.calls.map(({ key }) => key)).not.toContain("chatSend");
  await selecting;
  expect(state()).toMatchObject({ draft: "hello", loading: false });
});

test("an answer that a new password cut off is shown once the workspace is open again", async () => {
  // The request succeeds but its result can't be read. The session knows the id by then, so the
  // error gets `canRetry: true`, which the `workspace-switched` event needs in order to read the
  // outcome again.
  bridge.answer({
    chatSend: () => chat("new"),
    transcriptGet: () => Promise.reject(new Error("No workspace is open.")),
  });
  session.setDraft("hello");
  await session.send();

  const task = chat("new", { status: "failed", error: "It was cut off." });
  bridge.answer({ transcriptGet: () => ({ task, messages: say("Once upon") }) });
  bridge.push({ type: "workspace-switched", activeId: "default" });
  await turn();
  expect(state().messages.at(-1)?.content).toBe("Once upon");
  expect(state().error).toEqual({ text: "It was cut off.", canRetry: true });
});

test("a new chat follows and stops its own run, not one that goes on beside it", async () => {
  const answered = Promise.withResolvers<ConversationSummary>();
  bridge.answer({ chatSend: () => answered.promise, chatCancel: () => true });
  session.setDraft("hi");
  const sending = session.send();
  // Lets `send` get past saving the open draft, so that `chatSend` is among the calls.
  await turn();

  // While the new chat has no id on screen, neither this text nor the two foreign runs may be
  // taken for it.
  bridge.push({ type: "chat-delta", taskId: "job", delta: "nightly report", reset: true });
  run("old", { type: "task-start", model: "m" });
  run("job", { type: "task-start", model: "m" });
  // The session is busy, but without an `activeId` it can't tell which run to cancel, so `stop`
  // changes nothing.
  await session.stop();
  expect(state()).toMatchObject({ activeId: null, stream: "", stopping: false });

  const sent = bridge.calls.findLast((call) => call.key === "chatSend")!;
  // The session makes the id itself and sends it along. The first run event that carries it sets
  // `activeId`, even though `chatSend` hasn't answered yet.
  const id = (sent.args[0] as ChatSendInput).newId!;
  run(id, { type: "task-start", model: "m" });
  bridge.push({ type: "chat-delta", taskId: id, delta: "Hel", reset: true });
  bridge.push({ type: "chat-delta", taskId: id, delta: "lo", reset: false });
  expect(state()).toMatchObject({ activeId: id, stream: "Hello" });
  await session.stop();
  expect(bridge.calls.findLast((call) => call.key === "chatCancel")?.args).toEqual([id]);

  answered.resolve(chat(id));
  await sending;
  expect(state().stream).toBe("");
  expect(state().messages.at(-1)?.content).toBe(`answer of ${id}`);
});

test.each(["task-complete", "task-failed"])("a job's chat is listed after %s", async (type) => {
  // "job" isn't in the list that was read at the start, so the end of its run makes the session
  // read the list again. The job's chat doesn't open by itself.
  bridge.answer({ conversationsList: () => [chat("job"), chat("old")] });
  run("job", { type });
  await turn();
  expect(state().conversations.map(({ id }) => id)).toEqual(["job", "old"]);
  expect(state().activeId).toBeNull();
});

test("the chat chosen last is shown, however late the other one answers", async () => {
  const slow = Promise.withResolvers<void>();
  bridge.answer({
    transcriptGet: async (id) => {
      // Holds back the first transcript until the second is on screen. When it arrives,
      // `selection` no longer counts it as the latest, and it is dropped.
      if (id === "old") await slow.promise;
      return { task: chat(id), messages: say(`answer of ${id}`) };
    },
  });
  const first = session.select("old");
  await session.select("other");
  slow.resolve();
  await first;
  expect(state()).toMatchObject({ activeId: "other", loading: false });
  expect(state().messages.at(-1)?.content).toBe("answer of other");
});

test("the view that opens goes on with the run of the other one, and ends with it", async () => {
  await session.select("old");
  const answered = Promise.withResolvers<ConversationSummary>();
  bridge.answer({ chatSend: () => answered.promise });
  session.setDraft("again");
  const sending = session.send();
  await turn();
  bridge.push({ type: "chat-delta", taskId: "old", delta: "Hel", reset: true });

  const other = createChatSession();
  const stop = other.start();
  other.setDraft("half a thought");
  // The other view takes over the text so far, "Hel". Without it the next piece, which has `reset:
  // false`, would be ignored, because a rest isn't shown without its beginning. Its own draft
  // stays.
  other.show(state());
  bridge.push({ type: "chat-delta", taskId: "old", delta: "lo", reset: false });
  expect(other.getSnapshot()).toMatchObject({
    activeId: "old",
    stream: "Hello",
    following: true,
    draft: "half a thought",
  });
  bridge.answer({ chatCancel: () => true });
  await other.stop();
  expect(bridge.calls.at(-1)).toMatchObject({ key: "chatCancel", args: ["old"] });

  bridge.answer({ transcriptGet: () => ({ task: chat("old"), messages: say("Hello there") }) });
  // The two views end differently. The second isn't busy, so this event makes it read the outcome;
  // the first ignores the event and reads the transcript once its own request is answered.
  run("old", { type: "task-complete", result: "Hello there" });
  answered.resolve(chat("old"));
  await sending;
  await turn();
  for (const view of [session, other]) {
    expect(view.getSnapshot()).toMatchObject({ stream: "", following: false, stopping: false });
    expect(view.getSnapshot().messages.at(-1)?.content).toBe("Hello there");
  }
  stop();
});

test("a conversation chosen while it is being answered is followed, and can be stopped", async () => {
  const running = { task: chat("old", { status: "running" }), messages: say("").slice(0, 2) };
  bridge.answer({ transcriptGet: () => running, chatCancel: () => true });
  await session.select("old");
  // The start of this sentence was missed, so the piece is dropped and `stream` stays empty until
  // a delta with `reset: true` arrives.
  bridge.push({ type: "chat-delta", taskId: "old", delta: "nd so on", reset: false });
  expect(state()).toMatchObject({ following: true, stream: "" });
  await session.stop();
  expect(bridge.calls.findLast((call) => call.key === "chatCancel")?.args).toEqual(["old"]);

  const task = chat("old", { status: "failed", error: "Run cancelled" });
  bridge.answer({ transcriptGet: () => ({ ...running, task }) });
  run("old", { type: "task-failed", error: "Run cancelled" });
  await turn();
  expect(state()).toMatchObject({ following: false, error: { text: "Run cancelled" } });
});

test("after a run its thoughts and failed steps stay with the turn that made them", async () => {
  await session.select("old");
  const calls = {
    tool_calls: [{ id: "c1", type: "function" as const, function: { name: "t", arguments: "{}" } }],
  };
  const turns: TaskMessage[] = [
    ...say("first"),
    { role: "user", content: "again" },
    { role: "assistant", content: null, ...calls },
    { role: "tool", tool_call_id: "c1", content: "no such note" },
    { role: "assistant", content: "second" },
  ];
  bridge.answer({
    transcriptGet: () => ({ task: chat("old"), messages: turns }),
    // The events are pushed before the request returns, so they reach the session while it is
    // busy. Its steps must survive until the transcript is loaded, because the trail is tied to
    // the last block of the new messages.
    chatSend: () => {
      bridge.push({ type: "chat-reasoning", taskId: "old", delta: "let me look", reset: true });
      run("old", { type: "tool-start", callId: "c1", tool: "t" });
      run("old", { type: "tool-end", callId: "c1", tool: "t", ok: false });
      return chat("old");
    },
  });
  session.setDraft("again");
  await session.send();
  // Without the system message the blocks are "hello" (0), "first" (1), "again" (2) and the new
  // turn (3). The thought was still active when the run ended, and freezing the trail ends it.
  expect(state().trails).toMatchObject([
    {
      block: 3,
      steps: [
        { kind: "think", active: false },
        { kind: "tool", status: "failed" },
      ],
    },
  ]);
});

test("a chat that failed says why and can go on, also after a while; another one is left readable for a new one", async () => {
  const task = chat("old", { status: "failed", error: null });
  bridge.answer({ transcriptGet: () => ({ task, messages: say("partly").slice(0, 1) }) });
  await session.select("old");
  expect(state().error).toEqual({ text: "task failed", canRetry: true });
  // Only the system prompt is stored, so the title is shown as the message.
  expect(state().messages).toEqual([{ role: "user", content: "old" }]);

  const suggestion: BackendEvent = { type: "new-chat-suggested" };
  // Ignored, because the failed chat can be retried. If it cleared `activeId`, the retry below
  // would do nothing.
  bridge.push(suggestion);
  bridge.answer({
    chatRetry: () => chat("old"),
    transcriptGet: () => ({ task: chat("old"), messages: say("done") }),
  });
  await session.retry();
  expect(state()).toMatchObject({ activeId: "old", error: null });
  session.setDraft("And the second o");
  bridge.push(suggestion);
  expect(state().activeId).toBe("old");
  session.setDraft("");
  bridge.push(suggestion);
  // With no draft, error or run left, the suggestion clears `activeId` but keeps the messages: the
  // old chat stays readable while the next message starts a new one.
  expect(state()).toMatchObject({ activeId: null, messages: [{}, { content: "done" }] });
});

test("a deleted chat comes back, and stays undoable while the host refuses", async () => {
  bridge.answer({ conversationDelete: () => {} });
  await session.select("old");
  await session.remove("old");
  expect(state()).toMatchObject({ activeId: null, messages: [] });

  bridge.answer({
    conversationRestore: () => {
      throw new Error("busy");
    },
  });
  await undo(["chat"]);
  // The failed undo doesn't reject, and its entry can be used again. The label has the title "old"
  // because `chat` uses the id as title.
  expect(undoable("chat")).toEqual(["Deleted “old”"]);

  bridge.answer({ conversationRestore: (id) => chat(id) });
  await undo(["chat"]);
  expect(undoable("chat")).toEqual([]);
});

const MIB = 1024 * 1024;
/**
 * The limit is inclusive: 3 MiB is 3145728 bytes and passes, 3145729 is refused. The type in
 * capitals must be accepted too.
 */
const images = [
  { name: "the largest one", size: 3 * MIB, type: "image/PNG", refused: undefined },
  {
    name: "one byte too many",
    size: 3 * MIB + 1,
    type: "image/png",
    refused: "a is too large to send. Try a smaller one.",
  },
  {
    name: "a drawing",
    size: 1,
    type: "image/svg+xml",
    refused: "a isn't an image the model can read. Use JPEG, PNG, GIF or WebP.",
  },
];
for (const { name, size, type, refused } of images) {
  test(`image: ${name}`, async () => {
    const file = new File([new Uint8Array(size)], "a", { type });
    // Brings success and refusal into one shape. The decoded length proves that no byte was lost;
    // a refusal has no data, so it repeats `size` and just the message is compared.
    const outcome = await encodeAttachment(file).then(
      (image) => ({ bytes: atob(image.data).length, refused: undefined }),
      (error: Error) => ({ bytes: size, refused: error.message }),
    );
    expect(outcome).toEqual({ bytes: size, refused });
  });
}

test("of two images with a refused one, neither is taken", async () => {
  const files = ["image/png", "image/tiff", "text/plain"].map(
    (type) => new File(["x"], "f", { type }),
  );
  // The PNG alone would be accepted, but `addImages` changes the state after all files are
  // encoded, so one refusal leaves the list as it was.
  await session.addImages(files);
  expect(state().images).toEqual([]);
  expect(state().error?.text).toContain("isn't an image the model can read");
});
