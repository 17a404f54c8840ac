// Chat with a model on this computer. All runs and workspaces that use the same model share one
// client, since loading it twice would take gigabytes.

import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { Llama, LlamaChat, LlamaChatResponse, LlamaContextSequence } from "node-llama-cpp";
import type { ToolCall } from "../../../shared/agent.ts";
import { SerialQueue } from "../../lib/async.ts";
import { PermanentError } from "../../lib/errors.ts";
import type { OnPiece } from "../server-clients.ts";
import type { ChatCompletion, ChatRequest, ModelClient } from "../types.ts";
import { modelPath, type LocalModelSpec } from "./catalogue.ts";
import { withoutPlaceholders } from "./grammar-schema.ts";
import { contentText, toFunctions, toHistory } from "./history.ts";
import { sharedRuntime } from "./runtime.ts";

/**
 * Runs chat requests on a model inside this process and answers in the form of a server's chat
 * completion. localClientFor hands out a client, and complete puts the request into that client's
 * queue. When its turn comes, the model is loaded if need be, the messages and tools are
 * converted, and pieces go to the sink while the model writes. At the end the function calls lose
 * their placeholder nulls and the token counts are added. The requests of one client share one
 * context sequence and its token meter, which is why they must not overlap.
 */
const MIN_THOUGHT_TOKENS = 256;

/** Small models repeat themselves without a temperature and a penalty for it. */
const SAMPLING = {
  temperature: 0.7,
  topP: 0.9,
  topK: 40,
  minP: 0.05,
  repeatPenalty: { penalty: 1.15, lastTokens: 256, presencePenalty: 0.3 },
};

/**
 * Without these options a client has a context of 8192 tokens, at most 1024 tokens per answer,
 * thinking on and no reserve. Without sampling, the runtime's own defaults apply.
 */
export interface LocalModelClientOptions {
  modelPath: string;
  contextSize?: number;
  maxTokens?: number;
  thinking?: boolean;
  /** Tokens that are kept free for the answer if the model may think first. */
  answerReserveTokens?: number;
  sampling?: typeof SAMPLING;
  /** A runtime to share; when absent, the one of the process. */
  llama?: Llama;
}

/**
 * Both callbacks also get a flag that is true for the first piece of their kind in a request and
 * false afterwards.
 */
export interface StreamSink {
  onText?: OnPiece;
  onThought?: OnPiece;
}

interface LoadedChat {
  chat: LlamaChat;
  sequence: LlamaContextSequence;
}

export class LocalModelClient implements ModelClient {
  readonly #options: LocalModelClientOptions;
  readonly #generations = new SerialQueue();
  #loading: Promise<LoadedChat> | undefined;

  constructor(options: LocalModelClientOptions) {
    this.#options = options;
  }

  complete(
    request: ChatRequest,
    sink: StreamSink = {},
    signal?: AbortSignal,
  ): Promise<ChatCompletion> {
    // The queue keeps generations apart: they use the same sequence, and the usage is a difference
    // between two readings of its meter, which a second run in between would falsify.
    return this.#generations.run(() => this.#generate(request, sink, signal));
  }

  /**
   * The promise is stored, not the result, so callers that come while the model is loading wait
   * for the same load.
   */
  #loaded(): Promise<LoadedChat> {
    // A failure isn't kept: the user may put the missing file in place and try again.
    this.#loading ??= this.#load().catch((error: unknown) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }

  async #load(): Promise<LoadedChat> {
    const { modelPath, contextSize = 8192, llama } = this.#options;
    // Checked before the runtime starts, so a missing file gives a message that the user can act
    // on instead of a loader error.
    if (!existsSync(modelPath)) {
      throw new PermanentError(
        `The model file ${basename(modelPath)} is missing. Put it into ${dirname(modelPath)}, or choose a server as the assistant's model.`,
      );
    }
    const runtime = llama ?? (await sharedRuntime());
    const model = await runtime.loadModel({ modelPath, gpuLayers: "max" });
    const context = await model.createContext({ contextSize }).catch(async (error: unknown) => {
      // The next request tries again, and then the model must not be in memory twice.
      await model.dispose();
      throw error;
    });
    const sequence = context.getSequence();
    const { LlamaChat } = await import("node-llama-cpp");
    const chat = new LlamaChat({ contextSequence: sequence, autoDisposeSequence: true });
    return { chat, sequence };
  }

  async #generate(
    request: ChatRequest,
    sink: StreamSink,
    signal?: AbortSignal,
  ): Promise<ChatCompletion> {
    // A request may be cancelled while it waits in the queue. It then ends here, before a model is
    // loaded for it.
    signal?.throwIfAborted();
    const { chat, sequence } = await this.#loaded();
    const history = toHistory(request.messages);
    const functions = toFunctions(request.tools);
    const { maxTokens = 1024 } = this.#options;

    // The meter goes on counting over the life of the sequence, so the usage of this request is
    // the reading afterwards minus this one: 900 output tokens before and 1,150 after make 250.
    const before = sequence.tokenMeter.getState();
    let textSeen = false;
    let thoughtSeen = false;
    const result = await chat.generateResponse(history, {
      maxTokens,
      ...(signal && { signal }),
      ...this.#thoughtBudget(maxTokens),
      ...this.#options.sampling,
      ...(functions && { functions, documentFunctionParams: true }),
      onResponseChunk: ({ type, segmentType, text }) => {
        if (text === "") return;
        // Plain answer text has no type. Of the typed segments only thoughts are passed on. Empty
        // pieces are skipped above, so they can't use up the flag for the first piece.
        if (type === undefined) {
          sink.onText?.(text, !textSeen);
          textSeen = true;
        } else if (segmentType === "thought") {
          sink.onThought?.(text, !thoughtSeen);
          thoughtSeen = true;
        }
      },
    });
    const after = sequence.tokenMeter.getState();
    const completionTokens = after.usedOutputTokens - before.usedOutputTokens;
    if (process.env.LOCAL_LLM_DEBUG === "1") {
      logGeneration(request, maxTokens, completionTokens, result);
    }

    const calls = toolCalls(request, result, history.length);
    const hitCap = result.metadata.stopReason === "maxTokens";
    // Calls come first: a response that holds calls and also reached the token limit is reported
    // as "tool_calls", not as "length".
    const finishReason = calls.length > 0 ? "tool_calls" : hitCap ? "length" : "stop";

    return {
      choices: [
        {
          message: {
            content: result.response === "" ? null : result.response,
            ...(calls.length > 0 && { tool_calls: calls }),
          },
          finish_reason: finishReason,
        },
      ],
      usage: {
        prompt_tokens: after.usedInputTokens - before.usedInputTokens,
        completion_tokens: completionTokens,
      },
    };
  }

  /**
   * Limits thinking so that it can't use up the whole answer. With maxTokens 3072 and a reserve of
   * 1024, thoughts get 2048 tokens. With maxTokens 1024 and the same reserve the difference is 0,
   * so the minimum of 256 applies. An empty result leaves the budget to the runtime.
   */
  #thoughtBudget(maxTokens: number): { budgets?: { thoughtTokens: number } } {
    const { thinking = true, answerReserveTokens = 0 } = this.#options;
    if (!thinking) return { budgets: { thoughtTokens: 0 } };
    if (answerReserveTokens <= 0) return {};
    const thoughtTokens = Math.max(MIN_THOUGHT_TOKENS, maxTokens - answerReserveTokens);
    return { budgets: { thoughtTokens } };
  }
}

function toolCalls(
  request: ChatRequest,
  { functionCalls }: LlamaChatResponse,
  historyLength: number,
): ToolCall[] {
  const calls = (functionCalls ?? []) as { functionName: string; params: unknown }[];
  return calls.map(({ functionName, params }, place) => {
    const tool = request.tools?.find((offered) => offered.function.name === functionName);
    // The grammar makes the model write null for what it leaves out, and the tool's own schema
    // tells which nulls to drop. For a name that was not offered the schema is empty, and the
    // nulls stay.
    const given = withoutPlaceholders(params ?? {}, tool?.function.parameters ?? {});
    // The id joins the length of the history and the place of the call: two calls after 5 history
    // entries become call_5_0 and call_5_1.
    return {
      id: `call_${historyLength}_${place}`,
      type: "function",
      function: { name: functionName, arguments: JSON.stringify(given) },
    };
  });
}

function logGeneration(
  request: ChatRequest,
  maxTokens: number,
  completionTokens: number,
  result: LlamaChatResponse,
): void {
  // Shows just the first 60 characters of the latest user message, but the response in full.
  const asked = request.messages.findLast((message) => message.role === "user");
  const text = contentText(asked?.content ?? null).slice(0, 60);
  process.stderr.write(
    [
      "",
      `[local-llm DEBUG] user=${JSON.stringify(text)}`,
      `  max_tokens=${maxTokens} completionTokens=${completionTokens}`,
      `  stopReason=${result.metadata.stopReason}`,
      `  response(text)=${JSON.stringify(result.response)}`,
      `  fullResponse=${JSON.stringify(result.fullResponse)}`,
      `  functionCalls=${JSON.stringify(result.functionCalls ?? null)}`,
      "",
    ].join("\n"),
  );
}

const DEFAULT_CONTEXT_SIZE = 32_768;
const SMALLEST_CONTEXT_SIZE = 2048;

/**
 * Read once, when the module loads. The two constants above must stay above, because
 * contextSizeFrom uses them during this call.
 */
const LOCAL_CONTEXT_SIZE = contextSizeFrom(process.env.ASSISTANT_LOCAL_CONTEXT);

export function contextSizeFrom(text: string | undefined): number {
  const size = Number(text);
  // A missing or unreadable number gives 32,768, and so does one that is too small: "1024" isn't
  // raised to 2048. "4096" is accepted, but localClientFor then still takes the 8192 of the spec,
  // as the larger of the two.
  return Number.isFinite(size) && size >= SMALLEST_CONTEXT_SIZE ? size : DEFAULT_CONTEXT_SIZE;
}

const clients = new Map<string, LocalModelClient>();

/** The client for a model file, with or without thinking. The process has only one of each. */
export function localClientFor(spec: LocalModelSpec, thinking: boolean): LocalModelClient {
  const path = modelPath(spec);
  // Thinking belongs in the key because it is a fixed option of the client, not part of a request.
  const key = `${path}|${thinking ? "t" : "n"}`;
  let client = clients.get(key);
  if (!client) {
    client = new LocalModelClient({
      modelPath: path,
      contextSize: Math.max(spec.contextSize, LOCAL_CONTEXT_SIZE),
      thinking,
      maxTokens: 3072,
      answerReserveTokens: thinking ? 1024 : 0,
      sampling: SAMPLING,
    });
    clients.set(key, client);
  }
  return client;
}
