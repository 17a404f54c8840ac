// What acts by itself, on several computers of one person: one of them does it.

import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";

// The host reads its address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let home: Household;
beforeEach(() => void (home = household(server, startHost)));
afterEach(() => home.close());

const grant = { tools: [], docTypes: ["cup"], network: [], effects: [] };
const tea = {
  manifest: {
    id: "tea",
    name: "Tea",
    version: "1",
    docTypes: [{ type: "cup" }],
    tools: [{ name: "tea_pour", description: "Pours", inputSchema: { type: "object" } }],
  },
  impls: {
    tea_pour: { source: "return 1;" },
    drink: { source: 'await tools.store_create({ type: "cup", title: "Drink" });' },
  },
  hooks: { timers: [{ impl: "drink", everySeconds: 0.5 }] },
  grant,
  approvedGrant: grant,
  enabled: false,
  version: 1,
  versions: [],
};

test("a plugin's timer runs on the computer that switched it on, until that leaves the account", async () => {
  const [laptop, desk] = [await home.device("laptop"), await home.device("desk")];
  await laptop.page.docsCreate({ type: "plugin", title: "tea", data: tea });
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

/** Each computer says so too. */
async function expectTimersOn(runner: Device, other: Device, name: string): Promise<void> {
  await eventually(async () => {
    expect(await runner.titles("job")).toHaveLength(1);
    expect(await runner.page.pluginsList()).toMatchObject([{ timersOn: null }]);
    expect(await other.page.pluginsList()).toMatchObject([{ timersOn: name }]);
  });
  expect(await other.titles("job")).toEqual([]);
}
