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
  const [old, now] = [sentencesOf(before, hasManyNumbers), sentencesOf(after, hasManyNumbers)];
  const became = alignItems(old.map(keyOf), now.map(keyOf), (at, there) => {
    const known = countStarts([old[at]!]);
    return shareOf(now[there]!, (start) => Number(known.has(start))) >= SAME;
  });
  const places = new Map(now.map((sentence, there) => [keyOf(sentence), there]));
  for (const [at, sentence] of old.entries()) {
    const moved = places.get(keyOf(sentence));
    if (moved !== undefined && !became.has(at)) became.set(at, moved);
  }

  const explained = new Set(became.values());
  const missing = countStarts(old.filter((_, at) => !became.has(at)));
  const added = countStarts(now.filter((_, there) => !explained.has(there)));
  const phrases = countStarts(added.size ? sentencesOf(PHRASES) : []);
  // Whoever takes out what is done leaves none of it.
  const isTidied = !TICKED.test(after);
  const lost = old.filter(({ text, words }, at) => {
    const itself = countStarts(became.has(at) ? [now[became.get(at)!]!] : []);
    const left = shareOf({ text, words }, (start) => {
      if (itself.has(start) || phrases.has(start)) return 1;
      // One lunch that is left doesn't stand for those of sixty days.
      return Math.min(1, (added.get(start) ?? 0) / (missing.get(start) ?? 1));
    });
    return left <= MOST_LEFT && !(isTidied && TICKED.test(text));
  });
  return lost.map(({ text }) => text);
}

interface Sentence {
  text: string;
  words: string[];
}

const numbersIn = (text: string): string[] => text.match(/\d+/g) ?? [];
const keyOf = ({ words }: Sentence): string => words.join(" ");

function sentencesOf(text: string, withNumbers = false): Sentence[] {
  const numbers = withNumbers ? [numbersIn(text).join(" ")] : [];
  return [...text.split(SENTENCE_END), ...numbers].flatMap((text) => {
    // Languages without spaces are split into characters.
    const words = wordsOf(text).flatMap((word) => word.match(WORDS) ?? []);
    return words.length ? { text, words } : [];
  });
}

/** Endings change with the grammar, and most spelling mistakes come late in a word. */
function startOf(word: string): string {
  return /\d/.test(word) ? word : word.slice(0, 3);
}

function countStarts(sentences: Sentence[]): Map<string, number> {
  const starts = sentences.flatMap(({ words }) => words.map(startOf));
  return new Map(Array.from(Map.groupBy(starts, String), ([start, all]) => [start, all.length]));
}

/** The share of all letters, if so much is left of each word. */
function shareOf({ words }: Sentence, leftOf: (start: string) => number): number {
  const left = words.reduce((sum, word) => sum + word.length * leftOf(startOf(word)), 0);
  return left / words.join("").length;
}
