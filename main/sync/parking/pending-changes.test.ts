/*
 * Runs `parkPartition` against a small log in memory and checks which records and positions
 * `PendingChangeStore` holds afterwards. Reading brings records from the log into the store, while
 * `continueFrom`, `clearUpTo` and `adoptPartition` stand for what a workspace does when it is
 * locked, opened or replaced. The earlier tests fix single cases with exact numbers. The last one
 * plays random orders of events against a small model of the engine and compares what the model
 * has in the end with the whole log.
 */
import fc from "fast-check";
import { beforeEach, expect, test } from "vitest";
import { openDatabase } from "../../store/sqlite.ts";
import type { ChangePage, RemoteChange } from "../client/transport.ts";
import { parkPartition, PendingChangeStore } from "./pending-changes.ts";

const aChange = (seq: number, more: Partial<RemoteChange> = {}): RemoteChange => ({
  seq,
  deviceId: "other",
  data: new Uint8Array([seq]),
  ...more,
});

/** A log that serves two changes a page. */
function aLog(changes: RemoteChange[], floor = 0) {
  return {
    changes,
    floor,
    listChanges(since: number, excludeSelf = true): Promise<ChangePage> {
      const page = this.changes
        .filter(
          ({ seq, deviceId }) =>
            seq > Math.max(since, this.floor) && !(excludeSelf && deviceId === "own"),
        )
        .slice(0, 2);
      // `latest` is the end of the whole log, even if that record is filtered out. With 4 from
      // another device and 5 from this one, a reader at 4 gets an empty page with `latest` 5 and
      // can still move on to 5.
      return Promise.resolve({
        changes: page,
        latest: this.changes.at(-1)?.seq ?? 0,
        floor: this.floor,
      });
    },
  };
}

let store: PendingChangeStore;
beforeEach(() => {
  store = new PendingChangeStore(":memory:");
  store.adoptPartition("|w");
});
const held = () => store.list().map(({ seq }) => seq);

test("the first reading takes the device's own changes, later ones leave them out", async () => {
  const log = aLog([aChange(1, { deviceId: "own" }), aChange(2), aChange(3)]);
  // This takes two pages. After the first, the cursor is 2, still below the `ownUntil` of 3, so
  // the second page includes own changes as well.
  expect(await parkPartition(log, store, "w")).toEqual({ parked: 3, stranded: false });
  expect(store.list()).toEqual(log.changes);
  expect([store.ownUntil(), store.count()]).toEqual([3, 3]);

  log.changes.push(aChange(4), aChange(5, { deviceId: "own" }));
  expect(await parkPartition(log, store, "w")).toEqual({ parked: 1, stranded: false });
  expect([held(), store.cursor()]).toEqual([[1, 2, 3, 4], 5]);
});

test("once the server was put back from a backup, its log is read anew, and what it lost stays", async () => {
  const log = aLog([1, 2, 3].map((seq) => aChange(seq)));
  await parkPartition(log, store, "w");
  const other = [5, 6, 7].map((seq) => aChange(seq - 2, { data: new Uint8Array([seq]) }));
  log.changes.splice(2, 1, ...other);
  const listChanges = log.listChanges.bind(log);
  // The flag is also set on the second page of the new reading, at cursor 2. `parkPartition` may
  // begin anew only once a call, or it would start over forever.
  log.listChanges = async (...args) => ({ ...(await listChanges(...args)), isOther: args[0] > 0 });
  await parkPartition(log, store, "w");
  // The highest number held was 3, so 1, 2 and 3 became -2, -1 and 0, out of the way of the new
  // log's 1 to 5.
  const earlier = [1, 2, 3].map((seq) => aChange(seq - 3, { data: new Uint8Array([seq]) }));
  expect(store.list()).toEqual([...earlier, ...log.changes]);
  // The workspace's engine has read the new log, but not what the server lost.
  store.continueFrom({ cursor: 5, ownUntil: 5 });
  expect(store.list()).toEqual(earlier);
  // The store begins anew once more, but its highest number is now 0, so the earlier records move
  // by 0 and keep their places.
  await parkPartition(log, store, "w");
  expect(store.list()).toEqual([...earlier, ...log.changes]);
});

test("a locked workspace goes on from where its engine stopped, also in a pruned log", async () => {
  const log = aLog(
    [1, 2, 3, 4, 5].map((seq) => aChange(seq)),
    3,
  );
  const fresh = new PendingChangeStore(":memory:");
  // The page has 4 and 5, but a reader at 0 would miss 1 to 3. So nothing is stored and the cursor
  // stays, though `ownUntil` is already noted.
  expect(await parkPartition(log, fresh, "w")).toEqual({ parked: 0, stranded: true });
  expect([fresh.cursor(), fresh.ownUntil()]).toEqual([0, 5]);

  store.continueFrom({ cursor: 4, ownUntil: 2 });
  expect(await parkPartition(log, store, "w")).toEqual({ parked: 1, stranded: false });
  expect([held(), store.heldAfter(), store.cursor()]).toEqual([[5], 4, 5]);
});

test("what was handed over is not counted as held for an engine that starts again", async () => {
  await parkPartition(aLog([1, 2, 3].map((seq) => aChange(seq))), store, "w");
  expect(store.heldAfter()).toBe(0);
  store.clearUpTo(2);
  expect([held(), store.heldAfter(), store.cursor()]).toEqual([[3], 2, 3]);

  // The workspace's engine lost its database and read the log only to 1.
  store.continueFrom({ cursor: 1, ownUntil: 1 });
  // Position 1 is before `heldAfter`, which was 2, so record 2 is in neither place. The cursor
  // therefore falls back from 3 to 1, and the next reading fetches 2 and replaces 3.
  expect([held(), store.heldAfter(), store.cursor()]).toEqual([[3], 1, 1]);
});

test("another partition's records and positions go, an unclaimed store keeps its own", () => {
  const unclaimed = new PendingChangeStore(":memory:");
  unclaimed.stage([aChange(7)], 7);
  expect(unclaimed.adoptPartition("|w")).toBe(false);
  expect([unclaimed.cursor(), unclaimed.count()]).toEqual([7, 1]);
  expect(unclaimed.adoptPartition("|w")).toBe(false);
  // The old stamp begins with "|", so its records are deleted and not kept as a private copy.
  expect(unclaimed.adoptPartition("owner|w")).toBe(true);
  expect([unclaimed.cursor(), unclaimed.ownUntil(), unclaimed.count()]).toEqual([0, null, 0]);
});

test("a file of an earlier version opens, and a failed write moves nothing", () => {
  const db = openDatabase(":memory:");
  db.exec(
    "CREATE TABLE pending_changes (seq INTEGER PRIMARY KEY, device_id TEXT NOT NULL, data BLOB NOT NULL)",
  );
  db.exec("INSERT INTO pending_changes VALUES (1, 'other', x'01')");
  const old = new PendingChangeStore(db);
  expect(old.list()).toEqual([aChange(1)]);
  // The null breaks the NOT NULL rule after change 2 was inserted, so the rollback has something
  // to undo.
  const broken = aChange(3, { deviceId: null as unknown as string });
  expect(() => old.stage([aChange(2), broken], 3)).toThrow();
  expect([old.count(), old.cursor()]).toEqual([1, 0]);
});

// A workspace that is opened, locked, restored from nothing and cut off in any order must
// have every change in the end, its own among them.
test("whatever happens to the workspace, no change is missed", async () => {
  // "lose" empties the engine's database, and "crash" locks the workspace without `continueFrom`,
  // so the store keeps an outdated position.
  const step = fc.constantFrom("other", "own", "pull", "close", "park", "open", "lose", "crash");
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 40 }), async (steps) => {
      const log = aLog([]);
      const parked = new PendingChangeStore(":memory:");
      parked.adoptPartition("|w");
      const nothing = () => ({
        cursor: 0,
        ownUntil: null as number | null,
        has: new Set<number>(),
      });
      let engine = nothing();
      let isOpen = true;

      const pull = async () => {
        const since = engine.cursor;
        const excludeSelf = engine.ownUntil !== null && since >= engine.ownUntil;
        const page = await log.listChanges(since, excludeSelf);
        engine.ownUntil ??= page.latest;
        for (const { seq } of page.changes) engine.has.add(seq);
        engine.cursor = page.changes.at(-1)?.seq ?? page.latest;
      };
      const open = () => {
        isOpen = true;
        // These are read before `clearUpTo`, which raises `heldAfter`. The engine may jump to the
        // store's cursor only if it had reached the old `heldAfter`, or it would skip the records
        // in between.
        const [cursor, heldAfter, list] = [parked.cursor(), parked.heldAfter(), parked.list()];
        for (const { seq } of list) engine.has.add(seq);
        if (list.length > 0) parked.clearUpTo(list.at(-1)!.seq);
        if (engine.cursor >= heldAfter) engine.cursor = Math.max(engine.cursor, cursor);
      };

      for (const name of [...steps, "open"]) {
        const seq = log.changes.length + 1;
        if (name === "other") log.changes.push(aChange(seq));
        if (name === "own" && isOpen) {
          log.changes.push(aChange(seq, { deviceId: "own" }));
          engine.has.add(seq);
        }
        if (name === "pull" && isOpen) await pull();
        if (name === "close" && isOpen) {
          isOpen = false;
          parked.continueFrom(engine);
        }
        // The process ended before the position could be handed over.
        if (name === "crash") isOpen = false;
        if (name === "park" && !isOpen) await parkPartition(log, parked, "w");
        if (name === "open" && !isOpen) open();
        if (name === "lose") engine = nothing();
      }
      // A page that isn't empty moves the cursor by at least one record, so one round more than
      // there are changes reaches the end.
      for (let round = 0; round <= log.changes.length; round++) await pull();
      expect([...engine.has].sort((a, b) => a - b)).toEqual(log.changes.map(({ seq }) => seq));
    }),
    {
      numRuns: 2000,
      examples: [
        [["pull", "own", "close", "lose", "park"]],
        [["close", "park", "open", "own", "lose", "crash", "park"]],
      ],
    },
  );
});
