// Keeps a long conversation within the model's window. The stored messages never change, only what
// the model gets. Records refer to messages by position, so the messages given here must be the
// complete conversation.

import { isRecord, parseJson } from "../../shared/json.ts";
import type {
  CompactionConfig,
  CompactionMode,
  CompactionReason,
  TaskMessage,
} from "../../shared/agent.ts";
import { excerpt } from "../../shared/text.ts";
import type {
  Compaction,
  CompactionRecord,
  CompactionSummary,
  ModelClient,
  Summarize,
} from "./types.ts";

const ATTACHMENT_TOKENS = 1500;

export const COMPACTION: Record<CompactionMode, CompactionConfig> = {
  // The beginning of the prompt stays in the server's cache as long as possible.
  "prioritize-cache": {
    highWaterFraction: 0.9,
    summaryTailTurns: 8,
    elideTailTurns: 8,
    elideMinChars: Number.MAX_SAFE_INTEGER,
    idleCompactMs: null,
  },
  // For long conversations with pauses: a short prompt matters more than the server's cache.
  "aggressive-squash": {
    highWaterFraction: 0.5,
    summaryTailTurns: 4,
    elideTailTurns: 2,
    elideMinChars: 200,
    idleCompactMs: 15 * 60_000,
  },
};

/** In English, four letters are about one token. In Chinese, each character is one. */
function estimateTextTokens(text: string): number {
  return text.length / 4 + ((Buffer.byteLength(text) - text.length) * 3) / 8;
}

export function estimateMessageTokens(message: TaskMessage): number {
  const calls = (message.tool_calls ?? []).map((call) => call.function);
  const texts = [message.content ?? "", ...calls.flatMap((call) => [call.name, call.arguments])];
  const tokens = texts.reduce((sum, text) => sum + estimateTextTokens(text), 0);
  const images = message.attachments?.length ?? 0;
  return Math.ceil(tokens) + 4 + images * ATTACHMENT_TOKENS;
}

export function estimateTokens(messages: readonly TaskMessage[]): number {
  return messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
}

const SHORTEST_OUTPUT = 1024;
const SHORTEST_TEXT = 64;

/**
 * Cuts texts until all fit: the longest first, usually a tool's output, and last what the tools
 * have said since the user's newest message. That message stays whole, since it may end with "but
 * not the passports", and so do the instructions.
 */
export function fitWindow(
  messages: readonly TaskMessage[],
  windowTokens: number,
  question?: TaskMessage,
): readonly TaskMessage[] {
  let fitting = messages;
  let mostOutput = 2 ** 24;
  let mostText = 2 ** 24;
  const asked = question ? messages.lastIndexOf(question) : messages.length;
  // Halved each time, so the next request cuts at the same places, for the server's cache.
  while (estimateTokens(fitting) > windowTokens && mostOutput > SHORTEST_TEXT) {
    if (mostOutput > SHORTEST_OUTPUT || mostText <= SHORTEST_TEXT) mostOutput /= 2;
    else mostText /= 2;
    fitting = messages.map((message, at) => {
      if (message === question || message.role === "system") return message;
      if (message.role !== "tool") return withCutTexts(message, mostText);
      return withCutTexts(message, at > asked ? mostOutput : Math.min(mostOutput, mostText));
    });
  }
  return fitting;
}

function withCutTexts(message: TaskMessage, most: number): TaskMessage {
  const { content, tool_calls: calls } = message;
  const isLong = (text: string) => text.length > most;
  if (!isLong(content ?? "") && !calls?.some((call) => isLong(call.function.arguments))) {
    return message;
  }
  return {
    ...message,
    content: content && cutText(content, most),
    ...(calls && {
      tool_calls: calls.map((call) => ({
        ...call,
        function: { ...call.function, arguments: cutArguments(call.function.arguments, most) },
      })),
    }),
  };
}

function cutText(text: string, most: number): string {
  const notice = `[cut off: these are the first ${most} of ${text.length} characters, all that this conversation has room for]`;
  return excerpt(text, most, most, `\n${notice}`);
}

/** Cuts texts inside the arguments, as the arguments must stay valid JSON. */
function cutArguments(text: string, most: number): string {
  const args = text.length > most ? parseJson(text) : undefined;
  if (!isRecord(args)) return text;
  return JSON.stringify(args, (_key, value: unknown) =>
    typeof value === "string" ? cutText(value, most) : value,
  );
}

export interface ContextInput {
  /** All messages, as the model would read them. */
  messages: readonly TaskMessage[];
  records: readonly CompactionRecord[];
  config: CompactionConfig;
  /** How many tokens of the window are left for the messages. */
  windowTokens: number;
  cacheTtlMs?: number;
  lastMessageAtMs?: number;
  nowMs: number;
  summarize: Summarize;
}

/** The rest of the window is for the earlier summary and the new one. */
const SUMMARY_SHARE = 0.75;
const FACTS_SHARE = 1 / 8;

export interface PreparedContext {
  messages: TaskMessage[];
  /** Set if the conversation was condensed in this step. The caller stores the record. */
  compaction?: Compaction;
}

export async function prepareContext(input: ContextInput): Promise<PreparedContext> {
  const { messages, records, config, windowTokens } = input;
  const headLength = headLengthOf(messages);
  const overlay = overlayOf(records);
  const before = assembleWire(messages, headLength, overlay, windowTokens);
  const beforeTokens = estimateTokens(before);

  const reason = compactionReason(input, beforeTokens);
  if (!reason) return { messages: before };
  // If these messages filled the window, the next reply would have to condense again.
  const mostTail = (windowTokens * config.highWaterFraction) / 2;
  let keep = config.summaryTailTurns;
  let summaryBoundary = turnBoundaryIndex(messages, keep, headLength);
  while (keep > 1 && estimateTokens(messages.slice(summaryBoundary)) > mostTail) {
    keep = Math.floor(keep / 2);
    summaryBoundary = turnBoundaryIndex(messages, keep, headLength);
  }
  const agedStart = Math.max(overlay.covered + 1, headLength);
  if (summaryBoundary <= agedStart) return { messages: before };

  const summary = await input.summarize({
    previous: overlay.active?.summary ?? null,
    messages: [
      ...fitWindow(messages.slice(agedStart, summaryBoundary), windowTokens * SUMMARY_SHARE),
    ],
  });
  const facts = [...summary.constraints, ...summary.decisions, ...summary.corrections];
  const elideBoundary = turnBoundaryIndex(messages, config.elideTailTurns, headLength);
  const record: CompactionRecord = {
    gen: (overlay.active?.gen ?? 0) + 1,
    coveredThroughSeq: summaryBoundary - 1,
    summary,
    promotedFrozen: distinctFacts(facts).filter((fact) => !overlay.frozen.includes(fact)),
    elidedSeqs: positions(summaryBoundary, elideBoundary).filter((seq) => {
      const message = messages[seq]!;
      if (message.role !== "tool" || overlay.elided.has(seq)) return false;
      return Buffer.byteLength(message.content ?? "") >= config.elideMinChars;
    }),
    atIso: new Date(input.nowMs).toISOString(),
  };

  const overlayAfter = overlayOf([...records, record]);
  const after = assembleWire(messages, headLength, overlayAfter, windowTokens);
  const afterTokens = estimateTokens(after);
  return { messages: after, compaction: { record, reason, beforeTokens, afterTokens } };
}

function compactionReason(
  input: Pick<ContextInput, "config" | "windowTokens" | "cacheTtlMs" | "lastMessageAtMs" | "nowMs">,
  tokens: number,
): CompactionReason | undefined {
  const { config, windowTokens, cacheTtlMs, lastMessageAtMs, nowMs } = input;
  if (tokens >= windowTokens * config.highWaterFraction) return "high-water";
  if (lastMessageAtMs === undefined) return undefined;
  const idleMs = nowMs - lastMessageAtMs;
  if (cacheTtlMs !== undefined && idleMs >= cacheTtlMs) return "cache-expiry";
  if (config.idleCompactMs !== null && idleMs >= config.idleCompactMs) return "idle";
  return undefined;
}

interface Overlay {
  /** The position of the last message that the summary covers; −1 without a summary. */
  covered: number;
  frozen: string[];
  elided: Set<number>;
  active?: CompactionRecord;
}

function overlayOf(records: readonly CompactionRecord[]): Overlay {
  const active = records.at(-1);
  return {
    covered: active?.coveredThroughSeq ?? -1,
    frozen: distinctFacts(records.flatMap((record) => record.promotedFrozen)),
    elided: new Set(records.flatMap((record) => record.elidedSeqs)),
    active,
  };
}

function assembleWire(
  messages: readonly TaskMessage[],
  headLength: number,
  overlay: Overlay,
  windowTokens: number,
): TaskMessage[] {
  const { active, covered, elided } = overlay;
  const frozen = newestWithin(overlay.frozen, windowTokens * FACTS_SHARE);
  const wire = messages.slice(0, headLength);
  if (frozen.length > 0) {
    const content = [
      "Durable facts and constraints established earlier in this conversation.",
      "These are binding for the whole task — honor them and never contradict them:",
      ...frozen.map((fact) => `- ${fact}`),
    ].join("\n");
    wire.push({ role: "system", content });
  }
  const tailStart = Math.max(covered + 1, headLength);
  if (active) {
    wire.push({ role: "user", content: renderSummary(active) });
    // The user's last question stays word for word, however many steps the work takes.
    const question = messages.slice(headLength, tailStart).findLast(({ role }) => role === "user");
    if (question) wire.push(question);
  }

  for (const seq of positions(tailStart, messages.length)) {
    const message = messages[seq]!;
    if (message.role === "system") continue;
    wire.push(message.role === "tool" && elided.has(seq) ? stubOf(message, seq) : message);
  }
  return wire;
}

function stubOf(message: TaskMessage, seq: number): TaskMessage {
  const bytes = Buffer.byteLength(message.content ?? "");
  return {
    role: "tool",
    content: `[output elided — ${bytes}B, expand_result(message_id=${seq})]`,
    ...(message.tool_call_id !== undefined && { tool_call_id: message.tool_call_id }),
  };
}

/** Constraints aren't in here, as they are among the lasting facts. */
function renderSummary({ gen, coveredThroughSeq, summary }: CompactionRecord): string {
  const list = (title: string, items: string[]) =>
    items.length > 0 ? [title, ...items.map((item) => `- ${item}`)].join("\n") : "";
  const line = (title: string, text: string) => (text ? `${title}: ${text}` : "");
  return [
    `[Conversation summary — generation ${gen}, covering the first ${coveredThroughSeq + 1} messages of this task. Treat it as an accurate record of everything before the recent messages that follow.]`,
    line("Goal", summary.goal),
    line("Approach so far", summary.approach),
    list("Key decisions:", summary.decisions),
    list("Entities/files/ids touched:", summary.entities),
    list("Open questions:", summary.openQuestions),
    line("Current state", summary.state),
  ]
    .filter((part) => part !== "")
    .join("\n\n");
}

/** The position of the first of the last `keep` replies of the model. */
function turnBoundaryIndex(
  messages: readonly TaskMessage[],
  keep: number,
  headLength: number,
): number {
  if (keep <= 0) return messages.length;
  let replies = 0;
  for (let at = messages.length - 1; at >= headLength; at--) {
    if (messages[at]!.role === "assistant" && ++replies === keep) return at;
  }
  return headLength;
}

function headLengthOf(messages: readonly TaskMessage[]): number {
  const end = messages.findIndex((message) => message.role !== "system");
  return end === -1 ? messages.length : end;
}

function distinctFacts(facts: string[]): string[] {
  return [...new Set(facts.filter((fact) => fact.trim() !== ""))];
}

/** The newest facts that fit. They are never removed, and would fill a small window. */
function newestWithin(facts: string[], mostTokens: number): string[] {
  let tokens = 0;
  const first = facts.findLastIndex((fact) => (tokens += estimateTextTokens(fact)) > mostTokens);
  return facts.slice(first + 1);
}

function positions(from: number, to: number): number[] {
  return Array.from({ length: Math.max(0, to - from) }, (_, index) => from + index);
}

const SUMMARY_SYSTEM = [
  "You compress an agent's conversation history into a fixed JSON schema so the",
  "task can continue without the raw transcript. Output ONLY a JSON object with",
  "these keys (all present):",
  '  "goal" (string), "approach" (string), "decisions" (string[]),',
  '  "constraints" (string[]), "corrections" (string[]), "entities" (string[]),',
  '  "openQuestions" (string[]), "state" (string).',
  "Fold the PREVIOUS SUMMARY (if given) together with the NEW MESSAGES into one",
  "cumulative summary. Copy constraints and user corrections VERBATIM — they are",
  "promoted unchanged into the model's durable context, so paraphrasing loses",
  "them. List exact files/ids/entities touched. No prose outside the JSON.",
  "Keep the whole summary under 300 words.",
].join(" ");

/** The client must show its replies to nobody, since a summary is no answer to the user. */
export function summarizeWith(client: ModelClient, model: string): Summarize {
  return async ({ previous, messages }) => {
    const known = previous ? `PREVIOUS SUMMARY (JSON):\n${JSON.stringify(previous)}\n\n` : "";
    const text = `${known}NEW MESSAGES TO FOLD IN:\n${renderForSummary(messages)}`;
    try {
      // Some models refuse a temperature or limit, and a summary that is cut off can't be read.
      const completion = await client.complete({
        model,
        messages: [
          { role: "system", content: SUMMARY_SYSTEM },
          { role: "user", content: text },
        ],
      });
      const parsed = tryParseJson(completion.choices[0]?.message.content ?? "");
      if (parsed) return coerceSummary(parsed);
    } catch {
      // The run continues with what was known before; a missing summary must not end it.
    }
    return fallbackSummary(previous, messages);
  };
}

function renderForSummary(messages: TaskMessage[]): string {
  return messages
    .map(({ role, content, tool_calls }) => {
      const calls = (tool_calls ?? []).map(
        (call) => `${call.function.name}(${call.function.arguments})`,
      );
      const head = `[${role}]${calls.length > 0 ? ` calls: ${calls.join(", ")}` : ""}`;
      return content ? `${head}\n${content}` : head;
    })
    .join("\n\n");
}

/** The JSON object in a reply. Models may put it in a code block or write text around it. */
function tryParseJson(reply: string): Record<string, unknown> | undefined {
  const [json = ""] = /\{[^]*\}/.exec(reply) ?? [];
  return parseJson(json) as Record<string, unknown> | undefined;
}

function coerceSummary(value: Record<string, unknown>): CompactionSummary {
  const text = (field: unknown) => (typeof field === "string" ? field : "");
  const texts = (field: unknown) =>
    Array.isArray(field) ? field.filter((item) => typeof item === "string") : [];
  return {
    goal: text(value.goal),
    approach: text(value.approach),
    decisions: texts(value.decisions),
    constraints: texts(value.constraints),
    corrections: texts(value.corrections),
    entities: texts(value.entities),
    openQuestions: texts(value.openQuestions),
    state: text(value.state),
  };
}

const UNAVAILABLE = "(summary unavailable — prior state carried forward)";

/** Whether this stands in for a summary that failed, and says nothing of its messages. */
export function isFallback(summary: CompactionSummary): boolean {
  return summary.state === UNAVAILABLE;
}

function fallbackSummary(
  previous: CompactionSummary | null,
  messages: TaskMessage[],
): CompactionSummary {
  const known = previous ?? coerceSummary({});
  const firstPrompt = messages.find((message) => message.role === "user")?.content ?? "";
  return {
    ...known,
    goal: known.goal || firstPrompt,
    state: UNAVAILABLE,
  };
}
