// The types that the agent loop, the model clients and the summaries share.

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
  /** The same for a whole conversation, so that the server finds its cache again. */
  conversation_id?: string;
}

export interface ChatUsage {
  prompt_tokens: number;
  completion_tokens: number;
  prompt_tokens_details?: { cached_tokens?: number } | null;
  [further: string]: unknown;
}

export interface ChatChoice {
  message: { content: string | null; tool_calls?: ToolCall[] };
  finish_reason: string;
}

export interface ChatCompletion {
  choices: ChatChoice[];
  usage: ChatUsage;
}

/** Whoever creates the client sets up stopping, streaming and retries. */
export interface ModelClient {
  complete(request: ChatRequest): Promise<ChatCompletion>;
  /** The same model for replies that the user doesn't see, such as a summary. */
  silent?(): ModelClient;
}

export type ListModels = () => Promise<ModelInfo[]>;

/** Searches the user's data for something that fits a message; null if nothing does. */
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

/** One step of condensing a conversation. Records are stored and never changed. */
export interface CompactionRecord {
  gen: number;
  coveredThroughSeq: number;
  /** Contains the summaries of all earlier steps. */
  summary: CompactionSummary;
  /** Facts that the model is always shown from now on. */
  promotedFrozen: string[];
  /** Positions of tool outputs that a short note now stands for. */
  elidedSeqs: number[];
  atIso: string;
}

/** Never throws. If the model gives no usable summary, the previous one continues to count. */
export type Summarize = (input: {
  previous: CompactionSummary | null;
  messages: TaskMessage[];
}) => Promise<CompactionSummary>;

export interface Compaction {
  record: CompactionRecord;
  reason: CompactionReason;
  beforeTokens: number;
  afterTokens: number;
}
