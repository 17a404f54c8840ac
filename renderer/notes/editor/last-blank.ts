// Markdown knows no blank at the end of a line, but whoever typed one there and comes back goes
// on with the next word. So the end of a note's text, and there alone, keeps its blanks on the
// page.

import { Fragment, type Node } from "prosemirror-model";
import type { Piece } from "./pieces.ts";
import { noteSchema } from "./schema.ts";
import { isBlank } from "./untouched.ts";

const BLANK = /[ \t]*$/;

const blankOf = (text: string): string => BLANK.exec(text)![0];

/** The last piece of a note, with the blank that its text ends with. */
export function withLastBlank(piece: Piece): Piece {
  const blank = blankOf(piece.source);
  const last = piece.blocks.at(-1);
  if (!blank || !last || !lastLine(last)) return piece;
  const block = withText(last, noteSchema.text(blank));
  const items = piece.items?.with(-1, { ...piece.items.at(-1)!, blocks: [block.lastChild!] });
  return { ...piece, blocks: piece.blocks.with(-1, block), ...(items && { items }) };
}

/** The text that was written for the document, with the blank that this ends with. */
export function asLastIn(doc: Node, text: string): string {
  const line = lastLine(doc);
  if (!line) return text;
  return text.slice(0, text.length - blankOf(text).length) + blankOf(line.lastChild!.text ?? "");
}

/** The line that a note ends with; undefined when it ends with something else. */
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
