// Reads the partition's log from where this device stands. The position moves only when all
// before it is kept here: the server may forget what it believes to be read. What takes long
// to merge, as a picture does, is no reason to wait: the reading goes on ahead of it.

import { applyRemote, epochKeys, ingestChanges } from "./apply.ts";
import type { ChangePage } from "../client/transport.ts";
import { bytesOf, LONG_RECORD_BYTES } from "../records/long-records.ts";
import type { EngineContext } from "./context.ts";
import { PERSONAL } from "./routing.ts";
import { requestReemit } from "./resend.ts";

export async function pull(engine: EngineContext): Promise<void> {
  const { database, transport, workspaceId, shared } = engine;
  let hasSkipped = false;
  while (!engine.isClosed) {
    const { lateFailure } = engine;
    engine.lateFailure = undefined;
    if (lateFailure) throw lateFailure;
    const cursor = engine.readAhead ?? database.getCursor("changeCursor");
    const ownUntil = database.getMeta("ownUntil");
    // A database that never read the log lacks this device's own earlier changes too, and so
    // does one put back from a backup, which nobody can tell: the first reading takes them.
    const { hasReadUntil } = engine;
    const withoutOwn =
      ownUntil !== undefined && cursor >= Math.max(Number(ownUntil), hasReadUntil ?? Infinity);
    const page = await transport.listChanges(cursor, withoutOwn, undefined, workspaceId, {
      owner: shared?.owner,
    });
    if (engine.isClosed) return;
    if (ownUntil === undefined) database.setCursor("ownUntil", page.latest);
    if (!withoutOwn) {
      engine.hasReadUntil = page.latest;
      engine.sentSince = 0;
    }
    engine.lastFloor = page.floor;

    if (page.floor > cursor || page.latest < cursor) {
      await Promise.all(engine.late.values());
      if (hasSkipped) throw new Error("the account server's log does not hold still");
      hasSkipped = true;
      if (page.latest < cursor) beginAnew(engine, page);
      else if (!skipGap(engine, cursor, page.floor)) return;
      continue;
    }
    for (const mark of ["snapshotHydrated", "strandedFloor"] as const) {
      if (database.getCursor(mark) > 0) database.setCursor(mark, 0);
    }

    const last = page.changes.at(-1);
    if (withoutOwn) {
      const end = last?.seq ?? page.latest;
      engine.sentSince -= end - cursor - page.changes.length;
      if (engine.sentSince < 0) {
        // Another computer goes under this one's name, as after its profile was copied there.
        moveTo(engine, Math.max(hasReadUntil ?? 0, page.floor));
        engine.hasReadUntil = undefined;
        continue;
      }
      if (end >= page.latest) {
        engine.hasReadUntil = page.latest;
        engine.sentSince = 0;
      }
    }
    if (!last) {
      if (page.latest > cursor) moveTo(engine, page.latest);
      return;
    }
    const keys = await epochKeys(engine, page.changes);
    await ingestChanges(engine, page.changes, keys, (documents) => takeOutLate(engine, documents));
    if (engine.isClosed) return;
    // A parked batch may have come further meanwhile.
    const reached = Math.max(last.seq, database.getCursor("changeCursor"));
    moveTo(engine, reached);
    if (reached >= page.latest) return;
  }
}

function moveTo(engine: EngineContext, position: number): void {
  if (engine.lateFailure) return;
  if (engine.late.size > 0) engine.readAhead = position;
  else engine.database.setCursor("changeCursor", position);
}

/** Leaves the others. Before the log was read to its end, all of them wait for each other. */
function takeOutLate(engine: EngineContext, documents: Map<string, Uint8Array[]>): void {
  if (!engine.isLogRead) return;
  const { late } = engine;
  for (const [docId, changes] of documents) {
    const before = late.get(docId);
    if (!before && bytesOf(changes) < LONG_RECORD_BYTES) continue;
    documents.delete(docId);
    const merged = Promise.resolve(before)
      .then(() => applyRemote(engine, [[docId, changes]], [PERSONAL]))
      .catch((error: Error) => {
        engine.readAhead = undefined;
        engine.lateFailure = error;
      })
      .finally(() => {
        if (late.get(docId) === merged) late.delete(docId);
        if (late.size > 0 || engine.readAhead === undefined || engine.isClosed) return;
        engine.database.setCursor("changeCursor", engine.readAhead);
        engine.readAhead = undefined;
      });
    late.set(docId, merged);
  }
}

/**
 * The server counts from an earlier number again, as after it was put back from a backup. What
 * it has lost, it gets from the devices; what it numbers anew would be missed here.
 */
function beginAnew(engine: EngineContext, { latest, floor }: ChangePage): void {
  const { database } = engine;
  database.transaction(() => {
    database.setCursor("ownUntil", latest);
    const readUntil = database.getCursor("changeCursor");
    database.setCursor("renumberedUntil", readUntil);
    requestReemit(engine, latest);
    database.setCursor("changeCursor", floor);
  });
  engine.hasReadUntil = undefined;
}

/** False when the gap stays, and the partition with it, until a whole copy arrives. */
function skipGap(engine: EngineContext, cursor: number, floor: number): boolean {
  const { database, options } = engine;
  const isCovered = database.getCursor("snapshotHydrated") > 0;
  if (options.resumeAtFloor !== true && !isCovered) {
    database.setCursor("strandedFloor", floor);
    return false;
  }
  if (options.resumeAtFloor === true) {
    engine.report("pull", new Error(`pruned past ${cursor}: resuming at ${floor}`));
  }
  database.transaction(() => {
    database.setCursor("changeCursor", floor);
    database.setCursor("snapshotHydrated", 0);
    database.setCursor("strandedFloor", 0);
  });
  return true;
}
