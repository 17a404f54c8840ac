// Copies the events of connected calendars into documents, for the time around today.

import type { Document, SyncableStore } from "../../shared/documents.ts";
import type { RemoteCalendar } from "../../shared/calendar.ts";
import { DAY_MS, timeMs, toLocalNaive } from "../../shared/time.ts";
import type { Connections, McpConnectionLike } from "../connections/types.ts";
import { nextTurn } from "../lib/async.ts";
import { isRecent, systemClock, type Clock, type Timers } from "../lib/clock.ts";
import type { OnError } from "../lib/errors.ts";
import { publishCalendarSource } from "./calendar-sources.ts";
import {
  callToolWithRetry,
  canListCalendars,
  firstText,
  isCalendarServer,
  listCalendars,
  listToolName,
  parseCalendarEvents,
  unreadCalendars,
} from "./calendar-servers.ts";
import {
  changeCopy,
  findMirroredEvent,
  mirrorCalendarEvents,
  mirrorNewEvents,
  type MirrorSource,
  type NormalizedEvent,
} from "./mirror-documents.ts";
import { calendarSourceKey, type ConnectedHere } from "./mirror-ids.ts";
import { acquireMirrorLease } from "./mirror-lease.ts";

const WINDOW_BEHIND_MS = 31 * DAY_MS;
const WINDOW_AHEAD_MS = 365 * DAY_MS;
/** Some servers cut long lists short, so they are asked for this much time at once. */
const GOOGLE_CHUNK_MS = 30 * DAY_MS;

/** After this time, a server's list surely contains what was written to it. */
const FRESH_MS = 2 * 60_000;

/** How many events are written before other work gets a turn. */
const WRITTEN_AT_ONCE = 100;

/** This device and its account; both are empty while signed out. */
export interface MirrorIdentity extends ConnectedHere {
  deviceId: string;
}

export interface CalendarMirrorOptions {
  store: SyncableStore;
  host: Connections;
  identity: () => MirrorIdentity;
  /** Whether other people can read the documents too. */
  isShared?: () => boolean;
  onError: OnError;
  now?: Clock;
  timers?: Timers;
}

interface Answer {
  calendars: RemoteCalendar[];
  events: NormalizedEvent[];
  unread: ReadonlySet<string>;
  /** The listing may lack events that end before `fromMs` or begin after `untilMs`. */
  fromMs: number;
  untilMs: number;
}

/** An event just written to its server from here. For a change, only the changed fields. */
export type WrittenEvent = Partial<NormalizedEvent> & Pick<NormalizedEvent, "id">;

export class CalendarMirror {
  readonly #options: CalendarMirrorOptions;
  readonly #now: Clock;
  #begun = 0;
  /** For each server, the number of the latest reading that was written to the documents. */
  readonly #written = new Map<string, number>();
  readonly #calendars = new Map<string, RemoteCalendar[]>();
  readonly #sourceKeys = new Map<string, string>();
  /** When events were written here, by server and event id. The server may not list them yet. */
  readonly #fresh = new Map<string, number>();
  /** Descriptions of events in a shared workspace, which nobody else should read. */
  readonly #notes = new Map<string, string>();
  #closed = false;

  constructor(options: CalendarMirrorOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  /** Returns whether any document was changed. Throws if the server fails. */
  async syncCalendar(serverId: string): Promise<boolean> {
    const { host } = this.#options;
    const connection = host.get(serverId);
    if (connection?.status !== "connected" || !isCalendarServer(connection)) return false;

    const turn = ++this.#begun;
    // Of overlapping readings, an older one must not overwrite a newer one.
    const isOutdated = () =>
      this.#closed ||
      host.get(serverId) !== connection ||
      turn < (this.#written.get(serverId) ?? 0);
    const listing = await this.#read(connection);
    if (!listing || isOutdated()) return false;
    const { store, identity } = this.#options;
    const here = identity();
    const { calendars } = listing;
    this.#calendars.set(serverId, calendars);
    const sourceKey = calendarSourceKey(calendars, connection.config, here);
    const keeper = this.#keeperOf(serverId, sourceKey);
    if (keeper !== serverId) {
      const source = { ...here, serverId, sourceKey, calendars };
      publishCalendarSource(store, source, { isKeeper: false });
      return this.syncCalendar(keeper);
    }

    this.#written.set(serverId, turn);
    return this.#write({ ...this.#source(serverId, sourceKey), ...here }, listing, isOutdated);
  }

  #source(serverId: string, sourceKey: string): MirrorSource {
    const { identity, isShared = () => false } = this.#options;
    return { accountId: identity().accountId, serverId, sourceKey, isShared: isShared() };
  }

  #withoutNotes({ isShared, sourceKey }: MirrorSource, events: NormalizedEvent[]) {
    if (!isShared) return events;
    return events.map(({ notes = "", ...event }) => {
      this.#notes.set(`${sourceKey} ${event.id}`, notes);
      return event;
    });
  }

  /** The description of an event. In a shared workspace, others could have written the document's text. */
  readonly notesOf = ({ body, data }: Document): string =>
    this.#notes.get(`${String(data.sourceKey)} ${String(data.uid)}`) ?? body;

  /** Shows an event that was just written to the server, even if no listing has it yet. */
  async follow(serverId: string, event?: WrittenEvent): Promise<boolean> {
    if (event) await this.#show(serverId, event);
    return this.syncCalendar(serverId);
  }

  async #show(serverId: string, event: WrittenEvent): Promise<void> {
    const { store, host, identity } = this.#options;
    const connection = host.get(serverId);
    if (!connection || this.#closed) return;
    // A reading that began earlier would bring back the old state.
    this.#written.set(serverId, ++this.#begun);
    this.#fresh.set(`${serverId} ${event.id}`, this.#now());
    const copy = findMirroredEvent(store, serverId, event.id, this.sourceKeyOf(serverId));
    if (copy) return changeCopy(store, copy, event);

    const { title, start } = event;
    const calendars = this.#calendars.get(serverId) ?? (await listCalendars(connection));
    // Without the list of calendars, the copy could get the wrong source and appear twice.
    if (!title || !start || (canListCalendars(connection) && calendars.length === 0)) return;
    const here = identity();
    const sourceKey = calendarSourceKey(calendars, connection.config, here);
    const source = this.#source(this.#keeperOf(serverId, sourceKey), sourceKey);
    publishCalendarSource(store, { ...here, serverId, sourceKey, calendars }, { isKeeper: false });
    const shown = tagged({ ...event, title, start }, calendars);
    mirrorNewEvents(store, source, this.#withoutNotes(source, [shown]));
  }

  /** The calendar account behind a connection; known once it has been read. */
  readonly sourceKeyOf = (serverId: string): string | undefined => this.#sourceKeys.get(serverId);

  /** If one server fails, that is reported and the others are still read. */
  async syncAllCalendars(): Promise<boolean> {
    const { host, onError } = this.#options;
    let hasChanged = false;
    for (const connection of host.list()) {
      const { config } = connection;
      try {
        await connection.recover?.();
        hasChanged = (await this.syncCalendar(config.id)) || hasChanged;
      } catch (error) {
        onError(`mirror:${config.id}`, error);
      }
    }
    return hasChanged;
  }

  /** After this, readings that are still under way don't write anything. */
  close(): void {
    this.#closed = true;
  }

  /** Only the first connection to an account writes its documents, or two would take turns. */
  #keeperOf(serverId: string, sourceKey: string): string {
    this.#sourceKeys.set(serverId, sourceKey);
    const first = this.#options.host
      .list()
      .find(
        ({ status, config }) =>
          status === "connected" && this.#sourceKeys.get(config.id) === sourceKey,
      );
    return first?.config.id ?? serverId;
  }

  /** Asks the server for its calendars and events; undefined if it couldn't answer. */
  async #read(connection: McpConnectionLike): Promise<Answer | undefined> {
    const calendars = await listCalendars(connection);
    if (canListCalendars(connection) && calendars.length === 0) return undefined;

    const tool = listToolName(connection);
    if (!tool) return undefined;
    const ids = calendars.length ? calendars.map(({ id }) => id) : "primary";
    const { timers } = this.#options;
    const nowMs = this.#now();
    const answers = await Promise.all(
      listingArguments(connection, tool, ids, nowMs).map((args) =>
        callToolWithRetry(connection, tool, args, timers && { timers }),
      ),
    );
    const lists = answers.map(parseCalendarEvents);
    if (!lists.every((list) => list !== undefined)) return undefined;
    const isWhole = tool === "list_events";
    return {
      calendars,
      events: eachOnce(lists.flat(), calendars).map((event) => tagged(event, calendars)),
      unread: new Set(answers.flatMap(unreadCalendars)),
      // A day begins earlier here than in some other time zones, so a day is left out at each end.
      fromMs: isWhole ? -Infinity : nowMs - WINDOW_BEHIND_MS + DAY_MS,
      untilMs: isWhole ? Infinity : nowMs + WINDOW_AHEAD_MS - DAY_MS,
    };
  }

  async #write(
    source: MirrorSource & MirrorIdentity,
    { calendars, events: listed, unread, fromMs, untilMs }: Answer,
    isOutdated: () => boolean,
  ): Promise<boolean> {
    const { store } = this.#options;
    const { serverId, sourceKey, deviceId } = source;
    const events = this.#withoutNotes(source, listed);
    // Once an event has been listed, it is missing from a later list only if it was deleted.
    for (const { id } of events) this.#fresh.delete(`${serverId} ${id}`);
    const isGone = (calendarId: unknown) =>
      typeof calendarId === "string" &&
      calendarId !== "primary" &&
      !calendars.some(({ id }) => id === calendarId);
    const covers = ({ data: { start, end = start, uid, calendarId } }: Document) =>
      !this.#isFresh(serverId, uid) &&
      (isGone(calendarId) || !(momentOf(start) >= untilMs || momentOf(end) < fromMs));
    // This comes first, or other devices would take the events for leftovers of an old connection.
    const prune = acquireMirrorLease(store, { sourceKey, deviceId, now: this.#now() });
    publishCalendarSource(store, { ...source, calendars }, { isKeeper: prune });
    let hasNew = false;
    for (let at = 0; at < events.length; at += WRITTEN_AT_ONCE) {
      const piece = events.slice(at, at + WRITTEN_AT_ONCE);
      if (mirrorNewEvents(store, source, piece) === 0) continue;
      hasNew = true;
      await nextTurn();
      if (isOutdated()) return true;
    }

    const listing = { prune, unread, covers };
    const { written, removed, adopted } = mirrorCalendarEvents(store, source, events, listing);
    return hasNew || written + removed + adopted > 0;
  }

  #isFresh(serverId: string, uid: unknown): boolean {
    const writtenAt = this.#fresh.get(`${serverId} ${firstText([uid])}`);
    return writtenAt !== undefined && isRecent(writtenAt, this.#now(), FRESH_MS);
  }
}

/** The time in a copy. Another device may have written anything there. */
function momentOf(time: unknown): number {
  return timeMs(firstText([time]) ?? "");
}

function listingArguments(
  { paginatedEventList }: McpConnectionLike,
  tool: string,
  calendarId: string[] | string,
  nowMs: number,
): Record<string, unknown>[] {
  const [from, to] = [nowMs - WINDOW_BEHIND_MS, nowMs + WINDOW_AHEAD_MS];
  if (tool === "list_events") return [{}];
  if (tool === "get_events") return [{ start: toLocalNaive(from), end: toLocalNaive(to) }];

  const chunkMs = paginatedEventList ? to - from : GOOGLE_CHUNK_MS;
  const starts = Array.from(
    { length: Math.ceil((to - from) / chunkMs) },
    (_, at) => from + at * chunkMs,
  );
  return starts.map((start) => ({
    calendarId,
    timeMin: toLocalNaive(start),
    timeMax: toLocalNaive(Math.min(start + chunkMs, to)),
  }));
}

/**
 * Several calendars may contain the same event. One that can be changed is preferred. Among equal
 * ones the choice is always the same, or each reading would send a change to all devices.
 */
function eachOnce(
  events: readonly NormalizedEvent[],
  calendars: readonly RemoteCalendar[],
): NormalizedEvent[] {
  const rank = ({ calendarId = "" }: NormalizedEvent) => {
    const calendar = calendars.find(({ id }) => id === calendarId);
    return `${calendar?.readOnly ? 1 : 0}${calendar?.primary ? 0 : 1}${calendarId}`;
  };
  const chosen = new Map<string, NormalizedEvent>();
  for (const event of events) {
    const other = chosen.get(event.id);
    if (!other || rank(event) < rank(other)) chosen.set(event.id, event);
  }
  return [...chosen.values()];
}

function tagged(event: NormalizedEvent, calendars: readonly RemoteCalendar[]): NormalizedEvent {
  const calendar = calendars.find(({ id }) => id === event.calendarId);
  if (!calendar) return event;
  const { name, color } = calendar;
  return { ...event, calendarName: name, ...(color !== undefined && { color }) };
}
