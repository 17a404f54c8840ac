// Finds what a model has dropped while it wrote a text anew. Spelling, tone, order and length may
// change, so a sentence is only lost if next to none of its words are left.

import { alignItems, WORDS } from "../../shared/text-diff.ts";
import { wordsOf } from "../tools/closest-titles.ts";

const SENTENCE_END = /\n|(?<=[.!?]) |(?<=[。！？])/;
const TICKED = /\[x\]/i;

/** The share of its letters that may be left of a lost sentence, since small words are anywhere. */
const MOST_LEFT = 1 / 4;
/** A new sentence that has taken this share from an old one says nothing of the others. */
const SAME = 0.7;
/** So many numbers count as a sentence of their own, since nobody could guess them again. */
const MANY_NUMBERS = 6;

/** Nobody misses these words in a letter that was made friendlier. */
const PHRASES =
  "Dear Sir or Madam, I look forward to your reply. Thanks, kind regards, yours sincerely, faithfully, with love. Sehr geehrte Damen und Herren, wir bitten um Rückmeldung. Vielen Dank, mit freundlichen Grüßen, hochachtungsvoll";

/** The sentences and lines of the old text that the new one leaves out. */
export function lostSentences(before: string, after: string): string[] {
  const hasManyNumbers = numbersIn(before).length >= MANY_NUMBERS;
  const [sentences, newer] = [before, after].map((text) =>
    [...text.split(SENTENCE_END), ...(hasManyNumbers ? [numbersIn(text).join(" ")] : [])].filter(
      (sentence) => wordsIn(sentence).length,
    ),
  );
  const [old, now] = [sentences!, newer!].map((texts) => texts.map(wordsIn));
  const [was, is] = [old!, now!].map((texts) => texts.map((words) => words.join(" ")));
  const became = alignItems(was!, is!, (at, there) => {
    const known = new Set(old![at]!.map(startOf));
    return shareOf(now![there]!, (start) => Number(known.has(start))) >= SAME;
  });

  const [unchanged, explained] = [new Set(is), new Set(became.values())];
  const known = new Set(was);
  const isMissing = (at: number) => !became.has(at) && !unchanged.has(was![at]!);
  const missing = countStarts(old!.filter((_, at) => isMissing(at)));
  const added = countStarts(now!.filter((_, at) => !explained.has(at) && !known.has(is![at]!)));
  const phrases = countStarts(added.size ? [wordsIn(PHRASES)] : []);
  // One lunch that is left doesn't stand for those of sixty days.
  const leftOf = (start: string) =>
    phrases.has(start) ? 1 : Math.min(1, (added.get(start) ?? 0) / (missing.get(start) ?? 1));
  // Whoever takes out what is done leaves none of it.
  const isTidied = !TICKED.test(after);
  return sentences!.filter((sentence, at) => {
    if (unchanged.has(was![at]!) || (isTidied && TICKED.test(sentence))) return false;
    const itself = countStarts([now![became.get(at) ?? -1] ?? []]);
    return shareOf(old![at]!, (start) => (itself.has(start) ? 1 : leftOf(start))) <= MOST_LEFT;
  });
}

const numbersIn = (text: string): string[] => text.match(/\d+/g) ?? [];

/** Languages without spaces are split into characters. */
function wordsIn(text: string): string[] {
  return wordsOf(text).flatMap((word) => word.match(WORDS) ?? []);
}

/** Endings change with the grammar, and most spelling mistakes come late in a word. */
function startOf(word: string): string {
  return /\d/.test(word) ? word : word.slice(0, 3);
}

function countStarts(texts: string[][]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const start of texts.flat().map(startOf)) counts.set(start, (counts.get(start) ?? 0) + 1);
  return counts;
}

/** The share of all letters, if so much is left of each word. */
function shareOf(words: string[], leftOf: (start: string) => number): number {
  const left = words.reduce((sum, word) => sum + word.length * leftOf(startOf(word)), 0);
  return left / words.join("").length;
}
