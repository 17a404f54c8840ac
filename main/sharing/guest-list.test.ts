/*
 * Checks whom a GuestList lets in, which keys it holds on to, and which shares of others count as
 * accepted. Its answers come from a record of notes with their times, where a later note overrules
 * its opposite, so the order of calls matters. Several tests give one record to more than one
 * list, or copy it and merge it back, to act as devices that have or haven't heard of each other's
 * changes. mergedSharing is tested on the same kind of record.
 */
import { expect, test } from "vitest";
import type { WorkspaceSharing } from "../../shared/workspaces.ts";
import { GuestList, mergedSharing } from "./guest-list.ts";
import type { SyncedWorkspace } from "./workspace-partitions.ts";

const BEN = "ben@home.example";

/**
 * The list writes into the very object that is passed as guests. Two lists made with the same
 * object therefore act as synced devices, and one made with a copy as a device that has fallen
 * behind.
 */
function guestList(
  guests: Record<string, number> = {},
  shared?: Partial<WorkspaceSharing>,
  ownKey?: string,
): GuestList {
  const get = () => ({ guests, shared }) as unknown as SyncedWorkspace;
  const noteGuest = (_: string, note: string, at: number) => void (guests[note] = at);
  return new GuestList({ get, noteGuest }, "default", ownKey);
}

const cases = [
  { name: "an invite that no device of the account sent lets nobody in", has: undefined },
  { name: "an invite lets its guest in", steps: ["first"], has: true },
  { name: "another one doesn't", steps: ["second"], has: undefined },
  { name: "it ends when they are taken out", steps: ["first", "out"], has: false },
  {
    name: "it counts again once they are invited anew",
    steps: ["first", "out", "second"],
    has: true,
  },
];

for (const { name, steps = [], has } of cases) {
  test(name, () => {
    const guests = guestList();
    for (const step of steps) {
      if (step === "out") guests.removed(BEN);
      else guests.invited(BEN, step);
    }
    // The question is about the first invite in each case. After first, out and second it counts
    // again, since the removal is compared with the newest invite to the address. The space and
    // the capitals don't matter because addresses are normalized.
    expect(guests.has({ id: "first", targetEmail: " Ben@Home.example" })).toBe(has);
  });
}

test("an address stands for one person until it is invited again, and nobody comes after months", () => {
  const notes: Record<string, number> = {};
  const guests = guestList(notes);
  const first = { id: "first", targetEmail: BEN };
  const madeUp = { id: "made-up", targetEmail: BEN };
  for (const { id } of [first, madeUp]) guests.invited(BEN, id);
  const makeOlder = (days: number) => {
    for (const note of Object.keys(notes)) notes[note]! -= days * 24 * 60 * 60_000;
  };
  // The owner was on holiday when it was accepted.
  makeOlder(30);
  expect(guests.has(first)).toBe(true);
  makeOlder(70);
  // 100 days have passed, more than the 90 that an invite lives, and no key is tied to the address
  // yet.
  expect(guests.has(first)).toBe(false);
  guests.invited(BEN, "first");
  guests.tieToKey(first, "aa");
  expect(() => guests.tieToKey(madeUp, "bb")).toThrow("another key for this person");
  makeOlder(100);
  // Again 100 days, but now a key that was noted after the invite keeps it valid.
  expect(guests.has(first)).toBe(true);
  guests.removed(BEN);
  guests.invited(BEN, "third");
  // The third invite was noted later than the key aa, so aa no longer binds the address and bb is
  // taken without an error, even with the first invite.
  guests.tieToKey(first, "bb");
});

test("only those who got the newest key are members, each with their own account", () => {
  const guests = guestList();
  const cleo = { account: "c", publicKey: new Uint8Array([1]), email: "cleo@home.example" };
  const ben = { account: "b", publicKey: new Uint8Array([2]), email: BEN };
  const exchanged = { ...ben, account: "c" };
  for (const member of [cleo, ben]) guests.letIn(member);
  guests.keepOnly([cleo]);
  expect([cleo, ben].map((one) => guests.isIn(one))).toEqual([true, false]);
  guests.letIn(ben);
  expect([ben, exchanged].map((one) => guests.isIn(one))).toEqual([true, false]);
  // The server says that both have one account.
  guests.letIn({ ...cleo, account: "b" });
  expect(guests.emailsOf(["b"])).toEqual([BEN, cleo.email]);
});

test("whoever was removed on another device since their invite stays out", () => {
  const ben = { account: "b", publicKey: new Uint8Array([2]), email: BEN };
  const notes: Record<string, number> = {};
  const guests = guestList(notes);
  guests.invited(BEN, "first");
  const behind = { ...notes };
  guests.letIn(ben);
  guests.removed(BEN);
  guests.keepOnly([]);
  guestList(behind).letIn(ben);
  Object.assign(notes, { ...behind, ...notes });
  // Being in takes a member entry that is later than its former entry, and no removal later than
  // the last invite to the address.
  expect(guests.isIn(ben)).toBe(false);
});

test("an invite that was taken back lets nobody in, although a clock that is ahead has sent it", () => {
  const first = { id: "first", targetEmail: BEN };
  const ahead: Record<string, number> = {};
  const notes: Record<string, number> = {};
  guestList(ahead).invited(BEN, first.id);
  // The other device knows the invite only from the folder.
  guestList(notes).noteOver(first);
  guestList(notes).removed(BEN);
  for (const note of Object.keys(ahead)) ahead[note]! += 60 * 60_000;
  // The spread of notes comes last, so the invite keeps its value 0, which is checked before any
  // times. By times alone, the invite, an hour ahead, would be later than the removal and count.
  expect(guestList({ ...ahead, ...notes }).has(first)).toBe(false);
});

test("the first key that a device has noted for an owner counts, wherever it stands in the list", () => {
  const notes = { "owner first bb": 1, "owner first aa": 2, "owner first cc": 3 };
  const guests = guestList(notes, { inviteId: "first" });
  // The times decide: bb has 1, before aa with 2 and cc with 3, so the new answer dd is passed
  // over.
  expect(guests.firstOwnerKey(new Uint8Array([0xdd]))).toEqual(new Uint8Array([0xbb]));
});

test("no key is used whose maker hadn't heard that somebody was removed or uninvited", () => {
  const notes: Record<string, number> = {};
  const shared = { role: "owner", status: "active", epoch: 1 } as const;
  const guests = guestList(notes, shared);
  const key = new Uint8Array([1]);
  guests.invited(BEN, "first");
  guests.letIn({ account: "b", publicKey: new Uint8Array([2]), email: BEN });
  guests.noteKey(3, key);
  expect(guests.leastEpoch()).toBe(1);
  const behind = { ...notes };
  guests.removed(BEN);
  // The key of epoch 3 was noted before this removal, so it is outdated, and 3 + 1 is the least.
  expect(guests.leastEpoch()).toBe(4);
  guests.noteKey(4, key);
  guests.invited(BEN, "second");
  expect(guests.leastEpoch()).toBe(4);
  guestList(behind, shared).noteKey(20, key);
  Object.assign(notes, { ...behind, ...notes });
  // Key 20 comes from the list that knew of no removal, so it is outdated too, and 20 + 1 is the
  // least.
  expect(guests.leastEpoch()).toBe(21);
  guests.noteKey(21, key);
  guests.removed("cleo@home.example", "folder");
  // Being removed from a single folder doesn't count against the keys of the workspace.
  expect(guests.leastEpoch()).toBe(21);
  guests.removed("cleo@home.example");
  expect(guests.leastEpoch()).toBe(22);
});

test("what one device has made private stays so, whatever another one notes that hasn't heard of it", () => {
  const notes: Record<string, number> = {};
  const guests = guestList(notes);
  const place = { owner: "ann", workspace: "home", status: "active" } as const;
  const owned = { ...place, role: "owner", epoch: 9 } as const;
  const joined = { ...place, role: "member", inviteId: "first" } as const;
  const merged = (shared: WorkspaceSharing) => mergedSharing({ id: "home", guests: notes, shared });
  expect([owned, joined].map(merged)).toEqual([owned, joined]);
  guests.beginLog("shared");
  const again = { ...owned, workspace: "home_1" };
  // Logs count up from 0, with odd numbers for shared ones and even numbers for private ones. The
  // name therefore ends in _1 here, in _2 once private and in _3 when shared again.
  expect(merged(owned)).toEqual(again);
  // Two devices can do this at the same time, and go on in the same log.
  const elsewhere = { ...notes };
  for (const one of [notes, elsewhere]) guestList(one).beginLog("private");
  Object.assign(notes, elsewhere);
  guests.noteLeft("first");
  const over = { ...owned, workspace: "home_2", status: "unshared" };
  // Both owned and again still say active, but log 2 is even, so they come out as unshared. The
  // joined workspace gives undefined because its invite is noted as left.
  expect([owned, again, joined].map(merged)).toEqual([over, over, undefined]);
  guests.beginLog("shared");
  expect(merged(again)).toEqual({ ...owned, workspace: "home_3" });
});

test("no key counts but those of the present sharing that were noted", () => {
  const guests = guestList();
  const [first, second, other] = [1, 2, 3].map((byte) => new Uint8Array([byte])) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  const ownKeysAmong = (...keys: [number, Uint8Array][]) => [
    ...guests.ownKeysAmong(new Map(keys)).keys(),
  ];
  guests.noteKey(1, first);
  guests.noteKey(2, second);
  expect(guests.lastEpoch()).toBe(2);
  expect(ownKeysAmong([1, first], [2, second], [3, other])).toEqual([1, 2]);
  expect(ownKeysAmong([1, second], [2, other])).toEqual([]);
  guests.removeEverybody();
  // The note of removeEverybody gets a later time than all notes before it, so the keys of the
  // earlier sharing drop out.
  expect(ownKeysAmong([1, first], [2, second])).toEqual([]);
});

test("whoever names somebody else's share in an invite doesn't become its sender", () => {
  const guests = guestList();
  for (const sender of ["ada@home.example", "cleo@home.example"]) guests.accepted("c", sender);
  guests.accepted("d", "ada@home.example");
  expect(guests.senderOf("d")).toBe("ada@home.example");
  // For c, senderOf joins both addresses that have named the share, so it can't pass for the
  // sender of d.
  expect(guests.senderOf("c")).not.toBe(guests.senderOf("d"));
});

test("a share that its owner has ended begins again only once it is accepted anew", () => {
  const guests = guestList();
  guests.accepted("c");
  guests.noteEnd("c");
  expect(guests.hasEnded("c")).toBe(false);
  guests.firstCollectionKey("c", "first");
  guests.noteEnd("c");
  expect(guests.hasEnded("c")).toBe(true);
  // Owner keys are noted under the time of the acceptance. A new acceptance gets a later time,
  // under which no ended key is noted.
  guests.accepted("c");
  expect(guests.hasEnded("c")).toBe(false);
});

test("with another key of the account, what others share has to be accepted anew", () => {
  const notes: Record<string, number> = {};
  const [earlier, now] = ["aa", "bb"].map((key) => guestList(notes, undefined, key));
  earlier!.accepted("c", null, "first");
  expect(earlier!.wasAcceptedUnderThisKey("c")).toBe(true);
  // The note of the acceptance ends with the key aa, so it doesn't count for the list that has bb.
  expect(now!.wasAcceptedUnderThisKey("c")).toBe(false);
  now!.accepted("c", null, "second");
  expect(now!.wasAcceptedUnderThisKey("c")).toBe(true);
  now!.declined("second");
  expect(now!.wasAcceptedUnderThisKey("c")).toBe(false);
});

test("an invite that was declined doesn't count, also where it was accepted before", () => {
  const notes: Record<string, number> = {};
  const guests = guestList(notes);
  guests.accepted("c", null, "first");
  // This comes from a device that hadn't heard of it.
  notes["declined first"] = Date.now() + 1;
  expect(guests.hasAccepted("c")).toBe(false);
  // Accepting the same invite anew gets a later time than its refusal, even if that one is
  // slightly ahead of the clock.
  guests.accepted("c", null, "first");
  expect(guests.hasAccepted("c")).toBe(true);
  // Somebody who has a share doesn't lose it with a second invite.
  guests.accepted("c", null, "second");
  guests.declined("second");
  expect(guests.hasAccepted("c")).toBe(true);
});

test("an invite that names a share that is already here doesn't exchange its owner's key", () => {
  const guests = guestList();
  guests.accepted("c", "cleo@home.example");
  guests.firstCollectionKey("c", "aa");
  guests.accepted("c", "ada@home.example");
  expect(guests.firstCollectionKey("c", "bb")).toBe("aa");
  guests.noteEnd("c");
  expect(guests.hasEnded("c")).toBe(true);
  // This returns without noting anything: c has ended, and its first invite came from another
  // address.
  guests.accepted("c", "ada@home.example");
  expect(guests.firstCollectionKey("c", "bb")).toBe("aa");
});
