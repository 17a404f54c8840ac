// The steps of the assistant in a run: live from the events, and later from the stored messages.
// These don't contain the model's thoughts, so steps that were watched live are kept. Servers reuse
// call ids in later replies. So during a run an id means the newest call with it, and afterwards
// calls are matched by their order.

import type { Attachment, RetrievedContext, TaskMessage, ToolCall } from "../../shared/agent.ts";
import { excerpt } from "../../shared/text.ts";
import { hasFailed, isEmptyReply, resultsOf } from "../../shared/transcript.ts";

export interface ThinkStep {
  id: string;
  kind: "think";
  text: string;
  /** This step is still in progress. */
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

// ---- During a run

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

/** Returns the same list if there is nothing to end, as for most pieces of an answer. */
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

/** The steps of a run that has ended, so none of them is in progress any more. */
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

// ---- From the stored messages

export interface UserBlock {
  kind: "user";
  content: string;
  context?: RetrievedContext;
  attachments?: Attachment[];
}

export interface AssistantBlock {
  kind: "assistant";
  steps: ToolStep[];
  /** The assistant's answer. Null if there is none yet; empty if it ended without writing one. */
  answer: string | null;
  ending?: TaskMessage["ending"];
}

export type RailBlock = UserBlock | AssistantBlock;

/** The messages in turns: what the user wrote, and what the assistant did until its answer. */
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

/** Whether the assistant's turn ends at this message without any text in all its replies. */
export function endsWithoutAnswer(messages: readonly TaskMessage[], at: number): boolean {
  const message = messages[at]!;
  return isEmptyReply(message) && !message.ending && !wordsBefore(messages, at);
}

/** Models often write their answer together with their last tool call and add nothing later. */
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

/** The steps that were watched live, with the results that only the stored messages contain. */
export function mergeTrail(stored: readonly ToolStep[], trail: readonly WorkStep[]): WorkStep[] {
  if (!trail.length) return [...stored];

  const unmatched = [...stored];
  return freezeTrail(trail).map((step) => {
    if (step.kind !== "tool") return step;
    const at = unmatched.findIndex((candidate) => candidate.callId === step.callId);
    const [match] = at < 0 ? [] : unmatched.splice(at, 1);
    return match?.result === undefined ? step : { ...step, result: match.result };
  });
}
