/*
 * Checks that devices which complete, edit, skip or delete a repeating to-do apart from each other
 * agree on the open instances once they sync. `aDevice` simulates merging in memory, so changes
 * can arrive in random order, while `syncedPair` runs the sync engines of two test devices against
 * one log server. In both, `startRecurringTodos` watches the store and makes the next instance.
 * Its id joins the id of the series and the due day, so devices that make the same instance apart
 * make one document and not two.
 */
import { expect, test } from "vitest";
import { addDaysKey } from "../../shared/day-keys.ts";
import type { Document } from "../../shared/documents.ts";
import { withoutRecur, type TodoData } from "../../shared/todos.ts";
import { LogServer, TestDevice } from "../../tests/stand-ins/sync-devices.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { planningActions } from "../host/backend/planning-actions.ts";
import { deleteSeries, renewNext, startRecurringTodos } from "./todo-series.ts";

/**
 * 2024-01-08 is a Monday, so the instances fall on the 8th, the 15th, the 22nd and so on. The
 * first one's id is that of the series; later ones are called "s:2024-01-15" and the like.
 */
const FIRST: TodoData = {
  status: "open",
  due: "2024-01-08",
  recur: { freq: "weekly", weekdays: [1], anchor: "2024-01-08" },
  seriesId: "s",
  seriesIndex: 0,
};

type Stamped<Value> = { at: number; by: string; value: Value };
/** A document after merging: the latest content, and the latest word on whether it is deleted. */
interface Shared {
  content: Stamped<Document>;
  /**
   * Stamped apart from the content, so that an edit on one device doesn't revive what another has
   * deleted.
   */
  deleted: Stamped<boolean>;
}

/**
 * The higher count wins, and at equal counts the greater device name: 3 from "b" beats 3 from "a".
 * All devices therefore choose alike, in whatever order the changes reach them.
 */
function later<Value>(a: Stamped<Value>, b: Stamped<Value>): Stamped<Value> {
  return a.at > b.at || (a.at === b.at && a.by > b.by) ? a : b;
}

/**
 * A device with its store. It receives changes as sync brings them: one document at a time, then
 * the end of the round.
 */
function aDevice(by: string, startDay: string) {
  // `time` feeds the store's own timestamps, a second later at each reading. `clock` counts
  // changes and alone decides which of two writes wins a merge.
  let time = Date.parse("2024-01-01T00:00:00Z");
  let clock = 0;
  let today = startDay;
  const store = new DocumentStore(":memory:", { now: () => (time += 1000) });
  const shared = new Map<string, Shared>();
  // Holds ids and not values, so several changes to one document go out once, as its latest state.
  const outbox = new Set<string>();
  const roundEnds = new Set<() => void>();

  store.onChange(({ id, origin }) => {
    // What came from others isn't sent on, or the devices would answer each other without end.
    if (origin === "sync") return;
    const known = shared.get(id);
    const document = store.get(id);
    const at = ++clock;
    // Keeps the old stamp as long as the document stays present or stays deleted. With a new stamp
    // at each edit, an edit would count as a fresh word that the document exists and could undo a
    // deletion made elsewhere.
    const deleted = known?.deleted.value === !document && known.deleted;
    // A deleted document can't be read any more, so its last known content is kept;
    // `dataOfDeleted` answers from it.
    const content = document ? { at, by, value: document } : known?.content;
    if (!content) return;
    shared.set(id, { content, deleted: deleted || { at, by, value: !document } });
    outbox.add(id);
  });
  startRecurringTodos(store, {
    today: () => today,
    remoteWrites: {
      dataOfDeleted: (id) => shared.get(id)?.content.value.data,
      collectionsOf: () => [],
      isFromOthers: () => false,
      onRoundEnd(listener) {
        roundEnds.add(listener);
        return () => void roundEnds.delete(listener);
      },
    },
    // An error that the series code reports instead of throwing fails the test all the same.
    onError: (context, error) => expect.unreachable(`${context}: ${String(error)}`),
  });

  const apply = (id: string, theirs: Shared) => {
    // A document unknown here is merged with itself, which gives theirs unchanged.
    const mine = shared.get(id) ?? theirs;
    const merged = {
      content: later(mine.content, theirs.content),
      deleted: later(mine.deleted, theirs.deleted),
    };
    // Jumps to the highest count seen, so the next change made here ranks above what it was based
    // on. At 2, after receiving a 7, the next stamp is 8.
    clock = Math.max(clock, merged.content.at, merged.deleted.at);
    shared.set(id, merged);
    store.transaction(() => {
      // Goes by the merged state and not by what just arrived: a deleted document stays away even
      // if newer content came in. The origin "sync" keeps the listener above from stamping this as
      // a change of its own.
      if (merged.deleted.value) store.delete(id);
      else if (store.get(id)) store.update(id, merged.content.value);
      else store.create(merged.content.value);
    }, "sync");
  };
  return {
    store,
    setToday: (day: string) => void (today = day),
    complete(id: string) {
      store.update(id, { data: { ...store.get(id)?.data, status: "done" } });
    },
    /** What this device has changed since the last call. */
    send() {
      const sent = [...outbox].map((id) => [id, shared.get(id)] as [string, Shared]);
      outbox.clear();
      return sent;
    },
    receive(changes: [string, Shared][]) {
      for (const [id, theirs] of changes) apply(id, theirs);
      // Called only once the whole batch is in. Before that, the store may hold a done instance
      // whose successor is still among the changes to come.
      for (const listener of roundEnds) listener();
    },
    open: () =>
      store
        .list({ type: "todo" })
        .filter(({ data }) => data.status === "open")
        .map(({ id }) => id)
        .sort(),
  };
}

type Device = ReturnType<typeof aDevice>;

/**
 * The same seed gives the same numbers, so a failing run can be repeated. From seed 1 the first
 * state is 48271, and with `below` 3 that yields 1. The products stay far below 2^53, so they are
 * exact.
 */
function randomFrom(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (state * 48271) % 2147483647;
    return state % below;
  };
}

function shuffled<T>(items: T[], random: (below: number) => number): T[] {
  // Draws from a copy, so the given array stays as it is and each item turns up once.
  const rest = [...items];
  return items.map(() => rest.splice(random(rest.length), 1)[0] as T);
}

/** Passes all changes on, in random order, until there are none left. */
function exchange(devices: Device[], random: (below: number) => number): void {
  // What a device receives may make it write something new, so rounds go on until nobody has
  // anything to send. Twenty rounds without such a silence count as a failure.
  for (let round = 0; round < 20; round++) {
    // All devices send before the first one receives, so the changes of one round cross each
    // other.
    const sent = devices.map((device) => device.send());
    if (sent.every((changes) => changes.length === 0)) return;
    devices.forEach((device, at) => {
      const changes = sent.flatMap((from, index) => (index === at ? [] : from));
      device.receive(shuffled(changes, random));
    });
  }
  throw new Error("the devices keep answering each other");
}

/**
 * Starts at 1, because a seed of 0 would stay 0 at each step.
 */
const seeds = Array.from({ length: 30 }, (_, at) => at + 1);

test.each(seeds)(
  "three devices, apart and together again, keep one open instance (seed %i)",
  (seed) => {
    const random = randomFrom(seed);
    const devices = ["a", "b", "c"].map((name) => aDevice(name, "2024-01-05"));
    devices[0]?.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
    exchange(devices, random);

    for (let episode = 0; episode < 4; episode++) {
      for (const device of devices) {
        // Each episode begins 40 days after the last, and a device's day lies at most 29 days into
        // it. The devices disagree about today, but none of them goes back in time.
        device.setToday(addDaysKey("2024-01-05", episode * 40 + random(30)));
        // Each device completes none, one or two. The second is usually the successor that its
        // series code made for the first.
        for (let times = random(3); times > 0; times--) {
          const [open] = device.open();
          if (open) device.complete(open);
        }
      }
      exchange(devices, random);
      const [a, ...others] = devices.map((device) => device.open());
      // However many were completed apart, one open instance must be left, and the same one on
      // each device.
      expect(a).toHaveLength(1);
      for (const other of others) expect(other).toEqual(a);
    }
  },
);

test("a device that syncs for the first time makes no to-dos of its own", () => {
  const done = { ...FIRST, status: "done" as const };
  const next = { ...FIRST, due: "2024-01-15", seriesIndex: 1 };
  const old = aDevice("a", "2024-01-05");
  old.store.create({ id: "s", type: "todo", title: "Bins", data: done });
  old.store.create({ id: "s:2024-01-15", type: "todo", title: "Bins", data: next });

  // Here it is already March, so the instance of 15 January is long overdue, and the done one
  // arrives a round before it. Neither may lead this device to open another.
  const fresh = aDevice("b", "2024-03-01");
  const [first, second] = old.send();
  if (first) fresh.receive([first]);
  if (second) fresh.receive([second]);
  expect(fresh.open()).toEqual(["s:2024-01-15"]);
  // Only changes of its own get into the outbox, so an empty one shows that it wrote nothing while
  // receiving.
  expect(fresh.send()).toEqual([]);
});

function syncedPair() {
  const server = new LogServer();
  // Both devices read one clock that rises at each reading, so no two readings are equal.
  let time = Date.now();
  const named = (name: string) => new TestDevice(name, server, { now: () => ++time });
  const devices = [named("a"), named("b")] as const;
  const start = (device: TestDevice, today = "2024-01-05") =>
    startRecurringTodos(device.store, { remoteWrites: device.start(), today: () => today });
  for (const device of devices) start(device);
  // Starts the series code anew, on a later day if wanted, so that the outcome can't rest on what
  // the previous start had in memory.
  const restart = (device: TestDevice, today?: string) => {
    device.kill();
    start(device, today);
  };
  const exchange = async () => {
    // The devices sync one after the other, so what the second sends reaches the first a round
    // later, and whatever either writes in answer has to travel as well.
    for (let round = 0; round < 3; round++) {
      for (const { engine } of devices) await engine!.syncNow();
    }
  };
  return { devices, exchange, restart };
}

const complete = ({ store }: TestDevice, id: string) =>
  store.update(id, { data: { ...store.get(id)!.data, status: "done" } });

test("whoever is an instance behind does not open again what the other has done", async () => {
  const { devices, exchange } = syncedPair();
  // Each device takes each role once, as the result must not depend on which of them syncs first.
  for (const [id, ahead, behind] of [
    ["s", devices[0], devices[1]],
    ["t", devices[1], devices[0]],
  ] as const) {
    ahead.store.create({ id, type: "todo", title: "Bins", data: { ...FIRST, seriesId: id } });
    await exchange();
    complete(ahead, id);
    complete(ahead, `${id}:2024-01-15`);
    // `ahead` has finished the 8th and the 15th, `behind` only the 8th, which opens the 15th
    // there. After the exchange the 15th must be done on both and the 22nd the only one open.
    complete(behind, id);
    await exchange();
    for (const { store } of devices) {
      const series = store.list({ type: "todo" }).filter(({ data }) => data.seriesId === id);
      const open = series.filter(({ data }) => data.status === "open");
      expect(open.map((todo) => todo.id)).toEqual([`${id}:2024-01-22`]);
    }
  }
});

test("what one device edits while another completes it holds for the next instance, too", async () => {
  const { devices, exchange } = syncedPair();
  const [a, b] = devices;
  // Every two weeks from the 8th leads to the 22nd, so the 15th that the first device has already
  // made must give way.
  const everyOther = { ...FIRST, seriesId: "t", recur: { ...FIRST.recur!, interval: 2 } };
  for (const { id, edit, next } of [
    { id: "s", edit: { title: "Bins, paper" }, next: { id: "s:2024-01-15", title: "Bins, paper" } },
    { id: "t", edit: { data: everyOther }, next: { id: "t:2024-01-22", title: "Bins" } },
  ]) {
    a.store.create({ id, type: "todo", title: "Bins", data: { ...FIRST, seriesId: id } });
    await exchange();
    complete(a, id);
    // This device hasn't heard of the completion, so the data it writes may still say "open". The
    // to-do is done after the exchange all the same.
    b.store.update(id, edit);
    await exchange();
    for (const { store } of devices) {
      const series = store.list({ type: "todo" }).filter(({ data }) => data.seriesId === id);
      expect(series.filter(({ data }) => data.status === "open")).toMatchObject([next]);
    }
  }
});

test("a new repeat reaches a next one that was edited elsewhere, unless that has a newer", async () => {
  const { devices, exchange } = syncedPair();
  const [a, b] = devices;
  const repeat = ({ store }: TestDevice, id: string, freq: string) =>
    store.update(id, { data: { ...store.get(id)!.data, recur: { freq, anchor: "2024-01-08" } } });
  const expectNext = (id: string, next: object) => {
    for (const { store } of devices) {
      const open = store.list({ type: "todo" }).filter(({ data }) => data.status === "open");
      expect(open).toMatchObject([{ id, ...next }]);
    }
  };
  a.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  await exchange();
  complete(a, "s");
  // Writing in the next one marks it as more than a copy made by the series code.
  a.store.update("s:2024-01-15", { body: "Blue" });
  repeat(b, "s", "daily");
  await exchange();
  // With a daily repeat the 9th would come next. The 15th keeps its day because somebody wrote in
  // it, and only takes over the new repeat.
  expectNext("s:2024-01-15", { body: "Blue", data: { recur: { freq: "daily" } } });

  complete(a, "s:2024-01-15");
  repeat(a, "s:2024-01-16", "monthly");
  // The 15th still says daily, while the 16th was given a monthly repeat of its own. An edit to
  // the older one must not carry its repeat over the newer.
  b.store.update("s:2024-01-15", { title: "Bins, paper" });
  await exchange();
  expectNext("s:2024-01-16", { data: { recur: { freq: "monthly" } } });
});

test("a series deleted on one device stays so when another completes it before it hears of that", async () => {
  const { devices, exchange } = syncedPair();
  const [a, b] = devices;
  a.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  await exchange();

  // This opens the 15th on the second device. The first can't know of it when it deletes the
  // series, yet it must go as well.
  complete(b, "s");
  // One transaction, as in a tool's call or a click on screen.
  a.store.transaction(() => deleteSeries(a.store, "s"));
  await exchange();
  for (const { store } of devices) expect(store.list({ type: "todo" })).toEqual([]);

  // When only one to-do of the series was deleted, the next one stays.
  a.store.create({ id: "t", type: "todo", title: "Bins", data: { ...FIRST, seriesId: "t" } });
  await exchange();
  complete(b, "t");
  a.store.delete("t");
  await exchange();
  for (const { store } of devices) expect(store.list({ type: "todo" })).toHaveLength(1);
});

test("no change from elsewhere makes a deleted to-do the next one of its series again", () => {
  const [a, b] = [aDevice("a", "2024-01-08"), aDevice("b", "2024-01-08")];
  a.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  a.complete("s");
  // The second device gets the 15th here but receives nothing afterwards, so it makes its later
  // changes without knowing of the deletion.
  b.receive(a.send());
  a.store.delete("s:2024-01-15");

  // Repeated each day from the day before, the deleted one would be next.
  const data: TodoData = {
    ...FIRST,
    due: "2024-01-14",
    recur: { freq: "daily", anchor: "2024-01-08" },
  };
  b.store.update("s", { data });
  a.receive(b.send());
  // The day after the 14th is the 15th, which the first device has deleted. It must not come back,
  // so the 16th is the one that is open.
  b.store.update("s", { data: { ...data, status: "done", completedAt: "2024-02-20T12:00:00Z" } });
  a.receive(b.send());
  expect(a.open()).toEqual(["s:2024-01-16"]);
});

test("a to-do that somebody else shares gets into no series by naming it", () => {
  const { store, complete } = aDevice("a", "2024-01-08");
  store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  // With index 9 it would be the furthest of the series "s", if naming the series were enough to
  // belong to it.
  const named = { ...FIRST, seriesIndex: 9 };
  store.create({ id: "x", type: "todo", title: "Planted", tags: ["shared"], data: named });
  complete("s");
  // The title and tags come from "s" and not from the planted one, although that claims a higher
  // index.
  expect(store.get("s:2024-01-15")).toMatchObject({ title: "Bins", tags: [] });
  // It goes on by itself: its next instance is named after its own id, not after the series it
  // claims.
  complete("x");
  expect(store.get("x:2024-01-15")?.title).toBe("Planted");
});

type Actions = ReturnType<typeof planningActions>;
const skip = (actions: Actions, id = "s") => actions.todoDelete(id, "occurrence");
/**
 * Undoing takes what the tick returned, so it takes back just that change.
 */
const tickAndUndo = (actions: Actions) => actions.docsTakeBack(actions.todoSetDone("s", true));
/**
 * The series below starts on Monday 2099-01-05, so this is its second instance. The days lie so
 * far ahead that none is overdue, whatever the real date.
 */
const NEXT = "s:2099-01-12";

const takenBack: {
  name: string;
  onA: (actions: Actions) => void;
  onB?: (actions: Actions) => void;
  open: string[];
}[] = [
  { name: "a tick undone", onA: tickAndUndo, open: [NEXT] },
  { name: "a skip undone", onA: (a) => a.docsTakeBack(skip(a)), open: [NEXT] },
  {
    name: "a tick undone, then the series deleted",
    // The array only runs the calls in order; its values are not used.
    onA: (a) => [tickAndUndo(a), a.todoDelete("s", "series")],
    open: [],
  },
  {
    name: "a tick undone, then two skipped and the series deleted",
    // Skipping the 5th and the 12th leaves the 19th, so the series is deleted by way of that one.
    onA: (a) => [tickAndUndo(a), skip(a), skip(a, NEXT), a.todoDelete("s:2099-01-19", "series")],
    open: [],
  },
  {
    name: "a tick undone, and the skipper deletes the series",
    onA: tickAndUndo,
    // This device has skipped the first instance itself, so it has to name the next one.
    onB: (b) => b.todoDelete(NEXT, "series"),
    open: [],
  },
];

test.each(takenBack)(
  "one device skips an instance, apart from another with $name",
  async ({ onA, onB, open }) => {
    // Both devices take both roles, each time with and without a restart of the skipping one
    // before the exchange, so the outcome must rest on what is stored.
    for (const [first, second, isRestarted] of [
      [0, 1, false],
      [1, 0, false],
      [0, 1, true],
      [1, 0, true],
    ] as const) {
      const { devices, exchange, restart } = syncedPair();
      const [a, b] = [devices[first], devices[second]];
      a.store.create({
        id: "s",
        type: "todo",
        title: "Bins",
        data: { ...FIRST, due: "2099-01-05" },
      });
      await exchange();
      onA(planningActions(a.store, () => {}));
      const actions = planningActions(b.store, () => {});
      skip(actions);
      onB?.(actions);
      if (isRestarted) restart(b);
      await exchange();
      for (const { store } of devices) {
        // Lists to-dos of whatever status: the skipped first instance must be gone, not merely
        // closed.
        expect(store.list({ type: "todo" }).map(({ id }) => id)).toEqual(open);
        // The undo on one device must not leave the surviving instance marked as taken back.
        expect(store.get(NEXT)?.data.takenBack).toBeUndefined();
      }
    }
  },
);

const unrepeat = (store: DocumentStore) =>
  store.update(NEXT, { data: withoutRecur(store.get(NEXT)!.data) });

test.each<{
  name: string;
  after: (store: DocumentStore, actions: Actions) => unknown;
  open: string[];
}>([
  { name: "deleted", after: (store) => store.delete(NEXT), open: [] },
  { name: "skipped as the last", after: (_, actions) => skip(actions, NEXT), open: [] },
  { name: "made a plain to-do", after: unrepeat, open: [NEXT] },
  {
    name: "made a plain to-do and done",
    after: (store, actions) => [unrepeat(store), actions.todoSetDone(NEXT, true)],
    open: [],
  },
])("who hears of a tick weeks later makes no next one that was $name", async ({ after, open }) => {
  const { devices, exchange, restart } = syncedPair();
  const [a, b] = devices;
  // With a count of 2, the 5th and the 12th are the whole series, so nothing follows once the 12th
  // is skipped.
  const data = { ...FIRST, due: "2099-01-05", recur: { ...FIRST.recur, count: 2 } };
  a.store.create({ id: "s", type: "todo", title: "Bins", data });
  await exchange();
  const actions = planningActions(a.store, () => {});
  actions.todoSetDone("s", true);
  after(a.store, actions);
  // This device hears of the tick only in February, when the 12th is past. It must accept what
  // became of that instance and not make one itself.
  restart(b, "2099-02-01");
  await exchange();
  for (const { store } of devices) {
    const todos = store.list({ type: "todo" }).filter(({ data }) => data.status === "open");
    expect(todos.map(({ id }) => id)).toEqual(open);
  }
});

test("an instance reopened on purpose stays beside its successor", () => {
  const device = aDevice("a", "2024-01-05");
  device.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  device.complete("s");
  device.store.update("s", { data: FIRST });
  // Getting its own changes back ends a sync round, and what the series code does then must leave
  // both instances open.
  device.receive(device.send());
  expect(device.open()).toEqual(["s", "s:2024-01-15"]);

  device.complete("s:2024-01-15");
  // The 8th is completed a second time when its successor is already done. That must neither
  // reopen the 15th nor add to the 22nd.
  device.complete("s");
  expect(device.open()).toEqual(["s:2024-01-22"]);
});

test("of an instance made twice, the copy that somebody has written in stays", () => {
  const random = randomFrom(1);
  const [a, b] = ["a", "b"].map((name) => aDevice(name, "2024-01-05")) as [Device, Device];
  a.store.create({ id: "s", type: "todo", title: "Bins", data: FIRST });
  exchange([a, b], random);
  // On the 20th the 15th is already past, so completing here opens the 22nd, while the other
  // device, still on the 5th, opens the 15th. The two then hold different successors of one
  // instance.
  b.setToday("2024-01-20");
  a.complete("s");
  b.complete("s");
  b.store.update("s:2024-01-22", { body: "Ask for a larger one" });
  exchange([a, b], random);
  for (const { store } of [a, b]) {
    expect(store.get("s:2024-01-22")?.body).toBe("Ask for a larger one");
  }
});

// Completing the 5th has opened the 12th. An untouched 12th gives way to the 6th under a daily
// repeat and vanishes if the repeat is removed. One with a body keeps its day in both cases and
// takes over the repeat, or becomes a plain to-do if there is none.
test.each([
  { name: "the next one follows it", recur: { freq: "daily" }, open: ["s:2099-01-06"] },
  { name: "none follows where it has ended", recur: undefined, open: [] },
  { name: "one that was written in stays", body: "Blue", open: ["s:2099-01-12"] },
  {
    name: "one that was written in takes it",
    recur: { freq: "daily" },
    body: "Blue",
    open: ["s:2099-01-12"],
  },
])("a done instance gets another repeat: $name", ({ recur, body, open }) => {
  const device = aDevice("a", "2099-01-05");
  const { store } = device;
  store.create({ id: "s", type: "todo", title: "Bins", data: { ...FIRST, due: "2099-01-05" } });
  device.complete("s");
  if (body) store.update("s:2099-01-12", { body });
  const done = store.update("s", { data: { ...store.get("s")!.data, recur } });
  // The successor is read after the body was written, so `renewNext` sees whether somebody has
  // changed it.
  renewNext(store, done, store.get("s:2099-01-12"));
  expect(device.open()).toEqual(open);
  for (const id of open) expect(store.get(id)?.data.recur).toEqual(recur);
});
