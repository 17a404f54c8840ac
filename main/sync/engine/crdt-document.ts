// A document as a CRDT document, which is what devices exchange. Phones read and write the
// same bytes, so the layout and the way an edit is expressed bind every writer:
//   title, body              text, edited in place by one splice a capture
//   data                     one key at a time, a value replaced whole, but a list of
//                            records item by item, and the text of an item in place
//   tags                     one list, refilled when it differs
//   space, type, updatedAt   replaced
//   createdAt                written once
//   deleted                  the tombstone; all else stays

import * as Automerge from "@automerge/automerge";
import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { Document, DocumentData } from "../../../shared/documents.ts";
import { alignItems } from "../../../shared/text-diff.ts";
import { EMPTY, mergeVersions } from "./merged-versions.ts";
import type { DocSnapshot } from "./types.ts";

export type CrdtDocument = Automerge.Doc<CrdtFields>;
export type Heads = Automerge.Heads;

/** Any field may be missing: a change can arrive before the one that made the document. */
interface CrdtFields {
  space?: string;
  type?: string;
  title?: string;
  body?: string;
  data?: Record<string, unknown>;
  tags?: string[];
  deleted?: boolean;
  createdAt?: string;
  updatedAt?: string;
}

export interface CrdtDocShape extends DocSnapshot {
  deleted: boolean;
}

export function toSnapshot(document: Document): DocSnapshot {
  const { space, type, title, body, data, tags, createdAt, updatedAt } = document;
  return { space, type, title, body, data, tags, createdAt, updatedAt };
}

export function initCrdtDoc(snapshot: DocSnapshot, actor?: string): CrdtDocument {
  const { updatedAt, data, ...fields } = snapshot;
  // One change, like any edit, but made in half the time.
  return Automerge.from<Record<string, unknown>>(
    {
      ...fields,
      data: plain(data) as DocumentData,
      deleted: false,
      ...(updatedAt !== undefined && { updatedAt }),
    },
    { actor },
  );
}

/** The state after one change; the same state when nothing but the time of edit differs. */
export function applySnapshot(state: CrdtDocument, snapshot: DocSnapshot): CrdtDocument {
  const isMerge = headsOf(state).length > 1;
  if (isMerge) {
    const seen = fromCrdtDoc(state);
    if (!seen.deleted && sameContent(seen, snapshot)) return state;
  }
  return asVersion(state, bringTo(state, snapshot, { isMerge }));
}

/**
 * Whoever edits a merged document saw its reading. Their version must be on record also when
 * it happens to be what plain merging had left there, where there is nothing to write.
 */
function asVersion(before: CrdtDocument, after: CrdtDocument): CrdtDocument {
  const heads = headsOf(before);
  const isNew = heads.length < 2 || !sameStringArray(heads, headsOf(after));
  return isNew ? after : Automerge.emptyChange(after);
}

/** One change that leaves the plain content equal to the snapshot. */
function bringTo(
  state: CrdtDocument,
  snapshot: DocSnapshot,
  { isMerge = false, ...options }: { isMerge?: boolean; time?: number } = {},
): CrdtDocument {
  const old = shapeOf(state);
  return Automerge.change(state, options, (doc) => {
    // Without its first change, or made by another writer, the document may have nothing there
    // that could be edited in place.
    if (!isRecord(doc.data)) doc.data = {};
    if (!Array.isArray(doc.tags)) doc.tags = [];

    let isEdited = isMerge;
    for (const field of ["space", "type"] as const) {
      if (old[field] === snapshot[field]) continue;
      doc[field] = snapshot[field];
      isEdited = true;
    }
    if (old.deleted) {
      doc.deleted = false;
      isEdited = true;
    }
    for (const field of ["title", "body"] as const) {
      if (old[field] === snapshot[field]) continue;
      if (typeof doc[field] === "string") spliceInto(doc, [field], old[field], snapshot[field]);
      else doc[field] = snapshot[field];
      isEdited = true;
    }
    if (assignData(doc, old.data, snapshot.data)) isEdited = true;
    if (!sameStringArray(old.tags, snapshot.tags)) {
      doc.tags.splice(0, doc.tags.length, ...snapshot.tags);
      isEdited = true;
    }
    if (isEdited && snapshot.updatedAt !== undefined && snapshot.updatedAt !== old.updatedAt) {
      doc.updatedAt = snapshot.updatedAt;
    }
  });
}

export function markDeleted(state: CrdtDocument): CrdtDocument {
  const deleted = Automerge.change(state, (doc) => {
    doc.deleted = true;
  });
  return asVersion(state, deleted);
}

/** One splice, as late as repeated letters allow. */
function spliceInto(doc: CrdtFields, path: Automerge.Prop[], old: string, next: string): void {
  let { start, tail } = commonEnds(old, next);

  // What readers see as one character may be many units long. Half of one, merged with half
  // of another device's, would be a character that nobody typed.
  const oldCuts = characterCuts(old);
  const nextCuts = characterCuts(next);
  for (let cut = -1; cut !== start;) {
    cut = start;
    start = nextCuts.before(oldCuts.before(start));
  }
  for (let cut = -1; cut !== tail;) {
    cut = tail;
    tail = old.length - oldCuts.after(old.length - tail);
    tail = next.length - nextCuts.after(next.length - tail);
  }
  const removed = old.length - tail - start;
  const added = next.slice(start, next.length - tail);
  Automerge.splice(doc as CrdtDocument, path, start, removed, added);
}

/** The beginning is taken as long as possible first. */
function commonEnds(old: string, next: string): { start: number; tail: number } {
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && old.charCodeAt(start) === next.charCodeAt(start)) start++;
  let tail = 0;
  while (
    tail < shorter - start &&
    old.charCodeAt(old.length - 1 - tail) === next.charCodeAt(next.length - 1 - tail)
  ) {
    tail++;
  }
  return { start, tail };
}

const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** No character is nearly as long; a whole note would take too long to look through. */
const LONGEST_CHARACTER = 200;

/** The nearest places where a text can be cut between two characters. */
function characterCuts(text: string) {
  const characterAt = (at: number) => {
    const from = Math.max(0, at - LONGEST_CHARACTER);
    const nearby = text.slice(from, at + LONGEST_CHARACTER);
    const found = characters.segment(nearby).containing(at - from);
    return found && { start: from + found.index, end: from + found.index + found.segment.length };
  };
  return {
    before: (at: number) => characterAt(at)?.start ?? at,
    after(at: number) {
      const character = characterAt(at);
      return !character || character.start === at ? at : character.end;
    },
  };
}

/** False when both hold the same. */
function assignData(doc: CrdtFields, current: DocumentData, next: DocumentData): boolean {
  return assignFields(doc.data as DocumentData, current, next, (key, old, value) => {
    if (!isRecordList(old) || !isRecordList(value)) return false;
    editList(doc, key, old, value);
    return true;
  });
}

/** Replaces what differs, unless `editInPlace` has brought it to the next value. */
function assignFields(
  data: DocumentData,
  current: DocumentData,
  next: DocumentData,
  editInPlace: (key: string, old: unknown, value: unknown) => boolean,
): boolean {
  let isEdited = false;
  for (const key of Object.keys(current)) {
    if (Object.hasOwn(next, key) && next[key] !== undefined) continue;
    delete data[key];
    isEdited = true;
  }
  for (const [key, value] of Object.entries(next)) {
    if (value === undefined) continue;
    if (Object.hasOwn(current, key) && sameJson(current[key], value)) continue;
    if (!editInPlace(key, current[key], value)) data[key] = plain(value);
    isEdited = true;
  }
  return isEdited;
}

function isRecordList(value: unknown): value is DocumentData[] {
  return Array.isArray(value) && value.every(isRecord);
}

function isRecord(value: unknown): value is DocumentData {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/**
 * The items of a checklist are written one by one: of two lists replaced whole at the same
 * moment one would be gone, with what somebody had just added to it. The same goes for the
 * words of an item. Its other texts are days or names of things, and half of each is neither.
 */
function editList(doc: CrdtFields, key: string, old: DocumentData[], next: DocumentData[]): void {
  const list = doc.data![key] as DocumentData[];
  const aligned = alignItems(old.map(wordsOf), next.map(wordsOf));
  const copies = (from: number, to: number) => plain(next.slice(from, to)) as DocumentData[];
  // From the end on, so that the places before stay as they are.
  let end = next.length;
  for (let at = old.length - 1; at >= 0; at--) {
    const became = aligned.get(at);
    if (became === undefined) {
      list.splice(at, 1);
      continue;
    }
    if (became + 1 < end) list.splice(at + 1, 0, ...copies(became + 1, end));
    const item = list[at]!;
    assignFields(item, old[at]!, next[became]!, (field, was, text) => {
      const isText = field === "text" && typeof was === "string" && typeof text === "string";
      if (!isText || typeof item[field] !== "string") return false;
      spliceInto(doc, ["data", key, at, field], was, text);
      return true;
    });
    end = became;
  }
  if (end > 0) list.splice(0, 0, ...copies(0, end));
}

/** What tells an item from others; whether it is ticked does not. */
function wordsOf(item: DocumentData): string {
  return Object.values(item)
    .filter((value) => typeof value === "string")
    .join("\n");
}

/** What the document says: see `readerOf`. */
export function fromCrdtDoc(state: CrdtDocument): CrdtDocShape {
  const heads = headsOf(state);
  return heads.length < 2 ? shapeOf(state) : readerOf(Automerge.getBackend(state))(heads);
}

type Backend = ReturnType<typeof Automerge.getBackend>;

/**
 * What versions were made from may itself be several, and so on. At this depth only one of
 * them is read. Too little there can leave a word twice; too much would take one away.
 */
const DEEPEST = 8;

/**
 * Reads a document at any point of its history. A version that somebody wrote is what they
 * wrote. Where several stand side by side, they are merged by their words, from what their
 * writers had both seen. Only the history counts, never who reads it or what came first, so
 * all devices read the same without writing anything.
 */
function readerOf(document: Backend): (heads: Heads) => CrdtDocShape {
  const readings = new Map<string, CrdtDocShape>();
  let changes: Map<string, { actor: string; deps: Heads }> | undefined;
  const changeOf = (hash: string) => {
    changes ??= new Map(document.getChangesMeta([]).map((change) => [change.hash, change]));
    return changes.get(hash)!;
  };
  const historyOf = (heads: Heads): Set<string> => {
    const history = new Set(heads);
    // A set also gives what is added while it is gone through.
    for (const hash of history) for (const dep of changeOf(hash).deps) history.add(dep);
    return history;
  };
  const commonOf = (known: Set<string>, other: Set<string>): Heads => {
    const common = known.intersection(other);
    const builtOn = new Set<string>();
    for (const hash of common) for (const dep of changeOf(hash).deps) builtOn.add(dep);
    return [...common.difference(builtOn)];
  };
  const orderOf = (hash: string) => changeOf(hash).actor + hash;

  const read = (heads: Heads, depth: number): CrdtDocShape => {
    if (heads.length === 0) return EMPTY;
    const key = [heads.length > 1 ? depth : "", ...[...heads].sort()].join();
    const known = readings.get(key);
    if (known) return known;
    let shape: CrdtDocShape;
    if (heads.length === 1) {
      shape = shapeOf(document.materialize("/", heads) as CrdtFields);
    } else {
      const [first, ...others] = [...heads].sort((a, b) => (orderOf(a) < orderOf(b) ? -1 : 1));
      shape = read([first!], depth);
      if (depth === DEEPEST) return shape;
      const plainly = shapeOf(document.materialize("/", heads) as CrdtFields);
      let history = historyOf([first!]);
      for (const next of others) {
        const its = historyOf([next]);
        const base = read(commonOf(history, its), depth + 1);
        shape = mergeVersions({ base, one: shape, other: read([next], depth), plainly });
        history = history.union(its);
      }
    }
    readings.set(key, shape);
    return shape;
  };
  return (heads) => read(heads, 0);
}

function shapeOf(fields: CrdtFields): CrdtDocShape {
  const data = plain(fields.data);
  return {
    space: textOf(fields.space),
    type: textOf(fields.type),
    title: textOf(fields.title),
    body: textOf(fields.body),
    data: isRecord(data) ? data : {},
    tags: Array.isArray(fields.tags) ? Array.from(fields.tags, textOf) : [],
    createdAt: textOf(fields.createdAt),
    ...(fields.updatedAt != null && { updatedAt: textOf(fields.updatedAt) }),
    deleted: fields.deleted === true,
  };
}

// Peers may have written a string in the library's other form, an object around it.
function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  return value == null ? "" : (value as { toString(): string }).toString();
}

export function snapshotDigest(snapshot: DocSnapshot): string {
  const { space, type, title, body, data, tags, createdAt } = snapshot;
  const text = JSON.stringify([space, type, title, body, data, tags, createdAt]);
  return createHash("sha256").update(text).digest("base64");
}

/**
 * Whether both say the same. Tags have no order, and two devices that change them at once
 * leave some twice: would each device put that right, they would never come to an end.
 */
export function sameContent(one: DocSnapshot, other: DocSnapshot): boolean {
  const keys = Object.keys(one.data);
  return (
    one.space === other.space &&
    one.type === other.type &&
    one.title === other.title &&
    one.body === other.body &&
    sameStringArray(tagSet(one.tags), tagSet(other.tags)) &&
    keys.length === Object.keys(other.data).length &&
    keys.every((key) => Object.hasOwn(other.data, key) && sameJson(one.data[key], other.data[key]))
  );
}

function tagSet(tags: string[]): string[] {
  return [...new Set(tags.map((tag) => tag.trim().toLowerCase()))].sort();
}

/** Copies a value through its JSON text; whole numbers too long for that become ordinary ones. */
function plain(value: unknown): unknown {
  const text = jsonOf(value);
  return text === undefined ? undefined : JSON.parse(text);
}

function sameStringArray(one: string[], other: string[]): boolean {
  return one.length === other.length && one.every((text, at) => text === other[at]);
}

/**
 * The library gives the keys of a record back in an order of its own. Taken for an edit, that
 * would write the record again with every change, over what others have just put there.
 */
function sameJson(one: unknown, other: unknown): boolean {
  return (
    one === other || jsonOf(one) === jsonOf(other) || isDeepStrictEqual(plain(one), plain(other))
  );
}

function jsonOf(value: unknown): string | undefined {
  return JSON.stringify(value, (_key, member: unknown) =>
    typeof member === "bigint" ? Number(member) : member,
  );
}

// Bytes

export function loadCrdtDoc(saved: Uint8Array, actor?: string): CrdtDocument {
  return Automerge.load<CrdtFields>(saved, { actor });
}

export const saveCrdtDoc = (state: CrdtDocument): Uint8Array => Automerge.save(state);
export const headsOf = (state: CrdtDocument): Heads => Automerge.getHeads(state);
export const changesSince = (state: CrdtDocument, heads: Heads): Uint8Array[] =>
  Automerge.getChangesSince(state, heads);

/** The document as it stood, to be edited apart from what came after. */
export function forkAt(state: CrdtDocument, heads: Heads, actor: string): CrdtDocument {
  return Automerge.clone(Automerge.view(state, heads), { actor });
}

/** Frees the library's memory at once; the state is of no use after that. */
export function release(state: CrdtDocument): void {
  Automerge.free(state);
}

export const hashOf = (change: Uint8Array): string => Automerge.decodeChange(change).hash;

/** How far back a document is searched; older copies than that are taken for edits. */
const HISTORY = 300;

/**
 * What the document looked like, newest first: to the writer of each change, who may not have
 * known all others, and to a reader who took them in as they are kept.
 */
function* standingsOf(state: CrdtDocument): Generator<Heads> {
  const standings: Heads[] = [];
  let heads = new Set<string>();
  for (const { hash, deps } of Automerge.getChangesMetaSince(state, [])) {
    heads = new Set(heads).difference(new Set(deps)).add(hash);
    standings.push([...heads]);
    if (heads.size > 1) standings.push([hash]);
  }
  yield* standings.reverse().slice(0, HISTORY);
}

/** Whether the document ever was under this time of edit. */
export function hasBeenAt(state: CrdtDocument, updatedAt: string): boolean {
  for (const heads of standingsOf(state)) {
    if (textOf(Automerge.view(state, heads).updatedAt) === updatedAt) return true;
  }
  return false;
}

/** Whether the document ever had this place among the notes. */
export function hasLainAt(state: CrdtDocument, place: DocumentData): boolean {
  for (const heads of standingsOf(state)) {
    const { data } = Automerge.view(state, heads);
    const isThere = (key: string) => textOf(data?.[key]) === textOf(place[key]);
    if (isThere("parentId") && isThere("sortKey")) return true;
  }
  return false;
}

/** Whether the document ever was exactly this. */
export function hasHeld(state: CrdtDocument, snapshot: DocSnapshot): boolean {
  const read = readerOf(Automerge.getBackend(state));
  for (const heads of standingsOf(state)) {
    if (sameContent(read(heads), snapshot)) return true;
  }
  return false;
}

/** The version that a text was most likely made from: the one it differs least from. */
export function originOf(state: CrdtDocument, snapshot: DocSnapshot): Heads {
  let origin = headsOf(state);
  let least = Infinity;
  const read = readerOf(Automerge.getBackend(state));
  for (const heads of standingsOf(state)) {
    const version = read(heads);
    const size = editSize(version, snapshot);
    // Nobody edits what is deleted: an edit made beside the deletion does not undo it.
    if (version.deleted || size >= least) continue;
    least = size;
    origin = heads;
  }
  return origin;
}

/** Counts letters, wherever they stand: a text edited in many places is still much the same. */
function editSize(from: DocSnapshot, to: DocSnapshot): number {
  const letters = new Map<string, number>();
  const count = (text: string, by: number) => {
    for (const letter of text) letters.set(letter, (letters.get(letter) ?? 0) + by);
  };
  for (const field of ["title", "body"] as const) {
    count(from[field], 1);
    count(to[field], -1);
  }
  let size = 0;
  // More is written than deleted, so what is missing is rather something never seen.
  for (const missing of letters.values()) size += missing > 0 ? 2 * missing : -missing;
  for (const key of new Set([...Object.keys(from.data), ...Object.keys(to.data)])) {
    if (!sameJson(from.data[key], to.data[key])) size++;
  }
  return size + (sameStringArray(from.tags, to.tags) ? 0 : 1) + (from.space === to.space ? 0 : 1);
}

/**
 * Begins the actor of every correction, lower than that of any device: of two changes made at
 * the same point the user's counts.
 */
const CORRECTOR = "00000000";

/**
 * The reading of a merged document, written down for devices that only merge plainly. Whoever
 * does it from the same state makes the same change, byte for byte, so it counts once.
 */
export function settled(saved: Uint8Array, shape: CrdtDocShape) {
  const edit = (actor: string) => {
    const state = loadCrdtDoc(saved, actor);
    const before = headsOf(state);
    const edited = bringTo(state, shape, { time: 0 });
    const changes = changesSince(edited, before);
    const result = { saved: saveCrdtDoc(edited), changes };
    release(edited);
    return result;
  };
  // An actor may not sign two different first changes, so what is in this one names its actor.
  const [draft] = edit(CORRECTOR).changes;
  return draft && edit(CORRECTOR + hashOf(draft));
}

/**
 * Whether this device writes the reading down: one of the writers is enough. Nothing depends
 * on it, so it need not be sure that it happens, and what is settled is not settled again.
 */
export function isToSettle({ writers, isPlain }: MergedDocument, actorId: string): boolean {
  return !isPlain && writers.some((writer) => writer.startsWith(actorId));
}

export function withChanges(state: CrdtDocument, changes: Uint8Array[]): CrdtDocument {
  return Automerge.applyChanges(state, changes)[0];
}

export interface Merge {
  /** Undefined for a document that nothing is known of. */
  saved: Uint8Array | undefined;
  changes: Uint8Array[];
  /** The types that these changes may give a document; without them, any. */
  types?: readonly string[] | undefined;
}

export interface MergedDocument {
  saved: Uint8Array;
  shape: CrdtDocShape;
  before: Heads;
  after: Heads;
  /** Who wrote the changes of `after`. */
  writers: string[];
  /** Devices that only merge plainly read the same. */
  isPlain: boolean;
  /** False when the document held all of it already, or can't use it yet. */
  isChanged: boolean;
}

/**
 * Adds changes to a saved document. Works on the bytes, without the library's live objects,
 * which cost twice the time. Undefined when none of the changes could be taken.
 */
export function mergeChanges(
  { saved, changes, types }: Merge,
  onRefused: (error: unknown) => void,
): MergedDocument | undefined {
  const open = (bytes: Uint8Array | undefined) => {
    const document = Automerge.getBackend(Automerge.init<CrdtFields>());
    if (bytes) document.loadIncremental(bytes);
    return document;
  };

  let document = open(saved);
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
        document = open(good);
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
      document = open(good);
    }
    const after = document.getHeads();
    const plainly = shapeOf(document.materialize("/") as CrdtFields);
    const shape = after.length > 1 ? readerOf(document)(after) : plainly;
    return {
      saved: document.save(),
      shape,
      writers:
        after.length > 1 ? after.map((hash) => document.getChangeMetaByHash(hash)!.actor) : [],
      isPlain:
        shape === plainly || (shape.deleted === plainly.deleted && sameContent(shape, plainly)),
      before,
      after,
      isChanged: !sameStringArray(before, after),
    };
  } finally {
    document.free();
  }
}

function typeIn(document: ReturnType<typeof Automerge.getBackend>): string {
  const [kind, value] = document.getWithType("/", "type") ?? [];
  return kind === "text" ? document.text(value) : textOf(value);
}

/**
 * Every change of a saved document, oldest first. At the end come those that wait for others
 * they build on: whoever gets the document from here may never read them anywhere else.
 */
export function changesOf(saved: Uint8Array): Uint8Array[] {
  const document = Automerge.getBackend(Automerge.init<CrdtFields>());
  try {
    document.loadIncremental(saved);
    return [...document.getChanges([]), ...waitingChanges(saved)];
  } finally {
    document.free();
  }
}

const WHOLE_DOCUMENT = 0;

/**
 * The library tells of these only in the bytes that it saves: a piece for the document, then
 * one for each. A piece is a mark and a checksum of four bytes each, its kind, its length in
 * groups of seven bits, and the rest.
 */
function* waitingChanges(saved: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < saved.length;) {
    let at = start + 9;
    let length = 0;
    for (let unit = 1, group = 0x80; group & 0x80; unit *= 0x80) {
      group = saved[at++] ?? 0;
      length += (group & 0x7f) * unit;
    }
    const end = at + length;
    if (saved[start + 8] !== WHOLE_DOCUMENT) yield saved.subarray(start, end);
    start = end;
  }
}
