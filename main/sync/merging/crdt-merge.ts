// Takes changes into a saved document. If that leaves several versions side by side, one more
// change writes down what they say together.

import * as Automerge from "@automerge/automerge";
import {
  bringTo,
  changesSince,
  hashOf,
  release,
  saveCrdtDoc,
  withChanges,
  type NewState,
} from "./crdt-document.ts";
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
  /** Undefined for a document that is not known here. */
  saved: Uint8Array | undefined;
  changes: Uint8Array[];
  /** The types that a document may get from these changes; any type when absent. */
  types?: readonly string[] | undefined;
  /** How the names of this device's writers begin. Without it, nothing is settled. */
  actorId?: string | undefined;
}

export interface MergedDocument {
  saved: Uint8Array;
  shape: CrdtDocShape;
  before: Heads;
  /** False when the document held all of it already, or can't use it yet. */
  isChanged: boolean;
  /**
   * The same with the merged reading written down as a version. Later merges begin from there.
   * Without it, each would read all that two writers ever wrote at the same time.
   */
  settled?: NewState;
}

export interface OpenState {
  /** A state that is still open saves reading the history. */
  state?: CrdtDocument | undefined;
  /** If the state is not used again, the library's costly live object is never made. */
  staysOpen: boolean;
}

/** `merged` is undefined when none of the changes could be taken. */
export function mergeChanges(
  { saved, changes, types, actorId }: Merge,
  onRefused: (error: unknown) => void,
  { state: opened, staysOpen }: OpenState = { staysOpen: false },
): { merged?: MergedDocument; state?: CrdtDocument } {
  let isAlive = opened !== undefined;
  let state = opened ?? stateOf(saved);
  let document = Automerge.getBackend(state);
  const before = document.getHeads();
  const typeBefore = typeIn(document);
  const take = (some: Uint8Array[]) => {
    document.applyChanges(some);
    const type = typeIn(document);
    if (!types || type === "" || type === typeBefore || types.includes(type)) return;
    throw new Error(`a change may not make it a ${type}`);
  };
  const openAgain = (bytes: Uint8Array | undefined) => {
    document.free();
    isAlive = false;
    state = stateOf(bytes);
    document = Automerge.getBackend(state);
  };
  /** Brings the live object up to what the library's document holds by now. */
  const enliven = () => {
    if (!isAlive) document.resetDiffCursor();
    isAlive = true;
    state = withChanges(state, []);
  };

  let result: { merged?: MergedDocument; state?: CrdtDocument } = {};
  try {
    try {
      take(changes);
    } catch {
      // One bad change must not cost the others, nor leave a part of itself.
      let good = saved;
      let taken = 0;
      for (const change of changes) {
        openAgain(good);
        try {
          take([change]);
          good = document.save();
          taken++;
        } catch (error) {
          onRefused(error);
        }
      }
      if (taken === 0) return result;
      openAgain(good);
    }
    // Reading the newest state marks everything new as read.
    if (staysOpen || isAlive) enliven();

    const after = document.getHeads();
    const merged: MergedDocument = {
      saved: document.save(),
      shape: readerOf(document).read(after),
      before,
      isChanged: !sameStringArray(before, after),
    };
    if (actorId && isToSettle(document, merged.shape, actorId)) {
      if (!isAlive) enliven();
      merged.settled = settled(state, merged.shape);
      if (staysOpen && merged.settled) state = withChanges(state, merged.settled.changes);
    }
    result = staysOpen ? { merged, state } : { merged };
    return result;
  } finally {
    if (!result.state) document.free();
  }
}

/** Loads a document without its live object, which has no content yet. */
function stateOf(saved: Uint8Array | undefined): CrdtDocument {
  const state = Automerge.init<CrdtFields>();
  if (saved) Automerge.getBackend(state).loadIncremental(saved);
  return state;
}

function typeIn(document: Backend): string {
  const [kind, value] = document.getWithType("/", "type") ?? [];
  return kind === "text" ? document.text(value) : textOf(value);
}

/**
 * One of the writers is enough to write the merged reading down. If none does, merging is only
 * slower.
 */
function isToSettle(document: Backend, shape: CrdtDocShape, actorId: string): boolean {
  const heads = document.getHeads();
  if (heads.length < 2 || shape.deleted) return false;
  // The other writer makes the same change. Whatever waits for theirs would come in unread.
  if (document.getMissingDeps([]).length > 0) return false;
  if (!heads.some((hash) => document.getChangeMetaByHash(hash)!.actor.startsWith(actorId))) {
    return false;
  }
  const plainly = readerOf(document).readPlainly(heads);
  return plainly.deleted || !sameContent(shape, plainly);
}

/**
 * Begins the writer's name of a settling change. It is lower than any device's name, so of two
 * changes at the same point the user's counts.
 */
const SETTLER = "00000000";

/** Every device makes the same change, byte for byte, so it counts once. */
export function settled(state: CrdtDocument, shape: CrdtDocShape): NewState | undefined {
  const before = Automerge.getHeads(state);
  const writeAs = (actor: string) => bringTo(Automerge.clone(state, { actor }), shape, { time: 0 });

  // A writer must not sign two different first changes, so the name comes from the change.
  const draft = writeAs(SETTLER);
  const [change] = changesSince(draft, before);
  release(draft);
  if (!change) return undefined;
  const edited = writeAs(SETTLER + hashOf(change));
  const written = { saved: saveCrdtDoc(edited), changes: changesSince(edited, before) };
  release(edited);
  return written;
}
