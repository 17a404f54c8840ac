/*
 * Checks how calendars from several devices and accounts are mirrored as documents in one shared
 * store. A source key says which calendar a listing belongs to; events are written, replaced and
 * pruned under that key, so devices that derive the same key work on the same documents. A lease
 * decides which device may remove vanished events. The later tests publish sources, mirror events
 * into them, then let devices or accounts leave and look at which events remain.
 */
import { beforeEach, expect, test } from "vitest";
import type { McpServerConfig } from "../../shared/connections.ts";
import { DocumentStore } from "../documents/document-store.ts";
import {
  calendarDocsOfOtherAccounts,
  clearCalendarsOfAccounts,
  clearCalendarsOutside,
  leaveCalendarSources,
  leaveWithDevices,
  publishCalendarSource,
  type ConnectionHere,
  unconnectedCalendarSources,
} from "./calendar-sources.ts";
import { mirrorCalendarEvents, type NormalizedEvent } from "./mirror-documents.ts";
import { stableDocId } from "../lib/stable-ids.ts";
import { calendarSourceKey } from "./mirror-ids.ts";
import { acquireMirrorLease, releaseMirrorLease } from "./mirror-lease.ts";

const MINUTE = 60_000;
let store: DocumentStore;
// Several tests count the events of the whole store, so leftovers from an earlier test would break
// them.
beforeEach(() => {
  store = new DocumentStore(":memory:");
});

/**
 * Two accounts get different source keys, "cal:ann@x" and "cal:ben@x", but the same server id.
 * Tests that use both thus show whether the code tells calendars apart by key and not by
 * connection.
 */
const source = (accountId = "ann", serverId = "google-calendar") => ({
  serverId,
  sourceKey: `cal:${accountId}@x`,
  accountId,
});
/**
 * The id doubles as the title, so that a list of titles shows which events are left. `more` comes
 * last and can replace either. The start has an offset, which makes the conversion to UTC visible.
 */
const event = (id: string, more: Partial<NormalizedEvent> = {}): NormalizedEvent => ({
  id,
  title: id,
  start: "2026-03-02T10:00:00+01:00",
  ...more,
});
const mirrored = () => store.list({ type: "calendar-event" });

test("every device gives a calendar and its events the same ids", () => {
  // The literal pins how ids are derived. If the derivation changed, a calendar that is already
  // stored would get a second id.
  expect(stableDocId("calendar-source", "server:apple-calendar")).toBe(
    "ac95f49d-b759-8aee-abbf-839dd8d287a6",
  );
  // The primary calendar comes second and has capitals in its id: the key must come from it, in
  // lower case, and not from the first entry.
  const calendars = [
    { id: "a", name: "" },
    { id: "Ann@X", name: "", primary: true },
  ];
  expect(calendarSourceKey(calendars, server("https://a.example/mcp"), on("ann"))).toBe(
    "cal:ann@x",
  );
});

const program: McpServerConfig = {
  id: "club",
  label: "Club",
  transport: { type: "stdio", command: "club" },
};
const server = (url: string, auth: "none" | "oauth" = "none"): McpServerConfig => ({
  ...program,
  transport: { type: "http", url },
  auth: { kind: auth },
});
const on = (accountId: string, installId = "laptop") => ({ accountId, installId });

/**
 * The flags in isOne follow the order of `others` below: first the same account on another
 * computer, then another account. Each says whether that place gets the same key as Ann's laptop.
 */
const places = [
  { name: "a program is another one on each computer", config: program, isOne: [false, false] },
  { name: "so is a server on it", config: server("http://localhost:8/mcp"), isOne: [false, false] },
  {
    name: "an open one on the net is one",
    config: server("https://a.example/"),
    isOne: [true, true],
  },
  {
    name: "where one signs in, it is each person's",
    config: server("https://a.example/", "oauth"),
    isOne: [true, false],
  },
];
for (const { name, config, isOne } of places) {
  test(`of servers whose calendars say nothing of themselves, ${name}`, () => {
    // A calendar called just "primary" would look the same for everybody, so the key has to come
    // from the connection and the place.
    const key = (here: ReturnType<typeof on>) =>
      calendarSourceKey([{ id: "primary", name: "" }], config, here);
    const others = [on("ann", "desk"), on("ben", "phone")];
    expect(others.map((other) => key(other) === key(on("ann")))).toEqual(isOne);
    expect(key(on("ann"))).not.toContain("example");
  });
}

test("a listing becomes documents, and the same listing again changes nothing", () => {
  // Both entries have the id "a". They end up as one document, and the later entry wins.
  const listing = [event("a", { end: "2026-03-03", location: "" }), event("a", { title: "Later" })];
  expect(mirrorCalendarEvents(store, source(), listing)).toMatchObject({ written: 1 });
  // An empty listing removes nothing here, because pruning stays within its own source key and
  // Ben's has no events.
  expect(mirrorCalendarEvents(store, source("ben"), [])).toMatchObject({ removed: 0 });
  expect(mirrorCalendarEvents(store, source(), listing)).toEqual({
    upserted: 1,
    written: 0,
    removed: 0,
    adopted: 0,
  });
  const [copy] = mirrored();
  expect(copy).toMatchObject({
    title: "Later",
    data: { uid: "a", start: "2026-03-02T09:00:00.000Z", accountId: "ann" },
  });
  // Another member's device writes the same document, only with its own account id.
  const byBen = { ...source(), accountId: "ben" };
  // If the account id counted as a change, the devices of two members would keep rewriting the
  // same document in turn.
  expect(mirrorCalendarEvents(store, byBen, listing).written).toBe(0);
});

test("what the user acknowledged stays so, also when an older copy is replaced", () => {
  // This copy has no source key; it can be recognised only by its uid and server id.
  const old = { uid: "a", serverId: "google-calendar", start: "2026-01-01", confirmed: true };
  store.create({ type: "calendar-event", title: "a", data: old });
  expect(mirrorCalendarEvents(store, source(), [event("a")])).toMatchObject({ adopted: 1 });
  mirrorCalendarEvents(store, source(), [event("a", { start: "2026-04-01" })]);
  expect(mirrored()).toMatchObject([{ data: { start: "2026-04-01", confirmed: true } }]);
});

test("one device removes vanished events, until its lease has run out", () => {
  const lease = (deviceId: string, minute: number) =>
    acquireMirrorLease(store, { sourceKey: "k", deviceId, now: minute * MINUTE });
  const expires = () => store.list({ type: "mirror-lease" })[0]?.data.expiresAt;
  // Without a device id the lease is granted but not stored, so it can't hold up another device.
  expect(lease("", 0)).toBe(true);
  expect(expires()).toBeUndefined();

  expect(lease("one", 0)).toBe(true);
  expect(lease("two", 14)).toBe(false);
  // A lease lasts 15 minutes. Renewing at minute 7, with 8 left, succeeds but leaves the end at
  // 15; at minute 8, with 7 left, it moves to 23. Frequent renewals thus don't each write to the
  // store.
  expect(lease("one", 7)).toBe(true);
  expect(expires()).toBe(new Date(15 * MINUTE).toISOString());
  expect(lease("one", 8)).toBe(true);
  expect(expires()).toBe(new Date(23 * MINUTE).toISOString());
  expect(lease("two", 24)).toBe(true);
  // Device two took over after minute 23, so a late release by the former holder must not end its
  // lease.
  releaseMirrorLease(store, "k", "one");
  expect(expires()).toBeDefined();
  releaseMirrorLease(store, "k", "two");
  expect(expires()).toBeUndefined();

  mirrorCalendarEvents(store, source(), [event("a"), event("b")]);
  // Without pruning, the missing "b" stays; the same listing with pruning, which is the default,
  // removes it.
  mirrorCalendarEvents(store, source(), [event("a")], { prune: false });
  expect(mirrored()).toHaveLength(2);
  expect(mirrorCalendarEvents(store, source(), [event("a")])).toMatchObject({ removed: 1 });
});

/** Ann and Ben share a workspace; each connected a calendar under the same connection id. */
function twoMembers() {
  for (const account of ["ann", "ben"]) {
    const { serverId, sourceKey } = source(account);
    const calendars = [{ id: `${account}@x`, name: `${account}'s` }];
    publishCalendarSource(store, {
      serverId,
      sourceKey,
      calendars,
      accountId: account,
      deviceId: `${account}s`,
      installId: `${account}s`,
    });
    mirrorCalendarEvents(store, source(account), [event(`${account} 1`), event(`${account} 2`)]);
  }
  const titles = () => mirrored().map(({ title }) => title);
  // Returns a function, so that each call reads the store anew. Sorting keeps the tests
  // independent of the store's order.
  return () => titles().sort();
}

test("a member who removes a connection takes along only the events that came from it", () => {
  const titles = twoMembers();
  const anns = { accountId: "ann", deviceId: "anns", installId: "anns" };
  leaveCalendarSources(store, { serverId: "google-calendar", ...anns });
  expect(titles()).toEqual(["ben 1", "ben 2"]);

  // Ben's account on a computer other than the one that published. His calendar is reported there
  // until the connection id is among the connected ones, and never for an empty account id.
  const bens = { accountId: "ben", installId: "bens desk" };
  expect(unconnectedCalendarSources(store, [], bens)).toMatchObject([
    { label: "ben's", provider: "google", serverId: "google-calendar" },
  ]);
  expect(unconnectedCalendarSources(store, ["google-calendar"], bens)).toEqual([]);
  expect(unconnectedCalendarSources(store, [], { ...bens, accountId: "" })).toEqual([]);
});

test("one calendar stays until the last device that is connected to it lets go", () => {
  const devices = [
    { accountId: "ann", deviceId: "laptop" },
    { accountId: "ann", deviceId: "desk" },
    { accountId: "ann", deviceId: "lost" },
    { accountId: "ben", deviceId: "bens" },
  ].map((device) => ({
    ...device,
    installId: `${device.deviceId}'s`,
    serverId: "google-calendar",
  }));
  // Only the key is taken from here: all four devices share "cal:family@x", so their dinners are
  // one document.
  const { sourceKey } = source("family");
  for (const device of devices) {
    publishCalendarSource(store, { ...device, sourceKey, calendars: [] });
    mirrorCalendarEvents(store, { ...device, sourceKey }, [event("Dinner")]);
  }
  const [laptop, desk] = devices as [ConnectionHere, ConnectionHere];
  // The holders shrink step by step: desk, lost and Ben's device remain, then desk and lost, then
  // lost alone. The event goes with the last one.
  leaveCalendarSources(store, laptop);
  expect(mirrored()).toHaveLength(1);
  clearCalendarsOfAccounts(store, ["ben"]);
  expect(mirrored()).toHaveLength(1);
  leaveCalendarSources(store, desk);
  expect(mirrored()).toHaveLength(1);
  leaveWithDevices(store, new Set(["lost"]));
  expect(mirrored()).toEqual([]);
  expect(unconnectedCalendarSources(store, [], desk)).toEqual([]);
});

test("calendars leave a workspace with their account", () => {
  const titles = twoMembers();
  // Ben has just two events, so the count covers more than calendar events.
  expect(calendarDocsOfOtherAccounts(store, "ann")).toHaveLength(4);
  clearCalendarsOutside(store, ["ann", "ben"]);
  expect(titles()).toHaveLength(4);
  clearCalendarsOutside(store, ["ann"]);
  expect(titles()).toEqual(["ann 1", "ann 2"]);
  expect(calendarDocsOfOtherAccounts(store, "ann")).toEqual([]);
});
