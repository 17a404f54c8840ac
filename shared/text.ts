import { textOf } from "./json.ts";

/** Up to `max` characters unchanged, else the first `keep` and an ellipsis. Never half an emoji. */
export function excerpt(text: string, max: number, keep = max, ellipsis = "…"): string {
  if (text.length <= max) return text;
  const last = text.charCodeAt(keep - 1);
  const endsInHalf = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, endsInHalf ? keep - 1 : keep) + ellipsis;
}

/**
 * A name that others have chosen, as one short line without quotes, so that it can't be taken for the
 * program's own words around it.
 */
export function plainName(name: string): string {
  return excerpt(name.replace(/[\s\p{Cc}\u202a-\u202e\u2066-\u2069“”"]+/gu, " ").trim(), 40);
}

/**
 * The name of a computer. The server can exchange it, so more than two digits are left out: they could
 * be taken for the code that the user compares on two screens.
 */
export function deviceName(name: string): string {
  const hasCode = /(\p{N}.*){3}/su.test(name);
  return plainName(hasCode ? name.replace(/\p{N}+/gu, " ") : name) || "A computer";
}

/**
 * An e-mail address that the server or somebody else names; null if it isn't in the plain form of one.
 * Any other text could be a sentence, also without spaces: some letters look like one.
 */
export function addressOf(text: unknown): string | null {
  const address = textOf(text).trim();
  const isPlain =
    address.length <= 254 &&
    /^[\p{L}\p{M}\p{Nd}._%+'-]+@[\p{L}\p{M}\p{Nd}.-]+$/u.test(address) &&
    !/\p{Default_Ignorable_Code_Point}/u.test(address);
  return isPlain ? address : null;
}

/** Sorts by character codes, so ISO times are sorted by time. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}

/** The same number for the same text: for choosing a colour, for example. */
export function hashOf(text: string): number {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0;
  return hash;
}
