// Creates and closes everything that the host runs for the open workspace.

import { join } from "node:path";
import type { BackendEvent } from "../../../bridge/events.ts";
import type { AskUser } from "../../../shared/grants.ts";
import { spotlightExpired } from "../../../shared/spotlight.ts";
import { localEmbeddings } from "../../agent/local/embeddings.ts";
import { ToolRegistry } from "../../tools/tool-registry.ts";
import { FileCredentialStore } from "../../connections/credential-store.ts";
import { McpHost } from "../../connections/mcp-host.ts";
import { onOwnClock } from "../../documents/own-clock.ts";
import { sparingViewOnly } from "../../documents/view-only.ts";
import { nextTurn, settledWithin } from "../../lib/async.ts";
import { errorText } from "../../lib/errors.ts";
import { alarmPlugin } from "../../plugins/alarms.ts";
import { createLocator, locationPlugin } from "../../plugins/location.ts";
import { spotlightPlugin } from "../../plugins/spotlight.ts";
import { timerPlugin } from "../../plugins/timers.ts";
import { createToolSet } from "../../plugins/tool-set.ts";
import { weatherPlugin } from "../../plugins/weather.ts";
import { workspacePlugin } from "../../plugins/workspaces.ts";
import { SearchService } from "../../search/search-service.ts";
import { deleteDatabase, openDatabase } from "../../store/sqlite.ts";
import { defaultModelAccess } from "../model-access.ts";
import { ModelKeys } from "../model-keys.ts";
import { settingsTools } from "../settings-tools.ts";
import { startBackground } from "./background.ts";
import { CalendarOperations } from "./calendar.ts";
import { ChatRuns } from "./chat-runs.ts";
import { ConnectionOperations } from "./connections.ts";
import { DocumentOperations } from "./document-operations.ts";
import { eventTools } from "./event-tools.ts";
import { EventHub } from "./event-hub.ts";
import { Extensions } from "./extensions.ts";
import { GrantQuestions } from "./grant-questions.ts";
import {
  DOCUMENTS_LOST,
  openDocuments,
  openTasks,
  SETTINGS_SET_ASIDE,
  TASKS_SET_ASIDE,
} from "./open-stores.ts";
import { keepToWorkspace } from "./own-workspace.ts";
import { HOST_SCOPES, startSearch } from "./search.ts";
import { planningActions } from "./planning-actions.ts";
import { SharingRounds, sharingOf } from "./sharing.ts";
import { FormDraftStore } from "../../workspaces/form-drafts.ts";
import { settingsCipher } from "../../workspaces/workspace-lock.ts";
import type { BackendOptions } from "./types.ts";

/** How well a passage must match a question. "The" isn't enough, but one rare word is. */
const KEYWORD_FLOOR = 0.15;
/** Together with the limit for chat runs, less than the application has for quitting. */
const INDEXING_LIMIT_MS = 1_000;

/**
 * Taken from what `open` returns, so a new member of that object joins the type by itself. The
 * constant below has the same name, so one import gives both the type and `create`.
 */
export type DesktopBackend = Awaited<ReturnType<typeof open>>;

export const DesktopBackend = {
  async create(options: BackendOptions): Promise<DesktopBackend> {
    // Made before `open` runs, so that a failure halfway leaves behind the steps for whatever was
    // already opened.
    const closing = new ClosingSteps();
    try {
      return await open(options, closing);
    } catch (error) {
      // `run` catches the errors of its steps, so the caller still gets the error that stopped the
      // opening.
      await closing.run();
      throw error;
    }
  },
};

/** The page is loading at the same time, so its requests get a turn in between. */
async function open(options: BackendOptions, closing: ClosingSteps) {
  const { dataDir, settings, accountManager: account, encryption, fireEffects } = options;
  const key = encryption?.key;

  // `stored` has the times by the account's clock, and goes to the sync and to the part that moves
  // alarms. `store` shows the same documents by this computer's clock. Mixing them up would shift
  // times by `aheadMs`.
  const { store: stored, isLost } = openDocuments(dataDir, key);
  closing.last("documents", () => stored.close());
  const store = onOwnClock(stored, () => account.clock.aheadMs);

  await nextTurn();

  const currentAccount = () => account.currentAccountId();
  // The weather and location plugins share this one locator.
  const locate = createLocator();
  const search = new SearchService({
    indexPath: join(dataDir, "search.db"),
    key,
    embeddings: options.embeddings ?? localEmbeddings(),
    scopes: HOST_SCOPES,
    keywordFloor: KEYWORD_FLOOR,
  });
  closing.first("search", async () => {
    // The next start finds what is missing in the index.
    await settledWithin(search.flush(), INDEXING_LIMIT_MS);
    search.close();
  });

  const registry = new ToolRegistry();
  // Both callbacks use constants that are declared further down. That works because they look them
  // up when called, but an event that triggers one before `extensions` or `calendar` exists would
  // throw a ReferenceError.
  const events: EventHub = new EventHub({
    beforeDocsChanged: () => extensions.updateIfOutdated(),
    readCalendars: () => calendar.refresher.refresh(),
  });
  const docsChanged = () => events.emit({ type: "docs-changed" });
  const grants = new GrantQuestions(events);
  // The host's own `confirmGrant` decides. It gets `grants.ask` as a way to put the question to
  // the user through the events.
  const confirmGrant: AskUser = (request) =>
    options.confirmGrant(request, (question) => grants.ask(question));
  const isFromOthers = (id: string) => sharingOf(account)?.isFromOthers(id) === true;
  // Tools and extensions get this store, while chat runs, the calendar and the screens' operations
  // get `store`. Without sharing, `sharingOf` gives nothing, and the comparison with `true` then
  // counts no document as view-only.
  const toolStore = sparingViewOnly(store, (id) => sharingOf(account)?.isViewOnly(id) === true);
  const extensions = new Extensions({
    documents: toolStore,
    registry,
    search,
    dataDir,
    account,
    isShared: options.isShared,
    confirmGrant,
    docsChanged,
  });
  closing.first("scripts", () => extensions.close());

  await nextTurn();
  const toolSet = createToolSet(
    {
      store: toolStore,
      sharesOf: (document) => sharingOf(account)?.sharesOf(document) ?? [],
    },
    [
      timerPlugin({ currentAccount }),
      alarmPlugin({ currentAccount }),
      spotlightPlugin(),
      weatherPlugin(locate),
      locationPlugin(locate),
      workspacePlugin(options.workspaceTools, confirmGrant),
      ...extensions.plugins(),
      ...(options.plugins ?? []),
    ],
  );
  for (const tool of toolSet.tools) registry.register(tool);
  await nextTurn();

  const { tasks, isDamaged } = openTasks(dataDir, key);
  // `last` appends, so tasks close after the documents, when the chat runs that write them have
  // ended.
  closing.last("tasks", () => tasks.close());

  // The model keys, the MCP host and the connection operations must share this one store, or a
  // login saved by one would be unknown to the others.
  const credentials =
    options.credentials ?? new FileCredentialStore(join(dataDir, "mcp-credentials.json"));
  const logins = { account: account.tokenSource(), keys: new ModelKeys(credentials) };
  const chat = new ChatRuns({
    events,
    tasks,
    documents: store,
    registry,
    search,
    settings,
    logins,
    modelAccess: defaultModelAccess,
    askUser: confirmGrant,
    // Guests also write in what the user shares with them, and members in all of a shared workspace.
    isReceived: (id) => isFromOthers(id) || sharingOf(account)?.isWithOthers(id) === true,
  });
  // Awaited here because `identity` below has to answer without waiting.
  const installId = await account.installId();
  const mcpHost = new McpHost({
    credentials,
    oauthProvider: options.remoteOAuth,
    // The host is needed to create `connections`, so it can reach them only through this late
    // lookup. Nothing may connect before they are assigned below.
    onStatus: () => connections.changed(),
  });
  const calendar: CalendarOperations = new CalendarOperations({
    store,
    host: mcpHost,
    settings,
    events,
    now: account.clock.now,
    isShared: options.isShared,
    isSaved: (serverId) => connections.isSaved(serverId),
    devices: account.devices,
    // A function, because the account can change while the workspace is open. The install ID stays
    // the same.
    identity: () => ({
      deviceId: account.currentDeviceId() ?? "",
      accountId: account.currentAccountId() ?? "",
      installId,
    }),
  });
  const connections: ConnectionOperations = new ConnectionOperations({
    dataDir,
    cipher: key && settingsCipher(key),
    host: mcpHost,
    credentials,
    registry,
    events,
    calendar,
    googleCalendarOAuth: options.googleCalendarOAuth,
    now: account.clock.now,
  });
  // Each `first` goes to the front, so these three run in reverse: chat, calendar, connections.
  // Runs end while the tools of the connections are still there.
  closing.first("connections", () => connections.close());
  closing.first("calendar", () => calendar.close());
  closing.first("chat", () => chat.close());

  for (const tool of eventTools(calendar.facade)) registry.register(tool);
  // In a shared workspace, others could make a label with the name of a private one.
  const labels = () => (options.isShared() ? [] : store.listSpaces());
  keepToWorkspace(registry, options.workspaceTools, labels);
  for (const tool of settingsTools(settings, confirmGrant, () => calendar.targets())) {
    registry.register(tool);
  }
  await startSearch({ search, documents: store, tasks, registry, settings, logins });

  await nextTurn();
  extensions.start(toolSet);

  // Not awaited, so a slow server doesn't hold up the opening. The `catch` also means that
  // `connected` never rejects, which the background work relies on when it waits for it.
  const connected = connections.reconnectSaved().catch((error: unknown) => {
    console.error("[backend] MCP reconnect failed:", error);
  });
  const stops: (() => unknown)[] = [];
  // Registered before anything starts. If `startBackground` throws at its third part, the
  // functions of the first two are already in `stops`.
  closing.first("background", () => Promise.all(stops.map((stop) => stop())));
  startBackground(
    {
      documents: store,
      stored,
      registry,
      settings,
      chat,
      events,
      account,
      fireEffects,
      withdrawNotification: options.withdrawNotification,
      extensions,
      connected,
    },
    (stop) => stops.push(stop),
  );
  // Runs before the background work and the chat close, because a run may be waiting for an
  // answer. Asking ends first, so that no new question follows the withdrawal.
  closing.first("grants", () => {
    extensions.stopAsking();
    grants.withdrawAll();
  });
  calendar.refresher.start();

  await nextTurn();
  const syncDb = join(dataDir, "sync.db");
  // Sync gets `stored`, since devices with different clocks must exchange times by the account's
  // clock.
  account.attachWorkspace({
    workspaceId: options.workspaceId,
    store: stored,
    // With a key, the caller gets an opened database, otherwise just the path.
    syncDb: () => (key ? openDatabase(syncDb, key) : syncDb),
    wipeSyncDb: () => deleteDatabase(syncDb),
    pendingDb: options.pendingDb,
  });
  closing.first("sync", () => account.detachWorkspace());

  await nextTurn();
  const { syncIntervalMs } = options;
  const sharing = new SharingRounds({
    account,
    docsChanged,
    ...(syncIntervalMs && { pollMs: syncIntervalMs }),
  });
  closing.first("sharing", () => sharing.stop());
  // Null means no rounds at all, though `sharing` still exists for the screens. With 5,000 the
  // rounds get that as `pollMs`, and with undefined they start with their own default.
  if (syncIntervalMs !== null) sharing.start();

  await nextTurn();

  const documents = new DocumentOperations({
    documents: store,
    currentAccountId: currentAccount,
    onChanged: docsChanged,
    isFromOthers,
    beforeRead: (ids) => events.tellSynced(ids),
  });
  // Registered last, so it runs first: pending writes finish while the stores are open. `written`
  // is read at closing time, so it covers writes made until then.
  closing.first("writes", () => documents.written);
  return {
    chat,
    documents,
    planning: planningActions(store, docsChanged),
    grants,
    connections,
    calendar,
    extensions,
    sharing,
    formDrafts: new FormDraftStore(dataDir, key && settingsCipher(key)),
    // Put together at each read, because the calendar's message can change while the workspace is
    // open. Parts that don't apply are false or empty and drop out before the join.
    get warning() {
      return [
        isLost && DOCUMENTS_LOST,
        isDamaged && TASKS_SET_ASIDE,
        settings.wasDamaged && SETTINGS_SET_ASIDE,
        calendar.endedMessage(),
      ]
        .filter(Boolean)
        .join(" ");
    },
    onEvent: (listener: (event: BackendEvent) => void) => events.onEvent(listener),
    taskEvents: (taskId: string) => events.taskEvents(taskId),
    refreshCalendars: () => calendar.refresher.refreshIfStale(),
    // `store` already shows times by this computer's clock, so `Date.now()` fits here, unlike the
    // account's clock that the calendar uses.
    sweepExpiredCards(now = Date.now()) {
      for (const card of store.list({ type: "spotlight" })) {
        if (spotlightExpired(card, now)) store.delete(card.id);
      }
    },
    /** Can be called several times. All callers wait for the same end. */
    close: () => closing.run(),
  };
}

/** Undoes `open`, even halfway. If one step fails, the others still close their stores. */
class ClosingSteps {
  /**
   * In the order of closing. After a complete `open` that is: writes, sharing, sync, grants,
   * background, chat, calendar, connections, scripts, search, documents, tasks.
   */
  readonly #steps: { name: string; run: () => unknown }[] = [];
  #running: Promise<void> | undefined;

  /**
   * For whatever uses things opened earlier: the newest step runs before the older ones.
   */
  first(name: string, run: () => unknown): void {
    this.#steps.unshift({ name, run });
  }

  /**
   * For stores that others depend on. They close after every `first` step, in the order in which
   * they were opened.
   */
  last(name: string, run: () => unknown): void {
    this.#steps.push({ name, run });
  }

  /**
   * Keeps the first promise, so a second call neither repeats the steps nor returns early.
   */
  run(): Promise<void> {
    this.#running ??= this.#runAll();
    return this.#running;
  }

  async #runAll(): Promise<void> {
    for (const { name, run } of this.#steps) {
      try {
        // One at a time, since a step may still need what the next one closes. Search, for
        // example, finishes indexing before the documents close.
        await run();
      } catch (error) {
        console.error(`[backend] closing ${name} failed: ${errorText(error)}`);
      }
    }
  }
}
