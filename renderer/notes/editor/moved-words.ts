// When others indent a line, split it or make it a list, their change says that the words were
// deleted and new ones added. The letters show where the words have gone.

import type { Node } from "prosemirror-model";
import type { Transform } from "prosemirror-transform";
import { changedLetters, type Hunk } from "../../../shared/text-diff.ts";

/** Finds the new position of a word. Undefined if the steps lead there anyway, or it is gone. */
export function followWords(change: Transform): (pos: number) => number | undefined {
  const { before, doc, mapping } = change;
  let hunks: Hunk[] | undefined;
  return (pos) => {
    const { parent, parentOffset } = before.resolve(pos);
    // An empty line has no word to look for, so it is only searched if the steps have deleted it.
    const isEmpty = !parent.content.size;
    if (!parent.inlineContent || (isEmpty && !mapping.mapResult(pos).deleted)) return undefined;
    const side = parentOffset > 0 ? -1 : 1;
    const word = wordAt(before, pos, side);
    const isRight = (place: number) =>
      place <= doc.content.size &&
      wordAt(doc, place, side) === word &&
      !(isEmpty && doc.resolve(place).parentOffset);
    if (isRight(mapping.map(pos, side))) return undefined;

    hunks ??= changedLetters(lettersOf(before), lettersOf(doc));
    const letter = side < 0 ? pos - 1 : pos;
    const last = hunks.findLast(({ from }) => from <= letter);
    if (last && letter < last.to) return undefined;
    const place = last ? pos + last.end - last.to : pos;
    return isRight(place) ? place : undefined;
  };
}

const LONGEST_WORD = 40;

/** The word before or after a position, with the spaces in between. */
function wordAt(doc: Node, pos: number, side: number): string | undefined {
  const { parent, parentOffset: at } = doc.resolve(pos);
  if (!parent.inlineContent) return undefined;
  const letters = (from: number, to: number) =>
    parent.textBetween(Math.max(0, from), Math.min(to, parent.content.size), "", letterOf);
  return side < 0
    ? /\S*\s*$/.exec(letters(at - LONGEST_WORD, at))![0]
    : /^\s*\S*/.exec(letters(at, at + LONGEST_WORD))![0];
}

const letterOf = ({ type }: Node): string => (type.name === "hard_break" ? "\n" : "\ufffc");

/** The node's text, in which the index of each letter is its position in the document. */
function lettersOf(node: Node): string {
  return node.children
    .map((child) => child.text ?? (child.isLeaf ? letterOf(child) : `\n${lettersOf(child)}\n`))
    .join("");
}
