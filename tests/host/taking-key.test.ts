// A computer that was set up anew takes over the other computer's key and is killed while doing so.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { eventually, sendKey, titlesByWorkspace } from "../stand-ins/device.ts";
import { House } from "../stand-ins/house.ts";
import type { HostProcess } from "../stand-ins/host-processes.ts";

const folder = mkdtempSync(join(tmpdir(), "taking-key-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Passes once the host reports an active workspace. It is awaited after a start and before
 * documents or keys are touched.
 */
const isOpen = ({ page }: HostProcess) =>
  eventually(async () => expect((await page.workspaceState()).activeId).toBeTruthy());

/**
 * The note is written only after a workspace is open. The sync at the end matters most for the
 * desk, which quits right after its call.
 */
async function write(host: HostProcess, title: string): Promise<void> {
  await isOpen(host);
  await host.page.docsCreate({ type: "note", title });
  await host.page.syncNow();
}

/**
 * Titles from all workspaces go through a Set, so a title that stands in two workspaces counts
 * once. `hasBoth` relies on this when it compares the length with 2.
 */
const titles = async (host: HostProcess) =>
  [...new Set(Object.values(await titlesByWorkspace(host)).flat())].sort();

/**
 * Both computers write something. Each can only read the other's text if they have the same key.
 */
async function hasBoth(desk: HostProcess): Promise<boolean> {
  // Three rounds with a pause of 300 ms after each. `false` therefore means "not yet", and the
  // caller answers it by sending the key again.
  for (let round = 0; round < 3; round++) {
    await desk.page.syncNow();
    if ((await titles(desk)).length === 2) return true;
    await new Promise((resolve) => setTimeout(resolve, 300));
  }
  return false;
}

test(
  "killed while it takes the other's key, a computer ends up with it and everything",
  { timeout: 3_600_000 },
  async () => {
    const house = await House.open(join(folder, "house"));
    const laptop = await house.start("ada-laptop");
    await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
    await laptop.page.accountSetupVault();
    await write(laptop, "Laptop's");
    const desk = await house.start("ada-desk");
    await desk.page.accountSignInWithGoogle({ deviceName: "desk" });
    await desk.page.accountSetupVault();
    await write(desk, "Desk's");
    await desk.quit();

    // This is the stretch in which the desk can be killed: from waiting for its workspace to
    // receiving the laptop's key.
    const work = async (taking: HostProcess) => {
      await isOpen(taking);
      await sendKey(laptop, taking, true);
    };
    await house.killAnywhere("ada-desk", work, async (later) => {
      const [one, other] = [await later.start("ada-laptop"), await later.start("ada-desk")];
      for (const host of [one, other]) await isOpen(host);
      // Checked before the key is sent again, so the desk's own note must have survived the kill
      // by itself.
      expect(await titles(other)).toContain("Desk's");
      expect(await other.page.accountStatus()).toMatchObject({ signedIn: true, vaultReady: true });
      // It was killed before it had the other's key. It still has its own and can ask again.
      if (!(await hasBoth(other))) await sendKey(one, other, true);
      await eventually(async () => expect(await hasBoth(other)).toBe(true));
      await eventually(async () => {
        const status = await other.page.accountStatus();
        for (const sign of ["otherKeyDevices", "keyReplaced"]) {
          expect(status).not.toHaveProperty(sign);
        }
      });
      const { sync } = await other.page.syncNow();
      expect(sync).toMatchObject({ lastError: null, pendingPush: 0 });
      // The laptop must read the desk's note as well, which shows that both now work with one key.
      await eventually(async () => expect(await titles(one)).toEqual(["Desk's", "Laptop's"]));
    });
  },
);
