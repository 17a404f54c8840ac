// The account server was restored from a backup, and lacks what has happened since.

import { afterAll, expect, test } from "vitest";
import { eventually, household } from "../stand-ins/device.ts";
import { startRestorableServer } from "../stand-ins/family.ts";

const server = await startRestorableServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

// The desk computer either has opened the workspace with its password before or has only ever seen
// it locked. Both times it must pass on what it received.
test.each([{ wasOpened: true }, { wasOpened: false }])(
  "what a locked workspace had received is there once it opens, and reaches new computers: %o",
  async ({ wasOpened }) => {
    const home = household(server, startHost);
    const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
    const password = "plum";
    await laptop.page.workspaceCreate({ name: "Diary", password });
    const id = (await laptop.page.workspaceState()).activeId!;
    // Syncs at once, so each note is on the server before the next step, and a backup holds
    // exactly what was written before it.
    const write = async (title: string) => {
      await laptop.page.docsCreate({ type: "note", title });
      await laptop.page.syncNow();
    };
    await write("Monday");
    await eventually(async () => {
      await desk.page.syncNow();
      expect(await desk.page.workspacesList()).toHaveLength(2);
    });
    if (wasOpened) {
      await eventually(async () => {
        await desk.page.workspaceUnlock({ id, password });
        expect(await desk.titles()).toEqual(["Monday"]);
      });
      await desk.page.workspaceLock();
    }
    // The backup holds Monday but not Tuesday. The desk computer fetches Tuesday while the
    // workspace is locked there, and then the laptop quits, so that after the restore no other
    // running device has that note.
    await server.backUp();
    await write("Tuesday");
    await desk.page.syncNow();
    await laptop.quit();

    await server.putBack();
    // The desk computer gets these rounds while still locked, before the tablet exists. The tablet
    // can get Tuesday only through the server.
    for (let round = 0; round < 3; round++) await desk.page.syncNow();
    const tablet = await home.device("tablet");
    for (const { page, titles } of [desk, tablet]) {
      await eventually(async () => {
        await page.syncNow();
        await page.workspaceUnlock({ id, password });
        expect(await titles()).toEqual(["Monday", "Tuesday"]);
      });
    }
    await home.close();
  },
);

test("a guest hears that a sharing has ended, even if the server has forgotten it", async () => {
  const email = "ben@home.example";
  const [home, bens] = [household(server, startHost), household(server, startHost, email)];
  const [ada, ben] = [await home.device("ada"), await bens.device("ben")];
  // Lets both sides catch up twice in turn, so that news from one can reach the other, and then
  // tells whether Ben still has an active shared workspace.
  const isIn = async () => {
    for (const { page } of [ada, ben, ada, ben]) await page.sharedWorkspaceReconcile();
    return (await ben.page.workspacesList()).some(({ shared }) => shared?.status === "active");
  };
  await ada.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceInvite("default", email);
  const [invite] = await ben.page.sharedWorkspaceInvites();
  await ben.page.sharedWorkspaceAccept(invite!.id);
  await eventually(async () => expect(await isIn()).toBe(true));
  // Saves the state in which the sharing is active. Ben quits before it ends, so he can't hear of
  // the end until he starts again.
  await server.backUp();
  await ben.quit();
  await eventually(() => ada.page.sharedWorkspaceUnshare("default"));

  // The server now holds the sharing as active again, and only Ada's device knows that it has
  // ended. Ben has to learn it from what her device does while the two reconcile.
  await server.putBack();
  await ben.start();
  await eventually(async () => expect(await isIn()).toBe(false));
  for (const one of [home, bens]) await one.close();
});
