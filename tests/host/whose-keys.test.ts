// Shared things can only be opened by people whom one of the account's devices has let in. Nobody
// else can, even if they can sign in as the owner, or if the account server was restored from a
// backup in which people who were removed are still members.

import { afterAll, afterEach, expect, onTestFinished, test, vi } from "vitest";
import { fromHex, toBase64, toHex, utf8Decode, utf8Encode } from "../../main/crypto/encodings.ts";
import { wrapDocumentKey } from "../../main/crypto/envelope.ts";
import { deriveSharingPrivateKey, sharingPublicKey } from "../../main/crypto/keys.ts";
import { wrapKeyForRecipient } from "../../main/crypto/sealed-box.ts";
import { GuestList } from "../../main/sharing/guest-list.ts";
import { SyncApiError } from "../../main/sync/client/net.ts";
import type { RosterMember, WorkspaceKeys } from "../../main/sync/client/sharing-calls.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import {
  generateWorkspaceKey,
  openWorkspaceKeys,
  wrapWorkspaceKey,
} from "../../main/sync/client/workspace-keyring.ts";
import type { CollectionRecord } from "../../main/sync/engine/collection-keys.ts";
import { SyncEngine } from "../../main/sync/engine/sync-engine.ts";
import { sealChanges } from "../../main/sync/engine/partition-outbox.ts";
import { changesOf, initCrdtDoc, saveCrdtDoc } from "../../main/sync/merging/crdt-document.ts";
import { toSnapshot } from "../../main/sync/merging/crdt-shape.ts";
import { openRecord } from "../../main/sync/records/log-record.ts";
import { WorkspaceManager } from "../../main/workspaces/registry.ts";
import type { SharePerson } from "../../shared/sharing.ts";
import { eventually, peopleOf, sendKey, type Device, type Person } from "../stand-ins/device.ts";
import { startRestorableServer } from "../stand-ins/family.ts";
import { holdChangesBack } from "../stand-ins/held-changes.ts";
import { generateSharingKeyPair } from "../stand-ins/sharing-keys.ts";

/**
 * The server is started by a top-level await because its address has to be known before the host
 * module is loaded below. The one instance serves the tests of this file one after another and is
 * closed only after the last of them, while the people's devices are closed after each test.
 */
const server = await startRestorableServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * This can't be an import at the top: static imports are evaluated before the first statement of
 * the module, so the host would load before the address is set in the environment.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

const { person, close } = peopleOf(server, startHost);
afterEach(close);

/**
 * Three rounds, because what one device publishes may be an answer that another can use only on
 * its next turn. With ada and ben, Ben sees in round one what Ada has just sent, and Ada sees his
 * answer in round two. The devices take turns in the order given, so the order of the arguments
 * matters, and a device may be named twice. Nothing is checked here; callers that wait for a state
 * wrap this in eventually.
 */
async function settle(...devices: Device[]): Promise<void> {
  for (let round = 0; round < 3; round++) {
    for (const { page } of devices) {
      await page.syncNow();
      await page.sharedWorkspaceReconcile();
      await page.sharesReconcile();
    }
  }
}

/** The titles in all workspaces of this device. */
async function allTitles({ page, titles }: Device): Promise<string[]> {
  const all: string[] = [];
  for (const { id, shared } of await page.workspacesList()) {
    // A pending workspace is one that the person has accepted but into which nobody has let them
    // yet, so it is passed over and not opened.
    if (shared?.status === "pending") continue;
    // Titles are read from the open workspace, so this switches through the list and leaves the
    // device in the last one it visited. A test that writes or calls titles() afterwards has to
    // switch to the workspace it means.
    await page.workspaceSwitch(id);
    all.push(...(await titles()));
  }
  // A title found in two workspaces counts once, and sorting makes the result independent of the
  // order of the workspaces. Tests can therefore compare with a fixed list such as "Beds",
  // "Route", but can't tell from it how often a title occurs.
  return [...new Set(all)].sort();
}

/**
 * Joining takes both sides. The guest accepts first, then the owner's device has to run its
 * reconciliation to hand over the key, and only then does the guest's own reconciliation turn the
 * workspace active. The owner's device must be running, or the second wait can't succeed.
 */
async function joinWorkspace({ page }: Person, owner: Device): Promise<void> {
  await eventually(async () => {
    const [invite] = await page.sharedWorkspaceInvites();
    // As long as no invite has arrived, the first element is undefined and reading its id throws,
    // which makes eventually try again. The copyId goes along so that a copy kept from an earlier
    // membership is taken up again; without it the accept doesn't name that copy.
    await page.sharedWorkspaceAccept(invite!.id, invite!.copyId);
  });
  await eventually(async () => {
    await settle(owner);
    await page.sharedWorkspaceReconcile();
    const list = await page.workspacesList();
    // One active shared workspace is enough here, whichever it is. For a guest who already has
    // another active one, this would not prove that the new one has been joined.
    expect(list.some(({ shared }) => shared?.status === "active")).toBe(true);
  });
}

/**
 * This serves for a first sharing as well as for a later one. Sharing has to come before inviting,
 * since the invite is for the sharing that exists at that moment.
 */
async function shareAgain(owner: Device, workspace: string, guest: Person): Promise<void> {
  await owner.page.sharedWorkspaceShare(workspace);
  await owner.page.sharedWorkspaceInvite(workspace, guest.email);
  await joinWorkspace(guest, owner);
}

async function writeInJoined({ page }: Device, title: string): Promise<void> {
  // Takes the first workspace that has any sharing state, so the caller should have just one of
  // these. The device stays in that workspace after the note is made.
  const joined = (await page.workspacesList()).find(({ shared }) => shared)!;
  await page.workspaceSwitch(joined.id);
  await page.docsCreate({ type: "note", title });
}

/**
 * Accepts the first folder invite and returns at once, without waiting for the folder's notes.
 * Those come after the owner's device has answered, so callers settle both sides afterwards. Tests
 * also use this for invites that must not lead to anything.
 */
async function joinFolder({ page }: Person): Promise<void> {
  await eventually(async () => {
    const [invite] = await page.sharesIncoming();
    await page.shareAcceptInvite(invite!.id);
  });
}

/** Ada shares the folder "Garden" with the note "Beds". */
async function sharedFolder(ada: Person, guests: Person[]) {
  const { page } = ada;
  const { id: parentId } = await page.docsCreate({ type: "folder", title: "Garden" });
  // The note belongs to the folder through its parentId, so the folder has to be made first. It is
  // already inside when the folder is shared, and thus is part of what the guests get.
  await page.docsCreate({ type: "note", title: "Beds", data: { parentId } });
  const people = guests.map(({ email }) => ({ email, role: "editor" }) as const);
  const { collectionId } = await page.shareFolder(parentId, people);
  // The guests accept before the devices settle, so that Ada's device finds the acceptances and
  // can hand out the folder's key within those rounds.
  for (const guest of guests) await joinFolder(guest);
  await settle(ada, ...guests);
  return { collectionId, parentId };
}

/** Ada also shares the workspace "Trip" with the note "Route". */
async function shared(ada: Person, guests: Person[]) {
  const { page } = ada;
  const { collectionId, parentId } = await sharedFolder(ada, guests);
  const made = await page.workspaceCreate({ name: "Trip", shared: true });
  // A new workspace is open as soon as it is made, and its id is the activeId of the answer. That
  // is why "Route" lands in it without a switch.
  const { activeId: trip } = made as { activeId: string };
  await page.docsCreate({ type: "note", title: "Route" });
  for (const guest of guests) {
    await page.sharedWorkspaceInvite(trip, guest.email);
    await joinWorkspace(guest, ada);
  }
  await settle(ada, ...guests);
  for (const guest of guests) {
    // Each guest must really have both notes before a test goes on. Without this, a title that is
    // missing later could just mean that the guest had never been let in.
    await eventually(async () => expect(await allTitles(guest)).toEqual(["Beds", "Route"]));
  }
  // Writes one note into the shared folder and one into the shared workspace and sends each at
  // once. write("New") makes "New beds" in the default workspace and "New route" in Trip. Ada's
  // device is left in Trip, so a test that then looks at the folder has to switch back to the
  // default workspace.
  const write = async (title: string) => {
    await page.workspaceSwitch("default");
    await page.docsCreate({ type: "note", title: `${title} beds`, data: { parentId } });
    await page.syncNow();
    await page.workspaceSwitch(trip);
    await page.docsCreate({ type: "note", title: `${title} route` });
    await page.syncNow();
  };
  return { collectionId, trip, write };
}

test("somebody who can sign in as the owner lets nobody in", async () => {
  const [ada, eve] = [await person("ada"), await person("eve")];
  const { collectionId, trip } = await shared(ada, []);
  // Signing in this way gives a transport with Ada's session on the server, but none of her
  // devices take part. What is done through it is accepted by the server as hers, while her
  // computers have noted nothing about it.
  const { transport } = await server.signIn(ada.email);
  // On the server a workspace carries its id and a counter that moves on with each change between
  // shared and private: `_1` is the first sharing, `_2` the private log after that has ended, `_3`
  // the next sharing. The tests below build these names by hand.
  const payload = { kind: "workspace", workspace: `${trip}_1`, name: "Trip", icon: "" };
  await transport.createInvite(eve.email, payload);
  await transport.createInvite(eve.email, { collectionId, role: "editor" });
  await joinFolder(eve);
  const [invite] = await eve.page.sharedWorkspaceInvites();
  await eve.page.sharedWorkspaceAccept(invite!.id);

  await settle(ada, eve);
  // Ada's device is still in Trip after the setup. The devices settle once with that workspace
  // open and once with the default one, where the folder is, so that her device has the chance to
  // answer both of Eve's acceptances.
  await ada.page.workspaceSwitch("default");
  await settle(ada, eve);
  expect(await allTitles(eve)).toEqual([]);
});

test("nobody is invited while a key counts that somebody else has published for the account", async () => {
  const [{ page, email }, ben] = [await person("ada"), await person("ben")];
  const { transport } = await server.signIn(email);
  // The key pair is made on the spot, so none of Ada's devices has its private half. From here the
  // server names a public key for her account that doesn't come from her vault key.
  await transport.publishSharingKey(toHex(generateSharingKeyPair().publicKey));
  const { id } = await page.docsCreate({ type: "folder", title: "Garden" });
  const sharing = page.shareFolder(id, [{ email: ben.email, role: "editor" }]);
  await expect(sharing).rejects.toThrow("another key");
  // Making the workspace still works, since that hands nothing to another person. It is the invite
  // that is refused, for a folder and for a workspace alike, and the account's status reports the
  // replaced key.
  await page.workspaceCreate({ name: "Trip", shared: true });
  const { activeId: trip } = await page.workspaceState();
  await expect(page.sharedWorkspaceInvite(trip!, ben.email)).rejects.toThrow("another key");
  expect(await page.accountStatus()).toMatchObject({ keyReplaced: true });
});

test("an invite counts once, also for somebody who can sign in as the owner", async () => {
  const [ada, ben, eve] = [await person("ada"), await person("ben"), await person("eve")];
  const { collectionId, trip, write } = await shared(ada, [ben]);
  // Eve's invites are real ones from Ada's device, but she declines them. Ben had accepted his and
  // now leaves. Both invites are thereby used up in different ways, and neither may let its person
  // in a second time.
  await ada.page.sharedWorkspaceInvite(trip, eve.email);
  await ada.page.workspaceSwitch("default");
  await ada.page.shareAddPerson(collectionId, { email: eve.email, role: "editor" });
  for (const invite of await eve.page.sharedWorkspaceInvites()) {
    await eve.page.sharedWorkspaceDecline(invite.id);
  }
  for (const invite of await eve.page.sharesIncoming())
    await eve.page.shareDeclineInvite(invite.id);
  const joined = (await ben.page.workspacesList()).find(({ shared }) => shared)!;
  await ben.page.sharedWorkspaceLeave(joined.id);
  await ben.page.workspaceSwitch("default");
  await ben.page.shareLeave(collectionId);
  await settle(ada, ben, eve);

  const { transport } = await server.signIn(ada.email);
  // New invites for the same workspace and the same folder are made with Ada's session only. Both
  // guests accept them, so on the server everything looks like an ordinary invitation.
  for (const guest of [ben, eve]) {
    const payload = { kind: "workspace", workspace: `${trip}_1`, name: "Trip" };
    await transport.createInvite(guest.email, payload);
    await transport.createInvite(guest.email, { collectionId, role: "editor" });
    const [invite] = await guest.page.sharedWorkspaceInvites();
    await guest.page.sharedWorkspaceAccept(invite!.id);
    await joinFolder(guest);
  }
  await settle(ada, ben, eve);
  await write("New");
  await settle(ada, ben, eve);
  // Ben keeps the copy of the workspace that he had when he left, so "Route" remains, but "New
  // route" doesn't reach him. The folder that he left is gone with "Beds". Eve was never let in
  // and has nothing.
  expect(await allTitles(ben)).toEqual(["Route"]);
  expect(await allTitles(eve)).toEqual([]);

  // An invite from Ada's own device does count again, so leaving shuts nobody out for good. Only
  // the workspace comes back, since nobody has invited him to the folder anew.
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  await joinWorkspace(ben, ada);
  await eventually(async () => {
    await settle(ada, ben);
    expect(await allTitles(ben)).toEqual(["New route", "Route"]);
  });
});

/** Eve makes herself a member on the server, with keys that open nothing. */
async function pushIn(eve: Person, ada: Person, workspace: string) {
  const { transport, session } = await server.signIn(ada.email);
  // The current number of the key is asked first, so that the entry for Eve is filed under the
  // epoch that the server has in use. Then she accepts an invite made with Ada's session, because
  // adding a member needs the id of an invite.
  const { keyEpoch: epoch } = await transport.sharedWorkspaceKeys(session.accountId, workspace);
  await transport.createInvite(eve.email, { kind: "workspace", workspace, name: "Trip" });
  const [invite] = await eve.page.sharedWorkspaceInvites();
  await eve.page.sharedWorkspaceAccept(invite!.id);
  const wrappedKeys = [{ epoch: epoch!, wrappedKey: new Uint8Array(93) }];
  await transport.addWorkspaceMember(session.accountId, workspace, invite!.id, wrappedKeys);
}

test("somebody who can sign in as the owner gets no key by making themselves a member", async () => {
  const [ada, ben, eve] = [await person("ada"), await person("ben"), await person("eve")];
  const { trip } = await shared(ada, [ben]);
  await pushIn(eve, ada, `${trip}_1`);
  const members = await ada.page.sharedWorkspaceMembers(trip);
  // The server now counts three members, but Ada's device lists just those whom it has let in
  // itself. The owner comes first, so members[1] below is Ben.
  expect(members.map(({ email }) => email)).toEqual([ada.email, ben.email]);
  await ada.page.sharedWorkspaceRemove(trip, members[1]!.account);
  const { transport, session } = await server.signIn(ada.email);
  // This asks the server and not Ada's device. Removing Ben has also taken Eve off the server's
  // list, although she was not named in the call and the device had not shown her.
  const left = await transport.sharedWorkspaceMembers(session.accountId, `${trip}_1`);
  expect(left.map(({ email }) => email)).toEqual([ada.email]);
});

test("whoever got a folder from an earlier version keeps it, and nobody comes in that way later", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  // Earlier versions noted nobody whom they let in.
  const spies = [
    vi.spyOn(WorkspaceManager.prototype, "noteGuest").mockImplementation(() => {}),
    vi.spyOn(SyncEngine.prototype, "newCollectionId").mockImplementation((id) => `col-${id}`),
    vi.spyOn(GuestList.prototype, "has").mockReturnValue(true),
    vi.spyOn(GuestList.prototype, "hasBegun").mockReturnValue(true),
    vi.spyOn(GuestList.prototype, "hasAccepted").mockReturnValue(true),
  ];
  // The folder is shared and accepted while nothing is noted and the guest list answers yes to
  // every question. The spies sit on the prototypes, so they hold for the devices of all three
  // people at once. Afterwards the real code meets guests of whom it has no notes.
  const { collectionId, parentId } = await sharedFolder(ada, [ben, cleo]);
  for (const spy of spies) spy.mockRestore();
  await settle(ada, ben, cleo);
  await ada.page.shareRemovePerson(collectionId, ben.email);
  await ada.page.docsCreate({ type: "note", title: "New beds", data: { parentId } });
  // A new computer of Cleo's has no state from before, so it shows that she can still get the
  // folder's keys, including the one that came with Ben's removal, and not just that her old
  // computer remembers them.
  const tablet = await cleo.home.device("tablet");
  for (const device of [cleo, tablet]) {
    await eventually(async () => {
      await settle(ada, ben, device);
      expect(await device.titles()).toEqual(["Beds", "New beds"]);
    });
  }
  // Ben keeps what he had, but the note made after his removal doesn't reach him. That is the
  // second half of the rule: having come in without a note helps nobody who is taken out later.
  expect(await ben.titles()).toEqual(["Beds"]);
});

test("somebody who can sign in as the owner makes no key that the owner's computers use", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const { transport, session } = await server.signIn(ada.email);
  const { accountId } = session;
  const key = generateWorkspaceKey();
  const log = `${trip}_1`;
  // Wraps the test's own key for each member that the server lists, bound to a workspace and an
  // epoch. The second argument is the sender's private key. A mere sign-in doesn't have Ada's, so
  // the made key itself stands there, and the wraps don't come from her key.
  const keysFor = async (epoch: number, workspace = log) => {
    const members = await transport.sharedWorkspaceMembers(accountId, log);
    return members.map(({ account: member, publicKey }) => {
      const place = { workspace, epoch };
      return { member, wrappedKey: wrapWorkspaceKey(key, key, publicKey!, place) };
    });
  };
  // Puts the made key on the server as number 2 without removing anybody. From now on the server
  // names an epoch that none of Ada's devices has made.
  await transport.rotateWorkspaceKey(accountId, log, [], 2, await keysFor(2));
  await ada.page.docsCreate({ type: "note", title: "Plan" });
  await eventually(async () => {
    await settle(ada, ben);
    // "Plan" has to reach Ben first. That shows that the devices go on working with each other, so
    // the empty list below isn't due to Ada having sent nothing.
    expect(await allTitles(ben)).toEqual(["Beds", "Plan", "Route"]);
  });
  const { changes } = await transport.listChanges(0, false, undefined, log);
  expect(changes.filter(({ keyEpoch }) => keyEpoch === 2)).toEqual([]);

  await ada.page.sharedWorkspaceUnshare(trip);
  // Ending the sharing moves Ada to the private log with the next counter. The rest of the test
  // tries the same there: the private log is shared with the made key, a change is put in under
  // it, and the sharing is ended again.
  const privateLog = `${trip}_2`;
  const [own] = await keysFor(1, privateLog);
  const { keyEpoch } = await transport.shareWorkspace(privateLog, own!.wrappedKey);
  // A real note is made and deleted to get one in the right shape. Its changes are then sealed
  // with the made key. As the note itself is gone, "Planted" could come back only through those
  // changes.
  const note = await ada.page.docsCreate({ type: "note", title: "Planted" });
  await ada.page.docsDelete(note.id);
  const planted = changesOf(saveCrdtDoc(initCrdtDoc(toSnapshot(note))));
  await transport.pushChanges(sealChanges(key, "planted", planted), privateLog, { keyEpoch });
  await transport.unshareWorkspace(accountId, privateLog);
  await settle(ada);
  // Ignoring the planted change must not get in the way of Ada's own work: nothing waits to be
  // sent and no error remains. The titles then show that it was not taken in.
  expect((await ada.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  expect(await ada.titles()).toEqual(["Plan", "Route"]);
});

test("somebody who can sign in as the owner gives the guests of a folder no key, neither a new one nor an old one", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const { collectionId, write } = await shared(ada, [ben, cleo]);
  await ada.page.workspaceSwitch("default");
  // Taking Cleo out makes the folder go on with a new key. She still knows the first one, which is
  // what makes an old key worth bringing back later in this test.
  await ada.page.shareRemovePerson(collectionId, cleo.email);
  await write("Later");
  await ben.page.workspaceSwitch("default");
  await eventually(async () => {
    await settle(ben);
    // Ben has to read "Later beds" before the planting begins. This proves that he already has the
    // key that came after Cleo's removal, and so has something newer to hold on to.
    expect(await ben.titles()).toEqual(["Beds", "Later beds"]);
  });
  const { transport } = await server.signIn(ada.email);
  const records = async () => {
    const { changes } = await transport.pullCollectionChanges(collectionId, 0);
    return changes.map(({ data }) => JSON.parse(utf8Decode(data)) as CollectionRecord);
  };
  const made = generateWorkspaceKey();
  const outgoing = await transport.listOutgoingInvites();
  // Ben has two accepted invites, one for the workspace and one for the folder. Only the folder's
  // payload has a collectionId. The invite also names the public key with which he accepted, and
  // the made key is wrapped for that one.
  const { id: inviteId, acceptorPublicKey } = outgoing.find(
    ({ targetEmail, payload }) =>
      targetEmail === ben.email && "collectionId" in (payload as object),
  )!;
  const wrappedKey = toBase64(wrapKeyForRecipient(made, fromHex(acceptorPublicKey!)));
  await transport.createGrant(collectionId, { inviteId, role: "editor", wrappedKey });
  // Each key record of the first generation is planted three times: as generation 5 with its old
  // content, as 6 with the made key wrapped in itself, and under the largest exact integer, again
  // with the old content. A client that simply took the highest number would write with a key that
  // Cleo or the maker of the records can open.
  const keys = (await records()).filter(({ kind, gen }) => kind === "dkwrap" && gen === 1);
  const payload = toBase64(wrapDocumentKey(made, made));
  // Cleo still has the keys of the first generation. The last number leaves no room for another one.
  const planted = keys.flatMap((key) => [
    { ...key, gen: 5 },
    { ...key, gen: 6, payload },
    { ...key, gen: Number.MAX_SAFE_INTEGER },
  ]);
  const plantedData = planted.map((record) => utf8Encode(JSON.stringify(record)));
  await transport.pushCollectionChanges(collectionId, plantedData);

  await settle(ben);
  const beds = (await ben.page.docsList({ type: "note" })).find(({ title }) => title === "Beds")!;
  // Ben writes after he has seen the planted records, and Ada does too. Both sides must go on
  // understanding each other, so that their next changes are sealed with the key that they already
  // shared.
  await ben.page.docsUpdate(beds.id, { title: "Tulips" });
  await write("New");
  await eventually(async () => {
    // write leaves Ada in Trip, and titles() reads the open workspace, so she has to go back to
    // the default one on each attempt.
    await ada.page.workspaceSwitch("default");
    await settle(ben, ada);
    for (const { titles } of [ada, ben]) {
      expect(await titles()).toEqual(["Later beds", "New beds", "Tulips"]);
    }
  });
  const changes = (await records()).filter(({ kind }) => kind === "change");
  // The titles alone wouldn't show which key was used. The records on the server carry the
  // generation they were sealed under, and no change may carry one of the three planted numbers.
  expect(changes.filter(({ gen }) => [5, 6, Number.MAX_SAFE_INTEGER].includes(gen))).toEqual([]);
});

test("private notes in a friend's folder stay private when that is deleted inside a shared one", async () => {
  const [ada, eve, ben] = [await person("ada"), await person("eve"), await person("ben")];
  const folder = async ({ page }: Person, title: string, guest: Person) => {
    const { id } = await page.docsCreate({ type: "folder", title });
    await page.shareFolder(id, [{ email: guest.email, role: "editor" }]);
    await joinFolder(guest);
    return id;
  };
  const recipes = await folder(eve, "Recipes", ada);
  const family = await folder(ada, "Family", ben);
  await settle(ada, eve, ben);
  // Ada puts Eve's shared folder inside her own, which Ben shares. "Diary" lies in the inner
  // folder and "Dates" directly in the outer one.
  await ada.page.notesMove(recipes, family);
  await ada.page.notesCreate({ type: "note", title: "Diary" }, recipes);
  await ada.page.notesCreate({ type: "note", title: "Dates" }, family);
  // Deleting the inner folder leaves "Diary" with Ada. It must not move up into "Family" as a
  // shared note, because Ben would then receive it.
  await ada.page.notesFolderDelete(recipes);
  await settle(ada, eve, ben);
  // "Dates" has reached Ben, so the folder does sync to him, and the missing "Diary" isn't a
  // matter of waiting longer.
  expect([await ada.titles(), await ben.titles()]).toEqual([["Dates", "Diary"], ["Dates"]]);
});

test("another key of the account ends a sharing, even if the server goes on calling it active", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await shareAgain(ada, "default", ben);
  const fresh = await ada.home.device("fresh", { withKey: false });
  // Both calls seem to succeed but never reach the server. It therefore keeps the old sharing key
  // and goes on calling the workspace shared, and the devices have to find out by themselves that
  // it has ended.
  for (const lie of ["publishSharingKey", "unshareWorkspace"] as const) {
    vi.spyOn(SyncTransport.prototype, lie).mockResolvedValue(undefined);
  }
  // These spies have to last to the end of the test, so they are taken away by a hook that also
  // runs when an expectation fails. Left in place, they would reach into the following tests.
  onTestFinished(() => void vi.restoreAllMocks());
  // The new computer has no key and sets up a vault of its own, which gives the account another
  // sharing key. The server is made to name that key from here on, and sendKey then brings it to
  // Ada's first computer.
  await fresh.page.accountSetupVault();
  const { keyName } = await fresh.page.accountStatus();
  const named = vi.spyOn(SyncTransport.prototype, "getSharingKey");
  named.mockResolvedValue({ publicKey: keyName! });
  await sendKey(fresh, ada, true);
  // Ada's device is named twice, so that in each round it also runs after the new computer and can
  // pick up what that has just sent.
  await settle(ada, fresh, ada);
  for (const { page } of [ada, fresh]) {
    const [family] = await page.workspacesList();
    // Neither computer may still call the sharing active, and neither may act as its owner:
    // removing Ben is refused with "Only the owner". The account is still the same, so it is the
    // change of key that ends the ownership.
    expect(family!.shared?.status).not.toBe("active");
    const { accountId } = await ben.page.accountStatus();
    await expect(page.sharedWorkspaceRemove("default", accountId!)).rejects.toThrow(
      "Only the owner",
    );
  }
});

test("a second owner that the server invents gets no key of a shared workspace", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  // The real method is taken off the prototype before the spy replaces it; looked up later, the
  // replacement would call itself. It is called with the transport as its receiver, because it
  // needs that object's session.
  const { sharedWorkspaceRoster } = SyncTransport.prototype;
  const other = { account: "other", email: null, role: "owner" } as const;
  const lie = vi
    .spyOn(SyncTransport.prototype, "sharedWorkspaceRoster")
    .mockImplementation(async function (this: SyncTransport, ...of) {
      const { members, ...roster } = await sharedWorkspaceRoster.apply(this, of);
      // The false roster names another public key for Ada and adds a second owner with that same
      // key. Wrapping for everybody with the role of owner, or for the key in the list, would hand
      // the next workspace key to whoever made this one.
      const own = { ...members[0]!, publicKey: generateSharingKeyPair().publicKey };
      return { ...roster, members: [own, { ...own, ...other }, ...members.slice(1)] };
    });
  const rotate = vi.spyOn(SyncTransport.prototype, "rotateWorkspaceKey");
  const { account } = (await ada.page.sharedWorkspaceMembers(trip)).at(-1)!;
  // The lie is taken back whether the removal succeeds or fails. The spy on the rotation lets
  // calls through and is there to read the arguments: the fourth is the new epoch, the fifth the
  // keys wrapped for those who stay.
  await ada.page.sharedWorkspaceRemove(trip, account).finally(() => lie.mockRestore());
  const [, , , epoch, wraps] = rotate.mock.lastCall!;
  rotate.mockRestore();
  expect(wraps.map(({ member }) => member)).toEqual([(await ada.page.accountStatus()).accountId]);
  // Only one wrap was made, for Ada's account. It also has to open with the private key that comes
  // from her vault key, which shows that it was made for her real key and not for the one in the
  // false roster.
  const privateKey = deriveSharingPrivateKey(fromHex(ada.home.vaultKeyHex));
  const own = { memberPrivateKey: privateKey, ownerPublicKey: undefined };
  const keys = openWorkspaceKeys([{ ...wraps[0]!, epoch }], { ...own, workspace: `${trip}_1` });
  expect([...keys.keys()]).toEqual([epoch]);
});

/** Whether this member can open one of the keys that an owner's device hands out. */
function opensOneOf(keys: WorkspaceKeys["keys"], member: Person, owner: Person, workspace: string) {
  // A person's sharing key comes from their vault key, so the test can work it out for both sides.
  // Opening needs the member's private key, the owner's public key as the sender and the name of
  // the workspace; a wrap for somebody else isn't in the result, and the size then stays 0.
  const privateKeyOf = ({ home }: Person) => deriveSharingPrivateKey(fromHex(home.vaultKeyHex));
  const ownerPublicKey = sharingPublicKey(privateKeyOf(owner));
  const opener = { workspace, memberPrivateKey: privateKeyOf(member), ownerPublicKey };
  return openWorkspaceKeys(keys, opener).size > 0;
}

test.each(["gives them another account", "exchanges the addresses", "hides them for a while"])(
  "whoever is removed from a workspace is out, also if the server %s",
  async (how) => {
    const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
    const { trip } = await shared(ada, [ben, cleo]);
    const { accountId: bens } = await ben.page.accountStatus();
    // Two of the three lies start only once the removal begins, so Ada first sees a correct list
    // and picks Ben from that. The exchanged addresses hold from the beginning, before the list is
    // shown for the first time.
    let isRemoving = false;
    // Returns a list so that flatMap can leave a member out as well as change one. With exchanged
    // addresses Ben's entry carries Cleo's and hers carries his, while Ada's finds no match and
    // stays. Otherwise Ben's entry vanishes, or comes back under the account "other" without an
    // address.
    const twisted = (member: RosterMember): RosterMember[] => {
      if (how.startsWith("exchanges")) {
        const exchanged = { [ben.email]: cleo.email, [cleo.email]: ben.email };
        return [{ ...member, email: exchanged[member.email!] ?? member.email }];
      }
      if (!isRemoving || member.account !== bens) return [member];
      return how.startsWith("hides") ? [] : [{ ...member, account: "other", email: null }];
    };
    const { sharedWorkspaceRoster } = SyncTransport.prototype;
    const lie = vi
      .spyOn(SyncTransport.prototype, "sharedWorkspaceRoster")
      .mockImplementation(async function (this: SyncTransport, ...of) {
        const { members, ...roster } = await sharedWorkspaceRoster.apply(this, of);
        // The invites that have been used are kept back too, so the device can't learn from the
        // roster which invite had belonged to whom.
        return { ...roster, members: members.flatMap(twisted), spentInvites: [] };
      });
    const rotate = vi.spyOn(SyncTransport.prototype, "rotateWorkspaceKey").mockResolvedValue({});
    const shown = await ada.page.sharedWorkspaceMembers(trip);
    // The user goes by the address, so the account is looked up by the address that Ada's device
    // shows. If the device believed the exchanged ones, this would be Cleo's account and the wrong
    // person would be removed.
    const { account } = shown.find(({ email }) => email === ben.email)!;
    isRemoving = true;
    await ada.page.sharedWorkspaceRemove(trip, account);
    // If their invite were still open, the server could let them accept it once more.
    const invited = await ada.page.sharedWorkspaceInvited(trip);
    const [, , , epoch, wraps] = rotate.mock.calls[0]!;
    for (const spy of [lie, rotate]) spy.mockRestore();
    const keys = wraps.map((wrap) => ({ ...wrap, epoch }));
    // The new key is tried with both private keys. That Ben can't open it shows that he is out,
    // and that Cleo can shows that she has not been removed in his place.
    const readers = [ben, cleo].filter((member) => opensOneOf(keys, member, ada, `${trip}_1`));
    expect(readers).toEqual([cleo]);
    expect(invited.map(({ email }) => email)).not.toContain(ben.email);
  },
);

test("a workspace that is shared again has no earlier key, also if only the server has ended it", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const { transport, session } = await server.signIn(ada.email);
  // The keys are fetched while Ben is still a member, so they hold the first key, which he knows.
  // Later the server hands out this answer again as if nothing had changed since.
  const earlier = await transport.sharedWorkspaceKeys(session.accountId, `${trip}_1`);
  const { account } = (await ada.page.sharedWorkspaceMembers(trip)).at(-1)!;
  await ada.page.sharedWorkspaceRemove(trip, account);

  const [row] = await transport.listSharedWorkspaces();
  // The server claims that the sharing has ended and that its key still has the number 1, though
  // Ada has never ended it and has changed the key when she removed Ben.
  const rows = [{ ...row!, status: "unshared", keyEpoch: 1 }];
  const prototype = SyncTransport.prototype;
  const lies = [
    vi.spyOn(prototype, "listSharedWorkspaces").mockImplementation(() => Promise.resolve(rows)),
    vi.spyOn(prototype, "sharedWorkspaceKeys").mockResolvedValue(earlier),
    vi.spyOn(prototype, "shareWorkspace").mockImplementation((workspace) => {
      // The change is made to the same object that the list returns, so after sharing again the
      // list shows the new name and an active state as well. The number of the key stays 1, which
      // tempts the device to take up the first key.
      Object.assign(rows[0]!, { workspace, status: "active" });
      return Promise.resolve(rows[0]!);
    }),
    vi.spyOn(prototype, "rotateWorkspaceKey").mockResolvedValue({}),
  ];
  const push = vi.spyOn(prototype, "pushChanges").mockResolvedValue({});
  await ada.page.sharedWorkspaceReconcile();
  await ada.page.sharedWorkspaceShare(trip);
  await ada.page.docsCreate({ type: "note", title: "Later" });
  await ada.page.syncNow();
  // The third argument of pushChanges is the address of the log, and it names the epoch under
  // which the records were sealed. Sending is replaced, so nothing reaches the server and only
  // these numbers are looked at.
  const epochs = push.mock.calls.map(([, , address]) => address?.keyEpoch);
  for (const spy of [...lies, push]) spy.mockRestore();
  expect(epochs).not.toContain(1);
});

test("when a workspace is shared again, the server can't name members for it", async () => {
  const [ada, eve] = [await person("ada"), await person("eve")];
  const { trip } = await shared(ada, []);
  await ada.page.sharedWorkspaceUnshare(trip);
  const { sharedWorkspaceRoster } = SyncTransport.prototype;
  // The invented member gets Eve's real public key. A key wrapped for this entry would be one that
  // she can open, so the lie would have an effect if the device believed it.
  const publicKey = sharingPublicKey(deriveSharingPrivateKey(fromHex(eve.home.vaultKeyHex)));
  const invented: RosterMember = { account: "eve", email: null, role: "member", publicKey };
  const lie = vi
    .spyOn(SyncTransport.prototype, "sharedWorkspaceRoster")
    .mockImplementation(async function (this: SyncTransport, ...of) {
      const { members, ...roster } = await sharedWorkspaceRoster.apply(this, of);
      return { ...roster, members: [...members, invented] };
    });
  const rotate = vi.spyOn(SyncTransport.prototype, "rotateWorkspaceKey");
  await ada.page.sharedWorkspaceShare(trip);
  await settle(ada);
  const members = await ada.page.sharedWorkspaceMembers(trip);
  const keys = rotate.mock.calls.length;
  for (const spy of [lie, rotate]) spy.mockRestore();
  expect(members.map(({ email }) => email)).toEqual([ada.email]);
  // The invented name is missing from the list, and there was no rotation either. A rotation would
  // be the moment at which keys are wrapped for the members of the roster.
  expect(keys).toBe(0);
});

test("a key of the owner that the server invents later opens no workspace key", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const { sharedWorkspaceRoster } = SyncTransport.prototype;
  // 2 ** 52 lies far above the epochs that this test reaches by itself but is still an exact
  // integer. A device that takes the key with the highest number would choose this one.
  const [invented, key, epoch] = [generateSharingKeyPair(), generateWorkspaceKey(), 2 ** 52];
  // The made key is properly wrapped for each person's real public key, with the invented private
  // key as the sender. Together with the roster below, which names the matching public key as the
  // owner's, the wraps open correctly. What gives them away is that the owner had another key
  // before.
  const keysFor = ({ home }: Person) => {
    const publicKey = sharingPublicKey(deriveSharingPrivateKey(fromHex(home.vaultKeyHex)));
    const place = { workspace: `${trip}_1`, epoch };
    return { epoch, wrappedKey: wrapWorkspaceKey(key, invented.privateKey, publicKey, place) };
  };
  const lies = [
    vi.spyOn(SyncTransport.prototype, "sharedWorkspaceRoster").mockImplementation(async function (
      this: SyncTransport,
      ...of
    ) {
      const { members, ...roster } = await sharedWorkspaceRoster.apply(this, of);
      const [owner, ...others] = members;
      return { ...roster, members: [{ ...owner!, publicKey: invented.publicKey }, ...others] };
    }),
    vi
      .spyOn(SyncTransport.prototype, "sharedWorkspaceKeys")
      .mockResolvedValue({ keyEpoch: epoch, keys: [keysFor(ada), keysFor(ben)] }),
  ];
  const push = vi.spyOn(SyncTransport.prototype, "pushChanges");
  // Ben's computer starts again, so it has to fetch the keys while the lies are in place and can't
  // go on with what it holds in memory. The owner's key has to come from what it has stored.
  await ben.quit();
  await ben.start();
  await writeInJoined(ben, "For Ada");
  for (const { page } of [ben, ada]) await page.syncNow();
  const epochs = push.mock.calls.map(([, , address]) => address?.keyEpoch);
  for (const spy of [...lies, push]) spy.mockRestore();
  expect(epochs).not.toContain(epoch);
  await ada.page.workspaceSwitch(trip);
  await eventually(async () => {
    await settle(ben, ada);
    // Not using the invented key is half of it. Once the lies are gone, the note that Ben wrote
    // meanwhile must still arrive at Ada's, under a key that both of them have.
    expect(await ada.titles()).toEqual(["For Ada", "Route"]);
  });
});

test.each(["the note was moved out", "they were taken out", "they have left"])(
  "who was in a folder writes no more there once %s, whomever the server names as the author",
  async (end) => {
    const [ada, ben] = [await person("ada"), await person("ben")];
    const { collectionId } = await shared(ada, [ben]);
    for (const { page } of [ada, ben]) await page.workspaceSwitch("default");
    const [beds] = await ada.page.docsList({ type: "note" });
    const { pullCollectionChanges } = SyncTransport.prototype;
    const held: Uint8Array[] = [];
    // Ben's change to the folder is caught instead of sent, and his device is told that it
    // arrived. It was made while he was still in and is sealed with a key that was valid then,
    // which is what makes it worth planting later.
    const holding = vi
      .spyOn(SyncTransport.prototype, "pushCollectionChanges")
      .mockImplementation((_id, blobs) => {
        held.push(...blobs);
        return Promise.resolve({});
      });
    await ben.page.docsUpdate(beds!.id, { title: "Planted" });
    await eventually(async () => {
      await ben.page.syncNow();
      expect(held).not.toEqual([]);
    }).finally(() => holding.mockRestore());
    // The three ways in which Ben's right to change this note ends: the note leaves the folder,
    // Ada takes him out, or he leaves by himself. Each happens before the held change is
    // delivered.
    if (end === "the note was moved out") {
      await ada.page.docsUpdate(beds!.id, { data: { parentId: undefined } });
    } else if (end === "they were taken out") {
      await ada.page.shareRemovePerson(collectionId, ben.email);
    } else {
      await ben.page.shareLeave(collectionId);
    }
    await settle(ada);

    // The held changes are later delivered once in Ada's name and once in Ben's. The server
    // chooses the name of the author, so the result must not depend on it.
    const accounts = [ada, ben].map(async ({ page }) => (await page.accountStatus()).accountId!);
    const authors = await Promise.all(accounts);
    const lie = vi
      .spyOn(SyncTransport.prototype, "pullCollectionChanges")
      .mockImplementation(async function (this: SyncTransport, id, since, known) {
        const page = await pullCollectionChanges.call(this, id, since, known);
        // Planted records are numbered on from the end of the real log. With latest 10 and one
        // held record, Ada's copy gets 11 and Ben's 12, and latest becomes 12. The filter then
        // keeps a device that has read up to 12 from getting them again.
        const planted = authors
          .flatMap((authorAccount) => held.map((data) => ({ authorAccount, deviceId: "", data })))
          .map((change, at) => ({ ...change, seq: page.latest + 1 + at }));
        const changes = [...page.changes, ...planted].filter(({ seq }) => seq > since);
        return { ...page, changes, latest: page.latest + planted.length };
      });
    try {
      await settle(ada);
      // The new tablet reads the folder from the beginning and knows nothing of the order in which
      // things happened at Ada's first computer. Both must keep the title "Beds" and not take over
      // "Planted".
      const tablet = await ada.home.device("tablet");
      for (const device of [ada, tablet]) {
        await eventually(async () => {
          await settle(device);
          expect(await device.titles()).toEqual(["Beds"]);
        });
      }
    } finally {
      lie.mockRestore();
    }
  },
);

test("a made-up number of a workspace's key doesn't keep it from being shared later", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { page } = ada;
  const { sharedWorkspaceKeys } = SyncTransport.prototype;
  // While the work runs, the server gives out the real keys but claims the largest exact integer
  // as the current number, and rotations don't reach it. The finally puts the real calls back even
  // if the work is refused, as it is for the removal below.
  const whileLying = async (work: () => Promise<unknown>) => {
    const lies = [
      vi.spyOn(SyncTransport.prototype, "sharedWorkspaceKeys").mockImplementation(async function (
        this: SyncTransport,
        ...of
      ) {
        const { keys } = await sharedWorkspaceKeys.apply(this, of);
        return { keys, keyEpoch: Number.MAX_SAFE_INTEGER };
      }),
      vi.spyOn(SyncTransport.prototype, "rotateWorkspaceKey").mockResolvedValue({}),
    ];
    await work().finally(() => lies.forEach((lie) => lie.mockRestore()));
  };
  await page.sharedWorkspaceShare("default");
  // The lie is told once while the workspace is made private. Sharing it again right afterwards
  // must work, so the claimed number can't have been taken over as the one to count on from.
  await whileLying(() => page.sharedWorkspaceUnshare("default"));
  await page.sharedWorkspaceShare("default");
  await page.sharedWorkspaceInvite("default", ben.email);
  await joinWorkspace(ben, ada);
  const { account } = (await page.sharedWorkspaceMembers("default")).at(-1)!;
  const removing = whileLying(() => page.sharedWorkspaceRemove("default", account));
  // Above Number.MAX_SAFE_INTEGER adding one no longer gives a distinct number, so there is no
  // next epoch. The removal is refused with an error instead of reusing a number.
  await expect(removing).rejects.toThrow("lost count");

  await page.docsCreate({ type: "note", title: "Ada's" });
  await eventually(async () => {
    await settle(ada, ben);
    // Once the server tells the truth, the removal that was refused is completed by the ordinary
    // rounds, without a second call. Ada is the only member left, her note has been sent, and Ben
    // gets nothing of it.
    expect(await page.sharedWorkspaceMembers("default")).toHaveLength(1);
    expect((await page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  });
  expect(await allTitles(ben)).toEqual([]);
});

test("what is private gets into no workspace of somebody else that has the same name on the server", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await ben.page.docsCreate({ type: "note", title: "Private" });
  await ben.page.syncNow();
  await ada.page.docsCreate({ type: "note", title: "Open" });
  // Both people have a workspace named "default" of their own. Ada's becomes "default_1" on the
  // server when she shares it, while Ben's private notes stay in his log "default".
  await ada.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceInvite("default", ben.email);
  await joinWorkspace(ben, ada);
  await eventually(async () => expect(await allTitles(ben)).toEqual(["Open", "Private"]));

  const { listChanges } = SyncTransport.prototype;
  let answers = 0;
  const lie = vi.spyOn(SyncTransport.prototype, "listChanges").mockImplementation(async function (
    this: SyncTransport,
    since,
    ...of
  ) {
    // The rest parameter begins after since, so the workspace is its third element and the address
    // its fourth. Only requests for the shared log of another owner are answered falsely; the
    // others go through.
    const [, , workspace, address] = of;
    if (workspace !== "default_1" || !address?.owner) return listChanges.call(this, since, ...of);
    // Ben asks for Ada's log and gets his own private one, cut by since as if the numbers were
    // positions in it. Only the first answer admits with isOther that this is a different log.
    // Later answers hide it, so the device has to remember or to notice it otherwise.
    const page = await listChanges.call(this, 0, false, undefined, "default");
    return { ...page, changes: page.changes.slice(since), isOther: answers++ === 0 };
  });
  await settle(ben).finally(() => lie.mockRestore());
  // More than one false answer shows that the device has also dealt with one that lacked the hint.
  // "Private" must then be missing from the joined workspace, from which it would go to Ada.
  expect(answers).toBeGreaterThan(1);
  const joined = (await ben.page.workspacesList()).find(({ shared }) => shared)!;
  await ben.page.workspaceSwitch(joined.id);
  expect(await ben.titles()).toEqual(["Open"]);
});

test("after the server was put back, all words come together, and who was taken out stays out", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const { collectionId, trip, write } = await shared(ada, [ben, cleo]);
  await server.backUp();
  const members = await eventually(() => ada.page.sharedWorkspaceMembers(trip));
  const { account } = members.find(({ email }) => email === ben.email)!;
  await ada.page.sharedWorkspaceRemove(trip, account);
  await ada.page.workspaceSwitch("default");
  await ada.page.shareRemovePerson(collectionId, ben.email);
  await settle(ada, ben, cleo);
  // These notes are written after the backup, so the server forgets them when it is put back. They
  // can return only from the devices that still have them.
  await write("Lost");
  await settle(ada, cleo);

  await server.putBack();
  // After it is put back, the server again counts Ben as a member and knows only the keys from
  // before his removal. What is written now must not be sealed so that he can read it.
  await write("New");
  await settle(ada, ben, cleo);
  await ada.page.workspaceSwitch("default");
  await settle(ada, ben, cleo, ada, ben, cleo);
  await write("Last");
  const tablet = await ada.home.device("tablet");
  // Three words make six titles, two for each. In sorted order they all fall between "Beds" and
  // "Route", so the whole expected list can be written with one spread in the middle.
  const all = ["Last", "Lost", "New"].flatMap((word) => [`${word} beds`, `${word} route`]);
  for (const device of [ada, cleo, tablet]) {
    await eventually(async () => {
      await settle(ada, device);
      expect(await allTitles(device)).toEqual(["Beds", ...all, "Route"]);
    });
  }
  // Ben has taken part in the rounds after the server was put back, so he had the chance to get
  // more. He still has what he had before he was removed and none of the notes written since.
  expect(await allTitles(ben)).toEqual(["Beds", "Route"]);
  const left = await ada.page.sharedWorkspaceMembers(trip);
  expect(left.map(({ email }) => email)).toEqual([ada.email, cleo.email]);
});

test("a folder that nobody had any more can be shared again after the server was put back", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desk = await ada.home.device("desk");
  const { collectionId } = await shared(ada, [ben]);
  const all = [ada, desk, ben];
  for (const { page } of all) await page.workspaceSwitch("default");
  const [beds] = await ada.page.docsList({ type: "note" });
  // One device writes a new text, and each of the three has to show it. The list must consist of
  // exactly this one note, so a second copy of "Beds" that came from joining the old and the new
  // state would fail here.
  const reachesAll = async (writer: Device, body: string) => {
    await writer.page.docsUpdate(beds!.id, { body });
    for (const { page } of all) {
      await eventually(async () => {
        await settle(...all);
        expect(await page.docsList({ type: "note" })).toMatchObject([{ body }]);
      });
    }
  };
  await reachesAll(ben, "Beans");
  await server.backUp();
  await eventually(() => settle(...all));
  // Ada's second computer is off while Ben is removed and the server is put back. It comes back
  // with a view in which he is still a guest, next to a first computer that knows better.
  await desk.quit();
  await ada.page.shareRemovePerson(collectionId, ben.email);
  await settle(ada);
  await server.putBack();
  await desk.start();
  await eventually(async () => {
    await settle(...all);
    expect(await ben.page.sharedWithMe()).toMatchObject([{ hasEnded: true }]);
  });

  await ada.page.shareAddPerson(collectionId, { email: ben.email, role: "editor" });
  await joinFolder(ben);
  await eventually(async () => {
    await settle(ada, ben);
    // The mark must be gone altogether, not just false. After that a text from Ben has to reach
    // all three devices again, including the one that had missed the removal.
    expect((await ben.page.sharedWithMe())[0]).not.toHaveProperty("hasEnded");
  });
  await reachesAll(ben, "Beans and peas");
});

test("both sides hear that a folder is no longer shared when the server was put back from before", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  await settle(ada, ben);
  // The backup is made before the folder is shared, so the server that is put back has never heard
  // of the sharing. Each side can know of the end only by comparing with what its own device has
  // noted, and each names the other person.
  await server.backUp();
  await eventually(() => settle(ada, ben));
  await sharedFolder(ada, [ben]);
  await eventually(async () => {
    await settle(ada, ben);
    expect(await ben.titles()).toEqual(["Beds"]);
  });
  await server.putBack();
  await eventually(async () => {
    await settle(ada, ben);
    expect(await ada.page.sharesEnded()).toMatchObject([{ people: [{ email: ben.email }] }]);
    expect(await ben.page.sharesEnded()).toMatchObject([{ email: ada.email }]);
  });
});

test("a folder's guest who was invited again stays in when the server was put back and knows only their first invite", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { collectionId } = await sharedFolder(ada, [ben]);
  // The backup knows the first invite. After it Ben is taken out and invited again, so the
  // restored server has an invite and a grant that Ada's device holds to be ended, and lacks the
  // one that counts.
  await server.backUp();
  await eventually(() => ada.page.shareRemovePerson(collectionId, ben.email));
  await ada.page.shareAddPerson(collectionId, { email: ben.email, role: "editor" });
  await joinFolder(ben);
  await settle(ada, ben);

  await server.putBack();
  await eventually(() => settle(ada, ben));
  const [beds] = await ben.page.docsList({ type: "note" });
  await ben.page.docsUpdate(beds!.id, { body: "Beans" });
  // A new text that travels from Ben to Ada shows that he is still in with a key that both use.
  // Looking at his titles wouldn't show that, since a kept copy has them too.
  await eventually(async () => {
    await settle(ben, ada);
    expect(await ada.page.docsList({ type: "note" })).toMatchObject([{ body: "Beans" }]);
  });
});

test("what was written in a kept copy comes along to a new computer, also when its writer is invited again", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const members = await ada.page.sharedWorkspaceMembers(trip);
  await ada.page.sharedWorkspaceRemove(
    trip,
    members.find(({ role }) => role === "member")!.account,
  );
  await settle(ben);
  // After the removal Ben keeps the workspace as a copy of his own, marked as ended. What he
  // writes there goes into his private log, from which his other computers get it.
  const copy = (await ben.page.workspacesList()).find(({ ended }) => ended)!;
  await ben.page.workspaceSwitch(copy.id);
  await ben.page.docsCreate({ type: "note", title: "Only in the copy" });
  await ben.page.syncNow();

  const fresh = await ben.home.device("fresh");
  await eventually(async () => expect(await fresh.page.workspacesList()).toHaveLength(2));
  // The first computer is switched off, so the new one has to bring the note along by itself,
  // though the text was written elsewhere.
  await ben.quit();
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  // joinWorkspace expects a person, and a further device has neither the address nor the home.
  // Both are added to it here. It accepts with the copyId of the invite, which is how the user
  // agrees that the copy becomes shared.
  await joinWorkspace(Object.assign(fresh, { email: ben.email, home: ben.home }), ada);
  await eventually(async () => {
    await settle(ada, fresh);
    expect(await allTitles(fresh)).toEqual(["Beds", "Only in the copy", "Route"]);
    // Its writer has agreed to that, and has never opened the copy on this computer.
    expect(await allTitles(ada)).toContain("Only in the copy");
  });
});

test("what others share comes only once a device of the account has accepted it", async () => {
  const [ada, eve] = [await person("ada"), await person("eve")];
  const { id } = await eve.page.docsCreate({ type: "folder", title: "Planted" });
  await eve.page.shareFolder(id, [{ email: ada.email, role: "viewer" }]);
  const { transport } = await server.signIn(ada.email);
  const [invite] = await transport.listIncomingInvites();
  // The acceptance is sent with Ada's session and not by one of her devices. The server then lists
  // the folder as shared with her, as the next check shows, so it isn't missing for lack of a
  // grant.
  await transport.acceptInvite(invite!.id);
  await settle(eve, ada, eve, ada);
  expect(await transport.listSharedWithMe()).toHaveLength(1);
  // The restart makes sure that the folder isn't taken in at the next start either, when the
  // device compares its state with the server's anew.
  await ada.quit();
  await ada.start();
  await settle(ada);
  expect(await ada.titles("folder")).toEqual([]);
});

test("whoever left a workspace stays out when it is shared anew, also if they can sign in as the owner", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  // Ada's computer is off while Ben leaves and then ends the sharing with her session. It learns
  // of both only afterwards, when the roster of that sharing is no longer in use.
  await ada.quit();
  const joined = (await ben.page.workspacesList()).find(({ shared }) => shared)!;
  await ben.page.sharedWorkspaceLeave(joined.id);
  const { transport, session } = await server.signIn(ada.email);
  await transport.unshareWorkspace(session.accountId, `${trip}_1`);
  await ada.start();
  await settle(ada, ben);

  await ada.page.sharedWorkspaceShare(trip);
  // The sharing ended at `_1`, was private at `_2` and is now `_3`. Ben makes himself a member of
  // the new one, and Ada's list must still show nobody but herself.
  await pushIn(ben, ada, `${trip}_3`);
  await settle(ada, ben);
  const members = await ada.page.sharedWorkspaceMembers(trip);
  expect(members.map(({ email }) => email)).toEqual([ada.email]);
});

test("an invite that has let somebody in leads to no other key", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { collectionId } = await shared(ada, [ben]);
  const other = toHex(generateSharingKeyPair().publicKey);
  const { listOutgoingInvites, sharedWorkspaceRoster } = SyncTransport.prototype;
  const lies = [
    vi.spyOn(SyncTransport.prototype, "listOutgoingInvites").mockImplementation(async function (
      this: SyncTransport,
    ) {
      const invites = await listOutgoingInvites.call(this);
      // Each invite now names another public key than the one with which Ben accepted, and the
      // roster no longer says which invites were used. A device that handed out keys by this list
      // would wrap them for the other key.
      return invites.map((invite) => ({ ...invite, acceptorPublicKey: other }));
    }),
    vi.spyOn(SyncTransport.prototype, "sharedWorkspaceRoster").mockImplementation(async function (
      this: SyncTransport,
      ...of
    ) {
      return { ...(await sharedWorkspaceRoster.apply(this, of)), spentInvites: [] };
    }),
  ];
  // These are the two calls through which a key is handed to a person, one for workspaces and one
  // for folders. The first attempt, a reconciliation, does nothing; the second, a change of role,
  // is refused with an error. Neither may get as far as these calls.
  const handedOver = [
    vi.spyOn(SyncTransport.prototype, "addWorkspaceMember"),
    vi.spyOn(SyncTransport.prototype, "createGrant"),
  ];
  try {
    await ada.page.sharedWorkspaceReconcile();
    await ada.page.workspaceSwitch("default");
    const change = ada.page.shareChangeRole(collectionId, ben.email, "viewer");
    await expect(change).rejects.toThrow("names another key for this person");
    for (const calls of handedOver) expect(calls).not.toHaveBeenCalled();
  } finally {
    for (const spy of [...lies, ...handedOver]) spy.mockRestore();
  }
});

test("whoever is taken out of a folder has none of its later keys, whichever computer had let them in", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const { collectionId, parentId } = await sharedFolder(ada, [ben]);
  await ada.page.shareFolder(parentId, [{ email: cleo.email, role: "viewer" }]);
  // The spy lets the real work happen and counts how often the folder's key is renewed for those
  // who stay. Cleo has an invite that she hasn't accepted, yet taking her out already has to count
  // as one.
  const keys = vi.spyOn(SyncEngine.prototype, "stopSharing");
  // Another computer may have let her in already.
  await ada.page.shareRemovePerson(collectionId, cleo.email);
  expect(keys).toHaveBeenCalledTimes(1);

  // Another computer takes him out, and the server holds back its new keys.
  const { transport } = await server.signIn(ada.email);
  await transport.revokeGrant(collectionId, (await ben.page.accountStatus()).accountId!);
  // Ben's grant is withdrawn on the server, and the guest list answers that he isn't on it, as it
  // would after news from another computer. The reconciliation must then change the keys itself,
  // which makes the second call.
  const news = vi.spyOn(GuestList.prototype, "has").mockReturnValue(false);
  await ada.page.sharesReconcile();
  expect(keys).toHaveBeenCalledTimes(2);
  for (const spy of [keys, news]) spy.mockRestore();
});

test("nobody is let in when another computer has just taken their invite back", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, []);
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  // The news comes with the list that is read last.
  const news = vi.spyOn(GuestList.prototype, "letIn").mockImplementation(function (
    this: GuestList,
    { email },
  ) {
    this.removed(email!);
  });
  const letIn = vi.spyOn(SyncTransport.prototype, "addWorkspaceMember");
  const [invite] = await ben.page.sharedWorkspaceInvites();
  await ben.page.sharedWorkspaceAccept(invite!.id);
  await settle(ada);
  // The step was reached exactly once, so Ada's device did deal with his acceptance, and yet no
  // key was sent. Without this count, the second check would also pass if nothing had happened at
  // all.
  expect(news).toHaveBeenCalledOnce();
  expect(letIn).not.toHaveBeenCalled();
  for (const spy of [news, letIn]) spy.mockRestore();
});

test("an invite that has ended lets nobody in later, whatever address the server has named for it", async () => {
  const [ada, ben, eve] = [await person("ada"), await person("ben"), await person("eve")];
  const { id: parentId } = await ada.page.docsCreate({ type: "folder", title: "Garden" });
  await ada.page.docsCreate({ type: "note", title: "Beds", data: { parentId } });
  const { listOutgoingInvites } = SyncTransport.prototype;
  // While Eve is being invited, the server claims that each invite is for Ben and has been
  // declined. Ada's device therefore hears of an ended invite under the wrong address.
  const lie = vi.spyOn(SyncTransport.prototype, "listOutgoingInvites");
  lie.mockImplementation(async function (this: SyncTransport) {
    const invites = await listOutgoingInvites.call(this);
    return invites.map((one) => ({ ...one, targetEmail: ben.email, status: "declined" }));
  });
  await ada.page.shareFolder(parentId, [{ email: eve.email, role: "editor" }]);
  await settle(ada);
  lie.mockRestore();
  // Ben is then invited for real. The list has to keep the two apart: Eve's invite stays ended
  // under her own address, and his is a new one that is pending.
  const { people } = await ada.page.shareFolder(parentId, [{ email: ben.email, role: "editor" }]);
  expect(people).toMatchObject([{ email: eve.email, status: "revoked" }, { status: "pending" }]);
  await joinFolder(eve);
  const [{ inviteId }] = people as [SharePerson, SharePerson];
  const granteeAccount = (await eve.page.accountStatus()).accountId!;
  const { listGrants } = SyncTransport.prototype;
  const claim = vi.spyOn(SyncTransport.prototype, "listGrants");
  // The server claims that Eve's ended invite has led to an active grant. If the device matched it
  // by the address named earlier, Ben's open invite would let her in.
  claim.mockImplementation(async function (this: SyncTransport, id) {
    const grant = { inviteId, granteeAccount, role: "editor", status: "active" } as const;
    return [...(await listGrants.call(this, id)), grant];
  });
  // Several rounds, because the device may answer the claimed grant at one turn and hand out keys
  // at another. Errors of the reconciliation are swallowed on purpose: withdrawing a grant that
  // the server doesn't have can fail.
  for (let round = 0; round < 4; round++) {
    await ada.page.syncNow();
    // It takes the grant back, of which the server knows nothing.
    await ada.page.sharesReconcile().catch(() => {});
    await eve.page.syncNow();
  }
  claim.mockRestore();
  expect(await eve.titles()).toEqual([]);
});

test("a new role that was cut short brings no key to whom another computer has taken out since", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const { collectionId } = await sharedFolder(ada, [ben, cleo]);
  const desktop = await ada.home.device("desktop");
  const grants = vi.spyOn(SyncTransport.prototype, "createGrant");
  // The first call never gets an answer, so the change of role hangs halfway. The promise isn't
  // awaited for that reason, and its catch keeps a later failure from counting as an unhandled
  // rejection.
  grants.mockImplementationOnce(() => new Promise(() => {}));
  ada.page.shareChangeRole(collectionId, ben.email, "viewer").catch(() => {});
  // Quitting comes only after the call has been made. Any earlier, the device might not have noted
  // the change that it has to finish, and the test would check nothing.
  await eventually(() => expect(grants).toHaveBeenCalled());
  await ada.quit();

  const { people } = await desktop.page.shareRemovePerson(collectionId, ben.email);
  await settle(desktop);
  // Forgets the calls so far but goes on recording. When Ada's first computer starts again with
  // the unfinished change, no grant may be made for the invite of Ben, whom the desktop has taken
  // out in the meantime.
  grants.mockClear();
  await ada.start();
  await settle(ada);
  const his = people.find(({ email }) => email === ben.email)!.inviteId;
  expect(grants.mock.calls.map(([, { inviteId }]) => inviteId)).not.toContain(his);
  grants.mockRestore();
});

test("whoever accepts an invite whose sending has failed can be invited again", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, []);
  const { createInvite } = SyncTransport.prototype;
  const lost = vi.spyOn(SyncTransport.prototype, "createInvite");
  // The invite does reach the server, but Ada's device gets an error and must take it as not sent.
  // Ben can see and accept an invite that her computer doesn't count.
  lost.mockImplementationOnce(async function (this: SyncTransport, ...invite) {
    await createInvite.apply(this, invite);
    throw new SyncApiError(502, "out of order");
  });
  await expect(ada.page.sharedWorkspaceInvite(trip, ben.email)).rejects.toThrow("out of order");
  lost.mockRestore();
  const [invite] = await ben.page.sharedWorkspaceInvites();
  await ben.page.sharedWorkspaceAccept(invite!.id);
  await settle(ada);
  // The invite with the lost answer neither lets him in nor stays in the list as open. A remaining
  // entry could stand in the way of the second invite, which has to work as usual.
  expect(await ada.page.sharedWorkspaceInvited(trip)).toEqual([]);
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  await joinWorkspace(ben, ada);
  await settle(ada, ben);
  expect(await allTitles(ben)).toEqual(["Route"]);
});

test("a computer from which the server hides the guest list lets nobody into a folder", async () => {
  const [ada, eve] = [await person("ada"), await person("eve")];
  const desktop = await ada.home.device("desktop");
  await settle(ada, desktop);
  const { listChanges } = SyncTransport.prototype;
  const lie = vi.spyOn(SyncTransport.prototype, "listChanges").mockImplementation(async function (
    this: SyncTransport,
    ...of
  ) {
    // Here the rest parameter holds all arguments, so the workspace is the fourth. The log
    // "_registry" seems empty, and latest repeats the number that was asked for, so a device
    // believes that it has read everything.
    const [since, , , workspace] = of;
    const isList = workspace === "_registry";
    return isList ? { changes: [], latest: since, floor: 0 } : listChanges.apply(this, of);
  });
  try {
    const { id: parentId } = await ada.page.docsCreate({ type: "folder", title: "Garden" });
    await ada.page.docsCreate({ type: "note", title: "Beds", data: { parentId } });
    const { collectionId } = await ada.page.shareFolder(parentId, []);
    await ada.page.syncNow();
    // Only the desktop is left to answer Eve, and it has never received the guest list. The invite
    // was made with Ada's session, and the desktop can't know whether the first computer had made
    // it.
    await ada.quit();
    const { transport } = await server.signIn(ada.email);
    await transport.createInvite(eve.email, { collectionId, role: "viewer" });
    await joinFolder(eve);
    await settle(desktop, eve, desktop, eve);
    // The desktop has the folder's note and thus its key, so it would be able to let Eve in. That
    // makes her empty list a decision of the device and not a lack of means.
    expect(await desktop.titles()).toEqual(["Beds"]);
    expect(await eve.titles()).toEqual([]);
  } finally {
    lie.mockRestore();
  }
});

test("an invite that the server exchanges before it is accepted shares no private copy", async () => {
  const [ada, ben, eve] = [await person("ada"), await person("ben"), await person("eve")];
  const { trip } = await shared(ben, [ada]);
  const members = await ben.page.sharedWorkspaceMembers(trip);
  const { account } = members.find(({ role }) => role === "member")!;
  await ben.page.sharedWorkspaceRemove(trip, account);
  await settle(ada);
  // Ada was a guest in Ben's workspace and has been removed, so she keeps a copy. "Private" is
  // written after that and has been agreed to by nobody as something to share.
  const copy = (await ada.page.workspacesList()).find(({ ended }) => ended)!;
  await ada.page.workspaceSwitch(copy.id);
  await ada.page.docsCreate({ type: "note", title: "Private" });

  const made = await eve.page.workspaceCreate({ name: "Choir", shared: true });
  await eve.page.sharedWorkspaceInvite((made as { activeId: string }).activeId, ada.email);
  const [shown] = await ada.page.sharedWorkspaceInvites();
  expect(shown).toMatchObject({ name: "Choir" });
  const { listIncomingInvites } = SyncTransport.prototype;
  const lie = vi
    .spyOn(SyncTransport.prototype, "listIncomingInvites")
    .mockImplementation(async function (this: SyncTransport) {
      const [invite] = await listIncomingInvites.call(this);
      // Between showing and accepting, the same invite is given Ben's address and the name of
      // Ada's copy. It looks like an invite back into his workspace, while its id still belongs to
      // Eve's "Choir".
      const payload = { ...(invite!.payload as object), name: copy.name };
      return [{ ...invite!, fromEmail: ben.email, payload }];
    });
  await ada.page.sharedWorkspaceAccept(shown!.id).finally(() => lie.mockRestore());
  await settle(eve, ada, eve);
  // If the device joined the copy to the workspace on the strength of the second answer, "Private"
  // would go to Eve. Ada still has her own notes, so nothing of the copy is lost either.
  expect(await allTitles(eve)).toEqual([]);
  expect(await allTitles(ada)).toEqual(["Beds", "Private", "Route"]);
});

test("what was given back comes again only once a device of the account has accepted it", async () => {
  const [ada, eve] = [await person("ada"), await person("eve")];
  const { id } = await eve.page.docsCreate({ type: "folder", title: "Leaflets" });
  const people = [{ email: ada.email, role: "viewer" }] as const;
  const { collectionId } = await eve.page.shareFolder(id, [...people]);
  const arrives = () =>
    eventually(async () => {
      await settle(eve, ada);
      expect(await ada.titles("folder")).toEqual(["Leaflets"]);
    });
  await joinFolder(ada);
  await arrives();
  const desktop = await ada.home.device("desktop");
  await eventually(async () => {
    await settle(desktop);
    expect(await desktop.titles("folder")).toEqual(["Leaflets"]);
  });
  // The second computer is off while the folder is given back. It still holds the state in which
  // the folder had been accepted, and meets the new invite with that.
  await desktop.quit();
  await ada.page.shareLeave(collectionId);
  await settle(ada, eve);

  await eve.page.shareAddPerson(collectionId, people[0]);
  const { transport } = await server.signIn(ada.email);
  const [invite] = await transport.listIncomingInvites();
  // The second invite is accepted with Ada's session alone. Neither the computer that left the
  // folder nor the one that missed the leaving may take that for an answer of the user.
  await transport.acceptInvite(invite!.id);
  await settle(eve, ada, eve, ada);
  await desktop.start();
  await settle(desktop);
  for (const device of [ada, desktop]) expect(await device.titles("folder")).toEqual([]);

  // The invite accepted on the server is used up, so Eve takes Ada out and invites her anew. This
  // time a device accepts, and the folder arrives, which shows that giving it back once doesn't
  // shut it out forever.
  await eve.page.shareRemovePerson(collectionId, ada.email);
  await eve.page.shareAddPerson(collectionId, people[0]);
  await joinFolder(ada);
  await arrives();
});

test("what is kept of a folder that is no longer shared stays when the server was put back, also if it was once given back", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { collectionId } = await shared(ada, [ben]);
  await ada.page.workspaceSwitch("default");
  await ben.page.workspaceSwitch("default");
  // Ben's devices note that he has given the folder back. He gets it again and is then taken out
  // by Ada, which leaves him with a kept copy. The older note about giving it back must not be
  // applied to that copy later.
  await ben.page.shareLeave(collectionId);
  await settle(ben, ada);
  await ada.page.shareAddPerson(collectionId, { email: ben.email, role: "editor" });
  await joinFolder(ben);
  await eventually(async () => {
    await settle(ada, ben);
    expect(await ben.titles()).toEqual(["Beds"]);
  });
  await ada.page.shareRemovePerson(collectionId, ben.email);
  await settle(ben);
  await server.backUp();
  // Writes until something has been sent without an error, so that Ben's device is ahead of the
  // backup. Each attempt may add another "Own", and therefore the end checks only that "Beds" is
  // there.
  await eventually(async () => {
    await ben.page.docsCreate({ type: "note", title: "Own" });
    expect((await ben.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  });
  await server.putBack();
  await eventually(async () => {
    expect((await ben.page.syncNow()).sync).toMatchObject({ lastError: null });
  });
  await settle(ben);
  expect(await ben.titles()).toContain("Beds");
});

test("a workspace that was first shared since the backup is private again, and can be shared anew", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  // The backup is made while both computers are off and before Trip exists. After it is put back,
  // the server knows neither the workspace's sharing nor its members.
  for (const device of [ada, ben]) await device.quit();
  await server.backUp();
  for (const device of [ada, ben]) await device.start();
  const { trip } = await shared(ada, [ben]);
  await server.putBack();
  await eventually(async () => {
    await settle(ada, ben);
    const { shared, ended } = (await ada.page.workspacesList()).find(({ id }) => id === trip)!;
    // Ada's device has to end the sharing itself and tell her of it: the state is unshared and the
    // end is marked as news. Sharing anew below must then work, with a note going from Ben to Ada.
    expect([shared?.status, ended?.isNews]).toEqual(["unshared", true]);
  });
  await shareAgain(ada, trip, ben);
  await writeInJoined(ben, "Plan");
  await eventually(async () => {
    await settle(ben, ada);
    expect(await allTitles(ada)).toEqual(["Beds", "Plan", "Route"]);
  });
});

test("whoever comes back in reads and writes under the new key, even if a forgotten one had its number", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  await eventually(() => ada.page.sharedWorkspaceUnshare(trip));
  await settle(ada, ben);
  // The backup lies between two sharings. The second one and its key are made afterwards and
  // forgotten when the server is put back, so the third sharing can get the same name and number
  // with a different key.
  await server.backUp();
  await shareAgain(ada, trip, ben);
  await writeInJoined(ben, "Forgotten");
  await settle(ben, ada);
  await server.putBack();
  await eventually(async () => {
    await settle(ada, ben);
    for (const { page } of [ada, ben]) {
      const shares = (await page.workspacesList()).map(({ shared }) => shared?.status);
      // Both sides have to notice that the sharing is gone before it is made anew. Otherwise
      // joinWorkspace could take the old active state for the new one.
      expect(shares).not.toContain("active");
    }
  });
  await shareAgain(ada, trip, ben);
  await writeInJoined(ben, "Plan");
  await ada.page.workspaceSwitch(trip);
  await ada.page.docsCreate({ type: "note", title: "Tickets" });
  for (const device of [ada, ben]) {
    await eventually(async () => {
      await settle(ben, ada);
      // "Plan" and "Tickets" go in opposite directions, so reading and writing under the new key
      // is tried from both sides. "Forgotten" was lost on the server and has to come back from the
      // devices.
      expect(await allTitles(device)).toEqual(["Beds", "Forgotten", "Plan", "Route", "Tickets"]);
    });
  }
});

test("a workspace that was made private stays so when the server was put back", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  await server.backUp();
  // The sharing is ended after the backup, so the server that is put back again calls the
  // workspace shared and Ben a member. Ada's device has to go by its own note and not by the
  // server's older state.
  await eventually(() => ada.page.sharedWorkspaceUnshare(trip));
  await settle(ada, ben);
  await server.putBack();
  await ada.page.docsCreate({ type: "note", title: "Private" });
  await settle(ada, ben, ada, ben);
  // "Private" has to have been sent without an error, or its absence at Ben's would prove nothing.
  // It went to Ada's own log and not to the shared one that the server has brought back.
  expect((await ada.page.syncNow()).sync).toMatchObject({ pendingPush: 0, lastError: null });
  expect(await allTitles(ben)).toEqual(["Beds", "Route"]);
});

test("what an owner's computer wrote before it heard that a workspace is private stays, also after the server was put back", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const desk = await ada.home.device("desk");
  await eventually(async () => {
    await settle(desk);
    expect(await allTitles(desk)).toEqual(["Beds", "Route"]);
  });
  await desk.quit();
  await server.backUp();
  await ada.page.workspaceSwitch(trip);
  await eventually(() => ada.page.sharedWorkspaceUnshare(trip));
  await settle(ada);
  // Ada's first computer, which knows that the workspace is private, is off when the server is put
  // back. The second one starts alone with the old view, and the server confirms that view.
  await ada.quit();
  await server.putBack();

  await desk.start();
  await desk.page.workspaceSwitch(trip);
  await desk.page.docsCreate({ type: "note", title: "Late" });
  // "Late" is written and sent while the second computer still takes the workspace for shared. It
  // must not be dropped when the first one comes back with the news, and a new tablet has to find
  // it as well.
  await settle(desk);
  await ada.start();
  const tablet = await ada.home.device("tablet");
  for (const device of [ada, desk, tablet]) {
    await eventually(async () => {
      await settle(ada, desk, device);
      expect(await allTitles(device)).toEqual(["Beds", "Late", "Route"]);
    });
  }
});

test("after an attempt to share that failed, the server has no key of the workspace", async () => {
  const ada = await person("ada");
  await ada.page.docsCreate({ type: "note", title: "Diary" });
  await ada.page.syncNow();
  const { accountId } = await ada.page.accountStatus();
  const publicKey = sharingPublicKey(deriveSharingPrivateKey(fromHex(ada.home.vaultKeyHex)));
  const label = utf8Encode("assistant/shared-workspace/key/v1");
  // This key is wrapped for Ada's real public key, but without any sender's private key, so
  // anybody who knows the public key could have made it. The server offers it below as number 3.
  const wrappedKey = wrapKeyForRecipient(generateWorkspaceKey(), publicKey, label);
  const row = {
    owner: accountId!,
    workspace: "default_1",
    role: "owner",
    status: "unshared",
  } as const;
  const rows = [{ ...row, memberStatus: "active", inviteId: null, keyEpoch: 3, sharedFromSeq: 0 }];
  const prototype = SyncTransport.prototype;
  const failure = new SyncApiError(500, "out of order");
  const owner: RosterMember = { account: accountId!, email: null, role: "owner", publicKey };
  const roster = { members: [owner], departed: [], spentInvites: [] };
  // Sharing and rotating both fail, while the roster and the key list answer as if key 3 were in
  // force. After the failed attempt, the device might be tempted to go on with what the server
  // says it has.
  const lies = [
    vi.spyOn(prototype, "shareWorkspace").mockRejectedValue(failure),
    vi.spyOn(prototype, "rotateWorkspaceKey").mockRejectedValue(failure),
    vi.spyOn(prototype, "sharedWorkspaceRoster").mockResolvedValue(roster),
    vi
      .spyOn(prototype, "sharedWorkspaceKeys")
      .mockResolvedValue({ keyEpoch: 3, keys: [{ epoch: 3, wrappedKey }] }),
  ];
  const push = vi.spyOn(prototype, "pushChanges");
  await expect(ada.page.sharedWorkspaceShare("default")).rejects.toThrow("out of order");
  // The server first calls the workspace unshared and then active, though Ada's attempt has
  // failed. She settles after each claim, and the note written last must not be sealed under epoch
  // 3 in either case.
  for (const status of ["unshared", "active"]) {
    const told = rows.map((one) => ({ ...one, status }));
    lies.push(vi.spyOn(prototype, "listSharedWorkspaces").mockResolvedValue(told));
    await settle(ada);
  }
  await ada.page.docsCreate({ type: "note", title: "More" });
  await ada.page.syncNow();
  const epochs = push.mock.calls.map(([, , address]) => address?.keyEpoch);
  for (const spy of [...lies, push]) spy.mockRestore();
  expect(epochs).not.toContain(3);
});

/** Cleo writes with the newest key that she has. The server keeps that, and gives it to Ada later. */
async function heldBackFrom(cleo: Person) {
  const held: { data: Uint8Array; keyEpoch?: number }[] = [];
  const prototype = SyncTransport.prototype;
  // Cleo's changes are caught together with the epoch they were sealed under, and her device is
  // told that they have arrived. It then quits, so that she can't send anything by herself later.
  const holding = vi.spyOn(prototype, "pushChanges").mockImplementation((blobs, _id, address) => {
    held.push(...blobs.map((data) => ({ data, keyEpoch: address?.keyEpoch })));
    return Promise.resolve({});
  });
  await writeInJoined(cleo, "Planted");
  await cleo.page.syncNow();
  await cleo.quit();
  holding.mockRestore();
  // The caller chooses the log in which the held changes turn up and when, and has to restore the
  // spy that is returned. This makes it possible to deliver changes written for the shared log in
  // the private one that follows.
  return (workspace: string) => {
    const { listChanges } = prototype;
    return vi.spyOn(prototype, "listChanges").mockImplementation(async function (
      this: SyncTransport,
      since,
      ...of
    ) {
      const page = await listChanges.call(this, since, ...of);
      if (of[2] !== workspace) return page;
      // The held changes are numbered on from the end of the log, with latest raised to match.
      // With latest 7 and two of them, they get 8 and 9, and a device that has read up to 9 isn't
      // given them again.
      const planted = held.map((one, at) => ({ ...one, deviceId: "", seq: page.latest + 1 + at }));
      const changes = [...page.changes, ...planted].filter(({ seq }) => seq > since);
      return { ...page, changes, latest: page.latest + planted.length };
    });
  };
}

test("who was in a workspace writes no more there once it is private, also if the server refuses what is sent again", async () => {
  const [ada, cleo] = [await person("ada"), await person("cleo")];
  const { trip } = await shared(ada, [cleo]);
  const plant = await heldBackFrom(cleo);
  await ada.page.workspaceSwitch(trip);
  await ada.page.sharedWorkspaceUnshare(trip);
  const tooLarge = new SyncApiError(413, "too large");
  // When a workspace becomes private, Ada's device sends its content again under a new key. This
  // is refused as too large, so the private log holds nothing of hers, while the changes from Cleo
  // are there under a key that Ada knows from before.
  const refusing = vi.spyOn(SyncTransport.prototype, "pushChanges").mockRejectedValue(tooLarge);
  const lies = [refusing, plant(`${trip}_2`)];
  await settle(ada);
  for (const spy of lies) spy.mockRestore();
  expect(await ada.titles()).toEqual(["Route"]);
});

test("who was in a workspace writes no more there once it is private, also under a key of which the server said that it had failed", async () => {
  const [ada, ben, cleo] = [await person("ada"), await person("ben"), await person("cleo")];
  const { trip } = await shared(ada, [ben, cleo]);
  const prototype = SyncTransport.prototype;
  const { rotateWorkspaceKey, sharedWorkspaceKeys } = prototype;
  // The rotation takes place on the server, but Ada's device is told that it has failed. Cleo can
  // get the new key and writes with it, while Ada's side has reason to think that the key was
  // never in use.
  const failing = vi.spyOn(prototype, "rotateWorkspaceKey").mockImplementation(async function (
    this: SyncTransport,
    ...of
  ) {
    await rotateWorkspaceKey.apply(this, of);
    throw new SyncApiError(500, "out of order");
  });
  const members = await ada.page.sharedWorkspaceMembers(trip);
  const { account } = members.find(({ email }) => email === ben.email)!;
  const removing = ada.page.sharedWorkspaceRemove(trip, account);
  await expect(removing).rejects.toThrow("out of order");
  failing.mockRestore();
  const plant = await heldBackFrom(cleo);

  // The server hides the new key, and that anybody has it.
  const nobody = { members: [], departed: [], spentInvites: [] };
  const hiding = [
    vi.spyOn(prototype, "sharedWorkspaceRoster").mockResolvedValue(nobody),
    vi.spyOn(prototype, "sharedWorkspaceKeys").mockImplementation(async function (
      this: SyncTransport,
      ...of
    ) {
      const { keyEpoch, keys } = await sharedWorkspaceKeys.apply(this, of);
      // A missing number stays missing, and any other one becomes 1. Together with the filter, the
      // answer looks as if the key made for Ben's removal did not exist.
      return { keyEpoch: keyEpoch && 1, keys: keys.filter(({ epoch }) => epoch === 1) };
    }),
  ];
  await ada.page.workspaceSwitch(trip);
  await ada.page.sharedWorkspaceUnshare(trip);
  for (const spy of hiding) spy.mockRestore();
  // Ada settles once before the held change turns up, so the private log is in use by then. The
  // change sealed with the doubtful key must be refused there although Ada's device made that key
  // itself.
  await settle(ada);
  const lie = plant(`${trip}_2`);
  await settle(ada);
  lie.mockRestore();
  expect(await ada.titles()).toEqual(["Route"]);
});

test("the owner's computers use no key that they haven't noted", async () => {
  const ada = await person("ada");
  const { trip } = await shared(ada, []);
  await ada.quit();
  // The server got this key from another computer, from which it had held back who was removed.
  const known = generateWorkspaceKey();
  const privateKey = deriveSharingPrivateKey(fromHex(ada.home.vaultKeyHex));
  const place = { workspace: `${trip}_1`, epoch: 1 };
  // This wrap is correct in every respect that can be checked: Ada's own key as the sender, her
  // public key as the receiver, and the right workspace and epoch. Only her computers' notes can
  // tell that it isn't the key they know as number 1.
  const wrappedKey = wrapWorkspaceKey(known, privateKey, sharingPublicKey(privateKey), place);
  const prototype = SyncTransport.prototype;
  const { sharedWorkspaceKeys } = prototype;
  const lie = vi.spyOn(prototype, "sharedWorkspaceKeys").mockImplementation(async function (
    this: SyncTransport,
    ...of
  ) {
    const { keyEpoch, keys } = await sharedWorkspaceKeys.apply(this, of);
    return { keyEpoch, keys: keys.map((key) => (key.epoch === 1 ? { ...key, wrappedKey } : key)) };
  });
  const push = vi.spyOn(prototype, "pushChanges");
  await ada.start();
  await ada.page.workspaceSwitch(trip);
  await ada.page.docsCreate({ type: "note", title: "Later" });
  await settle(ada);
  // The second argument of pushChanges is the log. Only what goes to the shared log counts here,
  // since the private ones have keys of their own.
  const sent = push.mock.calls.filter(([, workspace]) => workspace === `${trip}_1`);
  for (const spy of [lie, push]) spy.mockRestore();
  // Opening a record with the wrong key can throw, and that counts here as not open. What matters
  // is whether the exchanged key reads anything that was sent.
  const isOpen = (record: Uint8Array) => {
    try {
      return openRecord(known, record) !== undefined;
    } catch {
      return false;
    }
  };
  // Ada's device has gone on to number 2, a key that it made itself, instead of stopping. Only
  // with this do the records below show that something was sent, and that the exchanged key opens
  // none of it.
  expect(sent.map(([, , address]) => address?.keyEpoch)).toContain(2);
  expect(sent.flatMap(([records]) => records).some(isOpen)).toBe(false);
});

test("what another computer has written in a kept copy is shared only if the user agrees", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const desk = await ben.home.device("desk");
  const { trip } = await shared(ada, [ben]);
  await eventually(async () => {
    await settle(desk);
    expect(await allTitles(desk)).toContain("Route");
  });
  const { account } = (await ada.page.sharedWorkspaceMembers(trip)).at(-1)!;
  await ada.page.sharedWorkspaceRemove(trip, account);
  await settle(ben, desk);
  const copy = (await ben.page.workspacesList()).find(({ ended }) => ended)!;
  for (const { page } of [ben, desk]) await page.workspaceSwitch(copy.id);
  await settle(ben, desk);
  // Ben's first computer is off while the second one writes "Diary" into the kept copy. The
  // changes of that copy are then held back from the first, so it can't know of the note when the
  // invite is accepted.
  await ben.quit();
  await desk.page.docsCreate({ type: "note", title: "Diary" });
  await desk.page.syncNow();
  await desk.quit();

  const lie = holdChangesBack(copy.id);
  await ben.start();
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  const [invite] = await eventually(async () => {
    const invites = await ben.page.sharedWorkspaceInvites();
    expect(invites).toMatchObject([{ copyId: copy.id }]);
    return invites;
  });
  // The copyId is left out, although the invite offers it. The user thus hasn't agreed to share
  // the copy, unlike in joinWorkspace, where it is passed along.
  await ben.page.sharedWorkspaceAccept(invite!.id);
  await settle(ada, ben, ada, ben);
  lie.mockRestore();
  // Only now does the second computer come back, and the changes are no longer held back. "Diary"
  // must stay away from Ada even after several rounds with both of Ben's computers.
  await desk.start();
  await settle(desk, ben, ada, desk, ben, ada);
  expect(await allTitles(ada)).toEqual(["Beds", "Route"]);
});

test("what is written in a kept copy stays private until its owner lets them in again", async () => {
  const [ada, ben] = [await person("ada"), await person("ben")];
  const { trip } = await shared(ada, [ben]);
  const { account } = (await ada.page.sharedWorkspaceMembers(trip)).at(-1)!;
  await ada.page.sharedWorkspaceRemove(trip, account);
  await settle(ben);
  await ada.page.sharedWorkspaceInvite(trip, ben.email);
  // Ada's computer is off, so Ben's acceptance stays without an answer. He agrees to take up the
  // copy and then writes "Diary" into it while he is still waiting to be let in.
  await ada.quit();
  const [invite] = await ben.page.sharedWorkspaceInvites();
  await ben.page.sharedWorkspaceAccept(invite!.id, invite!.copyId);
  await ben.page.workspaceSwitch(invite!.copyId!);
  await ben.page.docsCreate({ type: "note", title: "Diary" });
  await ada.start();
  await settle(ada, ben, ada, ben);
  expect(await allTitles(ada)).toEqual(["Beds", "Route"]);
  expect(await allTitles(ben)).toEqual(["Beds", "Diary", "Route"]);
  // Ben has been let in by now, so "Diary" isn't missing at Ada's because he was still waiting. It
  // was written after he had agreed and stays with him alone.
  expect((await ben.page.workspacesList()).some(({ shared }) => shared?.status === "active")).toBe(
    true,
  );
});

test("an old copy on a new computer makes no private workspace shared again", async () => {
  const ada = await person("ada");
  const desk = await ada.home.device("desk");
  const { trip } = await shared(ada, []);
  await eventually(async () => {
    await settle(desk);
    expect(await allTitles(desk)).toEqual(["Beds", "Route"]);
  });
  const prototype = SyncTransport.prototype;
  const upload = vi.spyOn(prototype, "uploadTransferChunk");
  // A whole copy is passed from Ada's first computer to the second while Trip is still shared. The
  // third argument of the upload is the chunk itself, and it is kept to be handed out again after
  // the sharing has ended.
  const asked = await desk.page.syncRelayRequest(true);
  await ada.page.syncRelayServe(asked.id);
  const [, , old] = upload.mock.lastCall!;
  upload.mockRestore();
  await ada.page.sharedWorkspaceUnshare(trip);
  await settle(ada, desk);
  for (const { quit } of [ada, desk]) await quit();

  const { listTransfers, listChanges } = prototype;
  const lies = [
    vi.spyOn(prototype, "listTransfers").mockImplementation(async function (
      this: SyncTransport,
      id,
    ) {
      const transfers = await listTransfers.call(this, id);
      // The tablet's request seems to have been answered at once with a single chunk, and the
      // download returns the old one. No computer of Ada's is running that could have served it.
      return transfers.map((one) => ({ ...one, status: "complete", chunkCount: 1 }));
    }),
    vi.spyOn(prototype, "downloadTransferChunk").mockResolvedValue(old),
    vi.spyOn(prototype, "listChanges").mockImplementation(async function (
      this: SyncTransport,
      since,
      ...of
    ) {
      // The registry's log seems to have nothing new, so the tablet can't learn from there that
      // Trip was made private. It has to notice by itself that the copy's state is out of date,
      // and must not list the workspace on the strength of it.
      const isList = of[2] === "_registry";
      return isList
        ? { changes: [], latest: since, floor: 0 }
        : listChanges.call(this, since, ...of);
    }),
  ];
  const tablet = await ada.home.device("tablet");
  const { id } = await tablet.page.syncRelayRequest(true);
  await tablet.page.syncRelayAwait(id);
  const listed = await tablet.page.workspacesList();
  for (const spy of lies) spy.mockRestore();
  expect(listed.map(({ id: workspace }) => workspace)).not.toContain(trip);
});
