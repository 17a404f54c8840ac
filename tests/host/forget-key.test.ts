// Keys that are to go, and keys that are only locked away for a while.

import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";

const folder = mkdtempSync(join(tmpdir(), "forget-"));
const server = await startTestServer();
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

const start = (profile: string) =>
  HostProcess.start({ profile, email: "ada@home.example", environment: server.settings });

/** Files that hold the word, in whatever form the application writes text. */
function filesWith(word: string, profile: string): string[] {
  return readdirSync(profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes(word));
}

test("nothing of a forgotten account is left, at whichever write the process was killed", async () => {
  const first = join(folder, "first");
  const host = await start(first);
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  await host.page.accountSetupVault();
  await eventually(async () => expect((await host.page.workspaceState()).activeId).toBe("default"));
  await host.page.docsCreate({ type: "note", title: "Codes", body: "PIN-4711" });
  await host.page.workspaceCreate({ name: "Hidden", password: "open sesame", remember: true });
  await host.page.syncNow();
  await host.quit();
  expect(filesWith("PIN-4711", first)).not.toEqual([]);

  let kills = 0;
  for (let writes = 0; ; writes += 3) {
    const profile = join(folder, `after-${writes}`);
    for (const part of ["", "-keychain"]) cpSync(first + part, profile + part, { recursive: true });
    const leaving = await start(profile);
    await eventually(async () =>
      expect((await leaving.page.workspaceState()).activeId ?? "").not.toBe(""),
    );
    await leaving.call("killAfter", writes);
    const forgotten = leaving.page.accountSignOut({ force: true, forgetKey: true });
    const isDone = await forgotten.then(
      () => true,
      () => false,
    );
    const hasBegun = existsSync(join(profile, "forgotten-accounts.json"));
    await leaving.quit();

    const next = await start(profile);
    const { signedIn } = await next.page.accountStatus();
    // Killed before it was noted, nothing has happened yet, and the user sees it.
    expect(signedIn).toBe(!isDone && !hasBegun);
    await next.quit();
    if (!signedIn) {
      expect(filesWith("PIN-4711", profile)).toEqual([]);
      expect(readdirSync(join(profile, "accounts"))).toEqual([]);
      const secrets = ["device-install.json", "workspace-keys.json"].map((name) =>
        existsSync(join(profile, name)) ? readFileSync(join(profile, name), "utf8") : "{}",
      );
      expect(secrets.join()).not.toMatch(/account\.|workspace\./);
      if (!isDone) kills++;
    }
    if (isDone) break;
  }
  expect(kills).toBeGreaterThan(2);
});

test("whoever signs in while the keychain is locked has their key back once it opens", async () => {
  const profile = join(folder, "locked");
  const keychain = `${profile}-keychain`;
  let host = await start(profile);
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  await host.page.accountSetupVault();
  await eventually(async () => expect((await host.page.workspaceState()).activeId).toBe("default"));
  await host.page.docsCreate({ type: "note", title: "Still here" });
  await host.page.syncNow();
  await host.quit();

  renameSync(keychain, `${keychain}-away`);
  mkdirSync(keychain);
  host = await start(profile);
  expect(await host.page.accountStatus()).toMatchObject({ signedIn: false, keyClosed: true });
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  expect(await host.page.accountAdoptKeptKey()).toBe(false);
  expect(await host.page.accountStatus()).toMatchObject({ vaultReady: false, keyClosed: true });
  await host.quit();

  rmdirSync(keychain);
  renameSync(`${keychain}-away`, keychain);
  host = await start(profile);
  expect(await host.page.accountAdoptKeptKey()).toBe(true);
  await eventually(async () => {
    expect((await host.page.docsList({ type: "note" })).map(({ title }) => title)).toEqual([
      "Still here",
    ]);
  });
  await host.quit();
});

test("a profile folder that was renamed or copied is still signed in, with its key", async () => {
  const [first, renamed, copy] = ["first-name", "renamed", "copy"].map((name) =>
    join(folder, name),
  );
  const host = await start(first!);
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  await host.page.accountSetupVault();
  await eventually(async () => expect((await host.page.workspaceState()).activeId).toBe("default"));
  await host.page.docsCreate({ type: "note", title: "Moved along" });
  await host.quit();

  const expectAsBefore = async (profile: string) => {
    const host = await start(profile);
    expect(await host.page.accountStatus()).toMatchObject({ signedIn: true, vaultReady: true });
    await eventually(async () => {
      const notes = await host.page.docsList({ type: "note" });
      expect(notes.map(({ title }) => title)).toContain("Moved along");
    });
    await host.quit();
  };
  await expectAsBefore(first!);
  cpSync(first!, copy!, { recursive: true });
  renameSync(first!, renamed!);
  for (const profile of [renamed!, copy!, renamed!]) await expectAsBefore(profile);
});

test("killed at any write of a change of key, the computer ends up with one that counts", async () => {
  const old = join(folder, "old");
  const laptop = await start(old);
  await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await laptop.page.accountSetupVault();
  const first = join(folder, "anew");
  const desk = await start(first);
  await desk.page.accountSignInWithGoogle({ deviceName: "desk" });
  await desk.quit();

  let kills = 0;
  for (let writes = 0; ; writes += 2) {
    const profile = join(folder, `anew-${writes}`);
    for (const part of ["", "-keychain"]) cpSync(first + part, profile + part, { recursive: true });
    const changing = await start(profile);
    await changing.call("killAfter", writes);
    const isDone = await changing.page.accountSetupVault().then(
      () => true,
      () => false,
    );
    await changing.quit();

    const next = await start(profile);
    if (!(await next.page.accountStatus()).vaultReady) await next.page.accountSetupVault();
    await eventually(async () => {
      expect((await next.page.workspaceState()).activeId).toBe("default");
      const { sync } = await next.page.syncNow();
      expect(sync).toMatchObject({ lastError: null, pendingPush: 0 });
    });
    // The account goes by this key now, which the other computer is told.
    expect(await next.page.accountStatus()).not.toHaveProperty("keyReplaced");
    await next.quit();
    if (isDone) break;
    kills++;
  }
  expect(kills).toBeGreaterThan(0);
  await laptop.quit();
});
