// The bridge transports JSON text. What JSON doesn't have, such as bytes or undefined, becomes an
// object with a tag. In place of a picture's letters, the text may contain only its name
// (long-data.ts).

import { joinPieces, piecesOf } from "../shared/long-addresses.ts";

const TAG = "$bridge";

type Tagged =
  | { [TAG]: "bytes"; base64: string }
  | { [TAG]: "undefined" }
  | { [TAG]: "number"; text: string }
  /** The pieces at odd places are the names of pictures. */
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
  if (typeof value === "number" && !Number.isFinite(value)) {
    return { [TAG]: "number", text: String(value) } satisfies Tagged;
  }
  if (value === null || typeof value !== "object") return value;
  if (value instanceof Uint8Array)
    return { [TAG]: "bytes", base64: toBase64(value) } satisfies Tagged;
  if (Array.isArray(value)) return value.map((part) => toWire(part, nameOf));
  const plain: Record<string, unknown> = {};
  for (const [key, part] of Object.entries(value)) {
    if (part !== undefined) set(plain, key, toWire(part, nameOf));
  }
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
      case "number":
        return Number(tagged.text);
      case "bytes":
        return fromBase64(tagged.base64);
      case "text":
        return joinPieces(tagged.pieces.map((piece, at) => (at % 2 ? dataOf(piece) : piece)));
      case "object":
        return plainFromWire(tagged.value, dataOf);
    }
  }
  return plainFromWire(value as Record<string, unknown>, dataOf);
}

function plainFromWire(value: Record<string, unknown>, dataOf: DataOf): Record<string, unknown> {
  const plain: Record<string, unknown> = {};
  for (const [key, part] of Object.entries(value)) set(plain, key, fromWire(part, dataOf));
  return plain;
}

/** Sets a field. Plain assignment would treat the key "__proto__" as something else. */
function set(target: Record<string, unknown>, key: string, value: unknown): void {
  if (key === "__proto__") {
    Object.defineProperty(target, key, {
      value,
      enumerable: true,
      configurable: true,
      writable: true,
    });
  } else {
    target[key] = value;
  }
}

interface Base64Bytes {
  toBase64?(): string;
}

interface Base64Reader {
  fromBase64?(text: string): Uint8Array<ArrayBuffer>;
}

export function toBase64(bytes: Uint8Array): string {
  const native = bytes as Uint8Array & Base64Bytes;
  if (native.toBase64) return native.toBase64();
  let binary = "";
  // The number of arguments of one call is limited.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  }
  return globalThis.btoa(binary);
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const native = Uint8Array as typeof Uint8Array & Base64Reader;
  if (native.fromBase64) return native.fromBase64(text);
  const binary = globalThis.atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

declare const globalThis: { btoa(binary: string): string; atob(text: string): string };
