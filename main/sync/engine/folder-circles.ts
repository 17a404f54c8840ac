// Two devices can move two folders into each other at the same moment. They would hang off
// nothing then, and leave whatever share they lie in. So one move gives way: the first by id
// goes back to where it was. Whoever meets the circle writes the same change, so it counts once.

import { FOLDER_TYPE, parentIdOf, withNest } from "../../../shared/notes-order.ts";
import { headsOf, loadCrdtDoc, release, type NewState } from "../merging/crdt-document.ts";
import { settled } from "../merging/crdt-merge.ts";
import { parentsOf } from "../merging/crdt-past.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import type { CrdtDocShape } from "../merging/crdt-shape.ts";
import type { EngineContext } from "./context.ts";
import { captureDocument } from "./capture.ts";
import { subjectOf } from "./routing.ts";
import type { StoreWrite } from "./store-copy.ts";

export interface MovedBack extends StoreWrite {
  written: NewState;
}

/** Keeps the new state of the folder that goes back; its change is still to be sent. */
export function openCircle(
  engine: EngineContext,
  docId: string,
  { type, data }: CrdtDocShape,
): MovedBack | undefined {
  const { database, store } = engine;
  const parentId = type === FOLDER_TYPE ? parentIdOf({ data }) : undefined;
  const circle = parentId === undefined ? [] : pathFrom(engine, parentId);
  if (!circle.includes(docId)) return undefined;
  const [first] = circle.filter((id) => !database.isDeleted(id)).sort();
  if (first === undefined) return undefined;

  const copy = first === docId ? undefined : store.get(first);
  if (copy) captureDocument(engine, copy);
  const state = loadCrdtDoc(database.readState(first)!.state);
  const parent = parentsOf(state).find((id) => !id || !pathFrom(engine, id).includes(first));
  const known = fromCrdtDoc(state);
  const shape = { ...known, data: withNest(known.data, { parentId: parent ?? null }) };
  const written = settled(state, shape);
  const heads = headsOf(state);
  release(state);
  if (!written) return undefined;
  database.saveState(first, written.saved, false);
  if (copy && database.behind(first) === undefined) database.setBehind(first, heads);
  return { docId: first, shape, written };
}

/** The folder and all that it lies in; of a circle, each once. */
function pathFrom(engine: EngineContext, folderId: string): string[] {
  const path: string[] = [];
  for (let id: string | undefined = folderId; id !== undefined && !path.includes(id);) {
    path.push(id);
    const folder = subjectOf(engine, id);
    id = folder && parentIdOf(folder);
  }
  return path;
}
