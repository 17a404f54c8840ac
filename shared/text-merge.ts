// Merges what others have written into a text that was changed here as well. No word that either
// side has written is lost, and letters typed here stay right after the ones before them. What only
// one side changed comes from that side. Where both rewrote the same words, both versions of the
// line stay. The host and the editors use the same rules.

import { numbersIn, withoutNumbers } from "./list-numbers.ts";
import { LongAddresses } from "./long-addresses.ts";
import { mergeUnpadded } from "./table-padding.ts";
import {
  changedItems,
  changedLetters,
  ENDS_IN_WORD,
  isWithinWord,
  offsetsOf,
  onlyWords,
  STARTS_IN_WORD,
  WORD,
  type Hunk,
} from "./text-diff.ts";

export interface TextChange {
  from: number;
  to: number;
  insert: string;
}

export interface MergeResult {
  text: string;
  /** The changes that turn the current text into `text`, in order; no two of them touch. */
  changes: TextChange[];
  /** Whether the text still contains edits that were made here. */
  kept: boolean;
}

type Three<Text = string> = [Text, Text, Text];

/** Undefined when there is nothing to change. Without a base the incoming text wins whole. */
export function mergeText(
  base: string | undefined,
  current: string,
  incoming: string,
): MergeResult | undefined {
  if (base === incoming || current === incoming) return undefined;
  const mine = withoutNumbers(current);
  const [was, their] = [base ?? current, incoming].map((text) => withoutNumbers(text).text);
  const found = incomingChanges(was!, mine.text, their!);
  const changes = withNumbers(mine, found);
  if (!changes.length) return undefined;
  const text = withChanges(current, changes);
  return { text, changes, kept: text !== incoming };
}

/** Merges lines whose list numbers were taken out and will be put back later. */
export function mergeBare(base: string, current: string, incoming: string): string {
  if (base === incoming || current === incoming) return current;
  return withChanges(current, incomingChanges(base, current, incoming));
}

/** The merged changes for the text with its list numbers, which count anew where they must. */
function withNumbers(
  { text, taken }: ReturnType<typeof withoutNumbers>,
  found: TextChange[],
): TextChange[] {
  if (!found.length) return found;
  const merged = numbersIn(withChanges(text, found));
  if (!taken.length && !merged.length) return found;

  const changes: TextChange[] = [];
  /** By how much places differ in the text with numbers, and in the merged one. */
  let toText = 0;
  let toMerged = 0;
  let nextTaken = 0;
  let nextMerged = 0;
  const keepUpTo = (end: number) => {
    for (let one = taken[nextTaken]; one && one.at < end; one = taken[++nextTaken]) {
      const { number } = merged[nextMerged++]!;
      const from = one.at + toText;
      if (number !== one.number) {
        addTo(changes, { from, to: from + one.number.length, insert: number });
      }
      toText += one.number.length - one.length;
    }
  };
  for (const { from, to, insert } of found) {
    keepUpTo(from);
    const start = from + toText;
    for (let one = taken[nextTaken]; one && one.at < to; one = taken[++nextTaken]) {
      toText += one.number.length - one.length;
    }
    let written = "";
    let done = 0;
    const begin = from + toMerged;
    for (
      let one = merged[nextMerged];
      one && one.at < begin + insert.length;
      one = merged[++nextMerged]
    ) {
      written += insert.slice(done, one.at - begin) + one.number;
      done = one.at - begin + one.length;
    }
    addTo(changes, { from: start, to: to + toText, insert: written + insert.slice(done) });
    toMerged += insert.length - (to - from);
  }
  keepUpTo(text.length);
  return changes;
}

/** Adds a change; if it touches the last one, the two become one. */
function addTo(changes: TextChange[], change: TextChange): void {
  const last = changes.at(-1);
  if (last?.to !== change.from) changes.push(change);
  else Object.assign(last, { to: change.to, insert: last.insert + change.insert });
}

/** Where both rewrote the same place, the other side's words come first. */
export function mergeKeepingAll(base: string, mine: string, theirs: string): string {
  if (base === theirs || mine === theirs) return mine;
  const addresses = new LongAddresses();
  const texts = [base, theirs, mine].map((text) => addresses.shorten(text)) as Three;
  const merge = (was: string, their: string, my: string) => mergeText(was, my, their)?.text ?? my;
  return addresses.restore(mergeUnpadded(texts, merge));
}

function withChanges(text: string, changes: readonly TextChange[]): string {
  let result = "";
  let done = 0;
  for (const { from, to, insert } of changes) {
    result += text.slice(done, from) + insert;
    done = to;
  }
  return result + text.slice(done);
}

/**
 * In here a line break belongs to the line after it, and the first line gets one too. So a new line
 * is added at the end of the one before it, and a cursor at the start of a line stays there.
 */
function incomingChanges(base: string, mine: string, theirs: string): TextChange[] {
  const [was, my, their] = [base, mine, theirs].map((text) =>
    text.split("\n").map((line) => `\n${line}`),
  ) as Three<string[]>;
  const changes = mergePieces(was, my, their, mergeLines);
  return changes.map((change) => withoutFirstEnding(change, mine.length));
}

type Merge = (was: string, my: string, their: string) => TextChange[];

/** Merges piece by piece: the lines of a text, or the sentences of one line. */
function mergePieces(was: string[], my: string[], their: string[], merge: Merge): TextChange[] {
  const hunksOf = (before: string[], now: string[]) => {
    const hunks = changedItems(before, now);
    if (merge !== mergeLines) return hunks;
    return withBrokenLines(hunks, before, now).flatMap((hunk) => withoutOthers(hunk, before));
  };
  const myOffsets = offsetsOf(my);
  const myLines = followLines(hunksOf(was, my));
  const theirLines = followLines(hunksOf(was, their));

  const changes: TextChange[] = [];
  for (const { from, to } of changedPlaces([...myLines.hunks, ...theirLines.hunks])) {
    const here = myLines.rangeOf(from, to);
    const there = theirLines.rangeOf(from, to);
    const offset = myOffsets[here.start]!;
    const found = merge(
      was.slice(from, to).join(""),
      my.slice(here.start, here.end).join(""),
      their.slice(there.start, there.end).join(""),
    );
    for (const change of found) {
      addTo(changes, { ...change, from: change.from + offset, to: change.to + offset });
    }
  }
  return changes;
}

/** The actual text has no line break before its first line, so places at its start move by one. */
function withoutFirstEnding({ from, to, insert }: TextChange, length: number): TextChange {
  if (from > 0) return { from: from - 1, to: to - 1, insert };
  const isToEnd = to > length;
  const ending = insert && !isToEnd ? "\n" : "";
  return { from: 0, to: Math.min(to, length), insert: insert.slice(1) + ending };
}

interface Place {
  from: number;
  to: number;
}

const byPlace = (a: Place, b: Place): number => a.from - b.from || a.to - b.to;

/** The places where either side has changed something. Changes that touch are one place. */
function changedPlaces(hunks: Hunk[]): Place[] {
  const places: Place[] = [];
  for (const { from, to } of hunks.sort(byPlace)) {
    const last = places.at(-1);
    const isSameSpot = last?.from === from && last.to === to;
    if (last && (from < last.to || isSameSpot)) last.to = Math.max(last.to, to);
    else places.push({ from, to });
  }
  return places;
}

/** One change for a split or joined line, so others' words in either half find their place. */
function withBrokenLines(hunks: Hunk[], was: string[], now: string[]): Hunk[] {
  // A line with the same words and other marks around them is no half of a split line.
  const hasItsWords = ({ from, to, start, end }: Hunk) =>
    to - from === 1 && end - start === 1 && onlyWords(was[from]!) === onlyWords(now[start]!);
  const joined: Hunk[] = [];
  for (const hunk of hunks.sort(byPlace)) {
    // The line may have become either half, or the other half is new text.
    const before = [joined.at(-1), joined.at(-2)];
    const at = before.findIndex((first, place) => {
      const next = place ? before[0]! : hunk;
      if (!first || first.to !== next.from || first.end !== next.start) return false;
      if (place && (next.to !== hunk.from || next.end !== hunk.start)) return false;
      // If the number of lines is unchanged, as in the rows of a table, each was changed by itself.
      if (hunk.to - first.from === hunk.end - first.start) return false;
      if (hasItsWords(first) || hasItsWords(hunk)) return false;
      return haveSameEnds(was.slice(first.from, hunk.to), now.slice(first.start, hunk.end));
    });
    const first = before[at];
    if (first) joined.length -= at + 1;
    joined.push(first ? { ...first, to: hunk.to, end: hunk.end } : hunk);
  }
  return joined;
}

/**
 * When several lines were deleted at once, only those come back in which others have written. The
 * empty lines between paragraphs go with them; a table or a block of code stays whole.
 */
function withoutOthers(hunk: Hunk, was: string[]): Hunk[] {
  const { from, to, start, end } = hunk;
  const lines = was.slice(from, to);
  if (start < end || lines.some((line) => /^\s*(?:\||```|~~~|\$\$)/.test(line))) return [hunk];
  const isBlank = (at: number) => !/\S/.test(was[at]!);
  const begins = lines
    .keys()
    .map((at) => from + at)
    .filter((at) => at === from || !isBlank(isBlank(from) ? at - 1 : at))
    .toArray();
  return begins.map((at, index) => ({ from: at, to: begins[index + 1] ?? to, start, end }));
}

export function haveSameEnds(a: readonly string[], b: readonly string[]): boolean {
  const [wordsOfA, wordsOfB] = [a, b].map((lines) => lines.join("\n").match(WORD) ?? []);
  return (
    wordsOfA!.length > 1 && wordsOfA![0] === wordsOfB![0] && wordsOfA!.at(-1) === wordsOfB!.at(-1)
  );
}

/** Finds where places of the old text are in the new one. Places must be asked for in order. */
function followLines(changed: Hunk[]) {
  const hunks = changed.sort(byPlace);
  let next = 0;
  let growth = 0;
  return {
    hunks,
    rangeOf(from: number, to: number): { start: number; end: number } {
      const start = from + growth;
      for (let hunk = hunks[next]; hunk; hunk = hunks[++next]) {
        if (hunk.to > to || (hunk.from === to && from < to)) break;
        growth += hunk.end - hunk.start - (hunk.to - hunk.from);
      }
      return { start, end: to + growth };
    },
  };
}

function mergeLines(was: string, my: string, their: string): TextChange[] {
  const sentences = [was, my, their].map(sentencesOf) as Three<string[]>;
  // In a long paragraph that both have reworded somewhere, only the sentence in dispute is kept
  // twice. Very long sentences aren't compared letter by letter, as that would take too long.
  return sentences.every(({ length }) => length > 2) &&
    (was.length > LONG_LINE || !(mergeLetters(was, my, their) ?? mergeAfterMarks(was, my, their)))
    ? mergePieces(...sentences, mergeSentences)
    : mergePlace(was, my, their);
}

/**
 * The marks before a line, then its sentences with the spaces after them. Empty for several lines.
 */
function sentencesOf(line: string): string[] {
  const [mark] = LINE_START.exec(line) ?? [""];
  if (line.includes("\n", 1)) return [];
  return [mark, ...line.slice(mark.length).split(SENTENCE_START)];
}

export const LONG_LINE = 10_000;
const LINE_START = /^\n\s*(?:(?:[-*+>]|#+|\S{1,9}[.)]) +(?:\[[ xX]\] +)?)*/;
export const SENTENCE_START = /(?<=[.!?…]["”’)]* +)(?=\S)/;

function mergeSentences(was: string, my: string, their: string): TextChange[] {
  return mergePlace(was, my, their).map((change) => {
    const isWhole = change.from === 0 && change.to === 0 && change.insert === their;
    return isWhole && my && /\S$/.test(their) ? { ...change, insert: `${their} ` } : change;
  });
}

function mergePlace(was: string, my: string, their: string): TextChange[] {
  if (their === was || my === their) return [];
  // They deleted what was changed here, so it stays.
  if (!their && my !== was) return [];
  if (!my) return [{ from: 0, to: 0, insert: their }];

  const changes = mergeLetters(was, my, their) ?? mergeAfterMarks(was, my, their);
  if (changes) return changes;
  const holds = (whole: string, part: string) =>
    whole.startsWith(part) && !(part.startsWith(was) && endsWithinWord(part, whole));
  if (holds(my, their)) return [];
  if (holds(their, my)) {
    return [{ from: my.length, to: my.length, insert: their.slice(my.length) }];
  }
  return [{ from: 0, to: 0, insert: their }];
}

const LINE_MARKS = /^\n\s*(?:(?:[-*+>]|#+|\u{10FFFD}[.)]) +(?:\[[ xX]\] +)?)*(?:&#x20;)?/u;

/** Both may have changed the kind of a line, as to a heading. It stays one line of one kind. */
function mergeAfterMarks(...texts: Three) {
  const marks = texts.map((text) => LINE_MARKS.exec(text)?.[0] ?? "") as Three;
  const rests = texts.map((text, at) => text.slice(marks[at]!.length)) as Three;
  if (marks.includes("") || rests.some((rest) => rest.includes("\n"))) return undefined;
  // A number that doesn't count up may be a word, such as a year. No mark may replace it.
  if (rests.some((rest) => /^\d+[.)](?!\S)/.test(rest))) return undefined;
  // If no word is left from before, it may be another line, which must not get this one's tick.
  const [was, my, their] = rests.map((rest) => new Set(rest.match(WORD)));
  if (was!.intersection(my!).isDisjointFrom(their!)) return undefined;
  const changes = mergeLetters(...rests);
  if (!changes) return undefined;

  const [before, mine, theirs] = marks;
  const lead = weightOf(theirs, before) - weightOf(mine, before);
  const isTheirs = lead ? lead > 0 : isLonger(theirs, mine);
  return [
    ...(isTheirs ? [{ from: 1, to: mine.length, insert: theirs.slice(1) }] : []),
    ...changes.map(({ from, to, insert }) => {
      return { from: from + mine.length, to: to + mine.length, insert };
    }),
  ];
}

/** A tick counts most, then a new empty box. Another bullet is only an editor's habit. */
function weightOf(marks: string, before: string): number {
  const [box, boxBefore] = [marks, before].map((text) => /\[(.)\]/.exec(text)?.[1]?.toLowerCase());
  if (box && box !== boxBefore) return box === "x" ? 3 : 2;
  return marks.replace(/[*+]/g, "-") === before.replace(/[*+]/g, "-") ? 0 : 1;
}

/** Undefined when both have rewritten the same words. */
function mergeLetters(was: string, my: string, their: string): TextChange[] | undefined {
  const changes = bringIn(was, my, their) ?? bringInMirrored(was, my, their);
  return changes && !mixesFigures(was, my, their, withChanges(my, changes)) ? changes : undefined;
}

const FIGURES = /(?<![\p{L}\d])\d+(?:[.,:]\d+)*/gu;

/**
 * Whether the merged text has amounts that nobody has written: "€60" and "120" must not become "12060",
 * nor "3 x 50 mg" and "2 x 100 mg" a dose of "3 x 100 mg".
 */
function mixesFigures(...texts: [was: string, my: string, their: string, merged: string]): boolean {
  const [before, mine, theirs, now] = texts.map((text): string[] => text.match(FIGURES) ?? []);
  const known = [...before!, ...mine!, ...theirs!];
  if (!now!.every((figure) => known.includes(figure))) return true;
  // Both may add words with a number, and the cells of a table have nothing to do with each other.
  if (!before!.length || /^\s*\|/.test(texts[0])) return false;
  return ![mine, theirs].some((figures) => String(figures) === String(now));
}

/**
 * If their changes find no place in this text, mine may find one in theirs: for instance words that
 * they wrote among those deleted here.
 */
function bringInMirrored(was: string, my: string, their: string): TextChange[] | undefined {
  const mirrored = bringIn(was, their, my);
  return mirrored && editsOf(my, withChanges(their, mirrored));
}

const editsOf = (was: string, text: string): Edit[] =>
  changedLetters(was, text).map(({ from, to, start, end }) => ({
    from,
    to,
    insert: text.slice(start, end),
  }));

function bringIn(was: string, my: string, their: string): TextChange[] | undefined {
  const myEdits = editsOf(was, my);
  const edits = editsOf(was, their);
  // Bold or similar marks around words that the other side has deleted aren't needed any more.
  if (marksOfDeleted(myEdits, edits).length) return undefined;
  const needless = marksOfDeleted(edits, myEdits);
  const needed = edits.filter((edit) => !needless.includes(edit));
  const { theirs: theirEdits, left } = joinMarks(myEdits, needed);
  // One side deletes a space, the other writes on after it: the words need it between them.
  const isNeeded = ({ from, to, insert }: Edit, others: Edit[]) =>
    !insert &&
    !/\S/.test(was.slice(from, to)) &&
    others.some((one) => one.from === to && one.insert);
  const undone = [...left, ...myEdits.filter((mine) => isNeeded(mine, theirEdits))];
  const changes: TextChange[] = undone.map((mine) => {
    const before = myEdits.slice(0, myEdits.indexOf(mine));
    const from = before.reduce((at, edit) => at + growthOf(edit), mine.from);
    return { from, to: from + mine.insert.length, insert: was.slice(mine.from, mine.to) };
  });
  for (const theirs of theirEdits) {
    if (isNeeded(theirs, myEdits)) continue;
    const inTheWay = myEdits.filter((mine) => collide(was, mine, theirs));
    if (inTheWay.length) {
      // They deleted words in which somebody has written here, so the words stay.
      if (!theirs.insert || inTheWay.every((mine) => goesBeyond(mine, theirs))) continue;
      return undefined;
    }

    let { from } = theirs;
    let isThere = false;
    for (const mine of myEdits) {
      if (mine.to > theirs.from) break;
      if (mine.from === theirs.to) {
        if (isRoomForWords(was, mine, theirs)) break;
        // This is an earlier version of what was typed here, coming back from another device.
        isThere = mine.insert.startsWith(theirs.insert) && !isOwnWord(was, mine, theirs);
        if (!isThere && areMarks(mine, theirs)) {
          // The mark of a whole line comes before a mark of its words.
          const [isMyLine, isTheirLine] = [mine, theirs].map(({ insert }) => /\s$/.test(insert));
          if (isTheirLine && !isMyLine) break;
          if (isMyLine && !isTheirLine) {
            from += growthOf(mine);
            continue;
          }
          if (isLonger(theirs.insert, mine.insert)) {
            changes.push({ from, to: from + mine.insert.length, insert: theirs.insert });
          }
          isThere = true;
          break;
        }
        if (isThere) break;
        if (areOneWord(was, mine, theirs)) return undefined;
        if (!goesOn(was, mine, theirs)) break;
        // Both have typed on after the same space, so their words need one of their own.
        if (isWithinWord(mine.insert, theirs.insert)) theirs.insert = ` ${theirs.insert}`;
      }
      from += growthOf(mine);
    }
    if (!isThere) changes.push({ from, to: from + theirs.to - theirs.from, insert: theirs.insert });
  }
  return changes.sort(byPlace);
}

const growthOf = ({ from, to, insert }: Edit): number => insert.length - (to - from);

/**
 * When both have set overlapping words in bold (or another style), all of them become bold. Returns
 * which of their edits are still to be made, and which of my marks are now inside and must go.
 */
function joinMarks(mine: Edit[], theirs: Edit[]): { theirs: Edit[]; left: Edit[] } {
  const done = new Set<Edit>();
  for (const [myStart, myEnd] of markedRanges(mine)) {
    for (const [start, end] of markedRanges(theirs)) {
      if (start.insert !== myStart.insert) continue;
      if (start.from >= myEnd.from || end.from <= myStart.from) continue;
      done.add(start.from < myStart.from ? myStart : start);
      done.add(end.from > myEnd.from ? myEnd : end);
    }
  }
  return {
    theirs: theirs.filter((edit) => !done.has(edit)),
    left: mine.filter((edit) => done.has(edit)),
  };
}

const marksOfDeleted = (edits: Edit[], others: Edit[]): Edit[] =>
  markedRanges(edits)
    .filter(([start, end]) =>
      others.some(({ from, to, insert }) => !insert && from <= start.from && end.from <= to),
    )
    .flat();

function markedRanges(edits: Edit[]): [start: Edit, end: Edit][] {
  const marks = edits.filter(
    ({ from, to, insert }) => from === to && /^(?:[*_]{1,3}|~~|`)$/.test(insert),
  );
  const ranges: [Edit, Edit][] = [];
  for (let at = 0; at + 1 < marks.length; at++) {
    const [start, end] = [marks[at]!, marks[at + 1]!];
    if (start.insert === end.insert) {
      ranges.push([start, end]);
      at++;
    }
  }
  return ranges;
}

/** An edit, with its places counted in the version that both sides started from. */
type Edit = TextChange;

/** Whether their edit is the same as mine, or an earlier version of it that comes back. */
const goesBeyond = (mine: Edit, theirs: Edit): boolean =>
  mine.from === theirs.from && mine.to === theirs.to && mine.insert.startsWith(theirs.insert);

/** Somebody else's "Butter" is not the beginning of the "Buttermilk" that was typed here. */
const isOwnWord = (was: string, mine: Edit, theirs: Edit): boolean =>
  endsWithinWord(theirs.insert, mine.insert) &&
  (/\s/.test(theirs.insert) || !ENDS_IN_WORD.test(letterBefore(was, theirs.from)));

const endsWithinWord = (part: string, whole: string): boolean =>
  isWithinWord(part, whole.slice(part.length));

/** A space or an empty item is room for their next word. It would run into mine there. */
const isRoomForWords = (was: string, mine: Edit, theirs: Edit): boolean =>
  /^(?:\n|$)/.test(was.slice(theirs.from)) &&
  /^\s[^\p{L}\p{N}]*$/u.test(theirs.insert) &&
  mine.insert.startsWith(theirs.insert) &&
  /^ ?[\p{L}\p{N}]/u.test(mine.insert.slice(theirs.insert.length));

/** Whether two edits change the same words. */
function collide(was: string, a: Edit, b: Edit): boolean {
  if (a.from < b.to && b.from < a.to) return true;
  const [first, second] = a.to <= b.from ? [a, b] : [b, a];
  if (first.to !== second.from || (first.from === first.to && second.from === second.to)) {
    return false;
  }
  // Both write where only a line break was between them, so their lines would run into each other.
  const between = was.slice(first.from, first.to) + was.slice(second.from, second.to);
  if (/\n/.test(between) && /\S$/.test(first.insert) && /^\S/.test(second.insert)) return true;
  // One edit removes letters, the other adds some to the same word.
  const before = first.from < first.to ? was.slice(first.from, first.to) : first.insert;
  const after = second.from < second.to ? was.slice(second.from, second.to) : second.insert;
  return isWithinWord(before, after);
}

/** Two characters are enough; with more, the patterns would search the whole text. */
const letterBefore = (text: string, at: number): string => text.slice(Math.max(0, at - 2), at);

/** An empty line or item. The live editor writes no space after the mark of an empty item. */
const ONLY_MARKS = /^[ \t>]*(?:(?:[-*+]|[\d\u{10FFFD}]+[.)])(?: +\[[ xX]\])?|#+)?\s*$/u;

/** Whether words written at one place, where nothing followed, would run into each other. */
function areOneWord(was: string, mine: Edit, theirs: Edit): boolean {
  const [before, after] = [letterBefore(was, mine.from), was.slice(mine.from)];
  if (!theirs.insert || STARTS_IN_WORD.test(after)) return false;
  const isEmptyCell = /\|\s*$/.test(before) && /^[^\S\n]*\|/.test(after);
  const line = was.slice(was.lastIndexOf("\n", mine.from - 1) + 1, mine.from);
  const isEmpty = isEmptyCell || (ONLY_MARKS.test(line) && /^(?:\n|$)/.test(after));
  return [mine.insert, theirs.insert].every((insert) =>
    isEmpty ? !insert.startsWith("\n") && /\S/.test(insert) : isWithinWord(before, insert),
  );
}

/** Whether both only add markdown marks. Keeping both would give a style that neither meant. */
const areMarks = (...edits: Edit[]): boolean =>
  edits.every(
    ({ from, to, insert }) => from === to && /^(?:[#>*_~`+-]|\[[ x]\]|[^\S\n])+$/.test(insert),
  );

/** Chooses between two marks, so that both sides choose the same one. */
const isLonger = (one: string, other: string): boolean =>
  one.length === other.length ? one > other : one.length > other.length;

/** Whether the words typed here continue what stood before them: nothing may come between. */
function goesOn(was: string, mine: Edit, theirs: Edit): boolean {
  const before = letterBefore(was, mine.from);
  const isAtLineEnd = /[^\n]$/.test(before) && /^(?:\n|$)/.test(was.slice(mine.from));
  const [isMyWord, isTheirWord] = [mine, theirs].map(({ insert }) =>
    isAtLineEnd ? STARTS_IN_WORD.test(insert) : isWithinWord(before, insert),
  );
  return isMyWord === isTheirWord ? isAtLineEnd && !mine.insert.startsWith("\n") : isMyWord!;
}
