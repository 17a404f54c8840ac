/*
 * Tests how a device comes by an account's key and notes: through an invite, a key sent by another
 * device, a backup file, or a copy requested from another device. One account server, started at
 * load, is shared by the tests, while each test gets a fresh household of devices that is closed
 * afterwards. The helpers build a laptop with known contents, drive one way in, and compare a
 * device with those contents. Several tests first shorten the server's log, write to its database,
 * replace client methods or edit a backup. What arrives in the background is checked by polling.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AccountSnapshotPayload } from "../../main/account/account-snapshot.ts";
import { publishedKeyOf } from "../../main/account/vault.ts";
import { fromHex, toBase64 } from "../../main/crypto/encodings.ts";
import { deriveSharingPrivateKey } from "../../main/crypto/keys.ts";
import { openDatabase, type SqlValue } from "../../main/store/sqlite.ts";
import { KeychainCredentialStore } from "../../main/connections/credential-store.ts";
import { AccountClient } from "../../main/sync/client/account-client.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";
import { protectSnapshot } from "../../main/sync/copies/snapshot-file.ts";
import { openWorkspaceKeys } from "../../main/sync/client/workspace-keyring.ts";
import { sealChanges } from "../../main/sync/engine/partition-outbox.ts";
import {
  applySnapshot,
  changesOf,
  initCrdtDoc,
  saveCrdtDoc,
} from "../../main/sync/merging/crdt-document.ts";
import { toSnapshot } from "../../main/sync/merging/crdt-shape.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import {
  askForKey,
  eventually,
  household,
  sendKey,
  titlesByWorkspace,
  type Device,
  type Household,
} from "../stand-ins/device.ts";

/**
 * Holds the server's database, which tamper opens by its path, and the disk images that killedAt
 * makes. It is removed as a whole once the server has closed.
 */
const dataDir = mkdtempSync(join(tmpdir(), "joining-"));
// The host reads its server's address while it loads.
let onRequest: (line: string) => void = () => {};
/**
 * The arrow looks up onRequest anew for each logged line. Passing onRequest itself would hand over
 * the empty function for good, and the one that killedAt assigns later would not be called.
 */
const server = await startTestServer({ dataDir, log: (line) => onRequest(line) });
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * This has to be a dynamic import. A static one is evaluated before the body of the module, so the
 * host would load before the address is set in the line above.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(async () => {
  await server.close();
  rmSync(dataDir, { recursive: true });
});

let home: Household;
// The void makes the hook return undefined. Vitest takes a function returned from beforeEach for a
// cleanup step, so the hook hands back nothing at all.
beforeEach(() => void (home = household(server, startHost)));
afterEach(() => home.close());

/** A laptop with two workspaces, each with a note. One of them is open. */
async function laptopWithData(): Promise<Device> {
  const laptop = await home.device("laptop");
  // Creating a workspace also opens it, so "Plan" lands in "Work". The switch back to "default"
  // then puts "Shopping" there and leaves that workspace open, which is where expectEverything
  // begins. The sync at the end brings both notes to the server before a test adds a device.
  await laptop.page.workspaceCreate({ name: "Work" });
  await laptop.page.docsCreate({ type: "note", title: "Plan" });
  await laptop.page.workspaceSwitch("default");
  await laptop.page.docsCreate({ type: "note", title: "Shopping" });
  await laptop.page.syncNow();
  return laptop;
}

/**
 * Compares a device with the contents from laptopWithData. It needs "default" to be open, or about
 * to open, and goes back there at the end, so it can be used again on the same device. The
 * workspace with the id "default" is listed under the name "Family". The notes are polled for, but
 * the list is read just once: when "Shopping" is there, both workspaces must be listed.
 */
async function expectEverything(device: Device) {
  const { page } = device;
  await eventually(async () => expect(await device.titles()).toEqual(["Shopping"]));
  const listed = await page.workspacesList();
  expect(listed.map(({ name }) => name).sort()).toEqual(["Family", "Work"]);
  const work = listed.find(({ name }) => name === "Work")!;
  expect(await page.workspaceSwitch(work.id)).toMatchObject({ status: "open" });
  await eventually(async () => expect(await device.titles()).toEqual(["Plan"]));
  await page.workspaceSwitch("default");
}

/** Does what somebody with access to the server's database can do. */
function tamper(sql: string, ...values: SqlValue[]) {
  // Opens a second connection to the file of the running server, so the change goes past the
  // server's own code. The values are bound to the question marks in the statement, in their
  // order.
  const database = openDatabase(join(dataDir, "account-server.db"));
  database.prepare(sql).run(...values);
  database.close();
}

/**
 * The first half of a pairing: one device makes the invite and the other redeems it. The pairingId
 * and the code come from the side that redeemed, and the tests hand them to pairingApprove on the
 * side that invited. Nothing is approved yet, so a test can still step in between.
 */
async function invited(laptop: Device, phone: Device) {
  const { inviteUrl } = await laptop.page.pairingStart();
  return phone.page.pairingRedeem({ invite: inviteUrl, deviceName: "Desk" });
}

test("a new device joins by an invite, and has every workspace", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { signedIn: false });
  const { pairingId, code } = await invited(laptop, desk);
  expect(await laptop.page.pairingPoll(pairingId)).toMatchObject({
    status: "redeemed",
    deviceName: "Desk",
  });

  // The wait is started but not awaited, because it ends only after the approval in the next line.
  // Awaiting it here would stop the test before the laptop approves.
  const joined = desk.page.pairingAwait(pairingId);
  const approved = await laptop.page.pairingApprove(pairingId, code);
  expect(approved).toMatchObject({ served: true, chunks: 1 });
  expect((await joined).docs).toBeGreaterThan(0);
  expect(await desk.page.accountStatus()).toMatchObject({ signedIn: true, vaultReady: true });
  await expectEverything(desk);
});

test("whoever has gone back joins nothing when the approval comes later", async () => {
  const laptop = await home.device("laptop");
  const desk = await home.device("desk", { signedIn: false });
  const { pairingId, code } = await invited(laptop, desk);
  // The expectation is attached before the device gives up, so the rejection already has a handler
  // when it comes. Otherwise it could be reported as an unhandled rejection while the test is
  // still at the next lines.
  const joined = expect(desk.page.pairingAwait(pairingId)).rejects.toThrow("is over");
  await desk.page.accountGiveUp();
  // Whether this late approval succeeds or fails is left open, so it is not awaited and its error
  // is dropped. What counts is that the waiting side ends with "is over" and stays signed out.
  laptop.page.pairingApprove(pairingId, code).catch(() => {});
  await joined;
  expect(await desk.page.accountStatus()).toMatchObject({ signedIn: false });
});

test("a signed-in device asks for the key, and has every workspace", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { withKey: false });
  const { requestId, code } = await askForKey(desk, laptop);
  expect(await laptop.page.vaultRequestsList()).toMatchObject([{ deviceName: "desk" }]);
  expect(await laptop.page.vaultRequestApprove(requestId, code)).toEqual({ ok: true });
  await desk.page.vaultRequestAwait();
  expect(await desk.page.accountStatus()).toMatchObject({ vaultReady: true });
  await expectEverything(desk);
  // A request can be approved once. The second try with the same id and code is answered with ok:
  // false and a message, not with a thrown error, so callers have to look at the result.
  expect(await laptop.page.vaultRequestApprove(requestId, code)).toEqual({
    ok: false,
    message: "That request is no longer waiting.",
  });
});

/** Saves a backup of this device and returns the path of the file. */
async function backupOf({ page, shell, profile }: Device, passphrase: string): Promise<string> {
  const path = join(profile, "backup.asnap");
  shell.answers.save = path;
  expect(await page.syncExportBackup(passphrase)).toEqual({ saved: true, path });
  writeFileSync(path, shell.saved.at(-1)!.bytes);
  return path;
}

test("a device without the key restores everything from a backup file", async () => {
  const laptop = await laptopWithData();
  const path = await backupOf(laptop, "open sesame");
  // With the laptop gone, no device can send the key, so the file is the one place left from which
  // the desk can get it.
  await laptop.quit();

  const desk = await home.device("desk", { withKey: false });
  desk.shell.answers.open = path;
  expect(await desk.page.syncPickBackup()).toEqual({ path, protection: "passphrase" });
  // Tries a wrong passphrase and then none at all. The status is read after each failure, because
  // a refused import must not leave the device with a key. The right passphrase then has to work
  // on the same device, after both failures.
  for (const [passphrase, message] of [
    ["open says me", "Wrong passphrase for this backup"],
    [undefined, "This backup is protected with a passphrase."],
  ]) {
    await expect(desk.page.syncImportBackup(path, passphrase)).rejects.toThrow(message);
    expect(await desk.page.accountStatus()).toMatchObject({ vaultReady: false });
  }
  expect(await desk.page.syncImportBackup(path, "open sesame")).toMatchObject({ imported: true });
  await expectEverything(desk);

  // The account now has a new key, and a device that gets it also finds everything.
  const third = await home.device("third", { signedIn: false });
  await pair(desk, third);
  await expectEverything(third);
});

test("what somebody has written on this computer goes to nobody else's account, whatever the server says", async () => {
  const laptop = await laptopWithData();
  const { accountId } = await laptop.page.accountStatus();
  await laptop.page.accountSignOut();
  // The real method is taken from the prototype before the spy replaces it. Read afterwards, it
  // would be the mock, which would then call itself without end.
  const { enrollWithGrant } = AccountClient.prototype;
  const lie = vi.spyOn(AccountClient.prototype, "enrollWithGrant");
  // A plain function is needed here, since an arrow would not receive the client as its this. The
  // real enrolment takes place, and only the accountId in the answer is swapped for that of the
  // laptop's former account.
  lie.mockImplementation(async function (this: AccountClient, ...device) {
    return { ...(await enrollWithGrant.apply(this, device)), accountId: accountId! };
  });
  // Answers 1 to the question about giving away the notes on this computer and 0 to other
  // questions, by the start of the message. The spy sits on this laptop's own shell, so the
  // visitor's device is not affected.
  vi.spyOn(laptop.shell.dialogs, "ask").mockImplementation(async ({ message }) =>
    message.startsWith("Give the notes on this computer") ? 1 : 0,
  );
  const visitor = household(server, startHost);
  const theirs = await visitor.device("theirs");
  const { pairingId, code } = await invited(theirs, laptop);
  const joined = laptop.page.pairingAwait(pairingId);
  // The join may succeed or fail under the false answer, so both errors are dropped. The test
  // judges by the state afterwards: the laptop is signed in under the id that the server claimed,
  // yet shows none of the notes written there before.
  theirs.page.pairingApprove(pairingId, code).catch(() => {});
  await joined.catch(() => {});
  lie.mockRestore();
  expect(await laptop.page.accountStatus()).toMatchObject({ signedIn: true, accountId });
  expect(await laptop.titles()).toEqual([]);
  await visitor.close();
});

test("an account to which the server gives another id is the same one here, and can be forgotten", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { signedIn: false });
  await pair(laptop, desk);
  // This setting serves as a mark on the account's local data. If 12 is read back after the second
  // pairing, the device has found the same account again, although the server now appends "ab" to
  // its id.
  await desk.page.settingsUpdate({ maxSteps: 12 });
  await desk.page.accountSignOut();
  const { enrollWithGrant } = AccountClient.prototype;
  const lies = [
    vi.spyOn(AccountClient.prototype, "enrollWithGrant").mockImplementation(async function (
      this: AccountClient,
      ...device
    ) {
      const answer = await enrollWithGrant.apply(this, device);
      return { ...answer, accountId: `${answer.accountId}ab` };
    }),
    vi.spyOn(SyncTransport.prototype, "me").mockRejectedValue(new Error("no address")),
  ];
  // The pairing is reported as failed because the copy does not arrive, but the device is signed
  // in far enough to show the account's settings. The next line relies on that.
  await expect(pair(laptop, desk)).rejects.toThrow("the copy of your data did not arrive");
  await eventually(async () => expect((await desk.page.settingsGet()).maxSteps).toBe(12));
  await desk.page.accountSignOut({ force: true, forgetKey: true });
  for (const lie of lies) lie.mockRestore();
  // Reads the credential file directly instead of asking the app for its status. After signing out
  // with forgetKey, neither a version of the kept vault keys nor one of the session may be left in
  // it, also not under the other id.
  const file = join(desk.profile, "device-install.json");
  const kept = new KeychainCredentialStore(file, desk.shell.secrets);
  expect(await kept.versions("account.keptVaultKeys")).toEqual([]);
  expect(await kept.versions("account.session")).toEqual([]);
});

test.each(["go, too", "stay"])("when the key is forgotten, others' notes here %s", async (what) => {
  const laptop = await laptopWithData();
  await laptop.page.accountSignOut();
  // The visitor has an address of their own, so after the pairing the laptop's disk holds data of
  // two accounts: the former owner's and that of the visitor who is signed in now.
  const visitor = household(server, startHost, "ben@home.example");
  await pair(await visitor.device("theirs"), laptop);
  const { questions, answers } = laptop.shell;
  // Setting the length to 0 empties the same array that the shell goes on filling. Questions asked
  // during the pairing are gone, and the list checked below holds just the one from signing out.
  questions.length = 0;
  // Button 1 keeps the notes and button 0 deletes them. With "stay", one folder is left under
  // accounts, that of the former owner; with "go, too", there is none.
  answers.button = what === "stay" ? 1 : 0;
  await laptop.page.accountSignOut({ force: true, forgetKey: true });
  expect(questions).toMatchObject([
    { message: "Delete the notes that are still on this computer?" },
  ]);
  await eventually(async () => {
    const folders = readdirSync(join(laptop.profile, "accounts"));
    expect(folders).toHaveLength(what === "stay" ? 1 : 0);
  });
  // Whoever can't sign in any more can still delete them.
  const { hasNotesHere = false } = await laptop.page.accountStatus();
  // The status can lack this field, hence the default of false above. In the "go, too" case
  // nothing is left to delete, and the deletion below must end just as well with an empty folder.
  expect(hasNotesHere).toBe(what === "stay");
  answers.button = 0;
  await laptop.page.accountDeleteNotesHere();
  await eventually(() => expect(readdirSync(join(laptop.profile, "accounts"))).toEqual([]));
  await visitor.close();
});

test("what is no backup of this account is refused, and nothing changes", async () => {
  const laptop = await laptopWithData();
  const path = await backupOf(laptop, "");
  const good = JSON.parse(readFileSync(path, "utf8")) as AccountSnapshotPayload;
  const [first] = good.workspaces;
  // Puts a changed copy of the first body after the good workspaces. A reader that stored the
  // workspaces as it went would already have written the good ones when it came to the bad entry,
  // so the whole file has to be checked first.
  const withBody = (body: object) => ({
    ...good,
    workspaces: [...good.workspaces, { partition: "default", body: { ...first!.body, ...body } }],
  });
  // Each case is a name, the contents of the file and a part of the expected error. The first is a
  // well-formed backup of another account, which fails when the user declines. The others fail by
  // their form: a bare string, an id that would lead out of its folder if used as a path, or a
  // position given as text instead of a number.
  const cases: [string, unknown, string][] = [
    [
      "another account's",
      { ...good, accountId: "somebody", workspaces: [] },
      "Nothing was changed",
    ],
    ["no backup", "hello", "Malformed"],
    ["a later version", { ...good, v: 3 }, "Malformed"],
    ["a path for an id", { ...good, registry: [{ id: "../../x", name: "x" }] }, "Malformed"],
    [
      "the list as a workspace",
      { ...good, workspaces: [{ ...first, partition: "_registry" }] },
      "Malformed",
    ],
    ["a body of another account", withBody({ accountId: "somebody" }), "Malformed"],
    [
      "a document that is none",
      withBody({ docs: [{ docId: "a", state: "aGVsbG8=" }] }),
      "Malformed",
    ],
    ["an empty document", withBody({ docs: [{ docId: "a", state: "" }] }), "Malformed"],
    ["no position", withBody({ upToSeq: "9" }), "Malformed"],
  ];
  const desk = await home.device("desk", { withKey: false });
  // Button 1 declines, which matters for the first case. One desk goes through the whole list, so
  // anything that a refused file left behind would show in the comparison at the end.
  desk.shell.answers.button = 1;
  const before = await desk.page.workspacesList();
  for (const [name, payload, message] of cases) {
    writeFileSync(path, JSON.stringify(payload));
    // The name is passed to expect as its message, so a failure tells which case it was.
    await expect(desk.page.syncImportBackup(path), name).rejects.toThrow(message);
  }
  expect(await desk.page.accountStatus()).toMatchObject({ vaultReady: false, sync: null });
  expect(await desk.page.workspacesList()).toEqual(before);
});

test("words that come late from the screen of a workspace are written in no other one", async () => {
  const { page } = await laptopWithData();
  const [shopping] = await page.docsList({ type: "note" });
  page.setPlace((await page.workspaceState()).place);
  // The page from here() stays bound to the place set in the line above, which is "default".
  // Switching to "Work" does not move it along, and this is how a late write can be told from one
  // meant for the open workspace.
  const family = page.here();
  const work = (await page.workspacesList()).find(({ name }) => name === "Work")!;
  await page.workspaceSwitch(work.id);
  // Kept as a function so that the same write can be tried twice through the same bound page. It
  // is refused while "Work" is open and goes through when "default" is open again, so the refusal
  // does not use up the page.
  const write = () => family.docsUpdate(shopping!.id, { body: "Bread" });
  await expect(write()).rejects.toThrow("This workspace isn’t open any more");
  await page.workspaceSwitch("default");
  expect(await write()).toMatchObject({ body: "Bread" });
});

test("a backup outlasts its account, if the user says that it is theirs", async () => {
  const laptop = await laptopWithData();
  const path = await backupOf(laptop, "open sesame");
  const { email } = await laptop.page.accountStatus();
  await laptop.quit();
  const { transport } = await server.signIn(email!);
  // Removes the account through a separate sign-in with the same address. The desk then signs in
  // with that address but not to the account that the backup names, which is why it has to ask
  // before restoring.
  await transport.deleteAccount();
  const desk = await home.device("desk", { withKey: false });
  await desk.page.syncImportBackup(path, "open sesame");
  expect(desk.shell.questions).toMatchObject([
    { message: expect.stringContaining("Restore it into the account of") },
  ]);
  await expectEverything(desk);
  const second = await home.device("second", { withKey: false });
  await second.page.accountSetupVault();
  await second.page.syncImportBackup(path, "open sesame");
  // The backup holds two workspaces. The third comes from this device having set up a key of its
  // own before the import: what it had by then is kept beside the restored ones.
  expect(await second.page.workspacesList()).toHaveLength(3);
});

test("the key in a backup of another address comes only if both addresses are the user's", async () => {
  const laptop = await laptopWithData();
  const path = await backupOf(laptop, "");
  const file = JSON.parse(readFileSync(path, "utf8")) as AccountSnapshotPayload;
  // The server could say that the family's account has signed in.
  const theirs = { ...file, vaultKey: "ab".repeat(32), email: "family@home.example" };
  const protection = { kind: "passphrase", passphrase: "open sesame" } as const;
  // The edited contents are sealed with the right passphrase, so the import gets past that check.
  // The account id is still the user's own; what differs is the address and the key, and the
  // question about the address has to stop it.
  writeFileSync(path, protectSnapshot(theirs, protection));
  const desk = await home.device("desk", { withKey: false });
  // The user declines with button 1. The list of questions is compared as a whole, so the device
  // must have asked exactly once before it refused.
  desk.shell.answers.button = 1;
  await expect(desk.page.syncImportBackup(path, "open sesame")).rejects.toThrow(
    "Nothing was changed",
  );
  expect(desk.shell.questions).toMatchObject([{ message: "Take the key of family@home.example?" }]);
});

test("a readable file that somebody has changed brings neither their key nor them, nor a program of theirs", async () => {
  const laptop = await laptopWithData();
  const path = await backupOf(laptop, "");
  const file = JSON.parse(readFileSync(path, "utf8")) as AccountSnapshotPayload;
  const { accountId: owner } = file;
  const shared = { owner, workspace: "default_1", role: "owner", status: "active" } as const;
  const guests = { "log 1 0": 1, "member mallory abab ": 2, "accepted theirs": 3 };
  // Each entry of the list appears twice, so two workspaces become four entries, all with the
  // invented sharing and guests. An import that merges duplicates must not let these fields
  // through on either one.
  const registry = file.registry.flatMap((entry) => Array(2).fill({ ...entry, shared, guests }));
  const vaultKey = "ab".repeat(32);
  const [shopping] = await laptop.page.docsList({ type: "note" });
  const note = toSnapshot(shopping!);
  // The document begins as a plugin and then takes over the note's snapshot. Its final state
  // therefore reads as a note, and only what came before tells that it was a plugin. A check of
  // the final type alone would let it in.
  const disguised = applySnapshot(initCrdtDoc({ ...note, type: "plugin" }), note);
  const state = toBase64(saveCrdtDoc(disguised));
  for (const { body } of file.workspaces) body.docs.push({ docId: "helper", state });
  writeFileSync(path, JSON.stringify({ ...file, registry, vaultKey }));

  const desk = await home.device("desk", { withKey: false });
  // The laptop already has the account's key and the desk has none, so the two go into the import
  // from different states. The file is accepted on both, but the added document has to be missing
  // afterwards.
  for (const { page, profile } of [laptop, desk]) {
    await page.syncImportBackup(path);
    expect(await page.docsList({ ids: ["helper"] })).toEqual([]);
    // The stored list is read as text, because a name left in a field that no screen shows would
    // still be found this way.
    const list = readFileSync(join(profile, "accounts", owner, "workspaces.json"), "utf8");
    expect(list).not.toMatch(/mallory|theirs/);
  }
  const { email } = await desk.page.accountStatus();
  const { transport } = await server.signIn(email!);
  const { publicKey } = await transport.getSharingKey();
  // The server must not hold the public key that belongs to the planted vaultKey. If it did, the
  // device would have taken the key from the file and published it as its own.
  expect(publicKey).not.toBe(publishedKeyOf(vaultKey));
  await expectEverything(desk);
});

async function pair(laptop: Device, desk: Device) {
  const { pairingId, code } = await invited(laptop, desk);
  // The wait begins before the approval, as the two sides work at the same time. An error on
  // either side makes pair reject, and the test with the changed account id relies on this.
  const joined = desk.page.pairingAwait(pairingId);
  await laptop.page.pairingApprove(pairingId, code);
  await joined;
}

async function restore(laptop: Device, desk: Device) {
  // Takes the same two devices in the same order as pair and sendKey, so the table of kills below
  // can use any of the three as its way in.
  await desk.page.syncImportBackup(await backupOf(laptop, "open sesame"), "open sesame");
}

/** The contents of the device's disk if it had been killed after each of these requests. */
async function killedAt(steps: RegExp[], device: Device, work: () => Promise<unknown>) {
  const images: string[] = [];
  const left = new Set(steps);
  // Runs inside the server while it logs a request. The hosts live in the same process, so the
  // synchronous copy holds them up until the image is complete. A pattern is removed at its first
  // match, and one line uses up at most one pattern, so each step gives one image.
  onRequest = (line) => {
    const step = [...left].find((pattern) => pattern.test(line));
    if (!step) return;
    left.delete(step);
    images.push(mkdtempSync(join(dataDir, "image-")));
    cpSync(device.profile, images.at(-1)!, { recursive: true });
  };
  await work();
  onRequest = () => {};
  // A pattern that no request has matched would mean an image too few, and the tests below would
  // pass without having tried that moment.
  expect([...left]).toEqual([]);
  await device.quit();
  // The latest state comes first, because an attempt from an earlier one signs the device in again.
  return images.reverse();
}

const kills = [
  {
    name: "joining by an invite",
    options: { signedIn: false },
    join: pair,
    steps: [/enroll/, /^POST .*transfers /],
  },
  {
    name: "receiving the key",
    options: { withKey: false },
    join: sendKey,
    steps: [/requests.*complete/, /^GET .*chunks/],
  },
  {
    name: "restoring a backup",
    options: { withKey: false },
    join: restore,
    steps: [/^POST .*sync.changes/],
  },
];
// The field join is renamed to enter, because join is already the path function in this module.
for (const { name, options, join: enter, steps } of kills) {
  test(`killed while ${name}, a device gets everything at its next start or its next try`, async () => {
    const laptop = await laptopWithData();
    const { accountId } = await laptop.page.accountStatus();
    // After this, the data can only come from copies.
    for (const { id } of await laptop.page.workspacesList()) server.pruneLog(accountId!, id, 1e9);

    const desk = await home.device("desk", options);
    // The desk first joins completely while the images are taken, and quits. Then each image is
    // started as if it were the desk's disk, and quits before the next one, so two states of the
    // same device do not run side by side.
    for (const profile of await killedAt(steps, desk, () => enter(laptop, desk))) {
      const again = await home.device("desk", { profile });
      // An image from before the key was stored has to go through the same way in again. One that
      // already has the key must manage from its own disk and the server.
      if (!(await again.page.accountStatus()).vaultReady) await enter(laptop, again);
      await eventually(async () => {
        expect((await again.page.workspaceState()).activeId).toBe("default");
      });
      // The log was shortened, so a device that has the key but not the copy can't catch up from
      // the server. It then asks the laptop for one. The wait is started before the laptop serves,
      // and "all your workspaces" confirms that the request covers more than the open workspace.
      if ((await again.page.syncNow()).sync?.bootstrapRequired) {
        const { id } = await again.page.syncRelayRequest(true);
        const arrived = again.page.syncRelayAwait(id);
        const [request] = await laptop.page.syncRelayList();
        expect(request).toMatchObject({ id, workspaceName: "all your workspaces" });
        await laptop.page.syncRelayServe(id);
        expect((await arrived).workspaces).toMatchObject({ notCopied: [] });
      }
      await expectEverything(again);
      await again.quit();
    }
  });
}

test("an imported backup brings back what was deleted or emptied since, when the user says so", async () => {
  const [laptop, desk] = [await laptopWithData(), await home.device("desk")];
  const kept = await laptop.page.docsCreate({ type: "note", title: "Recipe", body: "flour" });
  await laptop.page.docsCreate({ type: "todo", title: "Call Ben" });
  const times = { start: "2030-01-04T10:00", end: "2030-01-04T11:00" };
  await laptop.page.docsCreate({ type: "event", title: "Dentist", data: times });
  const path = await backupOf(laptop, "open sesame");
  for (const type of ["todo", "event"]) {
    for (const { id } of await laptop.page.docsList({ type })) await laptop.page.docsDelete(id);
  }
  await laptop.page.docsUpdate(kept.id, { body: "" });
  await laptop.page.docsCreate({ type: "note", title: "Later" });

  // The deletions and the emptied text are later than the backup, so a plain import leaves them as
  // they are. It adds 0 documents and reports three titles: the deleted "Call Ben" and "Dentist"
  // and the emptied "Recipe". They are sorted because their order is of no interest.
  const { docs, missing } = await laptop.page.syncImportBackup(path, "open sesame");
  expect({ docs, missing: missing.sort() }).toEqual({
    docs: 0,
    missing: ["Call Ben", "Dentist", "Recipe"],
  });
  expect(await laptop.titles("todo")).toEqual([]);
  // Only this call writes the three back. The changes then have to reach the desk too, which did
  // not import anything, while "Later", written after the backup, must survive.
  expect(await laptop.page.syncBringBack(path, "open sesame")).toBe(3);
  for (const { page } of [laptop, desk]) {
    await eventually(async () => {
      await page.syncNow();
      expect((await page.docsList({ ids: [kept.id] }))[0]!.body).toBe("flour");
      expect((await page.docsList({ type: "todo" })).map(({ title }) => title)).toEqual([
        "Call Ben",
      ]);
      expect(await page.docsList({ type: "event" })).toMatchObject([{ data: times }]);
    });
  }
  expect(await laptop.titles()).toContain("Later");
});

test("a new device asks for the password of the first workspace, and shows nothing before", async () => {
  const laptop = await laptopWithData();
  await laptop.page.workspaceSetPassword({ newPassword: "plum" });
  await laptop.page.syncNow();
  const desk = await home.device("desk", { withKey: false });
  // The handover is awaited only after the unlocking, so the test does not depend on it ending
  // while the workspace is still locked. In between, activeId must be null: the new device has the
  // key but shows nothing.
  const handedOver = sendKey(laptop, desk);
  const locked = { activeId: null, lockedId: "default" };
  await eventually(async () => expect(await desk.page.workspaceState()).toMatchObject(locked));
  await desk.page.workspaceUnlock({ id: "default", password: "plum" });
  await handedOver;
  await eventually(async () => expect(await desk.titles()).toEqual(["Shopping"]));
  expect((await desk.page.workspaceState()).news).toBeUndefined();
});

test("a new device fills a workspace by itself, however late its password comes", async () => {
  const laptop = await laptopWithData();
  await laptop.page.workspaceSetPassword({ newPassword: "plum" });
  const { accountId } = await laptop.page.accountStatus();
  const [note] = await laptop.page.docsList({ type: "note" });
  const rename = async (title: string) => {
    await laptop.page.docsUpdate(note!.id, { title });
    await laptop.page.syncNow();
  };
  const shortenLogs = async () => {
    for (const { id } of await laptop.page.workspacesList()) server.pruneLog(accountId!, id, 1e9);
  };
  // The title goes from "Shopping" to "Shop" before the first shortening of the logs. The new
  // devices can get that state from a copy only, and it arrives while the workspace is locked.
  await rename("Shop");
  await shortenLogs();

  const [desk, phone] = [
    await home.device("desk", { withKey: false }),
    await home.device("phone", { signedIn: false }),
  ];
  await sendKey(laptop, desk);
  await pair(laptop, phone);
  // Now the title goes back to "Shopping", the devices read this change while locked, and the logs
  // are shortened again. With the laptop gone, neither the copy nor the change can be fetched a
  // second time. If a device had kept just the copy, it would show "Shop".
  await rename("Shopping");
  for (const { page } of [desk, phone]) await page.syncNow();
  await shortenLogs();
  await laptop.quit();
  for (const device of [desk, phone]) {
    // The restart makes sure that what was waiting for the password is on disk and not just in
    // memory. The wrong password that follows must not use it up.
    await device.quit();
    await device.start();
    const unlock = (password: string) => device.page.workspaceUnlock({ id: "default", password });
    await expect(unlock("pear")).rejects.toThrow("Incorrect");
    await unlock("plum");
    await expectEverything(device);
  }
});

test("two devices that are let in at once both get everything", async () => {
  const laptop = await laptopWithData();
  const { accountId } = await laptop.page.accountStatus();
  for (const { id } of await laptop.page.workspacesList()) server.pruneLog(accountId!, id, 1e9);
  const added = [
    await home.device("desk", { withKey: false }),
    await home.device("phone", { withKey: false }),
  ];
  // Both handovers run at the same time. As the logs are gone, each device needs a copy of its own
  // from the laptop, and one transfer must not cut off or replace the other.
  await Promise.all(added.map((device) => sendKey(laptop, device)));
  for (const device of added) await expectEverything(device);
});

test("a device that has just sent the key takes no other's request for a copy, as of a pairing", async () => {
  const laptop = await laptopWithData();
  const other = await home.device("other");
  await sendKey(laptop, await home.device("desk", { withKey: false }));
  // The request comes from a device that has had the key all along, right after the laptop has
  // sent the key to the desk. It has to show up in the laptop's list and wait there, not be served
  // as part of the handover.
  const { id } = await other.page.syncRelayRequest(true);
  expect(await laptop.page.syncRelayList()).toMatchObject([{ id }]);

  const paired = await home.device("paired", { signedIn: false });
  await pair(laptop, paired);
  await expectEverything(paired);
});

test("a pairing comes to its end after one whose device never came", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { signedIn: false });
  const approve = async () => {
    const { pairingId, code } = await invited(laptop, desk);
    const approved = laptop.page.pairingApprove(pairingId, code).catch(() => undefined);
    await eventually(async () => {
      const { pairing } = await laptop.page.accountStatus();
      expect(pairing).toMatchObject({ pairingId, phase: "serving" });
    });
    // The promise is returned inside an object. Returned bare, or awaited here, it would hold up
    // approve until the approval ends, and no device comes for the first three.
    return { pairingId, approved };
  };
  // Three approvals are left in the phase "serving" while the desk redeems the next invite. For
  // the fourth the device does come, and that approval must be served in spite of the ones before
  // it.
  for (let givenUp = 0; givenUp < 3; givenUp++) await approve();
  const { pairingId, approved } = await approve();
  await desk.page.pairingAwait(pairingId);
  expect(await approved).toMatchObject({ served: true });
});

test("a workspace that was read while it was locked is not behind when it opens", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.workspaceCreate({ name: "Diary", password: "plum" });
  const { activeId: id } = await laptop.page.workspaceState();
  // Each body has 10,000 characters, so the twenty notes come to about 200,000. That is enough for
  // the data to arrive over several rounds and not in one.
  const body = "word ".repeat(2000);
  for (let day = 0; day < 20; day++) {
    await laptop.page.docsCreate({ type: "note", title: `Day ${day}`, body });
  }
  const { accountId } = await laptop.page.syncNow();
  await eventually(async () => {
    await desk.page.syncNow();
    expect(await desk.page.workspacesList()).toHaveLength(2);
  });
  // The desk has to read the log to its end while the workspace is locked, since the next line
  // shortens it. If the desk had put off reading until the unlocking, it would now be told to
  // fetch a copy, which the last check rules out.
  await desk.page.syncNow();
  server.pruneLog(accountId!, id!, 1e9);

  await desk.page.workspaceUnlock({ id: id!, password: "plum" });
  // The data for these days is still arriving.
  for (let round = 0; round < 3; round++) await desk.page.syncNow();
  await eventually(async () => expect(await desk.titles()).toHaveLength(20));
  expect((await desk.page.syncNow()).sync).toMatchObject({ bootstrapRequired: false });
});

test("a computer that was set up anew takes the other's key, and both have everything", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { withKey: false });
  await desk.page.accountSetupVault();
  await desk.page.docsCreate({ type: "note", title: "From the desk" });
  await desk.page.syncNow();

  // The desk replaces its own key by the laptop's. The workspace that it had under the old key is
  // kept as "Family (before)" and stays open, so "Afterwards" is written there and must reach the
  // laptop too.
  await sendKey(laptop, desk, true);
  await desk.page.docsCreate({ type: "note", title: "Afterwards" });
  for (const device of [laptop, desk]) {
    await eventually(async () => {
      await device.page.syncNow();
      expect(await titlesByWorkspace(device)).toEqual({
        Family: ["Shopping"],
        Work: ["Plan"],
        "Family (before)": ["Afterwards", "From the desk"],
      });
      // The fields must be absent altogether, as toHaveProperty also finds one that is set to
      // undefined. Both devices have to agree that no other key is left.
      expect(await device.page.accountStatus()).not.toHaveProperty("otherKeyDevices");
      expect(await device.page.accountStatus()).not.toHaveProperty("keyReplaced");
    });
  }
});

test("a server that copies a private log into a shared one shows nobody a word of it", async () => {
  const ada = await home.device("laptop");
  await ada.page.docsCreate({ type: "note", title: "Diary" });
  await ada.page.syncNow();
  const created = await ada.page.workspaceCreate({ name: "Trip" });
  const { activeId: trip } = created as { activeId: string };
  await ada.page.docsCreate({ type: "note", title: "Tickets" });
  await ada.page.syncNow();
  const { accountId } = await ada.page.accountStatus();
  const place = `owner = '${accountId}' AND workspace = '${trip}'`;
  // Done twice, the second time in reverse order.
  for (const order of ["seq", "-seq"]) {
    // Appends the log of "default" to that of the trip without a gap. With latest at 3 and two
    // rows to copy, row_number gives 1 and 2, and the new rows get 4 and 5. The statement after it
    // raises latest to 5, so the second round starts at 6.
    tamper(
      `INSERT INTO changes (owner, workspace, seq, device, key_epoch, data)
       SELECT owner, '${trip}', row_number() OVER (ORDER BY ${order}) +
         (SELECT latest FROM partitions WHERE ${place}), device, key_epoch, data
       FROM changes WHERE owner = '${accountId}' AND workspace = 'default'`,
    );
    tamper(
      `UPDATE partitions SET latest = (SELECT max(seq) FROM changes WHERE ${place}) WHERE ${place}`,
    );
  }
  await ada.page.syncNow();
  expect(await ada.titles()).toEqual(["Tickets"]);

  const email = "ben-reads@home.example";
  const other = household(server, startHost, email);
  try {
    const ben = await other.device("ben");
    await ada.page.sharedWorkspaceShare(trip);
    await ada.page.sharedWorkspaceInvite(trip, email);
    const [invite] = await ben.page.sharedWorkspaceInvites();
    await ben.page.sharedWorkspaceAccept(invite!.id);
    // Each attempt lets both sides reconcile, since the owner and the guest each have a part in
    // it, until Ben's list shows the workspace as active. The entry found is handed on because Ben
    // needs its id.
    const joined = await eventually(async () => {
      await ada.page.sharedWorkspaceReconcile();
      await ben.page.sharedWorkspaceReconcile();
      const list = await ben.page.workspacesList();
      const found = list.find(({ shared }) => shared?.status === "active");
      expect(found).toBeDefined();
      return found!;
    });
    await ben.page.workspaceSwitch(joined.id);
    await eventually(async () => expect(await ben.titles()).toEqual(["Tickets"]));
  } finally {
    await other.close();
  }
});

test("a server and a former member write nothing into a workspace that is private again", async () => {
  const ada = await home.device("laptop");
  const created = await ada.page.workspaceCreate({ name: "Trip", shared: true });
  const { activeId: trip } = created as { activeId: string };
  const email = "ben-writes@home.example";
  const other = household(server, startHost, email);
  try {
    const ben = await other.device("ben");
    await ada.page.sharedWorkspaceInvite(trip, email);
    const [invite] = await ben.page.sharedWorkspaceInvites();
    await ben.page.sharedWorkspaceAccept(invite!.id);
    // The whole block is repeated until it succeeds. While the workspace is not active yet, find
    // gives undefined and reading its id throws, which starts the next attempt. The note is
    // created last, so a failed attempt before it does not leave a second "Tickets".
    await eventually(async () => {
      await ada.page.sharedWorkspaceReconcile();
      await ben.page.sharedWorkspaceReconcile();
      const list = await ben.page.workspacesList();
      await ben.page.workspaceSwitch(list.find(({ shared }) => shared?.status === "active")!.id);
      await ben.page.docsCreate({ type: "note", title: "Tickets" });
    });
    const { accountId } = await ada.page.accountStatus();
    const { transport } = await server.signIn(email);
    const { keys } = await transport.sharedWorkspaceKeys(accountId!, `${trip}_1`);
    // Gets the workspace's key the way Ben can: from the keys that the server holds for him, with
    // his own private key. This is key 1 of the first sharing, `${trip}_1`. After the sharing
    // ends, the log goes on as `${trip}_2`, and a record under the old key must count for nothing
    // there.
    const key = openWorkspaceKeys(keys, {
      workspace: `${trip}_1`,
      memberPrivateKey: deriveSharingPrivateKey(fromHex(other.vaultKeyHex)),
      ownerPublicKey: await transport.sharedWorkspaceOwnerKey(accountId!, `${trip}_1`),
    }).get(1)!;
    await eventually(async () => {
      await ben.page.syncNow();
      await ada.page.syncNow();
      expect(await ada.titles()).toEqual(["Tickets"]);
    });

    await ada.page.sharedWorkspaceUnshare(trip);
    const note = (await ada.page.docsList({ type: "note" }))[0]!;
    const planted = changesOf(saveCrdtDoc(initCrdtDoc(toSnapshot({ ...note, title: "Planted" }))));
    const place = `owner = '${accountId}' AND workspace = '${trip}_2'`;
    // The row takes the place after latest, and only then is latest raised. The other way round,
    // the row would land one place too far and leave a gap.
    const plant = () => {
      tamper(
        `INSERT INTO changes SELECT owner, workspace, latest + 1, 'x', 1, ? FROM partitions WHERE ${place}`,
        sealChanges(key, "planted", planted)[0]!,
      );
      tamper(`UPDATE partitions SET latest = latest + 1 WHERE ${place}`);
    };
    plant();
    // The tablet is new and meets the planted record on its first reading of the log, while Ada's
    // device already has the workspace. Neither may show "Planted".
    const tablet = await home.device("tablet");
    await tablet.page.syncNow();
    for (const device of [ada, tablet]) {
      await eventually(async () => {
        await device.page.syncNow();
        await device.page.workspaceSwitch(trip);
        expect(await device.titles()).toEqual(["Tickets"]);
      });
    }

    // Nor does such a record keep the workspace from being deleted.
    await ada.quit();
    await tablet.page.workspaceSwitch("default");
    await tablet.page.workspaceDelete(trip);
    await tablet.page.syncNow();
    // Ada's device is off while the workspace is deleted and a record is added again. When it
    // starts, it must follow the deletion and not take the record for a reason to keep the
    // workspace.
    plant();
    await ada.start();
    await eventually(async () => {
      await ada.page.syncNow();
      const list = await ada.page.workspacesList();
      expect(list.map(({ id }) => id)).toEqual(["default"]);
    });
  } finally {
    await other.close();
  }
});

test("two devices that both miss what the server dropped find out of it, with all that either knows", async () => {
  const write = async ({ page }: Device, title: string) => {
    await page.docsCreate({ type: "note", title });
    await page.syncNow();
  };
  const [phone, laptop, desk] = [
    await home.device("phone"),
    await home.device("laptop"),
    await home.device("desk"),
  ];
  await write(phone, "Known to all");
  await desk.page.syncNow();
  const path = await backupOf(desk, "open sesame");
  await desk.quit();
  // From here on the devices know different things. The desk has just "Known to all", the laptop
  // also has its own note, and "Known to the phone" stays on the phone, which quits before the log
  // is dropped. That title is therefore missing from the final lists.
  await write(phone, "Known to the laptop");
  await laptop.page.syncNow();
  await laptop.quit();
  await write(phone, "Known to the phone");
  const { accountId } = await phone.page.accountStatus();
  await phone.quit();
  server.pruneLog(accountId!, "default", 1e9);

  await laptop.start();
  await desk.start();
  await write(desk, "Written while behind");
  for (const { page } of [laptop, desk]) {
    expect((await page.syncNow()).sync).toMatchObject({ bootstrapRequired: true });
  }
  const { id } = await laptop.page.syncRelayRequest();
  const arrived = laptop.page.syncRelayAwait(id);
  expect(await desk.page.syncRelayList()).toMatchObject([{ id }]);
  // The desk is behind as well, so it refuses to pass on a copy that would leave a gap unnoticed.
  // The laptop's wait stays open through this, and the same request is served once the desk has
  // imported its backup.
  await expect(desk.page.syncRelayServe(id)).rejects.toThrow("import a backup file");

  await desk.page.syncImportBackup(path, "open sesame");
  await desk.page.syncRelayServe(id);
  await arrived;
  for (const device of [laptop, desk]) {
    await eventually(async () => {
      expect((await device.page.syncNow()).sync).toMatchObject({ bootstrapRequired: false });
      expect(await device.titles()).toEqual([
        "Known to all",
        "Known to the laptop",
        "Written while behind",
      ]);
    });
  }
});

test("a device that lost its place in a shortened log has its notes in a backup, and goes on by it", async () => {
  const laptop = await home.device("laptop");
  await laptop.page.docsCreate({ type: "note", title: "Plan" });
  await laptop.page.syncNow();
  const { accountId } = await laptop.page.accountStatus();
  server.pruneLog(accountId!, "default", 1e9);
  await laptop.quit();
  for (const path of readdirSync(laptop.profile, { recursive: true, encoding: "utf8" })) {
    // The device has quit, so these files are not in use. The pattern has no end, so it also takes
    // files such as a journal whose name goes on after "sync.db". The notes are stored elsewhere
    // and remain, but the place in the log is lost.
    if (/\bsync\.db/.test(path)) rmSync(join(laptop.profile, path));
  }
  await laptop.start();
  expect((await laptop.page.syncNow()).sync).toMatchObject({ bootstrapRequired: true });

  const path = await backupOf(laptop, "open sesame");
  const desk = await home.device("desk", { withKey: false });
  expect(await desk.page.syncImportBackup(path, "open sesame")).toMatchObject({ docs: 1 });
  expect(await desk.titles()).toEqual(["Plan"]);
  // The laptop imports the backup that it made itself. It adds no second "Plan", but it gives the
  // device a position to go on from, so it is no longer behind and has nothing left to send.
  await laptop.page.syncImportBackup(path, "open sesame");
  const { sync } = await laptop.page.syncNow();
  expect(sync).toMatchObject({ bootstrapRequired: false, pendingPush: 0 });
  expect(await laptop.titles()).toEqual(["Plan"]);
});

test("copies for a workspace with a password wait until it is unlocked, also under a new key", async () => {
  const laptop = await laptopWithData();
  await laptop.page.workspaceCreate({ name: "Diary", password: "one" });
  await laptop.page.docsCreate({ type: "note", title: "Secret" });
  const { activeId: diary } = await laptop.page.workspaceState();
  const older = await backupOf(laptop, "open sesame");
  await laptop.page.docsCreate({ type: "note", title: "A newer secret" });
  const newer = await backupOf(laptop, "open sesame");
  const { email } = await laptop.page.accountStatus();
  await laptop.quit();

  // Refers to desk before it is declared. That works because the arrow is first called after the
  // declaration; an earlier call would throw.
  const signIn = () => desk.page.accountSignInWithGoogle({ deviceName: "desk", email: email! });
  const environment = { ASSISTANT_ASKS_ADDRESS: "1" };
  const desk = await home.device("desk", { environment, signedIn: false });
  await signIn();
  await desk.page.syncImportBackup(newer, "open sesame");
  await desk.page.workspaceSwitch("default");
  await desk.page.syncImportBackup(older, "open sesame");
  await desk.quit();
  await desk.start();
  const { transport } = await server.signIn(email!);
  await transport.deleteAccount();
  await desk.page.accountSignOut({ force: true });
  await signIn();
  // The old account is gone, so the device now signs in to a new one and makes a new key. What was
  // imported before and still waits for the password "one" has to open under this key as well.
  await desk.page.accountSetupVault();
  expect(await desk.page.workspaceSwitch(diary!)).toMatchObject({ status: "needs-password" });
  await desk.page.workspaceUnlock({ id: diary!, password: "one" });
  await eventually(async () => expect(await desk.titles()).toEqual(["A newer secret", "Secret"]));
  // Looks through the names of the stored files at any depth. Once the workspace is unlocked and
  // filled, no file with ".copy" in its name may remain.
  expect(readdirSync(join(desk.profile, "accounts"), { recursive: true }).join()).not.toContain(
    ".copy",
  );
});

test("a copy that does not get through leaves a device that has joined, and says so", async () => {
  const laptop = await laptopWithData();
  const desk = await home.device("desk", { signedIn: false });
  const { pairingId, code } = await invited(laptop, desk);
  const joined = desk.page.pairingAwait(pairingId);
  joined.catch(() => {});
  // The failure is set to repeat so often that trying again does not help. The returned function
  // ends it, and is called once the approval is through.
  const restoreLine = server.fail(/transfers.*chunks/, { status: 413 }, { times: 1e9 });
  const approved = await laptop.page.pairingApprove(pairingId, code);
  restoreLine();
  expect(approved).toMatchObject({ served: false, copyFailure: expect.any(String) as string });
  expect((await laptop.page.accountStatus()).pairing).toMatchObject({ phase: "done" });
  // The copy never arrived, but the log was not shortened in this test. With the key from the
  // pairing, the desk can read everything from the server.
  await expectEverything(desk);
});

test("a device that waits for one account's key can join another", async () => {
  const laptop = await laptopWithData();
  const other = household(server, startHost);
  // This device is signed in to the other household's account and still has no key for it. The
  // invite from the laptop must win over that wait, and the desk ends up with the laptop's notes.
  const desk = await other.device("desk", { withKey: false });
  await pair(laptop, desk);
  await expectEverything(desk);
  await other.close();
});
