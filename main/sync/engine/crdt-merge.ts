// Takes changes into a saved document. Where that leaves several versions side by side, one
// more change writes down what they say together.

import * as Automerge from "@automerge/automerge";
import { changesSince, bringTo, hashOf, release, saveCrdtDoc } from "./crdt-document.ts";
import { readerOf, type Backend } from "./crdt-reading.ts";
import {
  sameContent,
  sameStringArray,
  textOf,
  type CrdtDocShape,
  type CrdtDocument,
  type CrdtFields,
  type Heads,
} from "./crdt-shape.ts";

export interface Merge {
  /** Undefined for a document that nothing is known of. */
  saved: Uint8Array | undefined;
  changes: Uint8Array[];
  /** The types that these changes may give a document; without them, any. */
  types?: readonly string[] | undefined;
  /** How the actors of this device begin. Without it nothing is settled. */
  actorId?: string | undefined;
}

export interface MergedDocument {
  saved: Uint8Array;
  shape: CrdtDocShape;
  before: Heads;
  /** False when the document held all of it already, or can't use it yet. */
  isChanged: boolean;
  /** The same with what it says written down, for devices that only merge plainly. */
  settled?: Written;
}

export interface Written {
  saved: Uint8Array;
  changes: Uint8Array[];
}

/**
 * Works on the bytes, without the library's live objects, which cost twice the time.
 * Undefined when none of the changes could be taken.
 */
export function mergeChanges(
  { saved, changes, types, actorId }: Merge,
  onRefused: (error: unknown) => void,
): MergedDocument | undefined {
  let state!: CrdtDocument;
  let document!: Backend;
  const open = (bytes: Uint8Array | undefined) => {
    state = Automerge.init<CrdtFields>();
    document = Automerge.getBackend(state);
    if (bytes) document.loadIncremental(bytes);
  };

  open(saved);
  const typeBefore = typeIn(document);
  const take = (some: Uint8Array[]) => {
    document.applyChanges(some);
    const type = typeIn(document);
    if (!types || type === "" || type === typeBefore || types.includes(type)) return;
    throw new Error(`a change may not make it a ${type}`);
  };
  try {
    const before = document.getHeads();
    try {
      take(changes);
    } catch {
      // One bad change must not cost the others, nor leave half of itself behind.
      let good = saved;
      let taken = 0;
      for (const change of changes) {
        document.free();
        open(good);
        try {
          take([change]);
          good = document.save();
          taken++;
        } catch (error) {
          onRefused(error);
        }
      }
      if (taken === 0) return undefined;
      document.free();
      open(good);
    }
    const after = document.getHeads();
    const merged: MergedDocument = {
      saved: document.save(),
      shape: readerOf(document).read(after),
      before,
      isChanged: !sameStringArray(before, after),
    };
    if (actorId && isToSettle(document, merged.shape, actorId)) {
      // Only now does the live object hear of all that was taken in.
      document.resetDiffCursor();
      [state] = Automerge.applyChanges(state, []);
      merged.settled = settled(state, merged.shape);
    }
    return merged;
  } finally {
    document.free();
  }
}

function typeIn(document: Backend): string {
  const [kind, value] = document.getWithType("/", "type") ?? [];
  return kind === "text" ? document.text(value) : textOf(value);
}

/**
 * Whether this device writes the reading down: one of the writers is enough. Nothing depends
 * on it, so it need not be sure that it happens, and what is settled is not settled again.
 */
function isToSettle(document: Backend, shape: CrdtDocShape, actorId: string): boolean {
  const heads = document.getHeads();
  if (heads.length < 2 || shape.deleted) return false;
  if (!heads.some((hash) => document.getChangeMetaByHash(hash)!.actor.startsWith(actorId))) {
    return false;
  }
  const plainly = readerOf(document).readPlainly(heads);
  return plainly.deleted || !sameContent(shape, plainly);
}

/**
 * Begins the actor of every settling change, lower than that of any device: of two changes
 * made at the same point the user's counts.
 */
const SETTLER = "00000000";

/** Whoever does it from the same state makes the same change, byte for byte: it counts once. */
function settled(state: CrdtDocument, shape: CrdtDocShape): Written | undefined {
  const before = Automerge.getHeads(state);
  const writeAs = (actor: string) => bringTo(Automerge.clone(state, { actor }), shape, { time: 0 });

  // An actor may not sign two different first changes, so what is in this one names its actor.
  const draft = writeAs(SETTLER);
  const [change] = changesSince(draft, before);
  release(draft);
  if (!change) return undefined;
  const edited = writeAs(SETTLER + hashOf(change));
  const written = { saved: saveCrdtDoc(edited), changes: changesSince(edited, before) };
  release(edited);
  return written;
}
