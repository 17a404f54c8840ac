// A computer is used again after two months. Its sign-in has expired, and it was removed from the
// account.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { DAY_MS } from "../../shared/time.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, sendKey } from "../stand-ins/device.ts";
import { HostProcess } from "../stand-ins/host-processes.ts";
import { teaPlugin } from "../stand-ins/tea-plugin.ts";

let aheadMs = 0;
const server = await startTestServer({ now: () => Date.now() + aheadMs });
const profiles = ["laptop", "desk"].map((name) => mkdtempSync(join(tmpdir(), `away-${name}-`)));
const open = async (profile: string) => {
  const options = { profile, email: "ada@home.example", environment: server.settings };
  return HostProcess.start({ ...options, clockErrorMs: aheadMs });
};
let laptop: HostProcess;
let desk: HostProcess;
afterAll(async () => {
  for (const host of [laptop, desk]) {
    host?.kill();
    await host?.ended;
  }
  for (const profile of profiles) rmSync(profile, { recursive: true, force: true });
  await server.close();
});

const titles = async ({ page }: HostProcess) =>
  (await page.docsList({ type: "note" })).map(({ title }) => title).sort();
const note = ({ page }: HostProcess, title: string, body = "") =>
  page.docsCreate({ type: "note", title, body });

test("after signing in again nothing is missing on either computer", async () => {
  [laptop, desk] = [await open(profiles[0]!), await open(profiles[1]!)];
  await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
  await laptop.page.accountSetupVault();
  await desk.page.accountSignInWithGoogle({ deviceName: "desk" });
  await sendKey(laptop, desk);
  await eventually(async () => expect((await desk.page.workspaceState()).activeId).not.toBeNull());

  const { id } = await note(laptop, "Recipe", "flour eggs");
  const tea = teaPlugin({ everySeconds: 3600 });
  await laptop.page.docsCreate({ type: "plugin", title: "tea", data: tea });
  await laptop.page.pluginSetEnabled("tea", true);
  await eventually(async () => {
    expect(await titles(desk)).toEqual(["Recipe"]);
    expect(await desk.page.pluginsList()).toMatchObject([{ timersOn: "laptop" }]);
  });
  const { deviceId } = await laptop.page.accountStatus();
  const mendLine = server.fail(/./, { status: 503 }, { times: 1e9, device: deviceId! });
  await note(laptop, "Written on the last evening");
  await laptop.call("edit", id, { insert: { word: "sugar", at: 1 } });
  await laptop.quit();
  mendLine();

  for (let month = 0; month < 3; month++) {
    await desk.quit();
    aheadMs += 20 * DAY_MS;
    desk = await open(profiles[1]!);
    await desk.page.syncNow();
    await note(desk, `Month ${month}`);
    await desk.call("edit", id, { insert: { word: `milk${month}`, at: 0 } });
  }
  await eventually(async () =>
    expect(await desk.page.pluginsList()).toMatchObject([{ timersOn: null }]),
  );

  laptop = await open(profiles[0]!);
  await eventually(async () => {
    expect(await laptop.page.accountStatus()).toMatchObject({ sessionEnded: true });
    expect(await titles(laptop)).toEqual(["Recipe", "Written on the last evening"]);
  });
  await note(laptop, "Before signing in again");
  // The window does the same.
  await laptop.page.accountSignOut({ force: true });
  await laptop.page.accountSignInWithGoogle({ deviceName: "laptop" });
  expect(await laptop.page.accountAdoptKeptKey()).toBe(true);
  await eventually(async () => {
    for (const host of [laptop, desk]) {
      await host.page.syncNow();
      expect(await titles(host)).toEqual([
        "Before signing in again",
        "Month 0",
        "Month 1",
        "Month 2",
        "Recipe",
        "Written on the last evening",
      ]);
      const [recipe] = await host.page.docsList({ ids: [id] });
      for (const word of ["flour", "eggs", "sugar", "milk0", "milk1", "milk2"]) {
        expect(recipe!.body).toContain(word);
      }
    }
    expect(await desk.page.pluginsList()).toMatchObject([{ timersOn: null }]);
    expect(await laptop.page.pluginsList()).toMatchObject([{ timersOn: "desk" }]);
  });
});
