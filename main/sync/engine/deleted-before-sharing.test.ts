// A workspace is shared after something in it was deleted. Members may bring a document with the
// same id: from a copy that they have kept, or the next to-do of a series. They must not get what
// was deleted, and everybody has to come to the same document.
//
//   SEEDS=1+500 npx vitest run main/sync/engine/deleted-before-sharing.test.ts

import * as Automerge from "@automerge/automerge";
import { expect, test } from "vitest";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { goOnIn, LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";
import { fromBase64 } from "../../crypto/encodings.ts";
import { changesOf } from "../merging/crdt-document.ts";

/** Stands in all that is private. */
const SECRET = "密";

/** The owner's computers, and a member who keeps a copy when the first sharing ends. */
async function household() {
  // Each stage gets its own log: 0 and 2 are private, 1 is the first sharing, 3 the second, and 4
  // belongs to the kept copy alone.
  const logs = Array.from({ length: 5 }, () => new LogServer());
  const open = (device: TestDevice, log: number, shared?: { owner?: string }) => {
    goOnIn(device, logs[log]!, `default_${log}`, shared);
  };
  const own = ["a", "b", "c"].map((name) => new TestDevice(name, logs[0]!));
  // The two get keys filled with 2 and 3, so neither can open what is sealed with the other's key.
  const [kept, joined] = ["kept", "joined"].map(
    (name, at) => new TestDevice(name, logs[0]!, { vaultKey: new Uint8Array(32).fill(at + 2) }),
  ) as [TestDevice, TestDevice];
  for (const device of own) open(device, 0);
  for (const id of ["plan", "list"])
    own[0]!.store.create({ id, type: "note", title: id, body: `${id}\n` });
  await sync(...own);
  for (const device of own) open(device, 1, {});
  open(kept, 1, { owner: "owner" });
  await sync(...own, kept);
  // The owner's computers and the kept copy part here. What is written from now on in log 2
  // doesn't reach `kept`, whose edits stay in log 4.
  for (const device of own) open(device, 2);
  open(kept, 4);
  /** The member has been invited again, and brings what is in their copy. */
  const bring = async () => {
    const { sharing: _, docs, ...copy } = kept.engine!.snapshotPayload("member");
    // What the member has deleted in their own copy is left out, so only documents that they still
    // have are brought.
    const living = docs.filter(({ docId }) => kept.store.get(docId));
    joined.engine!.requestReemit(0);
    const options = { isFromThisPartition: false };
    await joined.engine!.applySnapshotPayload({ ...copy, docs: living }, options);
    joined.engine!.requestReemit(joined.engine!.status().changeCursor);
  };
  return {
    ...{ logs, own, kept, joined, bring },
    // Only `joined` names an owner. The others pass an empty object, which still differs from the
    // private logs, where nothing is passed.
    share: (device: TestDevice) => open(device, 3, device === joined ? { owner: "owner" } : {}),
  };
}

/**
 * With a and b the order is a, b, a, b, a, b. In the first round a syncs before b has sent
 * anything, and the later rounds carry answers back.
 */
async function sync(...devices: TestDevice[]): Promise<void> {
  for (const device of [...devices, ...devices, ...devices]) await device.engine!.syncNow();
}

/** All that a device could find out, also of what is deleted. */
function knownTo({ engine }: TestDevice, docId: string): string {
  const { docs } = engine!.snapshotPayload("account");
  // `flatMap` doesn't flatten a `Uint8Array`, so the state stays whole, and the empty list drops
  // other documents.
  const states = docs.flatMap((doc) => (doc.docId === docId ? fromBase64(doc.state) : []));
  const changes = states.flatMap((state) => changesOf(state));
  // Decoded operations include text that was deleted later, which the body no longer shows. As the
  // secret is a single character, it can't be split between two operations.
  return JSON.stringify(changes.map((change) => Automerge.decodeChange(change).ops));
}

const bodiesOf = ({ store }: TestDevice) =>
  Object.fromEntries(store.list().map(({ id, body }) => [id, body]));

test.each([
  { name: "a note comes back as the member has it", body: "plan\ntent\n" },
  { name: "a note in which they have written nothing stays deleted", body: undefined },
])("from a kept copy, $name", async ({ body }) => {
  const { own, kept, joined, bring, share } = await household();
  // The first sharing is over, so the secret gets into the owner's history but not into the kept
  // copy.
  own[0]!.store.update("plan", { body: `plan\n${SECRET}\n` });
  await sync(...own);
  own[0]!.store.delete("plan");
  await sync(...own);
  // Without a body the kept copy still has the note and brings it unchanged. That alone must not
  // revive it.
  if (body) kept.store.update("plan", { body });
  for (const device of [...own, joined]) share(device);
  await sync(...own, joined);
  await bring();
  await sync(joined, ...own);
  expect(knownTo(joined, "plan")).not.toContain(SECRET);
  for (const device of [...own, joined]) expect(bodiesOf(device).plan).toBe(body);
});

test("a backup from before brings back nothing for the members", async () => {
  const { own, joined, share } = await household();
  own[0]!.store.update("plan", { body: SECRET });
  await sync(...own);
  // Taken before the deletion, so the backup itself contains the secret.
  const backup = own[0]!.engine!.snapshotPayload("owner");
  own[0]!.store.delete("plan");
  await sync(...own);
  const added = new TestDevice("added", new LogServer());
  for (const device of [...own, joined, added]) share(device);
  await sync(...own, joined);
  // The first device has synced the deletion. The second hasn't synced in this test before it gets
  // the backup.
  for (const device of [own[1]!, added]) {
    device.engine!.requestReemit(0);
    // A clone for each device, so that the second starts from the same backup whatever happens to
    // the first one's.
    await device.engine!.applySnapshotPayload(structuredClone(backup));
    await sync(device, ...own, joined);
    expect(knownTo(joined, "plan")).not.toContain(SECRET);
    expect(bodiesOf(device)).toEqual({ list: "list\n" });
  }
});

test("the next to-do of a series is the member's if the owner had deleted theirs", async () => {
  const { own, joined, share } = await household();
  const next = { id: "water:2024-01-02", type: "todo", title: "Water" };
  own[0]!.store.create({ ...next, body: SECRET });
  await sync(...own);
  own[0]!.store.delete(next.id);
  await sync(...own);
  for (const device of [...own, joined]) share(device);
  await sync(...own, joined);
  joined.store.create(next);
  await sync(joined, ...own);
  expect(knownTo(joined, next.id)).not.toContain(SECRET);
  // An empty body rather than undefined: the to-do must exist everywhere, but with nothing of the
  // owner's text.
  for (const device of [...own, joined]) expect(bodiesOf(device)[next.id]).toBe("");
});

/**
 * A first seed and a count: "1+12" runs the seeds 1 to 12, and "40+1" repeats only life 40.
 */
const [first, count] = (process.env.SEEDS ?? "1+12").split("+").map(Number) as [number, number];
for (let seed = first; seed < first + count; seed++) {
  test(`whatever comes first, all write in the same documents, life ${seed}`, () => live(seed));
}

async function live(seed: number): Promise<void> {
  const random = randomFrom(seed);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const { logs, own, kept, joined, bring, share } = await household();
  logs[3]!.pageSize = pick([1, 2, 5, 500]);
  // Counts across all devices, so no two edits add the same word.
  let words = 0;
  const ids = ["plan", "list", "next"];
  const edit = ({ store }: TestDevice, mark: string) => {
    const id = pick(ids);
    const document = store.get(id);
    const word = `${mark}${++words}\n`;
    // A deleted id can be created again here, so a document may have several lives under one id.
    if (!document) store.create({ id, type: "note", title: id, body: pick(["", word]) });
    else if (random() < 0.5) store.delete(id);
    else store.update(id, { body: document.body + word });
  };
  for (let step = 0; step < 8; step++) {
    edit(pick(own), SECRET);
    if (random() < 0.5) await pick(own).engine!.syncNow();
    if (random() < 0.4) edit(kept, "kept");
  }
  // Only when all of the owner's computers have synced is a deletion known to each of them.
  // Otherwise `deleted` stays empty and nothing is demanded of the secret at the end.
  const isHeard = random() < 0.6;
  if (isHeard) await sync(...own);
  const deleted = isHeard ? ids.filter((id) => !own[0]!.store.get(id)) : [];

  share(own[0]!);
  const all = [...own, joined];
  const late = all.slice(1);
  const sharing = [own[0]!];
  while (late.length > 0) {
    // Each pass syncs with a chance of 0.6, edits with 0.4 × 0.3 = 0.12, and otherwise, with 0.28,
    // lets one more device in.
    if (random() < 0.6) await pick(sharing).engine!.syncNow();
    else if (random() < 0.3) edit(pick(sharing), "shared");
    else {
      // `splice` takes the device out of `late`, so each is shared once and the loop comes to an
      // end.
      const [device] = late.splice(Math.floor(random() * late.length), 1) as [TestDevice];
      share(device);
      sharing.push(device);
      if (device === joined) await bring();
    }
  }
  // Every device writes in turn, because equal bodies alone don't show that later edits still go
  // into the same document.
  for (const writer of all) {
    await sync(...all);
    for (const { id, body } of writer.store.list())
      writer.store.update(id, { body: `${body}${writer.name} was here\n` });
    await sync(...all);
    for (const device of all) expect(bodiesOf(device)).toEqual(bodiesOf(writer));
    // Equality would also hold if all had lost the line, so its presence is checked separately.
    for (const body of Object.values(bodiesOf(writer)))
      expect(body).toContain(`${writer.name} was`);
  }
  for (const id of deleted) expect(knownTo(joined, id)).not.toContain(SECRET);
}
