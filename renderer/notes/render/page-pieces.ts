// Splits a long note into pieces, so that only the visible ones have to be drawn.

import { addressesIn } from "../editor/labels.ts";
import { cutPassages } from "../editor/passages.ts";
import { plainBreaks } from "../place.ts";

const LONG_TEXT = 30_000;
const PIECE_LENGTH = 4_000;

const FOOTNOTE = /^ {0,3}\[\^([^\s\]]+)\]:/gm;
const REFERENCE = /\[\^([^\s\]]+)\](?!:)/g;
/** A possible definition. "[10:32]: Good morning" also matches, and only the parser can tell. */
const LIKE_DEFINITION = /^ {0,3}\[(?!\^)[^\]\r\n]+\]:.*/gm;
const FENCE = /^ {0,3}(```|~~~)/;
const CODE = /(`+)[^`]+\1/g;
/** Things that may be in a list besides its items: tags, empty lines, code and formulas. */
const NO_PLAIN_LIST = /<|\n[ \t]*\n|\n ?(?:```|~~~|\$\$)/;
/** A tag, but not an address in angle brackets. */
const TAG = /<(\/?)([a-z][\w-]*)(?=[\s/>])(?:"[^"]*"|'[^']*'|[^>"'])*?(\/?)>/gi;
const VOID_TAGS = new Set(["br", "hr", "img", "input", "source", "wbr", "col"]);

export interface PagePiece {
  text: string;
  /**
   * Footnotes are numbered through the whole note. So in the pieces, each footnote consists only of
   * its number ("numbers"), and their texts are in a piece of their own ("list").
   */
  footnotes?: "numbers" | "list";
  /** The piece begins inside the list with which the last one ended. */
  goesOn?: boolean;
}

interface PlacedPiece extends PagePiece {
  /** Where the text begins in the note, not counting what was added before it. */
  start: number;
}

/** Splits a note. Together, the pieces give the same page as the whole text. */
export function splitPage(note: string): PlacedPiece[] {
  const text = plainBreaks(note);
  if (text.length < LONG_TEXT) return [{ text, start: 0 }];

  const { start, passages } = cutPassages(text);
  const footnotes = footnotesIn(passages.map((passage) => passage.text));
  // Each piece needs all definitions, at its start, where no open block can include them.
  const definitions = addressesIn((text.match(LIKE_DEFINITION) ?? []).join("\n\n")).join("\n");
  const pieces: PlacedPiece[] = [];
  let from = start.length;
  let to = from;
  let openTags = 0;
  let goesOn = false;
  const cut = () => {
    const body = `${definitions}\n\n${text.slice(from, to)}`;
    const piece = footnotes.length ? numbered(body, footnotes) : { text: body };
    pieces.push({ ...piece, goesOn, start: to - piece.text.length });
    from = to;
  };
  for (const { text: passage, gap } of passages) {
    for (const [index, part] of partsOf(passage).entries()) {
      // Text between two tags has to stay with them.
      if (to - from >= PIECE_LENGTH && openTags === 0) {
        cut();
        goesOn = index > 0;
      }
      to += part.length;
      openTags += tagsLeftOpen(part);
    }
    to += gap.length;
  }
  cut();
  if (footnotes.length) {
    const notes = passages.flatMap((passage) => (passage.text.match(FOOTNOTE) ? passage.text : []));
    const inOrder = footnotes.map((label) => `[^${label}]`).join("");
    const list = [definitions, inOrder, ...notes].join("\n\n");
    pieces.push({ text: list, footnotes: "list", start: text.length });
  }
  return pieces;
}

/** Splits a list with hundreds of items, unless it may contain something else. */
function partsOf(passage: string): string[] {
  const sign = /^[-+*] /.exec(passage)?.[0];
  if (!sign || passage.length < 2 * PIECE_LENGTH || NO_PLAIN_LIST.test(passage)) return [passage];
  const parts: string[] = [];
  let start = 0;
  for (;;) {
    const end = passage.indexOf(`\n${sign}`, start + PIECE_LENGTH);
    if (end < 0) return [...parts, passage.slice(start)];
    parts.push(passage.slice(start, end + 1));
    start = end + 1;
  }
}

/** The labels of all footnotes that are used, in the order of their numbers. */
function footnotesIn(passages: readonly string[]): string[] {
  const defined = new Set(
    passages.flatMap((passage) => Array.from(passage.matchAll(FOOTNOTE), labelOf)),
  );
  if (!defined.size) return [];
  const named = passages
    .filter((passage) => !FENCE.test(passage))
    .flatMap((passage) => Array.from(passage.replace(CODE, "").matchAll(REFERENCE), labelOf));
  return [...new Set(named)].filter((label) => defined.has(label));
}

function numbered(text: string, footnotes: readonly string[]): PagePiece {
  const used = new Set(Array.from(text.matchAll(REFERENCE), labelOf));
  const numbers = footnotes.flatMap((label, index) =>
    used.has(label) ? `[^${label}]: ${index + 1}` : [],
  );
  // The comment prevents indented text from becoming a part of the last footnote.
  return { text: [...numbers, "<!-- -->", text].join("\n\n"), footnotes: "numbers" };
}

const labelOf = (match: RegExpMatchArray): string => match[1]!.toLowerCase();

function tagsLeftOpen(passage: string): number {
  if (!passage.includes("<") || FENCE.test(passage)) return 0;
  let open = 0;
  for (const [, closing, name, selfClosing] of passage.replace(CODE, "").matchAll(TAG)) {
    if (closing) open--;
    else if (!selfClosing && !VOID_TAGS.has(name!.toLowerCase())) open++;
  }
  return open;
}
