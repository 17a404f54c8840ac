// If a person has several computers, automatic work is done by only one of them.

import { readdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { teaPlugin } from "../stand-ins/tea-plugin.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let home: Household;
beforeEach(() => void (home = household(server, startHost)));
afterEach(() => home.close());

test("a plugin's timer runs on the computer that switched it on, until that leaves the account", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.docsCreate({
    type: "plugin",
    title: "tea",
    data: teaPlugin({ everySeconds: 0.5 }),
  });
  await laptop.page.pluginSetEnabled("tea", true);
  await expectTimersOn(laptop, desk, "laptop");

  const toggle = { id: "tea", kind: "hook", name: "drink" } as const;
  await desk.page.pluginSetCapability({ ...toggle, disabled: true });
  await eventually(async () => expect(await laptop.titles("job")).toEqual([]));
  await desk.page.pluginSetCapability({ ...toggle, disabled: false });
  await expectTimersOn(laptop, desk, "laptop");

  await desk.page.devicesRemove(laptop.deviceId);
  await eventually(async () => expect(await desk.titles("job")).toHaveLength(1));
  const { length } = await desk.titles("cup");
  await eventually(async () => expect((await desk.titles("cup")).length).toBeGreaterThan(length));
});

test("a one-time timer of a computer that is lost after its time runs on another, and only once", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const at = new Date(Date.now() + 4000).toISOString();
  await laptop.page.docsCreate({ type: "plugin", title: "tea", data: teaPlugin({ at }) });
  await laptop.page.pluginSetEnabled("tea", true);
  await expectTimersOn(laptop, desk, "laptop");
  await laptop.quit();
  await new Promise((resolve) => setTimeout(resolve, Date.parse(at) - Date.now() + 500));
  expect(await desk.titles("cup"), "it could still come back").toEqual([]);

  const attic = await home.device("attic");
  await desk.page.devicesRemove(laptop.deviceId);
  await eventually(async () => expect(await attic.titles("cup")).toEqual(["Drink"]));
  // Now the computer that runs the jobs is lost too.
  const [runner, last] = (await desk.titles("job")).length ? [desk, attic] : [attic, desk];
  await runner.quit();
  await last.page.devicesRemove(runner.deviceId);
  await eventually(async () =>
    expect(await last.page.pluginsList()).toMatchObject([{ timersOn: null }]),
  );
  expect([await last.titles("job"), await last.titles("cup")]).toEqual([[], ["Drink"]]);
});

test("a computer that was off leaves what it missed to the one that took over, also while it has no line", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  const data = teaPlugin({ everySeconds: 600 });
  await laptop.page.docsCreate({ type: "plugin", title: "tea", data });
  await laptop.page.pluginSetEnabled("tea", true);
  await expectTimersOn(laptop, desk, "laptop");
  const [job] = await laptop.page.docsList({ type: "job" });
  const nextRun = new Date(Date.now() - 60_000).toISOString();
  await laptop.quit();
  const store = documentsOf(laptop);
  store.update(job!.id, { data: { ...job!.data, nextRun } });
  const effects = ["system-notification"];
  store.create({ type: "job", title: "Own", data: { status: "scheduled", nextRun, effects } });
  store.close();

  await desk.page.pluginSetEnabled("tea", false);
  await desk.page.pluginSetEnabled("tea", true);
  await desk.page.syncNow();
  const mend = server.fail(/./, { status: 503 }, { times: 1e9, device: laptop.deviceId });
  await laptop.start();
  await eventually(() =>
    expect(laptop.notifications()).toEqual([expect.stringMatching(/^Missed on /)]),
  );
  const [missed] = await laptop.page.docsList({ ids: [job!.id] });
  expect(missed?.data).not.toHaveProperty("begunRun");
  mend();
  await eventually(async () => expect(await laptop.titles("job")).toEqual(["Own"]));
  expect(await laptop.titles("cup")).toEqual([]);
});

/** Checks that both computers say which of them runs the timers. */
async function expectTimersOn(runner: Device, other: Device, name: string): Promise<void> {
  await eventually(async () => {
    expect(await runner.titles("job")).toHaveLength(1);
    expect(await runner.page.pluginsList()).toMatchObject([{ timersOn: null }]);
    expect(await other.page.pluginsList()).toMatchObject([{ timersOn: name }]);
  });
  expect(await other.titles("job")).toEqual([]);
}

/** The documents of a computer that is switched off. */
function documentsOf({ profile }: Device): DocumentStore {
  const [account] = readdirSync(join(profile, "accounts"));
  const folder = join(profile, "accounts", account!, "workspaces", "default");
  return new DocumentStore(join(folder, "documents.db"));
}
