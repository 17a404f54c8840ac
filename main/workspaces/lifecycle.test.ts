import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import type { BackendEvent } from "../../bridge/events.ts";
import type { AccountStatus } from "../../shared/account.ts";
import type { WorkspaceState } from "../../shared/workspaces.ts";
import type { AccountScope } from "../account/types.ts";
import type { WorkspaceChange } from "../sharing/workspace-partitions.ts";
import type { CredentialStore } from "../connections/credential-store.ts";
import { systemTimers } from "../lib/clock.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { openDatabase } from "../store/sqlite.ts";
import { WorkspaceLifecycle, type WorkspaceToOpen } from "./lifecycle.ts";
import {
  backgroundPartitions,
  bufferedPartitions,
  materializeWorkspace,
} from "./closed-workspaces.ts";
import { lockOf } from "./registry.ts";
import { createLock, earlierKeys, unlock } from "./workspace-lock.ts";

/**
 * All profiles lie in this one folder, so a single removal at the end cleans up after every test.
 */
const scratch = mkdtempSync(join(tmpdir(), "lifecycle-"));
afterAll(() => rmSync(scratch, { recursive: true }));

/**
 * Keeps secrets in memory. beforeEach makes a new one, so what a lifecycle stores is found again
 * by the next start() of the same test, but not by another test.
 */
class StoredKeys implements CredentialStore {
  readonly entries = new Map<string, string>();
  sealed = true;
  /**
   * These are arrow functions in fields, so a test can replace one of them on the object, or take
   * one off and put it back, without losing this.
   */
  get = async (id: string) => this.entries.get(id);
  set = async (id: string, secret: string) => void this.entries.set(id, secret);
  delete = async (id: string) => void this.entries.delete(id);
  encryptsAtRest = () => this.sealed;
}

let profile: string;
let keyStore: StoredKeys;
/**
 * Looks only at ids that end in ".key", so other entries in the store don't disturb the counts.
 */
const rememberedKeys = () => [...keyStore.entries.keys()].filter((id) => id.endsWith(".key"));
let events: BackendEvent[];
/** Backends that are open now. More than one is always a fault. */
let openIds: string[];
/**
 * Asked at the start of each opening. As it is a function, tests also use it to count attempts or
 * to make something happen in the middle of a switch.
 */
let fails: (id: string) => boolean;
/**
 * Null means signed out. The lifecycle takes note of a new value when syncOpenAccount is called.
 */
let signedInAs: string | null;
/**
 * What the lifecycle last attached to the account. Tests call removeRemote and applyRemote on its
 * registry, as sync would.
 */
let scope: AccountScope;
/** Workspaces whose files the account was told to let go of. */
let released: string[];
/**
 * The lifecycle's clock, which moves only when a test adds to it. It isn't set back between tests,
 * so only differences count.
 */
let nowMs = 0;
/** Workspaces in which something was written that the deleting device had not seen. */
let newWordsIn: string[];
let hasNewerContent: (id: string) => Promise<boolean>;
let isOffline: boolean;
/** What the user does while the server ends a sharing. */
let meanwhile: (() => Promise<unknown>) | undefined;
/** What the lifecycle does next by itself. */
let later: (() => void) | undefined;
/**
 * Runs while the account opens, before the first backend is created. A test can change the list
 * here, or set what start() has just reset.
 */
let firstSync: () => Promise<void>;
let beforeOpening: (() => Promise<void>) | undefined;
let saveUnsent: (() => Promise<void>) | undefined;
/** Where accounts have their files that don't lie under their own ids. */
let homes: Record<string, string>;

beforeEach(() => {
  // mkdtempSync adds random characters to the prefix, so no test sees the files of another.
  profile = mkdtempSync(join(scratch, "profile-"));
  keyStore = new StoredKeys();
  signedInAs = "ann";
  released = [];
  newWordsIn = [];
  hasNewerContent = async (id) => newWordsIn.includes(id);
  isOffline = false;
  meanwhile = undefined;
  firstSync = async () => {};
  beforeOpening = undefined;
  saveUnsent = undefined;
  homes = {};
});

/** The real files with the smallest backend that holds them open. */
async function start() {
  events = [];
  openIds = [];
  // Reset here and not only before each test, so an earlier failure doesn't carry over into a
  // restart. A test that wants the opening inside start() to fail therefore has to assign this
  // from firstSync.
  fails = () => false;
  const workspaces = new WorkspaceLifecycle({
    accountServerUrl: "http://server",
    profile,
    copyModelKeys: async () => {},
    keyStore,
    account: {
      // Just the two fields that are filled here; the cast hides that the rest of the status is
      // absent.
      status: () => ({ signedIn: signedInAs !== null, accountId: signedInAs }) as AccountStatus,
      attachAccountScope: async (attached) => void (scope = attached),
      mustClose: () => false,
      // The id of the folder with the account's files: null when signed out, the entry in homes if
      // there is one, else the account's own id.
      currentHome: () => signedInAs && (homes[signedInAs] ?? signedInAs),
      awaitsBackedUpList: () => false,
      knowsList: () => true,
      mayOpen: () => true,
      usedLast: () => undefined,
      hasNewerContent: (id) => hasNewerContent(id),
      unsentIn: () => 3,
      seenOf: async () => ({ upTo: 7, by: "laptop", at: nowMs }),
      sharedWorkspaces: () => ({
        // Sharing fails in all tests, while its end goes through endSharing and can succeed.
        share: () => Promise.reject(new Error("offline")),
        unshare: endSharing,
        leave: endSharing,
      }),
      releaseWorkspace: (id) => void released.push(id),
      sendOpenWorkspace: async () => {},
      syncWorkspaceRegistry: () => firstSync(),
    },
    createBackend,
    saveUnsent: async () => saveUnsent?.(),
    emit: (event) => events.push(event),
    now: () => nowMs,
    timers: {
      ...systemTimers,
      after(_delayMs, run) {
        // Keeps the callback instead of waiting, so a test decides when the pause is over. Only
        // the latest one is kept, and the returned function drops whichever is there.
        later = run;
        return () => (later = undefined);
      },
    },
  });
  // Awaited, so that callers get a lifecycle that has already opened its workspace, found it
  // locked or recorded a failure.
  await workspaces.syncOpenAccount();
  return workspaces;
}

/**
 * Ends a sharing as the server would. The offline error comes first, so nothing has changed when
 * it is thrown; the registry forgets the sharing only after whatever the user does meanwhile has
 * finished.
 */
async function endSharing(id: string) {
  if (isOffline) throw new Error("Cannot reach the server");
  await meanwhile?.();
  scope.workspaceRegistry.setShared(id);
}

/**
 * Opens the documents of a workspace and keeps account of it in openIds. A refusal or a wait comes
 * before the database is opened, so a failed attempt leaves nothing to close.
 */
async function createBackend({ id, dataDir, key }: WorkspaceToOpen) {
  if (fails(id)) throw new Error("the disk is full");
  await beforeOpening?.();
  const store = new DocumentStore(openDatabase(join(dataDir, "documents.db"), key));
  openIds.push(id);
  // If the lifecycle opened a workspace before the last one had closed, the list would hold two
  // ids. The error then rejects the opening, which the tests notice as a failure.
  expect(openIds).toEqual([id]);
  return {
    store,
    onEvent: () => () => {},
    sweepExpiredCards: () => {},
    async close() {
      // The pause makes closing really take time. Without it, a lifecycle that forgot to await
      // close() could go unnoticed, because the id would be gone before the next opening.
      await new Promise((resolve) => setTimeout(resolve, 1));
      store.close();
      openIds = openIds.filter((open) => open !== id);
    },
  };
}

type Lifecycle = Awaited<ReturnType<typeof start>>;
/**
 * Needs an open workspace: when it is locked or none is open, there is no backend and this throws.
 */
const write = (workspaces: Lifecycle, title: string) =>
  workspaces.backend!.store.create({ type: "note", title });
const titles = (workspaces: Lifecycle) =>
  workspaces.backend!.store.list({ type: "note" }).map((note) => note.title);
const idOf = (workspaces: Lifecycle, name: string) =>
  workspaces.list().find((workspace) => workspace.name === name)!.id;

test("a new password counts although the keychain refuses to remember it", async () => {
  let workspaces = await start();
  // Stays in place for the rest of the test, so remembering fails both when the password is set
  // and when the workspace is unlocked after the restart. Neither may fail because of it.
  keyStore.set = async () => Promise.reject(new Error("the keychain is locked"));
  await workspaces.setPassword({ newPassword: "one", remember: true });
  await workspaces.end();
  workspaces = await start();
  expect(workspaces.state().locked).toBe(true);
  await workspaces.unlock({ id: "default", password: "one", remember: true });
  expect(workspaces.state().activeId).toBe("default");
});

test("a workspace that opens before its account has a key is never taken for an earlier one", async () => {
  const workspaces = await start();
  const { place } = workspaces.state();
  // The loop assigns to the outer variable itself: first the user signs out, then signs in again,
  // and the lifecycle follows each time.
  for (signedInAs of [null, "ann"]) await workspaces.syncOpenAccount();
  expect(workspaces.state()).toMatchObject({ activeId: "default" });
  // The id is "default" both times, so comparing ids wouldn't be enough to tell the two openings
  // apart.
  expect(workspaces.isOpenAs(place!)).toBe(false);
});

test("a window that asks while a new password takes its time never hears of a lock", async () => {
  const workspaces = await start();
  const asked = Promise.withResolvers<WorkspaceState>();
  // Setting a password closes the workspace and opens it again. The question is asked in that gap,
  // and the long wait leaves time for a premature answer, which would show no open workspace.
  beforeOpening = () => {
    asked.resolve(workspaces.stateAfterSwitch());
    return new Promise((resolve) => setTimeout(resolve, 500));
  };
  await workspaces.setPassword({ newPassword: "one" });
  expect(await asked.promise).toMatchObject({ activeId: "default", locked: false });
});

test("a lock brings each earlier key along once, however often the password is changed", async () => {
  const workspaces = await start();
  await workspaces.setPassword({ newPassword: "0" });
  for (const count of [1, 2, 3]) {
    await workspaces.setPassword({ currentPassword: `${count - 1}`, newPassword: `${count}` });
  }
  const lock = workspaces.account!.registry.fileLock("default")!;
  // The passwords were "0", "1", "2" and "3". The last one opens the lock, and the keys of the
  // three before it are inside. If a change added keys that were already there, the list would be
  // longer.
  expect(earlierKeys(lock, unlock(lock, "3")!)).toHaveLength(3);
});

test("work that ends after a change of password leaves the settings alone", async () => {
  const workspaces = await start();
  // This object belongs to the opening before the password. The workspace is opened anew with
  // other settings, so a late write through the old object has to throw instead of overwriting the
  // file.
  const before = workspaces.settings!;
  before.update({ maxSteps: 7 });
  await workspaces.setPassword({ newPassword: "one" });
  expect(() => before.update({ maxSteps: 8 })).toThrow("closed");
  expect(workspaces.settings!.get().maxSteps).toBe(7);
});

test("a workspace lives through a password that is set, changed, locked, unlocked and removed", async () => {
  let workspaces = await start();
  write(workspaces, "kept");

  await workspaces.setPassword({ newPassword: "one" });
  // A missing current password and a wrong one are told apart by their messages, and neither
  // changes the password: "one" still works below.
  await expect(workspaces.setPassword({ newPassword: "two" })).rejects.toThrow(
    "Enter the current password.",
  );
  await expect(
    workspaces.setPassword({ currentPassword: "bad", newPassword: "two" }),
  ).rejects.toThrow("Incorrect current password.");
  await workspaces.setPassword({ currentPassword: "one", newPassword: "two" });
  expect(titles(workspaces)).toEqual(["kept"]);

  await workspaces.end();
  workspaces = await start();
  // Nothing was remembered, so the restart ends at the lock screen. The state has no active id,
  // but the event still names the workspace that the window belongs to.
  expect(workspaces.state()).toEqual({ activeId: null, locked: true, lockedId: "default" });
  expect(events).toEqual([{ type: "workspace-switched", activeId: "default" }]);
  await expect(workspaces.unlock({ id: "default", password: "one" })).rejects.toThrow(
    "Incorrect password.",
  );
  await workspaces.unlock({ id: "default", password: "two", remember: true });
  expect(titles(workspaces)).toEqual(["kept"]);

  await workspaces.end();
  workspaces = await start();
  expect(workspaces.state().activeId).toBe("default");
  // The restart opened without a question because the key had been remembered. Locking also
  // forgets that key, otherwise the lock would be gone after the next start.
  expect((await workspaces.lock()).lockedId).toBe("default");
  expect(rememberedKeys()).toEqual([]);

  await expect(workspaces.removePassword({ currentPassword: "one" })).rejects.toThrow(
    "Incorrect password.",
  );
  // The workspace is still locked here. Removing the password opens it in the same step, without
  // an unlock before.
  await workspaces.removePassword({ currentPassword: "two" });
  expect(titles(workspaces)).toEqual(["kept"]);
  await expect(workspaces.lock()).rejects.toThrow("not password-protected");
});

// Remembering is asked for but silently skipped, as a stored key that isn't encrypted would make
// the password pointless.
test("a key is not remembered where nothing would seal it", async () => {
  keyStore.sealed = false;
  const workspaces = await start();
  await workspaces.setPassword({ newPassword: "one", remember: true });
  expect(rememberedKeys()).toEqual([]);
});

test("switching asks for the password of a protected workspace and leaves the open one open", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Diary", password: "one" });
  const diary = idOf(workspaces, "Diary");
  // Creating a workspace also opens it, so the test has to go back first. Many tests below do the
  // same.
  await workspaces.switch("default");

  expect(await workspaces.switch(diary)).toEqual({ status: "needs-password", id: diary });
  expect(workspaces.state().activeId).toBe("default");
  events = [];
  // Switching to the workspace that is already open succeeds without opening it again, so the
  // window gets no event.
  expect(await workspaces.switch("default")).toEqual({ status: "open", activeId: "default" });
  expect(events).toEqual([]);
  await expect(workspaces.switch("nowhere")).rejects.toThrow("Unknown workspace: nowhere");
});

test("quick requests run one after another", async () => {
  const workspaces = await start();
  // None of the five waits for the one before. If two overlapped, the check in createBackend would
  // throw and Promise.all would reject. At the end "default" is open: the switch went there and
  // the new password applied to it.
  await Promise.all([
    workspaces.create({ name: "One" }),
    workspaces.create({ name: "Two", password: "x" }),
    workspaces.syncOpenAccount(),
    workspaces.switch("default"),
    workspaces.setPassword({ newPassword: "y" }),
  ]);
  expect(openIds).toEqual(["default"]);
});

test("a new workspace takes the settings along, sealed when it has a password", async () => {
  const workspaces = await start();
  workspaces.settings!.update({ maxSteps: 12 });
  await workspaces.create({ name: "Diary", password: "one", copySettings: true });
  expect(workspaces.settings!.get().maxSteps).toBe(12);
  const file = join(profile, "accounts/ann/workspaces", idOf(workspaces, "Diary"), "settings.json");
  // The file is read without the key. A readable name of a setting would mean that the copied
  // settings were written in the clear.
  expect(readFileSync(file, "utf8")).not.toContain("maxSteps");
});

test("a workspace that opens first from the lock screen begins with the settings that were used last", async () => {
  let workspaces = await start();
  await workspaces.create({ name: "Work" });
  const folder = join(profile, "accounts/ann/workspaces", idOf(workspaces, "Work"));
  await workspaces.switch("default");
  await workspaces.setPassword({ newPassword: "one" });
  workspaces.settings!.update({ maxSteps: 12 });
  await workspaces.end();
  // The workspace stays in the list but has no files any more, as if it came from another device.
  // So it has no settings of its own when it opens, and the ones last used, with 12 steps, lie in
  // a workspace that is still locked.
  rmSync(folder, { recursive: true });
  workspaces = await start();
  expect(workspaces.state().locked).toBe(true);
  await workspaces.switch(idOf(workspaces, "Work"));
  expect(workspaces.settings!.get().maxSteps).toBe(12);
});

test.each([false, true])(
  "what comes from elsewhere begins without the account server if that was kept out of any workspace, also of one that is forgotten: %s",
  async (isForgotten) => {
    let workspaces = await start();
    workspaces.settings!.update({ modelProvider: "local" });
    await workspaces.create({ name: "Shared" });
    // The two workspaces now differ: "default" keeps "local" while "Shared", used last, has
    // "server". The new account has to begin with "local", so the last used value alone doesn't
    // decide.
    workspaces.settings!.update({ modelProvider: "server" });
    await workspaces.end();
    // In this case the account's folder and its keys are gone, so the earlier choice has to be
    // found outside of both.
    if (isForgotten) {
      keyStore.entries.clear();
      rmSync(join(profile, "accounts"), { recursive: true });
    }
    signedInAs = "bob";
    workspaces = await start();
    expect(workspaces.settings!.get()).toMatchObject({
      modelProvider: "local",
      webSearch: { provider: "duckduckgo" },
    });
  },
);

test("the settings that were used last count under another id of the same account, and for nobody else", async () => {
  let workspaces = await start();
  workspaces.settings!.update({ maxSteps: 12 });
  await workspaces.end();
  signedInAs = "bob";
  workspaces = await start();
  expect(workspaces.settings!.get().maxSteps).not.toBe(12);
  await workspaces.end();
  signedInAs = "ann-again";
  // The new id leads to the folder of the old one, which makes it the same account. The 12 steps
  // are back, although "bob" was there in between with settings of his own.
  homes = { "ann-again": "ann" };
  workspaces = await start();
  expect(workspaces.settings!.get().maxSteps).toBe(12);
});

test("when a workspace does not open, the one before is there again and the error is told", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Broken" });
  const broken = idOf(workspaces, "Broken");
  await workspaces.switch("default");

  events = [];
  fails = (id) => id === broken;
  await expect(workspaces.switch(broken)).rejects.toThrow("the disk is full");
  expect(workspaces.state().activeId).toBe("default");
  // The open workspace was closed for the switch and had to be opened again. The window hears of
  // that once, and never of the broken one.
  expect(events).toEqual([{ type: "workspace-switched", activeId: "default" }]);
});

test("a workspace that does not open is named, tried again at longer pauses, and at once by its user", async () => {
  let workspaces = await start();
  await workspaces.create({ name: "Other" });
  await workspaces.switch("default");
  await workspaces.end();

  let attempts = 0;
  // Refuses each opening and counts it. It is set during the first sync because start() resets it
  // earlier.
  firstSync = async () => void (fails = () => ++attempts > 0);
  workspaces = await start();
  const failure = { id: "default", message: "the disk is full" };
  const nothing = { activeId: null, locked: false, lockedId: null };
  expect(workspaces.state()).toEqual({ ...nothing, failure });
  // A hundred calls at the same time of the clock lead to no further attempt, so frequent account
  // events don't hammer a workspace that fails.
  for (let event = 0; event < 100; event++) await workspaces.syncOpenAccount();
  expect(attempts).toBe(1);
  // One millisecond before the end of a pause nothing may happen, and at its end exactly one
  // attempt. With the first attempt that makes 1 + 3 = 4, after pauses of 1, 2 and 4 seconds.
  for (const pauseMs of [1_000, 2_000, 4_000]) {
    nowMs += pauseMs - 1;
    await workspaces.syncOpenAccount();
    nowMs += 1;
    await workspaces.syncOpenAccount();
  }
  expect(attempts).toBe(4);

  // The next pause has not passed, but a retry by the user doesn't wait for it.
  expect((await workspaces.retry()).failure).toEqual(failure);
  expect(attempts).toBe(5);
  fails = () => false;
  expect(await workspaces.retry()).toMatchObject({ activeId: "default" });
});

test("a workspace that did not open does so by itself once it can", async () => {
  await (await start()).end();
  firstSync = async () => void (fails = () => true);
  const workspaces = await start();
  expect(workspaces.state().activeId).toBeNull();
  fails = () => false;
  // Just past the first pause of 1,000 ms. The clock has to move before the callback runs, or the
  // attempt would come too early.
  nowMs += 1_001;
  later!();
  // The callback returns nothing to await, so the test looks again until the workspace is open.
  await vi.waitFor(() => expect(workspaces.state().activeId).toBe("default"), 60_000);
});

test("an account whose folder cannot be used says so, and another account is not held up", async () => {
  const folder = join(profile, "accounts/ann");
  // A file in the place of the folder makes it impossible to create the account's folder below it.
  writeFileSync(join(profile, "accounts"), "in the way");
  const workspaces = await start();
  // The id is null because the account itself failed, before any workspace could be chosen.
  expect(workspaces.state().failure).toMatchObject({ id: null });
  rmSync(join(profile, "accounts"));
  signedInAs = "bob";
  await workspaces.syncOpenAccount();
  expect(workspaces.state().activeId).toBe("default");
  signedInAs = null;
  await workspaces.syncOpenAccount();
  expect(workspaces.state().failure).toBeUndefined();
  // The obstacle is gone, so a further attempt for the first account would have created its
  // folder. None was made after the change of account.
  expect(existsSync(folder)).toBe(false);
});

test("sync hears of changes to the list also when the account opened only at the second attempt", async () => {
  // The working function is taken off, so that the second attempt can have it back.
  const { get } = keyStore;
  keyStore.get = async () => Promise.reject(new Error("the keychain is out"));
  const workspaces = await start();
  const heard: string[] = [];
  // The listener is added after the failed attempt. The registry that the account got then must be
  // the one that the retry opens; with a new one, the rename would go unheard.
  scope.workspaceRegistry.onLocalChange(({ kind }) => heard.push(kind));
  keyStore.get = get;
  await workspaces.retry();
  workspaces.rename("default", "Home");
  expect(heard).toEqual(["update"]);
});

test("a new password counts although its workspace does not open with it at first", async () => {
  const workspaces = await start();
  write(workspaces, "kept");
  let attempts = 0;
  // Refuses just the first opening after this line. setPassword tries again by itself, so the
  // workspace is open when it returns.
  fails = () => ++attempts === 1;
  await workspaces.setPassword({ newPassword: "one" });
  expect(titles(workspaces)).toEqual(["kept"]);
  await expect(workspaces.removePassword({ currentPassword: "two" })).rejects.toThrow("Incorrect");

  // The list can't be written, so the change stays half done for a while.
  const backup = join(profile, "accounts/ann/workspaces.json.bak");
  // A folder with something in it now has the name of the backup file, so the list can't be saved
  // until it is removed.
  rmSync(backup);
  mkdirSync(join(backup, "in the way"), { recursive: true });
  await workspaces.setPassword({ currentPassword: "one", newPassword: "two" });
  expect(workspaces.state().activeId).toBeNull();
  rmSync(backup, { recursive: true });
  // The change is half done, yet the old password is already refused. The new one finishes it and
  // opens the documents.
  await expect(workspaces.unlock({ id: "default", password: "one" })).rejects.toThrow("Incorrect");
  await workspaces.unlock({ id: "default", password: "two" });
  expect(titles(workspaces)).toEqual(["kept"]);
});

test("the list of the other devices decides what opens, and a silent server holds nothing up", async () => {
  let workspaces = await start();
  await workspaces.create({ name: "Old" });
  const old = idOf(workspaces, "Old");
  await workspaces.end();

  // "Old" was open when the app ended and would open again. The first sync removes it from the
  // list, so "default" opens instead.
  firstSync = async () => scope.workspaceRegistry.removeRemote(old);
  workspaces = await start();
  await vi.waitFor(() => expect(workspaces.list()).toHaveLength(1), 60_000);
  expect(workspaces.state().activeId).toBe("default");
  await workspaces.end();

  // A promise that never settles. start() must still return with an open workspace, else the test
  // times out.
  firstSync = () => new Promise(() => {});
  workspaces = await start();
  expect(workspaces.state().activeId).toBe("default");
});

test("background sync lets go of a workspace before it opens, moves or goes, and leaves it alone", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Other" });
  const other = idOf(workspaces, "Other");
  const listed = () =>
    backgroundPartitions(workspaces.account).map(({ workspaceId }) => workspaceId);
  expect(listed()).toEqual(["default"]);

  const listedWhileOpening: string[][] = [];
  released = [];
  // The comma expression notes what background sync would get at the moment of opening and then
  // lets the opening go on.
  fails = () => (listedWhileOpening.push(listed()), false);
  await workspaces.switch("default");
  await workspaces.setPassword({ newPassword: "one" });
  // One release is for the switch, the other for the new password, which closes and reopens the
  // files. In both openings the list holds just the other workspace, so background sync doesn't
  // touch files that are about to open.
  expect(released).toEqual(["default", "default"]);
  expect(listedWhileOpening).toEqual([[other], [other]]);

  await workspaces.delete(other);
  expect(released).toEqual(["default", "default", other]);
});

test("a failed creation leaves no workspace behind", async () => {
  const workspaces = await start();
  fails = (id) => id !== "default";
  await expect(workspaces.create({ name: "New" })).rejects.toThrow("the disk is full");
  expect(workspaces.state().activeId).toBe("default");
  // "Family" is the name of the workspace that a fresh account starts with. The entry of the
  // failed one has been taken back.
  expect(workspaces.list().map(({ name }) => name)).toEqual(["Family"]);
});

test("a new workspace that could not be shared is there, and says that it is private", async () => {
  const workspaces = await start();
  const { activeId } = workspaces.state();
  const created = await workspaces.create({ name: "Club", shared: true });
  // The creation itself succeeds; the message of the failed sharing comes along in the result
  // instead of an error.
  expect(created).toMatchObject({ status: "open", notShared: "offline" });
  expect(workspaces.state().activeId).not.toBe(activeId);
});

test("deleting removes files and key, and refuses the open workspace first", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Old", password: "one", remember: true });
  const old = idOf(workspaces, "Old");
  await expect(workspaces.delete(old)).rejects.toThrow("switch away before deleting");
  expect(rememberedKeys()).toHaveLength(1);
  await workspaces.switch("default");
  expect((await workspaces.delete(old)).map(({ name }) => name)).toEqual(["Family"]);
  expect(rememberedKeys()).toEqual([]);
});

test("a window whose workspace was deleted elsewhere goes on in one that needs no password", async () => {
  const workspaces = await start();
  // Made before "Next", so a window that simply took the first remaining workspace would end at a
  // lock screen.
  await workspaces.create({ name: "Diary", password: "plum" });
  const next = await workspaces.create({ name: "Next" });
  await workspaces.switch("default");
  // The entry vanishes at once, but the window moves on later, which is why the test waits below.
  scope.workspaceRegistry.removeRemote("default");
  await workspaces.syncOpenAccount();
  await vi.waitFor(
    () => expect(workspaces.state().activeId).toBe(next.status === "open" && next.activeId),
    60_000,
  );
});

const deletions = [
  { name: "follows", left: ["Next"], news: "“Novel” was deleted on another of your devices." },
  { name: "is refused by new words", newWords: true, left: ["Novel", "Next"], news: "It stays" },
  { name: "leaves the last one", alone: true, left: ["Novel"], news: "the only one" },
];
for (const { name, left, news, newWords = false, alone = false } of deletions) {
  test(`a deletion on another device ${name}, and what happened is told`, async () => {
    const workspaces = await start();
    workspaces.rename("default", "Novel");
    write(workspaces, "Chapter 1");
    // Creating "Next" opens it, so the window returns to "default" afterwards; the deletion has to
    // hit the open workspace.
    if (!alone) await workspaces.create({ name: "Next" });
    await workspaces.switch("default");
    if (newWords) newWordsIn = ["default"];
    const heard: WorkspaceChange[] = [];
    // Added this late so that only changes caused by the deletion are heard, not the renaming
    // above.
    scope.workspaceRegistry.onLocalChange((change) => heard.push(change));

    scope.workspaceRegistry.removeRemote("default");
    await workspaces.syncOpenAccount();
    await vi.waitFor(() => {
      // The registry and the list that the window shows are checked together, as they may settle
      // at different moments.
      expect(scope.workspaceRegistry.list().map((known) => known.name)).toEqual(left);
      expect(workspaces.list().map((known) => known.name)).toEqual(left);
    }, 60_000);
    const { activeId, news: [told] = [] } = workspaces.state();
    expect(workspaces.list().map(({ id }) => id)).toContain(activeId);
    if (news) expect(told).toContain(news);
    // Reading takes away the one piece of news, and the state then has no news at all instead of
    // an empty list.
    if (told) workspaces.newsRead(told);
    expect(workspaces.state().news).toBeUndefined();
    expect(existsSync(join(profile, "accounts/ann/workspaces/default"))).toBe(left[0] === "Novel");
    // The account's other devices have it back.
    expect(heard).toEqual(left[0] === "Novel" ? [{ id: "default", kind: "update" }] : []);
  });
}

test("a deleted workspace stays when something was written in it until its window moved on", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Other" });
  await workspaces.switch("default");
  // Called when the next workspace opens, so the new words appear after the first look at the
  // deleted one. Only a second look, just before the files go, can find them.
  fails = () => {
    newWordsIn = ["default"];
    return false;
  };
  scope.workspaceRegistry.removeRemote("default");
  await workspaces.syncOpenAccount();
  await vi.waitFor(() => expect(workspaces.state().news?.join()).toContain("It stays"), 60_000);
  expect(workspaces.list().map(({ name }) => name)).toEqual(["Family", "Other"]);
  expect(existsSync(join(profile, "accounts/ann/workspaces/default"))).toBe(true);
});

test("a workspace that was deleted elsewhere can be locked while the server is silent", async () => {
  const workspaces = await start();
  await workspaces.setPassword({ newPassword: "one" });
  // Created directly in the registry, so the window stays in "default" but has somewhere to go.
  workspaces.account!.registry.create({ name: "Work" });
  let looks = 0;
  const isHeldUp = new Promise<void>((resolve) => {
    hasNewerContent = async () => {
      // The first look says that nothing is new, and the second never gets an answer. Locking must
      // still work then, so it can't wait behind that question.
      if (++looks === 1) return false;
      resolve();
      return new Promise(() => {});
    };
  });
  scope.workspaceRegistry.removeRemote("default");
  await workspaces.syncOpenAccount();
  await isHeldUp;
  expect(await workspaces.lock()).toMatchObject({ locked: true, lockedId: "default" });
});

test("a deleted workspace stays when a third device keeps it while the window moves on", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Other" });
  await workspaces.switch("default");
  const kept = scope.workspaceRegistry.get("default")!;
  scope.workspaceRegistry.removeRemote("default");
  // Puts the entry back while the other workspace opens, which is between the decision to move on
  // and the removal of the files.
  fails = () => {
    scope.workspaceRegistry.applyRemote(kept);
    return false;
  };
  await workspaces.syncOpenAccount();
  await expect.poll(() => workspaces.state().activeId).toBe(idOf(workspaces, "Other"));
  // The window has moved on all the same, but the files were spared: the workspace opens again.
  await workspaces.switch("default");
  expect(workspaces.list()).toHaveLength(2);
});

test("a deleted workspace says what was seen of it, and ends its sharing first", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Trip" });
  await workspaces.switch("default");
  const trip = idOf(workspaces, "Trip");
  const shared = { owner: "ann", workspace: trip, role: "owner", status: "active" } as const;
  scope.workspaceRegistry.setShared(trip, shared);
  // The sharing can't end without the server, so the deletion is refused and the list keeps both.
  isOffline = true;
  await expect(workspaces.delete(trip)).rejects.toThrow(
    "It is shared, and the sharing has to end first",
  );
  expect(workspaces.list()).toHaveLength(2);

  isOffline = false;
  const heard: WorkspaceChange[] = [];
  scope.workspaceRegistry.onLocalChange((change) => heard.push(change));
  // The switch is awaited inside the end of the sharing. If deleting kept other requests waiting
  // meanwhile, the two would wait for each other and the test would hang.
  meanwhile = () => workspaces.switch("default");
  await workspaces.delete(trip);
  const last = expect.objectContaining({
    name: "Trip",
    seen: { upTo: 7, by: "laptop", at: nowMs },
  });
  // Looks at the last change only, as the end of the sharing may be reported before it. The
  // deletion carries what had been seen, so other devices can tell whether they have something
  // newer.
  expect(heard.at(-1)).toEqual({ id: trip, kind: "delete", last });
});

test("signing out closes everything, and another account has its own workspaces", async () => {
  const workspaces = await start();
  signedInAs = null;
  // Called during the sign-out. The state already says that nothing is open, but the store still
  // takes writes, so words that weren't saved yet aren't lost.
  saveUnsent = async () => {
    write(workspaces, "Ann's last words");
    expect(workspaces.state().activeId).toBeNull();
  };
  await workspaces.syncOpenAccount();
  saveUnsent = undefined;
  expect(openIds).toEqual([]);
  expect(workspaces.list()).toEqual([]);
  await expect(workspaces.switch("default")).rejects.toThrow("Sign in first.");
  await expect(workspaces.delete("default")).rejects.toThrow("No account is open.");

  signedInAs = "bob";
  await workspaces.syncOpenAccount();
  expect(titles(workspaces)).toEqual([]);
  signedInAs = "ann";
  await workspaces.syncOpenAccount();
  // The words written during the sign-out were saved, and only in the workspace of that account,
  // though both have one with the id "default".
  expect(titles(workspaces)).toEqual(["Ann's last words"]);
});

test("a password changed on another device takes over once both are known", async () => {
  const workspaces = await start();
  write(workspaces, "kept");
  await workspaces.setPassword({ newPassword: "old" });
  await workspaces.lock();

  const synced = scope.workspaceRegistry.get("default")!;
  // The list now has the lock of "new", which carries no earlier key, while the files are still
  // encrypted with the key of "old".
  scope.workspaceRegistry.applyRemote({ ...synced, ...createLock("new").lock });
  await expect(workspaces.unlock({ id: "default", password: "bad" })).rejects.toThrow("Incorrect");
  // The password fits the list but not the files, and this message says so. A password that fits
  // neither is just incorrect.
  await expect(workspaces.unlock({ id: "default", password: "new" })).rejects.toThrow(
    "the one that it last used",
  );
  // Now both passwords are known, so the files move over to the new key. After the next lock "new"
  // is enough.
  await workspaces.unlock({ id: "default", password: "old" });
  expect(titles(workspaces)).toEqual(["kept"]);

  await workspaces.lock();
  await workspaces.unlock({ id: "default", password: "new" });
  expect(titles(workspaces)).toEqual(["kept"]);
});

test("the new password alone opens a computer that missed two changes", async () => {
  const workspaces = await start();
  write(workspaces, "kept");
  await workspaces.setPassword({ newPassword: "old" });
  const synced = scope.workspaceRegistry.get("default")!;
  await workspaces.lock();

  const { lock, key } = createLock("between", [unlock(lockOf(synced)!, "old")!]);
  // The keys form a chain: the lock of "new" holds the key of "between" and, taken over from that
  // lock, the key of "old". So "new" alone leads to the key that the files still have.
  const last = createLock("new", [key, ...earlierKeys(lock, key)]);
  scope.workspaceRegistry.applyRemote({ ...synced, ...last.lock });
  await workspaces.unlock({ id: "default", password: "new" });
  expect(titles(workspaces)).toEqual(["kept"]);
  await workspaces.lock();
  await expect(workspaces.unlock({ id: "default", password: "old" })).rejects.toThrow("Incorrect");
});

test("whoever no longer knows the earlier password gets the workspace anew", async () => {
  // Two rounds: first the other device has changed the password, then it has removed it.
  for (const elsewhere of [createLock("new").lock, undefined]) {
    const workspaces = await start();
    write(workspaces, "kept");
    await workspaces.setPassword({ newPassword: "old" });
    await workspaces.lock();
    expect(workspaces.list()[0]).not.toHaveProperty("earlierPassword");

    // Picks single fields, so that the lock of "old" isn't sent back with the entry. The round
    // with the removed password would otherwise still have one.
    const { id, name, icon, createdAt } = scope.workspaceRegistry.get("default")!;
    const synced = { id, name, icon, createdAt, encrypted: elsewhere !== undefined };
    scope.workspaceRegistry.applyRemote({ ...synced, ...elsewhere });
    const earlierPassword = { isRemoved: elsewhere === undefined, unsent: 3 };
    expect(workspaces.list()).toMatchObject([{ encrypted: true, earlierPassword }]);

    const { locked } = await workspaces.fetchAnew("default");
    // Fetching anew ends at the lock screen if the list has a password, and with an open, empty
    // workspace if it has none.
    expect(locked).toBe(elsewhere !== undefined);
    if (locked) await workspaces.unlock({ id: "default", password: "new" });
    expect(titles(workspaces)).toEqual([]);
    const folders = readdirSync(join(profile, "accounts/ann/workspaces"));
    // The files that can't be read are moved aside under a new name, not deleted.
    expect(folders).toEqual(["default", expect.stringContaining("default.unreadable-")]);
    await workspaces.end();
    // beforeEach runs once for the whole test, so the second round needs the folder emptied to
    // begin afresh.
    rmSync(profile, { recursive: true });
  }
});

test("a password set on another device locks the files here with it", async () => {
  const workspaces = await start();
  write(workspaces, "kept");
  await workspaces.create({ name: "Other" });
  const { lock } = createLock("new");
  const synced = scope.workspaceRegistry.get("default")!;
  scope.workspaceRegistry.applyRemote({ ...synced, encrypted: true, ...lock });
  expect(workspaces.state().news?.join()).toContain("was given a password on another");

  // The files here had no password yet, but the switch already asks for the new one. Unlocking
  // encrypts them with it, and with that the news is settled.
  expect((await workspaces.switch("default")).status).toBe("needs-password");
  await workspaces.unlock({ id: "default", password: "new" });
  expect(titles(workspaces)).toEqual(["kept"]);
  expect(workspaces.state().news).toBeUndefined();
  await workspaces.end();
  const documents = join(profile, "accounts/ann/workspaces/default/documents.db");
  // Without a key the file can't be opened any more, so it was really encrypted and not just
  // marked as such.
  expect(() => openDatabase(documents)).toThrow();
});

test("closed workspaces sync on when they can be written into, and wait when they cannot", async () => {
  const workspaces = await start();
  await workspaces.create({ name: "Remembered", password: "one", remember: true });
  await workspaces.create({ name: "Locked", password: "two" });
  const far = { id: "far", name: "Far", icon: "F", encrypted: false, createdAt: 1 };
  // Known from the list but without files here. It can't be written into until
  // materializeWorkspace creates them.
  scope.workspaceRegistry.applyRemote(far);
  await workspaces.create({ name: "Open" });

  const nameOf = (id: string) => workspaces.list().find((row) => row.id === id)!.name;
  // Opens each listed store with its key and writes a note, so a wrong key would throw here. Each
  // store is closed again before the next use.
  const written = () => {
    const partitions = backgroundPartitions(workspaces.account);
    for (const { openStore } of partitions) {
      const store = openStore();
      store.create({ type: "note", title: "from afar" });
      store.close();
    }
    return partitions.map(({ workspaceId }) => nameOf(workspaceId));
  };
  const waiting = () =>
    bufferedPartitions(workspaces.account).map(({ workspaceId }) => nameOf(workspaceId));

  expect(written()).toEqual(["Family", "Remembered"]);
  // The workspace in the window waits too: until it is open, its changes have no other place.
  expect(waiting()).toEqual(["Locked", "Far", "Open"]);
  expect(materializeWorkspace(workspaces.account, "far")).toBe(true);
  // Its key isn't known on this device, so no files are created and the workspace keeps waiting.
  expect(materializeWorkspace(workspaces.account, idOf(workspaces, "Locked"))).toBe(false);
  // "Far" has moved from the waiting ones to the written ones, so no workspace is in both lists
  // and none is left out.
  expect(written()).toEqual(["Family", "Remembered", "Far"]);
  expect(waiting()).toEqual(["Locked", "Open"]);
});
