/*
 * Lets several devices change the same record while apart and checks what they hold after syncing
 * through one shared log. The first device creates the document, a first exchange brings it to the
 * others, each then writes to its own store, and a second exchange merges. That first exchange
 * can't be left out, because the others would have nothing to update. Many tests swap the edits
 * between the devices, so a result can't depend on which device made which edit. The seeded tests
 * replace the fixed edits with random ones and check that the devices come to rest and agree.
 */
import { expect, test } from "vitest";
import type { DocumentData } from "../../../shared/documents.ts";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

/**
 * Only the first device has the document when this returns. Callers exchange before they edit on
 * another one.
 */
function devicesWith(names: string[], type: string, data: DocumentData) {
  const server = new LogServer();
  const devices = names.map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  const { id } = devices[0]!.store.create({ type, title: "Ours", data });
  return { devices, id };
}

/** Lets the devices sync until none has anything left to send. */
async function exchange(devices: TestDevice[]): Promise<void> {
  const { server } = devices[0]!;
  const isWaiting = ({ engine }: TestDevice) => engine!.status().pendingPush > 0;
  // Devices sync one after another, so an early one hears only in the next round what a later one
  // sent. That is why the loop ends only after a round that added nothing to the log and left
  // nothing to push. Starting with -1 forces a first round, and a ninth one fails the test.
  for (let round = 0, latest = -1; latest !== server.latest || devices.some(isWaiting); round++) {
    expect(round, "the devices keep answering each other").toBeLessThan(8);
    latest = server.latest;
    for (const { engine } of devices) await engine!.syncNow();
  }
}

/**
 * All start from "abcd", and a capital letter is a ticked item. In the first case, one device
 * ticks the last item and the other moves it to the front, so "Dabc" has both.
 */
const cases = [
  { name: "ticked and moved, it is both", one: "abcD", other: "dabc", joined: "Dabc" },
  { name: "moved and worded anew, it is both", one: "dabc", other: "abcx", joined: "xabc" },
  { name: "moved and deleted, it is gone", one: "dabc", other: "abc", joined: "abc" },
  { name: "added on both, it is there once", one: "abcdm", other: "abcdm", joined: "abcdm" },
];
const itemsFrom = (letters: string) =>
  [...letters].map((letter) => ({
    text: letter.toLowerCase(),
    done: letter !== letter.toLowerCase(),
  }));
const lettersOf = (device: TestDevice, id: string) =>
  (device.store.get(id)!.data.items as ReturnType<typeof itemsFrom>)
    .map(({ text, done }) => (done ? text.toUpperCase() : text))
    .join("");

test.each(cases)("of a list changed on two devices apart: $name", async (edits) => {
  for (const [one, other] of [
    [edits.one, edits.other],
    [edits.other, edits.one],
  ] as const) {
    const { devices, id } = devicesWith(["a", "b"], "list", { items: itemsFrom("abcd") });
    await exchange(devices);
    devices[0]!.store.update(id, { data: { items: itemsFrom(one) } });
    devices[1]!.store.update(id, { data: { items: itemsFrom(other) } });
    await exchange(devices);
    for (const device of devices) expect(lettersOf(device, id)).toBe(edits.joined);
  }
});

test("a title that two devices give at once stands there once", async () => {
  for (const type of ["calendar-event", "todo"]) {
    const { devices, id } = devicesWith(["a", "b"], type, {});
    await exchange(devices);
    // Each device writes the same letters on its own. A merge that kept both insertions would show
    // the title twice.
    for (const { store } of devices) store.update(id, { title: "Kick-off" });
    await exchange(devices);
    expect(devices.map(({ store }) => store.get(id)!.title)).toEqual(["Kick-off", "Kick-off"]);
  }
});

test("occurrences deleted on two devices apart are all gone, and one brought back is there", async () => {
  const { devices, id } = devicesWith(["a", "b"], "event", { recur: "weekly" });
  // The rows build on each other in one document. The second starts from [1, 2]: one device adds
  // 3, the other brings back 1, which leaves [2, 3]. In the third, one device brings back both and
  // the other adds 4, so only 4 stays.
  const skips = [
    [[1], [2], [1, 2]],
    [[1, 2, 3], [2], [2, 3]],
    [undefined, [2, 3, 4], [4]],
  ];
  for (const [one, other, joined] of skips) {
    await exchange(devices);
    for (const [at, recurSkip] of [one, other].entries()) {
      // Without the key, the device has no deleted occurrences any more, which is an edit as well.
      devices[at]!.store.update(id, {
        data: { recur: "weekly", ...(recurSkip && { recurSkip }) },
      });
    }
    await exchange(devices);
    for (const { store } of devices) expect(store.get(id)!.data.recurSkip).toEqual(joined);
  }
});

const event = (start: number, end: number) => ({ start: `${start}:00`, end: `${end}:00` });
const alarm = (hour: number, minute: number, status = "enabled") => ({
  ...{ status, hour, minute, days: [1], nextFireAt: `${hour}:${minute}` },
});
const program = (source: string, ...tools: string[]) => ({ source, grant: { tools } });
/**
 * Merging these field by field would give values from neither device. The third event would start
 * and end at 14:00, the alarm set to 7:45 and to 8:00 would ring at 8:45, and the new source of
 * the script would get a tool that was granted to the old one.
 */
const changes = [
  { type: "event", was: event(10, 11), one: event(10, 13), other: event(15, 16) },
  { type: "event", was: event(10, 11), one: event(8, 11), other: event(15, 16) },
  { type: "event", was: event(13, 15), one: event(13, 14), other: event(14, 15) },
  { type: "alarm", was: alarm(7, 0), one: alarm(6, 30), other: alarm(7, 45) },
  { type: "alarm", was: alarm(7, 0), one: alarm(7, 45), other: alarm(8, 0) },
  { type: "script", was: program("1"), one: program("2"), other: program("1", "note_get") },
];

test.each(changes)(
  "no $type gets a time, or rights for its code, that nobody chose",
  async ({ type, was, one, other }) => {
    for (const edits of [
      [one, other],
      [other, one],
    ]) {
      const { devices, id } = devicesWith(["a", "b"], type, was);
      await exchange(devices);
      for (const [at, data] of edits.entries()) devices[at]!.store.update(id, { data });
      await exchange(devices);
      const [first, second] = devices.map(({ store }) => store.get(id)!.data);
      expect(first).toEqual(second);
      // The next ring is derived from the other fields, so it only has to be equal on both
      // devices. The rest must come from one of the two edits.
      const { nextFireAt: _, ...chosen } = first!;
      expect([one, other]).toContainEqual(expect.objectContaining(chosen));
    }
  },
);

/** Turned off on one device while it rang on the other. */
async function turnedOffAndRung() {
  const { devices, id } = devicesWith(["a", "b"], "alarm", alarm(7, 0));
  const [a, b] = devices as [TestDevice, TestDevice];
  await exchange(devices);
  a.store.update(id, { data: alarm(7, 0, "disabled") });
  b.store.update(id, { data: alarm(7, 0, "ringing") });
  // After ringing, the alarm has the same content as before. Only the history shows that this
  // device wrote anything, and that must not count as turning the alarm on again.
  b.store.update(id, { data: alarm(7, 0) });
  return { devices, id, a, b };
}

test("a repeating alarm that was turned off stays so, though it rang on another device", async () => {
  const { devices, id, b } = await turnedOffAndRung();
  await exchange(devices);
  for (const { store } of devices) expect(store.get(id)!.data.status).toBe("disabled");
  // Now the device has seen that the alarm is off, so the same data is a decision to turn it on.
  b.store.update(id, { data: alarm(7, 0) });
  await exchange(devices);
  for (const { store } of devices) expect(store.get(id)!.data.status).toBe("enabled");
});

const monday = { ...alarm(7, 0), days: [], nextFireAt: "2026-01-05T07:00:00.000Z" };
// The first and the last change both touch only `nextFireAt`. A ring 24 hours later is a new one,
// so the alarm stays on. Six hours later with the same hour and minute is the same ring in another
// time zone, which has already gone off.
test.each([
  { name: "for the next day stays on", change: { nextFireAt: "2026-01-06T07:00:00.000Z" } },
  { name: "an hour later stays on", change: { hour: 8, nextFireAt: "2026-01-05T08:00:00.000Z" } },
  {
    name: "for every week stays on",
    change: { days: [2], nextFireAt: "2026-01-06T07:00:00.000Z" },
  },
  { name: "by a journey is off", change: { nextFireAt: "2026-01-05T13:00:00.000Z" }, isOff: true },
])("a single alarm that went off on one device and was set $name", async ({ change, isOff }) => {
  const { nextFireAt: _, ...spent } = { ...monday, status: "disabled" };
  const set = { ...monday, ...change };
  for (const edits of [
    [spent, set],
    [set, spent],
  ]) {
    const { devices, id } = devicesWith(["a", "b"], "alarm", monday);
    await exchange(devices);
    for (const [at, data] of edits.entries()) devices[at]!.store.update(id, { data });
    await exchange(devices);
    for (const { store } of devices) {
      expect(store.get(id)!.data).toMatchObject(isOff ? spent : set);
    }
  }
});

test("a timer that was paused stays so, though another device let it ring", async () => {
  const running = { status: "running", durationMs: 5, endsAt: "2026-01-01T10:00:00.000Z" };
  const paused = { status: "paused", durationMs: 5, remainingMs: 3 };
  const ringing = { status: "ringing", durationMs: 5, completedAt: running.endsAt };
  const done = { ...ringing, status: "done" };
  // In the third row, one device gave the timer another minute while the other let it ring at the
  // old end. The longer time counts.
  for (const [one, other, status] of [
    [paused, ringing, "paused"],
    [ringing, paused, "paused"],
    [{ ...running, endsAt: "2026-01-01T10:01:00.000Z" }, ringing, "running"],
    [ringing, done, "done"],
  ] as const) {
    const { devices, id } = devicesWith(["a", "b"], "timer", running);
    await exchange(devices);
    for (const [at, data] of [one, other].entries()) {
      // A timer rings before it is dismissed, so this device writes both states. The comparison is
      // by identity, which works because the rows hold the `done` object itself.
      if (data === done) devices[at]!.store.update(id, { data: ringing });
      devices[at]!.store.update(id, { data });
    }
    await exchange(devices);
    for (const { store } of devices) expect(store.get(id)!.data.status).toBe(status);
  }
});

test("a repeating alarm turned on again stays so when another device is late to hear of it", async () => {
  const { devices, id, a, b } = await turnedOffAndRung();
  await a.engine!.syncNow();
  // What this device corrects is not sent before its lid is shut.
  await b.engine!.syncNow();
  await a.engine!.syncNow();
  expect(a.store.get(id)!.data.status).toBe("disabled");
  // The other device may still hold its correction to "disabled" and sends it only in the exchange
  // below. It must not undo what was decided here in the meantime.
  a.store.update(id, { data: alarm(7, 0) });
  await exchange(devices);
  for (const { store } of devices) expect(store.get(id)!.data.status).toBe("enabled");
});

test("an occurrence deleted elsewhere hides no other day of a series that was changed", async () => {
  const weekly = { start: "2026-01-05", recur: "weekly", recurSkip: [1] };
  const { devices, id } = devicesWith(["a", "b"], "event", weekly);
  await exchange(devices);
  // This device drops 1 and adds 4, counted in days. The other adds 2, counted in weeks. Taken
  // over as it is, that 2 would hide the day two days after the start.
  devices[0]!.store.update(id, { data: { ...weekly, recur: "daily", recurSkip: [4] } });
  devices[1]!.store.update(id, { data: { ...weekly, recurSkip: [1, 2] } });
  await exchange(devices);
  // In the daily series, the day of the second week's occurrence has the number fourteen.
  for (const { store } of devices) expect(store.get(id)!.data.recurSkip).toEqual([4, 14]);
});

const seeds = Array.from({ length: 30 }, (_, at) => at + 1);

test.each(seeds)(
  "devices that change a list apart soon rest, and lose no item (seed %i)",
  async (seed) => {
    const random = randomFrom(seed);
    const below = (end: number) => Math.floor(random() * end);
    // Two to four devices.
    const names = ["a", "b", "c", "d"].slice(0, 2 + below(3));
    const { devices, id } = devicesWith(names, "list", { items: itemsFrom("abcdef") });
    const { server } = devices[0]!;
    server.pageSize = [1, 3, 500][below(3)]!;
    await exchange(devices);
    const expected = new Set("abcdef");
    for (let step = 0; step < 25; step++) {
      const device = devices[below(devices.length)]!;
      const letters = [...lettersOf(device, id)];
      const at = below(letters.length);
      // Takes one item out, and the deeds below put it back elsewhere, ticked, with a new
      // neighbour, or not at all. If the list is empty, "a" stands in, so there is still something
      // to insert.
      const [letter = "a"] = letters.splice(at, 1);
      const deed = random();
      if (deed < 0.3) {
        // Nothing is stored in this case, so the item taken out of the copy above is still in the
        // list.
        await device.engine!.syncNow();
        continue;
      }
      if (deed < 0.7) letters.splice(below(letters.length + 1), 0, letter);
      else if (deed < 0.8) letters.splice(at, 0, letter.toUpperCase());
      else if (deed < 0.9) expected.delete(letter.toLowerCase());
      else {
        // A different character at each step, so no two new items are alike. These characters have
        // no capital form, so ticking one changes nothing.
        const fresh = String.fromCodePoint(0x4e00 + step);
        letters.splice(at, 0, letter, fresh);
        expected.add(fresh);
      }
      device.store.update(id, { data: { items: itemsFrom(letters.join("")) } });
    }

    const waiting = devices.reduce((sum, { engine }) => sum + engine!.status().pendingPush, 0);
    // Where the log would end if the devices sent only what they have already written. Whatever
    // comes on top was written while merging, and two such changes per device are allowed, so four
    // for two devices.
    const sent = server.latest + waiting;
    await exchange(devices);
    expect(server.latest - sent).toBeLessThanOrEqual(2 * devices.length);
    const [first, ...others] = devices.map((device) => lettersOf(device, id));
    for (const other of others) expect(other).toBe(first);
    expect([...expected].filter((letter) => !first!.toLowerCase().includes(letter))).toEqual([]);
  },
);

test.each(seeds)(
  "devices that change a series apart soon rest and agree (seed %i)",
  async (seed) => {
    const random = randomFrom(seed);
    const below = (end: number) => Math.floor(random() * end);
    const weekly = { ...event(10, 11), recur: "weekly" };
    const { devices, id } = devicesWith(["a", "b", "c"], "event", weekly);
    devices[0]!.server.pageSize = 1;
    await exchange(devices);
    for (let step = 0; step < 20; step++) {
      const { store, engine } = devices[below(3)]!;
      const { data } = store.get(id)!;
      const hour = 10 + below(9);
      const deed = random();
      if (deed < 0.3) await engine!.syncNow();
      else if (deed < 0.6) store.update(id, { data: { ...data, ...event(hour, hour + 1) } });
      else if (deed < 0.7) store.update(id, { data: { ...data, end: "20:00" } });
      else store.update(id, { data: { ...data, recurSkip: [below(9)] } });
    }
    await exchange(devices);
    const [first, ...others] = devices.map(({ store }) => store.get(id)!.data);
    for (const other of others) expect(other).toEqual(first);
  },
);

/**
 * The name is both salt and verifier, which shows whether the two still belong together after a
 * merge.
 */
const lock = (name: string) => ({ encrypted: true, kdf: { salt: name }, verifier: name });
const open = { encrypted: false };
const locks = [
  {
    name: "changed here and removed there, it stays",
    one: lock("new"),
    other: open,
    kept: ["new"],
  },
  { name: "removed on one alone, it is gone", one: lock("old"), other: open, kept: [undefined] },
  { name: "removed on both, it is gone", one: open, other: open, kept: [undefined] },
  { name: "changed on both, one counts whole", one: lock("a"), other: lock("b"), kept: ["a", "b"] },
];
test.each(locks)("of a workspace's password: $name", async ({ one, other, kept }) => {
  for (const edits of [
    [one, other],
    [other, one],
  ] as const) {
    const { devices, id } = devicesWith(["a", "b"], "workspace", lock("old"));
    await exchange(devices);
    for (const [at, data] of edits.entries()) devices[at]!.store.update(id, { data });
    await exchange(devices);
    const found = devices.map(({ store }) => store.get(id)!.data);
    const { verifier } = found[0]!;
    expect(kept).toContain(verifier);
    // If both devices changed the password, one counts and the other is kept beside it. With "a"
    // as the verifier, the record must hold "b" as `rival`, on both devices. In the other cases
    // there is only one candidate, and no rival may appear.
    const rival = kept.find((other) => other !== verifier);
    for (const data of found) {
      expect(data).toEqual({
        ...(verifier === undefined ? open : lock(verifier as string)),
        ...(rival && { rival: { kdf: { salt: rival }, verifier: rival } }),
      });
    }
  }
});

test("whoever is out of a workspace on one device stays out, and no earlier key counts again", async () => {
  const entry = (epoch: number, out: number, invited: number, ownerKey?: number) => ({
    shared: { workspace: "trip_1", epoch },
    "guest out  ben": out,
    "guest in  ben first": invited,
    ...(ownerKey && { "guest owner first aa": ownerKey }),
  });
  // The record with the higher epoch counts whole, though the other has higher numbers for the
  // invitation and the owner's key. Taking the highest of each would combine 5 for out with 7 for
  // in.
  for (const edits of [
    [entry(3, 5, 0, 4), entry(2, 3, 7, 6)],
    [entry(2, 3, 7, 6), entry(3, 5, 0, 4)],
  ]) {
    const { devices, id } = devicesWith(["a", "b"], "workspace", entry(1, 1, 1));
    await exchange(devices);
    for (const [at, data] of edits.entries()) devices[at]!.store.update(id, { data });
    await exchange(devices);
    for (const { store } of devices) expect(store.get(id)!.data).toEqual(entry(3, 5, 0, 4));
  }
});

test("a ring that was dismissed on one device stays so, though another rings apart from it", async () => {
  const running = { status: "running", durationMs: 5, endsAt: "10:00" };
  const ended = { durationMs: 5, completedAt: "10:00" };
  const daily = alarm(7, 0);
  const once = { ...daily, days: [] };
  const { nextFireAt: _, ...spent } = { ...once, status: "disabled" };
  // Each row has the state that both devices know, then the one where it rings, then the one where
  // it was dismissed. A repeating alarm goes on to its next ring, while a single one is disabled
  // and loses `nextFireAt`.
  for (const [before, ringing, dismissed] of [
    [running, { ...ended, status: "ringing" }, { ...ended, status: "done" }],
    [daily, { ...daily, status: "ringing" }, { ...daily, nextFireAt: "tomorrow" }],
    [once, { ...once, status: "ringing" }, spent],
  ]) {
    for (const edits of [
      [ringing, dismissed],
      [dismissed, ringing],
    ]) {
      const type = before === running ? "timer" : "alarm";
      const { devices, id } = devicesWith(["a", "b"], type, before!);
      await exchange(devices);
      for (const [at, data] of edits.entries()) devices[at]!.store.update(id, { data: data! });
      await exchange(devices);
      // Compares the whole record, so the ringing device can't bring back the `nextFireAt` of a
      // single alarm either.
      for (const { store } of devices) expect(store.get(id)!.data).toEqual(dismissed);
    }
  }
});
