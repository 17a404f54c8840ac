// A document as a CRDT document, which is what devices exchange. Phones read and write the same
// bytes, so every program has to use these fields and change them in the same way:
//   title, body              Texts. An edit replaces the part that differs, but no picture that stays.
//   data                     An edit replaces the fields that differ. In a list of records it
//                            changes single items, and their texts like those above.
//   tags                     A list. If it differs, all of it is replaced.
//   space, type, updatedAt   Replaced if they differ.
//   createdAt                Written once.
//   deleted                  Marks a deleted document. All other fields stay.

import * as Automerge from "@automerge/automerge";
import type { DocumentData } from "../../../shared/documents.ts";
import { isRecord } from "../../../shared/json.ts";
import { piecesOf } from "../../../shared/long-addresses.ts";
import { alignItems, textSpan } from "../../../shared/text-diff.ts";
import { fromCrdtDoc } from "./crdt-reading.ts";
import {
  plain,
  sameContent,
  sameJson,
  sameStringArray,
  shapeOf,
  type CrdtDocument,
  type CrdtFields,
  type Heads,
  type DocSnapshot,
} from "./crdt-shape.ts";

export interface NewState {
  saved: Uint8Array;
  changes: Uint8Array[];
  /** The same changes as encrypted log records, if a thread has made these. */
  sealed?: Uint8Array[];
}

export function initCrdtDoc(snapshot: DocSnapshot, actor?: string): CrdtDocument {
  const { updatedAt, data, ...fields } = snapshot;
  // This makes a single change, like any edit, in half the time.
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

/** Returns the same state if only the time of the edit is different. */
export function applySnapshot(state: CrdtDocument, snapshot: DocSnapshot): CrdtDocument {
  const isMerge = headsOf(state).length > 1;
  if (isMerge) {
    const seen = fromCrdtDoc(state);
    if (!seen.deleted && sameContent(seen, snapshot)) return state;
  }
  return bringTo(state, snapshot, { isMerge });
}

/** Whoever edits a merged document has seen the merged text, so it is stored as their version. */
function asVersion(
  before: CrdtDocument,
  after: CrdtDocument,
  options: Automerge.ChangeOptions<CrdtFields> = {},
): CrdtDocument {
  const heads = headsOf(before);
  const isNew = heads.length < 2 || !sameStringArray(heads, headsOf(after));
  return isNew ? after : Automerge.emptyChange(after, options);
}

interface BringOptions {
  isMerge?: boolean;
  deleted?: boolean;
  time?: number;
}

/** Adds one change, after which the document has the content of the snapshot. */
export function bringTo(
  state: CrdtDocument,
  snapshot: DocSnapshot,
  { isMerge = false, deleted = false, ...options }: BringOptions = {},
): CrdtDocument {
  const old = shapeOf(state);
  const edited = Automerge.change(state, options, (doc) => {
    // The document's first change may be missing, or another writer may have made it.
    if (!isRecord(doc.data)) doc.data = {};
    if (!Array.isArray(doc.tags)) doc.tags = [];

    let isEdited = isMerge;
    for (const field of ["space", "type"] as const) {
      if (old[field] === snapshot[field]) continue;
      doc[field] = snapshot[field];
      isEdited = true;
    }
    if (old.deleted !== deleted) {
      doc.deleted = deleted;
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
  return asVersion(state, edited, options);
}

export function markDeleted(state: CrdtDocument): CrdtDocument {
  // The deletion may be undone, so the document must still contain what the user saw.
  if (headsOf(state).length > 1) return bringTo(state, fromCrdtDoc(state), { deleted: true });
  return Automerge.change(state, (doc) => {
    doc.deleted = true;
  });
}

/** Edits a text without the pictures that stay. Writing one again takes every device minutes. */
function spliceInto(doc: CrdtFields, path: Automerge.Prop[], old: string, next: string): void {
  const was = piecesOf(old);
  const now = piecesOf(next);
  let [end, nextEnd] = [was.length, now.length];
  const spliceBehind = (at: number, nextAt: number) => {
    const start = was.slice(0, at).reduce((sum, { length }) => sum + length, 0);
    const text = was.slice(at, end).join("");
    spliceWords(doc, path, start, text, now.slice(nextAt, nextEnd).join(""));
  };
  // The loop goes from the end, so that earlier positions stay valid.
  for (let at = was.length - 2; at > 0; at -= 2) {
    const nextAt = now.lastIndexOf(was[at]!, nextEnd - 1);
    if (nextAt < 0) continue;
    spliceBehind(at + 1, nextAt + 1);
    [end, nextEnd] = [at, nextAt];
  }
  spliceBehind(0, 0);
}

/** Replaces the changed part in one step, at the last of several possible places. */
function spliceWords(
  doc: CrdtFields,
  path: Automerge.Prop[],
  offset: number,
  old: string,
  next: string,
): void {
  const span = textSpan(old, next);
  if (!span) return;
  let { start } = span;
  let tail = old.length - span.endA;

  // A visible character can consist of many code units. If two people change it, the merged text
  // must not contain half of each.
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
  Automerge.splice(doc as CrdtDocument, path, offset + start, removed, added);
}

const characters = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** No character is nearly as long. Searching a whole note would take too long. */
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

/** False when both were the same. */
function assignData(doc: CrdtFields, current: DocumentData, next: DocumentData): boolean {
  return assignFields(doc.data as DocumentData, current, next, (key, old, value) => {
    if (!isRecordList(old) || !isRecordList(value)) return false;
    editList(doc, key, old, value);
    return true;
  });
}

/** Replaces the fields that have changed, unless `editInPlace` has already done so. */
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

/**
 * Changes the items of a checklist one by one, and the words within an item. If two people replaced
 * the whole list at the same time, one version would be lost. Other texts of an item are replaced
 * whole, because half of one date and half of another is no date.
 */
function editList(doc: CrdtFields, key: string, old: DocumentData[], next: DocumentData[]): void {
  const list = doc.data![key] as DocumentData[];
  const aligned = alignItems(old.map(wordsOf), next.map(wordsOf));
  const copies = (from: number, to: number) => plain(next.slice(from, to)) as DocumentData[];
  // The loop goes from the end, so that earlier positions stay valid.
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

/** Identifies an item, whether it is ticked or not. */
function wordsOf(item: DocumentData): string {
  return Object.values(item)
    .filter((value) => typeof value === "string")
    .join("\n");
}

export function loadCrdtDoc(saved: Uint8Array, actor?: string): CrdtDocument {
  return Automerge.load<CrdtFields>(saved, { actor });
}

export const saveCrdtDoc = (state: CrdtDocument): Uint8Array => Automerge.save(state);
export const headsOf = (state: CrdtDocument): Heads => Automerge.getHeads(state);
export const changesSince = (state: CrdtDocument, heads: Heads): Uint8Array[] =>
  Automerge.getChangesSince(state, heads);

/** The document as it was at this version, so that it can be edited without the later changes. */
export function forkAt(state: CrdtDocument, heads: Heads, actor: string): CrdtDocument {
  return Automerge.clone(Automerge.view(state, heads), { actor });
}

/** The state that is given can't be used afterwards. */
export function signedBy(state: CrdtDocument, actor: string): CrdtDocument {
  if (Automerge.getActorId(state) === actor) return state;
  const signed = Automerge.clone(state, { actor });
  release(state);
  return signed;
}

/** Frees the library's memory at once. The state can't be used afterwards. */
export function release(state: CrdtDocument): void {
  Automerge.free(state);
}

export const hashOf = (change: Uint8Array): string => Automerge.decodeChange(change).hash;

export function withChanges(state: CrdtDocument, changes: Uint8Array[]): CrdtDocument {
  return Automerge.applyChanges(state, changes)[0];
}

/**
 * All changes but the known ones, the oldest first. Those that still wait for others come last.
 * They are included, because another device may never get them elsewhere.
 */
export function changesOf(saved: Uint8Array, known?: ReadonlySet<string>): Uint8Array[] {
  const document = Automerge.getBackend(Automerge.init<CrdtFields>());
  try {
    document.loadIncremental(saved);
    const changes = [...document.getChanges([]), ...waitingChanges(saved)];
    return known ? changes.filter((change) => !known.has(hashOf(change))) : changes;
  } finally {
    document.free();
  }
}

/** Names the newest changes, for `hasChanges`. */
export function newestIn(saved: Uint8Array): string {
  const state = loadCrdtDoc(saved);
  const names = headsOf(state).join();
  release(state);
  return names;
}

export function hasChanges(saved: Uint8Array, names: string): boolean {
  const state = loadCrdtDoc(saved);
  const has = Automerge.hasHeads(state, names.split(",").filter(Boolean));
  release(state);
  return has;
}

/**
 * The same without those that still wait. No share gets these: what is missing may have taken the document
 * out of it, and then they are private.
 */
export function usedChangesOf(saved: Uint8Array, known = new Set<string>()): Uint8Array[] {
  return changesOf(saved, known.union(new Set(waitingChanges(saved).map(hashOf))));
}

const WHOLE_DOCUMENT = 0;

/**
 * The library only shows the waiting changes in the bytes that it saves. These have one part for the
 * document and then one for each such change. A part has a mark and a
 * checksum of four bytes each, its kind, its length, and then its content.
 */
function* waitingChanges(saved: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < saved.length;) {
    const length = numberAt(saved, start + 9);
    const end = length.end + length.value;
    if (saved[start + 8] !== WHOLE_DOCUMENT) yield saved.subarray(start, end);
    start = end;
  }
}

/** Reads a number that is stored in groups of seven bits, the lowest first. */
function numberAt(bytes: Uint8Array, start: number): { value: number; end: number } {
  let value = 0;
  let end = start;
  for (let unit = 1, group = 0x80; group & 0x80; unit *= 0x80) {
    group = bytes[end++] ?? 0;
    value += (group & 0x7f) * unit;
  }
  return { value, end };
}
