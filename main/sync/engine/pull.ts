// Reads new records of the partition's log. The position only moves when everything before it is
// stored, because the server may delete what was read. Reading continues while long changes are
// being merged.

import { applyRemote, epochKeys, ingestChanges } from "./apply.ts";
import type { ChangePage } from "../client/transport.ts";
import { bytesOf, LONG_RECORD_BYTES } from "../records/long-records.ts";
import type { EngineContext } from "./context.ts";
import { PARTITION } from "./routing.ts";
import { checkWhole, isOtherLog, keepHead } from "./log-reading.ts";

export async function pull(engine: EngineContext): Promise<void> {
  const { database, transport, logName, shared, reading } = engine;
  let hasSkipped = false;
  while (!engine.isClosed) {
    const cursor = reading.begin();
    // The server leaves out what this device has written itself. A new database, or one from a
    // backup, lacks that too, so it is included up to `ownUntil`.
    const { ownUntil } = reading;
    const withoutOwn = ownUntil !== undefined && cursor >= ownUntil;
    const page = await transport.listChanges(cursor, withoutOwn, undefined, logName, {
      owner: shared?.owner,
      known: database.getMeta("logHead"),
    });
    if (engine.isClosed) return;
    const isBehind = page.floor > cursor;
    // The server has records that it called deleted when this device skipped them.
    const isBack = page.floor < database.getCursor("skippedTo");
    // If unread records are gone, only a complete copy makes up for them, also in another log.
    const isOther = !isBehind && (isOtherLog(page, cursor) || isBack);
    // For a member, the log begins where the sharing has begun.
    if (!withoutOwn && !isOther && !isBehind) checkWhole(page, cursor, { isPart: !!shared?.owner });
    if (!withoutOwn) reading.hasReadOwn(page.latest);
    reading.floor = page.floor;
    reading.latest = page.latest;

    if (isBehind || isOther) {
      await Promise.all(reading.late.values());
      if (hasSkipped) throw new Error("the account server's log does not hold still");
      hasSkipped = true;
      if (isOther) await beginAnew(engine, page);
      else if (!skipGap(engine, cursor, page.floor)) return;
      continue;
    }
    keepHead(database, "logHead", page);
    for (const mark of ["snapshotHydrated", "strandedFloor"] as const) {
      if (database.getCursor(mark) > 0) database.setCursor(mark, 0);
    }

    const last = page.changes.at(-1);
    if (withoutOwn) {
      const end = last?.seq ?? page.latest;
      if (!reading.passOwn(end - cursor - page.changes.length)) {
        // Another computer uses the same device name, for example because the profile was copied.
        reading.moveTo(Math.max(ownUntil, page.floor));
        reading.readOwnAgain();
        continue;
      }
      if (end >= page.latest) reading.hasReadOwn(page.latest);
    }
    if (!last) {
      if (page.latest > cursor) reading.moveTo(page.latest);
      return;
    }
    const keys = await epochKeys(engine, page.changes);
    await ingestChanges(engine, page.changes, keys, (documents) => takeOutLate(engine, documents));
    if (engine.isClosed) return;
    // Meanwhile, changes that were kept for a closed workspace may have moved the position.
    const reached = Math.max(last.seq, database.getCursor("changeCursor"));
    reading.moveTo(reached);
    if (reached >= page.latest) return;
  }
}

/** Merges long changes separately, so that the others don't have to wait. */
function takeOutLate(engine: EngineContext, documents: Map<string, Uint8Array[]>): void {
  if (!engine.isLogRead) return;
  const { reading } = engine;
  const { late } = reading;
  for (const [docId, changes] of documents) {
    const before = late.get(docId);
    if (!before && bytesOf(changes) < LONG_RECORD_BYTES) continue;
    documents.delete(docId);
    const merged = Promise.resolve(before)
      .then(() => applyRemote(engine, [[docId, changes]], [PARTITION]))
      .catch((error: Error) => reading.lateFailed(error))
      .finally(() => {
        if (late.get(docId) === merged) late.delete(docId);
        if (!engine.isClosed) reading.lateMerged();
      });
    late.set(docId, merged);
  }
}

/** Reads a new log of the server from the beginning. The devices send again what it lacks. */
async function beginAnew(engine: EngineContext, page: ChangePage): Promise<void> {
  const { database, reading, shared } = engine;
  const { latest, floor } = page;
  // The server may have lost epochs and use their numbers for other keys.
  await shared?.keyring.refresh();
  if (engine.isClosed) return;
  database.transaction(() => {
    database.setCursor("ownUntil", latest);
    database.setCursor("reemitAfter", latest);
    database.setCursor("changeCursor", floor);
    database.setCursor("skippedTo", floor);
    keepHead(database, "logHead", page);
  });
  reading.inNewLog = new Set();
  reading.readOwnAgain();
}

/** Continues after records that the server has deleted. False if a complete copy is needed. */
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
    database.setCursor("skippedTo", floor);
    database.setCursor("snapshotHydrated", 0);
    database.setCursor("strandedFloor", 0);
  });
  return true;
}
