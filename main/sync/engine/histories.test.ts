// Random lives of a few devices: edits, deletions, dead lines, lost answers, full disks,
// killed processes, forgotten records. Afterwards all hold the same, and nothing is missing
// that no other edit competed with. A failure names its seed:
//
//   SYNC_SEED=1234 npx vitest run main/sync/engine/histories.test.ts
//   SYNC_HISTORIES=1000 npx vitest run main/sync/engine/histories.test.ts

import { expect, test } from "vitest";
import { contentOf, LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

const SEED = process.env.SYNC_SEED;
const HISTORIES = Number(process.env.SYNC_HISTORIES ?? 40);
const SEEDS = SEED ? [Number(SEED)] : Array.from({ length: HISTORIES }, (_, at) => at + 1);

/** What every device must show in the end. */
interface Expected {
  /** Words written into bodies, by document. */
  words: Map<string, string[]>;
  /** Keys of `data` that only one edit ever set, by document. */
  keys: Map<string, string[]>;
  /** Words written into the items of lists, by document. */
  items: Map<string, string[]>;
  deleted: Set<string>;
}

const PER_TEST = 20;
for (let from = 0; from < SEEDS.length; from += PER_TEST) {
  const seeds = SEEDS.slice(from, from + PER_TEST);
  test(`devices agree and lose nothing, histories ${seeds[0]} to ${seeds.at(-1)}`, async () => {
    for (const seed of seeds) {
      try {
        await liveThrough(seed);
      } catch (error) {
        throw new Error(`SYNC_SEED=${seed}`, { cause: error });
      }
    }
  });
}

async function liveThrough(seed: number): Promise<void> {
  const random = randomOf(seed);
  const pick = <T>(list: T[]): T => list[Math.floor(random() * list.length)]!;
  const chance = (share: number) => random() < share;

  let time = Date.parse("2024-01-01T00:00:00Z");
  const server = new LogServer();
  server.pageSize = pick([1, 3, 500]);
  const names = ["a", "b", "c"].slice(0, 2 + Math.floor(random() * 2));
  const devices = names.map((name) => {
    const skewMs = pick([0, 0, 5000, -3_600_000]);
    return new TestDevice(name, server, {
      now: () => (time += 1) + skewMs,
      nextRunId: () =>
        Math.floor(random() * 2 ** 32)
          .toString(16)
          .padStart(8, "0"),
    });
  });
  for (const device of devices) device.start();
  const expected: Expected = {
    words: new Map(),
    keys: new Map(),
    items: new Map(),
    deleted: new Set(),
  };
  const note = (map: Map<string, string[]>, id: string, text: string) => {
    map.set(id, [...(map.get(id) ?? []), text]);
  };
  let count = 0;

  const edit = (device: TestDevice) => {
    const ids = device.store.list().map((document) => document.id);
    const number = ++count;
    const word = wordOf(number, pick(["", "é", "👨‍👩‍👧", "e\u0301"]));
    // A write that fails was never made; what follows it must not count on it.
    try {
      if (ids.length === 0 || chance(0.25)) {
        const { id } = device.store.create({
          id: `doc-${number}`,
          type: pick(["note", "todo"]),
          title: `Title ${number}`,
          body: word,
          data: { [`k${number}`]: number, items: [] },
          tags: chance(0.3) ? ["Home"] : [],
        });
        note(expected.words, id, word);
        note(expected.keys, id, `k${number}`);
        return;
      }
      const id = pick(ids);
      const document = device.store.get(id)!;
      if (chance(0.1)) {
        if (!device.store.delete(id)) return;
        expected.deleted.add(id);
        // Should the document come back, words may be missing that only the device had which
        // deleted it.
        const elsewhere = JSON.stringify(devices.map((other) => other.store.get(id)));
        for (const map of [expected.words, expected.keys, expected.items]) {
          map.set(id, map.get(id)?.filter((text) => elsewhere.includes(text)) ?? []);
        }
      } else if (chance(0.6)) {
        const at = pick([0, ...Array.from(document.body.matchAll(WORD_START), (m) => m.index)]);
        const body = document.body.slice(0, at) + word + document.body.slice(at);
        device.store.update(id, { body });
        note(expected.words, id, word);
      } else if (chance(0.4)) {
        const items = [...(document.data.items as { text: string; done: boolean }[])];
        const at = Math.floor(random() * (items.length + 1));
        const { text, done } = items[at] ?? { text: "", done: false };
        items[at] = { text: text + word, done: done !== chance(0.3) };
        device.store.update(id, { data: { ...document.data, items } });
        note(expected.items, id, word);
      } else if (chance(0.7)) {
        device.store.update(id, { data: { ...document.data, [`k${number}`]: [number] } });
        note(expected.keys, id, `k${number}`);
      } else {
        device.store.update(id, pick([{ title: `Title ${number}` }, { tags: [`t${number}`] }]));
      }
    } catch {
      if (device.isKilled) device.kill();
    }
  };

  // A file can be lost or put back from a backup. Only what sync had seen by then can be told
  // from an edit, or be there in the end, so the device is brought up to date just before.
  const hasAccidents = seed % 3 === 0;
  const backups = new Map<TestDevice, () => void>();
  const bringUpToDate = async (device: TestDevice) => {
    if (device.line !== "up" || !device.engine) return false;
    device.killAfter = device.fullAfter = Infinity;
    for (let round = 0; round < 2; round++) await device.engine.syncNow();
    const { lastError, pendingPush } = device.engine.status();
    return lastError === null && pendingPush === 0;
  };
  const backUp = async (device: TestDevice) => {
    if (await bringUpToDate(device)) backups.set(device, device.documents.backUp());
  };
  const accident = async (device: TestDevice) => {
    if (!(await bringUpToDate(device))) return;
    const restore = backups.get(device);
    backups.delete(device);
    if (restore && chance(0.6)) restore();
    else if (chance(0.5)) device.documents.lose();
    else device.syncState.lose();
    device.kill();
    // Nobody edits faster than the application looks at its files.
    await device.start().syncNow();
  };

  // The server may drop records that a device has yet to read. That device then needs a copy.
  const isImpatient = seed % 3 === 1;
  const takeCopy = async (device: TestDevice) => {
    const isWhole = ({ engine }: TestDevice) =>
      engine?.hasReadPartition() === true && !engine.status().bootstrapRequired;
    const { engine } = device;
    if (!engine?.status().bootstrapRequired) return;
    for (const other of devices) await other.engine?.syncNow();
    const others = devices.filter((other) => other !== device && other.engine);
    const whole = others.filter(isWhole);
    // If no device is up to date, there are still backup files, which any device can write.
    const isFile = whole.length === 0;
    if (isFile && others.length < devices.length - 1) return;
    const source = pick(isFile ? [device, ...others] : whole);
    const copy = source.engine!.snapshotPayload("account");
    if (isFile) engine.requestReemit(0);
    await engine.applySnapshotPayload(copy, { keepGap: !isFile });
    if (isFile) engine.requestReemit(engine.status().changeCursor);
  };

  const readBy = (device: TestDevice) => device.engine?.status().changeCursor ?? 0;
  for (let step = 0; step < 60; step++) {
    const device = pick(devices);
    if (device.isKilled) device.kill();
    if (!device.engine && chance(0.5)) {
      try {
        device.start();
      } catch {
        device.kill();
      }
    }
    const dice = random();
    if (dice < 0.5) edit(device);
    else if (dice < 0.75) await device.engine?.syncNow();
    else if (dice < 0.8) device.line = pick(["up", "down", "drops answers"]);
    else if (dice < 0.85) device.killAfter = Math.floor(random() * 60);
    else if (dice < 0.9) device.fullAfter = Math.floor(random() * 60);
    else if (dice < 0.93) device.kill();
    else if (isImpatient && dice < 0.96) await takeCopy(device).catch(() => {});
    else if (isImpatient) server.prune(Math.floor(random() * server.latest * 1.2));
    else if (!hasAccidents) server.prune(Math.min(...devices.map(readBy)));
    else if (dice < 0.97) await backUp(device);
    else await accident(device);
  }

  for (const device of devices) {
    device.kill();
    device.line = "up";
    device.start();
  }
  for (let round = 0; round < 4; round++) {
    for (const device of devices) {
      await device.engine!.syncNow();
      await takeCopy(device);
      await device.engine!.syncNow();
      expect(device.engine!.status()).toMatchObject({ lastError: null, bootstrapRequired: false });
    }
  }

  const [first, ...others] = devices.map((device) => contentOf(device.store));
  for (const other of others) expect(other).toEqual(first);
  expect(devices.map((device) => device.engine!.status().pendingPush)).toEqual(names.map(() => 0));
  for (const [id, words] of expected.words) {
    const document = first!.find((candidate) => candidate.id === id);
    // Deleted by one, it stays when another wrote into it meanwhile.
    if (!document) expect(expected.deleted, `${id} is gone`).toContain(id);
    if (!document) continue;
    for (const word of words) expect(document.body.split(word), `${id} ${word}`).toHaveLength(2);
    const items = JSON.stringify(document.data.items);
    for (const word of expected.items.get(id) ?? []) expect(items, `${id} items`).toContain(word);
    for (const key of expected.keys.get(id) ?? []) expect(document.data).toHaveProperty(key);
  }
  for (const device of devices) device.engine!.close();
}

// No two words begin or end alike: an edit is found by comparing texts, and letters that
// neighbours share could as well belong to the other word.
const WORD_START = /[\u4e00-\u5dff]/g;

function wordOf(number: number, middle: string): string {
  return String.fromCodePoint(0x4e00 + number) + middle + String.fromCodePoint(0x6e00 + number);
}

/** Small and repeatable. */
function randomOf(seed: number): () => number {
  let state = seed * 0x9e3779b9;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
