// What the agent loop, the model clients and compaction say to each other.

import type {
  CompactionReason,
  ModelInfo,
  RetrievedContext,
  TaskMessage,
  ToolCall,
} from "../../shared/agent.ts";
import type { ChatTool } from "../tools/tool-registry.ts";

export type ContentPart =
  { type: "text"; text: string } | { type: "image_url"; image_url: { url: string } };

/** A message as it goes over the wire. */
export interface ProviderMessage {
  role: TaskMessage["role"];
  content: string | null | ContentPart[];
  tool_calls?: ToolCall[];
  tool_call_id?: string;
}

export interface ChatRequest {
  model: string;
  messages: ProviderMessage[];
  tools?: ChatTool[];
  /** Stays the same for a whole conversation, so that a server's cache finds it again. */
  conversation_id?: string;
  temperature?: number;
  max_tokens?: number;
}

export interface ChatUsage {
  prompt_tokens: number;
  completion_tokens: number;
  total_tokens: number;
  prompt_tokens_details?: { cached_tokens?: number } | null;
  [further: string]: unknown;
}

export interface ChatChoice {
  index: number;
  message: { role: "assistant"; content: string | null; tool_calls?: ToolCall[] };
  finish_reason: string;
}

export interface ChatCompletion {
  id: string;
  object: "chat.completion";
  /** Whole seconds since 1970. */
  created: number;
  model: string;
  choices: ChatChoice[];
  usage: ChatUsage;
}

/** One call for one reply. Stop switch, streaming and retries are bound in by whoever builds it. */
export interface ModelClient {
  complete(request: ChatRequest): Promise<ChatCompletion>;
  /**
   * The same model without listeners, for replies that are no answer to the user, such
   * as a summary. A client that shows its replies to somebody must have it.
   */
  silent?(): ModelClient;
}

export type ListModels = () => Promise<ModelInfo[]>;

/** Looks for something in the user's data that fits a message; null when nothing does. */
export type ContextProvider = (question: {
  taskId: string;
  prompt: string;
}) => Promise<RetrievedContext | null>;

export interface CompactionSummary {
  goal: string;
  approach: string;
  decisions: string[];
  constraints: string[];
  corrections: string[];
  entities: string[];
  openQuestions: string[];
  state: string;
}

/** One generation of what stands in for the older part of a transcript. Stored; never changed. */
export interface CompactionRecord {
  gen: number;
  coveredThroughSeq: number;
  /** Folds in the summaries of all earlier generations. */
  summary: CompactionSummary;
  promotedFrozen: string[];
  elidedSeqs: number[];
  atIso: string;
}

export interface Summarizer {
  /** Never fails: without a usable reply it carries the previous state forward. */
  summarize(input: {
    previous: CompactionSummary | null;
    messages: TaskMessage[];
    taskId: string;
  }): Promise<CompactionSummary>;
}

export interface Compaction {
  record: CompactionRecord;
  reason: CompactionReason;
  beforeTokens: number;
  afterTokens: number;
}
