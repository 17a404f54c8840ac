// Reads the partition's log from where this device stands. The position moves only when all
// before it is kept here: the server may forget what it believes to be read.

import { epochKeys, ingestChanges } from "./apply.ts";
import type { ChangePage } from "../client/transport.ts";
import type { EngineContext } from "./context.ts";
import { requestReemit, settleUnnamed } from "./resend.ts";

export async function pull(engine: EngineContext): Promise<void> {
  const { database, transport, workspaceId, shared } = engine;
  let hasSkipped = false;
  while (!engine.isClosed) {
    const cursor = database.getCursor("changeCursor");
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
    settleUnnamed(engine, page.latest);

    if (page.floor > cursor || page.latest < cursor) {
      if (hasSkipped) throw new Error("the account server's log does not hold still");
      hasSkipped = true;
      if (page.latest < cursor) beginAnew(engine, page);
      else if (!skipGap(engine, cursor, page.floor)) return;
      continue;
    }
    for (const mark of ["snapshotHydrated", "strandedFloor"]) {
      if (database.getCursor(mark) > 0) database.setCursor(mark, 0);
    }

    const last = page.changes.at(-1);
    if (withoutOwn) {
      const end = last?.seq ?? page.latest;
      engine.sentSince -= end - cursor - page.changes.length;
      if (engine.sentSince < 0) {
        // Another computer goes under this one's name, as after its profile was copied there.
        database.setCursor("changeCursor", Math.max(hasReadUntil ?? 0, page.floor));
        engine.hasReadUntil = undefined;
        continue;
      }
      if (end >= page.latest) {
        engine.hasReadUntil = page.latest;
        engine.sentSince = 0;
      }
    }
    if (!last) {
      if (page.latest > cursor) database.setCursor("changeCursor", page.latest);
      return;
    }
    await ingestChanges(engine, page.changes, await epochKeys(engine, page.changes));
    if (engine.isClosed) return;
    // A parked batch may have come further meanwhile.
    const reached = Math.max(last.seq, database.getCursor("changeCursor"));
    database.setCursor("changeCursor", reached);
    if (reached >= page.latest) return;
  }
}

/**
 * The server counts from an earlier number again, as after it was put back from a backup. What
 * it has lost, it gets from the devices; what it numbers anew would be missed here.
 */
function beginAnew(engine: EngineContext, { latest, floor }: ChangePage): void {
  const { database, shared } = engine;
  database.transaction(() => {
    database.setCursor("ownUntil", latest);
    // Others read a shared log, and get only what was written for them.
    if (!shared) {
      const readUntil = database.getCursor("changeCursor");
      database.setCursor("renumberedUntil", readUntil);
      requestReemit(engine, latest);
    }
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
