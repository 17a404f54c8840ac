// Random lives of three accounts: notes move between folders that are shared and folders that
// are not, and rights are given, changed and taken. In the end each guest has what lies in the
// folders open to them, has never got a word written elsewhere, and no word is missing. Computers
// are lost and replaced, and guests and the owner begin anew with another key.
//
//   SHARING_SEED=12 npx vitest run main/sharing/histories.test.ts
//   SHARING_HISTORIES=300 npx vitest run main/sharing/histories.test.ts

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { startTestServer, type TestServer } from "../../tests/stand-ins/account-server.ts";
import { collectionKeyOf, contentOf } from "../../tests/stand-ins/sync-devices.ts";
import type { ShareConfig, SharePerson } from "../../shared/sharing.ts";
import { toHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, generateVaultKey, sharingPublicKey } from "../crypto/keys.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { SerialQueue } from "../lib/async.ts";
import { SyncApiError } from "../sync/client/net.ts";
import { SyncEngine } from "../sync/engine/sync-engine.ts";
import { GuestList } from "./guest-list.ts";
import { SharingManager } from "./sharing-manager.ts";
import type { SyncedWorkspace } from "./workspace-partitions.ts";

/**
 * A seed fixes the choices of a history, so a failed one can be lived through again. A given seed
 * wins over the number of histories; without it the seeds run from 1 up to that number, so the
 * default of 12 gives 1 to 12 and each run covers the same lives.
 */
const SEED = process.env.SHARING_SEED;
const HISTORIES = Number(process.env.SHARING_HISTORIES ?? 12);
const SEEDS = SEED ? [Number(SEED)] : Array.from({ length: HISTORIES }, (_, at) => at + 1);

/**
 * Holds the databases that have to outlive an engine, because an account that begins anew opens
 * the same path again. The other devices keep theirs in memory.
 */
const folder = mkdtempSync(join(tmpdir(), "sharing-histories-"));
/**
 * One server serves the whole file, so accounts and invites of one test are still there in the
 * next. Each test therefore needs addresses of its own; otherwise taking the first incoming invite
 * could pick up one from elsewhere.
 */
let server: TestServer;
beforeAll(async () => void (server = await startTestServer()));
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * Taken from what `device` returns, so a part added there can be used in the tests at once.
 * `replace` overwrites these parts in place.
 */
type Device = Awaited<ReturnType<typeof device>>;

/** Somebody else, whom the owner lets into folders. */
interface Guest extends Device {
  /**
   * `device` doesn't return the address, so it is added here. `replace` also tells a guest from
   * the owner's computers by whether this field is there.
   */
  email: string;
  /** Their right in each folder, once it has been taken up. */
  rights: Map<string, "viewer" | "editor">;
  /** What they may have seen. */
  open: Map<string, Set<string>>;
}

/** The guest list of an account, the same on all its devices. */
function guestsOf(email: string): GuestList {
  // The first call for an address makes the record and later calls find the same object. Two
  // devices of one account thus see each other's entries at once, without a sync. A test that
  // wants a device to lag behind has to give it a list of its own.
  const guests = (lists[email] ??= {});
  const get = () => ({ guests }) as unknown as SyncedWorkspace;
  return new GuestList({ get, noteGuest: (_, key, at) => void (guests[key] = at) }, "default");
}
const lists: Record<string, Record<string, number>> = {};

/**
 * Signs in, publishes the sharing key that belongs to the vault key, and starts an engine and a
 * manager on one store. Calling it again for the same address with another vault key is how an
 * account begins anew, while the same key gives a further computer. A store or a database path can
 * be handed on from an earlier device. The last argument replaces the guest list and its reader
 * together.
 */
async function device(
  email: string,
  vaultKey: Uint8Array,
  store = new DocumentStore(":memory:"),
  dbPath = ":memory:",
  now = Date.now,
  { guests, readList } = { guests: guestsOf(email), readList: async () => {} },
) {
  const { session, transport } = await server.signIn(email);
  await transport.publishSharingKey(toHex(sharingPublicKey(deriveSharingPrivateKey(vaultKey))));
  const reports: string[] = [];
  const engine = new SyncEngine({
    dbPath,
    store,
    transport,
    vaultKey,
    accountId: session.accountId,
    now,
    // The engine and the manager below get the same guest list, so what the manager notes about a
    // sender is what the engine goes by.
    senderOf: (collectionId) => guests.senderOf(collectionId),
    // Errors that the engine reports are gathered and not thrown. A history that fails prints them
    // next to its seed.
    onError: (context, error) => reports.push(`${context}: ${String(error)}`),
    timers: { after: () => () => {}, every: () => () => {} },
  });
  engine.start();
  const sharing = new SharingManager({
    store,
    engine,
    transport,
    workspaceId: "default",
    ownEmail: email,
    isWorkspaceShared: () => false,
    queue: new SerialQueue(),
    guests,
    otherGuests: () => [],
    readList,
    requireOwnKey: async () => {},
  });
  return { store, engine, transport, sharing, reports, vaultKey };
}

for (const seed of SEEDS) {
  test(`nobody holds what they may not, and nothing is missing, history ${seed}`, async () => {
    // Filled by `liveThrough` and not returned by it, so that the reports can be read and the
    // engines closed also when it throws halfway.
    const devices: Device[] = [];
    try {
      await liveThrough(seed, devices);
    } catch (error) {
      const reports = devices.map((one) => one.reports);
      // The new error names the seed to run again and what each engine reported, in the order of
      // the devices. The failed expectation stays attached as the cause.
      throw new Error(`SHARING_SEED=${seed} ${JSON.stringify(reports)}`, { cause: error });
    } finally {
      for (const { engine } of devices) engine.close();
    }
  });
}

test("a computer that wakes up late hands out no keys that have been replaced", async () => {
  const key = generateVaultKey();
  const laptop = await device("late@home.example", key);
  const desktop = await device("late@home.example", key);
  const guests = [];
  for (const name of ["dora", "emil"]) {
    guests.push(await device(`${name}@home.example`, generateVaultKey()));
  }
  const [dora, emil] = guests as [Device, Device];
  laptop.store.create({ id: "F", type: "folder", title: "Garden" });
  const people = ["dora", "emil"].map((name) => ({
    email: `${name}@home.example`,
    role: "viewer" as const,
  }));
  const { collectionId } = await laptop.sharing.shareFolder("F", people);
  await laptop.engine.syncNow();
  // This is the last time the desktop syncs before it reconciles below. It knows the folder and
  // its first keys, but not that anybody has accepted or been removed.
  await desktop.engine.syncNow();

  for (const { sharing } of guests) {
    const [invite] = await sharing.listIncomingInvites();
    await sharing.acceptInvite(invite!.id);
  }
  await laptop.sharing.reconcileShares();
  await laptop.sharing.removePerson(collectionId, "emil@home.example");
  // The laptop has given both guests their keys and then replaced them because of emil. The
  // desktop still holds the earlier ones. If it gave those to dora, she couldn't read the note
  // that the laptop writes next under the new keys.
  await desktop.sharing.reconcileShares();

  laptop.store.create({ id: "N", type: "note", title: "Beds", data: { parentId: "F" } });
  for (const one of [laptop, dora]) {
    await one.sharing.refreshShared();
    await one.engine.syncNow();
  }
  expect(dora.store.get("N")?.title).toBe("Beds");
  for (const { engine } of [laptop, desktop, dora, emil]) engine.close();
});

test.each(["while the invite is sent", "before it has heard of the invite"])(
  "whoever is invited to a folder again stays in, also if another computer looks %s",
  async (moment) => {
    const key = generateVaultKey();
    // The length of the case's name goes into the address: 24 for the first case and 33 for the
    // second. Both cases run against one server and would otherwise share their accounts.
    const address = (name: string) => `${name}-${moment.length}@home.example`;
    const laptop = await device(address("again"), key);
    // The desktop has a list of its own, and gets the laptop's entries when it reads that.
    const notes = (lists[moment] = {});
    const list = {
      guests: guestsOf(moment),
      readList: async () => void Object.assign(notes, lists[address("again")]),
    };
    const desktop = await device(address("again"), key, undefined, undefined, undefined, list);
    const guest = await device(address("back"), generateVaultKey());
    laptop.store.create({ id: "F", type: "folder", title: "Garden" });
    // Stops once the guest has accepted and the laptop has synced. No keys have been handed out by
    // then, so it is left to the calls of `reconcileShares` after it, and to their order, who
    // gives them.
    const invite = async () => {
      const person = { email: address("back"), role: "editor" } as const;
      const { collectionId } = await laptop.sharing.shareFolder("F", [person]);
      const [sent] = await guest.sharing.listIncomingInvites();
      await guest.sharing.acceptInvite(sent!.id);
      await laptop.engine.syncNow();
      return collectionId;
    };
    // The laptop sends first, so that the desktop judges the guests by the laptop's latest word on
    // the folder.
    const look = async () => {
      await laptop.engine.syncNow();
      await desktop.engine.syncNow();
      await desktop.sharing.reconcileShares();
    };
    const collectionId = await invite();
    await laptop.sharing.reconcileShares();
    await laptop.sharing.removePerson(collectionId, address("back"));
    // Lets the desktop learn that the first invite is revoked. What is tested is whether it then
    // takes the second invite of the same person for that old one.
    await look();

    const { createInvite } = laptop.transport;
    const { listGrants } = desktop.transport;
    if (moment.startsWith("while")) {
      // The desktop looks before the real call goes out, so it reconciles while the laptop is
      // still sharing and the server hasn't got the new invite. This happens once; the original
      // method was put aside before the spy replaced it, and is called on its transport because it
      // was detached from it.
      vi.spyOn(laptop.transport, "createInvite").mockImplementationOnce(async (...sent) => {
        await look();
        return createInvite.apply(laptop.transport, sent);
      });
    } else {
      // The folder names the new guest before the list does.
      vi.spyOn(desktop.transport, "listGrants").mockImplementationOnce(async (id) => {
        // Syncing inside the call changes the desktop's folder in the middle of its own
        // `reconcileShares`. What it looked up before this point is older than what it finds in
        // the folder after it.
        await desktop.engine.syncNow();
        return listGrants.call(desktop.transport, id);
      });
    }
    await invite();
    await desktop.sharing.reconcileShares();
    await laptop.sharing.reconcileShares();
    await look();

    const people = laptop.sharing.listShares()[0]!.people.map(({ status }) => status);
    // The person is listed twice: the first invite stays as revoked and the second is added behind
    // it. Had the desktop mistaken the new one for the old, the second would not be accepted, and
    // the note below would not arrive.
    expect(people).toEqual(["revoked", "accepted"]);
    laptop.store.create({ id: "N", type: "note", title: "Beds", data: { parentId: "F" } });
    for (const one of [laptop, guest]) {
      await one.sharing.refreshShared();
      await one.engine.syncNow();
    }
    expect(guest.store.get("N")?.title).toBe("Beds");
    for (const { engine } of [laptop, desktop, guest]) engine.close();
  },
);

test("whoever waits by an invite that was never noted gets in once invited again", async () => {
  const owner = await device("noted@home.example", generateVaultKey());
  const guest = await device("waiting@home.example", generateVaultKey());
  owner.store.create({ id: "F", type: "folder", title: "Garden" });
  const person = { email: "waiting@home.example", role: "viewer" } as const;
  const { collectionId } = await owner.sharing.shareFolder("F", [person]);
  const notes = lists["noted@home.example"]!;
  // Takes out the notes on invites, as if they had never been made. The record is the one that the
  // owner's guest list reads, so this takes effect without telling the manager.
  for (const key of Object.keys(notes)) if (key.startsWith("in ")) delete notes[key];
  const [invite] = await guest.sharing.listIncomingInvites();
  await guest.sharing.acceptInvite(invite!.id);
  // An accepted invite isn't enough: without a note of it the owner gives no keys, and the guest
  // waits.
  expect(await owner.sharing.reconcileShares()).toEqual({ grantsCreated: 0 });
  await owner.sharing.addPerson(collectionId, person);
  // The guest doesn't accept anything between the two calls. Being added again makes up for the
  // note, and the acceptance from before counts, so one grant follows.
  expect(await owner.sharing.reconcileShares()).toEqual({ grantsCreated: 1 });
  for (const { engine } of [owner, guest]) engine.close();
});

test("two computers share a folder at once, each with somebody else: both of them have it", async () => {
  const key = generateVaultKey();
  const owners = [await device("once@home.example", key), await device("once@home.example", key)];
  const names = ["mia", "noah"].map((name) => `${name}@home.example`);
  const guests: Device[] = [];
  for (const name of names) guests.push(await device(name, generateVaultKey()));
  owners[0]!.store.create({ id: "F", type: "folder", title: "Garden" });
  for (const { engine } of owners) await engine.syncNow();
  // Both calls start before either has finished, and the last sync was before them. Neither
  // computer can know that the other is sharing the same folder with somebody else.
  await Promise.all(
    owners.map(({ sharing }, at) =>
      sharing.shareFolder("F", [{ email: names[at]!, role: "viewer" }]),
    ),
  );
  for (const { sharing } of guests) {
    const [invite] = await sharing.listIncomingInvites();
    await sharing.acceptInvite(invite!.id);
  }
  // The owners take two turns, since the first can only hear in its second turn what the other
  // sent in its first. The guests come last, when their keys have been handed out.
  for (const { sharing, engine } of [...owners, ...owners, ...guests]) {
    await engine.syncNow();
    await sharing.reconcileShares();
    await sharing.refreshShared();
    await engine.syncNow();
  }
  for (const { store } of guests) expect(store.get("F")?.title).toBe("Garden");
  for (const { engine } of [...owners, ...guests]) engine.close();
});

test("an owner who has their earlier key again hears what nobody has any more", async () => {
  const vaultKey = generateVaultKey();
  const owner = await device("again@home.example", vaultKey);
  const guest = await device("pia@home.example", generateVaultKey());
  owner.store.create({ id: "F", type: "folder", title: "Garden" });
  const people = [{ email: "pia@home.example", role: "editor" as const }];
  await owner.sharing.shareFolder("F", people);
  await owner.sharing.shareTag("seeds", people);
  for (const { id } of await guest.sharing.listIncomingInvites()) {
    await guest.sharing.acceptInvite(id);
  }
  await owner.sharing.reconcileShares();
  // Publishes another key and then the first one again. The published key ends as it began, so
  // comparing it with the owner's own would show no difference, and yet the shares made before are
  // gone.
  for (const key of [generateVaultKey(), vaultKey]) {
    const published = toHex(sharingPublicKey(deriveSharingPrivateKey(key)));
    await owner.transport.publishSharingKey(published);
  }

  await owner.sharing.reconcileShares();
  const gone = { email: "pia@home.example", status: "revoked", hasLeft: true };
  // The folder and the tag are two shares, each with the same guest, and both have to end.
  // `hasLeft` is expected although the guest did nothing.
  expect(owner.sharing.listShares()).toMatchObject([{ people: [gone] }, { people: [gone] }]);
  const ended = owner.sharing.endedShares().map(({ title }) => title);
  expect(ended.sort()).toEqual(["Garden", "seeds"]);
  for (const { engine } of [owner, guest]) engine.close();
});

test.each(["another computer made them", "they have another invite"])(
  "a folder that somebody has left gets new keys, also if the server says that %s",
  async (lie) => {
    const address = (name: string) => `${name}-${lie.length}@home.example`;
    const owner = await device(address("left"), generateVaultKey());
    const names = ["quin", "rose"].map(address);
    const guests: Device[] = [];
    for (const name of names) guests.push(await device(name, generateVaultKey()));
    owner.store.create({ id: "F", type: "folder", title: "Garden" });
    const people = names.map((email) => ({ email, role: "editor" as const }));
    const { collectionId } = await owner.sharing.shareFolder("F", people);
    for (const { sharing } of guests) {
      const [invite] = await sharing.listIncomingInvites();
      await sharing.acceptInvite(invite!.id);
    }
    await owner.sharing.reconcileShares();
    // The keys that the one who leaves has had. The last expectation compares with them, so they
    // have to be read before anybody goes.
    const before = collectionKeyOf(owner.engine, collectionId);
    await guests[0]!.sharing.refreshShared();
    await guests[0]!.sharing.leaveShare(collectionId);
    const { transport } = owner;
    const { listGrants } = transport;
    // The answer says that this call took back no grant. The owner must not conclude from it that
    // somebody else has already seen to new keys.
    if (lie === "another computer made them") transport.revokeGrant = () => Promise.resolve(false);
    else {
      // Each grant that was left is listed a second time, as active and under an invite that
      // doesn't exist. After quin has left there are two entries for them, one "left" and one
      // "active". The second must not make the owner think that quin still belongs here and may
      // keep the keys.
      transport.listGrants = async (id) => {
        const grants = await listGrants.call(transport, id);
        const left = grants.filter(({ status }) => status === "left");
        const invented = { inviteId: "invented", status: "active" as const };
        return [...grants, ...left.map((grant) => ({ ...grant, ...invented }))];
      };
    }
    await owner.sharing.reconcileShares();
    expect(collectionKeyOf(owner.engine, collectionId)).not.toEqual(before);
    for (const { engine } of [owner, ...guests]) engine.close();
  },
);

test.each(["removed", "refused", "declined"])(
  "whoever was taken out can't read on, also if the server had said that they never got a key (%s)",
  async (how) => {
    const owner = await device(`swallowed-${how}@home.example`, generateVaultKey());
    const emails = ["uma", "tess"].map((name) => `${name}-${how}@home.example`);
    const guests: Device[] = [];
    for (const email of emails) guests.push(await device(email, generateVaultKey()));
    owner.store.create({ id: "F", type: "folder", title: "Garden" });
    const people = emails.map((email) => ({ email, role: "viewer" as const }));
    const { collectionId } = await owner.sharing.shareFolder("F", people);
    for (const { sharing } of guests) {
      const [invite] = await sharing.listIncomingInvites();
      await sharing.acceptInvite(invite!.id);
      // Reconciles after uma has accepted and before tess has. So uma has a grant, and tess has
      // only an accepted invite when the server starts to tell stories.
      if (sharing === guests[0]!.sharing) await owner.sharing.reconcileShares();
    }
    const before = collectionKeyOf(owner.engine, collectionId);
    const { transport } = owner;
    const grants = await transport.listGrants(collectionId);
    // From here on the list stays as it was when only uma had a grant. Whatever the owner sends
    // for tess, the list goes on saying that she has none.
    transport.listGrants = () => Promise.resolve(grants);
    const { createGrant } = transport;
    // Grants for invites in the list go through and others fail, which hits tess. By then her keys
    // have been part of a request, and an error in answer to it doesn't prove that they went
    // nowhere. That is why the owner has to change the keys in each of the three cases.
    transport.createGrant = (id, grant) =>
      grants.some(({ inviteId }) => inviteId === grant.inviteId)
        ? createGrant.call(transport, id, grant)
        : Promise.reject(new SyncApiError(how === "refused" ? 409 : 500, "made up"));
    // Whether this throws depends on the error that was made up, and doesn't matter. In the case
    // "refused" nothing more follows, so this call alone has to bring the new keys.
    await owner.sharing.reconcileShares().catch(() => {});
    if (how === "removed") await owner.sharing.removePerson(collectionId, emails[1]!);
    if (how === "declined") {
      const invites = await transport.listOutgoingInvites();
      // Only the invite to tess is shown as declined. Together with the list of grants this looks
      // as if she had never had anything to do with the folder.
      transport.listOutgoingInvites = () =>
        Promise.resolve(
          invites.map((one) =>
            one.targetEmail === emails[1] ? { ...one, status: "declined" as const } : one,
          ),
        );
      await owner.sharing.reconcileShares();
    }
    expect(collectionKeyOf(owner.engine, collectionId)).not.toEqual(before);
    for (const { engine } of [owner, ...guests]) engine.close();
  },
);

test("an invite lets in nobody but the person it was sent to, whoever rewrote the list", async () => {
  const owner = await device("list@home.example", generateVaultKey());
  const fay = await device("fay@home.example", generateVaultKey());
  owner.store.create({ id: "F", type: "folder", title: "Garden" });
  await owner.sharing.shareFolder("F", [
    { email: "fay@home.example", role: "viewer" },
    { email: "gus@home.example", role: "editor" },
  ]);
  await owner.engine.syncNow();
  const [invite] = await fay.sharing.listIncomingInvites();
  await fay.sharing.acceptInvite(invite!.id);

  const { data } = owner.store.get("F")!;
  const { collectionId, people } = data.share as ShareConfig;
  const [first, second] = people as [SharePerson, SharePerson];
  // Fay has accepted the first invite as a viewer. After the swap her accepted invite stands
  // beside gus and the role of editor, and his open one stands beside her. Going by the id of the
  // invite alone would let in gus, or give fay his role.
  const swapped = [
    { ...first, inviteId: second.inviteId },
    { ...second, inviteId: first.inviteId },
  ];
  owner.store.update("F", { data: { share: { collectionId, people: swapped } } });
  expect(await owner.sharing.reconcileShares()).toEqual({ grantsCreated: 0 });
  // Neither entry may pass as accepted, since in both the person and the invite no longer belong
  // together.
  expect(owner.sharing.listShares()[0]!.people.map(({ status }) => status)).not.toContain(
    "accepted",
  );
  for (const { engine } of [owner, fay]) engine.close();
});

test.each([
  { name: "whatever keys the note had before", guest: "hal" },
  { name: "also when the guest looks at the shares in the middle of reading", guest: "ida" },
])("what a guest writes reaches an owner who began anew, $name", async ({ guest }) => {
  const [email, guestEmail] = [`anew-${guest}@home.example`, `${guest}@home.example`];
  // A file and not memory, because the second engine has to find what the first one stored while
  // it gets another vault key.
  const dbPath = join(folder, `anew-${guest}.db`);
  let owner = await device(email, generateVaultKey(), undefined, dbPath);
  const visitor = await device(guestEmail, generateVaultKey());
  owner.store.create({ id: "F", type: "folder", title: "Garden" });
  owner.store.create({ id: "N", type: "note", title: "Beds", data: { parentId: "F" } });
  // One whole round of sharing, from the invite until the guest has the note. It reads `owner`
  // when it is called, so after the owner has begun anew the same function works with the new
  // device.
  const share = async () => {
    await owner.engine.syncNow();
    const person = { email: guestEmail, role: "editor" } as const;
    const { collectionId } = await owner.sharing.shareFolder("F", [person]);
    const [invite] = await visitor.sharing.listIncomingInvites();
    await visitor.sharing.acceptInvite(invite!.id);
    await owner.sharing.reconcileShares();
    await owner.engine.syncNow();
    await visitor.sharing.refreshShared();
    await visitor.engine.syncNow();
    return collectionId;
  };
  // The argument is awaited first, so the folder is shared, then closed to the guest, and then
  // shared again. The note has thus been through more than one round of keys before the owner
  // starts over.
  await owner.sharing.removePerson(await share(), guestEmail);
  await share();

  owner.engine.close();
  // The documents and the database stay and only the vault key is new. What is left in the
  // database from the old key must not keep the guest's words from being read.
  owner = await device(email, generateVaultKey(), owner.store, dbPath);
  await visitor.sharing.refreshShared();
  if (guest === "ida") {
    const read = visitor.transport.pullCollectionChanges.bind(visitor.transport);
    // The first page claims one change more than there is, say 6 instead of 5, so the reader asks
    // again with a cursor above 0. That second request refreshes the shares first, which places
    // the refresh between two pages of one reading.
    visitor.transport.pullCollectionChanges = async (id, cursor) => {
      if (cursor > 0) await visitor.sharing.refreshShared();
      const page = await read(id, cursor);
      // There is more to read.
      return cursor === 0 ? { ...page, latest: page.latest + 1 } : page;
    };
  }
  await share();
  visitor.store.update("N", { body: "Beans" });
  await visitor.engine.syncNow();
  await owner.engine.syncNow();
  expect(owner.store.get("N")?.body).toBe("Beans");
  for (const { engine } of [owner, visitor]) engine.close();
});

test.each([
  { name: "at once", isKayGivenKeys: false },
  { name: "one of whom was just given new keys", isKayGivenKeys: true },
])("two computers remove somebody, $name: only who stays has the keys", async (crossing) => {
  const email = `twice-${crossing.isKayGivenKeys}@home.example`;
  const key = generateVaultKey();
  // The laptop's engine runs an hour ahead, 3,600,000 milliseconds, so the two computers can't
  // settle on common keys by having clocks that agree.
  const fastClock = () => Date.now() + 3_600_000;
  const laptop = await device(email, key, undefined, undefined, fastClock);
  const desktop = await device(email, key);
  const people = ["jim", "kay", "lee"].map((name) => `${name}-${email}`);
  const guests: Device[] = [];
  for (const person of people) guests.push(await device(person, generateVaultKey()));
  const [, , lee] = guests;
  // Everybody has two turns, so that what the last in the row sends also reaches the first.
  const syncAll = async () => {
    for (const { sharing, engine } of [laptop, desktop, ...guests, laptop, desktop, ...guests]) {
      await sharing.refreshShared();
      await sharing.reconcileShares();
      await engine.syncNow();
    }
  };
  laptop.store.create({ id: "F", type: "folder", title: "Garden" });
  await laptop.engine.syncNow();
  const { collectionId } = await laptop.sharing.shareFolder(
    "F",
    people.map((person) => ({ email: person, role: "editor" })),
  );
  for (const { sharing } of guests) {
    const [invite] = await sharing.listIncomingInvites();
    await sharing.acceptInvite(invite!.id);
  }
  await syncAll();

  const [, kay] = laptop.sharing.listShares()[0]!.people;
  // The keys that were handed to kay during the removals. The recording starts after the first
  // `syncAll`, so the keys from before, which kay rightly had, are not in it.
  const kaysKeys: Uint8Array[] = [];
  const kayHasKeys = Promise.withResolvers<void>();
  for (const { transport, engine } of [laptop, desktop]) {
    const createGrant = transport.createGrant.bind(transport);
    transport.createGrant = async (id, grant) => {
      // Read before the call, since the engine may have changed its keys by the time the answer is
      // there.
      const given = collectionKeyOf(engine, id);
      const answer = await createGrant(id, grant);
      if (grant.inviteId !== kay!.inviteId) return answer;
      kaysKeys.push(given);
      kayHasKeys.resolve();
      // Holds back the answer to the laptop until the desktop has removed kay. The laptop goes on
      // with a grant that is already outdated. `removal` is declared further down, but has its
      // value by then: in this case `removeKay` waits first, and grants come only after the laptop
      // has started.
      if (crossing.isKayGivenKeys) await removal;
      return answer;
    };
  }
  const removeKay = async () => {
    // Waits until the laptop, which is removing jim, has given kay the new keys. If it never did,
    // the test would run into its time limit.
    if (crossing.isKayGivenKeys) await kayHasKeys.promise;
    await desktop.sharing.removePerson(collectionId, people[1]!);
  };
  const removal = removeKay();
  await Promise.all([laptop.sharing.removePerson(collectionId, people[0]!), removal]);
  for (const [id, { store }] of Object.entries({ laptop, desktop })) {
    store.create({ id, type: "note", title: id, data: { parentId: "F" } });
  }
  await syncAll();
  const titles = lee!.store.list({ type: "note" }).map(({ title }) => title);
  // Lee stays and has to read what either computer writes, so neither removal may have cut lee off
  // from the keys that the other one made.
  expect(titles.sort()).toEqual(["desktop", "laptop"]);
  expect(collectionKeyOf(laptop.engine, collectionId)).toEqual(
    collectionKeyOf(desktop.engine, collectionId),
  );
  // Agreeing isn't enough. The keys that both computers settle on must not be a set that kay was
  // given on the way.
  expect(kaysKeys).not.toContainEqual(collectionKeyOf(laptop.engine, collectionId));
  for (const { engine } of [laptop, desktop, ...guests]) engine.close();
});

test("when the last guest has gone, late words still come, and the folder can be shared again", async () => {
  const [email, guestEmail] = ["ended@home.example", "max@home.example"];
  const key = generateVaultKey();
  const [laptop, desktop] = [await device(email, key), await device(email, key)];
  const guest = await device(guestEmail, generateVaultKey());
  const syncAll = async () => {
    for (const { sharing, engine } of [laptop, desktop, guest, laptop, desktop, guest]) {
      await sharing.refreshShared();
      await sharing.reconcileShares();
      await engine.syncNow();
    }
  };
  const share = async () => {
    const person = { email: guestEmail, role: "editor" } as const;
    const { collectionId } = await laptop.sharing.shareFolder("F", [person]);
    const [invite] = await guest.sharing.listIncomingInvites();
    await guest.sharing.acceptInvite(invite!.id);
    await syncAll();
    return collectionId;
  };
  const write = ({ store }: Device, word: string) =>
    store.update("N", { body: `${store.get("N")!.body}${word}\n` });
  // Puts the lines of all notes into one sorted string, so the order in which edits were merged
  // doesn't count. A word that is lost or doubled changes the string. So would a note without
  // words, which adds an empty one.
  const words = ({ store }: Device) => {
    const written = store.list({ type: "note" }).flatMap(({ body }) => body.trim().split("\n"));
    return written.sort().join(" ");
  };
  laptop.store.create({ id: "F", type: "folder", title: "Garden" });
  laptop.store.create({ id: "N", type: "note", title: "Notes", data: { parentId: "F" } });
  const collectionId = await share();

  // Neither this word nor the new note is sent yet. The laptop removes the last guest without
  // knowing of them, and the desktop has to bring them over after the share has ended.
  write(desktop, "desktop");
  desktop.store.create({ type: "note", title: "New", body: "new", data: { parentId: "F" } });
  write(guest, "guest");
  await guest.engine.syncNow();
  await laptop.sharing.removePerson(collectionId, guestEmail);
  expect(laptop.engine.collectionsOf("N")).toEqual([]);
  await laptop.engine.syncNow();
  await desktop.engine.syncNow();
  expect(desktop.engine.collectionsOf("N")).toEqual([]);
  await syncAll();
  // Starts with an empty store, so what it shows can only have come from the server. It proves
  // that the late words are there to be read without the keys of the ended share.
  const tablet = await device(email, key);
  await tablet.engine.syncNow();
  for (const one of [laptop, desktop, tablet]) expect(words(one)).toBe("desktop guest new");

  // Sharing the folder again takes up the earlier collection and doesn't make a second one.
  expect(await share()).toBe(collectionId);
  write(guest, "again");
  await syncAll();
  await tablet.engine.syncNow();
  for (const one of [laptop, desktop, tablet, guest]) {
    expect(words(one)).toBe("again desktop guest new");
  }
  for (const { engine } of [laptop, desktop, tablet, guest]) engine.close();
});

test("whoever is let into a folder gets nothing that was taken out of it before", async () => {
  const laptop = await device("surprise@home.example", generateVaultKey());
  laptop.store.create({ id: "F", type: "folder", title: "Garden" });
  for (const id of ["Tools", "Surprise", "Cake"]) {
    laptop.store.create({ id, type: "note", title: id, data: { parentId: "F" } });
  }
  // Data without a `parentId` leaves the note in no folder. The note itself stays with the owner.
  const takeOut = (id: string) => laptop.store.update(id, { data: {} });
  // With `meanwhile`, the first attempt to hand out keys fails, and that note is taken out before
  // the second. The guest has then accepted while the note was still in the folder, but gets the
  // keys only after it has gone.
  const letIn = async (email: string, meanwhile?: string) => {
    const guest = await device(email, generateVaultKey());
    await laptop.sharing.shareFolder("F", [{ email, role: "editor" }]);
    const [invite] = await guest.sharing.listIncomingInvites();
    await guest.sharing.acceptInvite(invite!.id);
    if (meanwhile) {
      const { transport, sharing } = laptop;
      const { createGrant } = transport;
      transport.createGrant = () => Promise.reject(new Error("busy"));
      await expect(sharing.reconcileShares()).rejects.toThrow("busy");
      transport.createGrant = createGrant;
      takeOut(meanwhile);
    }
    await laptop.sharing.reconcileShares();
    await laptop.engine.syncNow();
    await guest.sharing.refreshShared();
    await guest.engine.syncNow();
    return guest;
  };
  const guests = [await letIn("eve@home.example")];
  takeOut("Surprise");
  await laptop.engine.syncNow();
  guests.push(await letIn("cleo@home.example", "Cake"));
  // An edit after both guests are in, so that the check also covers what is sent later and shows
  // that they really are connected.
  laptop.store.update("Tools", { body: "A rake" });
  await laptop.engine.syncNow();
  for (const { sharing, engine, store } of guests) {
    await sharing.refreshShared();
    await engine.syncNow();
    expect(store.get("Tools")?.body).toBe("A rake");
  }
  const titles = guests.map(({ store }) => store.list({ type: "note" }).map(({ title }) => title));
  // Eve was let in while all three notes were there and keeps what she had received. Cleo came
  // after the surprise was gone, and the cake went before she had her keys, so she has the tools
  // and not even a title of the others.
  expect(titles.map((all) => all.sort())).toEqual([["Cake", "Surprise", "Tools"], ["Tools"]]);
  for (const { engine } of [laptop, ...guests]) engine.close();
});

test.each(["readToEnd", "ensureOwnedCollection"] as const)(
  "whoever is removed reads nothing more, also if %s fails then",
  async (step) => {
    const laptop = await device(`${step}@home.example`, generateVaultKey());
    const email = `sly-${step}@home.example`;
    const guest = await device(email, generateVaultKey());
    laptop.store.create({ id: "F", type: "folder", title: "Garden" });
    const { collectionId } = await laptop.sharing.shareFolder("F", [{ email, role: "editor" }]);
    const [invite] = await guest.sharing.listIncomingInvites();
    await guest.sharing.acceptInvite(invite!.id);
    await laptop.sharing.reconcileShares();
    await guest.sharing.refreshShared();
    const theirs = collectionKeyOf(guest.engine, collectionId);
    // Both have the same keys before the removal. Without this the last expectation would hold
    // even if nothing had been changed.
    expect(collectionKeyOf(laptop.engine, collectionId)).toEqual(theirs);
    // Puts a method that fails over the engine's own, so the removal breaks off at that step. The
    // call may fail, but the keys must be new by then, or the laptop would go on writing under
    // keys that the guest has.
    Object.assign(laptop.engine, { [step]: () => Promise.reject(new Error("busy")) });
    await expect(laptop.sharing.removePerson(collectionId, email)).rejects.toThrow("busy");
    expect(collectionKeyOf(laptop.engine, collectionId)).not.toEqual(theirs);
    for (const { engine } of [laptop, guest]) engine.close();
  },
);

/**
 * Plays 45 random steps and keeps its own books beside them: which words were written, which
 * folders are open to whom, and what each guest may have seen. After that the devices settle, and
 * what they hold is compared with the books.
 */
async function liveThrough(seed: number, devices: Device[]): Promise<void> {
  const random = randomOf(seed);
  // The list must not be empty. Each call uses up one number, so an added or left out draw gives
  // all later steps of a seed another course.
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const chance = (share: number) => random() < share;

  let ownerKey = generateVaultKey();
  const owner = `owner-${seed}@home.example`;
  // `ownerBeginsAnew` opens this database again with another key.
  const laptopDb = join(folder, `${seed}.db`);
  const laptop = await device(owner, ownerKey, undefined, laptopDb);
  const desktop = await device(owner, ownerKey);
  const guests: Guest[] = [];
  for (const name of ["ben", "cleo"]) {
    const email = `${name}-${seed}@home.example`;
    const made = await device(email, generateVaultKey());
    guests.push({ ...made, email, rights: new Map(), open: new Map() });
  }
  // These are the same objects as in the variables above. `replace` and `ownerBeginsAnew` write
  // new parts into them and don't make new ones, so this list always leads to the engines now in
  // use.
  devices.push(laptop, desktop, ...guests);
  const sync = async (...who: Device[]) => {
    for (const { engine } of who) await engine.syncNow();
  };

  const folders = ["F1", "F2", "F3"];
  for (const id of folders) laptop.store.create({ id, type: "folder", title: id });
  await sync(laptop, desktop);

  const collections = new Map<string, string>();
  // The words that must be found in each note at the end. A word that a guest wrote without the
  // right to do so isn't entered.
  const words = new Map<string, string[]>();
  // Counts notes and words together, so no word comes twice in a history.
  let count = 0;
  // The laptop decides where a note lies. Outside the folders this is undefined, which is in no
  // guest's rights.
  const folderOf = (id: string) => laptop.store.get(id)!.data.parentId as string;
  // Runs after a step, when the owner's computers have synced. It adds and never takes away: what
  // a guest could once read isn't a secret any more, also if the note moves or the right ends.
  const noteOpenings = () => {
    for (const [id, written] of words) {
      for (const guest of guests) {
        if (guest.rights.has(folderOf(id))) for (const word of written) see(guest, id, word);
      }
    }
  };
  const see = ({ open }: Guest, id: string, word: string) =>
    open.set(id, (open.get(id) ?? new Set()).add(word));
  // Puts the word at the front or at the back, so edits made on two devices at once can meet at
  // the same end or at different ones. Both must survive the merge.
  const write = ({ store }: Device, id: string) => {
    const word = wordOf(++count);
    const body = store.get(id)!.body;
    store.update(id, { body: chance(0.5) ? word + body : body + word });
    words.set(id, [...(words.get(id) ?? []), word]);
  };

  for (let step = 0; step < 45; step++) {
    const mine = pick([laptop, desktop]);
    const guest = pick(guests);
    const ids = mine.store.list({ type: "note" }).map(({ id }) => id);
    const folder = pick(folders);
    // One throw chooses the step, so the width of a band is its chance. Moving notes, for example,
    // goes from 0.35 to 0.5 and comes up in 15 of 100. While there are no notes, one is made
    // whatever was thrown, since the next branches pick from them.
    const dice = random();
    if (ids.length === 0 || dice < 0.15) {
      const id = `note-${++count}`;
      mine.store.create({ id, type: "note", title: id, data: { parentId: folder } });
      words.set(id, []);
      write(mine, id);
    } else if (dice < 0.35) {
      write(mine, pick(ids));
    } else if (dice < 0.5) {
      const data = chance(0.3) ? {} : { parentId: folder };
      const id = pick(ids);
      // The time of an edit that changed nothing stays on its device.
      if (mine.store.get(id)?.data.parentId !== data.parentId) mine.store.update(id, { data });
    } else if (dice < 0.65) {
      // The guest may also have copies of their own, of what was not sent when a share ended. Those
      // don't count here.
      const known = guest.store
        .list({ type: "note" })
        .flatMap(({ id }) => (words.has(id) ? id : []));
      if (known.length === 0) continue;
      const id = pick(known);
      // Edits of what this guest may not edit (any more) stay with them; those of a note that
      // has just left get through only if they are let into its new place in time.
      const isInPlace = guest.store.get(id)!.data.parentId === folderOf(id);
      // The guest's copy has to lie where the owner has it, and the guest has to be an editor
      // there. Otherwise the edit is still made, but nobody is expected to receive it.
      const counts = isInPlace && guest.rights.get(folderOf(id)) === "editor";
      const isMoving = counts && chance(0.3);
      if (isMoving) {
        // Moves the note out of the share, from where it comes back, or into another share that the
        // guest may edit.
        const open = [...guest.rights.keys()].filter((at) => guest.rights.get(at) === "editor");
        // "own" is a folder that isn't shared, and it also keeps the list from being empty. The
        // other places may include the one where the note already lies.
        guest.store.update(id, { data: { parentId: pick(["own", ...open]) } });
        await sync(guest);
      } else {
        const word = wordOf(++count);
        guest.store.update(id, { body: guest.store.get(id)!.body + word });
        see(guest, id, word);
        await sync(guest);
        if (counts) words.set(id, [...(words.get(id) ?? []), word]);
      }
    } else if (dice < 0.82) {
      await changeRights(mine, guest, folder);
    } else if (dice < 0.85) {
      // The laptop isn't among those that can be lost, since its store is what the books are
      // compared with.
      await replace(pick([desktop, guest]));
    } else if (dice < 0.88) {
      await beginAnew(guest);
    } else if (dice < 0.9) {
      await ownerBeginsAnew();
    } else {
      await sync(pick([laptop, desktop, ...guests]));
    }
    // One truth at a time about where a note lies and who may read it.
    await sync(mine, laptop, desktop);
    noteOpenings();
  }

  /** A new computer with the account's key, as after a backup was restored. */
  async function replace(lost: Device, vaultKey = lost.vaultKey) {
    const email = "email" in lost ? (lost.email as string) : owner;
    // What wasn't sent would be gone with the old store, and the words in it would be counted as
    // lost at the end. After the replacement it takes a second sync, because the shares are known
    // only once they have been refreshed.
    await sync(lost);
    lost.engine.close();
    Object.assign(lost, await device(email, vaultKey));
    await sync(lost);
    await lost.sharing.refreshShared();
    await sync(lost);
  }

  /** The guest's account gets another key, which ends everything until a plain invite comes. */
  async function beginAnew(guest: Guest) {
    await replace(guest, generateVaultKey());
    // The rights go, but what the guest may have seen stays in the books.
    guest.rights.clear();
    expect(guest.sharing.sharedWithMe()).toEqual([]);
    for (const one of [laptop, desktop]) {
      await one.sharing.reconcileShares();
      await sync(laptop, desktop);
    }
  }

  /** The owner's account gets another key, as after a keychain was reset. The notes stay. */
  async function ownerBeginsAnew() {
    // The guests send first and the laptop has a second turn, so it also gets what the desktop
    // sent. This matters because the desktop then starts with an empty store and the laptop's
    // notes are all that is carried over.
    await sync(...guests, laptop, desktop, laptop);
    for (const { engine } of [laptop, desktop]) engine.close();
    ownerKey = generateVaultKey();
    Object.assign(laptop, await device(owner, ownerKey, laptop.store, laptopDb));
    Object.assign(desktop, await device(owner, ownerKey));
    await sync(laptop, desktop);
    await laptop.sharing.reconcileShares();
    await sync(laptop, desktop);
    for (const guest of guests) {
      // Shares made under the old key have ended, so the next change of rights for a folder begins
      // with an invite.
      guest.rights.clear();
      await guest.sharing.refreshShared();
    }
  }

  // Lets the guest in, gives another role, or removes them, and enters it in the guest's rights.
  // The id of the collection is known whenever the guest has a right in the folder, because both
  // are entered on the way in.
  async function changeRights({ sharing, engine }: Device, guest: Guest, folder: string) {
    const { rights, email: guestEmail } = guest;
    const role = pick(["viewer", "editor"] as const);
    const known = collections.get(folder);
    if (!rights.has(folder)) {
      const people = [{ email: guestEmail, role }];
      // Perhaps on both computers, neither of which has heard of the other yet.
      const sharers = chance(0.2) ? [laptop, desktop] : [{ sharing }];
      const [share] = await Promise.all(
        sharers.map((one) => one.sharing.shareFolder(folder, people)),
      );
      const { collectionId } = share!;
      collections.set(folder, collectionId);
      // Names the role again while the invite is still open. The guest must still come in through
      // exactly one grant.
      if (sharers.length === 1 && chance(0.2)) {
        await sharing.changeRole(collectionId, guestEmail, role);
      }
      for (const { id } of await guest.sharing.listIncomingInvites()) {
        await guest.sharing.acceptInvite(id);
      }
      await engine.syncNow();
      await sync(laptop, desktop);
      const { grantsCreated } = await pick([laptop, desktop]).sharing.reconcileShares();
      // Each computer that shared has sent an invite of its own and the guest has accepted them
      // all, so one is answered with 1 grant and two with 2, whichever computer hands them out.
      expect(grantsCreated).toBe(sharers.length);
      rights.set(folder, role);
    } else if (chance(0.5)) {
      await sharing.changeRole(known!, guestEmail, role);
      rights.set(folder, role);
    } else {
      // The other computer hasn't sent everything, and will do so under keys that the guest had.
      const other = engine === laptop.engine ? desktop : laptop;
      // These words have to reach the owner in the end. The guest must not get them: the right is
      // deleted below before `noteOpenings` runs, so they never count as seen.
      for (const { id } of other.store.list({ type: "note" })) if (chance(0.3)) write(other, id);
      await sharing.removePerson(known!, guestEmail, pick(["stop", "full"]));
      rights.delete(folder);
    }
    await sync(laptop, desktop);
    await guest.sharing.refreshShared();
    await sync(guest);
  }

  // A device early in the row hears only in the next round what a later one sent. Keys, shares and
  // edits depend on each other in this way, so one round would not be enough to compare them.
  for (let round = 0; round < 3; round++) {
    for (const one of devices) {
      await one.sharing.reconcileShares();
      await one.sharing.refreshShared();
      await one.engine.syncNow();
    }
  }
  for (const { engine } of devices) {
    expect(engine.status()).toMatchObject({ lastError: null, pendingPush: 0 });
  }
  expect(contentOf(desktop.store)).toEqual(contentOf(laptop.store));
  // A computer that has nothing but the current key. It finds what exists only in the laptop's
  // store and was never sent, or was sent under keys that the account no longer has.
  const tablet = await device(owner, ownerKey);
  devices.push(tablet);
  await sync(tablet, laptop, desktop, tablet);
  expect(contentOf(tablet.store)).toEqual(contentOf(laptop.store));
  for (const [id, written] of words) {
    const body = laptop.store.get(id)!.body;
    // Splitting at a word gives two parts if it is there once, one part if it is lost and three if
    // a merge doubled it.
    for (const word of written) expect(body.split(word), `${id} ${word}`).toHaveLength(2);
    for (const { store, engine, open, rights } of guests) {
      const copy = store.get(id);
      for (const word of written) {
        const isOpen = open.get(id)?.has(word) === true;
        // Applies to a guest's copy also after the right has ended. An old copy may stay, but not
        // with words that were written while the folder was closed to them.
        expect(!isOpen && copy?.body.includes(word), `${id} ${word} is secret`).toBeFalsy();
      }
      // From here on the guest has a right in the folder where the note lies now, so the copy has
      // to be complete and must not be marked as taken out.
      if (!rights.has(folderOf(id))) continue;
      expect(engine.documentsTakenOut(), `${id} is there`).not.toContain(id);
      for (const word of written) expect(copy?.body, `${id} in ${folderOf(id)}`).toContain(word);
    }
  }
}

/** No two share a letter. */
function wordOf(number: number): string {
  return String.fromCodePoint(0x4e00 + number) + String.fromCodePoint(0x6e00 + number);
}

/** Small and repeatable. */
function randomOf(seed: number): () => number {
  let state = seed * 0x9e3779b9;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
