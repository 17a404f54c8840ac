// Keys that have to be deleted, and keys that are only unavailable for a while.

import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually } from "../stand-ins/device.ts";
import { House } from "../stand-ins/house.ts";
import { HostProcess, lockKeychain, unlockKeychain } from "../stand-ins/host-processes.ts";

const folder = mkdtempSync(join(tmpdir(), "forget-"));
const server = await startTestServer();
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * The same address and server serve every profile, so different folders act as computers of one
 * account.
 */
const start = (profile: string) =>
  HostProcess.start({ profile, email: "ada@home.example", environment: server.settings });

/** Files that contain the word, in any form in which the application stores text. */
function filesWith(word: string, profile: string): string[] {
  // Compares raw bytes instead of decoded text, so database files are searched as well as JSON.
  return readdirSync(profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes(word));
}

test(
  "nothing of a forgotten account is left, wherever the process was killed",
  { timeout: 3_600_000 },
  async () => {
    const house = await House.open(join(folder, "house"));
    const host = await house.start("ada");
    await host.page.accountSignInWithGoogle({ deviceName: "desk" });
    await host.page.accountSetupVault();
    await eventually(async () =>
      expect((await host.page.workspaceState()).activeId).toBe("default"),
    );
    await host.page.docsCreate({ type: "note", title: "Codes", body: "PIN-4711" });
    // A workspace with a remembered password leaves more to clear away than the account's own key;
    // the last check looks for entries of both kinds.
    await host.page.workspaceCreate({ name: "Hidden", password: "open sesame", remember: true });
    await host.page.syncNow();
    await host.quit();
    // Shows that the search can find the word while the account is there. Without this, the empty
    // lists further down would prove nothing.
    expect(filesWith("PIN-4711", house.profile("ada"))).not.toEqual([]);
    // As after a power cut that has damaged the file.
    const keys = join(house.profile("ada"), "device-install.json");
    // The copy holds the same keys under another name, so forgetting the account has to remove it
    // along with the real file.
    cpSync(keys, `${keys}.unreadable-1`);

    // Signing out waits until a workspace is active. The fallback makes null and undefined count
    // as the empty id, so the wait goes on for these too.
    const forget = async ({ page }: HostProcess) => {
      await eventually(async () =>
        expect((await page.workspaceState()).activeId ?? "").not.toBe(""),
      );
      await page.accountSignOut({ force: true, forgetKey: true });
    };
    // `forget` is the work that gets interrupted. The callback then receives the house as the kill
    // left it, starts the host again and judges what is there.
    await house.killAnywhere("ada", forget, async (later) => {
      const profile = later.profile("ada");
      // Has to be read before the next start, since the new process may finish the work and change
      // these files.
      const hasBegun = existsSync(join(profile, "forgotten-accounts.json"));
      const next = await later.start("ada");
      const { signedIn } = await next.page.accountStatus();
      await next.quit();
      // If the application was killed before this was noted, nothing has happened yet, and the user
      // can see that.
      if (signedIn) return expect(hasBegun).toBe(false);
      expect(filesWith("PIN-4711", profile)).toEqual([]);
      expect(readdirSync(join(profile, "accounts"))).toEqual([]);
      expect(readdirSync(profile).join()).not.toContain("unreadable");
      // A file that doesn't exist counts as an empty object, so both a deleted file and one
      // without entries pass.
      const secrets = ["device-install.json", "workspace-keys.json"].map((name) =>
        existsSync(join(profile, name)) ? readFileSync(join(profile, name), "utf8") : "{}",
      );
      expect(secrets.join()).not.toMatch(/account\.|workspace\./);
    });
  },
);

test("whoever signs in while the keychain is locked has their key back once it opens", async () => {
  const profile = join(folder, "locked");
  let host = await start(profile);
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  await host.page.accountSetupVault();
  await eventually(async () => expect((await host.page.workspaceState()).activeId).toBe("default"));
  await host.page.docsCreate({ type: "note", title: "Still here" });
  await host.page.syncNow();
  await host.quit();

  // The keychain is locked between two runs of the host, so the new process meets it closed from
  // its very start.
  lockKeychain(profile);
  host = await start(profile);
  expect(await host.page.accountStatus()).toMatchObject({ signedIn: false, keyClosed: true });
  await host.page.accountSignInWithGoogle({ deviceName: "desk" });
  // With the keychain locked, adopting returns false and the status still reports a closed key and
  // no vault. That must not cost the kept key: after unlocking, the same call returns true and the
  // note is readable.
  expect(await host.page.accountAdoptKeptKey()).toBe(false);
  expect(await host.page.accountStatus()).toMatchObject({ vaultReady: false, keyClosed: true });
  await host.quit();

  unlockKeychain(profile);
  host = await start(profile);
  expect(await host.page.accountAdoptKeptKey()).toBe(true);
  await eventually(async () => {
    expect((await host.page.docsList({ type: "note" })).map(({ title }) => title)).toEqual([
      "Still here",
    ]);
  });
  // The earlier sign-in of this computer doesn't count as another computer.
  expect(await host.page.accountForgetKeyPreview()).toMatchObject({ keyHolders: [] });
  await eventually(async () => {
    expect(await host.page.devicesList()).toMatchObject([{ isCurrent: true }]);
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

  // Starts the host on a folder, checks the sign-in, the key and the note, and quits again, so
  // that the folder can be copied, renamed or started once more.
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
  // Copying comes first, because the old name is gone after the rename.
  cpSync(first!, copy!, { recursive: true });
  renameSync(first!, renamed!);
  // The renamed folder is started a second time after the copy, so a start of the copy that ended
  // the other's sign-in would be noticed.
  for (const profile of [renamed!, copy!, renamed!]) await expectAsBefore(profile);
});
