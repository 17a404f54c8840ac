// A long note is drawn in pieces, so that only those on screen cost time.

import { addressesIn } from "../editor/labels.ts";
import { cutPassages } from "../editor/passages.ts";
import { plainBreaks } from "../place.ts";

const LONG_TEXT = 30_000;
const PIECE_LENGTH = 4_000;

const FOOTNOTE = /^ {0,3}\[\^([^\s\]]+)\]:/gm;
const REFERENCE = /\[\^([^\s\]]+)\](?!:)/g;
/** Also "[10:32]: Good morning", which is text: only the parser can tell. */
const LIKE_DEFINITION = /^ {0,3}\[(?!\^)[^\]\r\n]+\]:.*/gm;
const FENCE = /^ {0,3}(```|~~~)/;
const CODE = /(`+)[^`]+\1/g;
/** Tags, empty lines, or code and formulas beside the items. */
const NO_PLAIN_LIST = /<|\n[ \t]*\n|\n ?(?:```|~~~|\$\$)/;
/** But no address in angle brackets. */
const TAG = /<(\/?)([a-z][\w-]*)(?=[\s/>])(?:"[^"]*"|'[^']*'|[^>"'])*?(\/?)>/gi;
const VOID_TAGS = new Set(["br", "hr", "img", "input", "source", "wbr", "col"]);

export interface PagePiece {
  text: string;
  /**
   * Footnotes are numbered through the whole note. So in its pieces each has its number for
   * a text ("numbers"), and what they say is a piece of its own ("list").
   */
  footnotes?: "numbers" | "list";
  /** It begins within the list that the piece before it ends with. */
  goesOn?: boolean;
}

interface PlacedPiece extends PagePiece {
  /** Where the text would begin in the note if nothing had been put before it. */
  start: number;
}

/** Together the pieces draw the same page as the whole text. */
export function splitPage(note: string): PlacedPiece[] {
  const text = plainBreaks(note);
  if (text.length < LONG_TEXT) return [{ text, start: 0 }];

  const { start, passages } = cutPassages(text);
  const footnotes = footnotesIn(passages.map((passage) => passage.text));
  // Links find their addresses in every piece; at its start, where no open block takes them in.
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
      // What stands between two tags stays with them.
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

/** A list of hundreds of items is cut between them, unless it might hold something else. */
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

/** The labels of all footnotes that are referred to, in the order of their numbers. */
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
  // The comment keeps an indented text out of the last footnote.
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
