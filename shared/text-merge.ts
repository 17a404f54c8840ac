// Brings a change made elsewhere into a text that is being edited. Both sides are seen as one
// replacement each, measured against the version that they started from. When the two do not
// overlap, both stay; when they do, the incoming text wins whole.
//
// Offsets count UTF-16 units, and no replacement begins or ends inside a surrogate pair.

/** From `start`, the first text up to `endA` became the second text up to `endB`. */
export interface Span {
  start: number;
  endA: number;
  endB: number;
}

export interface Placement {
  from: number;
  to: number;
}

export interface MergeResult {
  text: string;
  /** The one replacement that turns the current text into `text`. */
  from: number;
  to: number;
  insert: string;
  /** Whether edits made here live on beside the incoming ones. */
  kept: boolean;
}

/** Undefined when there is nothing to change. Without a base the incoming text wins whole. */
export function mergeText(
  base: string | undefined,
  current: string,
  incoming: string,
): MergeResult | undefined {
  const start = base ?? current;
  const theirs = textSpan(start, incoming);
  if (!theirs) return undefined;

  const mine = textSpan(start, current);
  const at = placeChange(theirs, mine);
  if (!mine || !at) {
    const span = textSpan(current, incoming);
    if (!span) return undefined;
    const insert = incoming.slice(span.start, span.endB);
    return { text: incoming, from: span.start, to: span.endA, insert, kept: false };
  }

  const insert = incoming.slice(theirs.start, theirs.endB);
  const text = current.slice(0, at.from) + insert + current.slice(at.to);
  return { text, from: at.from, to: at.to, insert, kept: text !== incoming };
}

export function textSpan(a: string, b: string): Span | undefined {
  if (a === b) return undefined;

  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a.charCodeAt(start) === b.charCodeAt(start)) start++;
  if (start > 0 && isHighSurrogate(a.charCodeAt(start - 1))) start--;

  let endA = a.length;
  let endB = b.length;
  while (endA > start && endB > start && a.charCodeAt(endA - 1) === b.charCodeAt(endB - 1)) {
    endA--;
    endB--;
  }
  if (endA < a.length && isLowSurrogate(a.charCodeAt(endA))) {
    endA++;
    endB++;
  }
  return { start, endA, endB };
}

/**
 * Where a change lands in a text that was itself changed; undefined when the two overlap. At
 * one place the incoming change comes first.
 */
export function placeChange(theirs: Span, mine: Span | undefined): Placement | undefined {
  if (!mine || theirs.endA <= mine.start) return { from: theirs.start, to: theirs.endA };
  if (theirs.start < mine.endA) return undefined;
  const growth = mine.endB - mine.endA;
  return { from: theirs.start + growth, to: theirs.endA + growth };
}

const isHighSurrogate = (unit: number): boolean => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number): boolean => unit >= 0xdc00 && unit <= 0xdfff;
