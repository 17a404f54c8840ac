// What a text loses when it is rewritten. It may get new lines, its lines may be put in another
// order, split or joined, and words may be added at the end of a line. Besides that, a line only changes
// unasked if the user's message names it and gives new numbers for it ("The bike lock is 1188 now").
// People also say what is to stay, so their words don't tell what may go.

import type { TextChange } from "../../shared/grants.ts";
import { excerpt } from "../../shared/text.ts";
import { changedItems, textSpan } from "../../shared/text-diff.ts";

/** The lines that change in another way, each with what would stand in its place. */
export function changedLines(before: string, after: string, wish = ""): TextChange[] {
  // Most calls change no text or add to its end, and a text can be long.
  if (`${after}\n`.startsWith(`${before}\n`)) return [];
  const [old, now] = [linesOf(before), linesOf(after)];
  const [gone, added] = withoutKept(without(old, now), without(now, old));
  const said = wordsIn(wish);
  const names = said.map(lowerCase);
  const inLines = old.flatMap(({ words }) => [...new Set(words.map(lowerCase))]);
  const linesWith = Map.groupBy(inLines, String);
  const isOnlyHere = (word: string) => linesWith.get(word)?.length === 1;
  const hasNumber = (word = "") => /\d/.test(word);
  // A number for another line must not replace this one's, nor the wrong one of two.
  const hasNewNumbers = (words: string[], next: string[]) =>
    words.map(lowerCase).some((word) => names.includes(word) && isOnlyHere(word)) &&
    words.every((word, at) =>
      hasNumber(word) ? hasNumber(next[at]) && said.includes(next[at]!) : word === next[at],
    );
  return changedItems(gone.map(textOf), added.map(textOf))
    .sort((a, b) => a.from - b.from)
    .flatMap(({ from, to, start, end }) => {
      const lost = gone.slice(from, to);
      const [first, heading] = [lost[0], added[start - 1]];
      const isSplit = first && heading && keyOf(first).startsWith(keyOf(heading));
      const instead = added.slice(isSplit ? start - 1 : start, end);
      if (!lost.length || hasNewNumbers(lost.flatMap(wordsOfLine), instead.flatMap(wordsOfLine)))
        return [];
      return { before: lost.map(textOf).join("\n"), after: instead.map(textOf).join("\n") };
    });
}

/** Whether the message has all words of one of the lines. */
export function tellsLineOf(message: string, text: string): boolean {
  const said = new Set(wordsIn(message).map(lowerCase));
  return text.split("\n").some((line) => wordsOf(line).every((word) => said.has(lowerCase(word))));
}

/** True if whole lines are gone. */
export function isShorter({ before, after }: TextChange): boolean {
  return !after || before.split("\n").length > after.split("\n").length;
}

/** How many letters are gone. What loses most is shown first: nobody would find it further down. */
export const lettersLost = ({ before, after }: TextChange) => before.length - after.length;

/** How much of a line is shown before and after the part that differs. */
const AROUND = 100;
/** So much can be read in a dialog, and what is cut off could be what the user would miss. */
const MAX_SHOWN = 30_000;

/** The part that the user is shown, without the letters of pictures. */
export function excerptOf({ before, after }: TextChange): TextChange {
  const { start, endA, endB } = textSpan(before, after)!;
  const from = start > AROUND ? start - AROUND : 0;
  const cut = (text: string, end: number) => {
    const part = excerpt(text.slice(from), Math.min(end - from + AROUND, MAX_SHOWN));
    return (from ? "…" : "") + part.replace(/\S{1000,}/g, (word) => excerpt(word, 50));
  };
  return { before: cut(before, endA), after: cut(after, endB) };
}

interface Line {
  text: string;
  words: string[];
}

const lowerCase = (word: string) => word.toLowerCase();
const textOf = ({ text }: Line) => text;
const wordsOfLine = ({ words }: Line) => words;

/** A message may end with a sign that belongs to the sentence, or to a password. */
const wordsIn = (message: string) => wordsOf(`${message} ${message.replace(/[!?]/g, " ")}`);

function linesOf(text: string): Line[] {
  let last = 0;
  return text.split("\n").flatMap((text) => {
    const [mark = "", number] = /^\s*(\d+)[.)]\s/.exec(text) ?? [];
    // "15. January" isn't the number of a list's item unless it follows the 14th.
    const isCounted = Number(number) === last + 1;
    if (number) last = Number(number);
    const words = wordsOf(isCounted ? text.slice(mark.length) : text);
    return words.length ? { text: text.trim(), words } : [];
  });
}

/** Pairs of these around words, as in "**Important**". */
const EMPHASIS = /(?<![\p{L}\p{N}])(\*\*|__|[*_`])(?=\S)(.*?\S)\1(?![\p{L}\p{N}])/gu;
/** Bullets, headings, quotes, borders of tables and empty boxes. */
const MARKS = /^[-+*#>|:=[\]]*$/;

/** The words with all their letters and signs, but without the punctuation around them. */
function wordsOf(text: string): string[] {
  return text
    .replace(EMPHASIS, "$2")
    .split(/\s+/)
    .map((word) => word.replace(/^[("“„'‘]+|[)"”“'’.,;:]+$/g, ""))
    .filter((word) => !MARKS.test(word));
}

/** The lines that the other text doesn't have. A line that stands there twice has to stay twice. */
function without(lines: Line[], others: Line[]): Line[] {
  const left = Map.groupBy(others, keyOf);
  return lines.filter((line) => !left.get(keyOf(line))?.pop());
}

/**
 * Leaves out the lines whose words follow each other in the new lines, from the start of one or from
 * the end of another such line: "**May 4** Rain" may become a heading and a line.
 */
function withoutKept(gone: Line[], added: Line[]): [gone: Line[], added: Line[]] {
  const words = added.flatMap(wordsOfLine);
  let next = 0;
  const lineAt = new Map(
    added.map((line) => [(next += line.words.length) - line.words.length, line]),
  );
  const starts = new Set(lineAt.keys());
  const places = Map.groupBy(words.keys(), (at) => words[at]);
  const changed = gone.filter((line) => {
    const isHere = (start: number) =>
      starts.has(start) && line.words.every((word, at) => word === words[start + at]);
    const start = places.get(line.words[0])?.find(isHere);
    if (start === undefined) return true;
    const end = start + line.words.length;
    for (let at = start; at < end; at++) starts.delete(at);
    starts.add(end);
    return false;
  });
  return [changed, [...starts].flatMap((start) => lineAt.get(start) ?? [])];
}

const keyOf = ({ words }: Line) => words.join(" ");
