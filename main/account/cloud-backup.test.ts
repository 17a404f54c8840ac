/*
 * Runs whole account managers against a local test server, with a key store and a cloud that are
 * plain variables. Phones made in one test share these variables but have their own files and
 * documents, so a second phone acts like a reinstall. Most tests start with backedUp, which stores
 * a copy and then prunes the server's log, so that a later phone can get the note only from the
 * cloud. Time for retries comes from a controlled clock, while vi.waitFor waits in real time for
 * work in the background.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startTestServer, type TestServer } from "../../tests/stand-ins/account-server.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { FileCredentialStore } from "../connections/credential-store.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { deleteDatabase } from "../store/sqlite.ts";
import { WorkspaceManager } from "../workspaces/registry.ts";
import { AccountManager } from "./account-manager.ts";

let server: TestServer;
let folder: string;
/** The user's key store and cloud, which follow them to every phone. */
let entries: Map<string, string>;
/**
 * Undefined means that the cloud has no copy. A test may put other bytes here or compare them by
 * identity.
 */
let cloud: Uint8Array | undefined;
let isCloudReachable: boolean;
const phones: AccountManager[] = [];

beforeEach(async () => {
  server = await startTestServer();
  folder = mkdtempSync(join(tmpdir(), "cloud-backup-"));
  [entries, cloud, isCloudReachable] = [new Map(), undefined, true];
});
afterEach(async () => {
  // splice empties the shared list while closing, so the next test starts without phones. They
  // close before their server and folder go away.
  for (const phone of phones.splice(0)) phone.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

async function aPhone(name: string, clock = controlledClock()) {
  const root = join(folder, name);
  const registry = new WorkspaceManager(root);
  const store = new DocumentStore(":memory:");
  const errors = vi.fn();
  // A spy, so that tests can count the attempts. It reads both variables at each call, so a test
  // can cut off or restore the cloud midway.
  const download = vi.fn(() =>
    isCloudReachable ? Promise.resolve(cloud) : Promise.reject(new Error("no cloud")),
  );
  const account = new AccountManager({
    serverUrl: () => server.url,
    credentials: new FileCredentialStore(join(folder, `${name}.json`)),
    syncIntervalMs: null,
    now: clock.now,
    timers: clock.timers,
    onError: errors,
    platformBackup: {
      keys: {
        availability: () => Promise.resolve("cloud"),
        // The slot has the install in it as well, so two phones of one account don't overwrite
        // each other's entry.
        slotFor: (accountId, install) => `${accountId} ${install}`,
        list: () => Promise.resolve([...entries].map(([slot, data]) => ({ slot, data }))),
        write: (slot, data) => Promise.resolve(void entries.set(slot, data)),
        remove: (slot) => Promise.resolve(void entries.delete(slot)),
      },
      snapshots: {
        availability: () => Promise.resolve("ready"),
        cloudAccount: () => Promise.resolve("ada's cloud"),
        upload: (_account, bytes) => Promise.resolve(void (cloud = bytes)),
        download,
        remove: () => Promise.resolve(void (cloud = undefined)),
      },
    },
  });
  phones.push(account);
  const idToken = await server.identityOf("ada@home.example");
  const { accountId } = await account.signInWithGoogle({ idToken, deviceName: name });
  // The first phone finds no kept key and sets up a vault. A later one adopts the key that came
  // through the shared entries; a new vault would have a key that can't open the copy.
  if (!(await account.adoptKeptVaultKey())) await account.setupNewVault();
  await account.attachAccountScope({
    workspaceRegistry: registry.syncBacking(),
    registrySyncDb: () => join(root, "registry-sync.db"),
  });
  const syncDb = join(folder, `${name}-sync.db`);
  account.attachWorkspace({
    workspaceId: "default",
    store,
    syncDb: () => syncDb,
    wipeSyncDb: () => deleteDatabase(syncDb),
  });
  return { account, accountId, store, clock, errors, download, cloud: account.cloudBackup! };
}

/** A phone with a note, backed up; the server then forgets its log. */
async function backedUp() {
  const phone = await aPhone("old");
  phone.store.create({ type: "note", title: "Shopping" });
  // The sync must come first: a phone that isn't up to date gets no plan for a snapshot, and
  // backUpNow would return false.
  await phone.account.syncNow();
  expect(await phone.cloud.backUpNow()).toBe(true);
  // The number is far above the few changes made here, so the whole log of the workspace goes.
  server.pruneLog(phone.accountId, "default", 1e9);
  return phone;
}

const titles = (store: DocumentStore) => store.list().map(({ title }) => title);

test("after a reinstall the key and a pruned workspace come back by themselves", async () => {
  await backedUp();
  const phone = await aPhone("new");
  // Nothing here asks for the restore. It starts from the account's own state changes.
  await vi.waitFor(() => expect(titles(phone.store)).toEqual(["Shopping"]), 60_000);
  expect(await phone.cloud.platformBackupStatus()).toMatchObject({ notInBackup: [] });
});

test("a readable copy, which anybody could have put into the cloud, is refused", async () => {
  const { account } = await backedUp();
  cloud = await account.snapshots.exportSyncSnapshot("");
  const phone = await aPhone("new");
  const refusal = expect.objectContaining({ name: "CloudBackupUnreadableError" }) as unknown;
  // onError gets a label and an error, so the calls are flattened to search for the error alone.
  await vi.waitFor(() => expect(phone.errors.mock.calls.flat()).toContainEqual(refusal), 60_000);
  expect(titles(phone.store)).toEqual([]);
});

test("a cloud out of reach is asked again after growing pauses", async () => {
  await backedUp();
  isCloudReachable = false;
  const phone = await aPhone("new");
  // The pauses double from one minute. Each round checks that nothing happens a second before the
  // end, and the next round that the download then came.
  for (const [attempt, pauseMs] of [60_000, 120_000, 240_000].entries()) {
    // The retry must be armed before the clock moves, or its pause would start too late and the
    // counts would be off.
    await vi.waitFor(() => expect(phone.clock.armed).toBeGreaterThan(0), 60_000);
    await vi.waitFor(() => expect(phone.download).toHaveBeenCalledTimes(attempt + 1), 60_000);
    await phone.clock.advance(pauseMs - 1000);
    expect(phone.download).toHaveBeenCalledTimes(attempt + 1);
    // The cloud returns before the third pause ends, so the fourth download brings the note.
    if (attempt === 2) isCloudReachable = true;
    await phone.clock.advance(1000);
  }
  await vi.waitFor(() => expect(titles(phone.store)).toEqual(["Shopping"]), 60_000);
});

test("a phone that is behind does not replace the copy in the cloud", async () => {
  const { account } = await backedUp();
  const whole = cloud;
  isCloudReachable = false;
  const phone = await aPhone("new");
  await phone.account.syncNow();
  // The new phone still lacks the pruned changes, so even a forced backup is refused and leaves a
  // message in the status.
  expect(await phone.cloud.backUpNow()).toBe(false);
  expect(await phone.cloud.platformBackupStatus()).toMatchObject({
    lastError: "This phone hasn't caught up with your account yet.",
  });
  expect(cloud).toBe(whole);

  // The key store belongs to the user and not to one phone, so forgetting the key has to empty it
  // completely.
  await account.signOut({ forgetKey: true });
  expect(entries.size).toBe(0);
});
