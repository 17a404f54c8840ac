import { expect, test } from "vitest";
import { GuestList } from "./guest-list.ts";
import type { SyncedWorkspace } from "./workspace-partitions.ts";

const BEN = "ben@home.example";

function guestList(): GuestList {
  const guests: Record<string, number> = {};
  const get = () => ({ guests }) as unknown as SyncedWorkspace;
  return new GuestList({ get, noteGuest: (_, note, at) => void (guests[note] = at) }, "default");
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
    expect(guests.has({ id: "first", targetEmail: " Ben@Home.example" })).toBe(has);
  });
}

test("only those who got the newest key are members, each with their own account", () => {
  const guests = guestList();
  const cleo = { account: "c", publicKey: new Uint8Array([1]), email: "cleo@home.example" };
  const ben = { account: "b", publicKey: new Uint8Array([2]), email: BEN };
  const exchanged = { ...ben, account: "c" };
  for (const member of [cleo, ben]) guests.letIn(member);
  guests.onlyIn([cleo]);
  expect([cleo, ben].map((one) => guests.isIn(one))).toEqual([true, false]);
  guests.letIn(ben);
  expect([ben, exchanged].map((one) => guests.isIn(one))).toEqual([true, false]);
  expect(guests.emailOf("b")).toBe(BEN);
});

test("a share that its owner has ended begins again only once it is accepted anew", () => {
  const guests = guestList();
  guests.accepted("c");
  guests.noteEnd("c");
  expect(guests.hasEnded("c")).toBe(false);
  guests.firstCollectionKey("c", "first");
  guests.noteEnd("c");
  expect(guests.hasEnded("c")).toBe(true);
  guests.accepted("c");
  expect(guests.hasEnded("c")).toBe(false);
});
