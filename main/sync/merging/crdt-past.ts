// Finds earlier versions of a document, to distinguish an older version from an edit.

import * as Automerge from "@automerge/automerge";
import { rulesOf } from "../../../shared/document-types.ts";
import type { DocumentData } from "../../../shared/documents.ts";
import { parentIdOf } from "../../../shared/notes-order.ts";
import { readerOf } from "./crdt-reading.ts";
import {
  sameContent,
  sameJson,
  sameStringArray,
  shapeOf,
  textOf,
  type CrdtDocument,
  type CrdtFields,
  type Heads,
  type DocSnapshot,
} from "./crdt-shape.ts";

/** How many versions are searched. Older ones are taken for edits. */
const HISTORY = 300;

/**
 * The versions of a document, the newest first. They include what the writer of each change saw,
 * and what a reader saw who got the changes in their stored order.
 */
function* pastVersions(state: CrdtDocument): Generator<Heads> {
  const versions: Heads[] = [];
  let heads = new Set<string>();
  for (const { hash, deps } of Automerge.getChangesMetaSince(state, [])) {
    heads = new Set(heads).difference(new Set(deps)).add(hash);
    versions.push([...heads]);
    if (heads.size > 1) versions.push([hash]);
  }
  yield* versions.reverse().slice(0, HISTORY);
}

/**
 * The type for a document from a backup. In earlier versions, others could turn a note into a program or
 * a memory. So these must have had their type in every version.
 */
export function safeType(saved: Uint8Array, type: string): string {
  const isDangerous = (one: string) => rulesOf(one).runs || rulesOf(one).isPrivate;
  if (!isDangerous(type)) return type;
  return everyPast(saved, "type").find((one) => one !== "" && !isDangerous(one)) ?? type;
}

/** What a field has been in each version. Whoever gets the history can read all of them. */
export function everyPast(saved: Uint8Array, field: "type" | "body"): string[] {
  const state = Automerge.load<CrdtFields>(saved);
  const versions = Automerge.getChangesMetaSince(state, []);
  const texts = versions.map(({ hash }) => textOf(Automerge.view(state, [hash])[field]));
  Automerge.free(state);
  return texts;
}

export function hadTime(state: CrdtDocument, updatedAt: string): boolean {
  return pastVersions(state).some(
    (heads) => textOf(Automerge.view(state, heads).updatedAt) === updatedAt,
  );
}

export function hadPlace(state: CrdtDocument, place: DocumentData): boolean {
  return pastVersions(state).some((heads) => {
    const { data } = Automerge.view(state, heads);
    return ["parentId", "sortKey"].every((key) => textOf(data?.[key]) === textOf(place[key]));
  });
}

/** The newest first. Undefined if there are none. */
export function parentsOf(state: CrdtDocument): IteratorObject<string | undefined> {
  return pastVersions(state).map((heads) => parentIdOf(shapeOf(Automerge.view(state, heads))));
}

export function hadContent(state: CrdtDocument, snapshot: DocSnapshot): boolean {
  const { read } = readerOf(Automerge.getBackend(state));
  return pastVersions(state).some((heads) => sameContent(read(heads), snapshot));
}

/** The version on which a text is probably based, which is the most similar one. */
export function originOf(state: CrdtDocument, snapshot: DocSnapshot): Heads {
  let origin = Automerge.getHeads(state);
  let least = Infinity;
  const { read } = readerOf(Automerge.getBackend(state));
  for (const heads of pastVersions(state)) {
    const version = read(heads);
    const size = editSize(version, snapshot);
    // Nobody edits a deleted document.
    if (version.deleted || size >= least) continue;
    least = size;
    origin = heads;
  }
  return origin;
}

/** Counts the different letters. A text that was edited in many places is still similar. */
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
  // People write more than they delete, so the writer has probably never seen missing text.
  for (const missing of letters.values()) size += missing > 0 ? 2 * missing : -missing;
  for (const key of new Set([...Object.keys(from.data), ...Object.keys(to.data)])) {
    if (!sameJson(from.data[key], to.data[key])) size++;
  }
  return size + (sameStringArray(from.tags, to.tags) ? 0 : 1) + (from.space === to.space ? 0 : 1);
}
