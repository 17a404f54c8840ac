// The records of a conversation with the model, as they are stored, sent to the screens and read
// back. Later versions read stored conversations too, so the fields must keep their names.

export type JsonSchema = Record<string, unknown>;

export interface RetryOptions {
  retries?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  factor?: number;
  jitterMs?: number;
}

/** A picture that goes with a message; `data` is base64. */
export interface Attachment {
  mediaType: string;
  data: string;
}

export interface ToolCall {
  id: string;
  type: "function";
  /** `arguments` is JSON text, as the model wrote it. */
  function: { name: string; arguments: string };
}

export interface ContextHit {
  citation: string;
  source: string;
  docId: string;
  title: string;
  /** The document type, when the source has types. */
  kind: string | null;
  text: string;
  similarity: number;
}

/** What was found in the user's own data for a message, best first. */
export interface RetrievedContext {
  query: string;
  hits: ContextHit[];
  topSimilarity: number;
  margin: number;
}

export interface TaskMessage {
  role: "system" | "user" | "assistant" | "tool";
  /** Null on a reply that only calls tools. */
  content: string | null;
  tool_calls?: ToolCall[];
  tool_call_id?: string;
  attachments?: Attachment[];
  context?: RetrievedContext;
  /** The user's clock when the message was written. */
  sentAt?: string;
  openInApp?: string;
  /** Why a reply isn't whole. "closed": the workspace was closed, or the server failed. */
  ending?: "stopped" | "cut-off" | "closed";
}

export type TaskStatus = "pending" | "running" | "completed" | "failed";

export interface TaskRecord {
  id: string;
  status: TaskStatus;
  model: string | null;
  /** A `TaskConfig` as JSON text. */
  configJson: string;
  result: string | null;
  error: string | null;
  createdAt: string;
  updatedAt: string;
}

export type CompactionMode = "prioritize-cache" | "aggressive-squash";

/** When and how far a long conversation is condensed before it goes to the model. */
export interface CompactionConfig {
  highWaterFraction: number;
  /** This many of the latest replies stay word for word. */
  summaryTailTurns: number;
  /** This many of the latest replies keep their tool outputs. */
  elideTailTurns: number;
  elideMinChars: number;
  idleCompactMs: number | null;
}

export interface RunOptions {
  /** The most replies one run may ask for. */
  maxSteps?: number;
  /** When this is absent, the conversation is never condensed. */
  context?: CompactionConfig;
}

/** What a conversation was started with; every later run of it reads this again. */
export interface TaskConfig {
  prompt: string;
  /** The name in the list of conversations; without it the list shows the prompt. */
  title?: string;
  attachments?: Attachment[];
  openInApp?: string;
  /** What the user had written when a model scheduled this conversation, see `JobData`. */
  order?: string | undefined;
  /** What may become public of the title and the prompt that a model wrote, see `JobData`. */
  publicPart?: string | undefined;
  system?: string;
  /** The model's id, or its owner and id with a slash between them. */
  policy: { model: string };
  options?: RunOptions;
}

export interface ConversationSummary extends Omit<TaskRecord, "configJson" | "result"> {
  title: string;
}

export interface ModelPricing {
  inputPerMTok: number;
  outputPerMTok: number;
  /** What a cached input token costs, as a share of a fresh one. */
  cacheHitInputScale: number;
}

export interface ModelInfo {
  id: string;
  ownedBy: string;
  kind?: "chat" | "embedding";
  contextWindow: number | null;
  maxOutputTokens: number | null;
  cacheTtlSeconds: number | null;
  pricing: ModelPricing | null;
  displayPrice?: string;
  displayContext?: string;
}

export type CompactionReason = "high-water" | "cache-expiry" | "idle";

interface HarnessEventFields {
  "context-retrieved": { context: RetrievedContext };
  "task-start": { model: string };
  "task-resume": { model: string; messages: number };
  step: { step: number };
  "tool-start": { callId: string; tool: string };
  "tool-end": { callId: string; tool: string; ok: boolean };
  /** Scope "model", or "tool:" and the tool's name; attempt 0 is the first retry. */
  retry: { scope: string; attempt: number; delayMs: number; error: string };
  compaction: {
    gen: number;
    reason: CompactionReason;
    coveredThroughSeq: number;
    beforeTokens: number;
    afterTokens: number;
    promotedFacts: number;
    elidedOutputs: number;
  };
  context: {
    promptTokens: number;
    cachedTokens: number;
    windowTokens: number;
    fraction: number;
    costUsd: number;
  };
  "model-retry": { reason: string };
  assistant: { content: string | null; toolCalls: string[] };
  "task-complete": object;
  "task-failed": { error: string };
}

export type HarnessEventType = keyof HarnessEventFields;

export type HarnessEvent = {
  [Type in HarnessEventType]: { type: Type; taskId: string } & HarnessEventFields[Type];
}[HarnessEventType];
