// All devices that are connected to a calendar account write the same documents for its events.

import type { Document, DocumentData, SyncableStore } from "../../shared/documents.ts";
import {
  CALENDAR_TYPE,
  eachEntry,
  type EachEntry,
  type MirrorEventData,
} from "../../shared/events.ts";
import { toStoredTime } from "../../shared/time.ts";
import { stableDocId } from "../lib/stable-ids.ts";

/** An event as its server lists it. Each occurrence of a repeating event is listed separately. */
export interface NormalizedEvent extends Partial<EachEntry<string>> {
  id: string;
  title: string;
  start: string;
  end?: string;
  notes?: string;
  calendarId?: string;
  iCalUID?: string;
  calendarName?: string;
  color?: string;
}

export interface MirrorSource {
  serverId: string;
  sourceKey: string;
  /** The account that owns the connection; empty while signed out. */
  accountId: string;
  /** In a shared workspace the copies have other ids and no description. */
  isShared?: boolean;
}

export interface Listing {
  /** Whether events that are no longer listed are deleted. If not, another device does that. */
  prune?: boolean;
  /** Calendars that couldn't be read, so their events are missing from the list. */
  unread?: ReadonlySet<unknown>;
  /** Whether the list would contain this event if it still existed. */
  covers?: (copy: Document) => boolean;
}

export interface MirrorCounts {
  upserted: number;
  written: number;
  removed: number;
  adopted: number;
}

export function mirrorCalendarEvents(
  store: SyncableStore,
  source: MirrorSource,
  events: readonly NormalizedEvent[],
  listing: Listing = {},
): MirrorCounts {
  return store.transaction(() => writeListing(store, source, events, listing));
}

/** Writes new events only: a large calendar comes in parts, before one quick pass over all. */
export function mirrorNewEvents(
  store: SyncableStore,
  source: MirrorSource,
  events: readonly NormalizedEvent[],
): number {
  return store.transaction(() => {
    const missing = events.filter((event) => !store.get(mirroredId(source, event)));
    for (const event of missing) {
      const id = mirroredId(source, event);
      // The list may contain an event twice.
      if (store.get(id)) continue;
      const data = stamped(toData(event, source.serverId, source.sourceKey), source);
      store.create({ id, type: CALENDAR_TYPE, title: event.title, body: event.notes ?? "", data });
    }
    return missing.length;
  });
}

function mirroredId(
  { sourceKey, isShared }: Pick<MirrorSource, "sourceKey" | "isShared">,
  { id }: Pick<NormalizedEvent, "id">,
): string {
  return stableDocId(`${CALENDAR_TYPE}:${sourceKey}${isShared ? ":shared" : ""}`, id);
}

/** Makes new documents, as people who join a workspace also get the history of its documents. */
export function removeDescriptions(store: SyncableStore): void {
  store.transaction(() => {
    for (const copy of store.list({ type: CALENDAR_TYPE })) {
      const { title, data, space } = copy;
      const { sourceKey = "", uid } = data as MirrorEventData;
      const id = mirroredId({ sourceKey, isShared: true }, { id: uid });
      if (copy.id === id) continue;
      if (!store.get(id)) store.create({ id, type: CALENDAR_TYPE, title, space, data });
      store.delete(copy.id);
    }
  });
}

function stamped(data: MirrorEventData, { accountId }: MirrorSource): MirrorEventData {
  return accountId ? { ...data, accountId } : data;
}

function writeListing(
  store: SyncableStore,
  source: MirrorSource,
  events: readonly NormalizedEvent[],
  { prune = true, unread = new Set(), covers = () => true }: Listing,
): MirrorCounts {
  const { serverId, sourceKey } = source;
  const existing = store
    .list({ type: CALENDAR_TYPE })
    .filter(({ data }) =>
      data.sourceKey ? data.sourceKey === sourceKey : data.serverId === serverId,
    );
  const byId = new Map(existing.map((copy) => [copy.id, copy]));
  const copies = Map.groupBy(existing, ({ data }) => data.uid);
  const listed = new Map(events.map((event) => [event.id, event]));
  const counts: MirrorCounts = { upserted: 0, written: 0, removed: 0, adopted: 0 };
  const written = new Set<string>();

  for (const event of listed.values()) {
    const known = copies.get(event.id) ?? [];
    const id = mirroredId(source, event);
    const data: MirrorEventData = toData(event, serverId, sourceKey);
    if (known.some((copy) => copy.data.confirmed === true)) data.confirmed = true;

    const stored = byId.get(id) ?? store.get(id);
    const { title, notes: body = "" } = event;
    const isKnown =
      stored?.title === title &&
      stored.body === body &&
      isSame(stored.data, data, { isKeeper: prune });
    // The copy's own calendar couldn't be read, so one from another calendar must not replace it.
    const isElsewhere =
      stored?.data.calendarId !== data.calendarId && unread.has(stored?.data.calendarId);
    if (!stored) {
      store.create({ id, type: CALENDAR_TYPE, title, body, data: stamped(data, source) });
      counts.written++;
    } else if (!isKnown && !isElsewhere) {
      store.update(id, { title, body, data: stamped(data, source) });
      counts.written++;
    }
    counts.upserted++;
    written.add(id);
    counts.adopted += deleteAll(
      store,
      known.filter((copy) => copy.id !== id),
    );
  }

  if (prune) {
    const unlisted = existing.filter(
      (copy) =>
        !written.has(copy.id) &&
        !listed.has(copy.data.uid as string) &&
        !unread.has(copy.data.calendarId) &&
        covers(copy),
    );
    counts.removed = deleteAll(store, unlisted);
  }
  return counts;
}

export function findMirroredEvent(
  store: Pick<SyncableStore, "list">,
  serverId: string,
  uid: string,
  sourceKey: string | undefined,
): Document | null {
  const isIt = ({ data }: Document) =>
    data.serverId === serverId && data.uid === uid && isFrom(data.sourceKey, sourceKey);
  return store.list({ type: CALENDAR_TYPE }).find(isIt) ?? null;
}

/** On another device, the same connection id may stand for another server. */
export function isFrom(eventKey: unknown, sourceKey: string | undefined): boolean {
  return !eventKey || !sourceKey || eventKey === sourceKey;
}

export function changeCopy(
  store: SyncableStore,
  copy: Document,
  { title = copy.title, start, end, ...changed }: Partial<NormalizedEvent>,
): void {
  const data = {
    ...copy.data,
    ...(start !== undefined && { start: toStoredTime(start) ?? start }),
    ...(end !== undefined && { end: toStoredTime(end) ?? end }),
    ...eachEntry((field) => changed[field] ?? copy.data[field]),
  };
  store.update(copy.id, { title, data });
}

function toData(event: NormalizedEvent, serverId: string, sourceKey: string): MirrorEventData {
  const { id: uid, start, end, calendarId, calendarName, color, iCalUID } = event;
  return {
    uid,
    serverId,
    sourceKey,
    start: toStoredTime(start) ?? start,
    ...(end !== undefined && { end: toStoredTime(end) ?? end }),
    ...eachEntry((field) => event[field]),
    calendarId,
    calendarName,
    color,
    iCalUID,
  };
}

/**
 * The account and the connection's name don't count, or devices would keep overwriting each other.
 * Only the keeper of the source decides on the name.
 */
function isSame(stored: DocumentData, data: DocumentData, { isKeeper }: { isKeeper: boolean }) {
  const fields = new Set([...Object.keys(stored), ...Object.keys(data)]);
  fields.delete("accountId");
  if (!isKeeper) fields.delete("serverId");
  return [...fields].every((field) => stored[field] === data[field]);
}

function deleteAll(store: SyncableStore, documents: readonly Document[]): number {
  for (const { id } of documents) store.delete(id);
  return documents.length;
}
