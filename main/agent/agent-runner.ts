// Runs one conversation to its end. Every message is stored as soon as it exists, so an interrupted
// run continues where it stopped, and no tool whose result is stored runs twice.

import { randomUUID } from "node:crypto";
import type {
  Attachment,
  HarnessEvent,
  ModelInfo,
  TaskConfig,
  TaskMessage,
  TaskRecord,
  ToolCall,
} from "../../shared/agent.ts";
import type { AskUser } from "../../shared/grants.ts";
import { isEmptyReply, pendingCalls, resultsOf } from "../../shared/transcript.ts";
import { debug } from "../lib/debug.ts";
import { errorText } from "../lib/errors.ts";
import {
  estimateTokens,
  fitWindow,
  isFallback,
  prepareContext,
  summarizeWith,
} from "./compaction.ts";
import { cheapestModelId, isNamed } from "./models.ts";
import { brokenOff, statusOf, textBefore, messagesOf } from "./server-clients.ts";
import { checkOrders } from "./strangers-orders.ts";
import type { SqliteTaskStore } from "./task-store.ts";
import {
  CIRCLING,
  circlingCall,
  cutOffCall,
  failure,
  type CallCallbacks,
  type CallInChat,
  type ChatTool,
  type ToolOutcome,
  type ToolRegistry,
} from "../tools/tool-registry.ts";
import { createChatHistoryTool, createExpandResultTool } from "./transcript-tools.ts";
import type {
  ChatChoice,
  ChatCompletion,
  ChatUsage,
  Compaction,
  ContextProvider,
  ListModels,
  ModelClient,
  Summarize,
} from "./types.ts";
import { toProviderMessages, toWire, withoutEarlierPictures } from "./wire.ts";

const DEFAULT_MAX_STEPS = 20;
const DEFAULT_WINDOW_TOKENS = 128_000;
const ANSWER_SHARE = 1 / 6;
const MAX_ANSWER_TOKENS = 4096;
/** Tool descriptions repeat themselves, so they need fewer tokens than other text. */
const LETTERS_PER_TOOL_TOKEN = 5.5;

/** Words that occur in every server's message when a model can't take pictures. */
const PICTURES_REFUSED = /image|multimodal/i;
/** Words for a request that is too long. "Takes too long" only means that the server is slow. */
const LENGTH_REFUSED =
  /context.{0,20}(length|size|window)|(?<!(takes|took|taking) )too (long|large)|(exceed|reduce|maximum|must be <=).*(token|length)/i;
/** A rate limit that is reported in the middle of an answer has no status code, only words. */
const RATE_LIMITED = /rate.?limit|quota/i;
/** After each refusal, the messages are cut to this share of their length. */
const REFUSED_SHARE = 0.6;

// Finish reasons that servers give.
const BROKEN_OFF = ["content_filter", "error", "abort", "insufficient_system_resource"];
const AT_LIMIT = ["length", "model_length"];

const GO_ON =
  "[Your answer was cut off here. Go on exactly where it ended, in the same language, without repeating anything.]";

const CALL_IT =
  "[Nothing was done: you wrote a tool call as text. Call the tool itself. If you meant none, answer again.]";

export interface AgentRunnerDeps {
  store: SqliteTaskStore;
  client: ModelClient;
  /** The tools for reading earlier messages are added if they are missing. */
  tools: ToolRegistry;
  listModels?: ListModels;
  contextProvider?: ContextProvider;
  localTime?: () => string;
  onEvent?: (event: HarnessEvent) => void;
  /** Gets the error itself. The stored conversation keeps only its text. */
  onFailure?: (error: unknown) => void;
  /** Absent when nobody is watching the run. */
  askUser?: AskUser;
  /** Whether another person shares the document with the user. */
  isReceived?: (docId: string) => boolean;
  /** Ends the wait for a tool. The client has its own signal. */
  signal?: AbortSignal;
  /** Whether the user stopped the run, and not the end of the application. */
  isStopped?: () => boolean;
  /** The model that is really asked when a conversation names this one. */
  modelFor?: (wanted: string) => string;
  /** Window sizes that servers named when they refused a request, by model. */
  toldWindows?: Map<string, number>;
}

/**
 * The caller must run a conversation only once at a time. If a run fails, the failed task is
 * returned. It only throws when the task is missing or its configuration can't be read.
 */
export class AgentRunner {
  readonly #deps: AgentRunnerDeps;
  // Each message of the user gets a new runner, so these begin anew.
  readonly #since = new Date().toISOString();
  readonly #answers = { refusals: 0 };

  constructor(deps: AgentRunnerDeps) {
    this.#deps = deps;
  }

  async startTask(config: TaskConfig, id: string = randomUUID()): Promise<TaskRecord> {
    const task = this.#deps.store.createTask(id, JSON.stringify(config));
    return this.run(task, config, false);
  }

  /** An answer that the user stopped, or that was cut off, continues only if they ask for it. */
  async resumeTask(id: string, isAsked = false): Promise<TaskRecord> {
    const task = this.#existing(id);
    const isWhole = () => !this.#deps.store.getMessages(id).at(-1)?.ending;
    if (task.status === "completed" && !(isAsked && !isWhole())) return task;
    return this.run(task, configOf(task), true);
  }

  async continueTask(
    id: string,
    prompt: string,
    attachments?: Attachment[],
    openInApp?: string,
  ): Promise<TaskRecord> {
    const { store } = this.#deps;
    const task = this.#existing(id);
    const config = configOf(task);
    const idleSince = store.lastMessageAt(id) ?? undefined;
    const messages = store.getMessages(id);
    await this.#storeOpening(id, config, messages);
    // The results of interrupted calls have to come before the new message.
    await this.#answerPendingCalls(id, config, messages);
    store.appendMessage(id, await this.userMessage(id, prompt, attachments, openInApp));
    return this.run(task, config, true, idleSince);
  }

  async userMessage(
    taskId: string,
    prompt: string,
    attachments?: Attachment[],
    openInApp?: string,
  ): Promise<TaskMessage> {
    const { contextProvider, localTime } = this.#deps;
    const message: TaskMessage = {
      role: "user",
      content: prompt,
      attachments: attachments?.length ? attachments : undefined,
      sentAt: localTime?.(),
      openInApp,
    };
    // The context is only a help, so a failing search must not end the run.
    const context = await (async () => contextProvider?.({ taskId, prompt }))().catch(() => null);
    if (!context?.hits.length) return message;
    this.#emit({ type: "context-retrieved", taskId, context });
    return { ...message, context };
  }

  async run(
    task: TaskRecord,
    config: TaskConfig,
    resumed: boolean,
    idleSince?: string,
  ): Promise<TaskRecord> {
    try {
      return await this.#runToEnd(task, config, resumed, idleSince).catch((error: unknown) =>
        this.#endEarly(task.id, error),
      );
    } catch (error) {
      this.#deps.onFailure?.(error);
      return this.#fail(task, errorText(error));
    }
  }

  async #runToEnd(
    task: TaskRecord,
    config: TaskConfig,
    resumed: boolean,
    idleSince: string | undefined,
  ): Promise<TaskRecord> {
    const { store, listModels } = this.#deps;
    const taskId = task.id;
    const { maxSteps = DEFAULT_MAX_STEPS } = config.options ?? {};
    const messages = store.getMessages(taskId);
    // Stored before anything can fail, so the user's words are kept in any case.
    await this.#storeOpening(taskId, config, messages);

    const model = this.#resolveModel(task, config);
    store.updateTask(taskId, { status: "running", error: null });
    const offered = (await listModels?.()) ?? [];
    const asked = this.#deps.modelFor?.(model) ?? model;
    const info = offered.find((known) => isNamed(known, asked));
    const windowTokens =
      this.#deps.toldWindows?.get(asked) ?? info?.contextWindow ?? DEFAULT_WINDOW_TOKENS;
    const run: Run = {
      taskId,
      config,
      model,
      askedModel: asked,
      info,
      windowTokens,
      mostTokens: Infinity,
      summarize: this.#summarizeFor(model, windowTokens, offered),
      idleSince,
    };
    this.#offerTranscriptTools(config);

    this.#emit(
      resumed
        ? { type: "task-resume", taskId, model, messages: messages.length }
        : { type: "task-start", taskId, model },
    );

    const priorReplies = countReplies(messages);
    for (;;) {
      if (await this.#answerPendingCalls(taskId, config, messages)) continue;

      const last = messages.at(-1);
      if (last?.role === "assistant" && !last.ending) return this.#complete(taskId, last.content);

      const step = countReplies(messages) - priorReplies + 1;
      if (step > maxSteps) throw new Error(`exceeded maxSteps (${maxSteps})`);
      this.#emit({ type: "step", taskId, step });

      const { message, finish_reason } = await this.#ask(run, messages);
      const content = message.content ?? null;
      if (BROKEN_OFF.includes(finish_reason)) {
        const failure = new Error(`The model server broke off its answer (${finish_reason}).`);
        throw brokenOff(failure, content ?? "");
      }
      if (AT_LIMIT.includes(finish_reason)) {
        if (!content?.trim()) {
          throw new Error("The model reached its length limit before it wrote an answer.");
        }
        // The tool calls of this answer may be cut off too, so they are dropped.
        this.#append(taskId, messages, { role: "assistant", content, ending: "cut-off" });
        return this.#complete(taskId, content);
      }
      const { tools } = this.#deps;
      const calls = withOwnIds(message.tool_calls ?? []).map((call) => tools.asRead(call));
      this.#append(taskId, messages, {
        role: "assistant",
        content,
        ...(calls.length > 0 && { tool_calls: calls }),
      });
      const toolCalls = calls.map((call) => call.function.name);
      this.#emit({ type: "assistant", taskId, content, toolCalls });
    }
  }

  #complete(taskId: string, result: string | null): TaskRecord {
    const patch = { status: "completed", result: result ?? undefined } as const;
    const done = this.#deps.store.updateTask(taskId, patch);
    this.#emit({ type: "task-complete", taskId });
    return done;
  }

  /** Stores what the user could already read. Only a run that the user stopped is complete. */
  #endEarly(taskId: string, error: unknown): TaskRecord {
    const { store, isStopped } = this.#deps;
    const isWish = isStopped?.() ?? false;
    const content = textBefore(error) ?? null;
    if (!isWish && content === null) throw error;
    // Another reply after calls without results would leave those calls unanswered for good.
    if (pendingCalls(store.getMessages(taskId)).length > 0) throw error;
    const ending = isWish ? "stopped" : "closed";
    store.appendMessage(taskId, { role: "assistant", content, ending });
    if (!isWish) throw error;
    return this.#complete(taskId, content);
  }

  async #storeOpening(taskId: string, config: TaskConfig, messages: TaskMessage[]): Promise<void> {
    if (messages.some((message) => message.role !== "system")) return;
    const { system, prompt, attachments, openInApp } = config;
    const first = await this.userMessage(taskId, prompt, attachments, openInApp);
    if (system && messages.length === 0) {
      this.#append(taskId, messages, { role: "system", content: system });
    }
    this.#append(taskId, messages, first);
  }

  #append(taskId: string, messages: TaskMessage[], message: TaskMessage): void {
    this.#deps.store.appendMessage(taskId, message);
    messages.push(message);
  }

  /** The model for this run. A conversation stays with the model of its first run. */
  #resolveModel(task: TaskRecord, { policy }: TaskConfig): string {
    if (task.model) return task.model;
    const { model } = policy;
    this.#deps.store.updateTask(task.id, { model });
    return model;
  }

  /** Old messages are summarised by the cheapest model that holds as much. */
  #summarizeFor(model: string, windowTokens: number, models: ModelInfo[]): Summarize {
    const holdsAsMuch = ({ contextWindow }: ModelInfo) => (contextWindow ?? 0) >= windowTokens;
    const { client } = this.#deps;
    const cheapest = cheapestModelId(models.filter(holdsAsMuch));
    return summarizeWith(client.silent?.() ?? client, cheapest ?? model);
  }

  #offerTranscriptTools(config: TaskConfig): void {
    const { tools, store } = this.#deps;
    if (config.options?.context && !tools.has("expand_result")) {
      tools.register(createExpandResultTool(store));
    }
    if (!tools.has("chat_history")) tools.register(createChatHistoryTool(store));
  }

  /** Runs the calls of the last reply that have no result yet. Returns false if there are none. */
  async #answerPendingCalls(
    taskId: string,
    config: TaskConfig,
    messages: TaskMessage[],
  ): Promise<boolean> {
    const pending = pendingCalls(messages);
    if (pending.length === 0) return false;

    const { tools, store, askUser: ask } = this.#deps;
    this.#offerTranscriptTools(config);
    const reply = messages.findLastIndex(({ role }) => role === "assistant");
    const placeOf = (call: ToolCall): CallInChat => ({
      reply,
      index: messages[reply]?.tool_calls?.indexOf(call) ?? -1,
      isUnwatched: !ask,
      since: this.#since,
    });
    const keep = ({ callId, content, attachments }: ToolOutcome) =>
      this.#append(taskId, messages, {
        role: "tool",
        content,
        tool_call_id: callId,
        attachments,
      });

    if (isCircling(messages)) {
      for (const call of pending) keep(circlingCall(call));
      return true;
    }

    const cutOff = pending.filter((call) => store.hasStartedCall(taskId, placeOf(call)));
    for (const call of cutOff) keep(cutOffCall(call));
    const calls = pending.filter((call) => !cutOff.includes(call));
    const { refused, meant, inChat } = await checkOrders({
      calls: calls.filter((call) => tools.has(call.function.name)),
      messages,
      config,
      lossesOf: (call, inChat) => tools.lossesOf(call, taskId, { ...placeOf(call), ...inChat }),
      answers: this.#answers,
      isReceived: this.#deps.isReceived,
      ask,
    });
    for (const [call, why] of refused) keep(failure(call, why));
    await tools.executeBatch(
      calls.filter((call) => !refused.has(call)),
      taskId,
      keep,
      {
        ...this.#callEvents(taskId, placeOf),
        placeOf: (call) => ({ ...placeOf(call), ...inChat, isMeant: meant.has(call) }),
      },
      this.#deps.signal,
    );
    return true;
  }

  #callEvents(taskId: string, placeOf: (call: ToolCall) => CallInChat): CallCallbacks {
    const { store, tools } = this.#deps;
    return {
      onStart: (call) => {
        const { name } = call.function;
        if (tools.get(name)?.runsOnce) store.noteStartedCall(taskId, placeOf(call));
        this.#emit({ type: "tool-start", taskId, callId: call.id, tool: name });
      },
      onEnd: ({ callId, toolName, ok }) =>
        this.#emit({ type: "tool-end", taskId, callId, tool: toolName, ok }),
      onRetry: (call, { attempt, delayMs, error }) =>
        this.#emit({
          type: "retry",
          taskId,
          scope: `tool:${call.function.name}`,
          attempt,
          delayMs,
          error: errorText(error),
        }),
    };
  }

  /** If the model only wrote about calling a tool, it is asked a second time. */
  async #ask(run: Run, messages: TaskMessage[]): Promise<ChatChoice> {
    const offered = this.#deps.tools.toChatTools();
    const choice = await this.#reply(run, messages, offered);
    const narrated = narratedToolCall(choice, offered);
    if (narrated === undefined) return choice;
    const reason = `model narrated \`${narrated}\` as text instead of calling it`;
    this.#emit({ type: "model-retry", taskId: run.taskId, reason });
    // Without this message, most models would write the same again.
    return this.#reply(run, messages, offered, [
      { role: "assistant", content: choice.message.content ?? null },
      { role: "user", content: CALL_IT },
    ]);
  }

  /** Few servers say how much they accept, so one that refuses gets a shorter conversation. */
  async #reply(
    run: Run,
    messages: TaskMessage[],
    offered: ChatTool[],
    unstored: TaskMessage[] = [],
  ): Promise<ChatChoice> {
    const toolTokens = JSON.stringify(offered).length / LETTERS_PER_TOOL_TOKEN;
    const knownWindow = run.windowTokens;
    for (let refused = Infinity, refusal: unknown; ;) {
      const { windowTokens } = run;
      const answerTokens = Math.min(windowTokens * ANSWER_SHARE, MAX_ANSWER_TOKENS);
      const left = Math.max(windowTokens - toolTokens - answerTokens, answerTokens);
      const room = Math.min(left, run.mostTokens);
      const { messages: wire, compaction } = await this.#condensed(run, messages.map(toWire), room);
      // If the summary failed, the model would forget the part it covers. That is accepted only if
      // the run can't go on otherwise, not because the connection was lost or the run stopped.
      const isSummed = compaction && !isFallback(compaction.record.summary);
      if (isSummed) this.#keepCompaction(run, compaction);
      const cutOff = messages.findLast((message) => !isEmptyReply(message))?.ending;
      const question = wire.findLast(({ role }) => role === "user");
      if (cutOff) wire.push({ role: "user", content: GO_ON });
      const sent = fitWindow([...wire, ...unstored], room, question);
      const tokens = estimateTokens(sent);
      if (tokens >= refused) throw tooLong(refusal);
      try {
        const { usage, choices } = await this.#send(run, sent, offered);
        // Remembered only now: the number in the refusal may be the limit for something else.
        if (windowTokens < knownWindow) this.#deps.toldWindows?.set(run.askedModel, windowTokens);
        if (compaction && !isSummed) this.#keepCompaction(run, compaction);
        this.#recordUsage(run, usage, windowTokens);
        const [choice] = choices ?? [];
        if (!choice) throw new Error("model response has no choices");
        return choice;
      } catch (error) {
        if (!refusesLength(error)) throw error;
        refused = tokens;
        refusal = error;
        run.mostTokens = tokens * REFUSED_SHARE;
        const told = windowIn(messagesOf(error));
        if (told < windowTokens) {
          run.windowTokens = told;
          run.mostTokens = tokens * 0.9;
        }
      }
    }
  }

  /** If the model takes no pictures, the messages are sent again without the earlier ones. */
  async #send(
    run: Run,
    messages: readonly TaskMessage[],
    tools: ChatTool[],
  ): Promise<ChatCompletion> {
    const { client } = this.#deps;
    const complete = (sent: readonly TaskMessage[]) =>
      client.complete({
        model: run.model,
        messages: toProviderMessages(sent),
        tools,
        conversation_id: run.taskId,
      });
    const blind = withoutEarlierPictures(messages);
    if (run.isBlind && blind) return complete(blind);
    try {
      return await complete(messages);
    } catch (error) {
      if (!blind || !refusesPictures(error)) throw error;
      run.isBlind = true;
      return complete(blind);
    }
  }

  async #condensed(
    run: Run,
    messages: TaskMessage[],
    windowTokens: number,
  ): Promise<{ messages: TaskMessage[]; compaction?: Compaction }> {
    const { store } = this.#deps;
    const { taskId, config, info, summarize } = run;
    const compaction = config.options?.context;
    if (!compaction) return { messages };

    // Only the pause before the user's new message counts, and only once.
    const lastMessageAt = run.idleSince ?? store.lastMessageAt(taskId);
    run.idleSince = undefined;
    return prepareContext({
      messages,
      records: store.getCompactions(taskId),
      config: compaction,
      windowTokens,
      ...(info?.cacheTtlSeconds != null && { cacheTtlMs: info.cacheTtlSeconds * 1000 }),
      ...(lastMessageAt && { lastMessageAtMs: Date.parse(lastMessageAt) }),
      nowMs: Date.now(),
      summarize,
    });
  }

  #keepCompaction(run: Run, compaction: Compaction): void {
    const { record, reason, beforeTokens, afterTokens } = compaction;
    this.#deps.store.appendCompaction(run.taskId, record);
    this.#emit({
      type: "compaction",
      taskId: run.taskId,
      gen: record.gen,
      reason,
      coveredThroughSeq: record.coveredThroughSeq,
      beforeTokens,
      afterTokens,
      promotedFacts: record.promotedFrozen.length,
      elidedOutputs: record.elidedSeqs.length,
    });
  }

  #recordUsage(run: Run, usage: Partial<ChatUsage> | undefined, windowTokens: number): void {
    const { taskId, info } = run;
    const promptTokens = count(usage?.prompt_tokens);
    const completionTokens = count(usage?.completion_tokens);
    const cachedTokens = count(usage?.prompt_tokens_details?.cached_tokens);
    const tokens = { promptTokens, completionTokens, cachedTokens };
    const costUsd = costOf(tokens, info);
    this.#deps.store.recordUsage(taskId, { ...tokens, costUsd });
    this.#emit({
      type: "context",
      taskId,
      promptTokens,
      cachedTokens,
      windowTokens,
      fraction: windowTokens > 0 ? promptTokens / windowTokens : 0,
      costUsd,
    });
  }

  #fail(task: TaskRecord, error: string): TaskRecord {
    let failed: TaskRecord = { ...task, status: "failed", error };
    try {
      failed = this.#deps.store.updateTask(task.id, { status: "failed", error });
    } catch (storeError) {
      // The workspace may have been closed. The next resume finds the stored messages.
      console.error(`[agent] task ${task.id} not marked failed: ${errorText(storeError)}`);
    }
    this.#emit({ type: "task-failed", taskId: task.id, error });
    return failed;
  }

  #existing(id: string): TaskRecord {
    const task = this.#deps.store.getTask(id);
    if (!task) throw new Error(`task not found: ${id}`);
    return task;
  }

  #emit(event: HarnessEvent): void {
    debug("agent", () => `${event.taskId} ${event.type}`);
    this.#deps.onEvent?.(event);
  }
}

interface Run {
  taskId: string;
  config: TaskConfig;
  model: string;
  askedModel: string;
  info: ModelInfo | undefined;
  windowTokens: number;
  /** How many tokens the messages may have, once the server has refused more. */
  mostTokens: number;
  summarize: Summarize;
  idleSince: string | undefined;
  /** The model has refused pictures. */
  isBlind?: boolean;
}

function configOf(task: TaskRecord): TaskConfig {
  return JSON.parse(task.configJson) as TaskConfig;
}

/** Whether the server refused because of the pictures. One photo can already be too large. */
function refusesPictures(error: unknown): boolean {
  return statusOf(error) === 413 || PICTURES_REFUSED.test(messagesOf(error));
}

/** A rate limit also mentions too many tokens, but passes, unless one request alone exceeds it. */
function refusesLength(error: unknown): boolean {
  const words = messagesOf(error);
  const isRateLimit = statusOf(error) === 429 || RATE_LIMITED.test(words);
  return (isRateLimit ? /too large/i : LENGTH_REFUSED).test(words);
}

/** Names no length: the estimate may be below the limit in the server's words, and confuse. */
function tooLong(refusal: unknown): Error {
  return new Error(
    `Your message and the assistant's tools are more than this model has room for. Set a longer context on its server, choose another model, or write less. (${errorText(refusal)})`,
  );
}

/** The size in "maximum context length is 16,384 tokens"; Infinity if there is none. */
function windowIn(refusal: string): number {
  const [, tokens] =
    /(?:context (?:length|size|window)|maximum)\D{0,40}(\d[\d,]{3,})/i.exec(refusal) ?? [];
  return tokens ? Number(tokens.replaceAll(",", "")) : Infinity;
}

function countReplies(messages: TaskMessage[]): number {
  return messages.filter((message) => message.role === "assistant").length;
}

function count(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

function costOf(
  tokens: { promptTokens: number; completionTokens: number; cachedTokens: number },
  info: ModelInfo | undefined,
): number {
  if (!info?.pricing) return 0;
  const { inputPerMTok, outputPerMTok, cacheHitInputScale } = info.pricing;
  const fresh = Math.max(tokens.promptTokens - tokens.cachedTokens, 0);
  const input = fresh * inputPerMTok + tokens.cachedTokens * inputPerMTok * cacheHitInputScale;
  return (input + tokens.completionTokens * outputPerMTok) / 1_000_000;
}

/** The tool that a small model only writes as text: as `name(`, perhaps in a list, or as JSON. */
function narratedToolCall(choice: ChatChoice, offered: ChatTool[]): string | undefined {
  const { content, tool_calls } = choice.message;
  if (tool_calls?.length || !content) return undefined;
  const names = new Set(offered.map((tool) => tool.function.name));
  const [, inJson] =
    /^[^{]{0,40}\{[^}]{0,60}?"(?:name|function|tool)"\s*:\s*"(\w+)"/.exec(content) ?? [];
  if (inJson && names.has(inJson)) return inJson;
  return content
    .split("\n")
    .map((line) => /^[\s>*+-]*(?:`[`*]*)?([A-Za-z_]\w*)[`*]*\s*\(/.exec(line)?.[1])
    .find((name) => name !== undefined && names.has(name));
}

/** Some servers give all calls of a reply the same id, but results are found by it. */
function withOwnIds(calls: ToolCall[]): ToolCall[] {
  const taken = new Set<string>();
  return calls.map((call) => {
    let { id } = call;
    for (let count = 2; taken.has(id); count++) id = `${call.id}_${count}`;
    taken.add(id);
    return { ...call, id };
  });
}

/** Results with these words count as equal, though their ids differ. */
const DONE_BEFORE = [CIRCLING, "There also is"];

/** Weak models can repeat a reply endlessly: one user had thirty equal to-dos. */
function isCircling(messages: readonly TaskMessage[]): boolean {
  const asked = messages.findLastIndex(({ role }) => role === "user");
  const replies = messages.flatMap(({ role, tool_calls = [] }, at) => {
    if (at < asked || role !== "assistant") return [];
    const results = [...resultsOf(messages, at).values()].map(({ content }) => content ?? "");
    return { calls: JSON.stringify(tool_calls.map((call) => call.function)), results };
  });
  const latest = replies.slice(-3);
  if (latest.length < 3 || new Set(latest.map(({ calls }) => calls)).size > 1) return false;
  const [before, last] = latest;
  return last!.results.every(
    (text, at) => text === before!.results[at] || DONE_BEFORE.some((words) => text.includes(words)),
  );
}
