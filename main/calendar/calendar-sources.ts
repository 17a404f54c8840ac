// Which calendar accounts are connected, told to the other devices by a document for each,
// and whose events the mirrored ones are. In a shared workspace every member sees all of
// them; when a member goes, theirs go too, and nobody else's.

import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { CALENDAR_TYPE } from "../../shared/events.ts";
import { primaryOf, stableDocId } from "./mirror-ids.ts";
import { mirrorLeaseId } from "./mirror-lease.ts";

export const CALENDAR_SOURCE_TYPE = "calendar-source";

export type CalendarSourceData = {
  sourceKey: string;
  provider: "google" | "apple" | "other";
  label: string;
  serverId: string;
  /** Who announced it; empty when announced while signed out, which claims nothing. */
  accountId: string;
};

export interface AnnouncedSource {
  serverId: string;
  sourceKey: string;
  calendars: readonly RemoteCalendar[];
  accountId: string;
}

/** The connection may have another name on each device: only the source's keeper corrects it. */
export function publishCalendarSource(
  store: SyncableStore,
  source: AnnouncedSource,
  { isKeeper = true } = {},
): void {
  const { serverId, sourceKey, calendars, accountId } = source;
  const calendar = primaryOf(calendars);
  const label = calendar?.name || calendar?.id || sourceKey;
  const data: CalendarSourceData = {
    sourceKey,
    provider: providerOf(serverId),
    label,
    serverId,
    accountId,
  };
  const id = stableDocId(CALENDAR_SOURCE_TYPE, sourceKey);
  const stored = store.get(id);
  if (!stored) {
    store.create({ id, type: CALENDAR_SOURCE_TYPE, title: label, data });
    return;
  }
  if (claimedByAnother(stored.data as CalendarSourceData, accountId)) return;
  if (!isKeeper && stored.data.accountId === accountId) return;
  const isKnown = Object.entries(data).every(([field, value]) => stored.data[field] === value);
  if (!isKnown) store.update(id, { title: label, data });
}

function providerOf(serverId: string): CalendarSourceData["provider"] {
  if (serverId === "google-calendar") return "google";
  return serverId === "apple-calendar" ? "apple" : "other";
}

function claimedByAnother(
  source: Pick<CalendarSourceData, "accountId">,
  accountId: string,
): boolean {
  return isAccount(source.accountId) && source.accountId !== accountId;
}

function isAccount(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

// ---- By connection

/** Deletes a connection's events, but not those that also come from the kept sources. */
export function clearMirroredEvents(
  store: SyncableStore,
  serverId: string,
  keepSourceKeys: ReadonlySet<string> = new Set(),
): { removed: number; sourceKeys: string[] } {
  const events = store
    .list({ type: CALENDAR_TYPE })
    .filter(({ data }) => data.serverId === serverId && !keepSourceKeys.has(sourceKeyOf(data)));
  deleteAll(
    store,
    events.map(({ id }) => id),
  );
  const sourceKeys = new Set(events.map(({ data }) => sourceKeyOf(data)).filter(Boolean));
  return { removed: events.length, sourceKeys: [...sourceKeys] };
}

/** Withdraws what this account announced of a connection; gives the source keys. */
export function forgetCalendarSources(
  store: SyncableStore,
  serverId: string,
  accountId: string,
): string[] {
  const own = sources(store).filter(
    ({ data }) => data.serverId === serverId && !claimedByAnother(data, accountId),
  );
  deleteAll(
    store,
    own.map(({ id }) => id),
  );
  return own.map(({ data }) => data.sourceKey);
}

export function otherAccountsCalendarSources(store: SyncableStore, accountId: string): Set<string> {
  const others = sources(store).filter(({ data }) => claimedByAnother(data, accountId));
  return new Set(others.map(({ data }) => data.sourceKey));
}

function accountCalendarSources(store: SyncableStore, accountId: string): CalendarSourceData[] {
  if (!accountId) return [];
  return sources(store)
    .map(({ data }) => data)
    .filter((source) => source.sourceKey && source.accountId === accountId);
}

/** What this account has connected on another device and not here. */
export function unconnectedCalendarSources(
  store: SyncableStore,
  connectedServerIds: readonly string[],
  accountId: string,
): CalendarSourceData[] {
  return accountCalendarSources(store, accountId).filter(
    ({ serverId }) => !connectedServerIds.includes(serverId),
  );
}

// ---- By account

/** The ids of the calendar documents that belong to these accounts. */
function calendarDocsOf(store: SyncableStore, whose: (accountId: string) => boolean): string[] {
  const isTheirs = (value: unknown) => isAccount(value) && whose(value);
  const [theirs = [], standing = []] = [true, false].map((wanted) =>
    sources(store).filter(({ data }) => isTheirs(data.accountId) === wanted),
  );
  const theirKeys = new Set(theirs.map(({ data }) => data.sourceKey));
  const standingKeys = new Set(standing.map(({ data }) => data.sourceKey));
  const events = store.list({ type: CALENDAR_TYPE }).filter(({ data }) => {
    const key = sourceKeyOf(data);
    if (key && theirKeys.has(key)) return true;
    return isTheirs(data.accountId) && !(key && standingKeys.has(key));
  });
  return [
    ...events.map(({ id }) => id),
    ...theirs.flatMap(({ id, data }) => [mirrorLeaseId(data.sourceKey), id]),
  ];
}

export function clearCalendarsOfAccounts(store: SyncableStore, accounts: readonly string[]): void {
  deleteAll(
    store,
    calendarDocsOf(store, (account) => accounts.includes(account)),
  );
}

/** Deletes the calendars of everybody but these accounts. */
export function clearCalendarsOutside(store: SyncableStore, accounts: readonly string[]): void {
  if (!hasOthers(store, accounts)) return;
  deleteAll(
    store,
    calendarDocsOf(store, (account) => !accounts.includes(account)),
  );
}

export function calendarDocsOfOtherAccounts(store: SyncableStore, accountId: string): string[] {
  if (!accountId || !hasOthers(store, [accountId])) return [];
  return calendarDocsOf(store, (account) => account !== accountId);
}

function hasOthers(store: SyncableStore, accounts: readonly string[]): boolean {
  return store.hasDataOutside([CALENDAR_SOURCE_TYPE, CALENDAR_TYPE], "accountId", [...accounts]);
}

function sources(store: SyncableStore): (Document & { data: CalendarSourceData })[] {
  return store.list({ type: CALENDAR_SOURCE_TYPE }) as (Document & { data: CalendarSourceData })[];
}

/** Empty for a copy from before there were source keys. */
function sourceKeyOf(data: Document["data"]): string {
  return typeof data.sourceKey === "string" ? data.sourceKey : "";
}

function deleteAll(store: SyncableStore, ids: readonly string[]): void {
  store.transaction(() => {
    for (const id of ids) if (store.get(id)) store.delete(id);
  });
}
