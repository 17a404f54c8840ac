// Every calendar in one place, for the agent: its own events and those of connected
// calendars. A connected event is changed on its server, and its copy here follows.

import type { CalendarHome, CalendarTarget, RemoteEventRef } from "../../shared/calendar.ts";
import {
  dedupeCalendarDocs,
  mergeWriteTargets,
  rememberedWriteTargets,
  type EventAlias,
} from "../../shared/calendar-identity.ts";
import { addDaysKey } from "../../shared/day-keys.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import {
  assertEventFitsItsRepeat,
  eventRuleOf,
  eventRuleSummary,
  eventSeriesSummary,
  eventsInRange,
  MAX_LISTED_EVENTS,
  seriesMemberIds,
  withEventRule,
  withMovedStart,
  type EventRule,
} from "../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_TYPE, type EventData } from "../../shared/events.ts";
import type { Settings } from "../../shared/settings.ts";
import { isDateOnly, timeMs, toStoredTime } from "../../shared/time.ts";
import type { Connections } from "../connections/types.ts";
import { settledWithin } from "../lib/async.ts";
import { PluginError, type OnError } from "../lib/errors.ts";
import { assertEndNotBeforeStart, editedEventData } from "../plugins/events.ts";
import { resolveDoc } from "../tools/define-plugin.ts";
import {
  createRemoteEvent,
  deleteRemoteEvent,
  updateRemoteEvent,
  writableCalendarTargets,
} from "./write-back.ts";

const DEFAULT_LIST_LIMIT = 50;
/** A listing only ranks copies by the calendars' answers; it does not wait longer for them. */
const TARGETS_WAIT_MS = 5_000;

interface HomeSettings {
  get(): Pick<Settings, "defaultCalendarHome">;
  update(patch: Partial<Settings>): unknown;
}

export interface CalendarFacadeOptions {
  store: SyncableStore;
  host: Connections;
  settings: HomeSettings;
  /** Reads one server's events into the documents again. */
  resync: (serverId: string) => Promise<unknown>;
  onDocsChanged: () => void;
  onError: OnError;
}

export interface EventRef {
  id?: string;
  title?: string;
}

export interface NewEvent {
  title: string;
  start: string;
  end?: string;
  location?: string;
  notes?: string;
  rule?: EventRule;
  /** For this event alone, in place of the default home. */
  calendar?: "local" | { serverId: string; calendarId?: string };
  /** Only an event of the application's own has these. */
  tags?: string[];
  space?: string;
}

export interface EventChange extends EventRef {
  new_title?: string;
  start?: string;
  end?: string;
  location?: string;
}

/** What the model reads of an event. */
export type EventSummary = {
  id: string;
  title: string;
  start: string;
  source: "local" | "mcp";
  end?: string;
  location?: string;
  serverId?: string;
  calendarId?: string;
  uid?: string;
  iCalUID?: string;
  aliases?: EventAlias[];
} & Record<string, unknown>;

export class CalendarFacade {
  readonly #options: CalendarFacadeOptions;
  /** Heard earlier: a calendar list that fails to come once must not change which copy is shown. */
  #knownTargets: CalendarTarget[] = [];

  constructor(options: CalendarFacadeOptions) {
    this.#options = options;
  }

  async create(input: NewEvent): Promise<EventSummary> {
    const { store, host, settings, onDocsChanged } = this.#options;
    const { title, location, notes, rule, tags, space } = input;
    const times = {
      start: parseIso(input.start, "start"),
      ...(input.end && { end: parseIso(input.end, "end") }),
      ...(location && { location }),
    };
    assertEndNotBeforeStart(times);
    const data = withEventRule(
      { ...times, ...(isDateOnly(times.start) && { allDay: true }) },
      rule,
    );
    assertEventFitsItsRepeat(data);

    const connected = (await writableCalendarTargets(host)).map(({ serverId }) => serverId);
    const home = resolveDefaultHomeOrLocal(resolveHome(settings.get(), input.calendar), connected);
    if (home.kind === "local") {
      const event = store.create({
        type: EVENT_TYPE,
        title,
        data,
        ...(notes && { body: notes }),
        ...(tags && { tags }),
        ...(space && { space }),
      });
      onDocsChanged();
      return summarizeEvent(event);
    }

    const { serverId, calendarId } = home;
    const { id: uid } = await createRemoteEvent(host, {
      serverId,
      ...(calendarId && { calendarId }),
      title,
      ...times,
      ...(notes && { notes }),
      ...(rule && { recur: rule.recur }),
      ...(rule && rule.interval > 1 && { recurInterval: rule.interval }),
      ...(rule?.until && { recurUntil: rule.until }),
    });
    await this.#follow(serverId);
    const mirrored = uid === undefined ? null : findMirroredEvent(store, serverId, uid);
    if (mirrored) return summarizeEvent(mirrored);
    const { start, end } = times;
    return {
      id: uid ?? "unknown",
      title,
      start,
      source: "mcp",
      ...(end && { end }),
      ...(location && { location }),
      serverId,
      ...(calendarId && { calendarId }),
      ...(uid !== undefined && { uid }),
    };
  }

  async list(input: { from?: string; to?: string; limit?: number }): Promise<{
    events: EventSummary[];
    truncated?: true;
  }> {
    const { store, settings } = this.#options;
    const from = input.from ? parseBound(input.from, "from") : undefined;
    const to = input.to ? endBound(input.to, from) : undefined;
    const writableTargets = await this.#currentTargets();

    const stored = [EVENT_TYPE, CALENDAR_TYPE].flatMap((type) => store.list({ type }));
    const { defaultCalendarHome: defaultHome } = settings.get();
    const events = dedupeCalendarDocs(stored, { defaultHome, writableTargets });
    const rows = eventsInRange(events, from, to)
      .map((event) => ({ event, startMs: timeMs(asString(event.data.start) ?? "") }))
      .sort((a, b) => orLast(a.startMs) - orLast(b.startMs));

    const { limit = DEFAULT_LIST_LIMIT } = input;
    const count = limit >= 0 ? Math.min(Math.floor(limit), MAX_LISTED_EVENTS) : DEFAULT_LIST_LIMIT;
    return {
      events: rows.slice(0, count).map(({ event }) => summarizeEvent(event)),
      ...(rows.length > count && { truncated: true }),
    };
  }

  async update(input: EventChange): Promise<EventSummary> {
    const { store, host, onDocsChanged } = this.#options;
    const event = findEventDoc(store, input);
    const { new_title: title, location } = input;
    const start = input.start ? parseIso(input.start, "start") : undefined;
    const end = input.end ? parseIso(input.end, "end") : input.end;

    if (event.type === EVENT_TYPE) {
      const data = editedEventData(event.data, { start, end, location });
      const updated = store.update(event.id, { data, ...(title && { title }) });
      onDocsChanged();
      return summarizeEvent(updated);
    }

    const ref = remoteRef(event);
    // Its server keeps no length: the end has to move along.
    const movedEnd = start && end === undefined && asString(withMovedStart(event.data, start).end);
    await updateRemoteEvent(host, {
      ...ref,
      ...(title && { title }),
      ...(start && { start }),
      ...((end || movedEnd) && { end: (end || movedEnd) as string }),
      ...(location !== undefined && { location }),
    });
    await this.#follow(ref.serverId);
    return summarizeEvent(findMirroredEvent(store, ref.serverId, ref.eventId) ?? event);
  }

  async delete(input: EventRef): Promise<{
    deleted: string;
    title: string;
    also_deleted?: string[];
  }> {
    const { store, host, onDocsChanged } = this.#options;
    const event = findEventDoc(store, input);
    const { id, title } = event;
    if (event.type !== EVENT_TYPE) {
      const ref = remoteRef(event);
      await deleteConnectedEvent(store, host, ref);
      await this.#follow(ref.serverId);
      return { deleted: id, title };
    }

    const members = seriesMemberIds(store.list({ type: EVENT_TYPE }), id);
    store.transaction(() => [id, ...members].forEach((each) => store.delete(each)));
    onDocsChanged();
    return { deleted: id, title, ...(members.length && { also_deleted: members }) };
  }

  /** Takes in what the calendars have just answered; gives it with the gaps filled. */
  heardTargets(answer: readonly CalendarTarget[]): CalendarTarget[] {
    const merged = mergeWriteTargets(this.#knownTargets, answer);
    const listed = this.#options.host.list().map(({ config }) => config.id);
    this.#knownTargets = rememberedWriteTargets(this.#knownTargets, merged, listed);
    return merged;
  }

  async #currentTargets(): Promise<CalendarTarget[]> {
    let heard: CalendarTarget[] | undefined;
    const asking = writableCalendarTargets(this.#options.host).then((answer) => {
      heard = this.heardTargets(answer);
    });
    await settledWithin(asking, TARGETS_WAIT_MS);
    return heard ?? this.#knownTargets;
  }

  // The server has the change by now. Told that it failed, the model or the user would make
  // it a second time; a copy that can't be had follows with the next pass.
  async #follow(serverId: string): Promise<void> {
    const { resync, onDocsChanged, onError } = this.#options;
    await resync(serverId).catch((error: unknown) => onError(`mirror:${serverId}`, error));
    onDocsChanged();
  }
}

// ---- Finding and telling

function findEventDoc(store: SyncableStore, reference: EventRef): Document {
  const nowMs = Date.now();
  const isToCome = (event: Document) => eventsInRange([event], nowMs, undefined).length > 0;
  return resolveDoc(store, [EVENT_TYPE, CALENDAR_TYPE], reference, "event", isToCome);
}

export function findMirroredEvent(
  store: Pick<SyncableStore, "list">,
  serverId: string,
  uid: string,
): Document | null {
  const events = store.list({ type: CALENDAR_TYPE });
  return events.find(({ data }) => data.serverId === serverId && data.uid === uid) ?? null;
}

function remoteRef({ data }: Document): RemoteEventRef {
  const [serverId, eventId] = [asString(data.serverId), asString(data.uid)];
  if (!serverId || !eventId) throw new PluginError("mirrored event is missing serverId/uid");
  return { serverId, eventId, calendarId: asString(data.calendarId) ?? "primary" };
}

/**
 * Takes the copy along: the next reading removes it only on the device whose turn it is, and
 * until then the user would still see what they have deleted.
 */
export async function deleteConnectedEvent(
  store: Pick<SyncableStore, "list" | "delete">,
  host: Connections,
  event: RemoteEventRef,
): Promise<void> {
  await deleteRemoteEvent(host, event);
  // In a shared workspace another member's copy of a meeting can have the same uid.
  const copies = store
    .list({ type: CALENDAR_TYPE })
    .filter(
      ({ data }) =>
        data.serverId === event.serverId &&
        data.uid === event.eventId &&
        (asString(data.calendarId) ?? "primary") === event.calendarId,
    );
  for (const { id } of copies) store.delete(id);
}

function summarizeEvent(event: Document & { aliases?: EventAlias[] }): EventSummary {
  const { id, title, data, aliases } = event;
  const isMirrored = event.type === CALENDAR_TYPE;
  const { start, end, location } = data as EventData;
  const texts = (names: readonly string[]) =>
    Object.fromEntries(names.flatMap((name) => (asString(data[name]) ? [[name, data[name]]] : [])));
  return {
    id,
    title,
    start: asString(start) ?? "",
    source: isMirrored ? "mcp" : "local",
    ...(!isMirrored && eventRuleSummary(eventRuleOf(data))),
    ...eventSeriesSummary(data),
    ...(asString(end) && { end }),
    ...(asString(location) && { location }),
    ...(isMirrored && texts(["serverId", "calendarId", "uid", "iCalUID"])),
    ...(aliases?.length && { aliases }),
  };
}

// ---- Where a new event goes

type ChosenHome =
  { kind: "local" } | { kind: "mcp"; serverId: string; calendarId?: string | undefined };

function resolveHome(
  { defaultCalendarHome }: Pick<Settings, "defaultCalendarHome">,
  override: NewEvent["calendar"],
): ChosenHome {
  if (override === undefined) return defaultCalendarHome;
  return override === "local" ? { kind: "local" } : { kind: "mcp", ...override };
}

function resolveDefaultHomeOrLocal(
  home: ChosenHome,
  connectedServerIds: readonly string[],
): ChosenHome {
  const isThere = home.kind === "mcp" && connectedServerIds.includes(home.serverId);
  return isThere ? home : { kind: "local" };
}

export function clearDefaultHomeIfServer(settings: HomeSettings, serverId: string): void {
  const home: CalendarHome = settings.get().defaultCalendarHome;
  if (home.kind === "mcp" && home.serverId === serverId) {
    settings.update({ defaultCalendarHome: { kind: "local" } });
  }
}

// ---- Values

function parseIso(value: string, field: string): string {
  const stored = toStoredTime(value);
  if (stored === undefined) throw new PluginError(`invalid ${field}: ${value}`);
  return stored;
}

function parseBound(value: string, field: string): number {
  const ms = timeMs(value);
  if (Number.isNaN(ms)) throw new PluginError(`invalid ${field}: ${value}`);
  return ms;
}

/** Before this, unless it names the day that the range begins on: then that day is meant. */
function endBound(to: string, fromMs: number | undefined): number {
  const ms = parseBound(to, "to");
  const isSameDay = fromMs !== undefined && ms <= fromMs && isDateOnly(to);
  return isSameDay ? timeMs(addDaysKey(to, 1)) : ms;
}

/** A text that says something. */
export function asString(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

function orLast(ms: number): number {
  return Number.isNaN(ms) ? Number.MAX_VALUE : ms;
}
