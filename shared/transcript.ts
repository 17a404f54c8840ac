// Which tool result belongs to which call. Servers give the same call id again in later replies, so
// an id only counts between the reply that made the call and the next reply.

import type { TaskMessage, ToolCall } from "./agent.ts";

type TranscriptEntry = Pick<TaskMessage, "role" | "tool_calls" | "tool_call_id">;

/** The results of the calls made by the reply at this position, by call id. */
export function resultsOf<Entry extends TranscriptEntry>(
  messages: readonly Entry[],
  position: number,
): Map<string, Entry> {
  const results = new Map<string, Entry>();
  for (let at = position + 1; at < messages.length; at++) {
    const message = messages[at]!;
    if (message.role === "assistant") break;
    if (message.role === "tool" && message.tool_call_id !== undefined) {
      results.set(message.tool_call_id, message);
    }
  }
  return results;
}

/** The calls of the last reply that have no result yet. */
export function pendingCalls(messages: readonly TranscriptEntry[]): ToolCall[] {
  const last = messages.findLastIndex((message) => message.role === "assistant");
  const calls = messages[last]?.tool_calls ?? [];
  if (calls.length === 0) return [];
  const results = resultsOf(messages, last);
  return calls.filter((call) => !results.has(call.id));
}

export function isEmptyReply({
  role,
  content,
  tool_calls,
}: Pick<TaskMessage, "role" | "content" | "tool_calls">): boolean {
  return role === "assistant" && !content && !tool_calls?.length;
}

/** Whether the call failed. Models say "done" all the same. */
export function hasFailed({ content }: Pick<TaskMessage, "content">): boolean {
  return content?.startsWith('{"error":"') ?? false;
}
