// The content of a CRDT document as plain records, and comparing two of them.

import type * as Automerge from "@automerge/automerge";
import { createHash } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { Document, DocumentData } from "../../../shared/documents.ts";
import { partsOfText, piecesOf } from "../../../shared/long-addresses.ts";
import { isRecord } from "../../../shared/json.ts";
import { normalizeTag } from "../../../shared/sharing.ts";

export type CrdtDocument = Automerge.Doc<CrdtFields>;
export type Heads = Automerge.Heads;

/** Any field may be missing, because a change can arrive before the document's first one. */
export interface CrdtFields {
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

/** Everything of a document that is synced, apart from its id. */
export interface DocSnapshot {
  space: string;
  type: string;
  title: string;
  body: string;
  data: DocumentData;
  tags: string[];
  createdAt: string;
  updatedAt?: string;
}

export interface CrdtDocShape extends DocSnapshot {
  deleted: boolean;
}

export function toSnapshot(document: Document): DocSnapshot {
  const { space, type, title, body, data, tags, createdAt, updatedAt } = document;
  return { space, type, title, body, data, tags, createdAt, updatedAt };
}

export function shapeOf(fields: CrdtFields): CrdtDocShape {
  const data = plain(fields.data);
  return {
    space: textOf(fields.space),
    type: textOf(fields.type),
    title: textOf(fields.title),
    body: textOf(fields.body),
    data: isRecord(data) ? data : {},
    // As the store writes them. A guest's "Home" would become the shared tag "home" there, unnoticed.
    tags: Array.isArray(fields.tags) ? tagSet(Array.from(fields.tags, textOf)) : [],
    createdAt: textOf(fields.createdAt),
    ...(fields.updatedAt != null && { updatedAt: textOf(fields.updatedAt) }),
    deleted: fields.deleted === true,
  };
}

// The text of a field. Other applications may store it in the library's other form, an object.
export function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  // Records and lists aren't text. If reading one threw an error, every sync would fail.
  const isData = Array.isArray(value) || Object.getPrototypeOf(value ?? {}) === Object.prototype;
  return isData ? "" : String(value);
}

export function snapshotDigest(snapshot: DocSnapshot): string {
  const { space, type, title, body, data, tags, createdAt } = snapshot;
  const hash = createHash("sha256");
  hash.update(`${JSON.stringify([space, type, title]).slice(0, -1)},"`);
  // Converting the whole text to JSON would read all letters of its pictures.
  for (const [at, piece] of piecesOf(body).entries()) {
    if (at % 2 === 0) hash.update(JSON.stringify(piece).slice(1, -1));
    // In parts, because a whole picture would be copied first.
    else for (const letters of partsOfText(piece)) hash.update(letters, "latin1");
  }
  hash.update(`",${JSON.stringify([data, tags, createdAt]).slice(1)}`);
  return hash.digest("base64");
}

/** Ignores the order of tags and duplicates, or two devices could keep correcting each other. */
export function sameContent(one: DocSnapshot, other: DocSnapshot): boolean {
  const keys = Object.keys(one.data);
  return (
    one.space === other.space &&
    one.type === other.type &&
    one.title === other.title &&
    one.body === other.body &&
    sameStringArray(tagSet(one.tags).sort(), tagSet(other.tags).sort()) &&
    keys.length === Object.keys(other.data).length &&
    keys.every((key) => Object.hasOwn(other.data, key) && sameJson(one.data[key], other.data[key]))
  );
}

function tagSet(tags: string[]): string[] {
  return [...new Set(tags.map(normalizeTag))];
}

/** Copies a value through JSON. Whole numbers too long for that become ordinary ones. */
export function plain(value: unknown): unknown {
  const text = jsonOf(value);
  return text === undefined ? undefined : JSON.parse(text);
}

export function sameStringArray(one: string[], other: string[]): boolean {
  return one.length === other.length && one.every((text, at) => text === other[at]);
}

/** Ignores the order of fields, or an edit would undo what others have changed in the record. */
export function sameJson(one: unknown, other: unknown): boolean {
  return (
    one === other || jsonOf(one) === jsonOf(other) || isDeepStrictEqual(plain(one), plain(other))
  );
}

/** A record with such a field can't be converted to text, which breaks every screen with it. */
const METHODS = ["toString", "valueOf"];

function jsonOf(value: unknown): string | undefined {
  return JSON.stringify(value, (key, member: unknown) => {
    if (METHODS.includes(key)) return undefined;
    return typeof member === "bigint" ? Number(member) : member;
  });
}
