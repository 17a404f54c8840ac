// Finds what differs between two versions of a list: a text's lines, its words, or a note's blocks.
// Offsets in text count UTF-16 units, and none lies inside a surrogate pair.

/** The text from `start` to `endA` became the text from `start` to `endB`. */
export interface Span {
  start: number;
  endA: number;
  endB: number;
}

/** The items `from` to `to` of the first version became `start` to `end` of the second. */
export interface Hunk {
  from: number;
  to: number;
  start: number;
  end: number;
}

/** The one range that holds every difference; undefined when the texts are equal. */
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

const isHighSurrogate = (unit: number): boolean => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number): boolean => unit >= 0xdc00 && unit <= 0xdfff;

/** The ranges that differ. An item that was only partly changed gets a range of its own. */
export function changedItems(a: readonly string[], b: readonly string[]): Hunk[] {
  const aligned = alignItems(a, b);
  return hunksOf(a, b, aligned).concat(
    [...aligned].flatMap(([at, start]) =>
      a[at] === b[start] ? [] : { from: at, to: at + 1, start, end: start + 1 },
    ),
  );
}

/**
 * Finds for each item of `a` the item of `b` that it has become, in order: an equal one, or one
 * that shares many of its words. Where `canBecome` says no, the old item counts as deleted and the
 * new one as added.
 */
export function alignItems(
  a: readonly string[],
  b: readonly string[],
  canBecome: (aAt: number, bAt: number) => boolean = () => true,
): Map<number, number> {
  // Empty lines all look the same, so they can't show which lines belong together.
  const aligned = matchItems(a, b, (item) => /\S/.test(item));
  // Next, lines with the same words that differ only in punctuation or marks.
  for (const { from, to, start, end } of hunksOf(a, b, aligned)) {
    // One line that became one line is matched below without looking at its words.
    if ((to - from) * (end - start) < 2) continue;
    const pairs = matchItems(a.slice(from, to).map(onlyWords), b.slice(start, end).map(onlyWords));
    for (const [row, column] of pairs) {
      if (canBecome(from + row, start + column)) aligned.set(from + row, start + column);
    }
  }
  for (const { from, to, start, end } of hunksOf(a, b, aligned)) {
    const [rows, columns] = [to - from, end - start];
    if (rows * columns < 2 || rows * columns > MAX_PAIRS) continue;
    const wordsOfA = a.slice(from, to).map(wordsIn);
    const wordsOfB = b.slice(start, end).map(wordsIn);
    const pairs = bestPairs(rows, columns, (row, column) =>
      canBecome(from + row, start + column) ? likeness(wordsOfA[row]!, wordsOfB[column]!) : 0,
    );
    for (const [row, column] of pairs) aligned.set(from + row, start + column);
  }
  // What is left has changed too much to recognise. If both sides have the same number of lines,
  // they are matched in order.
  for (const { from, to, start, end } of hunksOf(a, b, aligned)) {
    if (to - from !== end - start) continue;
    for (let at = 0; at < to - from; at++) {
      if (canBecome(from + at, start + at)) aligned.set(from + at, start + at);
    }
  }
  return aligned;
}

/** With more pairs than this, lines aren't compared by their words. */
const MAX_PAIRS = 10_000;

export const WORD = /[\p{L}\p{M}\p{N}]+/gu;

export const onlyWords = (text: string): string => text.match(WORD)?.join(" ") ?? "";

type Words = ReadonlyMap<string, number>;

function wordsIn(text: string): Words {
  const words = new Map<string, number>();
  for (const [word] of text.matchAll(WORD)) {
    words.set(word, (words.get(word) ?? 0) + 1);
  }
  return words;
}

/** From 0 to 1, by the length of the words that both have. A small likeness counts as 0. */
function likeness(a: Words, b: Words): number {
  let common = 0;
  let all = 0;
  for (const [word, count] of a) {
    common += 2 * word.length * Math.min(count, b.get(word) ?? 0);
    all += word.length * count;
  }
  for (const [word, count] of b) all += word.length * count;
  return all && common / all > 0.3 ? common / all : 0;
}

/** The matching pairs, in order on both sides, with the greatest likeness in total. */
function bestPairs(
  rows: number,
  columns: number,
  likenessOf: (row: number, column: number) => number,
): Pair[] {
  /** For each row and column: the best total for the items from there on. */
  const best = Array.from({ length: rows + 1 }, () => new Float64Array(columns + 1));
  const alike = Array.from({ length: rows }, () => new Float64Array(columns));
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      const value = (alike[row]![column] = likenessOf(row, column));
      best[row]![column] = Math.max(
        best[row + 1]![column]!,
        best[row]![column + 1]!,
        value && value + best[row + 1]![column + 1]!,
      );
    }
  }
  const pairs: Pair[] = [];
  for (let row = 0, column = 0; row < rows && column < columns;) {
    const value = best[row]![column]!;
    if (value === best[row + 1]![column]) row++;
    else if (value === best[row]![column + 1]) column++;
    else pairs.push([row++, column++]);
  }
  return pairs;
}

/** Letters that form words, except in languages without spaces: a sentence would be one word. */
const LETTER = String.raw`[[\p{L}\p{M}\p{N}]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]]`;
export const ENDS_IN_WORD = new RegExp(`${LETTER}$`, "v");
export const STARTS_IN_WORD = new RegExp(`^${LETTER}`, "v");
/** The length is limited, as a very long word would be too much for the pattern. */
export const WORDS = new RegExp(`(?:${LETTER}|_){1,1000}|[^]`, "gv");
const BLANK = /^\s$/;

/** Whether the texts before and after a place form one word there. */
export const isWithinWord = (before: string, after: string): boolean =>
  // Two characters are enough; with more, the pattern would search the whole text.
  ENDS_IN_WORD.test(before.slice(-2)) && STARTS_IN_WORD.test(after);

/** The length of the word that the text begins with; 0 when it begins with another character. */
export const firstWordLength = (text: string): number =>
  STARTS_IN_WORD.test(text) ? text.match(WORDS)![0].length : 0;

/** These change only as a whole: addresses, links to notes, prices, times, days, joined emoji. */
const WHOLES =
  /(?<![\w.+-])[\w.+-]{1,64}@[\w.-]{1,255}\w|(?:https?:\/\/|data:)[^\s()<>]{1,2000}|\[\[[^[\]\n]{1,500}\]\]|\d+(?:[.,:/ -]\d+)*|\p{RI}{2}|\p{ExtPict}(?:\p{EMod}|\u{FE0F}|\u{200D}\p{ExtPict})*/gu;

/** How far around a difference the text is searched for such things. None is longer. */
const NEARBY = 1000;

/** Found word by word, then narrowed to letters, except in things that change as a whole. */
export function changedLetters(a: string, b: string): Hunk[] {
  const span = textSpan(a, b);
  if (!span) return [];
  const skipped = Math.max(0, span.start - NEARBY);
  const hunks = changedNearby(
    a.slice(skipped, span.endA + NEARBY),
    b.slice(skipped, span.endB + NEARBY),
  );
  return hunks.map(({ from, to, start, end }) => ({
    from: from + skipped,
    to: to + skipped,
    start: start + skipped,
    end: end + skipped,
  }));
}

function changedNearby(a: string, b: string): Hunk[] {
  const found = differingLetters(a, b);
  const [beyondA, beyondB] = [a, b].map(wholesIn);
  const hunks: Hunk[] = [];
  for (const { from, to, start, end } of found) {
    const [inA, inB] = [beyondA!(from, to), beyondB!(start, end)];
    const before = Math.max(inA.before, inB.before);
    const after = Math.max(inA.after, inB.after);
    const hunk = { from: from - before, to: to + after, start: start - before, end: end + after };
    const last = hunks.at(-1);
    if (last && (hunk.from < last.to || hunk.start < last.end)) {
      Object.assign(last, { to: hunk.to, end: hunk.end });
    } else {
      hunks.push(hunk);
    }
  }
  return hunks;
}

/** How far a range must grow to cut nothing in half. Ranges must be asked for in order. */
function wholesIn(text: string) {
  const wholes = Array.from(text.matchAll(WHOLES), ({ index, 0: { length } }) => {
    return { start: index, end: index + length };
  });
  let next = 0;
  return (from: number, to: number) => {
    while (next < wholes.length && wholes[next]!.end <= from) next++;
    let [before, after] = [0, 0];
    for (let at = next; at < wholes.length && wholes[at]!.start < to; at++) {
      before = Math.max(before, from - wholes[at]!.start);
      after = Math.max(after, wholes[at]!.end - to);
    }
    return { before, after };
  };
}

function differingLetters(a: string, b: string): Hunk[] {
  const wordsOfA = a.match(WORDS) ?? [];
  const wordsOfB = b.match(WORDS) ?? [];
  const [atA, atB] = [offsetsOf(wordsOfA), offsetsOf(wordsOfB)];
  const matches = matchItems(wordsOfA, wordsOfB, (word) => !BLANK.test(word));
  return hunksOf(wordsOfA, wordsOfB, matches).flatMap((hunk) => {
    const from = atA[hunk.from]!;
    const start = atB[hunk.start]!;
    const span = textSpan(a.slice(from, atA[hunk.to]), b.slice(start, atB[hunk.end]));
    if (!span) return [];
    return {
      from: from + span.start,
      to: from + span.endA,
      start: start + span.start,
      end: start + span.endB,
    };
  });
}

/** Where each item begins in the joined text, and finally where the last one ends. */
export function offsetsOf(items: readonly string[]): number[] {
  const offsets = [0];
  for (const item of items) offsets.push(offsets.at(-1)! + item.length);
  return offsets;
}

function hunksOf(
  a: readonly string[],
  b: readonly string[],
  matches: ReadonlyMap<number, number>,
): Hunk[] {
  const hunks: Hunk[] = [];
  let from = 0;
  let start = 0;
  for (let to = 0; to <= a.length; to++) {
    const end = to === a.length ? b.length : matches.get(to);
    if (end === undefined) continue;
    if (to > from || end > start) hunks.push({ from, to, start, end });
    from = to + 1;
    start = end + 1;
  }
  return hunks;
}

/** Finds for each item of `a` the equal item of `b`, in order. Changed items have none. */
export function matchItems<Item>(
  a: readonly Item[],
  b: readonly Item[],
  isAnchor: (item: Item) => boolean = () => true,
): Map<number, number> {
  const matches = new Map<number, number>();
  const match = (aFrom: number, aTo: number, bFrom: number, bTo: number) => {
    while (aFrom < aTo && bFrom < bTo && a[aFrom] === b[bFrom]) matches.set(aFrom++, bFrom++);
    while (aFrom < aTo && bFrom < bTo && a[aTo - 1] === b[bTo - 1]) matches.set(--aTo, --bTo);
    if (aFrom === aTo || bFrom === bTo) return;
    const single = itemsOnlyOnce(a, aFrom, aTo, b, bFrom, bTo);
    const anchors = longestRise(single.filter(([at]) => isAnchor(a[at]!)));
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

/** Items that occur only once in each part, so they are sure to be the same ones. */
function itemsOnlyOnce<Item>(
  a: readonly Item[],
  aFrom: number,
  aTo: number,
  b: readonly Item[],
  bFrom: number,
  bTo: number,
): Pair[] {
  const places = new Map<Item, { a: number[]; b: number[] }>();
  for (let at = aFrom; at < aTo; at++) {
    const known = places.get(a[at]!);
    if (known) known.a.push(at);
    else places.set(a[at]!, { a: [at], b: [] });
  }
  for (let at = bFrom; at < bTo; at++) places.get(b[at]!)?.b.push(at);
  return [...places.values()].flatMap((item) =>
    item.a.length === 1 && item.b.length === 1 ? [[item.a[0]!, item.b[0]!] as const] : [],
  );
}

/** The most pairs that are in order on both sides. */
export function longestRise(pairs: readonly Pair[]): Pair[] {
  interface Link {
    pair: Pair;
    before: Link | undefined;
  }
  /** For each length, the chain whose last pair has the lowest place. */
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
