// An earlier version of the application put documents with several newest versions into the
// store as the library merges them. Each is read anew, once, before anything else is done with
// it: an edit would else take away what that merge had dropped. The store's copy then counts
// as behind, and is brought up to date like any other.

import { countWriters } from "../merging/crdt-document.ts";
import { readAnew } from "../merging/crdt-merge.ts";
import { isDeviceFailure, type EngineContext } from "./context.ts";
import { route } from "./routing.ts";
import { inSlices } from "./slices.ts";

const META = "readAnew";

export function readEarlierCopy(engine: EngineContext, docId: string): void {
  const { database } = engine;
  const known = database.isEarlier(docId) ? database.readState(docId) : undefined;
  if (!known || countWriters(known.state) < 2) return;
  const anew = readAnew(known.state);
  if (!anew) return;
  database.transaction(() => {
    database.saveState(docId, anew.written.saved, false);
    if (database.behind(docId) === undefined) {
      database.setBehind(docId, known.isDeleted ? [] : anew.shown);
    }
    route(engine, docId, anew.written);
  });
}

/** Those that nobody touches. */
export async function readEarlierCopies(engine: EngineContext): Promise<void> {
  const { database } = engine;
  if (database.getMeta(META) !== undefined) return;
  await inSlices(engine, database.stateIds(), (docId) => {
    try {
      readEarlierCopy(engine, docId);
    } catch (error) {
      if (isDeviceFailure(error)) throw error;
      engine.report(`read anew ${docId}`, error);
    }
  });
  if (!engine.isClosed) database.setMeta(META, "");
}
