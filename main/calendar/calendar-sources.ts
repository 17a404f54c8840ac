// Each connected calendar account has one document (its "source"), which lists every connection
// that brings the account's events. They are deleted with the last connection. The document itself
// stays, so that devices agree on the end in whatever order the changes arrive.

import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { CALENDAR_TYPE } from "../../shared/events.ts";
import { textOf } from "../../shared/json.ts";
import { stableDocId } from "../lib/stable-ids.ts";
import { primaryOf, type ConnectedHere } from "./mirror-ids.ts";
import { mirrorLeaseId, releaseMirrorLease } from "./mirror-lease.ts";

export const CALENDAR_SOURCE_TYPE = "calendar-source";

export type CalendarSourceData = {
  sourceKey: string;
  provider: "google" | "apple" | "other";
  label: string;
  serverId: string;
  /** The account that announced the calendar; empty if nobody was signed in. */
  accountId: string;
  /** A connection was removed. Sources of earlier versions never list any, but haven't ended. */
  hasLeft?: true;
  /**
   * The account and device of each connection, by installation and connection. With separate
   * fields, connections that come or go at the same time don't affect each other.
   */
  [connection: `on:${string}`]: string;
};

export interface ConnectionHere extends ConnectedHere {
  serverId: string;
  /** Empty while signed out. It changes with each sign-in. */
  deviceId: string;
}

export interface AnnouncedSource extends ConnectionHere {
  sourceKey: string;
  calendars: readonly RemoteCalendar[];
}

type SourceDocument = Document & { data: CalendarSourceData };

/** A connection's name may differ on each device, so only the source's keeper changes it. */
export function publishCalendarSource(
  store: SyncableStore,
  source: AnnouncedSource,
  { isKeeper = true } = {},
): void {
  const { serverId, sourceKey, calendars, accountId } = source;
  const calendar = primaryOf(calendars);
  const id = sourceId(sourceKey);
  const stored = store.get(id) as SourceDocument | undefined;
  const label = calendar?.name || calendar?.id || stored?.title || serverId;
  const isOpen = stored !== undefined && !hasEnded(stored);
  const isClaimed = isOpen && isAccount(stored.data.accountId);
  const data: CalendarSourceData = {
    ...stored?.data,
    ...((isKeeper || !isOpen) && { sourceKey, provider: providerOf(serverId), label, serverId }),
    ...(!isClaimed && { accountId }),
    [fieldOf(source)]: `${accountId} ${source.deviceId}`,
  } as CalendarSourceData;
  if (!stored) {
    store.create({ id, type: CALENDAR_SOURCE_TYPE, title: label, data });
    return;
  }
  const isKnown = Object.entries(data).every(
    ([field, value]) => stored.data[field as "label"] === value,
  );
  if (!isKnown) store.update(id, { title: data.label, data });
}

function providerOf(serverId: string): CalendarSourceData["provider"] {
  if (serverId === "google-calendar") return "google";
  return serverId === "apple-calendar" ? "apple" : "other";
}

function isAccount(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

const sourceId = (sourceKey: string) => stableDocId(CALENDAR_SOURCE_TYPE, sourceKey);

export function calendarSourceLabel(store: SyncableStore, sourceKey: unknown): string | undefined {
  return store.get(sourceId(textOf(sourceKey)))?.title;
}

// ---- The connections of a source

const fieldOf = ({ installId, serverId }: Pick<ConnectionHere, "installId" | "serverId">) =>
  `on:${installId}:${serverId}` as const;

interface Connection {
  field: string;
  installId: string;
  accountId: string;
  deviceId: string;
}

function connectionsOf({ data }: Document): Connection[] {
  return Object.entries(data).flatMap(([field, value]) => {
    const installId = /^on:([^:]*):/.exec(field)?.[1];
    const [accountId, deviceId] = typeof value === "string" ? value.split(" ") : [];
    const isWhole = installId !== undefined && accountId !== undefined && deviceId !== undefined;
    return isWhole ? [{ field, installId, accountId, deviceId }] : [];
  });
}

/** The accounts that have the calendar connected, or else the one that announced it. */
function ownersOf(source: SourceDocument): string[] {
  const accounts = connectionsOf(source).map(({ accountId }) => accountId);
  return accounts.length ? accounts : [source.data.accountId];
}

export function connectedDevices(store: SyncableStore, here: ConnectedHere): string[] {
  return sources(store)
    .flatMap(connectionsOf)
    .filter((other) => other.accountId === here.accountId && other.installId !== here.installId)
    .map(({ deviceId }) => deviceId);
}

export function hasEnded(source: Document): boolean {
  return source.data.hasLeft === true && connectionsOf(source).length === 0;
}

/** Removes a connection of this device. Events that no other connection brings are deleted. */
export function leaveCalendarSources(store: SyncableStore, connection: ConnectionHere): void {
  const { serverId, deviceId } = connection;
  store.transaction(() => {
    for (const source of sources(store)) {
      const field = fieldOf(connection);
      if (!Object.hasOwn(source.data, field)) continue;
      releaseMirrorLease(store, source.data.sourceKey, deviceId);
      keepConnections(
        store,
        source,
        connectionsOf(source).filter((other) => other.field !== field),
      );
    }
    // Older copies have no source key, so they are found by their connection.
    const loose = store
      .list({ type: CALENDAR_TYPE })
      .filter(({ data }) => data.serverId === serverId && !textOf(data.sourceKey));
    deleteAll(
      store,
      loose.map(({ id }) => id),
    );
  });
}

/** Devices that have left the account will never disconnect anything themselves. */
export function leaveWithDevices(store: SyncableStore, gone: ReadonlySet<string>): void {
  removeConnections(store, ({ deviceId }) => gone.has(deviceId));
}

/** Removes connections that were lost without being ended. Their events only look up to date. */
export function leaveLostConnections(
  store: SyncableStore,
  { installId, accountId }: ConnectedHere,
  leadsTo: (serverId: string, sourceKey: string) => boolean,
): void {
  const prefix = fieldOf({ installId, serverId: "" });
  removeConnections(
    store,
    (connection, source) =>
      connection.installId === installId &&
      connection.accountId === accountId &&
      !leadsTo(connection.field.slice(prefix.length), source.data.sourceKey),
  );
}

function removeConnections(
  store: SyncableStore,
  isGone: (connection: Connection, source: SourceDocument) => boolean,
): void {
  store.transaction(() => {
    for (const source of sources(store)) {
      const connections = connectionsOf(source);
      const kept = connections.filter((connection) => !isGone(connection, source));
      if (kept.length < connections.length) keepConnections(store, source, kept);
    }
  });
}

function keepConnections(store: SyncableStore, source: SourceDocument, kept: Connection[]): void {
  const { id, data } = source;
  const isKept = (field: string) =>
    !field.startsWith("on:") || kept.some((other) => other.field === field);
  const rest = Object.fromEntries(Object.entries(data).filter(([field]) => isKept(field)));
  const isClaimed = kept.some(({ accountId }) => accountId === data.accountId);
  const claim = kept[0] && !isClaimed && { accountId: kept[0].accountId };
  // The source changes last: whoever is connected after all sees that, and brings the events back.
  if (kept.length === 0) deleteAll(store, copiesFrom(store, [data.sourceKey]));
  store.update(id, { data: { ...rest, hasLeft: true, ...claim } });
}

/** Some events may arrive after the end, or two devices ended at once and neither was the last. */
export function clearEndedSources(store: SyncableStore): void {
  const ended = sources(store).filter(hasEnded);
  const keys = ended.map(({ data }) => data.sourceKey);
  if (keys.length) deleteAll(store, copiesFrom(store, keys));
}

function copiesFrom(store: SyncableStore, sourceKeys: readonly string[]): string[] {
  const events = store
    .list({ type: CALENDAR_TYPE })
    .filter(({ data }) => sourceKeys.includes(textOf(data.sourceKey)));
  return [...events.map(({ id }) => id), ...sourceKeys.map(mirrorLeaseId)];
}

export function unconnectedCalendarSources(
  store: SyncableStore,
  connectedServerIds: readonly string[],
  { accountId, installId }: ConnectedHere,
): CalendarSourceData[] {
  if (!accountId) return [];
  const all = sources(store).filter((source) => !hasEnded(source));
  // A connection that was just added hasn't announced its calendar yet.
  const isSilent = (serverId: string) =>
    connectedServerIds.includes(serverId) &&
    !all.some(({ data }) => Object.hasOwn(data, fieldOf({ installId, serverId })));
  return all
    .filter(
      (source) =>
        ownersOf(source).includes(accountId) &&
        !connectionsOf(source).some((each) => each.installId === installId) &&
        !isSilent(source.data.serverId),
    )
    .map(({ data }) => data);
}

// ---- Calendars by account

export function clearCalendarsOfAccounts(store: SyncableStore, accounts: readonly string[]): void {
  clearCalendars(store, (account) => accounts.includes(account));
}

export function clearCalendarsOutside(store: SyncableStore, accounts: readonly string[]): void {
  if (hasOthers(store, accounts)) clearCalendars(store, (account) => !accounts.includes(account));
}

/** A calendar that others have connected too only loses the connections of these accounts. */
function clearCalendars(store: SyncableStore, whose: (accountId: string) => boolean): void {
  store.transaction(() => {
    deleteAll(store, calendarDocsOf(store, whose));
    removeConnections(store, ({ accountId }) => whose(accountId));
  });
}

function calendarDocsOf(store: SyncableStore, whose: (accountId: string) => boolean): string[] {
  const isTheirs = (value: unknown) => isAccount(value) && whose(value);
  const all = sources(store);
  const theirs = all.filter((source) => ownersOf(source).every(isTheirs));
  const theirKeys = new Set(theirs.map(({ data }) => data.sourceKey));
  const knownKeys = new Set(all.map(({ data }) => data.sourceKey));
  const events = store.list({ type: CALENDAR_TYPE }).filter(({ data }) => {
    const key = textOf(data.sourceKey);
    return knownKeys.has(key) ? theirKeys.has(key) : isTheirs(data.accountId);
  });
  return [
    ...events.map(({ id }) => id),
    ...theirs.flatMap(({ id, data }) => [mirrorLeaseId(data.sourceKey), id]),
  ];
}

export function calendarDocsOfOtherAccounts(store: SyncableStore, accountId: string): string[] {
  if (!accountId || !hasOthers(store, [accountId])) return [];
  return calendarDocsOf(store, (account) => account !== accountId);
}

function hasOthers(store: SyncableStore, accounts: readonly string[]): boolean {
  const types = [CALENDAR_SOURCE_TYPE, CALENDAR_TYPE];
  return (
    store.hasDataOutside(types, "accountId", [...accounts]) ||
    sources(store)
      .flatMap(connectionsOf)
      .some(({ accountId }) => !accounts.includes(accountId))
  );
}

function sources(store: SyncableStore): SourceDocument[] {
  // Another member may have written anything into these documents.
  return store
    .list({ type: CALENDAR_SOURCE_TYPE })
    .filter(({ data }) => typeof data.sourceKey === "string") as SourceDocument[];
}

function deleteAll(store: SyncableStore, ids: readonly string[]): void {
  store.transaction(() => ids.forEach((id) => store.delete(id)));
}
