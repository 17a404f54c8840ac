// Markdown ignores a space at the end of a line. But somebody who typed one there and comes back
// later goes on with the next word. So the space at the very end of a note is kept on the page.

import { Fragment, type Node } from "prosemirror-model";
import type { Piece } from "./pieces.ts";
import { noteSchema } from "./schema.ts";
import { isBlank } from "./untouched.ts";

const BLANK = /[ \t]*$/;

const blankOf = (text: string): string => BLANK.exec(text)![0];

/** Adds the space at the end of the text to the last part of the note. */
export function withLastBlank(piece: Piece): Piece {
  const blank = blankOf(piece.source);
  const last = piece.blocks.at(-1);
  if (!blank || !last || !lastLine(last)) return piece;
  const block = withText(last, noteSchema.text(blank));
  const items = piece.items?.with(-1, { ...piece.items.at(-1)!, blocks: [block.lastChild!] });
  return { ...piece, blocks: piece.blocks.with(-1, block), ...(items && { items }) };
}

/** Adds the space at the end of the document to the text that was made from it. */
export function asLastIn(doc: Node, text: string): string {
  const line = lastLine(doc);
  if (!line) return text;
  return text.slice(0, text.length - blankOf(text).length) + blankOf(line.lastChild!.text ?? "");
}

/** The note's last line; undefined if the note ends with something else. */
function lastLine(node: Node): Node | undefined {
  const last = node.lastChild;
  if (!last || node.type.spec.code || node.type.name === "table") return undefined;
  if (!node.isTextblock) return lastLine(last);
  const isCode = last.marks.some(({ type }) => type.name === "code");
  return isCode || isBlank(node) ? undefined : node;
}

function withText(node: Node, text: Node): Node {
  const content = node.isTextblock
    ? node.content.append(Fragment.from(text))
    : node.content.replaceChild(node.childCount - 1, withText(node.lastChild!, text));
  return node.copy(content);
}
