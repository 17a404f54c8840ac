// Takes the numbers out of markdown lists and puts them back. A new item changes every number below
// it, and these would look like changed words when two versions are compared. In many languages
// "13. Mai" looks like an item too. Its number is a day, which never changes by itself.

/** Replaces a number that is one more than the item before. Nobody can type this character. */
export const NEXT = "\u{10FFFD}";
/** An empty item may have no space after its number. */
const ITEM = /^([ \t>]*)(\d{1,9}|\u{10FFFD})([.)])(?!\S)/u;
/** In German, Danish, Norwegian, Finnish, Czech and Slovak. "Jan" without a dot is a name. */
const MONTHS = [
  "[Jj]anuar|Jänner|[Ff]ebruar|März|marts|mars|[Aa]pril|[Mm]ai|maj|[Jj]uni|[Jj]uli|[Aa]ugust",
  "[Ss]eptember|[Oo]ktober|[Nn]ovember|Dezember|december|desember",
  "(?:[Jj]an|[Ff]eb|[Mm]ar|[Aa]pr|[Jj]un|[Jj]ul|[Aa]ug|[Ss]ept?|[Oo]kt|[Nn]ov|Dez|dec|des)\\.",
  "(?:tammi|helmi|maalis|huhti|touko|kesä|heinä|elo|syys|loka|marras|joulu)kuuta",
  "ledna|února|března|dubna|května|června|července|srpna|září|října|listopadu|prosince",
  "januára|februára|marca|apríla|mája|júna|júla|augusta|septembra|októbra|novembra|decembra",
  "(?:[1-9]|1[0-2])\\.",
].join("|");
/** Before the month there may be a checkbox, or the signs of bold words. */
const DAY = new RegExp(`(\\d\\d?)[.)] +(?:\\[.\\] +)?[*_]*(?:${MONTHS})(?![\\p{L}\\d])`, "uy");
const NEXT_OR_ITEM = /^[ \t>]*(?:\d|\u{10FFFD})/mu;

/** A number that was replaced, and where its replacement stands. */
export interface TakenNumber {
  at: number;
  length: number;
  number: string;
}

/** The day with which the text begins at this place, as in "13. Mai". */
export function dayAt(text: string, at: number): string | undefined {
  DAY.lastIndex = at;
  return DAY.exec(text)?.[1];
}

/** The text with stand-ins for the numbers that merely count up, and those numbers in order. */
export function withoutNumbers(text: string): { text: string; taken: TakenNumber[] } {
  const taken: TakenNumber[] = [];
  const result = renumbered(text, (written, next, at) => {
    if (written !== String(next)) return written;
    taken.push({ at, length: NEXT.length, number: written });
    return NEXT;
  });
  return { text: result, taken };
}

/** The numbers that the replacements in a text stand for, in order. */
export function numbersIn(text: string): TakenNumber[] {
  const numbers = new Map<number, string>();
  renumbered(text, (written, next, at) => {
    if (written === NEXT) numbers.set(at, String(next));
    return written;
  });
  // In the middle of a line it no longer belongs to a list, and becomes "1".
  return Array.from(text.matchAll(/\u{10FFFD}/gu), ({ index: at }) => {
    return { at, length: NEXT.length, number: numbers.get(at) ?? "1" };
  });
}

export function withNumbers(text: string): string {
  let result = "";
  let done = 0;
  for (const { at, length, number } of numbersIn(text)) {
    result += text.slice(done, at) + number;
    done = at + length;
  }
  return result + text.slice(done);
}

/** `numberOf` gets where the number stands in the result. */
function renumbered(
  text: string,
  numberOf: (written: string, next: number, at: number) => string,
): string {
  if (!NEXT_OR_ITEM.test(text)) return text;
  /** The last number of each open list, by the blanks and quote marks in front of it. */
  const last = new Map<string, number>();
  let result = "";
  for (const [index, line] of text.split("\n").entries()) {
    if (index > 0) result += "\n";
    const [marker, indent, written, sign] = ITEM.exec(line) ?? [];
    const list = indent?.replaceAll("\t", " ");
    for (const open of last.keys()) if (open !== list && !isInItem(line, open)) last.delete(open);
    if (list === undefined) {
      result += line;
      continue;
    }
    const next = (last.get(list) ?? 0) + 1;
    const number =
      dayAt(line, list.length) ?? numberOf(written!, next, result.length + list.length);
    last.set(list, written === NEXT || number === NEXT ? next : Number(written));
    result += indent! + number + sign! + line.slice(marker!.length);
  }
  return result;
}

/** Whether the line is in the list. A blank one is, unless it ends the quote around the list. */
function isInItem(line: string, list: string): boolean {
  const start = line.slice(0, list.length + 1).replace(/\s/g, " ");
  return start.padEnd(list.length + 1) === `${list} `;
}
