// The connected calendars of the open workspace, which are regularly read into documents.

import type {
  CalendarTarget,
  RemoteEventCreate,
  RemoteEventRef,
  RemoteEventUpdate,
} from "../../../shared/calendar.ts";
import type { AccountDevices } from "../../../shared/account.ts";
import type { McpServerConfig, PendingCalendar } from "../../../shared/connections.ts";
import type { Document } from "../../../shared/documents.ts";
import {
  CalendarFacade,
  clearDefaultHomeIfServer,
  deleteConnectedEvent,
} from "../../calendar/calendar-facade.ts";
import {
  CalendarMirror,
  type MirrorIdentity,
  type WrittenEvent,
} from "../../calendar/calendar-mirror.ts";
import { CalendarRefresher } from "../../calendar/calendar-refresher.ts";
import {
  CALENDAR_SOURCE_TYPE,
  connectedDevices,
  leaveCalendarSources,
  leaveLostConnections,
  leaveWithDevices,
  unconnectedCalendarSources,
} from "../../calendar/calendar-sources.ts";
import { EndedCalendars } from "../../calendar/ended-calendars.ts";
import { forPeople } from "../../calendar/google/google-api.ts";
import { findMirroredEvent } from "../../calendar/mirror-documents.ts";
import {
  createRemoteEvent,
  defaultCalendarOf,
  updateRemoteEvent,
  writableCalendarTargets,
} from "../../calendar/write-back.ts";
import type { Connections } from "../../connections/types.ts";
import type { DocumentStore } from "../../documents/document-store.ts";
import type { Clock } from "../../lib/clock.ts";
import { errorText, type OnError } from "../../lib/errors.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";
import type { EventHub } from "./event-hub.ts";

export interface CalendarOperationsOptions {
  store: DocumentStore;
  host: Connections;
  settings: SettingsStore;
  events: Pick<EventHub, "emit">;
  identity: () => MirrorIdentity;
  isShared: () => boolean;
  /** Whether the workspace has such a connection, switched on or off. */
  isSaved: (serverId: string) => boolean;
  devices: Pick<AccountDevices, "gone">;
  /** The clock that all devices share, because they take turns at reading. */
  now?: Clock;
}

export class CalendarOperations {
  readonly facade: CalendarFacade;
  readonly refresher: CalendarRefresher;
  readonly #options: CalendarOperationsOptions;
  readonly #mirror: CalendarMirror;
  readonly #ended: EndedCalendars;
  readonly #unsubscribe: () => void;
  #closed = false;

  constructor(options: CalendarOperationsOptions) {
    const { store, host, settings, identity, isShared, now } = options;
    this.#options = options;
    this.#mirror = new CalendarMirror({
      store,
      host,
      identity,
      isShared,
      now,
      onError: logFailure,
    });
    this.refresher = new CalendarRefresher({
      sync: async () => {
        const hasChanged = await this.#mirror.syncAllCalendars();
        this.#leaveLost();
        await this.#followDevices();
        return hasChanged;
      },
      onChanged: () => this.#docsChanged(),
    });
    this.#ended = new EndedCalendars(store, () => options.events.emit({ type: "account-changed" }));
    // If another device has deleted these events by mistake, they are read again.
    this.#unsubscribe = store.onChange(({ docType, origin }) => {
      if (docType === CALENDAR_SOURCE_TYPE && origin === "sync") void this.refresher.refresh();
    });
    this.facade = new CalendarFacade({
      store,
      host,
      settings,
      connectedElsewhere: () =>
        this.pending(host.list().map(({ config }) => config)).map(({ label }) => label),
      sourceKeyOf: this.#mirror.sourceKeyOf,
      notesOf: this.#mirror.notesOf,
      resync: (serverId, written) => this.#mirror.follow(serverId, written),
      onDocsChanged: () => this.#docsChanged(),
      onError: logFailure,
    });
  }

  close(): void {
    this.#closed = true;
    this.#unsubscribe();
    this.#ended.stop();
    this.refresher.stop();
    this.#mirror.close();
  }

  // ---- For the screens

  endedMessage(): string {
    return this.#options.isShared() ? "" : this.#ended.message();
  }

  async targets(): Promise<CalendarTarget[]> {
    const answer = await writableCalendarTargets(this.#options.host, this.#mirror.sourceKeyOf);
    this.facade.heardTargets(answer);
    return answer;
  }

  /** The description of a connected event. In a shared workspace, its copy doesn't contain it. */
  notes(id: string): string {
    const event = this.#options.store.get(id);
    return event ? this.#mirror.notesOf(event) : "";
  }

  /** Returns the copy of the new event, or null if it can't be read yet. */
  async create(input: RemoteEventCreate): Promise<Document | null> {
    // The user sees if there are two events, and could not answer a refusal.
    const { event } = await this.#write(input.serverId, () =>
      createRemoteEvent(this.#options.host, input, { allowDuplicates: true }),
    );
    return this.#copyOf(input.serverId, event);
  }

  async update(input: RemoteEventUpdate): Promise<Document | null> {
    await this.#write(input.serverId, () => updateRemoteEvent(this.#options.host, input));
    return this.#copyOf(input.serverId, { ...input, id: input.eventId });
  }

  async delete(event: RemoteEventRef): Promise<void> {
    const { store, host } = this.#options;
    const sourceKey = this.#mirror.sourceKeyOf(event.serverId);
    await this.#write(event.serverId, () => deleteConnectedEvent(store, host, event, sourceKey));
    await this.#copyOf(event.serverId);
  }

  // ---- For the connections

  /** Reads one server's events into the documents. Returns whether any of them changed. */
  async mirror(serverId: string): Promise<boolean> {
    const hasChanged = await this.#mirror.syncCalendar(serverId);
    this.#leaveLost();
    return hasChanged;
  }

  /** From now on new events go to this server's main calendar, if it has one. */
  async adopt(serverId: string): Promise<void> {
    const targets = await this.targets();
    const calendarId = defaultCalendarOf(targets.find((target) => target.serverId === serverId));
    if (!calendarId) return;
    this.#options.settings.update({ defaultCalendarHome: { kind: "mcp", serverId, calendarId } });
  }

  /** New events no longer go to this server. */
  release(serverId: string): void {
    clearDefaultHomeIfServer(this.#options.settings, serverId);
  }

  /** The connection was removed for good. Events that only this connection brought are deleted. */
  async forget(serverId: string): Promise<void> {
    const { store, identity } = this.#options;
    leaveCalendarSources(store, { ...identity(), serverId });
    await this.#followDevices();
  }

  /**
   * Calendars that this account has connected on other devices but not here. In a shared workspace, the other
   * members could make them up, to get the user to connect one there.
   */
  pending(connections: readonly McpServerConfig[]): PendingCalendar[] {
    const { store, identity, isShared } = this.#options;
    if (isShared()) return [];
    const ids = connections.map(({ id }) => id);
    return unconnectedCalendarSources(store, ids, identity()).map(
      ({ sourceKey, provider, label, serverId }) => ({ sourceKey, provider, label, serverId }),
    );
  }

  /** After a failure, the screen may show an old state, so the calendar is read again. */
  async #write<Result>(serverId: string, write: () => Promise<Result>): Promise<Result> {
    try {
      return await write();
    } catch (error) {
      void this.#copyOf(serverId);
      throw forPeople(error);
    }
  }

  // The server has made the change, so a failure to update its copy isn't reported. Otherwise the
  // user would create the event a second time.
  async #copyOf(serverId: string, written?: WrittenEvent): Promise<Document | null> {
    const { store } = this.#options;
    await this.#mirror
      .follow(serverId, written)
      .catch((error: unknown) => logFailure(`mirror:${serverId}`, error));
    this.#docsChanged();
    const sourceKey = this.#mirror.sourceKeyOf(serverId);
    return written ? findMirroredEvent(store, serverId, written.id, sourceKey) : null;
  }

  #leaveLost(): void {
    if (this.#closed) return;
    const { store, identity, isSaved, host } = this.#options;
    leaveLostConnections(store, identity(), (serverId, sourceKey) => {
      const isThere = host.get(serverId) !== undefined || isSaved(serverId);
      return isThere && (this.#mirror.sourceKeyOf(serverId) ?? sourceKey) === sourceKey;
    });
  }

  async #followDevices(): Promise<void> {
    const { store, identity, devices } = this.#options;
    const removed = await devices.gone(connectedDevices(store, identity()));
    if (removed.size > 0 && !this.#closed) leaveWithDevices(store, removed);
  }

  #docsChanged(): void {
    this.#options.events.emit({ type: "docs-changed" });
  }
}

const logFailure: OnError = (context, error) => {
  console.error(`[calendar] ${context}: ${errorText(error)}`);
};
