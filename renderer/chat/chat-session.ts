// The conversation on screen: its stored messages, and the run in progress. When a run ends, both
// are replaced at once, so nothing appears twice. The chat screen and the narrow column have a
// session each, and the one that comes into view takes over the other's conversation.

import type { BackendEvent } from "../../bridge/events.ts";
import type {
  ConversationSummary,
  HarnessEvent,
  RetrievedContext,
  TaskMessage,
} from "../../shared/agent.ts";
import { errorText } from "../lib/error-text.ts";
import { latestOnly } from "../lib/latest-only.ts";
import { currentOpenDoc, saveOpenDraft } from "../lib/open-doc.ts";
import { createStore } from "../lib/store.ts";
import { undoFor } from "../lib/undo.ts";
import { encodeImageFiles, type NamedAttachment } from "./attachments.ts";
import {
  endThinking,
  freezeTrail,
  groupRailBlocks,
  reasoningArrived,
  toolEnded,
  type WorkStep,
} from "./work-steps.ts";

export interface ActivityLine {
  key: string;
  text: string;
  tone: "info" | "ok" | "bad";
}

/** The steps of a run that was watched live, and the block of messages that it produced. */
export interface FinishedTrail {
  block: number;
  steps: WorkStep[];
}

export interface ChatError {
  text: string;
  /** The stored run can be continued. */
  canRetry: boolean;
}

export interface ChatState {
  conversations: readonly ConversationSummary[];
  /** The conversation on screen. If null, the next message starts a new one. */
  activeId: string | null;
  messages: readonly TaskMessage[];
  loading: boolean;

  stream: string;
  reasoning: string;
  steps: readonly WorkStep[];
  activity: readonly ActivityLine[];
  trails: readonly FinishedTrail[];

  error: ChatError | null;
  /** A message or a retry from this view is in progress. */
  busy: boolean;
  /** The run was started by the other view, by a job, or before the page was reloaded. */
  following: boolean;
  stopping: boolean;

  draft: string;
  images: readonly NamedAttachment[];
}

const IDLE = {
  stream: "",
  reasoning: "",
  steps: [],
  activity: [],
  following: false,
  stopping: false,
};

const chatUndo = undoFor("chat");

export type ChatSession = ReturnType<typeof createChatSession>;

export function createChatSession() {
  const store = createStore<ChatState>({
    ...IDLE,
    conversations: [],
    activeId: null,
    messages: [],
    loading: false,
    trails: [],
    error: null,
    busy: false,
    draft: "",
    images: [],
  });
  const now = store.getSnapshot;
  const change = (patch: Partial<ChatState>) => store.set((state) => ({ ...state, ...patch }));
  const fail = (failure: unknown, canRetry = false) =>
    change({ error: { text: errorText(failure), canRetry } });

  /** The id of a new conversation, until the host is known to have received its first message. */
  let awaitedId: string | undefined;
  const selection = latestOnly();
  const listing = latestOnly();

  async function readConversations(): Promise<void> {
    const isLatest = listing.begin();
    try {
      const conversations = await assistant.conversationsList();
      if (isLatest()) change({ conversations });
    } catch {
      // The old list can still be used.
    }
  }

  async function loadTranscript(id: string): Promise<void> {
    const isLatest = selection.begin();
    const { task, messages } = await assistant.transcriptGet(id);
    if (!isLatest()) return;
    const shown = messages.filter((message) => message.role !== "system");
    change({
      messages: shown.length ? shown : [{ role: "user", content: task.title }],
      loading: false,
      following: task.status === "running" && !now().busy,
      error:
        task.status === "failed" ? { text: task.error || "task failed", canRetry: true } : null,
    });
  }

  /** Runs a request and then reads the stored result. It never throws. */
  async function follow(request: () => Promise<ConversationSummary>): Promise<void> {
    change({ ...IDLE, busy: true, error: null });
    try {
      const { id } = await request();
      awaitedId = undefined;
      change({ activeId: id });
      await loadTranscript(id);
    } catch (failure) {
      fail(failure, now().activeId !== null);
    }
    awaitedId = undefined;
    change({ ...IDLE, busy: false, trails: withTrail(now()) });
    await readConversations();
  }

  async function send(): Promise<void> {
    const { draft, images, busy, following, loading, activeId, messages } = now();
    const text = draft.trim();
    // If the conversation is still loading, its messages would replace the new one.
    if (busy || following || loading || (!text && !images.length)) return;

    const attachments = images.length ? { attachments: [...images] } : {};
    change({
      draft: "",
      images: [],
      messages: [...messages, { role: "user", content: text, ...attachments }],
    });
    const newId = activeId === null ? crypto.randomUUID() : undefined;
    awaitedId = newId;
    const openDoc = currentOpenDoc();
    // A picture can take long, and another model may answer in the workspace that is open by then.
    const here = assistant.here();

    let rejection: unknown;
    await follow(async () => {
      await saveOpenDraft();
      try {
        return await here.chatSend({
          ...(activeId === null ? { newId } : { conversationId: activeId }),
          text,
          ...attachments,
          ...(openDoc && { openDoc }),
        });
      } catch (failure) {
        rejection = failure;
        throw failure;
      }
    });
    const later = now();
    // If the id has become known in the meantime, the host did receive the message.
    if (rejection === undefined || later.activeId !== activeId) return;

    // The message goes back into the field, before whatever was typed since.
    change({
      messages,
      draft: [text, later.draft].filter(Boolean).join("\n\n"),
      images: [...images, ...later.images],
      error: { text: errorText(rejection), canRetry: false },
    });
  }

  async function select(id: string | null): Promise<void> {
    if (now().busy) return;
    selection.drop();
    change({ ...IDLE, activeId: id, messages: [], loading: id !== null, trails: [], error: null });
    if (id === null) return;
    try {
      await loadTranscript(id);
    } catch (failure) {
      if (now().activeId !== id) return;
      change({ loading: false });
      fail(failure);
    }
  }

  async function remove(id: string): Promise<void> {
    if (now().busy) return;
    const chat = now().conversations.find((known) => known.id === id);
    try {
      await assistant.conversationDelete(id);
      chatUndo.push({
        label: `Deleted “${chat?.title ?? "chat"}”`,
        async revert() {
          await assistant.conversationRestore(id);
          await readConversations();
        },
      });
      if (now().activeId === id) await select(null);
      await readConversations();
    } catch (failure) {
      fail(failure);
    }
  }

  /**
   * Call this when the session comes into view. It takes over the conversation that was shown until
   * now, even if it is being answered. The unsent message stays.
   */
  function show(before?: ChatState): void {
    void readConversations();
    if (!before || now().busy) return;
    if (before.loading) return void select(before.activeId);
    selection.drop();
    const { activeId, messages, trails, error, stream, reasoning, steps, activity } = before;
    const following = activeId !== null && (before.busy || before.following);
    const live = { ...IDLE, stream, reasoning, steps, activity, following };
    change({ ...live, activeId, messages, trails, error, loading: false });
  }

  /** Reads the result of a run that another view has started. */
  async function readOutcome(id: string): Promise<void> {
    try {
      await loadTranscript(id);
    } catch (failure) {
      if (now().activeId === id) fail(failure);
    }
    if (now().activeId === id && !now().busy) change({ ...IDLE, trails: withTrail(now()) });
    await readConversations();
  }

  // ---- Events of the host

  function onEvent(event: BackendEvent): void {
    if (event.type === "new-chat-suggested") {
      // The next message begins a new chat, unless the user wants to continue this one: a message
      // is half written, or "Retry" is possible.
      const { busy, following, draft, error, messages } = now();
      const canGoOn = draft.trim() || error?.canRetry || messages.at(-1)?.ending !== undefined;
      if (!busy && !following && !canGoOn) change({ activeId: null });
      return;
    }
    if (event.type === "workspace-switched") {
      // The workspace was closed for a moment, so the result of a run couldn't be read.
      const { activeId, busy, error } = now();
      if (activeId !== null && error?.canRetry && !busy) void readOutcome(activeId);
      return;
    }
    if (event.type === "harness") return onRunEvent(event.event);
    if (event.type !== "chat-delta" && event.type !== "chat-reasoning") return;
    if (event.taskId !== now().activeId) return;

    const { delta, reset } = event;
    // The rest of a sentence wouldn't make sense alone.
    const begun = event.type === "chat-delta" ? now().stream : now().reasoning;
    if (!reset && !begun) return;
    store.set((state) =>
      event.type === "chat-delta"
        ? {
            ...state,
            stream: reset ? delta : state.stream + delta,
            steps: endThinking(state.steps),
          }
        : {
            ...state,
            reasoning: reset ? delta : state.reasoning + delta,
            steps: reasoningArrived(state.steps, event, newStepId),
          },
    );
  }

  function onRunEvent(event: HarnessEvent): void {
    adoptNewRun(event);
    const state = now();
    if (event.taskId !== state.activeId) return listOnceEnded(event);

    switch (event.type) {
      case "context-retrieved":
        return change({ messages: attachContext(state.messages, event.context) });
      case "assistant":
        if (!event.toolCalls.length) return;
        return change({ stream: "", reasoning: "", steps: endThinking(state.steps) });
      case "task-complete":
      case "task-failed":
        if (!state.busy) void readOutcome(event.taskId);
        return;
      case "tool-start": {
        const { callId, tool: name } = event;
        const step: WorkStep = { id: newStepId(), kind: "tool", callId, name, status: "running" };
        return change({
          steps: [...state.steps, step],
          activity: withActivity(`${name}…`, "info"),
        });
      }
      case "tool-end":
        return change({
          steps: toolEnded(state.steps, event.callId, event.ok),
          activity: event.ok
            ? withActivity(`${event.tool} done`, "ok")
            : withActivity(`${event.tool} failed`, "bad"),
        });
      case "retry": {
        const { scope, attempt, error } = event;
        const text = `${scope} failed — retrying (attempt ${attempt + 1}): ${error}`;
        return change({ activity: withActivity(text, "bad") });
      }
    }
  }

  /** The notification of a job leads the user to its conversation, so it has to be in the list. */
  function listOnceEnded({ type, taskId }: HarnessEvent): void {
    if (type !== "task-complete" && type !== "task-failed") return;
    const listed = now().conversations.find(({ id }) => id === taskId);
    if (listed?.status !== "completed") void readConversations();
  }

  /**
   * Tells the new conversation's run from others that start at the same time, so that "Stop" stops
   * the right one.
   */
  function adoptNewRun({ taskId }: HarnessEvent): void {
    if (taskId !== awaitedId || now().activeId !== null) return;
    awaitedId = undefined;
    change({ activeId: taskId });
  }

  // Steps are only added while a run is in progress, so their number gives a new id.
  const newStepId = () => `w${now().steps.length}`;
  const withActivity = (text: string, tone: ActivityLine["tone"]) => [
    ...now().activity,
    { key: `a${now().activity.length}`, text, tone },
  ];

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    /** Follows the host's events. Returns the function that stops this. */
    start: () => assistant.onEvent(onEvent),
    show,
    setDraft: (draft: string) => change({ draft }),
    async addImages(files: Iterable<File>) {
      try {
        const images = await encodeImageFiles(files);
        if (images.length) change({ images: [...now().images, ...images] });
      } catch (failure) {
        fail(failure);
      }
    },
    removeImage: (position: number) =>
      change({ images: now().images.filter((_, index) => index !== position) }),
    send,
    retry: async () => {
      const { activeId, busy } = now();
      if (activeId !== null && !busy) await follow(() => assistant.chatRetry(activeId));
    },
    async stop() {
      const { activeId, busy, following, stopping } = now();
      if (!(busy || following) || stopping || activeId === null) return;
      change({ stopping: true });
      try {
        // When the run has ended, the pending request ends too.
        const stopped = await assistant.chatCancel(activeId);
        // The run had already ended without this view being told.
        if (!stopped && following) await readOutcome(activeId);
      } catch {
        change({ stopping: false });
      }
    },
    select,
    remove,
    dismissError: () => change({ error: null }),
  };
}

/** Adds what was found in the user's data to the message for which it was found. */
function attachContext(
  messages: readonly TaskMessage[],
  context: RetrievedContext,
): readonly TaskMessage[] {
  const at = messages.findLastIndex((message) => message.role === "user");
  return at < 0
    ? messages
    : messages.map((message, index) => (index === at ? { ...message, context } : message));
}

/** Connects the steps of the run that has just ended with the last block. */
function withTrail({ steps, trails, messages }: ChatState): readonly FinishedTrail[] {
  const trail = freezeTrail(steps);
  const blocks = groupRailBlocks(messages);
  const block = blocks.length - 1;
  if (!trail.length || blocks[block]?.kind !== "assistant") return trails;

  const earlier = trails.find((known) => known.block === block)?.steps ?? [];
  return [
    ...trails.filter((known) => known.block !== block),
    { block, steps: [...earlier, ...trail] },
  ];
}
