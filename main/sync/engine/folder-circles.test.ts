// Three devices move the same folders into each other, in any order. In the end every folder
// lies in the first one again, at the same place on all of them.

import { expect, test } from "vitest";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";
import { moveNestedDocument } from "../../plugins/notes-tree.ts";

const LIVES = Number(process.env.LIVES ?? 12);
const FOLDERS = ["F", "G", "H", "I", "J"];

for (let seed = 1; seed <= LIVES; seed++) {
  test(`folders that are moved into each other end up in no circle, life ${seed}`, async () => {
    const random = randomFrom(seed);
    const pick = <Item>(list: readonly Item[]) => list[Math.floor(random() * list.length)]!;
    const server = new LogServer();
    let runs = 0;
    // One counter serves all three devices, so no two runs get the same id.
    const nextRunId = () => String(++runs).padStart(8, "0");
    const devices = ["a", "b", "c"].map((name) => new TestDevice(name, server, { nextRunId }));
    for (const device of devices) device.start();
    const rest = async () => {
      // Ends after a full round in which the server's log did not grow. Stopping earlier would not
      // do, since a device that synced first may still have to answer what a later one sent.
      for (let round = 0, latest = -1; latest !== server.latest; round++) {
        expect(round, "they keep answering each other").toBeLessThan(8);
        latest = server.latest;
        for (const { engine } of devices) await engine!.syncNow();
      }
    };
    const { store } = devices[0]!;
    store.create({ id: "root", type: "folder", title: "Garden" });
    for (const id of FOLDERS) {
      store.create({ id, type: "folder", title: id, data: { parentId: "root" } });
    }
    await rest();

    for (let step = 0; step < 40; step++) {
      const device = pick(devices);
      // Only one device syncs here, so the others go on with older trees. That is how a move can
      // close a circle that its own store cannot see.
      if (random() < 0.25) {
        await device.engine!.syncNow();
        continue;
      }
      try {
        moveNestedDocument(device.store, pick(FOLDERS), pick(["root", ...FOLDERS]));
      } catch {
        // The store refuses a circle that it knows of.
      }
    }
    await rest();

    const trees = devices.map(
      (device) => new Map(FOLDERS.map((id) => [id, device.store.get(id)!.data.parentId])),
    );
    for (const tree of trees) expect(tree).toEqual(trees[0]);
    for (let id of FOLDERS) {
      // Without a circle, the longest way is through all five folders and then to the root, so
      // `depth` runs from 0 to 4. A depth of 5 means a circle or a parent outside this tree, and
      // without the limit such a walk would never end.
      for (let depth = 0; id !== "root"; depth++) {
        expect(depth, JSON.stringify([...trees[0]!])).toBeLessThan(FOLDERS.length);
        id = trees[0]!.get(id) as string;
      }
    }
    for (const { engine, reports } of devices) {
      expect(reports).toEqual([]);
      engine!.close();
    }
  });
}
