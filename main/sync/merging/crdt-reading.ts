// Reads the content of a document at any point in its history. A single version is what its writer
// wrote. Several versions are merged by their words, based on what all their writers had seen. This
// only depends on the history, so all devices get the same result.

import * as Automerge from "@automerge/automerge";
import {
  sameStringArray,
  shapeOf,
  type CrdtDocShape,
  type CrdtDocument,
  type CrdtFields,
  type Heads,
} from "./crdt-shape.ts";
import { EMPTY, mergeVersions } from "./merged-versions.ts";

export function fromCrdtDoc(state: CrdtDocument): CrdtDocShape {
  const heads = Automerge.getHeads(state);
  return heads.length < 2 ? shapeOf(state) : readerOf(Automerge.getBackend(state)).read(heads);
}

export function isDeleted(state: CrdtDocument): boolean {
  const isMerged = Automerge.getHeads(state).length > 1;
  return isMerged ? fromCrdtDoc(state).deleted : state.deleted === true;
}

export function readSaved(saved: Uint8Array): CrdtDocShape {
  const state = Automerge.load<CrdtFields>(saved);
  const shape = fromCrdtDoc(state);
  Automerge.free(state);
  return shape;
}

/** The library's document without its live object. */
export type Backend = ReturnType<typeof Automerge.getBackend>;

/**
 * For merges within merges. Deeper ones read one version: a word may be twice, but none is lost.
 */
const DEEPEST = 8;

export interface Reader {
  read: (heads: Heads) => CrdtDocShape;
  /** Returns the CRDT library's own merge of these versions. */
  readPlainly: (heads: Heads) => CrdtDocShape;
}

export function readerOf(document: Backend): Reader {
  const readings = new Map<string, CrdtDocShape>();
  const changeOf = changeFinder(document);
  const orderOf = (hash: string) => changeOf(hash).actor + hash;

  const readPlainly = (heads: Heads): CrdtDocShape => {
    // Only the newest state is already there. Any other has to be calculated from the history.
    const isNewest = sameStringArray(heads, document.getHeads());
    return shapeOf(document.materialize("/", isNewest ? undefined : heads) as CrdtFields);
  };
  const readAt = (heads: Heads, depth: number): CrdtDocShape => {
    if (heads.length === 0) return EMPTY;
    const key = [heads.length > 1 ? depth : "", ...heads.toSorted()].join();
    const known = readings.get(key);
    if (known) return known;
    const shape = heads.length === 1 ? readPlainly(heads) : merge(heads, depth);
    readings.set(key, shape);
    return shape;
  };
  const merge = (heads: Heads, depth: number): CrdtDocShape => {
    const [first, ...others] = heads.toSorted((a, b) => (orderOf(a) < orderOf(b) ? -1 : 1));
    const merged = [first!];
    let shape = readAt(merged, depth);
    if (depth === DEEPEST) return shape;
    const plainly = readPlainly(heads);
    for (const next of others) {
      const common = commonHeads(changeOf, merged, [next]);
      // The next writer has seen exactly this version.
      const base = common.length === 1 ? readPlainly(common) : readAt(common, depth + 1);
      shape = mergeVersions({ base, one: shape, other: readAt([next], depth), plainly });
      merged.push(next);
    }
    return shape;
  };
  return { read: (heads) => readAt(heads, 0), readPlainly };
}

interface Change {
  actor: string;
  /** Higher than in all changes on which it depends, or equal to that of an empty one. */
  startOp: number;
  deps: Heads;
}

function changeFinder(document: Backend): (hash: string) => Change {
  const changes = new Map<string, Change>();
  return (hash) => {
    let change = changes.get(hash);
    if (!change) changes.set(hash, (change = document.getChangeMetaByHash(hash)!));
    return change;
  };
}

const ONE = 1;
const OTHER = 2;
const BOTH = ONE | OTHER;
const BUILT_ON = 4;

/** The newest changes that both versions contain. Older ones may go back years, and aren't read. */
function commonHeads(changeOf: (hash: string) => Change, one: Heads, other: Heads): Heads {
  const knownBy = new Map<string, number>();
  const waiting = new Set<string>();
  const common = new Set<string>();
  const reach = (hash: string, side: number) => {
    const before = knownBy.get(hash) ?? 0;
    const now = before | side;
    if (now === before) return;
    knownBy.set(hash, now);
    waiting.add(hash);
    if (now === BOTH) common.add(hash);
    else common.delete(hash);
  };
  for (const hash of one) reach(hash, ONE);
  for (const hash of other) reach(hash, OTHER);

  const startOf = (hash: string) => changeOf(hash).startOp;
  while (waiting.size > 0) {
    let newest: string | undefined;
    let isParted = false;
    for (const hash of waiting) {
      if (newest === undefined || startOf(hash) > startOf(newest)) newest = hash;
      if ((knownBy.get(hash)! & BOTH) !== BOTH) isParted = true;
    }
    // Changes that are older than all of these can't depend on them.
    const start = startOf(newest!);
    if (!isParted && ![...common].some((hash) => startOf(hash) <= start)) break;
    waiting.delete(newest!);
    const side = knownBy.get(newest!)!;
    const isKnownToBoth = (side & BOTH) === BOTH;
    for (const dep of changeOf(newest!).deps) reach(dep, isKnownToBoth ? BOTH | BUILT_ON : side);
  }
  return [...common];
}
