// A long note is drawn in pieces, so that only those on screen cost time.

import { addressesIn } from "../editor/labels.ts";
import { passagesOf } from "../editor/passages.ts";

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

/** Together the pieces draw the same page as the whole text. */
export function splitPage(text: string): PagePiece[] {
  if (text.length < LONG_TEXT) return [{ text }];

  const passages = passagesOf(text);
  const footnotes = footnotesIn(passages);
  // Links find their addresses in every piece; at its start, where no open block takes them in.
  const definitions = addressesIn((text.match(LIKE_DEFINITION) ?? []).join("\n\n")).join("\n");
  const pieces: PagePiece[] = [];
  let piece: string[] = [];
  let length = 0;
  let openTags = 0;
  let goesOn = false;
  const cut = () => {
    const body = [definitions, ...piece].join("\n\n");
    pieces.push({ ...(footnotes.length ? numbered(body, footnotes) : { text: body }), goesOn });
    piece = [];
    length = 0;
  };
  for (const passage of passages) {
    for (const [index, part] of partsOf(passage).entries()) {
      // What stands between two tags stays with them.
      if (length >= PIECE_LENGTH && openTags === 0) {
        cut();
        goesOn = index > 0;
      }
      piece.push(part);
      length += part.length;
      openTags += tagsLeftOpen(part);
    }
  }
  cut();
  if (footnotes.length) {
    const notes = passages.filter((passage) => passage.match(FOOTNOTE));
    const inOrder = footnotes.map((label) => `[^${label}]`).join("");
    pieces.push({ text: [definitions, inOrder, ...notes].join("\n\n"), footnotes: "list" });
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
    parts.push(passage.slice(start, end));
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
