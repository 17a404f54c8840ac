// What the assistant did in a run, step by step: live from the events of the run, and
// afterwards from the stored transcript. The transcript keeps no reasoning, so the trail
// of a run seen live is kept beside it and joined to the turn it belongs to.
//
// Servers give the same call id again in later replies: an id names the newest call that
// carries it while a run goes on, and calls are matched in their order afterwards.

import type { Attachment, RetrievedContext, TaskMessage, ToolCall } from "../../shared/agent.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, isEmptyReply, resultsOf } from "../../shared/transcript.ts";

export interface ThinkStep {
  id: string;
  kind: "think";
  text: string;
  /** Still growing. */
  active: boolean;
}

export interface ToolStep {
  id: string;
  kind: "tool";
  callId: string;
  name: string;
  status: "running" | "done" | "failed";
  result?: string;
}

export type WorkStep = ThinkStep | ToolStep;

// ---- Live

export function reasoningArrived(
  steps: readonly WorkStep[],
  { delta, reset }: { delta: string; reset: boolean },
  newId: () => string,
): WorkStep[] {
  const last = steps.at(-1);
  if (!reset && last?.kind === "think" && last.active) {
    return [...steps.slice(0, -1), { ...last, text: last.text + delta }];
  }
  const before = reset ? endThinking(steps) : steps;
  return [...before, { id: newId(), kind: "think", text: delta, active: true }];
}

/** The same list when nobody was thinking: most pieces of an answer change no step. */
export function endThinking(steps: readonly WorkStep[]): readonly WorkStep[] {
  if (!steps.some((step) => step.kind === "think" && step.active)) return steps;
  return steps.map((step) => (step.kind === "think" ? { ...step, active: false } : step));
}

export function toolEnded(steps: readonly WorkStep[], callId: string, ok: boolean): WorkStep[] {
  const status = ok ? "done" : "failed";
  return steps.map((step) =>
    step.kind === "tool" && step.callId === callId && step.status === "running"
      ? { ...step, status }
      : step,
  );
}

/** The trail of a run that has ended: nothing in it goes on. */
export function freezeTrail(steps: readonly WorkStep[]): WorkStep[] {
  return steps.flatMap((step): WorkStep[] => {
    if (step.kind === "think") return step.text ? [{ ...step, active: false }] : [];
    return [step.status === "running" ? { ...step, status: "done" } : step];
  });
}

export function thinkLabel(text: string): string {
  const firstLine = text.split("\n").find((line) => line.trim());
  return firstLine ? excerpt(firstLine.trim(), 48, 45) : "Thought";
}

// ---- Stored

export interface UserBlock {
  kind: "user";
  content: string;
  context?: RetrievedContext;
  attachments?: Attachment[];
}

export interface AssistantBlock {
  kind: "assistant";
  steps: ToolStep[];
  /** Null: it has not come to one. Empty: it ended without a word. */
  answer: string | null;
  ending?: TaskMessage["ending"];
}

export type RailBlock = UserBlock | AssistantBlock;

/** The transcript in turns: what the user said, and all the assistant did until it answered. */
export function groupRailBlocks(messages: readonly TaskMessage[]): RailBlock[] {
  const blocks: RailBlock[] = [];
  let turn: AssistantBlock | undefined;

  messages.forEach((message, at) => {
    if (message.role === "user") {
      turn = undefined;
      const { content, context, attachments } = message;
      blocks.push({
        kind: "user",
        content: content ?? "",
        ...(context && { context }),
        ...(attachments && { attachments }),
      });
    }
    if (message.role !== "assistant") return;

    if (!turn) {
      turn = { kind: "assistant", steps: [], answer: null };
      blocks.push(turn);
    }
    if (message.tool_calls?.length) {
      const results = resultsOf(messages, at);
      turn.steps.push(...message.tool_calls.map((call) => storedStep(call, results.get(call.id))));
    } else {
      turn.answer = message.content || (message.ending ? null : wordsBefore(messages, at));
      if (message.ending) turn.ending = message.ending;
      turn = undefined;
    }
  });
  return blocks;
}

/** True for a turn of the assistant that ends here, without a word in any of its replies. */
export function endsWithoutAnswer(messages: readonly TaskMessage[], at: number): boolean {
  const message = messages[at]!;
  return isEmptyReply(message) && !message.ending && !wordsBefore(messages, at);
}

/** Models often answer beside their last call, and have nothing to add once it is done. */
function wordsBefore(messages: readonly TaskMessage[], at: number): string {
  const question = messages.findLastIndex(({ role }, index) => role === "user" && index < at);
  const replies = messages.slice(question + 1, at).filter(({ role }) => role === "assistant");
  return replies.findLast(({ content }) => content?.trim())?.content ?? "";
}

function storedStep(call: ToolCall, result: TaskMessage | undefined): ToolStep {
  const { name, arguments: args } = call.function;
  const step: ToolStep = { id: call.id, kind: "tool", callId: call.id, name, status: "done" };
  if (!result) return step;
  const content = result.content ?? "";
  const hasArguments = args && args !== "{}";
  return {
    ...step,
    status: hasFailed(result) ? "failed" : "done",
    result: hasArguments ? `→ ${args}\n\n← ${content}` : content,
  };
}

/** The trail seen live, with the results that only the transcript holds. */
export function mergeTrail(stored: readonly ToolStep[], trail: readonly WorkStep[]): WorkStep[] {
  if (!trail.length) return [...stored];

  const left = [...stored];
  return freezeTrail(trail).map((step) => {
    if (step.kind !== "tool") return step;
    const at = left.findIndex((candidate) => candidate.callId === step.callId);
    const [match] = at < 0 ? [] : left.splice(at, 1);
    return match?.result === undefined ? step : { ...step, result: match.result };
  });
}
