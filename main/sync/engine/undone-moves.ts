// Undoes moves that can't stay. Every device that notices one writes exactly the same change, so it
// only counts once.
//
// Two devices can move two folders into each other. Then neither of them is in the tree or in its
// share any more. So the folder whose id comes first goes back to where it was.
//
// A guest can move a note out of a shared folder, or the folder itself into another one that the
// owner shares with somebody else. Only the owner decides who reads what, so both go back.

import { isDeepStrictEqual } from "node:util";
import type { Document } from "../../../shared/documents.ts";
import { FOLDER_TYPE, parentIdOf, withNest } from "../../../shared/notes-order.ts";
import { headsOf, loadCrdtDoc, release, type NewState } from "../merging/crdt-document.ts";
import { settled } from "../merging/crdt-merge.ts";
import { parentsOf } from "../merging/crdt-past.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import type { CrdtDocShape, CrdtDocument } from "../merging/crdt-shape.ts";
import type { EngineContext } from "./context.ts";
import { captureDocument } from "./capture.ts";
import {
  collectionsForDoc,
  isReceived,
  isTagShared,
  sharesSentTo,
  sharesWithout,
  subjectOf,
} from "./routing.ts";
import type { StoreWrite } from "./store-writes.ts";

export interface MovedBack extends StoreWrite {
  written: NewState;
}

/** Stores the folder that goes back. The caller has to send the change. */
export function openCircle(
  engine: EngineContext,
  docId: string,
  { type, data }: CrdtDocShape,
): MovedBack | undefined {
  const { database, store } = engine;
  const parentId = type === FOLDER_TYPE ? parentIdOf({ type, data }) : undefined;
  const circle = parentId === undefined ? [] : pathFrom(engine, parentId);
  if (!circle.includes(docId)) return undefined;
  const living = circle.filter((id) => !database.isDeleted(id)).sort();
  const own = living.find((id) => !isReceived(engine, id));
  const first = own ?? living[0];
  if (first === undefined) return undefined;

  const copy = first === docId ? undefined : store.get(first);
  if (copy) captureDocument(engine, copy);
  const state = loadCrdtDoc(database.readState(first)!.state);
  // Somebody may have put their folder into one of the user's own that was in it. If that went back
  // into a share, they could read what was private. So it goes to the top level.
  const isMixed = own !== undefined && living.some((id) => isReceived(engine, id));
  // Nor does it go back into a share that it has left, since what lies in it now may be private.
  const left = sharesWithout(engine, first);
  const shares = sharesSentTo(engine, first).filter((id) => !left.includes(id));
  const isOpen = (parentId?: string) => {
    if (parentId === undefined) return true;
    if (isMixed || pathFrom(engine, parentId).includes(first)) return false;
    const there = own === undefined ? [] : sharesAt(engine, first, { type, data: { parentId } });
    return there.every((id) => shares.includes(id));
  };
  const parent = parentsOf(state).find(isOpen);
  const heads = headsOf(state);
  const nested = withNest(fromCrdtDoc(state).data, { parentId: parent ?? null });
  const movedBack = writeBack(engine, first, state, { data: nested });
  if (movedBack && copy && database.behind(first) === undefined) database.setBehind(first, heads);
  return movedBack;
}

/**
 * Undoes a guest's change if it moves the document out of all shares, or into another one. Only the
 * owner decides who reads it, so a guest can't change either what the document says about that.
 * A deleted one goes back too, as new words from another device of the owner can revive it.
 * `before` is the document before that change arrived.
 */
export function returnToShare(
  engine: EngineContext,
  id: string,
  before: Subject | undefined,
  shape: CrdtDocShape,
): MovedBack | undefined {
  if (!before || isReceived(engine, id)) return undefined;
  const [old, now] = [sharesAt(engine, id, before), sharesAt(engine, id, shape)];
  const isMoved = now.some((id) => !old.includes(id)) || (now.length === 0 && old.length > 0);
  const { share } = before.data;
  if (!isMoved && isDeepStrictEqual(share, shape.data.share)) return undefined;
  const state = loadCrdtDoc(engine.database.readState(id)!.state);
  const isShared = (tag: string) => isTagShared(engine, tag);
  const tags = [...shape.tags.filter((tag) => !isShared(tag)), ...before.tags.filter(isShared)];
  const { share: _, ...data } = shape.data;
  return writeBack(engine, id, state, {
    data: {
      ...(isMoved ? withNest(data, { parentId: parentIdOf(before) ?? null }) : data),
      ...(share !== undefined && { share }),
    },
    ...(isMoved && { tags }),
  });
}

/**
 * What the owner has taken out of a share stays out until they put it in again, wherever guests have
 * moved it meanwhile. So it goes to the newest place that nobody shares.
 */
export function stayOut(
  engine: EngineContext,
  id: string,
  { type, tags, data, deleted }: CrdtDocShape,
): MovedBack | undefined {
  const without = deleted || isReceived(engine, id) ? [] : sharesWithout(engine, id);
  const isIn = (place: Partial<Subject>) =>
    sharesAt(engine, id, { type, ...place }).some((id) => without.includes(id));
  if (without.length === 0 || !isIn({ tags, data })) return undefined;
  const state = loadCrdtDoc(engine.database.readState(id)!.state);
  // Another folder where it once lay may have been shared since.
  const isPrivate = (parentId?: string) =>
    sharesAt(engine, id, { type, data: { parentId } }).length === 0;
  const parentId = parentsOf(state).find(isPrivate) ?? null;
  return writeBack(engine, id, state, {
    tags: tags.filter((tag) => !isIn({ tags: [tag] })),
    data: withNest(data, { parentId }),
  });
}

/** Whether something lies in the folder, or in one within it, that not all of its guests have. */
export function holdsPrivate(engine: EngineContext, folderId: string): boolean {
  const guests = sharesSentTo(engine, folderId);
  const inside = Map.groupBy(engine.store.list(), parentIdOf);
  const open = [folderId];
  for (const id of open) {
    for (const { id: docId, type } of inside.get(id) ?? []) {
      const readers = sharesSentTo(engine, docId);
      if (readers.length === 0 || guests.some((id) => !readers.includes(id))) return true;
      if (type === FOLDER_TYPE && !open.includes(docId)) open.push(docId);
    }
  }
  return false;
}

type Subject = Pick<Document, "type" | "tags" | "data">;

/** The shares to which the document belongs with this type, these tags and this folder. */
function sharesAt(engine: EngineContext, id: string, place: Partial<Subject>): string[] {
  const subject = { type: "", tags: [], data: {}, ...place, id };
  return collectionsForDoc(engine, id, subject).map((row) => row.collection_id);
}

function writeBack(
  engine: EngineContext,
  docId: string,
  state: CrdtDocument,
  fields: Partial<CrdtDocShape>,
): MovedBack | undefined {
  const shape = { ...fromCrdtDoc(state), ...fields };
  const written = settled(state, shape);
  release(state);
  if (!written) return undefined;
  engine.database.saveState(docId, written.saved, shape.deleted);
  // A guest can foresee this change, and could have sent another one that waited for it.
  const more = writeBack(engine, docId, loadCrdtDoc(written.saved), shape)?.written;
  const changes = [...written.changes, ...(more?.changes ?? [])];
  return { docId, shape, written: { ...written, ...more, changes } };
}

/** The folder and all folders around it. If they form a circle, each is in the list once. */
function pathFrom(engine: EngineContext, folderId: string): string[] {
  const path: string[] = [];
  for (let id: string | undefined = folderId; id !== undefined && !path.includes(id);) {
    path.push(id);
    const folder = subjectOf(engine, id);
    id = folder && parentIdOf(folder);
  }
  return path;
}
