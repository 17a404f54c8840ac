// Passes on all events of an open workspace. It keeps the last events of each run for pages that
// load later, and turns many changes of documents into one event.

import type { BackendEvent } from "../../../bridge/events.ts";
import type { ChangedDocuments, DocumentChange } from "../../../shared/documents.ts";
import { Listeners } from "../../../shared/listeners.ts";
import { isMcpCalendarWriteTool } from "../../calendar/write-back.ts";
import { runSoon } from "../../lib/clock.ts";

const EVENT_BUFFER_CAP = 500;
/** Runs that aren't among these are shown from their transcript. */
const BUFFERED_TASKS = 50;
const FEED_DELAY_MS = 150;
/** If more documents have changed, the page is quicker when it reads the whole list again. */
const MAX_CHANGED_IDS = 200;

export interface EventHubOptions {
  /** Called before the listeners, to update everything that depends on the documents. */
  beforeDocsChanged?: () => void;
  /** Reads the connected calendars again. Resolves with whether that has changed any documents. */
  readCalendars?: () => Promise<boolean>;
}

export class EventHub {
  readonly #listeners = new Listeners<[event: BackendEvent]>();
  readonly onEvent = this.#listeners.add;
  readonly #buffers = new Map<string, BackendEvent[]>();
  readonly #beforeDocsChanged: () => void;
  readonly #readCalendars: () => Promise<boolean>;
  readonly #soon = runSoon(FEED_DELAY_MS, () => this.emit({ type: "docs-changed" }));
  /** The types of the documents that have changed since the last event, by document id. */
  #changed: Map<string, string> | undefined;
  readonly #synced = new Set<string>();

  constructor(options: EventHubOptions = {}) {
    this.#beforeDocsChanged = options.beforeDocsChanged ?? (() => {});
    this.#readCalendars = options.readCalendars ?? (async () => false);
  }

  emit(event: BackendEvent): void {
    this.#buffer(event);
    if (event.type === "docs-changed") {
      // This event replaces the one that was waiting.
      this.#soon.cancel();
      this.#beforeDocsChanged();
      const changed = event.changed ?? this.#takeChanged();
      if (changed) event = { ...event, changed };
    }
    this.#listeners.call(event);

    if (event.type === "harness" && event.event.type === "tool-end" && event.event.ok) {
      this.#toolSucceeded(event.event.tool);
    }
  }

  /** The tool may have changed a connected calendar, so that is read again. */
  #toolSucceeded(tool: string): void {
    const docsChanged = () => this.emit({ type: "docs-changed" });
    const changesEvents = isMcpCalendarWriteTool(tool);
    if (!changesEvents) docsChanged();
    if (!tool.startsWith("mcp__")) return;
    void this.#readCalendars().then((hasChanged) => {
      if (changesEvents && !hasChanged) docsChanged();
    });
  }

  taskEvents(taskId: string): BackendEvent[] {
    return [...(this.#buffers.get(taskId) ?? [])];
  }

  forget(taskId: string): void {
    this.#buffers.delete(taskId);
  }

  follow(store: { onChange(listener: (change: DocumentChange) => void): () => void }): () => void {
    this.#changed = new Map();
    const unsubscribe = store.onChange((change) => {
      this.#changed?.set(change.id, change.docType);
      if (change.origin === "sync") this.#synced.add(change.id);
      this.#soon.ask();
    });
    return () => {
      unsubscribe();
      this.#takeChanged();
      this.#changed = undefined;
      this.#soon.cancel();
    };
  }

  /** Reports changes from sync before these documents are read, because undo has to know them. */
  tellSynced(ids: readonly string[]): void {
    if (ids.some((id) => this.#synced.has(id))) this.emit({ type: "docs-changed" });
  }

  #takeChanged(): ChangedDocuments | undefined {
    const changed = this.#changed;
    if (!changed) return undefined;
    this.#changed = new Map();
    const syncedIds = [...this.#synced];
    this.#synced.clear();
    const types = [...new Set(changed.values())];
    if (changed.size > MAX_CHANGED_IDS) return { types };
    return { types, ids: [...changed.keys()], ...(syncedIds.length && { syncedIds }) };
  }

  #buffer(event: BackendEvent): void {
    const taskId = bufferedTask(event);
    if (!taskId) return;
    const buffer = this.#buffers.get(taskId) ?? [];
    const last = buffer.at(-1);
    // A long answer comes in thousands of pieces. They are joined, or no other events would fit.
    if (event.type === "chat-delta" && last?.type === "chat-delta" && !event.reset) {
      buffer[buffer.length - 1] = { ...last, delta: last.delta + event.delta };
    } else {
      buffer.push(event);
    }
    if (buffer.length > EVENT_BUFFER_CAP) buffer.splice(0, buffer.length - EVENT_BUFFER_CAP);
    // Moves this run to the end, so that the first one is always the oldest.
    this.#buffers.delete(taskId);
    this.#buffers.set(taskId, buffer);
    const [quietest] = this.#buffers.keys();
    if (this.#buffers.size > BUFFERED_TASKS && quietest) this.#buffers.delete(quietest);
  }
}

function bufferedTask(event: BackendEvent): string | undefined {
  if (event.type === "harness") return event.event.taskId;
  if (event.type === "chat-delta") return event.taskId;
  return undefined;
}
