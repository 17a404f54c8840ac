// Merges changes into a saved document. If this leaves several versions beside each other, one more
// change stores the merged content.

import * as Automerge from "@automerge/automerge";
import { rulesOf } from "../../../shared/document-types.ts";
import {
  bringTo,
  changesOf,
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

/** Somebody who got a single shared item, or a member of a shared workspace. */
export type Writer = "guest" | "member";

export interface Merge {
  /** Undefined if the document isn't on this device yet. */
  saved: Uint8Array | undefined;
  changes: Uint8Array[];
  /** By default, only devices of this account can have written the changes. */
  writer?: Writer | undefined;
  /** How this device's writer names begin. Without it, merged content is no version. */
  actorId?: string | undefined;
  /** Changes that are built on missing ones are left out. Otherwise they wait in the document. */
  isWhole?: boolean;
}

export interface MergedDocument {
  saved: Uint8Array;
  shape: CrdtDocShape;
  before: Heads;
  /** False if the document already contained all changes, or can't use them yet. */
  isChanged: boolean;
  leftOut: Uint8Array[];
  /** With one more change, which stores the merged content. Later merges have less to read then. */
  settled?: NewState;
}

export interface OpenState {
  /** An open state makes it unnecessary to read the history again. */
  state?: CrdtDocument | undefined;
  /** False if the state isn't needed again. That saves creating the library's live object. */
  staysOpen: boolean;
}

/** `merged` is undefined if no change could be used. */
export function mergeChanges(
  { saved, changes, writer, actorId, isWhole }: Merge,
  onRefused: (error: unknown) => void,
  { state: opened, staysOpen }: OpenState = { staysOpen: false },
): { merged?: MergedDocument; state?: CrdtDocument } {
  let isAlive = opened !== undefined;
  let state = opened ?? stateOf(saved);
  let document = Automerge.getBackend(state);
  const before = document.getHeads();
  const openAgain = (bytes: Uint8Array | undefined) => {
    document.free();
    isAlive = false;
    state = stateOf(bytes);
    document = Automerge.getBackend(state);
  };
  /** Also leaves out what had waited in the document. */
  const leaveOut = (hashes: Set<string>) => {
    const kept = changesOf(document.save()).filter((change) => !hashes.has(hashOf(change)));
    openAgain(undefined);
    document.applyChanges(kept);
  };
  /** Updates the live object to the present content of the library's document. */
  const enliven = () => {
    if (!isAlive) document.resetDiffCursor();
    isAlive = true;
    state = withChanges(state, []);
  };

  let used = changes;
  let result: { merged?: MergedDocument; state?: CrdtDocument } = {};
  try {
    try {
      document.applyChanges(changes);
    } catch {
      // If one change is damaged, the others are merged without any part of it.
      let good = saved;
      used = [];
      for (const change of changes) {
        openAgain(good);
        try {
          document.applyChanges([change]);
          good = document.save();
          used.push(change);
        } catch (error) {
          onRefused(error);
        }
      }
      openAgain(good);
    }
    const others = otherThings(document, before, writer);
    if (others.size > 0) {
      onRefused(new Error("a change may not make another thing of it"));
      used = used.filter((change) => !others.has(hashOf(change)));
      leaveOut(others);
    }
    if (used.length === 0) return result;
    let leftOut: Uint8Array[] = [];
    if (isWhole && document.getMissingDeps([]).length > 0) {
      leftOut = used.filter((change) => !document.getChangeByHash(hashOf(change)));
      leaveOut(new Set(leftOut.map(hashOf)));
    }
    // Reading the newest state marks all new changes as read.
    if (staysOpen || isAlive) enliven();

    const after = document.getHeads();
    const merged: MergedDocument = {
      saved: document.save(),
      shape: readerOf(document).read(after),
      before,
      isChanged: !sameStringArray(before, after),
      leftOut,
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

/**
 * Guests can't write jobs, scripts and plugins, because these would run with this user's rights.
 * Nobody else can write memories, because the assistant would take them for this user's own.
 */
function mayCreate(writer: Writer | undefined, type: string): boolean {
  const { isSharedSingly, isPrivate } = rulesOf(type);
  if (type === "") return false;
  return writer === "guest" ? isSharedSingly : writer === undefined || !isPrivate;
}

/**
 * The new changes after which the document would be of another type, or of one that this writer can't
 * create. Nothing ever becomes another thing. If it could, for example by a second beginning, the server
 * would decide by the order of the changes what each computer shows, and a note could become a plugin.
 */
function otherThings(document: Backend, before: Heads, writer: Writer | undefined): Set<string> {
  const changes = document.getChangesMeta(before);
  const types = new Map(
    changes.map(({ hash }): [string, string] => [hash, typeIn(document, [hash])]),
  );
  const type = typeIn(document, before) || types.values().find((one) => mayCreate(writer, one));
  return new Set(types.keys().filter((hash) => types.get(hash) !== type));
}

/** Loads a document without its live object, which has no content yet. */
function stateOf(saved: Uint8Array | undefined): CrdtDocument {
  const state = Automerge.init<CrdtFields>();
  if (saved) Automerge.getBackend(state).loadIncremental(saved);
  return state;
}

function typeIn(document: Backend, heads?: Heads): string {
  const [kind, value] = document.getWithType("/", "type", heads) ?? [];
  return kind === "text" ? document.text(value, heads) : textOf(value);
}

/** Only one writer has to store the merged content. If none does, merging only takes longer. */
function isToSettle(document: Backend, shape: CrdtDocShape, actorId: string): boolean {
  const heads = document.getHeads();
  if (heads.length < 2 || shape.deleted) return false;
  // Changes that still wait may depend on exactly this change, made by another device. If it were
  // made here, they would become part of the document, although `shape` was read without them.
  if (document.getMissingDeps([]).length > 0) return false;
  if (!heads.some((hash) => document.getChangeMetaByHash(hash)!.actor.startsWith(actorId))) {
    return false;
  }
  const plainly = readerOf(document).readPlainly(heads);
  return plainly.deleted || !sameContent(shape, plainly);
}

/** The writer of merged content. All devices have higher names, so a user's change is preferred. */
const SETTLER = "00000000";

/** Whether the change only stores merged content. */
export function isMerged(change: Uint8Array): boolean {
  return Automerge.decodeChange(change).actor.startsWith(SETTLER);
}

/** Every device makes exactly the same change, so it counts only once. */
export function settled(state: CrdtDocument, shape: CrdtDocShape): NewState | undefined {
  const before = Automerge.getHeads(state);
  const options = { deleted: shape.deleted, time: 0 };
  const writeAs = (actor: string) => bringTo(Automerge.clone(state, { actor }), shape, options);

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
