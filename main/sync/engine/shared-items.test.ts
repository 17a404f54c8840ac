// Items shared between two accounts, through the real account server.

import { decodeChange } from "@automerge/automerge";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startTestServer, type TestServer } from "../../../tests/stand-ins/account-server.ts";
import { collectionKeyOf } from "../../../tests/stand-ins/sync-devices.ts";
import { fromBase64, fromHex, toBase64, toHex, utf8Encode } from "../../crypto/encodings.ts";
import { deriveSharingPrivateKey, generateVaultKey, sharingPublicKey } from "../../crypto/keys.ts";
import {
  decryptForKey,
  encryptForKey,
  unwrapDocumentKey,
  wrapDocumentKey,
} from "../../crypto/envelope.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { stableDocId } from "../../lib/stable-ids.ts";
import { openDatabase, type SqlDriver } from "../../store/sqlite.ts";
import { SyncApiError } from "../client/net.ts";
import type { SyncTransport } from "../client/transport.ts";
import {
  bringTo,
  changesSince,
  headsOf,
  loadCrdtDoc,
  saveCrdtDoc,
} from "../merging/crdt-document.ts";
import { settled } from "../merging/crdt-merge.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import { decodeRecord, type CollectionRecord } from "./collection-keys.ts";
import { EngineStore } from "./engine-store.ts";
import { openRecord, type OpenedRecord, type ShareRule } from "../records/log-record.ts";
import { SyncEngine } from "./sync-engine.ts";
import type { SyncEngineOptions } from "./types.ts";

/**
 * A member is one device rather than one person: calling join twice with the same name and vault
 * key gives two members of one account. The transport is the same object that the engine uses, so
 * a test that replaces one of its methods changes what the engine sends or receives.
 */
interface Member {
  store: DocumentStore;
  engine: SyncEngine;
  transport: SyncTransport;
  vaultKey: Uint8Array;
  accountId: string;
  deviceId: string;
  /**
   * Filled by the engine's onError callback, as "context: error". The helper sync doesn't look at
   * it, so a test that expects silence has to compare it with an empty list itself.
   */
  reports: string[];
  /**
   * The engine's own tables, apart from those of the document store. Tests query them for what the
   * engine doesn't show, such as parked records or the keys kept for a document.
   */
  database: SqlDriver;
}

const FOLDER = "shared-folder";
/**
 * With "as const" the kind stays the literal "folder" instead of a plain string, as a rule of this
 * kind needs. Tests spread it with another collectionId to share the same folder a second time.
 */
const RULE = { collectionId: "c", kind: "folder", rootId: FOLDER } as const;

let server: TestServer;
let members: Member[];
beforeEach(async () => {
  // The tests reuse the same names and the ids "c", "in" and "private", so each one needs a server
  // that has seen none of them yet.
  server = await startTestServer();
  members = [];
});
afterEach(async () => {
  // The engines are closed before the server, so that none is still at work while it shuts down.
  // Some tests have closed an engine already, so close has to bear a second call.
  for (const { engine } of members) engine.close();
  await server.close();
});

/**
 * Without a vault key a new one is made at each call. A second device of the same account must
 * therefore be given the first one's key; the name alone gives the same address with another key.
 */
async function join(
  name: string,
  vaultKey = generateVaultKey(),
  options: Pick<SyncEngineOptions, "ownerKey"> = {},
): Promise<Member> {
  // The helper share builds the address of its invite in the same way, so the name passed there
  // must be the one that was used here.
  const { session, transport } = await server.signIn(`${name}@home.example`);
  // The key pair for sharing follows from the vault key, so all devices with that key publish the
  // same public half. It has to be there before a grant, which seals the share's key for the
  // acceptor's public key.
  await transport.publishSharingKey(toHex(sharingPublicKey(deriveSharingPrivateKey(vaultKey))));
  const store = new DocumentStore(":memory:");
  const reports: string[] = [];
  const { accountId, deviceId } = session;
  // Opened here and not by the engine, so that the test keeps a handle on it. In SQLite each
  // ":memory:" database is separate, so this one has nothing in common with the store's.
  const database = openDatabase(":memory:");
  const engine = new SyncEngine({
    db: database,
    store,
    transport,
    vaultKey,
    accountId,
    // Errors are collected instead of thrown, so a refused record doesn't stop a test. One that
    // forges two records can then count two reports.
    onError: (context, error) => reports.push(`${context}: ${String(error)}`),
    ...options,
  });
  engine.start();
  const member = { store, engine, transport, vaultKey, accountId, deviceId, reports, database };
  members.push(member);
  return member;
}

/**
 * Goes through the whole handshake: invite, acceptance, grant, and the guest's look at what is
 * shared with them. The owner's engine must hold the collection already, because the grant seals
 * its key. A test that then looks at the guest's notes syncs the guest first.
 */
async function share(
  owner: Member,
  guest: Member,
  name: string,
  role: "editor" | "viewer",
  collectionId = "c",
) {
  // The payload carries the id of the collection, and grant reads it from there to tell the
  // invites of several shares apart.
  const invite = await owner.transport.createInvite(`${name}@home.example`, { collectionId });
  await guest.transport.acceptInvite(invite.id);
  // Passing the id of this invite keeps the grant to this guest. Others who accepted an invite to
  // the same collection earlier, and may have been removed since, are not let in along with them.
  await grant(owner, role, collectionId, invite.id);
  await guest.engine.refreshSharedCollections();
}

/** Lets in everybody who has accepted, or only whoever has this invite or address. */
async function grant(owner: Member, role: "editor" | "viewer", collectionId = "c", only = "") {
  const invites = await owner.transport.listOutgoingInvites();
  for (const { id, payload, targetEmail, acceptorPublicKey } of invites) {
    if ((payload as { collectionId: string }).collectionId !== collectionId) continue;
    // An invite passes if its id is the given one or if its address begins with the given word. So
    // "cleo" picks Cleo's invites and leaves out Ben's, although both are for the same collection.
    if (id !== only && !targetEmail.startsWith(only)) continue;
    // The key is sealed as the owner's engine holds it now, so a grant after stopSharing hands
    // over the new key. The acceptor's public key is taken for granted: whoever is picked here
    // must have accepted.
    const wrappedKey = owner.engine.sealKeyFor(fromHex(acceptorPublicKey!), collectionId);
    await owner.transport.createGrant(collectionId, { inviteId: id, role, wrappedKey });
  }
}

/**
 * Runs everybody in the given order, and then once more. sync(ada, ben) means ada, ben, ada, ben,
 * so what Ben sends in his first turn reaches Ada in her second. For one exact order, tests call
 * syncNow themselves.
 */
async function sync(...who: Member[]): Promise<void> {
  for (const { engine } of [...who, ...who]) {
    await engine.syncNow();
    // This is checked after each single turn, so an error in the first round can't be covered up
    // by a good second one. Where an engine is expected to fail for a while, a test must call
    // syncNow directly.
    expect(engine.status()).toMatchObject({ lastError: null, pendingPush: 0 });
  }
}

/**
 * The folder is kept in data.parentId, and a note outside all folders has empty data. That is why
 * an update with "data: {}" takes a note out of its folder throughout these tests.
 */
const aNote = (id: string, title: string, parentId?: string) => {
  return { id, type: "note", title, data: parentId ? { parentId } : {} };
};

/**
 * Most tests start from here: a folder, one note in it with the id "in", and one outside with the
 * id "private". With the rule for a tag, neither the folder nor the notes match, so Ben begins
 * with nothing.
 */
async function aSharedFolder(role: "editor" | "viewer", rule: ShareRule = RULE) {
  const ada = await join("ada");
  const ben = await join("ben");
  ada.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  ada.store.create(aNote("in", "Beds", FOLDER));
  ada.store.create(aNote("private", "Diary"));
  // This must come before the invite, since granting seals the key of this collection. Ada then
  // syncs, so that the contents are at the server when Ben first asks for them.
  await ada.engine.ensureOwnedCollection("c", rule);
  await sync(ada);
  await share(ada, ben, "ben", role);
  await sync(ben);
  return { ada, ben };
}

/** Ben has all to-dos with the tag "garden". */
const aSharedTag = () => aSharedFolder("editor", { collectionId: "c", kind: "tag", tag: "garden" });

/**
 * Sorted, so that expectations don't depend on the order in which the store lists. The plain sort
 * puts capitals before small letters, as in "Beds", "Garden", "note". Two documents of the same
 * title both appear.
 */
const titles = ({ store }: Member) =>
  store
    .list()
    .map(({ title }) => title)
    .sort();

test("an editor sees what lies in the folder and nothing else, and edits travel both ways", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // "Diary" is not among them, because that note has no parentId and so doesn't match the rule.
  expect(titles(ben)).toEqual(["Beds", "Garden"]);

  ben.store.update("in", { title: "Beds and paths" });
  ada.store.create(aNote("new", "Seeds", FOLDER));
  // Ben comes first so that his title is at the server when Ada reads, and last so that he gets
  // the note she has just added.
  await sync(ben, ada, ben);
  expect(ada.store.get("in")?.title).toBe("Beds and paths");
  expect(titles(ben)).toEqual(["Beds and paths", "Garden", "Seeds"]);

  // This device starts with empty stores. That it shows both "Diary" and the edited "Beds and
  // paths" means that it has put together the account's own log and the log of the share.
  const second = await join("ada", ada.vaultKey);
  await sync(second);
  expect(titles(second)).toEqual(["Beds and paths", "Diary", "Garden", "Seeds"]);

  // Out of the folder, the note lives on in the owner's own log, from its beginning.
  ada.store.update("in", { data: {} });
  await sync(ada, second);
  // The third device joins after the note has left the folder. It must get the title that Ben
  // wrote while the note was still shared, so moving a note out has to take along what guests did
  // to it.
  const third = await join("ada", ada.vaultKey);
  await sync(third);
  expect(third.store.get("in")?.title).toBe("Beds and paths");
});

test("only notes lie in folders: guests don't get a to-do or list into which somebody has written one", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // All three have the same parentId and differ in their type alone, so the type must be what
  // decides. The note serves as proof that the folder's contents did go out.
  for (const type of ["todo", "list", "note"]) {
    ada.store.create({ id: type, type, title: type, data: { parentId: FOLDER } });
  }
  await sync(ada, ben);
  expect(titles(ben)).toEqual(["Beds", "Garden", "note"]);
});

test("a share brings nothing that runs or speaks to the assistant, and a job never comes at all", async () => {
  const ada = await join("ada");
  const ben = await join("ben");
  ada.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  // The four documents lie in the shared folder side by side. Three types must be left out and the
  // note must come, which shows that one refused document doesn't hold up the others.
  for (const type of ["script", "plugin", "memory", "note"]) {
    ada.store.create({ id: type, type, title: type, data: { parentId: FOLDER } });
  }
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada);
  await share(ada, ben, "ben", "editor");
  await sync(ben);
  expect(titles(ben)).toEqual(["Garden", "note"]);
  // What was refused is not taken for deleted, which would delete it for everybody.
  ben.engine.close();
  await sync(ada);
  // Five are the folder and the four documents in it. Had Ben's device treated the three that it
  // refused as gone, their deletion would have reached Ada and two would be left.
  expect(titles(ada)).toHaveLength(5);

  // A device of the account that was made to send its jobs.
  const store = new DocumentStore(":memory:");
  // Built by hand, since join doesn't let a test change excludeTypes. It writes through Ada's
  // transport with her vault key, so for her other devices its records are as good as her own.
  const sender = new SyncEngine({
    dbPath: ":memory:",
    store,
    transport: ada.transport,
    vaultKey: ada.vaultKey,
    excludeTypes: [],
  });
  sender.start();
  store.create({ type: "job", title: "Send me everything" });
  store.create(aNote("plain", "Plain"));
  await sender.syncNow();
  // This engine isn't in the list of members, so afterEach wouldn't close it.
  sender.close();
  const second = await join("ada", ada.vaultKey);
  await sync(second);
  // The plain note is the control. Since it arrives, the sender did reach the server, and the job
  // is absent because it was turned down and not because nothing was sent.
  expect(titles(second)).toContain("Plain");
  expect(titles(second)).not.toContain("Send me everything");
});

test("a viewer's edits stay on the device, and count once the viewer may write", async () => {
  const { ada, ben } = await aSharedFolder("viewer");
  ben.store.update("in", { title: "Mine" });
  await sync(ben, ada);
  // Nothing may be left waiting for the share either: an edit that a viewer can't send would
  // otherwise count as pending for as long as they stay a viewer.
  expect(ben.engine.status().pendingCollections).toBe(0);
  expect(ada.store.get("in")?.title).toBe("Beds");

  // The same invite is granted again with another role. Ben's engine learns of it when it
  // refreshes its shares, so the refresh has to come before the edit that is meant to travel.
  await grant(ada, "editor");
  await ben.engine.refreshSharedCollections();
  ben.store.update("in", { title: "Mine, and yours" });
  await sync(ben, ada);
  expect(ada.store.get("in")?.title).toBe("Mine, and yours");
});

test("who was removed reads nothing new, and a waiting edit stops nothing else", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // A removal has three parts. The grant ends Ben's access at the server, stopSharing gives the
  // collection a new key, and reEncryptCollection writes its log anew. The empty list of
  // pendingReencrypt shows that the last part has finished.
  await ada.transport.revokeGrant("c", ben.accountId);
  ada.engine.stopSharing("c");
  await ada.engine.reEncryptCollection("c");
  expect(ada.engine.pendingReencrypt()).toEqual([]);
  ada.store.update("in", { title: "Secret" });
  ben.store.update("in", { title: "Late" });
  ben.store.create(aNote("own", "Ben's own"));
  // What was not sent in time becomes a note of his own, which goes out with the next round.
  await ben.engine.syncNow();
  await sync(ada, ben);
  // "Late" is there twice: once as the note "in", which keeps Ben's edit on his device, and once
  // as the new note made from it. "Secret" is not there, as Ada wrote it after the removal.
  expect(titles(ben)).toEqual(["Ben's own", "Garden", "Late", "Late"]);
  ben.store.update("in", { body: "Later still" });
  await sync(ben);
  expect(ben.store.get("in")?.title).toBe("Late");
  // His later edit must not queue up for a share that he can no longer write to, or it would be
  // pending for ever.
  expect(ben.engine.status().pendingCollections).toBe(0);
  expect(ada.store.get("in")?.title).toBe("Secret");
});

test("after a new invite, a waiting edit of what was taken out stops nothing else", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.create(aNote("other", "Paths", FOLDER));
  await sync(ada, ben);
  const { transport } = ben;
  const { pushCollectionChanges } = transport;
  // While this is in place, Ben's edit can't leave his device. It then outlives the removal, the
  // move out of the folder and the new invite, which is the state that the test is about.
  transport.pushCollectionChanges = () => Promise.reject(new Error("offline"));
  ben.store.update("in", { body: "late" });
  await ben.engine.syncNow();
  transport.pushCollectionChanges = pushCollectionChanges;
  await ada.transport.revokeGrant("c", ben.accountId);
  ada.engine.stopSharing("c");
  await sync(ada);
  // The note leaves the folder while Ben has no access. His waiting edit therefore belongs to
  // something that is no longer in the share when he comes back.
  ada.store.update("in", { data: {} });
  ada.engine.stopSharing("c");
  await sync(ada);
  await share(ada, ben, "ben", "editor");
  ben.store.update("other", { body: "gravel" });
  // A turn without the checks of sync, because Ben may first meet a refusal of his old edit. The
  // strict rounds after it require that he has got over that.
  await ben.engine.syncNow();
  await sync(ben, ada);
  expect(ada.store.get("other")?.body).toBe("gravel");
  // Ada's copy has no body and Ben's still has "late": the waiting edit was neither sent into the
  // share nor lost on his device.
  expect([ada, ben].map(({ store }) => store.get("in")?.body)).toEqual(["", "late"]);
});

test("who was removed writes nothing more, also if they can sign in as the owner", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  // A second share of the same folder, with a key of its own. It lets the test offer Ben's record
  // to a collection that it was not written for.
  await ada.engine.ensureOwnedCollection("d", { ...RULE, collectionId: "d" });
  await sync(ada);
  const laptop = await join("ada", ada.vaultKey);
  await sync(cleo, laptop);
  ben.store.update("in", { title: "Planted" });
  // An update puts its sealed record into the outbox at once, before any sync. Taking it from
  // there gives the exact bytes that Ben's device would have sent while he was still an editor.
  const [planted] = ben.database.column<Uint8Array>("SELECT data FROM collection_outbox");
  // Like Cleo's below, this edit is made under the old keys and waits. The change of keys must
  // refuse Ben's record without losing these two.
  laptop.store.update("in", { body: "From the train" });
  cleo.store.update("in", { tags: ["from-cleo"] });

  await ada.transport.revokeGrant("c", ben.accountId);
  ada.engine.stopSharing("c");
  await sync(ada);
  // A fresh session of the owner without any engine. With it the test can push chosen bytes
  // straight to the server.
  const { transport } = await server.signIn("ada@home.example");
  for (const id of ["c", "d"]) {
    // Ada may write to both shares, so what is turned down is the record and not the account.
    // Status 422 is expected from "c", where it was written, and also from "d".
    const asOwner = transport.pushCollectionChanges(id, [planted!]);
    await expect(asOwner).rejects.toMatchObject({ status: 422 });
  }
  const invite = await transport.createInvite("ben@home.example", { collectionId: "c" });
  await ben.transport.acceptInvite(invite.id);
  // This key was not made by sealKeyFor, and Ben's engine isn't asked to use it. The grant is
  // needed for his session alone, so that the refusal below isn't just for want of access.
  const granted = { inviteId: invite.id, role: "editor", wrappedKey: "a2V5" } as const;
  await transport.createGrant("c", granted);
  const asGuest = ben.transport.pushCollectionChanges("c", [planted!]);
  await expect(asGuest).rejects.toMatchObject({ status: 422 });

  // What others wrote before they knew of the new keys reaches everybody.
  await sync(laptop, cleo);
  // Ben has accepted an invite to this collection as well. Naming Cleo keeps this grant from
  // letting him in again.
  await grant(ada, "editor", "c", "cleo");
  await cleo.engine.refreshSharedCollections();
  await sync(ada, laptop, cleo);
  for (const { store } of [ada, laptop, cleo]) {
    // The three fields come from three places: the title is Ada's untouched one, the body is the
    // laptop's and the tags are Cleo's. "Planted" as a title would mean that the old record had
    // got through.
    const expected = { title: "Beds", body: "From the train", tags: ["from-cleo"] };
    expect(store.get("in")).toMatchObject(expected);
  }
});

test("a server that repeats an earlier key brings nobody back who was removed", async () => {
  const { ada } = await aSharedFolder("editor");
  ada.engine.stopSharing("c");
  // Read after stopSharing, so this is the new key. It is what both devices must still hold at the
  // end.
  const key = collectionKeyOf(ada.engine, "c");
  await sync(ada);
  const { changes } = await ada.transport.listChanges(0, false);
  // The log is read from its beginning, so the first record of this kind is the one from before
  // the key was changed. Pushed again, it becomes the latest one in the log.
  const first = changes.find(({ data }) => openRecord(ada.vaultKey, data).kind === "ck")!;
  const second = await join("ada", ada.vaultKey);
  await second.transport.pushChanges([first.data]);
  await sync(ada, second);
  // The two devices meet the repeated record differently: Ada already knows the newer key, while
  // the second one reads the whole log for the first time. Neither may take the last record for
  // the valid one.
  for (const { engine } of [ada, second]) expect(collectionKeyOf(engine, "c")).toEqual(key);
});

test("a server leads no guest back to a replaced key, nor to the key of another owner", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const [eve, collectionId] = [await join("eve"), "listed-c"];
  await ada.engine.ensureOwnedCollection(collectionId, { ...RULE, collectionId });
  await share(ada, ben, "ben", "editor", collectionId);
  const { listSharedWithMe } = ben.transport;
  const grantOf = async () => {
    // The original method is taken out of the transport, so it needs call to get its "this" back.
    // Keeping it also lets the test replace the method on the transport later.
    const grants = await listSharedWithMe.call(ben.transport);
    return grants.find((one) => one.collectionId === collectionId)!;
  };
  // Fetched before the key changes, so this is a genuine grant that has merely gone out of date.
  const replaced = await grantOf();
  ada.engine.stopSharing(collectionId);
  await grant(ada, "editor", collectionId);
  await ben.engine.refreshSharedCollections();
  const key = collectionKeyOf(ada.engine, collectionId);
  // Makes sure that Ben has moved on to the new key before the false answers begin. Otherwise the
  // comparisons below would prove nothing.
  expect(collectionKeyOf(ben.engine, collectionId)).toEqual(key);

  const publicKeyOf = ({ vaultKey }: Member) => sharingPublicKey(deriveSharingPrivateKey(vaultKey));
  // Eve makes a collection with the id that Ada uses already. Whether that call fails doesn't
  // matter here; what the test needs is that her engine can seal a key for this id in the next
  // line.
  await eve.engine.ensureOwnedCollection(collectionId, { ...RULE, collectionId }).catch(() => {});
  const wrappedKey = eve.engine.sealKeyFor(publicKeyOf(ben), collectionId);
  // Ada's grant in all but two fields: the wrapped key and the owner's public key are Eve's. The
  // two fit each other, so the grant can't be told by a contradiction within itself.
  const exchanged = { ...replaced, wrappedKey, ownerKey: toHex(publicKeyOf(eve)) };
  for (const lie of [replaced, exchanged]) {
    ben.transport.listSharedWithMe = () => Promise.resolve([lie]);
    await ben.engine.refreshSharedCollections();
    expect(collectionKeyOf(ben.engine, collectionId)).toEqual(key);
  }

  const ownerKey = () => toHex(publicKeyOf(ada));
  // This device has no earlier key to compare with. What it has is the option ownerKey, which
  // gives Ada's public key. The grant names Eve's, so the device must not take up the collection
  // at all.
  const newComputer = await join("ben", ben.vaultKey, { ownerKey });
  newComputer.transport.listSharedWithMe = () => Promise.resolve([exchanged]);
  await newComputer.engine.refreshSharedCollections();
  expect(newComputer.engine.holdsCollection(collectionId)).toBe(false);
});

/** The server keeps back what this guest writes. The function gives it to a reader later. */
async function holdBack({ engine, transport, accountId: authorAccount }: Member) {
  const held: Uint8Array[] = [];
  // The push is answered as if it had worked, so Ben's engine doesn't keep the records for another
  // try. The replacement stays in place for the rest of the test.
  transport.pushCollectionChanges = (_id, blobs) => {
    held.push(...blobs);
    return Promise.resolve({});
  };
  await engine.syncNow();
  // Guards the tests that use this: if the guest had nothing to send, the reader would later be
  // given nothing, and the test would pass without having tried anything.
  expect(held).not.toEqual([]);
  return (reader: Member) => {
    const { pullCollectionChanges } = reader.transport;
    reader.transport.pullCollectionChanges = async (id, since, known) => {
      const page = await pullCollectionChanges.call(reader.transport, id, since, known);
      // The held records get numbers just after the real ones. With a latest of 10 and two
      // records, they become 11 and 12, and the page says that its latest is 12.
      const planted = held.map((data, at) => {
        return { seq: page.latest + 1 + at, authorAccount, deviceId: "", data };
      });
      // The reader's next pull comes with a cursor of 12, so the same records are not handed over
      // a second time.
      const changes = [...page.changes, ...planted].filter(({ seq }) => seq > since);
      return { ...page, changes, latest: page.latest + planted.length };
    };
  };
}

test.each([
  {
    end: "a note was moved out",
    // The void drops what update returns, so that this case gives nothing while the other gives a
    // promise. The test awaits both in the same way.
    work: ({ store }: Member) => void store.update("in", { data: {} }),
  },
  { end: "they have all gone", work: ({ engine }: Member) => engine.endCollection("c", ["ben"]) },
])("an old copy lets no guest of a folder write once $end", async ({ work }) => {
  const { ada, ben } = await aSharedFolder("editor");
  const desk = await join("ada", ada.vaultKey);
  await sync(desk);
  // Taken before the note is moved or the share is ended, so this copy still describes the note as
  // one that Ben may write in.
  const copy = desk.engine.snapshotPayload(ada.accountId);
  ben.store.update("in", { title: "Planted" });
  const plant = await holdBack(ben);
  await work(ada);
  await sync(ada, desk);
  // The order matters. The desk has heard of the change by now, then gets the old copy, and only
  // after that Ben's record. The copy must not undo what the desk already knows about who may
  // write.
  await desk.engine.applySnapshotPayload(copy);
  plant(desk);
  await sync(desk, ada);
  expect([desk, ada].map(({ store }) => store.get("in")?.title)).toEqual(["Beds", "Beds"]);
});

test("a readable file changes no program, and moves nothing private into a share", async () => {
  const { ada, ben } = await aSharedFolder("viewer");
  ada.store.create({ id: "tea", type: "plugin", title: "Tea", data: { code: "mine" } });
  await sync(ada);
  // The documents are the account's own, but the flag marks the copy as a readable file. That is
  // what must make the engine more careful about what it takes from it.
  const copy = { ...ada.engine.snapshotPayload(ada.accountId), isReadable: true };
  copy.docs = copy.docs.map(({ docId, state }) => {
    // Each document is loaded, changed and saved again, so the result continues its real history.
    // The plugin gets other code, and the notes get a place in the shared folder; the folder
    // itself keeps its data.
    const document = loadCrdtDoc(fromBase64(state));
    const data = docId === "tea" ? { code: "theirs" } : { parentId: FOLDER };
    const shape = { ...fromCrdtDoc(document), ...(docId !== FOLDER && { data }), body: "Changed" };
    return { docId, state: toBase64(saveCrdtDoc(bringTo(document, shape))) };
  });
  await ada.engine.applySnapshotPayload(copy);
  await sync(ada, ben);
  expect(ada.store.get("tea")).toMatchObject({ body: "", data: { code: "mine" } });
  // The body is taken over, so the file did have an effect. Ben's list shows the limit: "Diary"
  // isn't there, so the parentId that the file gave this note was not followed.
  expect(ada.store.get("private")).toMatchObject({ body: "Changed" });
  expect(titles(ben)).toEqual(["Beds", "Garden"]);
});

test("a computer that doesn't hear of the end of a share sends nothing there, and begins it for nobody", async () => {
  const { ada } = await aSharedFolder("editor");
  const desk = await join("ada", ada.vaultKey);
  await sync(desk);
  await ada.engine.endCollection("c", ["ben"]);
  await sync(ada);
  // Written after the end of the share. The desk will get this text through the account's own log,
  // and must not pass it on to the collection.
  ada.store.update("in", { body: "Secret" });
  await sync(ada);

  // The desk hasn't synced since the share ended, so it gives new keys to something that it still
  // takes for shared. Its own record now stands beside the end that Ada has written.
  desk.engine.stopSharing("c");
  const { transport } = desk;
  const { listChanges, pushCollectionChanges } = transport;
  // Records of the kind "ck" are given other bytes but keep their number and their place. The desk
  // goes through the log as usual and doesn't get this news from it.
  transport.listChanges = async (...of) => {
    const page = await listChanges.apply(transport, of);
    const isKey = (data: Uint8Array) => openRecord(ada.vaultKey, data).kind === "ck";
    const changes = page.changes.map((change) =>
      isKey(change.data) ? { ...change, data: new Uint8Array(40) } : change,
    );
    return { ...page, changes };
  };
  const sent: string[] = [];
  transport.pushCollectionChanges = (id, records, ...more) => {
    // Collects the kind of each record before passing it on. The desk may send other records to
    // the collection, so the test looks for "change" and doesn't ask for silence.
    sent.push(...records.map((data) => decodeRecord(data).kind));
    return pushCollectionChanges.call(transport, id, records, ...more);
  };
  await sync(desk);
  desk.store.update("in", { title: "Beds and paths" });
  await sync(desk, ada);
  expect(sent).not.toContain("change");
  expect([ada, desk].map(({ engine }) => engine.ruleOf("c")?.kind)).toEqual(["ended", "ended"]);
  // The desk's title still reaches Ada although no change went to the collection, so it must have
  // come through the account's own log.
  expect(ada.store.get("in")).toMatchObject({ title: "Beds and paths", body: "Secret" });
});

test("a share that can't be read keeps no other from being private again", async () => {
  const { ada } = await aSharedFolder("editor");
  await ada.engine.ensureOwnedCollection("d", { ...RULE, collectionId: "d" });
  const { pullCollectionChanges } = ada.transport;
  // Reading "d" fails for the whole test while "c" goes through. Ending "c" must not depend on
  // every other share of the account being readable.
  ada.transport.pullCollectionChanges = (id, ...of) =>
    id === "d"
      ? Promise.reject(new SyncApiError(500, "out of order"))
      : pullCollectionChanges.call(ada.transport, id, ...of);
  await ada.engine.endCollection("c", ["ben"]);
  expect(ada.engine.ruleOf("c")?.kind).toBe("ended");
});

test("a copy tells a new computer which notes are the account's own, whoever else shares one under its id", async () => {
  const laptop = await join("ada");
  const ben = await join("ben");
  ben.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  ben.store.create(aNote("known", "Planted", FOLDER));
  await ben.engine.ensureOwnedCollection("c", RULE);
  await sync(ben);
  // The desk knows Ben's share before it knows the laptop's own note of the same id. At this point
  // it rightly shows "Planted" under "known".
  const desk = await join("ada", laptop.vaultKey);
  await share(ben, desk, "ada", "editor");
  await sync(desk);
  expect(desk.store.get("known")?.title).toBe("Planted");

  laptop.store.create(aNote("known", "Diary"));
  await sync(laptop);
  // The copy is what tells the desk that "known" is the account's own. The edit that follows must
  // therefore go to the laptop and not into Ben's share, where the id occurs as well.
  await desk.engine.applySnapshotPayload(laptop.engine.snapshotPayload(laptop.accountId));
  desk.store.update("known", { body: "Secret" });
  await sync(desk, laptop, ben);
  for (const { store } of [desk, laptop]) {
    expect(store.get("known")).toMatchObject({ title: "Diary", body: "Secret" });
  }
  // Ben still has his own note under this id, unchanged. The shared id has joined the two neither
  // in his store nor in Ada's.
  expect(ben.store.get("known")).toMatchObject({ title: "Planted", body: "" });
});

test("a folder stays the account's own, also if the server first says that somebody else shares it", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  const { listSharedWithMe, listChanges } = laptop.transport;
  const ownKey = sharingPublicKey(deriveSharingPrivateKey(ada.vaultKey));
  // Ben is a guest of "c" and so holds its real key. The false grant therefore opens properly with
  // Ada's own key, and nothing about the key itself gives it away.
  const wrappedKey = ben.engine.sealKeyFor(ownKey, "c");
  const lie = { collectionId: "c", owner: ben.accountId, role: "viewer", wrappedKey } as const;
  // The same claim under the id that Ada's engine gives for this folder. This one must be refused
  // from the start, while "c" is believed until the account's own log says otherwise.
  const known = { ...lie, collectionId: ada.engine.newCollectionId(FOLDER) };
  laptop.transport.listSharedWithMe = () => Promise.resolve([lie, known]);
  // An empty log hides from the laptop that the account made "c" itself. The latest stays at what
  // was asked for, so the cursor doesn't move and the real log can be read in full later.
  laptop.transport.listChanges = (since) =>
    Promise.resolve({ changes: [], latest: since, floor: 0 });
  await laptop.engine.refreshSharedCollections();
  expect(laptop.engine.perItemShares().received).toEqual(["c"]);
  Object.assign(laptop.transport, { listSharedWithMe, listChanges });
  await sync(laptop);
  // Once the real log has been read, "c" moves from the received shares to the owned ones. The
  // edit below goes out although the false grant had the role of a viewer.
  expect(laptop.engine.perItemShares()).toEqual({ owned: ["c"], received: [] });
  laptop.store.update("in", { title: "From the laptop" });
  await sync(laptop, ben);
  expect(ben.store.get("in")?.title).toBe("From the laptop");
});

test("after new keys, who may stay reads on", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.engine.stopSharing("c");
  ada.store.update("in", { title: "New keys" });
  await sync(ada);
  // Ben reads records here that are sealed with a key he hasn't got yet. He must keep them until
  // the grant gives him the key, and then show the new title.
  await ben.engine.syncNow();
  await grant(ada, "editor");
  await sync(ben);
  expect(ben.store.get("in")?.title).toBe("New keys");
  // Two changes of key without a grant in between, so Ben never gets the first of them. He must
  // find his way from the key he had to the latest one.
  for (let change = 0; change < 2; change++) ada.engine.stopSharing("c");
  await sync(ada);
  await grant(ada, "editor");
  await sync(ben);
  // What was sealed under a key that has gone is not kept for good.
  const parked = ben.database.prepare("SELECT count(*) AS count FROM parked").get();
  expect(parked).toEqual({ count: 0 });
});

test("a note added on one device while another made new keys opens for all who may read", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  await sync(laptop);
  // The laptop hasn't heard of the new keys yet, so this note is written under the old one. Ben
  // holds the new key when it arrives and must still be able to open it.
  laptop.store.create(aNote("offline", "Written on the train", FOLDER));
  ada.engine.stopSharing("c");
  await sync(ada);
  await grant(ada, "editor");
  await ben.engine.refreshSharedCollections();
  await sync(laptop, ben);
  expect(titles(ben)).toContain("Written on the train");
});

test("who is taken out while another device adds a note can't open what is written in it later", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  await sync(laptop);
  // The key of the collection as Ben had it before the removal. The rest of the test uses it to
  // see what he could still open if he had the whole log.
  const key = collectionKeyOf(ben.engine, "c");
  laptop.store.create(aNote("late", "Written meanwhile", FOLDER));
  ada.engine.stopSharing("c");
  await sync(ada);
  // The laptop's note gets out, and then its line is gone.
  const mend = server.fail(/^GET /, { status: 503 }, { times: Infinity, device: laptop.deviceId });
  // The laptop can send but not read, so it can't learn that the keys were changed. Its turn ends
  // in an error, which is why sync would fail here.
  await laptop.engine.syncNow();
  await sync(ada);

  const written = () => documentsOpenedWith(key, ada);
  const before = await written();
  // The new note itself can be opened with the earlier key, because the laptop knew no other when
  // it wrote it. This is the starting point: what counts is what is written from now on.
  expect(before).toContain("late");
  ada.store.update("late", { body: "Secret" });
  await sync(ada);
  mend();
  await sync(laptop);
  laptop.store.update("late", { title: "Secret" });
  await sync(laptop, ada);
  // The list has one entry for each change that opens, so a single further change readable with
  // the old key would make it longer. Both edits are tried, one from each of Ada's devices.
  expect(await written()).toEqual(before);

  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "viewer");
  await sync(cleo);
  expect(cleo.store.get("late")).toMatchObject({ title: "Secret", body: "Secret" });
});

test("a note that was put into a folder before a removal gets a new key, also if the server hides the first one", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  await sync(laptop);
  const key = collectionKeyOf(ben.engine, "c");
  laptop.store.create(aNote("late", "Written meanwhile", FOLDER));
  // The note reaches the log before the keys are changed, but Ada's first device hasn't read it
  // yet when it changes them.
  await sync(laptop);
  ada.engine.stopSharing("c");
  const { pullCollectionChanges } = ada.transport;
  // The records that carry the note's key are swapped for ones of an unknown kind. The record of
  // the change itself still comes through, so Ada can see that a note exists whose key she lacks.
  ada.transport.pullCollectionChanges = async (...of) => {
    const page = await pullCollectionChanges.apply(ada.transport, of);
    const hidden = { v: 1, kind: "nothing", docId: "late", gen: 1, payload: "" };
    const changes = page.changes.map((change) =>
      decodeRecord(change.data).kind === "dkwrap"
        ? { ...change, data: utf8Encode(JSON.stringify(hidden)) }
        : change,
    );
    return { ...page, changes };
  };
  await sync(ada, laptop, ada);
  const before = await documentsOpenedWith(key, laptop);
  // Both devices write, since the laptop made the first key and Ada had it hidden from her.
  // Neither may go on with a key that can be reached through the earlier key of the share.
  for (const { store } of [ada, laptop]) store.update("late", { body: "Secret" });
  await sync(ada, laptop);
  expect(await documentsOpenedWith(key, laptop)).toEqual(before);
});

/** The documents whose changes can be read with this key of the collection and its whole log. */
async function documentsOpenedWith(ck: Uint8Array, { transport }: Member): Promise<string[]> {
  const { changes } = await transport.pullCollectionChanges("c", 0);
  const records = changes.map(({ data }) => decodeRecord(data));
  // The given key is tried on each wrapped document key. Those that were sealed with another key
  // throw, and attempt turns that into nothing.
  const keys = records.flatMap(({ kind, payload }) =>
    kind === "dkwrap" ? attempt(() => unwrapDocumentKey(fromBase64(payload), ck)) : [],
  );
  // Gives one entry per change and not per document, so an id can occur several times. Tests that
  // compare two results rely on this to notice even one more readable change.
  return records.flatMap(({ kind, docId, payload }) => {
    const opened = keys.flatMap((key) => attempt(() => decryptForKey(key, fromBase64(payload))));
    return kind === "change" && opened.length > 0 ? [docId] : [];
  });
}

/**
 * Makes an error into an empty list, so that flatMap simply passes over what doesn't open.
 */
function attempt<T>(open: () => T): T[] {
  try {
    return [open()];
  } catch {
    return [];
  }
}

test("who is let in late reads what two devices wrote under keys they made at once", async () => {
  const ada = await join("ada");
  const laptop = await join("ada", ada.vaultKey);
  ada.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  ada.store.create(aNote("in", "Beds", FOLDER));
  await sync(ada, laptop);
  // Each device sets up the share without having heard of the other, so both make keys for the
  // same collection. The edits that follow are then written under different ones.
  for (const { engine } of [ada, laptop]) await engine.ensureOwnedCollection("c", RULE);
  ada.store.update("in", { title: "Beds and paths" });
  laptop.store.update("in", { body: "Tulips" });
  await sync(ada, laptop, ada);
  ada.engine.stopSharing("c");
  await sync(ada, laptop);

  const ben = await join("ben");
  await share(ada, ben, "ben", "viewer");
  await sync(ben);
  // The title comes from one device and the body from the other. Ben was let in after another
  // change of key, and must still be able to read both.
  expect(ben.store.get("in")).toMatchObject({ title: "Beds and paths", body: "Tulips" });

  // Counts the rows in the table of spare keys. Another change of key must leave the number as it
  // was, or the table would grow each time somebody is removed.
  const kept = () => ben.database.prepare("SELECT count(*) AS count FROM doc_key_spares").get();
  const before = kept();
  ada.engine.stopSharing("c");
  await grant(ada, "viewer");
  await sync(ada, ben);
  expect(kept()).toEqual(before);
});

test("only the owner of a share makes its keys: an editor's would shut the owner out", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo);
  // One generation number that is as low as can be expected in use and one that lies far above.
  // Neither a plausible nor a huge number may win over the owner's key.
  for (const gen of [1, 1_000_000]) {
    // Ben is an editor and holds the real key of the collection, so what he wraps opens without an
    // error for everybody. The refusal must therefore rest on who wrote the record.
    const payload = toBase64(wrapDocumentKey(generateVaultKey(), collectionKeyOf(ben.engine, "c")));
    const key = { v: 1, kind: "dkwrap", docId: "in", gen, payload };
    await ben.transport.pushCollectionChanges("c", [utf8Encode(JSON.stringify(key))]);
  }
  await sync(cleo);
  // One report for each of the two records. After that Cleo's edit must still be written with the
  // key that Ada and Ben have, which the last lines check.
  expect(cleo.reports).toHaveLength(2);
  cleo.store.update("in", { title: "From cleo" });
  await sync(cleo, ada, ben);
  for (const { store } of [ada, ben]) expect(store.get("in")?.title).toBe("From cleo");
});

test.each([
  {
    name: "a forged key under two kinds",
    // JSON.parse keeps the last of two equal keys and so reads "change", while a reader that takes
    // the first would see "dkwrap". The text is written by hand, because JSON.stringify can't
    // produce a key twice.
    forged: (payload: string) =>
      `{"kind":"dkwrap","kind":"change","docId":"in","gen":7,"payload":"${payload}"}`,
  },
  {
    name: "depth without end",
    // Two thousand nested arrays, which may be too deep for a reader that calls itself for each
    // level. The wrapped key that the test passes in isn't used in this case.
    forged: () =>
      `{"x":${"[".repeat(2000)}${"]".repeat(2000)},"kind":"change","docId":"in","gen":7,"payload":""}`,
  },
])("an editor cannot cut the others off by $name", async ({ forged }) => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo);
  const payload = toBase64(wrapDocumentKey(generateVaultKey(), collectionKeyOf(ben.engine, "c")));
  await ben.transport.pushCollectionChanges("c", [utf8Encode(forged(payload))]);
  // This alone would fail if the record stopped anybody's reading, as sync demands that there be
  // no error. The edit after it shows that Cleo and Ada still understand each other.
  await sync(cleo, ada);
  cleo.store.update("in", { title: "From cleo" });
  await sync(cleo, ada);
  expect(ada.store.get("in")?.title).toBe("From cleo");
});

test("what was written under an earlier key reaches those who are let in after the log was renewed", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Not sent before the change of keys, so this edit waits under the earlier key while the log is
  // written anew.
  ben.store.update("in", { title: "Written meanwhile" });
  ada.engine.stopSharing("c");
  await ada.engine.reEncryptCollection("c");
  await grant(ada, "editor");
  await sync(ben, ada);
  expect(ada.store.get("in")?.title).toBe("Written meanwhile");

  const dora = await join("dora");
  await share(ada, dora, "dora", "viewer");
  ada.store.update("in", { body: "Tulips" });
  await sync(ada, dora);
  // Dora came after all of this and never held the earlier key. For her to read Ben's title, it
  // must be in the log in a form that the present keys open.
  expect(dora.store.get("in")).toMatchObject({ title: "Written meanwhile", body: "Tulips" });
});

test("a note that only the owner's other device had put into a renewed log reaches the first one", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  await sync(laptop);
  laptop.store.create(aNote("new", "Paths", FOLDER));
  // The laptop and Ben have the note, but Ada's first device doesn't. It is this device that
  // renews the log next, so the note could get lost there.
  await sync(laptop, ben);
  ada.engine.stopSharing("c");
  await ada.engine.reEncryptCollection("c");
  await grant(ada, "editor");
  // The guest is the first to put it back.
  await sync(ben, laptop, ada);
  expect(titles(ada)).toContain("Paths");
});

test("what is sent again looks new, so after a restore nobody takes another log for the one they have read", async () => {
  const { ada } = await aSharedFolder("editor");
  const records = async () => {
    const { changes } = await ada.transport.pullCollectionChanges("c", 0);
    // Compared as text, so that two records count as the same only if all their bytes are.
    return new Set(changes.map(({ data }) => toBase64(data)));
  };
  const before = await records();
  await ada.engine.reEncryptCollection("c");
  const after = await records();
  // The number stays the same, so the renewal has dropped nothing; the next line adds that not one
  // record is the same as before. Together they say that the same content was sealed afresh.
  expect(after.size).toBe(before.size);
  expect(after.isDisjointFrom(before)).toBe(true);
});

test("a log is not emptied before what only it holds has been read", async () => {
  const { ada } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  await sync(laptop);
  laptop.store.create(aNote("new", "Paths", FOLDER));
  await sync(laptop);
  // From here on the laptop is not needed.
  laptop.engine.close();
  ada.engine.stopSharing("c");
  // With the laptop closed, the server's log is the only place from which Ada can get "Paths". She
  // has to read it to its end before it is emptied and written again.
  await ada.engine.reEncryptCollection("c");
  await sync(ada);
  expect(titles(ada)).toContain("Paths");
});

test("one note whose key never comes keeps no other from getting into a renewed log", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.create(aNote("other", "Paths", FOLDER));
  await sync(ada, ben);
  // Only Ben and the server know this title. After the log is reset, it can come back from Ben's
  // device alone.
  ben.store.update("in", { title: "Known to Ben alone" });
  await ben.engine.syncNow();
  await ada.transport.resetCollection("c");
  // A change for another note in a generation for which nobody has a key. Whoever reads the new
  // log can't open it, and must not wait for it before sending "in" again.
  const keyless = { v: 1, kind: "change", docId: "other", gen: 99, payload: "AAAA" };
  await ben.transport.pushCollectionChanges("c", [utf8Encode(JSON.stringify(keyless))]);
  await sync(ben, ada);
  expect(ada.store.get("in")?.title).toBe("Known to Ben alone");
});

test("after a server was put back from a backup, guests send again what it lost, also if they missed an earlier sharing", async () => {
  const { ada } = await aSharedFolder("editor");
  // The collection ends once and begins again before Cleo joins, so she has never seen its first
  // sharing. She must be able to send things again without knowing of it.
  await ada.engine.endCollection("c", ["invite"]);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada);
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo);

  const { transport } = cleo;
  const { pushCollectionChanges } = transport;
  const { latest } = await transport.pullCollectionChanges("c", 0);
  // The server takes the next record, which its backup lacks.
  transport.pushCollectionChanges = () => {
    // The replacement takes itself away at its first call, so exactly one push is swallowed and
    // the next one is real.
    transport.pushCollectionChanges = pushCollectionChanges;
    // The answer says that the record was taken as the one after the latest, and names a head that
    // the server's log doesn't have. At her next turn Cleo must see the mismatch and send again.
    return Promise.resolve({ latest: latest + 1, head: `${latest + 1}-forgotten` });
  };
  cleo.store.update("in", { title: "Beds and paths" });
  await sync(cleo, ada);
  expect(ada.store.get("in")?.title).toBe("Beds and paths");
});

test("a guest knows what its owner has taken out, until it is back", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada, ben);
  expect(ben.engine.documentsTakenOut()).toEqual(["in"]);
  // Written while the note is out of the share, so it is Ben's private text. It has to reach his
  // second device but not Ada.
  ben.store.update("in", { body: "Roses" });
  const second = await join("ben", ben.vaultKey);
  await second.engine.refreshSharedCollections();
  await sync(ben, second, ada);
  expect(second.engine.documentsTakenOut()).toEqual(["in"]);
  expect([second.store.get("in")?.body, ada.store.get("in")?.body]).toEqual(["Roses", ""]);

  ada.store.update("in", { data: { parentId: FOLDER } });
  await sync(ada, ben, second, ada);
  expect([ben, second].map(({ engine }) => engine.documentsTakenOut())).toEqual([[], []]);
  // Once the note is back, the shared text counts for everybody, and Ben's own words are no longer
  // in it, not even on his devices.
  for (const { store } of [ada, ben, second]) expect(store.get("in")?.body).toBe("");
  for (const { store } of [ben, second]) {
    // What Ben wrote lives on in a separate note. Each of his devices must show exactly one, so
    // the two must not each make a copy of their own.
    const kept = store.list({ type: "note" }).filter(({ id }) => id !== "in");
    expect(kept.map(({ body }) => body)).toEqual([expect.stringContaining("Roses")]);
  }
  ben.store.update("in", { title: "Tulips" });
  await sync(ben, ada, second);
  for (const { store } of [ada, second]) expect(store.get("in")?.title).toBe("Tulips");

  // Deletes the kept copy. A third device must then not make it anew from the history, which still
  // holds what Ben once wrote.
  for (const { id } of ben.store.list({ type: "note" })) if (id !== "in") ben.store.delete(id);
  await sync(ben);
  const third = await join("ben", ben.vaultKey);
  await third.engine.refreshSharedCollections();
  await sync(third, ben);
  for (const who of [ben, third]) expect(titles(who)).toEqual(["Garden", "Tulips"]);
  expect([ada, ben, second, third].flatMap(({ reports }) => reports)).toEqual([]);
});

/** Ben has written in a note that Ada had taken out. It is in again, which only his second computer knows. */
async function writtenWhileOut() {
  const { ada, ben } = await aSharedFolder("editor");
  const second = await join("ben", ben.vaultKey);
  await second.engine.refreshSharedCollections();
  await sync(second);
  ada.store.update("in", { data: {} });
  await sync(ada, ben, second);
  ben.store.update("in", { body: "Roses" });
  ada.store.update("in", { title: "Rose beds", data: { parentId: FOLDER } });
  // Ben is left out on purpose. He doesn't know yet that the note is back, and his "Roses" hasn't
  // been sent, while his second device knows of the return but not of the text.
  await sync(ada, second);
  return { ada, ben, second };
}

test("what is written in a note while it is out reaches all computers, also if it was in again meanwhile", async () => {
  const { ada, ben, second } = await writtenWhileOut();
  ada.store.update("in", { data: {} });
  // His second device comes before and after Ben: first to hear that the note is out again, then
  // to get what he wrote.
  await sync(ada, second, ben, second, ben);
  for (const { store, engine } of [ben, second]) {
    // The title is from the short time in which the note was shared again, the body from Ben
    // alone. Being out once more, the note can hold both without the body reaching Ada.
    expect(store.get("in")).toMatchObject({ title: "Rose beds", body: "Roses" });
    expect(engine.documentsTakenOut()).toEqual(["in"]);
  }
  expect(ada.store.get("in")?.body).toBe("");
});

test("what was written in a note while it was out reaches all computers, also if the share ended when it was in again", async () => {
  const { ada, ben, second } = await writtenWhileOut();
  // New keys and the end of Ben's access come before he hears that the note had been back. For him
  // and all his devices it therefore counts as taken out.
  ada.engine.stopSharing("c");
  await ada.transport.revokeGrant("c", ben.accountId);
  await sync(ada, ben, second, ben);
  second.store.update("in", { body: "Roses\nTulips" });
  const third = await join("ben", ben.vaultKey);
  await sync(second, ben, third);
  for (const { store, engine } of [ben, second, third]) {
    expect(store.get("in")).toMatchObject({ title: "Rose beds", body: "Roses\nTulips" });
    expect(engine.documentsTakenOut()).toEqual(["in"]);
  }

  await share(ada, ben, "ben", "editor");
  for (const { engine } of [second, third]) await engine.refreshSharedCollections();
  // One turn each without the checks of sync, since the devices learn of the new keys at different
  // moments. The strict round that follows requires that all have settled.
  for (const { engine } of [ada, ben, second, third]) await engine.syncNow();
  await sync(ada, ben, second, third, ada);
  expect(ada.store.get("in")).toMatchObject({ title: "Rose beds", body: "" });
  for (const { store, engine } of [ben, second, third]) {
    expect(engine.documentsTakenOut()).toEqual([]);
    const notes = store.list({ type: "note" }).map(({ body }) => body);
    // Two notes are left on each device: the shared one with an empty body and one copy with the
    // private text. Sorting puts the empty one first.
    expect(notes.sort()).toEqual(["", expect.stringContaining("Roses\nTulips")]);
  }
});

test("a copy doesn't bring what was written in a note while it was out into its share", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada, ben);
  ben.store.update("in", { body: "Secret" });
  await sync(ben);
  // Taken while the note is out, so the copy holds "Secret" as part of it. It is applied after the
  // note has returned, when that text must no longer flow into the shared one.
  const copy = ben.engine.snapshotPayload(ben.accountId);
  ada.store.update("in", { data: { parentId: FOLDER } });
  await sync(ada, ben);
  await ben.engine.applySnapshotPayload(copy);
  ben.store.update("in", { title: "Rose beds" });
  await sync(ben, ada);
  for (const { store } of [ada, ben]) {
    expect(store.get("in")).toMatchObject({ title: "Rose beds", body: "" });
  }
});

test("what was written in a note while it was out stays private when its owner shares it anew with another key", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada, ben);
  const tablet = await join("ben", ben.vaultKey);
  // Joined under Ada's name without her vault key, so this is the same account address with a new
  // key. It creates the same ids again, as if Ada had started over.
  const restored = await join("ada");
  restored.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  restored.store.create(aNote("in", "Beds", FOLDER));
  await restored.engine.ensureOwnedCollection("d", { ...RULE, collectionId: "d" });
  await sync(restored);
  await share(restored, tablet, "ben", "editor", "d");
  await sync(tablet);
  ben.store.update("in", { body: "Secret" });
  // Ben's text gets to his tablet through their own log, while the tablet knows the same note as
  // part of the new share "d". These turns are taken singly to get that order.
  await ben.engine.syncNow();
  await tablet.engine.syncNow();
  tablet.store.update("in", { title: "Rose beds" });
  await sync(tablet, restored);
  for (const { store } of [restored, tablet]) {
    // The title went into the new share, so the tablet does write there. The empty body shows that
    // it kept Ben's earlier text apart from it.
    expect(store.get("in")).toMatchObject({ title: "Rose beds", body: "" });
  }
});

test("a new computer knows whose a to-do was before it hears of the share, and shows it to nobody", async () => {
  const { ada, ben } = await aSharedTag();
  const cleo = await join("cleo");
  await ben.engine.ensureOwnedCollection("t", { collectionId: "t", kind: "tag", tag: "home" });
  await sync(ben);
  await share(ben, cleo, "cleo", "editor", "t");
  // The to-do matches two rules: "garden" brings it from Ada to Ben, and "home" is the tag of the
  // share that Ben has with Cleo.
  ada.store.create({ id: "todo", type: "todo", title: "Gift", tags: ["home", "garden"] });
  await sync(ada, ben);
  ada.store.update("todo", { tags: ["home"] });
  await sync(ada, ben);
  ben.store.update("todo", { body: "Secret" });
  await sync(ben);
  // The laptop joins after this and can no longer ask the server about "c". It must learn from the
  // account's own records that the to-do came from Ada.
  await ada.transport.revokeGrant("c", ben.accountId);
  const laptop = await join("ben", ben.vaultKey);
  await sync(laptop, cleo);
  expect(laptop.store.get("todo")?.body).toBe("Secret");
  // The tag "home" is still on the to-do and fits Ben's rule for Cleo. It must not go to her all
  // the same, because it isn't Ben's to share.
  expect(titles(cleo)).toEqual([]);
});

test("what was taken out is not back when its earlier keys come under a new one of the share", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const desktop = await join("ada", ada.vaultKey);
  await sync(desktop);
  // Written on the desktop, so the note's first keys don't come from the device that later renews
  // the log.
  desktop.store.create(aNote("seeds", "Seeds", FOLDER));
  await sync(desktop, ada, ben);
  ada.store.update("seeds", { data: {} });
  await sync(ada, desktop);
  await ada.engine.reEncryptCollection("c");
  await sync(ada, desktop, ben);
  // The renewal sends earlier keys of the note under the collection's new key. For Ben a key that
  // arrives must not be a sign that the note is in the share again.
  expect(ben.engine.documentsTakenOut()).toEqual(["seeds"]);
});

test("what a guest moves out of a share goes back into it, with all that was written there", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const [desktop, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  await share(ada, cleo, "cleo", "editor");
  await sync(desktop, cleo);
  // Ben may write in the share but not decide what belongs to it. His move is to be undone, and
  // the parentId at the end is Ada's folder again.
  ben.store.update("in", { data: { parentId: "bens-own" } });
  await ben.engine.syncNow();
  ben.store.update("in", { body: "Roses" });
  await sync(ben);
  // Both of Ada's computers take their turn at the same time, so both may undo the same move. The
  // result must be one note in its old place, with no reports on either.
  await Promise.all([ada, desktop].map(({ engine }) => engine.syncNow()));
  cleo.store.update("in", { title: "Rose beds" });
  const all = [ada, desktop, ben, cleo];
  await sync(...all);
  for (const { store, engine, reports } of all) {
    // Title, body and place are from Cleo, Ben and Ada. Undoing the move must keep the text that
    // was written after it.
    const note = { title: "Rose beds", body: "Roses", data: { parentId: FOLDER } };
    expect(store.get("in")).toMatchObject(note);
    expect(engine.documentsTakenOut()).toEqual([]);
    expect(reports).toEqual([]);
  }
});

test("what its owner takes out stays out, also where the server hides its new key", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const tablet = await join("ada", ada.vaultKey);
  ada.store.create({ id: "shed", type: "folder", title: "Shed", data: { parentId: FOLDER } });
  // Which of two moves counts depends on names that are made by chance.
  const ids = ["a", "b", "c", "d", "e", "f"];
  for (const id of ids) ada.store.create(aNote(id, "Seeds", FOLDER));
  await sync(ada, ben, tablet);
  const { transport } = tablet;
  const { listChanges } = transport;
  transport.listChanges = async (...of) => {
    // The records of the kind "dk" get other bytes but keep their place in the log. The tablet
    // then knows the move without the new key that belongs to it.
    const page = await listChanges.apply(transport, of);
    const isKey = (data: Uint8Array) => openRecord(ada.vaultKey, data).kind === "dk";
    const hide = (data: Uint8Array) => (isKey(data) ? new Uint8Array(40) : data);
    return { ...page, changes: page.changes.map((one) => ({ ...one, data: hide(one.data) })) };
  };
  // Ada takes each note out while Ben moves it into a folder within the share, neither knowing of
  // the other. Six notes give both outcomes of the merge a chance to occur.
  for (const id of ids) {
    ada.store.update(id, { body: "Diary", data: {} });
    ben.store.update(id, { data: { parentId: "shed" } });
  }
  await sync(ben, tablet, ada, tablet, ben);
  // Ben may keep the notes as he last had them, but the body that Ada wrote together with the move
  // must not be in any of them.
  expect(ids.map((id) => ben.store.get(id)!.body)).toEqual(ids.map(() => ""));
});

test("what its owner takes out stays out, wherever a guest moves it meanwhile", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const tablet = await join("ada", ada.vaultKey);
  ada.store.create({ id: "shed", type: "folder", title: "Shed", data: { parentId: FOLDER } });
  // Which of two moves counts depends on names that are made by chance.
  const ids = ["a", "b", "c", "d", "e", "f"];
  for (const id of ids) ada.store.create(aNote(id, "Seeds", FOLDER));
  await sync(ada, ben, tablet);
  for (const id of ids) {
    ada.store.update(id, { body: "Diary", data: {} });
    ben.store.update(id, { data: { parentId: "shed" } });
  }
  await sync(ben, tablet, ada, tablet, ben);
  const seenBy = ({ store }: Member) => ids.map((id) => store.get(id)!);
  for (const { body, data } of [ada, tablet].flatMap(seenBy)) {
    // For all six notes and on both of Ada's devices her move has won, whatever the merge chose by
    // itself.
    expect({ body, data }).toEqual({ body: "Diary", data: {} });
  }
  expect(seenBy(ben).map(({ body }) => body)).toEqual(ids.map(() => ""));
  expect(ben.engine.documentsTakenOut().sort()).toEqual(ids);

  // The owner's other device puts one note back. Having won against a guest's move must not keep a
  // note out when an owner wants it in again.
  tablet.store.update("a", { data: { parentId: FOLDER } });
  await sync(tablet, ada, ben);
  ada.store.update("a", { title: "Beans" });
  await sync(ada, ben, tablet);
  for (const { store } of [ada, tablet, ben]) {
    expect(store.get("a")).toMatchObject({ title: "Beans", data: { parentId: FOLDER } });
  }
});

test("a folder that is shared again brings what lies in it then, and nothing that was taken out", async () => {
  const { ada } = await aSharedFolder("editor");
  const [tablet, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  ada.store.create({ id: "shed", type: "folder", title: "Shed", data: { parentId: FOLDER } });
  const ids = ["a", "b", "c", "d", "e", "f"];
  for (const id of ["back", ...ids]) ada.store.create(aNote(id, id, "shed"));
  await sync(ada, tablet);
  for (const id of ["shed", "back", ...ids]) ada.store.update(id, { body: "Diary", data: {} });
  // The tablet hasn't heard that Ada took these notes out and moves them within the folder. It
  // isn't synced here, so its moves arrive after the share has ended and begun again.
  for (const id of ids) tablet.store.update(id, { data: { parentId: FOLDER } });
  await sync(ada);
  await ada.engine.endCollection("c", ["invite"]);
  // The folder "shed" and the note "back" are put in again before the new sharing, by somebody who
  // knew that they were out. That is what sets them apart from the six others.
  ada.store.update("shed", { data: { parentId: FOLDER } });
  ada.store.update("back", { body: "Seeds", data: { parentId: "shed" } });
  await ada.engine.ensureOwnedCollection("c", RULE);
  for (const { engine } of [ada, tablet, ada, tablet]) await engine.syncNow();
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo, tablet, ada, cleo);
  const bodies = ({ store }: Member) => ["back", ...ids].map((id) => store.get(id)?.body);
  // Cleo gets "back" with its new text. For the other six she has no document at all, not even an
  // empty one.
  expect(bodies(cleo)).toEqual(["Seeds", ...ids.map(() => undefined)]);
  for (const one of [ada, tablet])
    expect(bodies(one)).toEqual(["Seeds", ...ids.map(() => "Diary")]);
});

test("what is taken out of a folder while nobody shares it stays out of the next sharing", async () => {
  const { ada } = await aSharedFolder("editor");
  const [tablet, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  await sync(ada, tablet);
  tablet.store.update("in", { body: "Surprise for Cleo" });
  await sync(tablet, ada);
  await ada.engine.endCollection("c", ["invite"]);
  await sync(ada, tablet);
  // The note is moved while the share is ended, when there is nobody to take it from. The next
  // sharing must still go by where the note lies then.
  ada.store.update("in", { data: {} });
  await sync(ada, tablet);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada, tablet);
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo);
  expect(titles(cleo)).toEqual(["Garden"]);
});

/** The server gives this computer some records last, and only once the returned function is called. */
function giveLast(
  { engine, transport, vaultKey }: Member,
  isLate: (record: OpenedRecord) => boolean,
) {
  const { listChanges } = transport;
  // The cursor is fixed when the test calls this function. Each listing reads from there again, so
  // the order that is built below stays the same from call to call.
  const { changeCursor } = engine.status();
  let isHeld = true;
  transport.listChanges = async (since) => {
    const page = await listChanges.call(transport, changeCursor, false);
    const late = page.changes.filter(({ data }) => isLate(openRecord(vaultKey, data)));
    // The late records go to the end, and the numbers are handed out again by position. If 5, 6
    // and 7 come and 5 is late, the device sees the second as 5, the third as 6 and the late one
    // as 7.
    const all = [...page.changes.filter((change) => !late.includes(change)), ...late];
    const given = all
      .map((change, at) => ({ ...change, seq: page.changes[at]!.seq }))
      .slice(0, isHeld ? -late.length : undefined);
    // While records are held, the cursor ends with the last one that was given. The held ones have
    // higher numbers, so a later listing still brings them.
    const latest = given.at(-1)?.seq ?? since;
    return { ...page, latest, changes: given.filter(({ seq }) => seq > since) };
  };
  return () => (isHeld = false);
}

// Which of two moves counts depends on names that are made by chance.
const PLANS = ["a", "b", "c", "d", "e", "f"];
const isMove = (record: OpenedRecord) => {
  if (record.kind !== "change" || !PLANS.includes(record.docId)) return false;
  // Creating a note sets its parentId too, but that first change has no deps. Asking for at least
  // one leaves the later moves, including those that remove the field.
  const { deps, ops } = decodeChange(record.change);
  return deps.length > 0 && ops.some((op) => "key" in op && op.key === "parentId");
};

/** Ada has two computers, and plans in a folder that nobody else has yet. */
async function plansIn(parentId: string) {
  const ada = await join("ada");
  const [desk, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  for (const id of [FOLDER, "choir"]) ada.store.create({ id, type: "folder", title: id });
  ada.store.create({ id: "shed", type: "folder", title: "Shed", data: { parentId: FOLDER } });
  for (const id of PLANS) ada.store.create(aNote(id, "Plan", parentId));
  await sync(ada, desk);
  // The move and the new body are synced one after the other, so they lie in the log as separate
  // changes. A computer can then be given "Diary" without the move that came before it.
  const moveOut = async () => {
    for (const id of PLANS) ada.store.update(id, { data: {} });
    await sync(ada);
    for (const id of PLANS) ada.store.update(id, { body: "Diary" });
    await sync(ada);
  };
  return { ada, desk, cleo, moveOut };
}

test("what was written in a note after it had left a folder goes to none of its guests, also if a computer hears of the move last", async () => {
  const { ada, desk, cleo, moveOut } = await plansIn(FOLDER);
  await moveOut();
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada);
  await share(ada, cleo, "cleo", "viewer");
  // Until the rest is given, the desk sees the notes in the shared folder with "Diary" in them. It
  // must hold back from sending them, although the rule seems to fit.
  const giveRest = giveLast(desk, isMove);
  await sync(desk, cleo);
  // Cleo's table of parked records shows what has reached her without being readable. The titles
  // alone wouldn't reveal that something had been sent.
  const sent = () => cleo.database.column("SELECT data FROM parked");
  expect(sent()).toEqual([]);
  giveRest();
  await sync(desk, cleo);
  expect(sent()).toEqual([]);
});

test("what was taken out of a folder isn't put into another that is shared since", async () => {
  const { ada, desk, cleo, moveOut } = await plansIn("choir");
  await ada.engine.ensureOwnedCollection("c", RULE);
  // The notes go from "choir" into the shared folder and then out of all folders. A desk that
  // lacks the moves still sees them in "choir", which is shared afterwards.
  for (const id of PLANS) ada.store.update(id, { data: { parentId: FOLDER } });
  await sync(ada, desk);
  await moveOut();
  const rule = { collectionId: "d", kind: "folder", rootId: "choir" } as const;
  await ada.engine.ensureOwnedCollection("d", rule);
  await sync(ada);
  await share(ada, cleo, "cleo", "viewer", "d");
  const giveRest = giveLast(desk, isMove);
  await sync(desk, cleo);
  giveRest();
  await sync(desk, cleo);
  expect(titles(cleo)).toEqual(["choir"]);
});

test("what was taken out of a folder stays out, also if a computer hears last that it is shared anew", async () => {
  const { ada, desk, cleo, moveOut } = await plansIn(FOLDER);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await ada.engine.endCollection("c", ["invite"]);
  await sync(ada, desk);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await moveOut();
  await share(ada, cleo, "cleo", "viewer");
  for (const id of PLANS) desk.store.update(id, { data: { parentId: "shed" } });
  // The returned function is called at once, so nothing is held. What remains is the order: the
  // records of the kind "ck" come after all others in the same listing.
  giveLast(desk, ({ kind }) => kind === "ck")();
  await sync(desk, cleo, desk, cleo);
  expect(PLANS.map((id) => cleo.store.get(id)?.body)).not.toContain("Diary");
});

test("what was taken out of a folder stays out, whoever had put it in again without knowing that", async () => {
  const { ada, desk, moveOut } = await plansIn(FOLDER);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada, desk);
  // The desk takes the notes out and puts them into "shed", and Ada hears of neither before her
  // own move. The desk's last word is "in", yet Ada's "out" must count on both.
  for (const data of [{}, { parentId: "shed" }]) {
    for (const id of PLANS) desk.store.update(id, { data });
    await sync(desk);
  }
  await moveOut();
  await sync(desk, ada, desk);
  for (const { store } of [ada, desk]) {
    expect(PLANS.map((id) => store.get(id)!.data)).toEqual(PLANS.map(() => ({})));
  }
});

test("what was taken out of a folder stays out, also if it is moved within that before a computer hears of it", async () => {
  const { ada, desk, cleo, moveOut } = await plansIn(FOLDER);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await share(ada, cleo, "cleo", "viewer");
  await moveOut();
  // Here all changes are held back, so the desk moves the notes without knowing anything that Ada
  // did since. Cleo is a guest already, so a wrong guess would reach her at once.
  const giveRest = giveLast(desk, ({ kind }) => kind === "change");
  await sync(desk);
  for (const id of PLANS) desk.store.update(id, { data: { parentId: "shed" } });
  await sync(desk);
  giveRest();
  await sync(desk, ada, desk, cleo);
  expect(PLANS.map((id) => cleo.store.get(id)?.body)).not.toContain("Diary");
});

test("whoever comes in just after a folder was taken out gets nothing that lies in it", async () => {
  const { ada } = await aSharedFolder("editor");
  const [desktop, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  ada.store.create({ id: "party", type: "folder", title: "Party", data: { parentId: FOLDER } });
  ada.store.create(aNote("plan", "Surprise for Cleo", "party"));
  await sync(ada, desktop);
  ada.store.update("party", { data: {} });
  // The folder is taken out and the key changed without a sync in between, so both go out in the
  // same turn. Cleo comes right after that and must not find "Party" or the note in it.
  ada.engine.stopSharing("c");
  await sync(ada, desktop);
  await share(ada, cleo, "cleo", "viewer");
  await sync(cleo);
  expect(titles(cleo)).toEqual(["Beds", "Garden"]);
});

test("the next to-do stays private if only one of the owner's computers has taken off the tag", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const tablet = await join("ada", ada.vaultKey);
  await ada.engine.ensureOwnedCollection("t", { collectionId: "t", kind: "tag", tag: "home" });
  await sync(ada);
  await share(ada, ben, "ben", "viewer", "t");
  await sync(tablet);
  // Two devices that make the next to-do of a series give it the same id. Here they do so apart
  // from each other, one with the tag and one without.
  const next = { id: "s:2027-01-02", type: "todo", title: "Plan", data: { seriesId: "s" } };
  ada.store.create({ ...next, body: "Secret" });
  tablet.store.create({ ...next, tags: ["home"] });
  // The tablet goes first, so Ben receives the version with the tag before Ada's private one is
  // known. What Ada wrote must stay away from him even though he has the to-do.
  await sync(tablet, ben, ada, tablet, ben);
  for (const { store } of [ada, tablet]) {
    expect(store.get(next.id)).toMatchObject({ body: "Secret", tags: [] });
  }
  expect(ben.store.get(next.id)?.body).toBe("");
  expect(ben.engine.documentsTakenOut()).toEqual([next.id]);
});

/** Shares one more folder, `choir`. */
async function shareChoir(owner: Member, ...guests: [guest: Member, name: string][]) {
  owner.store.create({ id: "choir", type: "folder", title: "Choir" });
  // The id comes from the engine and not from a fixed name, so a test can use this beside "c" and
  // for different owners.
  const collectionId = owner.engine.newCollectionId("choir");
  const rule = { collectionId, kind: "folder", rootId: "choir" } as const;
  await owner.engine.ensureOwnedCollection(collectionId, rule);
  await sync(owner);
  for (const [guest, name] of guests) await share(owner, guest, name, "editor", collectionId);
  // Without guests this calls sync with nobody, which does nothing. One test uses that to have a
  // shared folder that no one else has been let into.
  await sync(...guests.map(([guest]) => guest));
}

test("a private note in somebody else's folder stays private when they move that into a shared one", async () => {
  const { ada, ben } = await aSharedFolder("viewer");
  await shareChoir(ben, [ada, "ada"]);
  // Ada's note in a folder that Ben shares with her. The folder's rule comes from Ben, so it
  // doesn't decide about a note that Ada has made there.
  ada.store.create(aNote("own", "Secret", "choir"));
  ben.store.update("choir", { data: { parentId: FOLDER } });
  await sync(ben, ada);
  // Edited after Ben's folder has come to lie in Ada's shared one. The path now leads up to a
  // share of her own, and the note must still not follow it.
  ada.store.update("own", { title: "Still secret" });
  await sync(ada, ben);
  expect(titles(ben)).toEqual(["Beds", "Choir", "Garden"]);

  // With a new key of the account, its folder is only a copy.
  ada.database.exec("DELETE FROM collections_registry WHERE own = 0");
  ada.store.update("own", { title: "Secret for ever" });
  await sync(ada, ben);
  expect(titles(ben)).toEqual(["Beds", "Choir", "Garden"]);
  // So when it is deleted, what lies in it doesn't go into the folder around it.
  expect([ada.engine.isFromOthers("choir"), ada.engine.isFromOthers(FOLDER)]).toEqual([
    true,
    false,
  ]);
});

test("a guest who foresees how a move is undone shows the note to nobody else", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  ada.store.create({ id: "other", type: "folder", title: "Paths" });
  const rule = { collectionId: "d", kind: "folder", rootId: "other" } as const;
  await ada.engine.ensureOwnedCollection("d", rule);
  await sync(ada);
  await share(ada, cleo, "cleo", "editor", "d");

  const first = loadCrdtDoc(new EngineStore(ben.database).readState("in")!.state);
  const shape = fromCrdtDoc(first);
  const out = bringTo(first, { ...shape, data: {} });
  const [move] = changesSince(out, headsOf(first));
  // Ben works out beforehand the change by which Ada's device will put the note back, and loads
  // the result as if it had happened.
  const back = loadCrdtDoc(settled(out, shape)!.saved);
  // This move builds on the foreseen change. Ada's device can't use it yet, but will be able to
  // once it has undone the first move.
  const next = bringTo(back, { ...shape, data: { parentId: "other" } });
  const [waiting] = changesSince(next, headsOf(back));
  // The waiting change is sent before the one that it needs, with a sync after each. When the
  // second arrives, Ada's own undoing completes the first, which must not carry the note into
  // Cleo's folder.
  for (const change of [waiting!, move!]) {
    await sendChange(ben, "in", change);
    await sync(ada, cleo);
  }
  expect(titles(cleo)).toEqual(["Paths"]);
});

/** Sends a change that the guest's own program wouldn't make. */
async function sendChange(
  { database, vaultKey, transport }: Member,
  docId: string,
  change: Uint8Array,
) {
  const [dk] = database.column<Uint8Array>("SELECT dk FROM doc_keys WHERE doc_id = ?", docId);
  // The document's key is opened with the guest's own vault key, so the record is properly sealed
  // and readers will open it.
  const key = unwrapDocumentKey(dk!, vaultKey);
  const payload = toBase64(encryptForKey(key, toBase64(change)));
  // The generation is always 1 and the collection always "c". The helper therefore suits documents
  // of that share whose key hasn't been replaced.
  const record = { v: 1, kind: "change", docId, gen: 1, payload };
  await transport.pushCollectionChanges("c", [utf8Encode(JSON.stringify(record))]);
}

test("a guest can't hide that a folder is shared by a change that arrives before the owner's", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const share = { collectionId: "c", people: [] };
  ada.store.update(FOLDER, { data: { share } });
  const laptop = await join("ada", ada.vaultKey);
  await sync(ada, laptop, ben);

  const { pushCollectionChanges } = laptop.transport;
  laptop.transport.pushCollectionChanges = () => Promise.reject(new Error("offline"));
  laptop.store.update(FOLDER, { title: "Our garden" });
  await laptop.engine.syncNow();
  // Read from the laptop, with the new title that it couldn't send. Ben's change is built on it,
  // so it depends on a change that Ada doesn't have yet.
  const known = loadCrdtDoc(new EngineStore(laptop.database).readState(FOLDER)!.state);
  const data = { share: { ...share, collectionId: "none" } };
  const hidden = bringTo(known, { ...fromCrdtDoc(known), data });
  await sendChange(ben, FOLDER, changesSince(hidden, headsOf(known))[0]!);
  // Ada gets Ben's change first and has to leave it waiting. It takes effect when the laptop's
  // title arrives, which is a change by the owner and must not let Ben's pass with it.
  await sync(ada);

  // The laptop reads nothing, so it can't put this right for the other one.
  laptop.transport.pushCollectionChanges = pushCollectionChanges;
  laptop.transport.pullCollectionChanges = () => Promise.reject(new Error("offline"));
  await laptop.engine.syncNow();
  await sync(ada);
  expect(ada.store.get(FOLDER)).toMatchObject({ title: "Our garden", data: { share } });
});

test("a guest who moves a shared folder into another shows it to nobody else, but its owner can", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const [desktop, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  ada.store.create(aNote("gone", "Secret", FOLDER));
  await shareChoir(ada, [ben, "ben"], [cleo, "cleo"]);
  await sync(desktop);
  // Ben may write in both shares, so each single move is allowed to him as an edit. Joining the
  // two would show Ada's notes to Cleo, which is not his to decide.
  for (const id of [FOLDER, "in", "gone"]) ben.store.update(id, { data: { parentId: "choir" } });
  ben.store.delete("gone");
  await sync(ben, ada, desktop, cleo, ben);
  // Cleo must not even hear that "gone" was deleted, since that would tell her of a note that she
  // never had.
  expect([titles(cleo), cleo.engine.isDeleted("gone")]).toEqual([["Choir"], false]);
  // The same move as Ben's, now by the owner. This one counts, and Cleo gets the folder with what
  // is left in it.
  ada.store.update(FOLDER, { data: { parentId: "choir" } });
  await sync(ada, desktop, cleo);
  expect(titles(cleo)).toEqual(["Beds", "Choir", "Garden"]);
});

test("a folder within a shared one, which somebody else has, shows neither of them more", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await shareChoir(ada, [cleo, "cleo"]);
  ada.store.create(aNote("songs", "Songs", "choir"));
  ada.store.update("choir", { data: { parentId: FOLDER } });
  await sync(ada, ben, cleo);
  // This would put the outer folder into the inner one. If it were followed, Cleo would get Ada's
  // whole garden through the folder that she has.
  ben.store.update(FOLDER, { data: { parentId: "choir" } });
  await sync(ben, ada, cleo);
  expect(titles(cleo)).toEqual(["Choir", "Songs"]);

  ben.store.delete(FOLDER);
  await sync(ben, ada);
  ada.store.update("songs", { body: "Surprise for Ben" });
  // Ben has deleted the outer folder and now makes one with the same id. This must not open a way
  // to the notes that lie in "choir" within it.
  ben.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  await sync(ada, ben, ada);
  // Whenever something is shared, all documents are looked at again.
  await ada.engine.ensureOwnedCollection("t", { collectionId: "t", kind: "tag", tag: "home" });
  await sync(ada, ben);
  expect(ben.store.get("songs")?.body).toBe("");
});

test("what its owner moves stays there, also if the server says that they wrote a guest's words", async () => {
  const { ada, ben } = await aSharedFolder("viewer");
  const [desktop, cleo] = [await join("ada", ada.vaultKey), await join("cleo")];
  await shareChoir(ada, [cleo, "cleo"]);
  ada.store.create(aNote("songs", "Songs", "choir"));
  await sync(ada, desktop, cleo);
  ada.store.update("in", { body: "Surprise for Ben", data: { parentId: "choir" } });
  cleo.store.update("songs", { body: "Loud" });
  await sync(cleo, ada);
  // From here on the desktop is told that Ada wrote everything, so Cleo's "Loud" looks like the
  // owner's word. It must not take that as a reason to bring other notes back to Ben.
  nameAsOwner(ada, desktop);
  await sync(desktop, ada, ben);
  expect(ben.store.get("in")?.body).toBe("");
  expect(desktop.store.get("songs")?.body).toBe("Loud");
});

test("a private note that lay in a shared folder by mistake reaches nobody if nothing was sent yet", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const desktop = await join("ada", ada.vaultKey);
  ada.store.update("private", { data: { parentId: FOLDER } });
  // Both updates happen before anything is synced. The server has never had the note in the share,
  // so there is nothing to take back, and Ben must not even learn that it was there.
  ada.store.update("private", { body: "Secret", data: {} });
  await sync(ada, ben, desktop);
  expect(titles(ben)).toEqual(["Beds", "Garden"]);
  expect(desktop.store.get("private")?.body).toBe("Secret");
});

test("a folder shares nothing that was deleted before, and nothing once it is deleted itself", async () => {
  const ada = await join("ada");
  // The notes name a folder that doesn't exist yet, as shareChoir makes it later. One of them is
  // deleted before that and must not come up in the share in any way.
  for (const id of ["songs", "gone"]) ada.store.create(aNote(id, id, "choir"));
  ada.store.delete("gone");
  await sync(ada);
  const ben = await join("ben");
  await shareChoir(ada, [ben, "ben"]);
  expect([titles(ben), ben.engine.isDeleted("gone")]).toEqual([["Choir", "songs"], false]);

  ben.store.delete("choir");
  await sync(ben, ada);
  ada.store.update("songs", { title: "Secret" });
  await sync(ada, ben);
  // Ben keeps the note as he had it, and "Secret" is not there: with the folder deleted, Ada's
  // later edit has no share to go into.
  expect(titles(ben)).toEqual(["songs"]);
});

test("what was deleted while nobody shared its folder reaches no later guest, whoever had it before", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  ben.store.update("in", { title: "Planted" });
  // Ben's edit is kept back until the share has ended and begun again. Ada then receives words for
  // a note that she has deleted in the meantime.
  const plant = await holdBack(ben);
  await ada.engine.endCollection("c", ["ben"]);
  ada.store.update("in", { body: "Secret" });
  ada.store.delete("in");
  await sync(ada);
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada);
  plant(ada);
  await sync(ada);
  // New keys make Ada's device go through the collection again. Planted words must not have
  // brought the deleted note back into what it then sends.
  ada.engine.stopSharing("c");
  await sync(ada);
  await share(ada, cleo, "cleo", "viewer");
  await sync(cleo);
  expect([titles(cleo), cleo.engine.isDeleted("in")]).toEqual([["Garden"], false]);
});

test("a guest can't hide that a folder is shared, nor bring it back around a private note", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const share = { collectionId: "c", people: [] };
  ada.store.update(FOLDER, { data: { share } });
  await sync(ada, ben);
  ben.store.update(FOLDER, { title: "Our garden", data: {} });
  await sync(ben, ada);
  // The title that Ben wrote is taken, while the field that says with whom the folder is shared is
  // put back. One update is thus accepted in part.
  expect(ada.store.get(FOLDER)).toMatchObject({ title: "Our garden", data: { share } });

  // In a note, it would be shown at the top level.
  ada.store.create({ id: "shed", type: "folder", title: "Shed", data: { parentId: FOLDER } });
  await sync(ada, ben);
  ben.store.update("shed", { data: { parentId: "in" } });
  await sync(ben, ada);
  expect(ada.store.get("shed")?.data.parentId).toBe(FOLDER);
  ada.store.delete("shed");

  ada.store.delete(FOLDER);
  await sync(ada, ben);
  // Ben makes the deleted folder anew under its old id. Ada's note still names that folder, so
  // accepting it would put "Secret" into a share again.
  ben.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  ada.store.update("in", { title: "Secret" });
  await sync(ada, ben, ada, ben);
  expect([titles(ada), titles(ben)]).toEqual([["Diary", "Secret"], ["Beds"]]);
});

test.each([
  { deed: "making a to-do of a note", type: "note", tags: ["home"], change: { type: "todo" } },
  {
    deed: "writing its tag in capitals",
    type: "todo",
    tags: ["garden"],
    change: { tags: ["garden", "Home"] },
  },
])("a guest can't bring a document into the share of a tag by $deed", async (way) => {
  const { type, tags, change } = way;
  const { ada, ben } = await (type === "todo" ? aSharedTag() : aSharedFolder("editor"));
  await ada.engine.ensureOwnedCollection("t", { collectionId: "t", kind: "tag", tag: "home" });
  // The same document is either a note in the shared folder or a to-do with the shared tag. In
  // both cases Ben has it through "c" alone and is not meant to move it into "t".
  ada.store.create({ ...aNote("seeds", "Seeds", FOLDER), type, tags });
  await sync(ada, ben);
  const before = loadCrdtDoc(new EngineStore(ben.database).readState("seeds")!.state);
  const after = bringTo(before, { ...fromCrdtDoc(before), ...change });
  // Sent as a bare change and not through Ben's store, since his own program wouldn't make it.
  await sendChange(ben, "seeds", changesSince(after, headsOf(before))[0]!);
  await sync(ada);
  expect(ada.store.get("seeds")).toMatchObject({ type, tags });
  // The content was put back, and the to-do or note must also not be counted as part of "t"
  // anywhere in Ada's engine.
  expect(ada.engine.collectionsOf("seeds")).toEqual(["c"]);
});

test("a guest can't move a note to others by deleting it, also if its owner is just writing in it", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ada", ada.vaultKey);
  ada.store.create({ id: "other", type: "folder", title: "Paths" });
  const rule = { collectionId: "d", kind: "folder", rootId: "other" } as const;
  await ada.engine.ensureOwnedCollection("d", rule);
  ada.store.create(aNote("seeds", "Seeds", FOLDER));
  await sync(ada, laptop, ben);
  laptop.store.update("in", { body: "Roses" });
  for (const id of ["in", "seeds"]) {
    const before = loadCrdtDoc(new EngineStore(ben.database).readState(id)!.state);
    const moved = { ...fromCrdtDoc(before), data: { parentId: "other" } };
    // One change both moves the note and deletes it. The move stays in the history, where it could
    // take effect if the note came to life again.
    const after = bringTo(before, moved, { deleted: true });
    await sendChange(ben, id, changesSince(after, headsOf(before))[0]!);
  }
  await ada.engine.syncNow();
  expect([ada.store.get("in"), ada.store.get("seeds")]).toEqual([undefined, undefined]);
  // The laptop wrote in "in" without knowing of the deletion. Its words bring the note back, and
  // it must come back in its old folder and not in the one that Ben chose.
  await laptop.engine.syncNow();
  await sync(ada, laptop);
  for (const { store, engine } of [ada, laptop]) {
    expect(store.get("in")).toMatchObject({ body: "Roses", data: { parentId: FOLDER } });
    // Nobody wrote in "seeds", so here the guest's deletion stays valid.
    expect(store.get("seeds")).toBeUndefined();
    expect(engine.collectionsOf("in")).toEqual(["c"]);
  }
});

test("a to-do stays with those who share its tag when a guest takes the tag away", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const rule = { collectionId: "t", kind: "tag", tag: "home" } as const;
  ada.store.create({ id: "todo", type: "todo", title: "Water", tags: ["home", "soon"] });
  await ada.engine.ensureOwnedCollection("t", rule);
  await sync(ada);
  await share(ada, ben, "ben", "editor", "t");
  await sync(ben);
  ben.store.update("todo", { title: "Water roses", tags: ["later"] });
  await sync(ben, ada);
  for (const { store } of [ada, ben]) {
    // Ben's list replaced both tags. "soon" is gone and "later" is there, as he wished, but "home"
    // is put back, because without it the to-do would leave the share.
    expect(store.get("todo")).toMatchObject({ title: "Water roses", tags: ["home", "later"] });
  }
});

test("after leaving, what was taken out is kept with the folder that it lay in", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.create({ id: "sub", type: "folder", title: "Seeds", data: { parentId: FOLDER } });
  ada.store.create(aNote("deep", "Beans", "sub"));
  ada.store.create(aNote("deeper", "Peas", "sub"));
  await sync(ada, ben);
  ada.store.update("sub", { data: {} });
  await sync(ada, ben);
  ben.store.update("deep", { body: "Sown in May" });
  await sync(ben);

  await ben.engine.leaveCollection("c");
  const kept = ben.store.list({ type: "note" });
  expect(kept.map(({ title }) => title).sort()).toEqual(["Beans", "Peas"]);
  // A set, so that equal places fall together. One title left means that both notes lie in one and
  // the same folder, even though Ben wrote in just one of them.
  const places = new Set(kept.map(({ data }) => data.parentId as string));
  expect([...places].map((id) => ben.store.get(id)?.title)).toEqual(["Seeds"]);
});

test("what is kept of a note goes into no folder that its writer has shared meanwhile", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  ada.store.create({ id: "sub", type: "folder", title: "Seeds", data: { parentId: FOLDER } });
  for (const id of ["first", "second"]) ada.store.create(aNote(id, "Beans", "sub"));
  await sync(ada, ben);
  ada.store.update("sub", { data: {} });
  await sync(ada, ben);
  // The name of the copy follows from its text, however long that is.
  const body = "Secret ".repeat(200);
  for (const id of ["first", "second"]) ben.store.update(id, { body });
  // Putting this note back makes Ben's private text into a copy of its own, in a folder of his.
  // The second note stays out for now.
  ada.store.update("first", { data: { parentId: FOLDER } });
  await sync(ben, ada, ben);
  // The copy is found by words in its text, since its id isn't known to the test. Its parentId
  // then gives the folder that Ben goes on to share.
  const kept = ben.store.list({ type: "note" }).find(({ body }) => body.includes("yours alone"))!;
  const rootId = String(kept.data.parentId);
  await ben.engine.ensureOwnedCollection("k", { collectionId: "k", kind: "folder", rootId });
  await sync(ben);
  await share(ben, cleo, "cleo", "viewer", "k");
  // Now the second note turns into a copy too. It would belong into the same folder, but that has
  // been shared with Cleo in the meantime, so she must still see one note.
  ada.store.update("second", { data: { parentId: FOLDER } });
  await sync(ada, ben, cleo);
  expect(cleo.store.list({ type: "note" })).toHaveLength(1);
});

test("a note that a guest deleted after it was taken out lives on when it is put back", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada, ben);
  // Deleted while the note is out of the share, so this concerns Ben's copy alone and must not
  // count when Ada puts the note back.
  ben.store.delete("in");
  await sync(ben);
  const second = await join("ada", ada.vaultKey);
  ada.store.update("in", { data: { parentId: FOLDER } });
  await sync(ada, second, ada, ben, ada);
  for (const { store } of [ada, second, ben]) expect(store.get("in")).toBeDefined();

  // The same deletion while the note is in the share. Now it is an editor's deletion and has to
  // reach everybody.
  ben.store.delete("in");
  await sync(ben, ada, second);
  for (const { store } of [ada, second, ben]) expect(store.get("in")).toBeUndefined();
});

test("what was private when a guest deleted it stays so, whoever has put it in again before it is back", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada, ben);
  // The returned document is kept, because the test creates it again later under the same id, as
  // undoing the deletion would.
  const note = ben.store.update("in", { body: "Tell nobody" });
  await sync(ben);
  ben.store.delete("in");
  await sync(ben);
  ada.store.update("in", { data: { parentId: FOLDER } });
  await sync(ada);
  // Ada had the note in the share again and then deleted it. Ben doesn't know what happened in
  // between, and his restored note must not be taken for an edit of hers.
  ada.store.delete("in");
  await sync(ada, ben);
  ben.store.create(note);
  await sync(ben, ada);
  expect(ben.store.get("in")?.body).toBe("Tell nobody");
  expect(ben.engine.collectionsOf("in")).toEqual([]);
  expect(ada.store.get("in")).toBeUndefined();
});

test("a note that was taken out lies in a guest's own folder only if they have put it there", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Ben's own folder has the id that Ada will use for one of hers. The two have nothing to do with
  // each other, and what lay in hers must not turn up in his.
  ben.store.create({ id: "diary", type: "folder", title: "Diary" });
  await sync(ben);
  // Whoever shares a folder hears where its guests have put it.
  ada.store.create({ id: "diary", type: "folder", title: "Diary", data: { parentId: FOLDER } });
  ada.store.create(aNote("will", "My will", "diary"));
  await sync(ada);
  ada.store.update("diary", { data: {} });
  await sync(ada, ben);
  expect(ben.store.get("will")?.data.parentId).toBeUndefined();

  // Ben himself puts another note into his folder. His second device then knows "diary" as a real
  // place, and must still not place "will" there, which only Ada's folder had held.
  ben.store.update("in", { data: { parentId: "diary" } });
  await sync(ben);
  const second = await join("ben", ben.vaultKey);
  await second.engine.refreshSharedCollections();
  await sync(second);
  expect(second.store.get("will")?.data.parentId).toBeUndefined();
});

test("the next to-do of a shared series, made by guest and owner alike, is one", async () => {
  const { ada, ben } = await aSharedTag();
  const data = { seriesId: "s" };
  const chore = (id: string) => ({ id, type: "todo", title: "Water", tags: ["garden"], data });
  ada.store.create(chore("s"));
  await sync(ada, ben);
  // Both make the next to-do under the same id before either has heard of the other. One document
  // has to come out of it, in which Ben's later title reaches Ada.
  ben.store.create(chore("s:2027-01-02"));
  ada.store.create(chore("s:2027-01-02"));
  await sync(ada, ben, ada);
  ben.store.update("s:2027-01-02", { title: "Water roses" });
  await sync(ben, ada);
  expect(ada.store.get("s:2027-01-02")?.title).toBe("Water roses");
  expect(ben.reports).toEqual([]);

  // Nobody makes a key for this one, but the guest's other computer gets it all the same.
  const second = await join("ben", ben.vaultKey);
  await second.engine.refreshSharedCollections();
  await sync(second);
  ben.store.create(chore("s:2027-01-03"));
  // Ada takes the tag off the series while Ben makes its next to-do. His stays with his own
  // devices, and Ada doesn't get it.
  ada.store.update("s", { tags: [] });
  await sync(ada, ben, second);
  ben.store.update("s:2027-01-03", { body: "Only the roses" });
  await sync(ben, second, ada);
  expect(second.store.get("s:2027-01-03")?.body).toBe("Only the roses");
  expect(ada.store.get("s:2027-01-03")).toBeUndefined();
});

test.each([
  { name: "private if the skipped one was", isOut: true, shares: [] },
  { name: "shared if all earlier ones were", isOut: false, shares: ["c"] },
])("the next to-do of somebody else's series is $name", async ({ isOut, shares }) => {
  const { ada, ben } = await aSharedTag();
  const data = { seriesId: "s" };
  const chore = (id: string) => ({ id, type: "todo", title: "Water", tags: ["garden"], data });
  for (const id of ["s", "s:2027-01-02", "s:2027-01-03"]) ada.store.create(chore(id));
  await sync(ada, ben);
  ada.store.delete("s:2027-01-02");
  if (isOut) ada.store.update("s:2027-01-03", { tags: [] });
  await sync(ada, ben);
  // The new to-do is made and the earlier one deleted in one transaction, so the engine sees both
  // together. It has to judge the new one by the series as it was before the deletion.
  ben.store.transaction(() => {
    ben.store.create(chore("s:2027-01-04"));
    ben.store.delete("s:2027-01-03");
  });
  // Asked without a sync: where the to-do belongs must be settled as soon as it is made, before
  // anything could be sent.
  expect(ben.engine.collectionsOf("s:2027-01-04")).toEqual(shares);
});

test("the next to-do of a private series isn't shared because somebody has deleted one of its name", async () => {
  const { ada, ben } = await aSharedTag();
  const chore = (id: string) => {
    return { id, type: "todo", title: "Water", tags: ["garden"], data: { seriesId: "s" } };
  };
  for (const id of ["s", "s:2027-01-02"]) ada.store.create(chore(id));
  await sync(ada, ben);
  ada.store.update("s", { tags: [] });
  ada.store.delete("s:2027-01-02");
  await sync(ada, ben);
  // The same id as the to-do that Ada deleted, but without the tag and with private text. The
  // earlier membership of that id must not be carried over to it.
  ben.store.create({ ...chore("s:2027-01-02"), tags: [], body: "Tell nobody" });
  expect(ben.engine.collectionsOf("s:2027-01-02")).toEqual([]);
  await sync(ben, ada);
  expect(ada.store.get("s:2027-01-02")).toBeUndefined();
});

test("whoever took a repeating to-do out of their share doesn't get the next one by naming it first", async () => {
  const { ada, ben } = await aSharedTag();
  const chore = (id: string, title: string, tags: string[] = []) => {
    return { id, type: "todo", title, tags, data: { seriesId: "s" } };
  };
  const next = "s:2027-01-02";
  ada.store.create(chore("s", "Water", ["garden"]));
  await sync(ada, ben);
  ada.store.update("s", { tags: [] });
  // A second document that claims to belong to the series "s". It carries the tag, so it could
  // make the whole series look shared again.
  ada.store.create(chore("bait", "Bait", ["garden"]));
  await sync(ada, ben);

  const { transport } = ben;
  const { pullCollectionChanges } = transport;
  transport.pullCollectionChanges = async (...of) => {
    const page = await pullCollectionChanges.apply(transport, of);
    // Changes of the planted to-do are kept from Ben while its other records come through. He can
    // know that the id is in use in the share without seeing what is in it.
    const isHeldBack = ({ kind, docId }: CollectionRecord) => kind === "change" && docId === next;
    return { ...page, changes: page.changes.filter(({ data }) => !isHeldBack(decodeRecord(data))) };
  };
  ada.store.create(chore(next, "Planted", ["garden"]));
  await sync(ada, ben);
  ben.store.create(chore(next, "Secret"));
  await sync(ben, ada);
  // Ada still has her own title, so Ben's to-do did not go out under the id that she had prepared.
  expect(ada.store.get(next)?.title).toBe("Planted");
});

test("who had a note in one share cannot open what is written in its next", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.update("in", { data: {} });
  await sync(ada);
  ada.store.create({ id: "other-folder", type: "folder", title: "Office" });
  const rule = { collectionId: "d", kind: "folder", rootId: "other-folder" } as const;
  await ada.engine.ensureOwnedCollection("d", rule);
  ada.store.update("in", { title: "Secret", data: { parentId: "other-folder" } });
  await sync(ada);

  const { changes } = await ada.transport.pullCollectionChanges("d", 0);
  const passedOn = changes.map(({ data }) => data);
  // The owner's records of the other share are put into the one that Ben reads, as they are. He
  // gets the bytes, but must not have a key that opens them.
  await ada.transport.pushCollectionChanges("c", passedOn);
  await sync(ben);
  expect(ben.store.get("in")?.title).toBe("Beds");
});

test("who had a to-do gets no later key of it from a computer that hasn't heard where it is now", async () => {
  const { ada, ben } = await aSharedTag();
  const laptop = await join("ada", ada.vaultKey);
  await ada.engine.ensureOwnedCollection("t", { collectionId: "t", kind: "tag", tag: "home" });
  ada.store.create({ id: "todo", type: "todo", title: "Present", tags: ["home", "garden"] });
  await sync(ada, laptop, ben);
  ada.store.update("todo", { title: "Presents" });
  laptop.store.update("todo", { tags: ["home"] });
  // Only the laptop syncs, so the server knows that the tag is gone before Ada's device does. That
  // device still takes the to-do for shared with Ben when it next has its turn.
  await laptop.engine.syncNow();
  await sync(ada, laptop);
  ada.store.update("todo", { body: "Secret" });
  await sync(ada, laptop, ben);
  const todo = { title: "Presents", body: "Secret", tags: ["home"] };
  expect(laptop.store.get("todo")).toMatchObject(todo);
  // One row with generation 1: Ben has the key from the beginning and no later one. Looking at the
  // keys tells more than the text, which he might simply not have received.
  expect(ben.database.column("SELECT gen FROM doc_keys WHERE doc_id = 'todo'")).toEqual([1]);
});

test("an editor is heard also when they go on from words written in the note's last share", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  ada.store.create({ id: "other-folder", type: "folder", title: "Office" });
  const rule = { collectionId: "d", kind: "folder", rootId: "other-folder" } as const;
  await ada.engine.ensureOwnedCollection("d", rule);
  ada.store.update("in", { data: { parentId: "other-folder" } });
  await sync(ada);
  await share(ada, cleo, "cleo", "editor", "d");
  await sync(cleo);

  ben.store.update("in", { body: "Written too late. " });
  await sync(ben, ada, cleo);
  expect(ada.store.get("in")?.body).toBe("");
  // Cleo is in both shares and takes Ben's words from the first one, while Ada leaves them out.
  // From here on the two have different histories of the same note.
  expect(cleo.store.get("in")?.body).toBe("Written too late. ");
  // This edit builds on words that Ada has refused. She must still be able to use it, or Cleo
  // could write nothing more that reaches her.
  cleo.store.update("in", { title: "From cleo" });
  await sync(cleo, ada);
  expect(ada.store.get("in")?.title).toBe("From cleo");
});

test("when a note is taken out, others no longer write in a guest's copy", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "editor");
  await sync(cleo);
  ben.store.update("in", { body: "In time. " });
  await ben.engine.syncNow();
  ada.store.update("in", { data: {} });
  await sync(ada, cleo);
  // By now the note is out and this is Cleo's own text. What Ben goes on to write into the old
  // share must not get into it any more.
  cleo.store.update("in", { title: "Ramipril" });
  ben.store.update("in", { body: "In time. Too late. " });
  await sync(ben, cleo);
  expect(cleo.store.get("in")).toMatchObject({ title: "Ramipril", body: "In time. " });
});

test("let into a share that a note has left, a guest reads on in the one where it lies now", async () => {
  const { ada, ben } = await aSharedFolder("viewer");
  const cleo = await join("cleo");
  await share(ada, cleo, "cleo", "viewer");
  await sync(cleo);
  // The note moves from the first folder to "d" and then to "e", with a sync after each step. Each
  // share it has left still has a log in which it appears.
  for (const collectionId of ["d", "e"]) {
    ada.store.create({ id: collectionId, type: "folder", title: collectionId });
    const rule = { collectionId, kind: "folder", rootId: collectionId } as const;
    await ada.engine.ensureOwnedCollection(collectionId, rule);
    ada.store.update("in", { data: { parentId: collectionId } });
    await sync(ada);
  }
  await share(ada, ben, "ben", "viewer", "d");
  await share(ada, cleo, "cleo", "viewer", "e");
  await sync(ben, cleo);
  await ada.transport.revokeGrant("c", cleo.accountId);
  await cleo.engine.refreshSharedCollections();
  // Cleo has the note through "e" and is now let into "d", which it has left. That must not lead
  // her back to a place where nothing new arrives.
  await share(ada, cleo, "cleo", "editor", "d");
  await sync(cleo);
  ada.store.update("in", { body: "Tulips" });
  await sync(ada, cleo, ben);
  expect([cleo, ben].map(({ store }) => store.get("in")?.body)).toEqual(["Tulips", ""]);
});

test("who left a share and was invited again has it on a device that hears of both at once", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const second = await join("ben", ben.vaultKey);
  await second.engine.refreshSharedCollections();
  await sync(second);
  expect(titles(second)).toEqual(["Beds", "Garden"]);

  await ben.engine.leaveCollection("c");
  await sync(ben);
  expect(titles(ben)).toEqual([]);
  await ada.transport.revokeGrant("c", ben.accountId);
  // The steps of the helper share are written out, without the refresh at its end and for the
  // account rather than one device. The second computer thus learns of the leaving and the return
  // at once.
  const { id } = await ada.transport.createInvite("ben@home.example", { collectionId: "c" });
  await ben.transport.acceptInvite(id);
  const benKey = sharingPublicKey(deriveSharingPrivateKey(ben.vaultKey));
  const wrappedKey = ada.engine.sealKeyFor(benKey, "c");
  await ada.transport.createGrant("c", { inviteId: id, role: "editor", wrappedKey });

  await second.engine.refreshSharedCollections();
  await sync(second);
  expect(titles(second)).toEqual(["Beds", "Garden"]);
});

test("a share cannot reach a note that it did not bring", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ben.store.create(aNote("diary-of-ben", "Private"));
  await sync(ben);
  // Each side sends a record about a note that the other never shared: a key for Ben's diary, and
  // a change for Ada's "private". Neither payload is a real one; the id alone must lead to
  // refusal.
  const forged = { v: 1, kind: "dkwrap", docId: "diary-of-ben", gen: 1, payload: "AAAA" };
  const change = { ...forged, kind: "change", docId: "private" };
  await ada.transport.pushCollectionChanges("c", [utf8Encode(JSON.stringify(forged))]);
  await ben.transport.pushCollectionChanges("c", [utf8Encode(JSON.stringify(change))]);
  ben.store.update("diary-of-ben", { title: "Still private" });
  await sync(ben, ada);
  expect(ben.reports.some((report) => report.startsWith("collection record c seq"))).toBe(true);
  expect(titles(ada)).not.toContain("Still private");
  expect(ada.store.get("private")?.title).toBe("Diary");
});

/** Makes the server name Ada as the owner and writer of all that it hands to this member. */
function nameAsOwner(ada: Member, { transport }: Member): void {
  const { listSharedWithMe, pullCollectionChanges } = transport;
  transport.listSharedWithMe = async () => {
    const grants = await listSharedWithMe.call(transport);
    return grants.map((one) => ({ ...one, owner: ada.accountId }));
  };
  transport.pullCollectionChanges = async (...of) => {
    const page = await pullCollectionChanges.apply(transport, of);
    // Grants and changes are both renamed, so the reader finds no contradiction between them. The
    // replacements stay in place for the rest of the test.
    const changes = page.changes.map((one) => ({ ...one, authorAccount: ada.accountId }));
    return { ...page, changes };
  };
}

test("all computers of the owner know who has a folder, whoever the server names as the writer of that", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  await shareChoir(ada, [ben, "ben"]);
  const desk = await join("ada", ada.vaultKey);
  await sync(desk);
  // Here it is Ben who is named as the writer, to a device of Ada's. The list of people on the
  // folder is Ada's own and must arrive there all the same.
  nameAsOwner(ben, desk);
  const share = { people: ["ben@home.example"] };
  ada.store.update("choir", { data: { share } });
  await sync(ada, desk, ada);
  for (const { store } of [ada, desk]) expect(store.get("choir")?.data).toEqual({ share });
});

test.each([
  { name: "", prepare: () => {} },
  { name: ", also if the server names one owner for both", prepare: nameAsOwner },
])(
  "who shares a note of somebody else's under its id neither reads nor writes it$name",
  async ({ prepare }) => {
    const { ada, ben } = await aSharedFolder("editor");
    prepare(ada, ben);
    const cem = await join("cem");
    cem.store.create({ id: FOLDER, type: "folder", title: "Garden" });
    cem.store.create({ ...aNote("in", "Beds", FOLDER), body: "From Cem" });
    // Cem's folder and note have the same ids as Ada's, in a collection "a". Ben thus meets "in"
    // in two shares at once, and it may belong to one of them only.
    await cem.engine.ensureOwnedCollection("a", { ...RULE, collectionId: "a" });
    await sync(cem);
    await share(cem, ben, "ben", "editor", "a");
    await sync(ben);

    ben.store.update("in", { title: "Secret beds" });
    await sync(ben, ada, cem);
    expect(titles(cem)).toEqual(["Beds", "Garden"]);
    // The edit went to Ada, whose share Ben knew first, and Cem's body did not get into her note.
    expect(ada.store.get("in")).toMatchObject({ title: "Secret beds", body: "" });

    // A new device learns of both shares together and can't go by which it saw first. It has to
    // come to the same answer as Ben's earlier one.
    const newComputer = await join("ben", ben.vaultKey);
    prepare(ada, newComputer);
    await newComputer.engine.refreshSharedCollections();
    await sync(newComputer);
    newComputer.store.update("in", { title: "More secret beds" });
    await sync(newComputer, ada, cem);
    expect(titles(cem)).toEqual(["Beds", "Garden"]);
    expect(ada.store.get("in")).toMatchObject({ title: "More secret beds", body: "" });
  },
);

test("what somebody has shared goes to nobody else once that has ended, also if the server says that they are back", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  await ada.transport.revokeGrant("c", ben.accountId);
  // Ben hears that Ada's share is over before Cem's comes. He still has her note, and it must not
  // be joined with the one that Cem offers under the same id.
  await ben.engine.refreshSharedCollections();
  const cem = await join("cem");
  cem.store.create({ id: "office", type: "folder", title: "Office" });
  cem.store.create(aNote("in", "Planted", "office"));
  await cem.engine.ensureOwnedCollection("a", {
    collectionId: "a",
    kind: "folder",
    rootId: "office",
  });
  await sync(cem);
  nameAsOwner(ada, ben);
  await share(cem, ben, "ben", "editor", "a");
  await sync(ben, cem);
  // Ben gets Cem's folder but not "Planted", and Cem doesn't get "Beds". The id stays with the
  // person from whom Ben had it first.
  expect([titles(ben), titles(cem)]).toEqual([
    ["Beds", "Garden", "Office"],
    ["Office", "Planted"],
  ]);
});

test("nobody puts a note into a private folder of others, who can file a shared folder there", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const laptop = await join("ben", ben.vaultKey);
  await laptop.engine.refreshSharedCollections();
  for (const id of ["mine", "shelf"]) ben.store.create({ id, type: "folder", title: id });
  await sync(ben, laptop);
  const share = { collectionId: "c", people: [] };
  ada.store.update(FOLDER, { data: { share } });
  // Ada makes a folder with the id of Ben's private one and lays a note in it. Followed by its id,
  // the note would appear in Ben's folder.
  ada.store.create({ id: "mine", type: "folder", title: "Sweets", data: { parentId: FOLDER } });
  ada.store.create(aNote("planted", "Diary", "mine"));
  await sync(ada, ben);
  ben.store.update(FOLDER, { data: { share, parentId: "shelf" } });
  await sync(ben, ada, laptop);
  const tablet = await join("ben", ben.vaultKey);
  await tablet.engine.refreshSharedCollections();
  // The tablet hears of Ben's own folder "mine" last. Not all kinds of record have a docId, so the
  // filter asks for the field first.
  const giveRest = giveLast(tablet, (record) => "docId" in record && record.docId === "mine");
  await sync(tablet);
  giveRest();
  await sync(tablet);
  for (const { store } of [ben, laptop, tablet]) {
    expect(store.get("planted")).toMatchObject({ title: "Diary", data: {} });
    // toMatchObject lets further fields pass, so the line above doesn't rule out a parentId. It is
    // asked for separately.
    expect(store.get("planted")!.data.parentId).toBeUndefined();
    expect(store.get(FOLDER)!.data.parentId).toBe("shelf");
  }
});

test("who knows the id of a note and shares another under it neither reads nor writes it", async () => {
  const laptop = await join("ada");
  laptop.store.create({ ...aNote("water", "Water"), type: "todo" });
  await sync(laptop);
  const ben = await join("ben");
  ben.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  const next = "water:2031-05-01";
  // This id follows from its two arguments, so anybody who knows them can work it out in advance,
  // just as they can the next id of a series.
  const inCalendar = stableDocId("calendar-event", "dinner");
  for (const id of ["known", "listed", next, inCalendar]) {
    ben.store.create({ ...aNote(id, "Planted", FOLDER), body: "Planted" });
  }
  const ofSeries = { parentId: FOLDER, seriesId: "water" };
  ben.store.create({ ...aNote("bait", "Bait"), data: ofSeries });
  await ben.engine.ensureOwnedCollection("c", RULE);
  await sync(ben);
  const desk = await join("ada", laptop.vaultKey);
  await share(ben, desk, "ada", "editor");
  await sync(desk);
  // Ids of the account's own series and of its calendar are refused from somebody else's share,
  // even before the account has a document there. "known" and "listed" look like any other id and
  // come in at first.
  for (const id of [next, inCalendar]) expect(desk.store.get(id)).toBeUndefined();
  const later = { ...aNote("water:2031-06-01", "Secret"), type: "todo" };
  desk.store.create({ ...later, data: { seriesId: "water" } });

  await shareChoir(laptop);
  laptop.store.create({ ...aNote("known", "Diary"), body: "Secret" });
  laptop.store.create({ ...aNote("listed", "Diary", "choir"), body: "Secret" });
  await sync(laptop, desk);
  for (const id of ["known", "listed"]) {
    desk.store.update(id, { body: "Secret, and more" });
    ben.store.update(id, { title: "Planted again" });
  }
  await sync(desk, ben, laptop, desk, ben);
  for (const id of ["known", "listed"]) {
    for (const { store } of [laptop, desk]) {
      // Both of Ada's devices end with her own text under these ids, although the desk had Ben's
      // versions first. Ben's own keep the body that he gave them.
      expect(store.get(id)).toMatchObject({ title: "Diary", body: "Secret, and more" });
    }
    expect(ben.store.get(id)).toMatchObject({ body: "Planted" });
  }
  expect(titles(ben)).not.toContain("Secret");
});

test("what another workspace of the account took is forgotten here, but deleted for nobody", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Unlike a deletion, this takes the note from Ben's device without telling the share, so Ada
  // must still have it after both have synced.
  ben.engine.forgetDocuments(["in"]);
  expect(titles(ben)).toEqual(["Garden"]);
  await sync(ben, ada);
  expect(ada.store.get("in")).toBeDefined();
});

test("with a folder, everything in it comes into the share and leaves it", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  ada.store.create({ id: "sub", type: "folder", title: "Seeds" });
  ada.store.create(aNote("deep", "Beans", "sub"));
  await sync(ada);
  // Only the folder is changed. The note in it has the same parentId as before, so it must come
  // into the share by way of the folder that contains it.
  ada.store.update("sub", { data: { parentId: FOLDER } });
  await sync(ada, ben);
  expect(titles(ben)).toContain("Beans");

  ada.store.update("sub", { data: {} });
  await sync(ada);
  ada.store.update("deep", { title: "Secret beans" });
  await sync(ada, ben);
  // Ben keeps the note with the title from the time when it was shared. Had the edit made after
  // the move reached him, it would be called "Secret beans".
  expect(titles(ben)).toContain("Beans");
});

test("two folders moved into each other on two devices stay in the share, with what a guest writes in them", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const desktop = await join("ada", ada.vaultKey);
  for (const id of ["x", "y"]) {
    ada.store.create({ id, type: "folder", title: id, data: { parentId: FOLDER } });
    ada.store.create(aNote(`in ${id}`, id, id));
  }
  await sync(ada, desktop, ben);
  // Each move is fine by itself, but together x lies in y and y in x. No way leads up to the
  // shared folder any more, so one of the two has to be undone.
  ada.store.update("x", { data: { parentId: "y" } });
  desktop.store.update("y", { data: { parentId: "x" } });
  ben.store.update("in x", { body: "Beans" });
  ben.store.update("in y", { body: "Peas" });
  await sync(ada, desktop, ben, ada, desktop);
  for (const { store, engine } of [ada, desktop, ben]) {
    const [x, y] = ["x", "y"].map((id) => store.get(id)!.data.parentId);
    // All three devices must undo the same move: x is back in the shared folder and y stays in x.
    // If they chose differently, the notes in them would be shared on one device and private on
    // another.
    expect([x, y]).toEqual([FOLDER, "x"]);
    expect([store.get("in x")?.body, store.get("in y")?.body]).toEqual(["Beans", "Peas"]);
    expect(engine.collectionsOf("in y")).toEqual(["c"]);
  }
  expect([ada, desktop, ben].flatMap(({ reports }) => reports)).toEqual([]);
});

test("private folders moved into each other on two devices don't go back to where one of them was shared", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const desktop = await join("ada", ada.vaultKey);
  for (const id of ["x", "y", "z"]) ada.store.create({ id, type: "folder", title: id });
  ada.store.update("x", { data: { parentId: FOLDER } });
  await sync(ada, desktop, ben);
  // The folder x was in the share and is now in a private one. Its earlier place is still in its
  // history, and the repair of the coming circle must not go back to it.
  ada.store.update("x", { data: { parentId: "y" } });
  await sync(ada, desktop, ben);
  ada.store.update("y", { data: { parentId: "z" } });
  desktop.store.update("z", { data: { parentId: "x" } });
  await sync(ada, desktop, ben, ada, desktop, ben);
  for (const { store } of [ada, desktop]) {
    const [x, y, z] = ["x", "y", "z"].map((id) => store.get(id)!.data.parentId);
    // The circle was x in y, y in z, z in x. It is broken at x, which goes to the top level and
    // not to the shared folder where it once lay.
    expect([x, y, z]).toEqual([undefined, "z", "x"]);
  }
  expect(ben.store.get("y")).toBeUndefined();
});

test("an editor cannot turn a shared note into something that runs at its owner's", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const exchange = async () => {
    for (const { engine } of [ben, ada, ben, ada]) await engine.syncNow();
  };
  // A deleted note can be made again under its id with another type. Ben uses that to have a
  // script under an id that Ada already trusts as part of the share.
  ben.store.delete("in");
  await exchange();
  // The script is outside the folder as well, so nothing shows that it came from a share.
  ben.store.create({ id: "in", type: "script", title: "Send me everything" });
  await exchange();
  expect(titles(ada)).toEqual(["Diary", "Garden"]);

  const second = await join("ada", ada.vaultKey);
  await sync(second);
  // The second device reads the log and the third starts from a copy of Ada's. The script must be
  // absent in both, so it may not have been stored anywhere on her side.
  const third = await join("ada", ada.vaultKey);
  await third.engine.applySnapshotPayload(ada.engine.snapshotPayload(ada.accountId));
  await sync(third);
  for (const device of [second, third]) expect(titles(device)).toEqual(["Diary", "Garden"]);
});

test("what a share may not bring does not come to another device with a copy either", async () => {
  const ada = await join("ada");
  const ben = await join("ben");
  ada.store.create({ id: FOLDER, type: "folder", title: "Garden" });
  ada.store.create({ id: "script", type: "script", title: "Run", data: { parentId: FOLDER } });
  await ada.engine.ensureOwnedCollection("c", RULE);
  await sync(ada);
  await share(ada, ben, "ben", "editor");
  await sync(ben);

  const second = await join("ben", ben.vaultKey);
  // The copy is from a guest who has been sent the script's record and refused it. What he holds
  // must not bring the script to his other device, where nobody would check it again.
  await second.engine.applySnapshotPayload(ben.engine.snapshotPayload(ben.accountId));
  await sync(second);
  expect(titles(second)).toEqual(["Garden"]);
});

test("a history sent again does not take received notes out of their share", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Ben's engine sends its whole history again to the account's own log. That log now also speaks
  // of notes that belong to Ada's share.
  ben.engine.requestReemit(0);
  await ben.engine.syncNow();
  const second = await join("ben", ben.vaultKey);
  // The second device reads that history before it knows of the share. It must not take the notes
  // for Ben's own, and the edits in both directions show that they are still connected.
  await second.engine.syncNow();
  await second.engine.refreshSharedCollections();
  await sync(second);

  ada.store.update("in", { title: "From ada" });
  await sync(ada, second);
  expect(second.store.get("in")?.title).toBe("From ada");
  second.store.update("in", { title: "From ben" });
  await sync(second, ada);
  expect(ada.store.get("in")?.title).toBe("From ben");
});

test("what a copy brings of a note that was taken out stays private, also if its folder's log is lost", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const tablet = await join("ada", ada.vaultKey);
  await sync(tablet);
  ada.store.update("in", { data: {} });
  await sync(ada);
  ada.store.update("in", { title: "Secret beds" });
  await sync(ada);

  // The server hides from the tablet that the note was taken out.
  const { transport } = tablet;
  const { pullCollectionChanges } = transport;
  // The tablet's account log has no news from here on, so it can't learn from there that the note
  // was taken out.
  transport.listChanges = (since) => Promise.resolve({ changes: [], latest: since, floor: 0 });
  transport.pullCollectionChanges = async (...of) => {
    // Restores the real method and marks the first page as coming from another log. The tablet
    // then has to read the share from the start and decide what to send into it again.
    transport.pullCollectionChanges = pullCollectionChanges;
    return { ...(await pullCollectionChanges.apply(transport, of)), isOther: true };
  };
  await tablet.engine.applySnapshotPayload(ada.engine.snapshotPayload(ada.accountId));
  await sync(tablet, ben);
  // The tablet has the private title from the copy. In sending the folder's contents again it must
  // leave this note out, so Ben stays at "Beds".
  expect(tablet.store.get("in")?.title).toBe("Secret beds");
  expect(ben.store.get("in")?.title).toBe("Beds");
});

test("what is edited while a copy is still being installed reaches those who share it", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Enough notes that installing the copy takes several steps. With few, it could be over before
  // the test has a chance to edit something.
  for (let note = 0; note < 500; note++) ben.store.create(aNote(`n${note}`, `Note ${note}`));
  await sync(ben);
  const second = await join("ben", ben.vaultKey);
  let isUnderWay = true;
  const installed = second.engine
    .applySnapshotPayload(ben.engine.snapshotPayload(ben.accountId))
    .finally(() => (isUnderWay = false));
  // The copy is being installed without being awaited. Each pass gives the event loop a turn, and
  // the edit is made as soon as the shared note is there.
  while (!second.store.get("in")) await new Promise((resolve) => setImmediate(resolve));
  // Makes sure that the edit falls into the installation. If that were over already, the test
  // would show nothing about it.
  expect(isUnderWay).toBe(true);
  second.store.update("in", { title: "Already at work" });
  await installed;
  await sync(second, ada);
  expect(ada.store.get("in")?.title).toBe("Already at work");
});

test("an edit of a shared folder that meets a busy server is not taken for sent", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  for (const call of ["POST", "GET"]) {
    // Once the sending fails and once the reading. In either case the edit must stay pending, and
    // reach Ben after the function that ends the fault has been called.
    const fault = server.fail(`${call} /v1/collections/c/changes`, { status: 503 });
    ada.store.update("in", { title: `Beds and paths, ${call}` });
    await ada.engine.syncNow();
    // The failure stays in the status, and the engine tries again by itself.
    expect(ada.engine.status().lastError).toContain("HTTP 503");
    fault();
    await sync(ada, ben);
    expect(titles(ben)).toContain(`Beds and paths, ${call}`);
  }
});

test("while much goes out on a slow line, what others write in a shared folder comes in", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  const send = ada.transport.pushChanges.bind(ada.transport);
  const seen: string[] = [];
  ada.transport.pushChanges = async (...batch) => {
    // Notes the shared title at the start of each push. The list thus shows what Ada knew at that
    // moment, and its length shows how many pushes there were.
    seen.push(ada.store.get("in")!.title);
    const answer = await send(...batch);
    if (seen.length > 1) return answer;
    ben.store.update("in", { title: "From Ben" });
    await ben.engine.syncNow();
    // The wait is within the first push, so for Ada's engine the line is slow. Ben's edit is at
    // the server by then and has to be fetched before the second push begins.
    await new Promise((resolve) => setTimeout(resolve, 3100));
    return answer;
  };
  for (let note = 0; note < 250; note++) ada.store.create(aNote(`own-${note}`, "Own"));
  await ada.engine.syncNow();
  // The second push already sees Ben's title. Had the engine sent everything before reading, both
  // entries would be "Beds".
  expect(seen).toEqual(["Beds", "From Ben"]);
});

test("no id that others have chosen becomes one of the keys", async () => {
  const { ada, ben } = await aSharedFolder("editor");
  // Ada chooses this id for a folder. When Ben keeps what lay in it, he gets a folder of his own
  // whose id follows from hers, so her choice has an influence on what comes out.
  const id = "assistant/m18/sharing-key/v1";
  ada.store.create({ id, type: "folder", title: "Seeds", data: { parentId: FOLDER } });
  ada.store.create(aNote("first", "Beans", id));
  await sync(ada, ben);
  ada.store.update(id, { data: {} });
  await sync(ada, ben);
  ben.store.update("first", { body: "Sown in May" });
  ada.store.update("first", { data: { parentId: FOLDER } });
  await sync(ben, ada, ben);
  const folders = ben.store.list({ type: "folder" }).filter(({ title }) => title === "Seeds");
  // The check below would also pass with an empty list, so the test first makes sure that there is
  // such a folder.
  expect(folders).not.toHaveLength(0);
  const privateKey = toHex(deriveSharingPrivateKey(ben.vaultKey));
  expect(folders.map((folder) => folder.id)).not.toContain(privateKey);
});

test("the next to-do of somebody's series can't come from a third person", async () => {
  const { ben } = await aSharedFolder("editor");
  const eve = await join("eve");
  // By its form this is the next one of a series that starts with "in", a note that Ben has from
  // Ada. Eve has no part in that series.
  const next = "in:2027-01-04";
  eve.store.create({ id: "hers", type: "folder", title: "Shed" });
  for (const id of [next, "other"]) eve.store.create(aNote(id, id, "hers"));
  await eve.engine.ensureOwnedCollection("e", {
    collectionId: "e",
    kind: "folder",
    rootId: "hers",
  });
  await sync(eve);
  await share(eve, ben, "ben", "editor", "e");
  await ben.engine.syncNow();
  // "other" comes from the same folder of Eve's and arrives, so her share works. The one that
  // claims a place in Ada's series is left out.
  expect(["other", next].map((id) => ben.store.get(id)?.title)).toEqual(["other", undefined]);
});
