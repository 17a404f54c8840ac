// Requests and answers cross the bridge as JSON text. JSON has no undefined, so that becomes an
// object with a tag. A picture may be replaced by a short name (long-data.ts).

import { joinPieces, piecesOf } from "../shared/long-addresses.ts";

const TAG = "$bridge";

type Tagged =
  | { [TAG]: "undefined" }
  /** Words at even places, and the names of pictures at odd ones. */
  | { [TAG]: "text"; pieces: string[] }
  /** An object that happens to have the tag's key itself. */
  | { [TAG]: "object"; value: Record<string, unknown> };

type NameOf = (data: string) => string;
type DataOf = (name: string) => string;

export function encodeBridge(value: unknown, nameOf?: NameOf): string {
  return JSON.stringify(toWire(value, nameOf));
}

export function decodeBridge(text: string, dataOf: DataOf = String): unknown {
  const value: unknown = JSON.parse(text);
  // Most messages contain no tag, and looking for one in every part takes longer than parsing.
  return text.includes(`"${TAG}"`) ? fromWire(value, dataOf) : value;
}

function toWire(value: unknown, nameOf: NameOf | undefined): unknown {
  if (typeof value === "string") return nameOf ? textToWire(value, nameOf) : value;
  if (value === undefined) return { [TAG]: "undefined" } satisfies Tagged;
  if (value === null || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map((part) => toWire(part, nameOf));
  const fields = Object.entries(value).filter(([, part]) => part !== undefined);
  const plain = Object.fromEntries(fields.map(([key, part]) => [key, toWire(part, nameOf)]));
  return TAG in value ? ({ [TAG]: "object", value: plain } satisfies Tagged) : plain;
}

function textToWire(text: string, nameOf: NameOf): string | Tagged {
  const pieces = piecesOf(text);
  if (pieces.length === 1) return text;
  return { [TAG]: "text", pieces: pieces.map((piece, at) => (at % 2 ? nameOf(piece) : piece)) };
}

function fromWire(value: unknown, dataOf: DataOf): unknown {
  if (value === null || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map((part) => fromWire(part, dataOf));
  if (TAG in value) {
    const tagged = value as Tagged;
    switch (tagged[TAG]) {
      case "undefined":
        return undefined;
      case "text":
        return joinPieces(tagged.pieces.map((piece, at) => (at % 2 ? dataOf(piece) : piece)));
      case "object":
        return plainFromWire(tagged.value, dataOf);
    }
  }
  return plainFromWire(value as Record<string, unknown>, dataOf);
}

function plainFromWire(value: Record<string, unknown>, dataOf: DataOf): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(value).map(([key, part]) => [key, fromWire(part, dataOf)]),
  );
}
