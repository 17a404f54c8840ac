// Finds the sentences that a model has left out while it rewrote a text. It may change spelling, tone,
// order and length. So a sentence is only lost if hardly any of its words are left, or if a number, a
// code, an address or a "not" has gone from it, because nobody could guess those again.

import { alignItems, WORDS } from "../../shared/text-diff.ts";
import { wordsOf } from "../tools/closest-titles.ts";

/** The dot in "until 15. Januar" ends no sentence. */
const SENTENCE_END =
  /\n|(?<=[.!?]) (?!(?<=\d\. )(?:jan|feb|m[aä]r|apr|ma[ij]|ju[nl]|aug|sep|o[kc]t|nov|de[zc]))|(?<=[。！？])/i;
const TICKED = /\[x\]/i;

/** The share of its letters that may be left of a lost sentence: small words are in every text. */
const MOST_LEFT = 1 / 4;
/** A new sentence is the changed form of an old one if it has this share of its letters from it. */
const LEAST_FROM_OLD = 0.7;
const NOT =
  /(?<!\p{L})(not?|never|without|\p{L}+n['’]t|nicht|nie|ohne|kein\p{L}*|pas|sans)(?!\p{L})/iu;

/** Nobody misses these words in a letter that was made friendlier. */
const PHRASES =
  "Dear Sir or Madam, I look forward to your reply. Thanks, kind regards, yours sincerely, faithfully, with love. Sehr geehrte Damen und Herren, wir bitten um Rückmeldung. Vielen Dank, mit freundlichen Grüßen, hochachtungsvoll";

/**
 * The sentences and lines of the old text that the new one leaves out, or from which it has lost
 * something. Another number is no loss if one of the `known` texts has it: "The code is now 1188".
 * Without `known`, only sentences count of which hardly anything is left.
 */
export function lostSentences(before: string, after: string, known?: readonly string[]): string[] {
  const [old, now] = [sentencesOf(before), sentencesOf(after)];
  const [startsBefore, startsAfter] = [countStarts(old), countStarts(now)];
  const knownStarts = countStarts((known ?? []).flatMap(sentencesOf));
  const changedForms = findChangedForms(old, now);
  const explained = new Set(changedForms.values());
  const addedStarts = countStarts(now.filter((sentence) => !explained.has(sentence)));
  const addedCodes = codesIn([...addedStarts.keys()]).filter((code) => !startsBefore.has(code));
  const missingStarts = countStarts(old.filter((sentence) => !changedForms.has(sentence)));
  const phrases = countStarts(addedStarts.size ? sentencesOf(PHRASES) : []);
  // If the new text has no ticked items at all, they were taken out on purpose.
  const isTidied = !TICKED.test(after);
  const lost = old.filter((sentence) => {
    const { text, words } = sentence;
    const changed = changedForms.get(sentence);
    const changedStarts = countStarts(changed ? [changed] : []);
    const left = shareOfLetters(sentence, (start) => {
      if (changedStarts.has(start) || phrases.has(start)) return 1;
      // One lunch that was added doesn't make up for the lunches of sixty days.
      return Math.min(1, (addedStarts.get(start) ?? 0) / (missingStarts.get(start) ?? 1));
    });
    if (isTidied && TICKED.test(text)) return false;
    if (left <= MOST_LEFT || !known) return left <= MOST_LEFT;
    if (changed && NOT.test(text) && !NOT.test(changed.text)) return true;
    const isLeft = (code: string) =>
      changedStarts.has(code) || (startsAfter.get(code) ?? 0) >= (startsBefore.get(code) ?? 0);
    if (codesIn(words).every(isLeft)) return false;
    const newCodes = changed
      ? codesIn(changed.words).filter((code) => !words.includes(code))
      : addedCodes;
    return !newCodes.length || !newCodes.every((code) => knownStarts.has(code));
  });
  return lost.map(({ text }) => text);
}

interface Sentence {
  text: string;
  words: string[];
}

/** Left out, since they may differ: "2." before a line, "0171/555 019", "1,000", "7:00", "15.01.". */
const NUMBER_SIGNS =
  /^\s*\d\d?(?:\.$|\))|(?<=\d{3})[ /-](?=\d{3})|(?<=\d)[.,](?=\d{3}\b)|:00\b|(?<=\b\d\d?\.)\d\d?\.|(?<!\d[.,]?|\d{3}[ /-])0+(?=\d)/g;
/** Replaced by a digit, so that an address counts as a code. */
const ADDRESS_SIGNS = /(?<=\p{Ll})[@.](?=\p{Ll}{2})/gu;

const codesIn = (words: string[]) => words.filter((word) => /\d/.test(word));
const keyOf = ({ words }: Sentence): string => words.join(" ");

/** Finds for each old sentence the new one that it has become. */
function findChangedForms(old: Sentence[], now: Sentence[]): Map<Sentence, Sentence> {
  const aligned = alignItems(old.map(keyOf), now.map(keyOf), (oldAt, newAt) => {
    const starts = countStarts([old[oldAt]!]);
    return shareOfLetters(now[newAt]!, (start) => Number(starts.has(start))) >= LEAST_FROM_OLD;
  });
  // A sentence that was only moved can't be aligned.
  const moved = new Map(now.map((sentence) => [keyOf(sentence), sentence]));
  return new Map(
    old.flatMap((sentence, oldAt) => {
      const changed = now[aligned.get(oldAt) ?? -1] ?? moved.get(keyOf(sentence));
      return changed ? [[sentence, changed]] : [];
    }),
  );
}

function sentencesOf(text: string): Sentence[] {
  return text.split(SENTENCE_END).flatMap((text) => {
    // Languages without spaces are split into characters.
    const words = wordsOf(text.replace(NUMBER_SIGNS, "").replace(ADDRESS_SIGNS, "0")).flatMap(
      (word) => word.match(WORDS) ?? [],
    );
    return words.length ? { text, words } : [];
  });
}

/** Stands for the word: endings change with the grammar, and most misspellings come late. */
function startOf(word: string): string {
  return /\d/.test(word) ? word : word.slice(0, 3);
}

function countStarts(sentences: Sentence[]): Map<string, number> {
  const starts = sentences.flatMap(({ words }) => words.map(startOf));
  return new Map(Array.from(Map.groupBy(starts, String), ([start, all]) => [start, all.length]));
}

/** The share of its letters that the other text has. `shareOf` says it for the start of a word. */
function shareOfLetters({ words }: Sentence, shareOf: (start: string) => number): number {
  const shared = words.reduce((sum, word) => sum + word.length * shareOf(startOf(word)), 0);
  return shared / words.join("").length;
}
