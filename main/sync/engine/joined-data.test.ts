/*
 * Checks what devices end up with when they change the same document apart and sync afterwards.
 * The tests bring all devices to one common state, write a different version into each store with
 * no sync between, and let `exchange` pass the changes on until the server's log stops growing.
 * That first exchange matters, because the versions are meant as edits of a state that every
 * device knows. Several tests run a pair of edits both ways round, as the result must not depend
 * on which device made which edit.
 */
import { expect, test } from "vitest";
import type { DocumentData } from "../../../shared/documents.ts";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { LogServer, TestDevice } from "../../../tests/stand-ins/sync-devices.ts";

/**
 * Only the first device holds the document at the start. Another one can update it only after an
 * `exchange`.
 */
function devicesWith(names: string[], type: string, data: DocumentData) {
  const server = new LogServer();
  const devices = names.map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  const { id } = devices[0]!.store.create({ type, title: "Ours", data });
  return { devices, id };
}

/** Until nobody has anything to say. */
async function exchange(devices: TestDevice[]): Promise<void> {
  const { server } = devices[0]!;
  for (let round = 0, latest = -1; latest !== server.latest; round++) {
    expect(round, "the devices keep answering each other").toBeLessThan(12);
    latest = server.latest;
    for (const { engine } of devices) await engine!.syncNow();
  }
}

/**
 * Both edits start from "abcd", and a capital is a ticked item. In the second case one device
 * ticks d where it stands and the other moves it to the front, so "Dabc" keeps both. In the
 * fourth, d becomes x on one device and moves on the other: the move wins and x is gone.
 */
const cases = [
  { name: "moved twice, an item is there once", one: "dabc", other: "adbc", joined: "dabc" },
  { name: "ticked and moved, it is both", one: "abcD", other: "dabc", joined: "Dabc" },
  { name: "moved and deleted, it is gone", one: "dabc", other: "abc", joined: "abc" },
  { name: "moved and worded anew, it stays", one: "dabc", other: "abcx", joined: "dabc" },
  { name: "added twice, it is there once", one: "abcdm", other: "abcdm", joined: "abcdm" },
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

test("occurrences deleted on two devices apart are all gone, and one brought back is there", async () => {
  const { devices, id } = devicesWith(["a", "b"], "event", { recur: "weekly" });
  // Each row goes on from the joined result of the row before. From [1, 2], one device adds 3 and
  // the other takes out 1, which gives [2, 3]. From there one drops the whole list while the other
  // adds 4, so only 4 is left.
  const skips = [
    [[1], [2], [1, 2]],
    [[1, 2, 3], [2], [2, 3]],
    [undefined, [2, 3, 4], [4]],
  ];
  for (const [one, other, joined] of skips) {
    await exchange(devices);
    for (const [at, recurSkip] of [one, other].entries()) {
      // For `undefined` the key is left out altogether, not written with an empty value.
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
/**
 * Joined field by field, each pair could give a time of neither device. In the first, only one
 * edit changes the start, to 15:00, and the end could come from the other, 13:00. For the alarm,
 * hour 6 and minute 45 could meet as 6:45.
 */
const times = [
  { type: "event", was: event(10, 11), one: event(10, 13), other: event(15, 16) },
  { type: "event", was: event(10, 11), one: event(8, 11), other: event(15, 16) },
  { type: "alarm", was: alarm(7, 0), one: alarm(6, 30), other: alarm(7, 45) },
];

test.each(times)("no $type gets a time that nobody set", async ({ type, was, one, other }) => {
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
    // `nextFireAt` is left out of this comparison only; the devices must still agree on it. All
    // other fields have to come from one and the same edit.
    const { nextFireAt: _, ...time } = first!;
    expect([one, other]).toContainEqual(expect.objectContaining(time));
  }
});

test("a repeating alarm that was turned off stays so, though it rang on another device", async () => {
  const { devices, id } = devicesWith(["a", "b"], "alarm", alarm(7, 0));
  const [a, b] = devices as [TestDevice, TestDevice];
  await exchange(devices);
  a.store.update(id, { data: alarm(7, 0, "disabled") });
  b.store.update(id, { data: alarm(7, 0, "ringing") });
  // Back at the data it began with, this device has still written twice since the last exchange.
  // Neither write may undo the other device's "disabled".
  b.store.update(id, { data: alarm(7, 0) });
  await exchange(devices);
  for (const { store } of devices) expect(store.get(id)!.data.status).toBe("disabled");
  // This time the device has already received "disabled", so turning the alarm on is a later
  // decision and counts.
  b.store.update(id, { data: alarm(7, 0) });
  await exchange(devices);
  for (const { store } of devices) expect(store.get(id)!.data.status).toBe("enabled");
});

test("a timer that was paused stays so, though another device let it ring", async () => {
  const running = { status: "running", durationMs: 5, endsAt: "2026-01-01T10:00:00.000Z" };
  const paused = { status: "paused", durationMs: 5, remainingMs: 3 };
  const ringing = { status: "ringing", durationMs: 5, completedAt: running.endsAt };
  const done = { ...ringing, status: "done" };
  // Ringing gives way to a pause and to an end that was put off by a minute, but "done" wins over
  // ringing.
  for (const [one, other, status] of [
    [paused, ringing, "paused"],
    [ringing, paused, "paused"],
    [{ ...running, endsAt: "2026-01-01T10:01:00.000Z" }, ringing, "running"],
    [ringing, done, "done"],
  ] as const) {
    const { devices, id } = devicesWith(["a", "b"], "timer", running);
    await exchange(devices);
    for (const [at, data] of [one, other].entries()) {
      // The timer passes through ringing before it is done, so this device makes two changes where
      // the other makes one.
      if (data === done) devices[at]!.store.update(id, { data: ringing });
      devices[at]!.store.update(id, { data });
    }
    await exchange(devices);
    for (const { store } of devices) expect(store.get(id)!.data.status).toBe(status);
  }
});

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  "three devices that move, tick, add and delete apart end with one list, nothing in it twice (seed %i)",
  async (seed) => {
    const random = randomFrom(seed);
    const { devices, id } = devicesWith(["a", "b", "c"], "list", { items: itemsFrom("abcdef") });
    await exchange(devices);
    for (let episode = 0; episode < 4; episode++) {
      for (const device of devices) {
        for (let times = Math.floor(random() * 3); times > 0; times--) {
          const letters = [...lettersOf(device, id)];
          const at = Math.floor(random() * letters.length);
          // An empty list yields no letter, so "a" stands in and may be put back as a new item.
          const [letter = "a"] = letters.splice(at, 1);
          const place = Math.floor(random() * (letters.length + 1));
          // Below 0.6 the letter taken out moves to `place`, below 0.8 it returns ticked to where
          // it was, and otherwise it stays deleted.
          const deed = random();
          if (deed < 0.6) letters.splice(place, 0, letter);
          else if (deed < 0.8) letters.splice(at, 0, letter.toUpperCase());
          const fresh = String.fromCharCode(103 + Math.floor(random() * 6));
          // A device never adds a letter that its own list has, ticked or not. Two devices can
          // still add the same one apart, which must end as one item.
          if (deed > 0.9 && !letters.join("").toLowerCase().includes(fresh)) letters.push(fresh);
          device.store.update(id, { data: { items: itemsFrom(letters.join("")) } });
        }
      }
      await exchange(devices);
      const [first, ...others] = devices.map((device) => lettersOf(device, id));
      for (const other of others) expect(other).toBe(first);
      // In lower case, a ticked and an unticked copy of an item count as the same letter, so such
      // a pair fails here too.
      expect(new Set(first!.toLowerCase()).size, first).toBe(first!.length);
    }
  },
);
