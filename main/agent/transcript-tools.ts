// Tools with which the model can read what it is no longer shown: the full output of a tool that
// was replaced by a short note, and earlier parts of the conversation.

import type { TaskMessage, ToolCall } from "../../shared/agent.ts";
import { resultsOf } from "../../shared/transcript.ts";
import { recordOf } from "../../shared/json.ts";
import { PermanentError } from "../lib/errors.ts";
import type { SqliteTaskStore } from "./task-store.ts";
import type { ToolDefinition } from "../tools/tool-registry.ts";
import { choiceProp, objectProp } from "../tools/value-schemas.ts";

/**
 * Also tells this tool's own calls apart in stored conversations. After a rename, calls stored
 * under the old name would count as ordinary tool activity.
 */
const HISTORY_TOOL = "chat_history";

/**
 * The message_id is the position in the stored task, not an index from chat_history, which leaves
 * messages out. The lookup uses the task of the running call, so the model can't choose another
 * one. Any tool result is given, whether it was elided or not.
 */
export function createExpandResultTool(store: Pick<SqliteTaskStore, "getMessage">): ToolDefinition {
  return {
    name: "expand_result",
    description:
      "Retrieve the full text of a tool result that was elided from the conversation to save space. Pass the message_id shown in the '[output elided — … expand_result(message_id=N)]' placeholder.",
    inputSchema: objectProp(["message_id"], {
      message_id: { type: "integer", description: "The elided message's id (seq)." },
    }),
    async execute(input, { taskId }) {
      const seq = numberOf(recordOf(input).message_id);
      if (!Number.isInteger(seq)) throw new PermanentError("message_id must be an integer");
      const message = store.getMessage(taskId, seq);
      // An unknown number and a message of another role get the same refusal.
      if (message?.role !== "tool") {
        throw new PermanentError(`no elided tool result with message_id ${seq}`);
      }
      return { message_id: seq, content: message.content };
    },
  };
}

const DEFAULT_LIMIT = 6;
/**
 * A higher limit is lowered to this, not refused.
 */
const MAX_LIMIT = 30;
/** How many characters all texts may have together. */
const MAX_CHARS = 12_000;
const MAX_MESSAGE_CHARS = 2_000;

interface HistoryEntry {
  /**
   * Position in the filtered history, which is what `before` refers to. It stays the same while
   * messages are only appended.
   */
  index: number;
  role: "user" | "assistant" | "tool";
  name?: string;
  arguments?: string;
  text: string;
  truncated?: true;
}

export function createChatHistoryTool(store: Pick<SqliteTaskStore, "getMessages">): ToolDefinition {
  return {
    name: HISTORY_TOOL,
    description:
      'Read earlier turns of THIS conversation, most recent first. Use it when the user refers back to something you cannot see, or when continuing a conversation whose earlier turns are not in your context. Returns the last `limit` exchanges; to go further back, call again with `before` set to the `oldest_index` you were given. The default `detail` of "messages" returns what was said — usually all you need. Call again over the same range with `detail` set to "tools" only if you need the tool calls and results from it; that returns the tool activity on its own, so the two levels can be read one after the other without repeating anything.',
    inputSchema: objectProp([], {
      limit: {
        type: "integer",
        description: `How many exchanges (user turns) to return. Default ${DEFAULT_LIMIT}, max ${MAX_LIMIT}.`,
      },
      before: {
        type: "integer",
        description:
          "Return the window ending just before this index — the `oldest_index` from a previous call. Omit for the most recent turns.",
      },
      detail: choiceProp(
        ["messages", "tools"],
        '"messages" (default) returns user prompts and assistant replies; "tools" returns the tool calls made over that same range and the results they returned, and nothing else.',
      ),
    }),
    async execute(input, { taskId }) {
      const { limit, before, detail } = recordOf(input);
      const exchanges = exchangesOf(limit);
      const history = historyOf(store.getMessages(taskId));
      // Exclusive, so that an oldest_index passed back as `before` doesn't repeat that entry.
      const end = endOf(before, history.length);
      if (end === 0) return { entries: [], oldest_index: 0, has_more: false };

      const start = windowStart(history, end, exchanges);
      // Both levels of detail look at the same window, and each takes only its own kind of entry
      // from it.
      const entriesOf = detail === "tools" ? toolEntries : messageEntries;
      const entries: HistoryEntry[] = [];
      for (let index = start; index < end; index++) {
        entries.push(...entriesOf(history, index));
      }

      let size = entries.reduce((sum, entry) => sum + entry.text.length, 0);
      let dropped = 0;
      // Entries are in ascending order, so the oldest go first. The newest one stays in any case.
      while (size > MAX_CHARS && entries.length - dropped > 1) {
        size -= entries[dropped++]!.text.length;
      }
      const kept = entries.slice(dropped);
      // After dropping, the next page must end at the first entry that was kept, or the dropped
      // ones would be skipped. If the window has no entries, as with "tools" where no tool was
      // called, its start still lets the model page further back.
      const oldest = kept[0]?.index ?? start;
      return {
        entries: kept,
        oldest_index: oldest,
        has_more: oldest > 0,
        ...(dropped > 0 && { dropped_for_size: dropped }),
      };
    },
  };
}

/**
 * Lenient with fractions and numbers in text: 2.7 gives 2, "2" gives 2 and 50 gives 30. Anything
 * below 1 is refused, also 0.5.
 */
function exchangesOf(limit: unknown): number {
  if (limit === undefined || limit === null) return DEFAULT_LIMIT;
  const wanted = numberOf(limit);
  if (!Number.isFinite(wanted) || wanted < 1) {
    throw new PermanentError("limit must be a positive integer");
  }
  return Math.min(Math.floor(wanted), MAX_LIMIT);
}

/**
 * Unlike the limit, a fraction is refused here. A value past the end means the end.
 */
function endOf(before: unknown, length: number): number {
  if (before === undefined || before === null) return length;
  const wanted = numberOf(before);
  if (!Number.isInteger(wanted) || wanted < 0) {
    throw new PermanentError("before must be a non-negative integer");
  }
  return Math.min(wanted, length);
}

/**
 * A message with the results of its own calls. Call ids may repeat from reply to reply, so one map
 * for the whole conversation would mix up the results.
 */
interface HistoryMessage {
  message: TaskMessage;
  results: Map<string, TaskMessage>;
}

/** The messages that count: all but system messages and the results of these tools. */
function historyOf(messages: TaskMessage[]): HistoryMessage[] {
  const hidden = new Set<TaskMessage>();
  // Results are looked up by position in the full list, so filtering has to wait until all
  // messages have been mapped. By then `hidden` is complete too.
  const history = messages.map((message, position): HistoryMessage => {
    if (!message.tool_calls) return { message, results: new Map() };
    const results = resultsOf(messages, position);
    for (const call of message.tool_calls.filter(isHistoryCall)) {
      const result = results.get(call.id);
      if (result) hidden.add(result);
    }
    return { message, results };
  });
  // Only the result of a history call goes. The reply that made the call keeps its index, since it
  // may also contain text or other calls.
  return history.filter(({ message }) => message.role !== "system" && !hidden.has(message));
}

/** Where the last `exchanges` messages of the user before `end` begin. */
function windowStart(history: HistoryMessage[], end: number, exchanges: number): number {
  let turns = 0;
  // Counts questions backwards. With one at every fourth index, an end of 16 and two exchanges, it
  // passes 12 and returns 8. If there are too few, the window begins at 0, which also takes in
  // anything before the first question.
  for (let index = end - 1; index > 0; index--) {
    if (history[index]!.message.role === "user" && ++turns === exchanges) return index;
  }
  return 0;
}

/**
 * A reply that only calls tools has no text and gives no entry, while a user's message gives one
 * even without text.
 */
function messageEntries(history: HistoryMessage[], index: number): HistoryEntry[] {
  const { role, content } = history[index]!.message;
  if (role === "user" || (role === "assistant" && content)) {
    return [{ index, role, ...cut(content ?? "") }];
  }
  return [];
}

/**
 * Gives one entry for each call, under the index of the reply that made it and not that of the
 * result. A call without a result gets an empty text.
 */
function toolEntries(history: HistoryMessage[], index: number): HistoryEntry[] {
  const { message, results } = history[index]!;
  const calls = (message.tool_calls ?? []).filter((call) => !isHistoryCall(call));
  return calls.map((call) => ({
    index,
    role: "tool",
    name: call.function.name,
    arguments: cut(call.function.arguments).text,
    ...cut(results.get(call.id)?.content ?? ""),
  }));
}

function isHistoryCall(call: ToolCall): boolean {
  return call.function.name === HISTORY_TOOL;
}

function cut(text: string): { text: string; truncated?: true } {
  if (text.length <= MAX_MESSAGE_CHARS) return { text };
  return { text: `${text.slice(0, MAX_MESSAGE_CHARS)}…`, truncated: true };
}

/** Models sometimes write numbers as text. */
function numberOf(value: unknown): number {
  if (typeof value === "number") return value;
  // Number would turn blank text into 0, which is a valid position, so blank text becomes NaN and
  // the callers' checks refuse it.
  return typeof value === "string" && value.trim() !== "" ? Number(value) : NaN;
}
