// Merges what two sides made of one text when nobody is there to undo a bad merge. No word
// that either side has written is lost: lines that only one side changed come from that side,
// and where both changed the same words, both versions of the lines stay.

import { mergeText, placeChange, textSpan } from "./text-merge.ts";

/** Where both wrote anew at one place, the other side's words come first. */
export function mergeKeepingAll(base: string, mine: string, theirs: string): string {
  if (mine === base || mine === theirs) return theirs;
  if (theirs === base) return mine;

  const lines = base.split("\n");
  const myChanges = changesTo(lines, mine.split("\n"));
  const theirChanges = changesTo(lines, theirs.split("\n"));
  const merged: string[] = [];
  let done = 0;
  for (const { from, to } of joined([...myChanges, ...theirChanges])) {
    merged.push(
      ...lines.slice(done, from),
      ...mergeLines(
        lines.slice(from, to),
        changed(lines, myChanges, from, to),
        changed(lines, theirChanges, from, to),
      ),
    );
    done = to;
  }
  return [...merged, ...lines.slice(done)].join("\n");
}

/** The base's lines from `from` up to `to` have become `lines`. */
interface Change {
  from: number;
  to: number;
  lines: readonly string[];
}

function changesTo(base: readonly string[], text: readonly string[]): Change[] {
  const matches = matchLines(base, text);
  const changes: Change[] = [];
  let from = 0;
  let textFrom = 0;
  for (let at = 0; at <= base.length; at++) {
    const textAt = at === base.length ? text.length : matches.get(at);
    if (textAt === undefined) continue;
    const lines = text.slice(textFrom, textAt);
    if (lines.length === at - from) {
      // Such as ticked tasks: each line is a change of its own.
      changes.push(
        ...lines.map((line, i) => ({ from: from + i, to: from + i + 1, lines: [line] })),
      );
    } else changes.push({ from, to: at, lines });
    from = at + 1;
    textFrom = textAt + 1;
  }
  return changes;
}

/** The places where anything has changed; changes that meet are one place. */
function joined(changes: Change[]): { from: number; to: number }[] {
  const places: { from: number; to: number }[] = [];
  for (const { from, to } of changes.sort((a, b) => a.from - b.from || a.to - b.to)) {
    const last = places.at(-1);
    const isSameSpot = last?.from === from && last.to === to;
    if (last && (from < last.to || isSameSpot)) last.to = Math.max(last.to, to);
    else places.push({ from, to });
  }
  return places;
}

function changed(
  base: readonly string[],
  changes: readonly Change[],
  from: number,
  to: number,
): string[] {
  const lines: string[] = [];
  let done = from;
  for (const change of changes) {
    const isOutside =
      from === to
        ? change.from !== from || change.to !== to
        : change.from >= to || change.to <= from;
    if (isOutside) continue;
    lines.push(...base.slice(done, change.from), ...change.lines);
    done = change.to;
  }
  return [...lines, ...base.slice(done, to)];
}

/** The same for one place, where both sides differ from the base or each other. */
function mergeLines(base: string[], mine: string[], theirs: string[]): string[] {
  const [was, my, their] = [base, mine, theirs].map((lines) => lines.join("\n"));
  const isSame = (a: string[], b: string[]) => a.length === b.length && a.join() === b.join();
  if (isSame(mine, base) || isSame(mine, theirs)) return theirs;
  if (isSame(theirs, base)) return mine;
  // Deleted by one side, written in by the other.
  if (!mine.length) return theirs;
  if (!theirs.length) return mine;

  const myChange = textSpan(was!, my!);
  const theirChange = textSpan(was!, their!);
  const canMerge = base.length > 0 && myChange && theirChange && placeChange(theirChange, myChange);
  const isApart =
    canMerge && (theirChange.endA < myChange.start || myChange.endA < theirChange.start);
  if (!isApart) {
    if (their!.includes(my!)) return theirs;
    if (my!.includes(their!)) return mine;
  }
  if (canMerge) return (mergeText(was, my!, their!)?.text ?? my!).split("\n");
  return [...theirs, ...mine];
}

/** Which line of `b` each line of `a` has become, in order; changed lines have none. */
function matchLines(a: readonly string[], b: readonly string[]): Map<number, number> {
  const matches = new Map<number, number>();
  const match = (aFrom: number, aTo: number, bFrom: number, bTo: number) => {
    while (aFrom < aTo && bFrom < bTo && a[aFrom] === b[bFrom]) matches.set(aFrom++, bFrom++);
    while (aFrom < aTo && bFrom < bTo && a[aTo - 1] === b[bTo - 1]) matches.set(--aTo, --bTo);
    if (aFrom === aTo || bFrom === bTo) return;
    const anchors = longestRise(linesOnlyOnce(a, aFrom, aTo, b, bFrom, bTo));
    if (!anchors.length) return;
    for (const [aAt, bAt] of anchors) {
      match(aFrom, aAt, bFrom, bAt);
      matches.set(aAt, bAt);
      aFrom = aAt + 1;
      bFrom = bAt + 1;
    }
    match(aFrom, aTo, bFrom, bTo);
  };
  match(0, a.length, 0, b.length);
  return matches;
}

type Pair = readonly [aAt: number, bAt: number];

/** Lines that stand once in each part: they are sure to be the same ones. */
function linesOnlyOnce(
  a: readonly string[],
  aFrom: number,
  aTo: number,
  b: readonly string[],
  bFrom: number,
  bTo: number,
): Pair[] {
  const places = new Map<string, { a: number[]; b: number[] }>();
  for (let at = aFrom; at < aTo; at++) {
    const known = places.get(a[at]!);
    if (known) known.a.push(at);
    else places.set(a[at]!, { a: [at], b: [] });
  }
  for (let at = bFrom; at < bTo; at++) places.get(b[at]!)?.b.push(at);
  return [...places.values()].flatMap((line) =>
    line.a.length === 1 && line.b.length === 1 ? [[line.a[0]!, line.b[0]!] as const] : [],
  );
}

/** The most pairs that are in order on both sides. */
function longestRise(pairs: readonly Pair[]): Pair[] {
  interface Link {
    pair: Pair;
    before: Link | undefined;
  }
  /** For each length, the row that ends lowest. */
  const rows: Link[] = [];
  for (const pair of pairs) {
    let low = 0;
    for (let high = rows.length; low < high;) {
      const middle = (low + high) >> 1;
      if (rows[middle]!.pair[1] < pair[1]) low = middle + 1;
      else high = middle;
    }
    rows[low] = { pair, before: rows[low - 1] };
  }
  const longest: Pair[] = [];
  for (let link = rows.at(-1); link; link = link.before) longest.push(link.pair);
  return longest.reverse();
}
