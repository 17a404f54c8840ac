// Merges two versions of a text by lines and words. If both have replaced the same words, both new
// texts stay.

import { withNumbers, withoutNumbers } from "../../../shared/list-numbers.ts";
import { alignItems, matchItems, WORDS } from "../../../shared/text-diff.ts";
import { mergeUnpadded } from "../../../shared/table-padding.ts";
import { LONG_LINE, mergeBare, mergeText, SENTENCE_START } from "../../../shared/text-merge.ts";

export function mergeBodies(base: string, one: string, other: string): string {
  if (one === other || other === base) return one;
  if (one === base) return other;
  return mergeUnpadded([base, one, other], mergeChanged);
}

function mergeChanged(base: string, one: string, other: string): string {
  const [was, here, there] = [base, one, other].map(bare) as [string, string, string];
  const ways = [
    () => mergeMoved(was, here, there),
    () => joined(base, one, other),
    () => joined(base, one, withoutTwins(was, here, there)),
    () => joined(agreedBase(was, here, there), one, other),
    // In the other order, "Butter" would count as the other side's "Buttermilk", half typed.
    () => joined(base, other, one),
  ];
  let best = one;
  let least = Infinity;
  for (const way of ways) {
    const merged = way();
    if (merged === undefined) continue;
    const faults = faultsOf(bare(merged), was, here, there);
    if (faults < least) [best, least] = [merged, faults];
    if (faults === 0) break;
  }
  return best;
}

const joined = (base: string, one: string, other: string): string =>
  mergeText(base, one, other)?.text ?? one;

/** A moved line stays only in its new place, with all changes. Undefined if no line was moved. */
function mergeMoved(was: string, here: string, there: string): string | undefined {
  const sides = [was, here, there].map((text) => text.split("\n")) as [
    string[],
    string[],
    string[],
  ];
  const [before, mine, theirs] = sides;
  const isMovedHere = takeAlong(before, mine, theirs);
  const isMovedThere = takeAlong(before, theirs, mine);
  if (!isMovedHere && !isMovedThere) return undefined;
  const [base, one, other] = sides.map((lines) => withNumbers(lines.join("\n")));
  return joined(base!, one!, other!);
}

/** Keeps moved lines only where `mover` has put them, with the changes of both sides. */
function takeAlong(before: string[], mover: string[], other: string[]): boolean {
  const still = matchItems(before, mover, (line) => /\S/.test(line));
  const stays = alignItems(before, mover);
  const known = new Set(still.values());
  const added = [...mover.entries()]
    .filter(([to]) => !known.has(to))
    .map(([to, line]) => ({ to, line: unticked(line) }));
  const moved = [...placesOfSingle(before)].flatMap(([line, at]) => {
    if (still.has(at) || !/[\p{L}\p{N}]/u.test(line)) return [];
    const words = unticked(line);
    // The line may also have been ticked or continued.
    const [place, ...more] = added.filter((one) => one.line.startsWith(words));
    return !place || more.length || stays.get(at) === place.to ? [] : [{ at, to: place.to }];
  });
  if (!moved.length) return false;
  const became = alignItems(before, other);
  /** Moved lines by their place on the other side. */
  const taken = new Map<number, { at: number; to: number }>();
  for (const line of moved) {
    const same = other.indexOf(before[line.at]!);
    const place = same >= 0 ? same : became.get(line.at);
    if (place !== undefined && !taken.has(place)) taken.set(place, line);
  }
  for (const [place, { at, to }] of taken) {
    mover[to] = mergeBare(before[at]!, mover[to]!, other[place]!);
  }
  removeAt(
    before,
    [...taken.values()].map(({ at }) => at),
  );
  removeAt(other, [...taken.keys()]);
  return taken.size > 0;
}

function placesOfSingle(lines: string[]): Map<string, number> {
  const places = Map.groupBy(lines.keys(), (at) => lines[at]!);
  return new Map(
    [...places].flatMap(([line, [at, ...more]]) => (more.length ? [] : [[line, at!]])),
  );
}

/** A paragraph is removed together with the empty line that separates it from the next one. */
function removeAt(lines: string[], places: number[]): void {
  const isBlank = (at: number) => !lines[at]?.trim();
  for (const at of places.sort((a, b) => b - a)) {
    const isParagraph = isBlank(at - 1) && isBlank(at + 1);
    const isLast = at === lines.length - 1;
    lines.splice(isParagraph && isLast ? at - 1 : at, isParagraph ? 2 : 1);
  }
}

/** If both sides have added the same list item in different places, only one stays. */
function withoutTwins(was: string, here: string, there: string): string {
  const [before, mine] = [was, here].map((text) => new Set(unticked(text).split("\n")));
  const isTwin = (line: string) => LIST_ITEM.test(line) && mine!.has(line) && !before!.has(line);
  return there
    .split("\n")
    .filter((line) => !isTwin(unticked(line)))
    .join("\n");
}

const LIST_ITEM = /^\s*(?:[-*+]|\S{1,9}[.)])\s.*[\p{L}\p{N}]/u;

const bare = (text: string): string => withoutNumbers(text).text;

/** A line is still the same when its box was ticked. */
const unticked = (text: string): string =>
  text.replace(/^(\s*(?:[-*+]|\S{1,9}[.)]) \[)[xX]\]/gm, "$1 ]");

/** Counts words that are missing, and lines that appear too often or not often enough. */
function faultsOf(...texts: [merged: string, was: string, my: string, their: string]): number {
  const [merged, was, my, their] = texts.map(unticked) as typeof texts;
  // Most of a long text is the same in all of them.
  const pieces = [merged, was, my, their].map(piecesOf);
  const same = pieces[1]!.intersection(pieces[2]!).intersection(pieces[3]!);
  const [all, base, one, other] = pieces.map((set) =>
    counted(wordsIn([...set.difference(same)].join("\n"))),
  ) as [Counts, Counts, Counts, Counts];
  // If a word appears twice, each side may have changed another one of the two.
  const isWanted = (word: string) =>
    (one.get(word) ?? 0) + (other.get(word) ?? 0) > (base.get(word) ?? 0);
  // If both have changed a word, the merged word contains the letters of both.
  const joined = [...all.keys()].filter((word) => !one.has(word) && !other.has(word));
  // Where two lines were joined, their last and first word look like a new one.
  const isOfTwo = (word: string) =>
    [...word].some((_, at) => base.has(word.slice(0, at)) && base.has(word.slice(at)));
  const missing = [...new Set([...one.keys(), ...other.keys()])].filter(
    (word) =>
      isWanted(word) &&
      !all.has(word) &&
      !isOfTwo(word) &&
      !joined.some((whole) => haveLetters(whole, word)),
  );
  let faults = 10 * missing.length;

  const [now, before, mine, theirs] = [merged, was, my, their].map((text) =>
    counted(text.split("\n").filter(hasWord)),
  ) as [Counts, Counts, Counts, Counts];
  for (const line of mine.keys()) {
    const least = Math.min(mine.get(line)!, theirs.get(line) ?? 0);
    faults += 10 * Math.max(0, least - (now.get(line) ?? 0));
  }
  for (const [line, count] of now) {
    const [known, here, there] = [before, mine, theirs].map((lines) => lines.get(line) ?? 0) as [
      number,
      number,
      number,
    ];
    // A line that both have written appears once, unless the text repeats lines, as code does.
    const most = Math.max(1, here, there, known && here + there - known);
    faults += Math.max(0, count - most);
  }
  return faults;
}

/** The lines of a text, and the sentences of very long lines. */
function piecesOf(text: string): Set<string> {
  const lines = text.split("\n");
  return new Set(
    lines.flatMap((line) => (line.length > LONG_LINE ? line.split(SENTENCE_START) : line)),
  );
}

function haveLetters(whole: string, word: string): boolean {
  let at = 0;
  for (const letter of whole) if (letter === word[at]) at++;
  return at === word.length;
}

export const wordsOf = (text: string): Set<string> => new Set(wordsIn(text));

const wordsIn = (text: string): string[] => (text.toLowerCase().match(WORDS) ?? []).filter(hasWord);
const hasWord = (text: string): boolean => /[\p{L}\p{N}]/u.test(text);

type Counts = Map<string, number>;

export function counted(texts: string[]): Counts {
  const counts: Counts = new Map();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

/**
 * Both sides may already have made the same change. With a base without it, that change would count
 * twice or not at all. So the base gets everything that both sides have in common.
 */
function agreedBase(was: string, my: string, their: string): string {
  const [before, one, other] = [was, my, their].map((text) => text.split("\n"));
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

/** Keeps both new names, unless one of them is the half-typed other. */
export function mergeNames(base: string, one: string, other: string): string {
  const joined = joinName(base, one, other);
  if (joined !== undefined) return joined;
  if (one.startsWith(other)) return one;
  if (other.startsWith(one)) return other;
  return [...new Set([one, other].flatMap((name) => name.split(BETWEEN)))].join(BETWEEN);
}

const BETWEEN = " / ";

/** Undefined if both have changed the same words, or have added some in the same place. */
export function joinName(base: string, one: string, other: string): string | undefined {
  if (one === other || other === base) return one;
  if (one === base) return other;
  const [was, here, there] = [base, one, other].map(wordsOf) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ];
  // If nothing of the old name is left, merging the words of two new names would make a third one.
  if (was.intersection(here).isDisjointFrom(there)) return undefined;
  const joined = mergeText(base, one, other)?.text ?? one;
  const isClear = joined === (mergeText(base, other, one)?.text ?? other);
  return isClear && !joined.includes("\n") ? joined : undefined;
}
