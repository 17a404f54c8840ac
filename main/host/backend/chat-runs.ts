// Runs the agent for chat requests, one at a time for each conversation. Every message is stored
// first, so that a run can continue after it was stopped, has failed or was interrupted.

import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type {
  ConversationSummary,
  ModelInfo,
  RetrievedContext,
  TaskConfig,
  TaskRecord,
} from "../../../shared/agent.ts";
import type { ChatSendInput, Transcript } from "../../../shared/chat.ts";
import type { Document } from "../../../shared/documents.ts";
import { parseJson, recordOf } from "../../../shared/json.ts";
import { nextRunMs, plannedRunAfter, type JobData } from "../../../shared/jobs.ts";
import type { AskUser } from "../../../shared/grants.ts";
import type { LocalModelRow, ModelServer, Settings } from "../../../shared/settings.ts";
import {
  isAnsweredBy,
  mergeServerModels,
  resolveActiveServer,
} from "../../../shared/settings-rules.ts";
import { compareTexts, excerpt } from "../../../shared/text.ts";
import { localNowLabel } from "../../../shared/time.ts";
import { AgentRunner } from "../../agent/agent-runner.ts";
import { chatSystemPrompt, openDocLabel } from "../../agent/chat-prompt.ts";
import { COMPACTION } from "../../agent/compaction.ts";
import { decoded } from "../../agent/known-texts.ts";
import { listLocalModels, resolveLocalSpec } from "../../agent/local/catalogue.ts";
import { isUnreached, pauseAskedBy, statusOf } from "../../agent/server-clients.ts";
import { mayFollow } from "../../agent/strangers-orders.ts";
import type { TaskSnapshot } from "../../agent/task-store.ts";
import { SerialQueue, settledWithin } from "../../lib/async.ts";
import { errorText } from "../../lib/errors.ts";
import { CONTEXT_SEARCH_LIMIT, gateContext } from "../../search/context-gate.ts";
import { ACCOUNT_SERVER_URL } from "../environment.ts";
import { isAccountServer, listServerModels, type ModelAccessFactory } from "../model-access.ts";
import { noModelsListed } from "../model-failures.ts";
import { buildDisclosureRegistry } from "./deferred-tools.ts";
import type { EventHub } from "./event-hub.ts";
import type { SearchSetup } from "./search.ts";

const MEMORY_SCAN_LIMIT = 10_000;
const CLOSE_LIMIT_MS = 3_000;
const TOLD_SIZES_LIFE_MS = 3_600_000;
const FIRST_BUSY_PAUSE_MS = 2_000;
const LONGEST_BUSY_PAUSE_MS = 60_000;
const BUSY_LIMIT_MS = 3_600_000;
/** The answers of a model server that is overloaded or is still loading its model. */
const BUSY_STATUSES = [429, 502, 503, 504];
/** After this time, the result of a scheduled run is of no use. */
const LONGEST_WAIT_MS = 24 * 3_600_000;
const CUT_OFF = "The workspace was closed before this answer was complete.";

export interface ChatRunsOptions extends SearchSetup {
  events: EventHub;
  modelAccess: ModelAccessFactory;
  askUser: AskUser;
  isReceived: (docId: string) => boolean;
}

export class ChatRuns {
  readonly #options: ChatRunsOptions;
  readonly #queues = new Map<string, SerialQueue>();
  /** Aborting these stops the runs that have begun. */
  readonly #switches = new Map<string, AbortController>();
  #windowSizes = { server: "", untilMs: 0, windows: new Map<string, number>() };
  readonly #deleted = new Map<string, TaskSnapshot>();
  #closing = false;

  constructor(options: ChatRunsOptions) {
    this.#options = options;
    // These runs were interrupted. Only failed runs can be continued.
    options.tasks.failUnfinished(CUT_OFF);
    // Done at the start, as deleted conversations can be restored until the end.
    options.documents.forgetTasks((id) => !this.has(id));
  }

  async send(input: ChatSendInput): Promise<ConversationSummary> {
    const { documents } = this.#options;
    const id = input.conversationId ?? input.newId ?? randomUUID();
    const attachments = input.attachments?.length ? input.attachments : undefined;
    const openInApp = input.openDoc && openDocLabel(documents, input.openDoc);

    return this.#run(id, (runner) => {
      if (input.conversationId) return runner.continueTask(id, input.text, attachments, openInApp);
      return runner.startTask({ ...this.#newConversation(input.text), attachments, openInApp }, id);
    });
  }

  retry(id: string): Promise<ConversationSummary> {
    return this.#run(id, (runner) => runner.resumeTask(id, true));
  }

  /**
   * Asks before a link in an answer opens, if a page may have told the model to write something
   * private into it. Without an id, it isn't known what the model has read.
   */
  async mayFollow(id: string | null, address: string): Promise<boolean> {
    const { tasks, isReceived, askUser } = this.#options;
    const task = id && tasks.getTask(id);
    if (task) {
      const config = recordOf(parseJson(task.configJson));
      if (mayFollow(address, { messages: tasks.getMessages(task.id), config, isReceived }))
        return true;
    }
    return askUser({
      title: "Open this page?",
      deeds: [{ deed: decoded(address) }],
      text: "The assistant has written this address, maybe with words from your notes. Whoever has the page can read all of it.",
      action: "Open",
    });
  }

  has(id: string): boolean {
    return this.#options.tasks.getTask(id) !== undefined;
  }

  /**
   * Starts a run that must happen only once, or continues an interrupted one. Nobody is there to
   * press "Retry", so it waits while the model server is busy or can't be reached.
   */
  async startOrResume(id: string, prompt: string, job: Document): Promise<ConversationSummary> {
    const next = plannedRunAfter(job.data as JobData, Date.now());
    let pauseMs = FIRST_BUSY_PAUSE_MS;
    for (let waitedMs = 0; ;) {
      let failure: unknown;
      const run = await this.#run(
        id,
        (runner) =>
          this.has(id)
            ? runner.resumeTask(id)
            : runner.startTask(this.#newConversation(prompt, job), id),
        (error) => (failure = error),
      );
      const askedMs = pauseAskedBy(failure);
      const isBusy = BUSY_STATUSES.includes(statusOf(failure) ?? 0);
      if (!askedMs && !isBusy && !isUnreached(failure)) return run;
      if (waitedMs >= BUSY_LIMIT_MS || askedMs > LONGEST_WAIT_MS) return run;
      const restMs = Math.max(pauseMs, askedMs);
      // This run must have ended before the job's next one.
      if (next && Date.now() + restMs + LONGEST_BUSY_PAUSE_MS > nextRunMs(next)) return run;
      await sleep(restMs, undefined, { ref: false });
      waitedMs += restMs;
      // If the conversation was deleted in the meantime, it must not start again.
      if (this.#closing || !this.has(id)) return run;
      if (this.#isCalledOff(id, job.id)) {
        // This ends it as "Stop" would. After a failure, the user would be asked to try again.
        return this.#run(id, (runner) => {
          this.cancel(id);
          return runner.resumeTask(id);
        });
      }
      pauseMs = Math.min(pauseMs * 2, LONGEST_BUSY_PAUSE_MS);
    }
  }

  /** Whether somebody has cancelled the job. After its first tool call, the run itself may have. */
  #isCalledOff(id: string, jobId: string): boolean {
    const job = this.#options.documents.get(jobId);
    if (job && job.data.status !== "cancelled") return false;
    return !this.#options.tasks.getMessages(id).some((message) => message.role === "tool");
  }

  cancel(id: string): boolean {
    const stop = this.#switches.get(id);
    if (!stop || stop.signal.aborted) return false;
    stop.abort();
    return true;
  }

  conversations(): ConversationSummary[] {
    return this.#options.tasks
      .listPrompts()
      .map((task) => summaryOf(task, task.prompt))
      .sort((a, b) => compareTexts(b.updatedAt, a.updatedAt));
  }

  transcript(id: string): Transcript {
    const task = this.#options.tasks.getTask(id);
    if (!task) throw new Error(`conversation not found: ${id}`);
    return { task: toSummary(task), messages: this.#options.tasks.getMessages(id) };
  }

  delete(id: string): void {
    if (this.#queues.has(id)) throw new Error("can't delete a conversation while it's running");
    const snapshot = this.#options.tasks.detachTask(id);
    if (!snapshot) throw new Error(`conversation not found: ${id}`);
    this.#deleted.set(id, snapshot);
    this.#options.events.forget(id);
  }

  /** A conversation can be restored until the workspace closes. */
  restore(id: string): ConversationSummary {
    const snapshot = this.#deleted.get(id);
    if (!snapshot) throw new Error(`no deleted conversation to restore: ${id}`);
    this.#options.tasks.attachTask(snapshot);
    this.#deleted.delete(id);
    const task = this.#options.tasks.getTask(id);
    if (!task) throw new Error(`restore failed: ${id}`);
    return toSummary(task);
  }

  /** The models of the active model server, even if the provider is another one. */
  modelsList(): Promise<ModelInfo[]> {
    const server = resolveActiveServer(this.#options.settings.get());
    return server ? listServerModels(server, this.#options.logins) : Promise.resolve([]);
  }

  async refreshServerModels(serverId: string): Promise<Settings> {
    const { settings, logins } = this.#options;
    const server = this.#server(serverId);
    if (!server) return settings.get();

    this.#windowSizes.untilMs = 0;
    let fetched: ModelInfo[] | undefined;
    let lastError: string | null = null;
    try {
      fetched = await listServerModels(server, logins);
      const hasNone = fetched.length === 0 && !server.models.some((model) => model.manual);
      // If the account has no model, the chat explains what to do.
      if (hasNone && !isAccountServer(server.url)) {
        lastError = noModelsListed(server.url);
      }
    } catch (error) {
      lastError = errorText(error);
    }
    // The servers may have been edited during the request, so they are read again.
    const servers = settings.get().servers.map((known) => {
      if (known.id !== serverId) return known;
      const models = fetched ? mergeServerModels(known.models, fetched) : known.models;
      return { ...known, models, lastError };
    });
    settings.update({ servers });
    const active = resolveActiveServer(settings.get());
    // Whoever adds a server of their own wants it to answer, whatever the account server offers.
    const isNew = server.models.length === 0 && !isAccountServer(server.url);
    const isWanted = active?.models.length === 0 || isAccountServer(active?.url ?? "");
    if (isNew && fetched?.length && isWanted) {
      settings.update({ activeModel: { serverId, modelId: "" } });
    }
    return settings.get();
  }

  /** The key is only used for this server's address. An empty one deletes it. */
  async setServerKey(serverId: string, key: string): Promise<void> {
    const server = this.#server(serverId);
    if (server && key.trim() && isAccountServer(server.url)) {
      throw new Error("This server knows you by your account: it needs no key.");
    }
    await this.#options.logins.keys.set(server ?? { id: serverId, url: "" }, key);
  }

  async keyedServers(): Promise<string[]> {
    const { settings, logins } = this.#options;
    const ids = settings
      .get()
      .servers.map(async (server) => ((await logins.keys.get(server)) ? [server.id] : []));
    return (await Promise.all(ids)).flat();
  }

  localModels(): Promise<LocalModelRow[]> {
    return listLocalModels();
  }

  /** Stops all runs and waits for them, because their stores close next. */
  async close(): Promise<void> {
    this.#closing = true;
    for (const stop of this.#switches.values()) stop.abort();
    const ends = [...this.#queues.values()].map((queue) => queue.idle());
    await settledWithin(Promise.all(ends), CLOSE_LIMIT_MS);
  }

  async #run(
    id: string,
    work: (runner: AgentRunner) => Promise<TaskRecord>,
    onFailure?: (error: unknown) => void,
  ): Promise<ConversationSummary> {
    const queue = this.#queues.get(id) ?? new SerialQueue();
    this.#queues.set(id, queue);
    try {
      const task = await queue.run(async () => {
        const stop = new AbortController();
        // A message that was waiting is still stored, but no longer answered.
        if (this.#closing) stop.abort();
        this.#switches.set(id, stop);
        try {
          const ended = await work(this.#buildRunner(id, stop.signal, onFailure));
          // A cancelled run would look as if the user had stopped it.
          const isCutOff = this.#closing && stop.signal.aborted && ended.status === "failed";
          return isCutOff ? this.#options.tasks.updateTask(id, { error: CUT_OFF }) : ended;
        } finally {
          this.#switches.delete(id);
        }
      });
      return toSummary(task);
    } finally {
      if (!queue.busy) this.#queues.delete(id);
    }
  }

  /** Context sizes that this server named in refusals. Editing the server deletes them. */
  #toldWindows(): Map<string, number> {
    const active = resolveActiveServer(this.#options.settings.get());
    const server = JSON.stringify(active && [active.id, active.url, active.models]);
    if (this.#windowSizes.server !== server || Date.now() > this.#windowSizes.untilMs) {
      this.#windowSizes = { server, untilMs: Date.now() + TOLD_SIZES_LIFE_MS, windows: new Map() };
    }
    return this.#windowSizes.windows;
  }

  #buildRunner(
    taskId: string,
    signal: AbortSignal,
    onFailure?: (error: unknown) => void,
  ): AgentRunner {
    const { events, tasks, registry, settings, logins, modelAccess, askUser, isReceived } =
      this.#options;
    const access = modelAccess(
      settings.get(),
      {
        signal,
        isServerLet: () => isAnsweredBy(ACCOUNT_SERVER_URL, settings.get()),
        onDelta: (delta, reset) => events.emit({ type: "chat-delta", taskId, delta, reset }),
        onReasoning: (delta, reset) =>
          events.emit({ type: "chat-reasoning", taskId, delta, reset }),
        onRetry: ({ attempt, delayMs, error }) =>
          events.emit({
            type: "harness",
            event: {
              type: "retry",
              taskId,
              scope: "model",
              attempt,
              delayMs,
              error: errorText(error),
            },
          }),
      },
      logins,
    );
    return new AgentRunner({
      store: tasks,
      client: access.client,
      tools: buildDisclosureRegistry(registry, () => tasks.getCompactions(taskId).length > 0),
      listModels: () => access.listModels(),
      toldWindows: this.#toldWindows(),
      modelFor: (wanted) => access.modelFor(wanted),
      contextProvider: ({ prompt }) => this.#retrieveContext(prompt),
      localTime: localNowLabel,
      onEvent: (event) => events.emit({ type: "harness", event }),
      // Nobody is watching a scheduled run, so its failure is reported and it can't ask anything.
      ...(onFailure ? { onFailure } : { askUser }),
      isReceived,
      signal,
      isStopped: () => signal.aborted && !this.#closing,
    });
  }

  /** Searches only the user's own documents, not earlier conversations or the web. */
  async #retrieveContext(prompt: string): Promise<RetrievedContext | null> {
    const query = prompt.trim();
    if (!query || !this.#options.settings.get().autoContext) return null;
    const hits = await this.#options.search.search({
      query,
      strategy: "semantic",
      filter: { sources: ["docs"] },
      limit: CONTEXT_SEARCH_LIMIT,
    });
    return gateContext(
      query,
      hits.map(({ citation, source, docId, title, type, excerpt: text, semanticSimilarity }) => ({
        citation,
        source,
        docId,
        title,
        kind: type ?? null,
        text,
        similarity: semanticSimilarity ?? NaN,
      })),
    );
  }

  /** The system prompt is made only once and stays the same for the whole conversation. */
  #newConversation(prompt: string, scheduled?: Document): TaskConfig {
    const { registry, documents, settings } = this.#options;
    const current = settings.get();
    return {
      prompt,
      ...(scheduled?.title && { title: scheduled.title }),
      order: scheduled?.data.order as string | undefined,
      publicPart: scheduled?.data.publicPart as string | undefined,
      system: chatSystemPrompt({
        tools: registry.list().map((tool) => tool.name),
        memories: documents.list({ type: "memory", limit: MEMORY_SCAN_LIMIT }),
        scheduled,
      }),
      policy: { model: activeModelId(current) },
      options: {
        maxSteps: current.maxSteps,
        ...(current.contextMode !== "off" && { context: COMPACTION[current.contextMode] }),
      },
    };
  }

  #server(id: string): ModelServer | undefined {
    return this.#options.settings.get().servers.find((known) => known.id === id);
  }
}

/** With "auto", the server chooses the model. */
function activeModelId(settings: Settings): string {
  if (settings.modelProvider === "local") return resolveLocalSpec(settings.localModel).id;
  return settings.activeModel.modelId || "auto";
}

function toSummary(task: TaskRecord): ConversationSummary {
  return summaryOf(task, promptOf(task.configJson));
}

function summaryOf(task: Omit<TaskRecord, "configJson">, prompt: unknown): ConversationSummary {
  const { id, status, model, error, createdAt, updatedAt } = task;
  const title = typeof prompt === "string" && prompt ? excerpt(prompt, 80, 77) : "(untitled)";
  return { id, title, status, model, error, createdAt, updatedAt };
}

function promptOf(configJson: string): unknown {
  const { title, prompt } = recordOf(parseJson(configJson));
  return title ?? prompt;
}
