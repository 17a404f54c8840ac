// Which calendar accounts are connected, told to all devices by a document for each. It names
// every connection that brings the events, so that they go with the last of these, and no
// earlier. The document itself stays: whoever left without hearing of the others learns from it
// that nobody is connected any more, whichever way the news come together. In a shared workspace
// every member sees them all.

import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { CALENDAR_TYPE } from "../../shared/events.ts";
import { primaryOf, stableDocId, type ConnectedHere } from "./mirror-ids.ts";
import { mirrorLeaseId, releaseMirrorLease } from "./mirror-lease.ts";

export const CALENDAR_SOURCE_TYPE = "calendar-source";

export type CalendarSourceData = {
  sourceKey: string;
  provider: "google" | "apple" | "other";
  label: string;
  serverId: string;
  /** Who announced it; empty when announced while signed out, which claims nothing. */
  accountId: string;
  /** Some connection has ended. */
  hasLeft?: true;
  /**
   * A connection of an installation, and the account and device that this is at present. Each
   * has a field of its own: two that come or go at the same time change nothing for each other.
   */
  [connection: `on:${string}`]: string;
};

/** A connection to it on this device. */
export interface ConnectionHere extends ConnectedHere {
  serverId: string;
  /** Empty while signed out; another one after each sign-in. */
  deviceId: string;
}

export interface AnnouncedSource extends ConnectionHere {
  sourceKey: string;
  calendars: readonly RemoteCalendar[];
}

type SourceDocument = Document & { data: CalendarSourceData };

/** The connection may have another name on each device: only the source's keeper corrects it. */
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

/** As its users know it. */
export function calendarSourceLabel(store: SyncableStore, sourceKey: unknown): string | undefined {
  return typeof sourceKey === "string" ? store.get(sourceId(sourceKey))?.title : undefined;
}

// ---- Its connections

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

/** The other devices of this account that have something connected. */
export function connectedDevices(store: SyncableStore, here: ConnectedHere): string[] {
  return sources(store)
    .flatMap(connectionsOf)
    .filter((other) => other.accountId === here.accountId && other.installId !== here.installId)
    .map(({ deviceId }) => deviceId);
}

/** Nobody is connected any more. */
export function hasEnded(source: Document): boolean {
  return source.data.hasLeft === true && connectionsOf(source).length === 0;
}

/** A connection of this device has ended. Whatever nobody else is connected to goes. */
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
    // Copies from before there were source keys.
    const loose = store
      .list({ type: CALENDAR_TYPE })
      .filter(({ data }) => data.serverId === serverId && !sourceKeyOf(data));
    deleteAll(
      store,
      loose.map(({ id }) => id),
    );
  });
}

/** A device that is gone from its account never disconnects anything. */
export function leaveWithDevices(store: SyncableStore, gone: ReadonlySet<string>): void {
  store.transaction(() => {
    for (const source of sources(store)) {
      const connections = connectionsOf(source);
      const kept = connections.filter(({ deviceId }) => !gone.has(deviceId));
      if (kept.length < connections.length) keepConnections(store, source, kept);
    }
  });
}

/**
 * A connection can also end unasked: with the files of its workspace, or by a sign-in to another
 * calendar account. Its events would stay as they were, and look current.
 */
export function leaveLostConnections(
  store: SyncableStore,
  { installId, accountId }: ConnectedHere,
  leadsTo: (serverId: string, sourceKey: string) => boolean,
): void {
  const prefix = fieldOf({ installId, serverId: "" });
  for (const source of sources(store)) {
    const isLost = (connection: Connection) =>
      connection.installId === installId &&
      connection.accountId === accountId &&
      !leadsTo(connection.field.slice(prefix.length), source.data.sourceKey);
    const connections = connectionsOf(source);
    if (!connections.some(isLost)) continue;
    const kept = connections.filter((connection) => !isLost(connection));
    store.transaction(() => keepConnections(store, source, kept));
  }
}

function keepConnections(store: SyncableStore, source: SourceDocument, kept: Connection[]): void {
  const { id, data } = source;
  const isKept = (field: string) =>
    !field.startsWith("on:") || kept.some((other) => other.field === field);
  const rest = Object.fromEntries(Object.entries(data).filter(([field]) => isKept(field)));
  const isClaimed = kept.some(({ accountId }) => accountId === data.accountId);
  const claim = kept[0] && !isClaimed && { accountId: kept[0].accountId };
  // Whoever is connected after all hears of the source last, and brings the events back.
  if (kept.length === 0) deleteAll(store, copiesFrom(store, [data.sourceKey]));
  store.update(id, { data: { ...rest, hasLeft: true, ...claim } });
}

/** What the last to leave did not know of, or what nobody has taken for the last. */
export function clearEndedSources(store: SyncableStore): void {
  const ended = sources(store).filter(hasEnded);
  if (ended.length === 0) return;
  deleteAll(
    store,
    copiesFrom(
      store,
      ended.map(({ data }) => data.sourceKey),
    ),
  );
}

/** The ids of their events and leases. */
function copiesFrom(store: SyncableStore, sourceKeys: readonly string[]): string[] {
  const events = store
    .list({ type: CALENDAR_TYPE })
    .filter(({ data }) => sourceKeys.includes(sourceKeyOf(data)));
  return [...events.map(({ id }) => id), ...sourceKeys.map(mirrorLeaseId)];
}

/** What this account has connected on another device and not here. */
export function unconnectedCalendarSources(
  store: SyncableStore,
  connectedServerIds: readonly string[],
  { accountId, installId }: ConnectedHere,
): CalendarSourceData[] {
  if (!accountId) return [];
  const all = sources(store).filter((source) => !hasEnded(source));
  // One that has just been added has not announced its calendar yet.
  const isSilent = (serverId: string) =>
    connectedServerIds.includes(serverId) &&
    !all.some(({ data }) => Object.hasOwn(data, fieldOf({ installId, serverId })));
  return all
    .filter((source) => {
      const connections = connectionsOf(source);
      const accounts = connections.length
        ? connections.map((each) => each.accountId)
        : [source.data.accountId];
      return (
        accounts.includes(accountId) &&
        !connections.some((each) => each.installId === installId) &&
        !isSilent(source.data.serverId)
      );
    })
    .map(({ data }) => data);
}

// ---- By account

export function clearCalendarsOfAccounts(store: SyncableStore, accounts: readonly string[]): void {
  clearCalendars(store, (account) => accounts.includes(account));
}

/** Deletes the calendars of everybody but these accounts. */
export function clearCalendarsOutside(store: SyncableStore, accounts: readonly string[]): void {
  if (hasOthers(store, accounts)) clearCalendars(store, (account) => !accounts.includes(account));
}

/** What these accounts alone have connected goes, the rest is no longer theirs. */
function clearCalendars(store: SyncableStore, whose: (accountId: string) => boolean): void {
  store.transaction(() => {
    deleteAll(store, calendarDocsOf(store, whose));
    for (const source of sources(store)) {
      const connections = connectionsOf(source);
      const kept = connections.filter(({ accountId }) => !whose(accountId));
      if (kept.length < connections.length) keepConnections(store, source, kept);
    }
  });
}

/** The ids of the calendar documents that belong to these accounts alone. */
function calendarDocsOf(store: SyncableStore, whose: (accountId: string) => boolean): string[] {
  const isTheirs = (value: unknown) => isAccount(value) && whose(value);
  const ownersOf = (source: SourceDocument) => {
    const accounts = connectionsOf(source).map(({ accountId }) => accountId);
    return accounts.length ? accounts : [source.data.accountId];
  };
  const all = sources(store);
  const theirs = all.filter((source) => ownersOf(source).every(isTheirs));
  const theirKeys = new Set(theirs.map(({ data }) => data.sourceKey));
  const knownKeys = new Set(all.map(({ data }) => data.sourceKey));
  const events = store.list({ type: CALENDAR_TYPE }).filter(({ data }) => {
    const key = sourceKeyOf(data);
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
  // Another member may have written anything.
  return store
    .list({ type: CALENDAR_SOURCE_TYPE })
    .filter(({ data }) => typeof data.sourceKey === "string") as SourceDocument[];
}

/** Empty for a copy from before there were source keys. */
function sourceKeyOf(data: Document["data"]): string {
  return typeof data.sourceKey === "string" ? data.sourceKey : "";
}

function deleteAll(store: SyncableStore, ids: readonly string[]): void {
  store.transaction(() => ids.forEach((id) => store.delete(id)));
}
