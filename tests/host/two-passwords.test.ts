// Both computers of one person set a password for the same workspace while neither knows of the
// other.

import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device } from "../stand-ins/device.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * A static import would be evaluated before any statement of this module, and so before the
 * address is set above.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

test("of two passwords set apart both computers say which counts, and no word is locked away", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const id = "default";
  // Keyed by the device itself, so that both passwords can be looked up once it is known who has
  // won.
  const passwords = new Map([
    [laptop, "plum"],
    [desk, "pear"],
  ]);
  // From here until mend(), requests to /v1/ get a 503, so each computer sets its password and
  // writes its note without hearing of the other.
  const mend = server.fail(/\/v1\//, { status: 503 }, { times: 1e9 });
  for (const [{ page }, newPassword] of passwords) {
    await page.workspaceSetPassword({ newPassword });
    await page.docsCreate({ type: "note", title: `Under ${newPassword}` });
  }
  mend();

  const newsOf = async ({ page }: Device) => (await page.workspaceState()).news?.join() ?? "";
  // Both sync in each attempt, as the laptop goes first and may not hear of the desk's password
  // before the next round.
  await eventually(async () => {
    for (const { page } of [laptop, desk]) await page.syncNow();
    for (const each of [laptop, desk]) expect(await newsOf(each)).toContain("different passwords");
  });
  const isWinner = async (each: Device) => (await newsOf(each)).includes("set here counts");
  const [winner, loser] = (await isWinner(laptop)) ? [laptop, desk] : [desk, laptop];
  // Which password wins isn't fixed, so the news decides. If the laptop says that its own counts,
  // the desk must not say so too.
  expect(await isWinner(loser)).toBe(false);
  const [counts, other] = [passwords.get(winner)!, passwords.get(loser)!];

  await winner.page.workspaceLock();
  // The losing password gets a message of its own here. Once the loser has changed it, below, it
  // is merely "Incorrect".
  await expect(winner.page.workspaceUnlock({ id, password: other })).rejects.toThrow(
    "This one does not count",
  );
  await winner.page.workspaceUnlock({ id, password: counts });

  // As the notice says, one password then opens both.
  await loser.page.workspaceSetPassword({ currentPassword: other, newPassword: counts });
  await eventually(async () => {
    for (const { page } of [laptop, desk]) await page.syncNow();
    for (const each of [laptop, desk]) {
      expect(await each.titles()).toEqual(["Under pear", "Under plum"]);
    }
  });
  for (const { page } of [laptop, desk]) {
    await page.workspaceLock();
    await page.workspaceUnlock({ id, password: counts });
    // Locks again, because the workspace has just been opened and the other password has to be
    // tried on a locked one.
    await page.workspaceLock();
    await expect(page.workspaceUnlock({ id, password: other })).rejects.toThrow("Incorrect");
  }
  await home.close();
});

test("a new computer at its lock screen opens when the password is removed on another", async () => {
  const home = household(server, startHost);
  const laptop = await home.device("laptop");
  await laptop.page.workspaceSetPassword({ newPassword: "plum" });
  await laptop.page.docsCreate({ type: "note", title: "Diary" });
  // Synced before the desk exists, so that the desk meets a workspace which already has a
  // password.
  await laptop.page.syncNow();
  const desk = await home.device("desk");
  expect(await desk.page.workspaceState()).toMatchObject({ lockedId: "default" });

  await laptop.page.workspaceRemovePassword({ currentPassword: "plum" });
  // Nobody types a password on the desk or tells it to sync: the removal alone has to open it.
  await eventually(async () => expect(await desk.titles()).toEqual(["Diary"]));
  await home.close();
});

test("a computer says that its files lack a password set elsewhere, until that is removed again", async () => {
  const home = household(server, startHost);
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const news = async () => (await desk.page.workspaceState()).news?.join() ?? "";
  await laptop.page.workspaceSetPassword({ newPassword: "plum" });
  await eventually(async () =>
    expect(await news()).toContain("on this computer are not encrypted"),
  );
  await laptop.page.workspaceRemovePassword({ currentPassword: "plum" });
  // A missing list and an empty one both give "", so this means that no news is left at all.
  await eventually(async () => expect(await news()).toBe(""));
  await home.close();
});
