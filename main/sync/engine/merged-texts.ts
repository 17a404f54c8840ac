// Two versions of a text, merged by lines and words. Where both wrote the same words anew,
// both stay.

import { matchItems, WORDS } from "../../../shared/text-diff.ts";
import { mergeText } from "../../../shared/text-merge.ts";

export function mergeBodies(base: string, one: string, other: string): string {
  if (one === other || other === base) return one;
  if (one === base) return other;
  const [was, here, there] = [base, one, other].map(withoutNumbers) as [string, string, string];
  const merge = (from: string) => mergeText(from, here, there)?.text ?? here;
  const merged = merge(was);
  const faults = faultsOf(merged, was, here, there);
  if (faults === 0) return withNumbers(merged);
  const again = merge(agreedBase(was, here, there));
  return withNumbers(faultsOf(again, was, here, there) < faults ? again : merged);
}

/**
 * Both can have made the same change before, as when a merge of theirs put two paragraphs in
 * another order. Found anew from a base without it, it can count twice or not at all. So what
 * both say alike counts as known, and of the rest what the base says as well.
 */
function agreedBase(was: string, here: string, there: string): string {
  const [before, one, other] = [was, here, there].map((text) => text.split("\n"));
  const known = new Set(before);
  const base: string[] = [];
  let next = 0;
  const takeKnown = (lines: string[]) => base.push(...lines.filter((line) => known.has(line)));
  const common = matchItems(one!, other!, (line) => /\S/.test(line));
  for (const [at, line] of one!.entries()) {
    const place = common.get(at);
    if (place === undefined) {
      takeKnown([line]);
      continue;
    }
    takeKnown(other!.slice(next, place));
    base.push(line);
    next = place + 1;
  }
  takeKnown(other!.slice(next));
  return base.join("\n");
}

/** Counts words that are missing, and lines that stand there more often than on either side. */
function faultsOf(merged: string, was: string, here: string, there: string): number {
  const [all, base, one, other] = [merged, was, here, there].map(wordsOf) as [
    Words,
    Words,
    Words,
    Words,
  ];
  const wanted = one.difference(base).union(other.difference(base)).union(one.intersection(other));
  let faults = 10 * wanted.difference(all).size;
  const [lines, mine, theirs] = [merged, here, there].map(countLines) as [Counts, Counts, Counts];
  for (const [line, count] of lines) {
    faults += Math.max(0, count - Math.max(1, mine.get(line) ?? 0, theirs.get(line) ?? 0));
  }
  return faults;
}

type Counts = Map<string, number>;

function countLines(text: string): Counts {
  const counts: Counts = new Map();
  for (const line of text.split("\n")) {
    if (/[\p{L}\p{N}]/u.test(line)) counts.set(line, (counts.get(line) ?? 0) + 1);
  }
  return counts;
}

/** Of two new names both stay, since nobody can tell which is meant. */
export function mergeNames(base: string, one: string, other: string): string {
  const joined = joinName(base, one, other);
  if (joined !== undefined) return joined;
  return [...new Set([one, other].flatMap((name) => name.split(BETWEEN)))].join(BETWEEN);
}

const BETWEEN = " / ";

type Words = Set<string>;
const wordsOf = (text: string): Words =>
  new Set(
    text
      .toLowerCase()
      .match(WORDS)
      ?.filter((word) => /[\p{L}\p{N}]/u.test(word)),
  );

/** Undefined when both changed the same words, or wrote at the same place. */
export function joinName(base: string, one: string, other: string): string | undefined {
  if (one === other || other === base) return one;
  if (one === base) return other;
  const [was, here, there] = [base, one, other].map(wordsOf) as [Words, Words, Words];
  // With nothing left of what both knew, words of two names would make a third.
  if (was.intersection(here).isDisjointFrom(there)) return undefined;
  const joined = mergeText(base, one, other)?.text ?? one;
  const isClear = joined === (mergeText(base, other, one)?.text ?? other);
  return isClear && !joined.includes("\n") ? joined : undefined;
}

/** Stands for a number that follows from the item before; nobody types it. */
const NEXT = "\u{F0000}";
const NUMBERED = /^([ \t]*)(\d{1,9}|\u{F0000})([.)][ \t])/u;

/**
 * An item put into a numbered list changes every number below, as the editor does by itself.
 * Taken for words, these would stand in the way of all else.
 */
const withoutNumbers = (text: string): string =>
  renumbered(text, (written, next) => (written === String(next) ? NEXT : written));

const withNumbers = (text: string): string =>
  renumbered(text, (written, next) => (written === NEXT ? String(next) : written));

function renumbered(text: string, numberOf: (written: string, next: number) => string): string {
  if (!/^[ \t]*(?:\d|\u{F0000})/mu.test(text)) return text;
  /** The last number at each depth. */
  const last = new Map<number, number>();
  const leaveBelow = (depth: number) => {
    for (const known of last.keys()) if (known > depth) last.delete(known);
  };
  const lines = text.split("\n").map((line) => {
    const [marker, indent, written, sign] = NUMBERED.exec(line) ?? [];
    if (marker === undefined) {
      if (/\S/.test(line)) leaveBelow(line.search(/\S/) - 1);
      return line;
    }
    const depth = indent!.length;
    leaveBelow(depth);
    const next = (last.get(depth) ?? 0) + 1;
    const number = numberOf(written!, next);
    last.set(depth, written === NEXT || number === NEXT ? next : Number(written));
    return indent! + number + sign! + line.slice(marker.length);
  });
  return lines.join("\n");
}
