// One sync: sends changes, reads new ones, and does what these have made possible.

import { pullCollections, pushCollections, renewLateKeys } from "./collection-log.ts";
import type { EngineContext } from "./context.ts";
import { pull } from "./pull.ts";
import { pushPersonal } from "./push.ts";
import { captureUnknown, retryCaptures, sweep } from "./reconcile.ts";
import { followFolders } from "./routing.ts";
import { scopeSharedOnce } from "./received-collections.ts";
import { reemitIfDue, refillGapIfDue } from "./resend.ts";
import { updateStore } from "./store-writes.ts";

const LONGEST_WITHOUT_READING_MS = 3_000;

/** Rejects if a step fails. If only single records are refused, the other steps run first. */
export async function syncRound(engine: EngineContext): Promise<void> {
  await retryCaptures(engine);
  await updateStore(engine, { isLogRead: false });

  await followFolders(engine);
  let unsent: Error | undefined;
  const refused = [await push(engine).catch((error: Error) => void (unsent = error))];
  const leftBehind = waiting(engine);
  // Changes from others are read even if nothing can be sent.
  await pull(engine).catch((error: Error) => {
    throw unsent ?? error;
  });
  if (unsent) throw unsent;
  const isStranded = engine.database.getCursor("strandedFloor") > 0;
  if (!isStranded) {
    engine.isLogRead = true;
    await updateStore(engine, { isLogRead: true });
    engine.isLogInStore = true;
    if (engine.sweepOwed) {
      await sweep(engine);
      refused.push(await push(engine));
    }
    finishRebuild(engine);
  }
  await reemitIfDue(engine);
  await refillGapIfDue(engine);
  await scopeSharedOnce(engine);
  refused.push(await pullCollections(engine));
  await renewLateKeys(engine);
  if (engine.isLogRead && engine.unknown.size > 0) await captureUnknown(engine);
  // The changes may have moved folders, and without an edit here, the next sync may be far away.
  await followFolders(engine);
  if (waiting(engine) > leftBehind) refused.push(await push(engine));

  const failure = refused.find((error) => error !== undefined);
  if (failure) throw failure;
}

function waiting({ database }: EngineContext): number {
  return database.count("outbox") + database.count("collection_outbox");
}

/** On a slow connection, this also reads what others have written in the meantime. */
async function push(engine: EngineContext): Promise<Error | undefined> {
  let readAt = performance.now();
  const readMeanwhile = async () => {
    if (performance.now() - readAt < LONGEST_WITHOUT_READING_MS) return;
    // A failure here comes again when the sync itself reads.
    await readAll(engine).catch(() => {});
    readAt = performance.now();
  };
  const refused = await pushPersonal(engine, readMeanwhile);
  const failure = await pushCollections(engine, readMeanwhile);
  return refused ?? failure;
}

async function readAll(engine: EngineContext): Promise<void> {
  await pull(engine);
  // The account's own log is read first, because it says which documents belong to a share.
  if (engine.isLogRead) await pullCollections(engine);
  await followFolders(engine);
}

/** When a rebuilt store is complete again, a missing document counts as deleted. */
function finishRebuild(engine: EngineContext): void {
  if (!engine.storeLost || engine.isClosed) return;
  engine.storeLost = false;
  engine.store.markComplete?.();
}
