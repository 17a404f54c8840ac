// A computer that was set up anew takes the other's key, and is killed meanwhile.

import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";

const folder = mkdtempSync(join(tmpdir(), "taking-key-"));
const server = await startTestServer();
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

const start = (profile: string) =>
  HostProcess.start({ profile, email: "ada@home.example", environment: server.settings });

const write = async ({ page }: HostProcess, title: string) => {
  await eventually(async () => expect((await page.workspaceState()).activeId).toBe("default"));
  await page.docsCreate({ type: "note", title });
  await page.syncNow();
};

const titles = async ({ page }: HostProcess) =>
  (await page.docsList({ type: "note" })).map(({ title }) => title).sort();

/** Both computers write, so each has what the other wrote only with the same key. */
async function hasBoth(desk: HostProcess): Promise<boolean> {
  for (let round = 0; round < 3; round++) {
    await desk.page.syncNow();
    if ((await titles(desk)).length === 2) return true;
    await new Promise((resolve) => setTimeout(resolve, 300));
  }
  return false;
}

/** Whether the desk lived to see the end. */
async function takeKey(laptop: HostProcess, desk: HostProcess): Promise<boolean> {
  try {
    const { fingerprint } = await desk.page.vaultRequestAsk(true);
    const taken = desk.page.vaultRequestAwait();
    taken.catch(() => {});
    const requests = await laptop.page.vaultRequestsList();
    const request = requests.find((one) => one.fingerprint === fingerprint);
    await laptop.page.vaultRequestApprove(request!.id);
    await taken;
    return true;
  } catch {
    return false;
  }
}

/** The key changes within these; what follows sends the computer's notes again. */
const WRITES = 40;

test("killed at any write while it takes the other's key, a computer ends up with it and everything", async () => {
  const laptop = await start(join(folder, "laptop"));
  await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await laptop.page.accountSetupVault();
  await write(laptop, "Laptop's");
  const first = join(folder, "desk");
  const desk = await start(first);
  await desk.page.accountSignInWithGoogle({ deviceName: "desk" });
  await desk.page.accountSetupVault();
  await write(desk, "Desk's");
  await desk.quit();

  const taken = new Set<boolean>();
  for (let writes = 1; writes < WRITES; writes += 4) {
    const profile = join(folder, `desk-${writes}`);
    cpSync(first, profile, { recursive: true });
    const taking = await start(profile);
    await eventually(async () =>
      expect((await taking.page.workspaceState()).activeId).toBe("default"),
    );
    await taking.call("killAfter", writes);
    expect(await takeKey(laptop, taking)).toBe(false);
    await taking.quit();

    const next = await start(profile);
    await eventually(async () =>
      expect((await next.page.workspaceState()).activeId).toBe("default"),
    );
    expect(await titles(next)).toContain("Desk's");
    expect(await next.page.accountStatus()).toMatchObject({ signedIn: true, vaultReady: true });
    // Killed before it had the other's key, it still has its own, and can ask again.
    const isTaken = await hasBoth(next);
    taken.add(isTaken);
    if (!isTaken) expect(await takeKey(laptop, next)).toBe(true);
    await eventually(async () => expect(await hasBoth(next)).toBe(true));
    const status = await next.page.accountStatus();
    for (const sign of ["otherKeyDevices", "keyReplaced"]) expect(status).not.toHaveProperty(sign);
    const { sync } = await next.page.syncNow();
    expect(sync).toMatchObject({ lastError: null, pendingPush: 0 });
    await next.quit();
  }
  // Some kills came before the new key was kept, and some after.
  expect(taken.size).toBe(2);
  expect(await titles(laptop)).toEqual(["Desk's", "Laptop's"]);
  await laptop.quit();
});
