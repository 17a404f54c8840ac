// Finds what a model has dropped while it wrote a text anew. Spelling, tone, order and length may
// change, so a sentence is only lost if next to none of its words are left, or if it no longer has a
// number, a code, an address or a "not", because nobody could guess those again.

import { alignItems, WORDS } from "../../shared/text-diff.ts";
import { wordsOf } from "../tools/closest-titles.ts";

/** The date in "until 15. Januar" ends no sentence. */
const SENTENCE_END =
  /\n|(?<=[.!?]) (?!(?<=\d\. )(?:jan|feb|m[aä]r|apr|ma[ij]|ju[nl]|aug|sep|o[kc]t|nov|de[zc]))|(?<=[。！？])/i;
const TICKED = /\[x\]/i;

/** The share of its letters that may be left of a lost sentence, since small words are anywhere. */
const MOST_LEFT = 1 / 4;
/** A new sentence that has taken this share from an old one says nothing of the others. */
const SAME = 0.7;
const NOT =
  /(?<!\p{L})(not?|never|without|\p{L}+n['’]t|nicht|nie|ohne|kein\p{L}*|pas|sans)(?!\p{L})/iu;

/** Nobody misses these words in a letter that was made friendlier. */
const PHRASES =
  "Dear Sir or Madam, I look forward to your reply. Thanks, kind regards, yours sincerely, faithfully, with love. Sehr geehrte Damen und Herren, wir bitten um Rückmeldung. Vielen Dank, mit freundlichen Grüßen, hochachtungsvoll";

/**
 * The sentences and lines of the old text that the new one leaves out, or from which it has lost
 * something. That is no loss if what stands there now is `known`: "The code is now 1188". Without
 * such texts, only whole sentences count.
 */
export function lostSentences(before: string, after: string, known?: readonly string[]): string[] {
  const [old, now] = [sentencesOf(before), sentencesOf(after)];
  const [allOld, allNow] = [countStarts(old), countStarts(now)];
  const said = countStarts((known ?? []).flatMap(sentencesOf));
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
  const unexplained = now.filter((_, there) => !explained.has(there));
  const added = countStarts(unexplained);
  const newCodes = codesIn([...added.keys()]).filter((word) => !allOld.has(word));
  const phrases = countStarts(added.size ? sentencesOf(PHRASES) : []);
  // Whoever takes out what is done leaves none of it.
  const isTidied = !TICKED.test(after);
  const lost = old.filter(({ text, words }, at) => {
    const changed = now[became.get(at) ?? -1];
    const itself = countStarts(changed ? [changed] : []);
    const left = shareOf({ text, words }, (start) => {
      if (itself.has(start) || phrases.has(start)) return 1;
      // One lunch that is left doesn't stand for those of sixty days.
      return Math.min(1, (added.get(start) ?? 0) / (missing.get(start) ?? 1));
    });
    if (isTidied && TICKED.test(text)) return false;
    if (left <= MOST_LEFT || !known) return left <= MOST_LEFT;
    if (changed && NOT.test(text) && !NOT.test(changed.text)) return true;
    const isLeft = (word: string) =>
      itself.has(word) || (allNow.get(word) ?? 0) >= (allOld.get(word) ?? 0);
    if (codesIn(words).every(isLeft)) return false;
    const instead = changed
      ? codesIn(changed.words).filter((word) => !words.includes(word))
      : newCodes;
    return !instead.length || !instead.every((word) => said.has(word));
  });
  return lost.map(({ text }) => text);
}

interface Sentence {
  text: string;
  words: string[];
}

/** What may be written in another way: "2." before a line, "0171/555 019", "1,000", "7:00", "15.01.". */
const FORMS =
  /^\s*\d\d?(?:\.$|\))|(?<=\d{3})[ /-](?=\d{3})|(?<=\d)[.,](?=\d{3}\b)|:00\b|(?<=\b\d\d?\.)\d\d?\.|(?<!\d[.,]?|\d{3}[ /-])0+(?=\d)/g;
/** With a digit for them, an address is a code as well. */
const ADDRESS_SIGNS = /(?<=\p{Ll})[@.](?=\p{Ll}{2})/gu;

const codesIn = (words: string[]) => words.filter((word) => /\d/.test(word));
const keyOf = ({ words }: Sentence): string => words.join(" ");

function sentencesOf(text: string): Sentence[] {
  return text.split(SENTENCE_END).flatMap((text) => {
    // Languages without spaces are split into characters.
    const words = wordsOf(text.replace(FORMS, "").replace(ADDRESS_SIGNS, "0")).flatMap(
      (word) => word.match(WORDS) ?? [],
    );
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
