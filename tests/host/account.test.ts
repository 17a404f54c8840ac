/*
 * Runs an AccountManager against a test server and checks what signing out, deleting the account
 * and a long pause leave on the device. Each test begins with inUse, which signs in, sets up a
 * vault, attaches a workspace and syncs one note, so that there is something to lose. The test
 * then makes the server fail, refuse or move its clock, and looks at the stored session, the
 * account's status or the calls of wipeSyncDb. The server and the account are shared variables
 * that inUse fills and afterEach closes.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { AccountManager } from "../../main/account/account-manager.ts";
import { FileCredentialStore } from "../../main/connections/credential-store.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { WorkspaceManager } from "../../main/workspaces/registry.ts";
import type { AccountServerOptions } from "../../account-server/server.ts";
import { eventually } from "../stand-ins/device.ts";
import { startTestServer, type TestServer } from "../stand-ins/account-server.ts";

const folder = mkdtempSync(join(tmpdir(), "deletion-"));
let server: TestServer;
let account: AccountManager;
afterEach(async () => {
  // The account is closed before the server it talks to. The folder goes last, since both the
  // credentials and the databases have their paths in it.
  account.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/** A device with an open workspace. One note is already on the server. */
async function inUse(options: Partial<AccountServerOptions>) {
  server = await startTestServer(options);
  const credentials = new FileCredentialStore(join(folder, "credentials.json"));
  account = new AccountManager({ serverUrl: () => server.url, credentials });
  const idToken = await server.identityOf("ada@home.example");
  await account.signInWithGoogle({ idToken, deviceName: "laptop" });
  await account.setupNewVault();
  await account.attachAccountScope({
    workspaceRegistry: new WorkspaceManager(join(folder, "account")).syncBacking(),
    registrySyncDb: () => join(folder, "registry-sync.db"),
  });
  // Erases nothing. It only records whether the account asked for the sync database to be wiped.
  const wipeSyncDb = vi.fn();
  const store = new DocumentStore(":memory:");
  const syncDb = () => join(folder, "sync.db");
  account.attachWorkspace({ workspaceId: "default", store, syncDb, wipeSyncDb });
  store.create({ type: "note", title: "Hello" });
  const { sync } = await account.syncNow();
  // Nothing may be waiting and nothing may have failed yet, so that whatever goes wrong later
  // comes from the test itself.
  expect(sync).toMatchObject({ pendingPush: 0, lastError: null });
  // The session is read from the store at each call, so a test can compare it before and after.
  return { wipeSyncDb, session: () => credentials.get("account.session"), credentials };
}

test("a computer that can't sync forgets nothing unless the user insists", async () => {
  const { session } = await inUse({});
  // The fault lasts for the whole test, so even the forced sign-out further down has to manage
  // without a sync.
  server.fail(/changes/, { status: 503 }, { times: 1e9 });
  await expect(account.signOut({ forgetKey: true })).rejects.toThrow("some changes may have not");
  // The refused sign-out must leave the key in place, or changes not yet synced would be lost with
  // it.
  expect(await session()).toContain("vaultKeyHex");
  await account.signOut({ forgetKey: true, force: true });
  expect(await session()).toBeUndefined();
});

test("a deletion refused by the server erases nothing, and the device works on", async () => {
  const { wipeSyncDb, session } = await inUse({ deletionDays: 0 });
  const before = await session();
  // With 0 days the deletion would be carried out at once if it weren't refused. The fault
  // concerns this one request, so the sync at the end can succeed.
  server.fail("DELETE /v1/auth/account", { status: 500 });
  await expect(account.deleteAccount()).rejects.toThrow();
  // Compares the whole stored text, so a session that was changed in part would be noticed as
  // well.
  expect(await session()).toBe(before);
  expect(wipeSyncDb).not.toHaveBeenCalled();
  expect((await account.syncNow()).sync).toMatchObject({ lastError: null });
});

test("a deletion booked for a date erases nothing, and can be called off here or elsewhere", async () => {
  const { wipeSyncDb, session } = await inUse({ deletionDays: 7 });
  const outcome = await account.deleteAccount();
  const { deletionScheduledAt } = account.status();
  // The date in the answer and the one in the status have to be the same.
  expect(outcome).toEqual({ deleted: false, scheduledFor: deletionScheduledAt });
  expect(await session()).toContain("vaultKeyHex");
  await account.keepAccount();
  expect(account.status().deletionScheduledAt).toBeNull();

  // A second sign-in of the same person, past this AccountManager. The account here learns of the
  // booking only when it refreshes.
  const elsewhere = await server.signIn("ada@home.example");
  await elsewhere.transport.deleteAccount();
  expect((await account.refresh()).deletionScheduledAt).toEqual(expect.any(String));
  expect(wipeSyncDb).not.toHaveBeenCalled();
});

test("a deletion done at once takes the sign-in, the key and the read position along", async () => {
  const { wipeSyncDb, session, credentials } = await inUse({ deletionDays: 0 });
  expect(await account.deleteAccount()).toEqual({ deleted: true });
  expect(account.status().signedIn).toBe(false);
  // Both entries have to go, the session and the keys kept apart from it. Either could otherwise
  // bring the key back.
  expect([await session(), await credentials.get("account.keptVaultKeys")]).toEqual([
    undefined,
    undefined,
  ]);
  expect(wipeSyncDb).toHaveBeenCalledOnce();
});

test("after hours without a line the server's notices come through again by themselves", async () => {
  // Moves the server's clock and not the device's. A token lasts 60 seconds, so eight hours are
  // far more than enough to end it.
  let aheadMs = 0;
  await inUse({ now: () => Date.now() + aheadMs, accessTtlMs: 60_000 });
  await eventually(() => expect(account.realtimeConnected()).toBe(true));
  account.pause();
  expect(account.realtimeConnected()).toBe(false);
  // The token expires. Only the connection's own attempts can renew it.
  aheadMs = 8 * 3_600_000;
  await account.resume();
  // No sync or refresh is asked for in between, so the connection has to come back without help
  // from the test.
  await eventually(() => expect(account.realtimeConnected()).toBe(true));
});
