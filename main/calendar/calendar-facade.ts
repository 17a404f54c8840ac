// The application's own events and those of connected calendars in one place, for the assistant. A
// connected event is changed on its server, and then its copy here is updated.

import type { CalendarHome, CalendarTarget, RemoteEventRef } from "../../shared/calendar.ts";
import {
  dedupeCalendarDocs,
  mergeWriteTargets,
  rememberedWriteTargets,
  type EventAlias,
} from "../../shared/calendar-identity.ts";
import { rangeEndMs } from "../../shared/day-keys.ts";
import type { Document, DocumentData, SyncableStore } from "../../shared/documents.ts";
import {
  eventRuleOf,
  eventRuleSummary,
  eventsInRange,
  eventTimesSummary,
  type EventRule,
} from "../../shared/event-rules.ts";
import { CALENDAR_TYPE, eachEntry, EVENT_TYPE, type EventChanges } from "../../shared/events.ts";
import { filled } from "../../shared/json.ts";
import { isDateOnly, localDateKey, readMs, timeMs } from "../../shared/time.ts";
import type { Settings } from "../../shared/settings.ts";
import type { Connections } from "../connections/types.ts";
import { settledWithin } from "../lib/async.ts";
import { PluginError, type OnError } from "../lib/errors.ts";
import {
  changeOwnEvent,
  deleteOwnEvent,
  editedEventData,
  findEvent,
  fromDayOf,
  listedEvents,
  newEventData,
  singleMeant,
  type EventEdit,
} from "../plugins/events.ts";
import type { DocumentReference } from "../tools/arguments.ts";
import { asItWas, tryOut, withChange } from "../tools/define-plugin.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import {
  askBeforeNewAddress,
  askBeforeRewriting,
  lossOfChange,
  lossOfDocument,
  lossOfSeries,
  type Loss,
} from "../tools/loss.ts";
import { toldOfOthers } from "../tools/closest-titles.ts";
import { isInstanceId, seriesIdOf } from "./google/recurrence.ts";
import type { WrittenEvent } from "./calendar-mirror.ts";
import { calendarSourceLabel } from "./calendar-sources.ts";
import { findMirroredEvent, isFrom } from "./mirror-documents.ts";
import {
  createRemoteEvent,
  deleteRemoteEvent,
  updateRemoteEvent,
  writableCalendarTargets,
} from "./write-back.ts";

/**
 * Both types are searched wherever an event can be of either kind. In #events, this order puts the
 * application's own events before the copies.
 */
const CALENDARS = [EVENT_TYPE, CALENDAR_TYPE];
const DEFAULT_LIST_LIMIT = 50;
/** The answers only decide which copy of an event is listed, so a listing doesn't wait longer. */
const TARGETS_WAIT_MS = 5_000;

/**
 * Only clearDefaultHomeIfServer calls update. The facade itself reads the setting anew on each
 * call, so a changed default counts from the next event on.
 */
interface HomeSettings {
  get(): Pick<Settings, "defaultCalendarHome">;
  update(patch: Partial<Settings>): unknown;
}

export interface CalendarFacadeOptions {
  store: SyncableStore;
  host: Connections;
  settings: HomeSettings;
  /**
   * Gives undefined while the account behind a connection isn't known yet, so each caller has to
   * cope with a missing key.
   */
  sourceKeyOf: (serverId: string) => string | undefined;
  connectedElsewhere: () => string[];
  /** Finds the description of a connected event when its copy has none. */
  notesOf?: (event: Document) => string;
  /**
   * With a written event, the copy can show the change before the server's list contains it.
   * Without one, the server is simply read again. A rejection is reported by #follow and never
   * reaches the caller.
   */
  resync: (serverId: string, written?: WrittenEvent) => Promise<unknown>;
  onDocsChanged: () => void;
  onError: OnError;
}

export interface NewEvent extends EventChanges {
  title: string;
  notes?: string;
  rule?: EventRule;
  /**
   * Left out, it means the default from the settings. "local" keeps the event in the application
   * whatever the default is.
   */
  calendar?: "local" | { serverId: string; calendarId?: string };
  /**
   * This goes to the server's tool alone. An own event is created in any case, and its answer has
   * a note about others of that title on the same day.
   */
  allowDuplicates?: boolean;
  /** Only the application's own events have tags and a space. */
  tags?: string[];
  space?: string;
}

/**
 * The fields serverId, calendarId, uid and iCalUID are set for copies only. The open part holds
 * what depends on the event or the call, such as the rule's fields or a note.
 */
export type EventSummary = {
  id: string;
  title: string;
  start: string;
  source: "local" | "mcp";
  end?: string;
  serverId?: string;
  calendarId?: string;
  uid?: string;
  iCalUID?: string;
  aliases?: EventAlias[];
} & Record<string, unknown>;

/**
 * Changing and deleting first find the document and then go by its type. An own event is changed
 * in a store transaction. For a copy, the server comes first, and #follow then brings the
 * documents up to date, so a refusal by the server leaves the copy as it was.
 */
export class CalendarFacade {
  readonly #options: CalendarFacadeOptions;
  /** If a list fails to arrive once, that must not change which copy of an event is shown. */
  #knownTargets: CalendarTarget[] = [];

  constructor(options: CalendarFacadeOptions) {
    this.#options = options;
  }

  /**
   * Creates the event in exactly one place. A wanted server that isn't connected doesn't fail the
   * call: the event becomes an own one, and the note says why.
   */
  async create(input: NewEvent): Promise<EventSummary> {
    const { store, host, settings, sourceKeyOf, onDocsChanged } = this.#options;
    const { title, notes, rule, tags, space, allowDuplicates } = input;
    const data = newEventData(input, rule);

    // Unlike a listing, this waits for the answer without a limit, since the answer decides where
    // the event is written. If it fails, nothing has been created yet.
    const connected = (await writableCalendarTargets(host)).map(({ serverId }) => serverId);
    const wanted = resolveHome(settings.get(), input.calendar);
    const home = resolveDefaultHomeOrLocal(wanted, connected);
    if (home.kind === "local") {
      // Whoever asked for "local" gets no explanation. The result can also be false or undefined,
      // which the filter below drops from the note.
      const own = input.calendar !== "local" && this.#whyOwn(wanted, connected.length > 0);
      // The search covers the whole local day of the start. For an event on 5 March at 18:00, it
      // goes from the beginning to the end of 5 March. It has to run before the new event is
      // stored, or that would be found as its own double.
      const day = localDateKey(timeMs(data.start));
      const sameDay = eventsInRange(
        store.list({ type: EVENT_TYPE, title }),
        timeMs(day),
        rangeEndMs(day),
      );
      const note = [own, toldOfOthers(sameDay).note].filter(Boolean).join(" ");
      const event = store.create({
        type: EVENT_TYPE,
        title,
        data,
        ...(notes && { body: notes }),
        tags,
        ...(space && { space }),
      });
      onDocsChanged();
      return { ...summarizeEvent(event), ...(note && { note }) };
    }

    const { serverId, calendarId } = home;
    const wish = { ...data, serverId, calendarId, title, notes };
    const { id: uid, event: made } = await createRemoteEvent(host, wish, { allowDuplicates });
    // The copy must exist before it is looked up below, so this is awaited. The event as the
    // server made it is passed on, because the server's list may not have it yet.
    await this.#follow(serverId, made);
    const mirrored =
      uid === undefined ? null : findMirroredEvent(store, serverId, uid, sourceKeyOf(serverId));
    // Used if the server gave no id or no copy was made. The event exists on the server all the
    // same, so the answer is built from what was sent. Its id is then the uid or "unknown", not
    // the id of a document.
    const sent = { id: uid ?? "unknown", type: CALENDAR_TYPE, title, data: { ...wish, uid } };
    return summarizeEvent(mirrored ?? sent);
  }

  async list(input: { from?: string; to?: string; limit?: number }): Promise<{
    events: EventSummary[];
    truncated?: true;
    total?: number;
  }> {
    const { settings } = this.#options;
    // Awaited before the documents are read, so events that arrive during the wait are still in
    // the listing.
    const writableTargets = await this.#currentTargets();

    const { defaultCalendarHome: defaultHome } = settings.get();
    // Copies of the same event are merged before the limit is applied. Otherwise a meeting in two
    // calendars would take two of the 50 places, and the total would count it twice.
    const events = dedupeCalendarDocs(this.#events(), { defaultHome, writableTargets });
    const { limit = DEFAULT_LIST_LIMIT } = input;
    const { rows, ...rest } = listedEvents(events, { ...input, limit });
    return { events: rows.map(summarizeEvent), ...rest };
  }

  /**
   * Returns the event as it is after the change. For an own event and for a single connected one,
   * the summary from before goes into the answer too.
   */
  async update(input: DocumentReference & EventEdit): Promise<EventSummary> {
    const { store, host, sourceKeyOf, onDocsChanged } = this.#options;
    const event = findEvent(store, input, CALENDARS);
    const { new_title: title, start, end } = input;
    if (event.type === EVENT_TYPE) {
      const changed = store.transaction(() => changeOwnEvent(store, event, input));
      onDocsChanged();
      const summary = withChange(summarizeEvent(event), summarizeEvent(changed.event));
      return { ...summary, ...(changed.note && { note: changed.note }) };
    }
    // Checked before the server is called, so a request with both notes and a new time doesn't get
    // half done.
    if (input.notes) {
      throw new PluginError(
        `Nothing was changed: only the user can change the notes of "${event.title}", in its own calendar`,
      );
    }

    // For a change from a day on, the row is the first occurrence from that day, which needn't be
    // the event that was found. The new times are worked out from the row's data.
    const { row, ref } = this.#occurrencesOf(event, input.scope);
    const data = editedEventData(row.data, input);
    // The server doesn't keep the length of the event, so the end has to be moved too.
    const changes = {
      title: title || undefined,
      start: start && filled(data.start),
      end: start || end ? filled(data.end) : undefined,
      ...eachEntry((field) => input[field]),
    };
    // Fields that are undefined are not to be changed. The id that comes back is the one used
    // below to find the changed occurrences, not the id that was sent.
    const changedId = await updateRemoteEvent(host, { ...ref, ...changes });
    if (ref.reach) {
      await this.#follow(ref.serverId);
      const startMs = timeMs(data.start);
      // The first occurrence from the new start on stands for all that were changed. If none has
      // been copied yet, for instance because the reading failed, the answer is the old row with
      // the edits applied.
      const shown = this.#timesOf(ref.serverId, changedId, startMs)[0];
      const edited = { ...row, title: title || row.title, data };
      return { ...summarizeEvent(shown ?? edited), note: "The others meant are changed with it." };
    }
    // Only one occurrence was changed, so the same fields can be put into its copy at once. With a
    // reach, many copies change, and only a new reading can bring them.
    await this.#follow(ref.serverId, { id: ref.eventId, ...changes });
    const now = findMirroredEvent(store, ref.serverId, ref.eventId, sourceKeyOf(ref.serverId));
    return withChange(summarizeEvent(event), summarizeEvent(now ?? event));
  }

  /** Models copy the calendar of another event, and other people may read that calendar. */
  lossOfNewEvent(title: string, calendar: NewEvent["calendar"]): Loss | undefined {
    // Gives undefined if nobody has to be asked: for an own event, for a call that leaves the
    // calendar open, and for the usual calendar.
    const { defaultCalendarHome: usual } = this.#options.settings.get();
    if (typeof calendar !== "object") return undefined;
    const { serverId, calendarId } = calendar;
    // Both ids must be equal. If the default names a server without a calendar and the call adds
    // "primary", the two differ and the user is asked.
    if (usual.kind === "mcp" && usual.serverId === serverId && usual.calendarId === calendarId) {
      return undefined;
    }
    // Only answers that were heard earlier are used, since this method can't wait for a server. If
    // the calendar isn't among them, the question shows its id, or else the server's.
    const target = this.#knownTargets.find((known) => known.serverId === serverId);
    const chosen = target?.calendars.find(({ id }) => id === calendarId);
    const name = chosen?.name ?? calendarId ?? serverId;
    const deed = `Write “${title}” into the calendar “${name}”, for all who see it`;
    return { deed, title: name, isShared: true };
  }

  /** What the call would take away or change. Throws if it couldn't be done. */
  lossOf(
    verb: "Delete" | "Change",
    input: DocumentReference & EventEdit,
    call: Pick<ToolContext, "inChat">,
  ): Loss {
    const { store } = this.#options;
    const { scope, start, end, notes } = input;
    const isDeletion = verb === "Delete";
    const event = findEvent(store, input, CALENDARS);
    // This finds out whether the call can be done at all. For a connected event it needs only the
    // copies and the list of connections, so no server is called before the user has agreed.
    if (event.type !== EVENT_TYPE) this.#occurrencesOf(event, scope);
    else if (isDeletion) tryOut(store, () => deleteOwnEvent(store, event, scope));
    else tryOut(store, () => changeOwnEvent(store, event, input));

    const from = fromDayOf(scope);
    // A scope counts only for an event that repeats. With "series" on a single event, the user is
    // asked about that one event.
    const isForMany = repeats(event) && (from || filled(scope) === "series");
    const isOne = repeats(event) && readMs(scope) !== undefined;
    // If the scope names a moment, the question is about that occurrence. If none is found for it,
    // the question is about the event as stored.
    const meant = (isOne && singleMeant(event, scope)) || event;
    if (isDeletion) return isForMany ? lossOfSeries(verb, event, from) : lossOfDocument(meant);
    const title = input.new_title || event.title;
    askBeforeRewriting(store, call, meant, { ...meant, title });
    askBeforeNewAddress(call, { ...input, title }, event);
    // The new notes come after the old ones, so the old text is still there when the two versions
    // are compared.
    const body = `${meant.body}\n${notes ?? ""}`;
    const changed = { ...meant, title, body, data: editedEventData(meant.data, input) };
    const loss = lossOfChange(meant, changed, this.#events);
    if (isForMany && (start || end)) {
      const { deed } = lossOfSeries(verb, event, from);
      // For a series, the date worked out from the stored event would mislead, so plain dates are
      // dropped and other values stay. The date of the next occurrence from now on is given
      // separately.
      const becomes = loss.becomes?.filter((value) => !isDateOnly(value));
      const [next] = eventsInRange([event], Date.now());
      const when = [localDateKey(readMs(next?.data.start))];
      return { ...loss, deed, becomes, when, isForMany: true };
    }
    // "Choir is at eight tomorrow" must not move next week's.
    const day = isOne ? [localDateKey(readMs(scope))] : [];
    // The day is added even if only the time changes, so that the question shows which occurrence
    // is meant.
    return { ...loss, becomes: [...(loss.becomes ?? []), ...day] };
  }

  async delete(input: DocumentReference & { scope?: string }): Promise<DocumentData> {
    const { store, host, sourceKeyOf, onDocsChanged } = this.#options;
    const { notesOf = ({ body }) => body } = this.#options;
    const event = findEvent(store, input, CALENDARS);
    const { id, title } = event;
    if (event.type !== EVENT_TYPE) {
      // The order matters: the server deletes first, then the copies go, then the calendar is read
      // again. If the server refuses, the error ends the call and all copies stay.
      const { ref } = this.#occurrencesOf(event, input.scope);
      await deleteConnectedEvent(store, host, ref, sourceKeyOf(ref.serverId));
      await this.#follow(ref.serverId);
      const { reach } = ref;
      // With a reach from the occurrence on 12 March 2026, this is "from 2026-03-12". For a whole
      // series or a single event, it is the id of the document that was found.
      const deleted = typeof reach === "object" ? `from ${localDateKey(timeMs(reach.from))}` : id;
      const note = reach && { note: "The others meant are deleted with it." };
      const { day, start } = eventTimesSummary(event.data);
      // The answer has the full event as it was. The copy's body may lack the description, so
      // notesOf can supply it.
      const whole = { ...event, body: notesOf(event) };
      return { deleted, title, day, start, ...asItWas(summarizeEvent(event), whole), ...note };
    }

    const deleted = store.transaction(() => deleteOwnEvent(store, event, input.scope));
    onDocsChanged();
    return { ...deleted, ...asItWas(summarizeEvent(event), event) };
  }

  /**
   * An arrow function in a field, because lossOf passes it on without calling it, and a method
   * would lose its "this" there. The options are read only when it runs, after the constructor has
   * set them.
   */
  readonly #events = () => CALENDARS.flatMap((type) => this.#options.store.list({ type }));

  /** Returns the calendars' answers, with earlier ones where an answer is missing. */
  heardTargets(answer: readonly CalendarTarget[]): CalendarTarget[] {
    const merged = mergeWriteTargets(this.#knownTargets, answer);
    // Connections that are down are in this list too, because their status isn't looked at. What
    // is remembered is thus judged by which connections exist, not by which of them answer now.
    const listed = this.#options.host.list().map(({ config }) => config.id);
    this.#knownTargets = rememberedWriteTargets(this.#knownTargets, merged, listed);
    return merged;
  }

  async #currentTargets(): Promise<CalendarTarget[]> {
    let heard: CalendarTarget[] | undefined;
    const { host, sourceKeyOf } = this.#options;
    // An answer that comes after the wait is still remembered by heardTargets. It is too late for
    // this listing, but the next one can use it.
    const asking = writableCalendarTargets(host, sourceKeyOf).then((answer) => {
      heard = this.heardTargets(answer);
    });
    await settledWithin(asking, TARGETS_WAIT_MS);
    return heard ?? this.#knownTargets;
  }

  /** Why the new event is only in the application's own calendar, if that may be unexpected. */
  #whyOwn(wanted: ChosenHome, hasConnected: boolean): string | undefined {
    // Called only when the event is going to be an own one. A wanted home of kind "mcp" therefore
    // means that its server isn't among the connected ones.
    const only = "so the event is in the application's own calendar alone";
    if (wanted.kind === "mcp") {
      return `The calendar "${wanted.serverId}" is not connected on this device just now, ${only}. The user can look under Connections.`;
    }
    // With any writable calendar connected here, an event in the application's own calendar is
    // what the settings say and needs no note.
    const elsewhere = hasConnected ? [] : this.#options.connectedElsewhere();
    if (elsewhere.length === 0) return undefined;
    return `${elsewhere.map((name) => `"${name}"`).join(", ")}: connected on another device and not on this one, ${only}. The user can connect it here under Connections.`;
  }

  /** Throws if the calendar is connected only on another device. */
  #refHere(event: Document): RemoteEventRef {
    const { store, host, sourceKeyOf } = this.#options;
    const ref = remoteRef(event);
    const { sourceKey, calendarId } = event.data;
    // A copy without a calendarId would be sent to "primary". That name fits every account, so the
    // copy must come from the account that is connected here, or the change could reach another
    // one.
    const isHere = calendarId || isFrom(sourceKey, sourceKeyOf(ref.serverId));
    if (host.get(ref.serverId) && isHere) return ref;
    const name = calendarSourceLabel(store, sourceKey) ?? ref.serverId;
    throw new PluginError(
      `"${event.title}" is in the calendar "${name}", which is connected on another device and not on this one. The user can connect it here under Connections.`,
    );
  }

  /** Which occurrences of a connected event a call is about, and the copy of the first one. */
  #occurrencesOf(event: Document, scope: unknown): { row: Document; ref: RemoteEventRef } {
    // This comes before the scope is looked at, so an event whose calendar isn't connected here is
    // refused for every scope.
    const ref = this.#refHere(event);
    const fromDay = fromDayOf(scope);
    const isOneOfMany = isInstanceId(ref.eventId);
    // Without a reach, the call is about this one event. That is also so for "series" or a day if
    // the event isn't an occurrence of a series.
    if (!isOneOfMany || !(fromDay || scope === "series")) return { row: event, ref };
    if (!fromDay) return { row: event, ref: { ...ref, reach: "series" } };
    const [row] = this.#timesOf(ref.serverId, ref.eventId, timeMs(fromDay));
    if (!row) throw new PluginError(`"${event.title}" has no time from ${fromDay} on.`);
    // The reach begins at the occurrence's own start, not at the day that was asked for. From 5
    // March, with the first occurrence on 7 March at 18:00, it is that start, and eventId names
    // that occurrence.
    const reach = { from: String(row.data.start) };
    return { row, ref: { ...ref, eventId: String(row.data.uid), reach } };
  }

  /** The copies of a series' occurrences from a moment on, sorted by start. */
  #timesOf(serverId: string, eventId: string, fromMs: number): Document[] {
    // The id of any occurrence will do, since both sides are reduced to the id of their series.
    // Only copies are searched, so an occurrence that hasn't been copied isn't found.
    const { store, sourceKeyOf } = this.#options;
    const sourceKey = sourceKeyOf(serverId);
    return store
      .list({ type: CALENDAR_TYPE })
      .filter(({ data }) => data.serverId === serverId && isFrom(data.sourceKey, sourceKey))
      .filter(({ data }) => seriesIdOf(String(data.uid)) === seriesIdOf(eventId))
      .filter(({ data }) => timeMs(data.start) >= fromMs)
      .sort((a, b) => timeMs(a.data.start) - timeMs(b.data.start));
  }

  // The server has made the change. After an error here, the model or the user would do it again.
  async #follow(serverId: string, written?: WrittenEvent): Promise<void> {
    const { resync, onDocsChanged, onError } = this.#options;
    // The documents count as changed even after an error, because the copy may have been updated
    // or deleted before the reading failed.
    await resync(serverId, written).catch((error: unknown) => onError(`mirror:${serverId}`, error));
    onDocsChanged();
  }
}

// ---- Finding and describing events

/** Calendars may store each time of a series as an event of its own. */
function repeats({ data }: Document): boolean {
  return eventRuleOf(data) !== undefined || isInstanceId(String(data.uid));
}

function remoteRef({ data }: Document): RemoteEventRef {
  const [serverId, eventId] = [filled(data.serverId), filled(data.uid)];
  if (!serverId || !eventId) throw new PluginError("mirrored event is missing serverId/uid");
  // A missing calendarId becomes "primary" here. Deleting the copies uses the same default for
  // their data, or copies without the field would never match.
  return { serverId, eventId, calendarId: filled(data.calendarId) ?? "primary" };
}

/** The next reading removes the copy on only one of the user's devices, so it is deleted here. */
export async function deleteConnectedEvent(
  store: Pick<SyncableStore, "list" | "delete">,
  host: Connections,
  event: RemoteEventRef,
  sourceKey?: string,
): Promise<void> {
  // Nothing is deleted here until the server has done it. If it throws, the copies still show what
  // the calendar contains.
  await deleteRemoteEvent(host, event);
  const { eventId, reach } = event;
  // With copies on 5, 12 and 19 March and a reach from the 12th, the last two are meant. "series"
  // means all three, and without a reach only the copy with exactly this uid is.
  const isMeant = ({ uid, start }: DocumentData) =>
    reach
      ? seriesIdOf(String(uid)) === seriesIdOf(eventId) &&
        (reach === "series" || timeMs(start) >= timeMs(reach.from))
      : uid === eventId;
  // In a shared workspace, another member's copy of the same meeting can have the same uid.
  const copies = store
    .list({ type: CALENDAR_TYPE })
    .filter(
      ({ data }) =>
        data.serverId === event.serverId &&
        isMeant(data) &&
        isFrom(data.sourceKey, sourceKey) &&
        (filled(data.calendarId) ?? "primary") === event.calendarId,
    );
  for (const { id } of copies) store.delete(id);
}

function summarizeEvent(
  event: Pick<Document, "id" | "type" | "title" | "data"> & { aliases?: EventAlias[] },
): EventSummary {
  const { id, title, data, aliases } = event;
  const isMirrored = event.type === CALENDAR_TYPE;
  const times = eventTimesSummary(data);
  const texts = (names: readonly string[]) =>
    Object.fromEntries(names.flatMap((name) => (filled(data[name]) ? [[name, data[name]]] : [])));
  // The order of the fields matters: the start after the times replaces theirs, so it is a text
  // even when the event has none.
  return {
    id,
    title,
    ...times,
    start: filled(times.start) ?? "",
    source: isMirrored ? "mcp" : "local",
    ...(!isMirrored && eventRuleSummary(eventRuleOf(data))),
    ...eachEntry((field) => filled(data[field])),
    ...(isMirrored && texts(["serverId", "calendarId", "uid", "iCalUID"])),
    ...(aliases?.length && { aliases }),
  };
}

// ---- Choosing the calendar for a new event

type ChosenHome =
  { kind: "local" } | { kind: "mcp"; serverId: string; calendarId?: string | undefined };

function resolveHome(
  { defaultCalendarHome }: Pick<Settings, "defaultCalendarHome">,
  override: NewEvent["calendar"],
): ChosenHome {
  if (override === undefined) return defaultCalendarHome;
  return override === "local" ? { kind: "local" } : { kind: "mcp", ...override };
}

/**
 * Only the server is compared. A calendarId that the server doesn't have gets through here and is
 * left for the server to judge.
 */
function resolveDefaultHomeOrLocal(
  home: ChosenHome,
  connectedServerIds: readonly string[],
): ChosenHome {
  const isThere = home.kind === "mcp" && connectedServerIds.includes(home.serverId);
  return isThere ? home : { kind: "local" };
}

/**
 * A default home on any other server stays as it is, and nothing is written to the settings then.
 */
export function clearDefaultHomeIfServer(settings: HomeSettings, serverId: string): void {
  const home: CalendarHome = settings.get().defaultCalendarHome;
  if (home.kind === "mcp" && home.serverId === serverId) {
    settings.update({ defaultCalendarHome: { kind: "local" } });
  }
}
