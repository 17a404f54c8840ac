// A long note is drawn in pieces, so that only those on screen cost time.

import { passagesOf } from "../editor/passages.ts";

const LONG_TEXT = 30_000;
const PIECE_LENGTH = 4_000;

const FOOTNOTE = /^ {0,3}\[\^[^\]]+\]:/m;
const DEFINITION = /^ {0,3}\[[^\]]+\]:.*/gm;
const FENCE = /^ {0,3}(```|~~~)/;
const CODE = /(`+)[^`]+\1/g;
const TAG = /<(\/?)([a-z][\w-]*)(?:"[^"]*"|'[^']*'|[^>"'])*?(\/?)>/gi;
const VOID_TAGS = new Set(["br", "hr", "img", "input", "source", "wbr", "col"]);

/** Together the pieces draw the same page as the whole text. */
export function splitPage(text: string): string[] {
  // Footnotes are numbered through the whole note.
  if (text.length < LONG_TEXT || FOOTNOTE.test(text)) return [text];

  // Links find their addresses in every piece.
  const definitions = (text.match(DEFINITION) ?? []).join("\n");
  const pieces: string[] = [];
  let piece: string[] = [];
  let length = 0;
  let openTags = 0;
  const cut = () => {
    pieces.push([...piece, definitions].join("\n\n"));
    piece = [];
    length = 0;
  };
  for (const passage of passagesOf(text)) {
    // What stands between two tags stays with them.
    if (length >= PIECE_LENGTH && openTags === 0) cut();
    piece.push(passage);
    length += passage.length;
    openTags += tagsLeftOpen(passage);
  }
  cut();
  return pieces;
}

function tagsLeftOpen(passage: string): number {
  if (!passage.includes("<") || FENCE.test(passage)) return 0;
  let open = 0;
  for (const [, closing, name, selfClosing] of passage.replace(CODE, "").matchAll(TAG)) {
    if (closing) open--;
    else if (!selfClosing && !VOID_TAGS.has(name!.toLowerCase())) open++;
  }
  return open;
}
