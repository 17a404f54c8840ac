import { expect, test } from "vitest";
import { contentOf, LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

function devices(...names: string[]) {
  const server = new LogServer();
  const all = names.map((name) => new TestDevice(name, server));
  for (const device of all) device.start();
  const sync = async () => {
    for (const device of [...all, ...all]) await device.engine?.syncNow();
    for (const device of all) expect(device.engine?.status().lastError).toBeNull();
  };
  return { server, all, sync };
}

test("a note written here is there on the other device, whole", async () => {
  const { all, sync } = devices("a", "b");
  const [a, b] = all as [TestDevice, TestDevice];
  a.store.create({
    type: "note",
    title: "Milk",
    body: "two **litres**",
    tags: ["Shop"],
    data: { n: 1 },
  });
  await sync();
  expect(contentOf(b.store)).toEqual(contentOf(a.store));
  expect(b.store.list()).toHaveLength(1);
});
