// When a calendar's last connection ends on any device, the user should know why its events are
// gone.

import type { SyncableStore } from "../../shared/documents.ts";
import { CALENDAR_SOURCE_TYPE, clearEndedSources, hasEnded } from "./calendar-sources.ts";

/**
 * Keeps the last title of calendars seen connected in #names and the ids of those that have since
 * ended in #ended; message() turns the two into text. A calendar that had already ended at the
 * start gets no title, so it isn't reported unless it has been connected again in between.
 */
export class EndedCalendars {
  readonly #names = new Map<string, string>();
  readonly #ended = new Set<string>();
  readonly #store: SyncableStore;
  readonly #unsubscribe: () => void;
  #look: NodeJS.Immediate | undefined;

  constructor(store: SyncableStore, onEnded: () => void) {
    this.#store = store;
    for (const source of store.list({ type: CALENDAR_SOURCE_TYPE })) {
      if (!hasEnded(source)) this.#names.set(source.id, source.title);
    }
    this.#unsubscribe = store.onChange(({ id, docType }) => {
      if (docType !== CALENDAR_SOURCE_TYPE) return;
      this.#lookSoon();
      const source = store.get(id);
      const isOver = !source || hasEnded(source);
      if (!isOver) this.#names.set(id, source.title);
      // Stops when nothing has flipped, so onEnded runs once per change of state, also when a
      // calendar comes back. Titles stay in #names after a source is deleted, since the message
      // still needs them.
      if (isOver === this.#ended.has(id) || !this.#names.has(id)) return;
      if (isOver) this.#ended.add(id);
      else this.#ended.delete(id);
      onEnded();
    });
    this.#lookSoon();
  }

  /** Checks a little later, when all changes of the same round have arrived. */
  #lookSoon(): void {
    clearImmediate(this.#look);
    this.#look = setImmediate(() => clearEndedSources(this.#store));
  }

  message(): string {
    // If two sources are both called “Work” and one of them ends, nothing is said, because the
    // other is still connected.
    const isThere = (name: string) =>
      [...this.#names].some(([id, other]) => other === name && !this.#ended.has(id));
    const names = new Set([...this.#ended].flatMap((id) => this.#names.get(id) ?? []));
    return [...names]
      .filter((name) => !isThere(name))
      .map(
        (name) =>
          `“${name}” is not connected on any device any more, so its events have left the calendar. To see them again, connect it under Connections.`,
      )
      .join(" ");
  }

  stop(): void {
    this.#unsubscribe();
    clearImmediate(this.#look);
  }
}
