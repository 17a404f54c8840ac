// Finds the parts of a note's text that don't have to be written again.

import type { Node } from "prosemirror-model";
import { matchItems } from "../../../shared/text-diff.ts";
import type { Piece } from "./pieces.ts";
import { isList } from "./schema.ts";

/** The index of a part's first block in the document; undefined if the part may have changed. */
export type Place = number | undefined;

/** Goes through parts and blocks together, and asks `touched` for the new parts of changed ones. */
export function follow(
  pieces: readonly Piece[],
  places: readonly Place[],
  blocks: readonly Node[],
  touched: (
    before: readonly Piece[],
    blocks: readonly Node[],
    done: Piece[],
    after: Node | undefined,
  ) => Piece[],
): Piece[] {
  const done: Piece[] = [];
  for (let from = 0, at = 0; from < pieces.length || at < blocks.length;) {
    if (from < pieces.length && places[from] === at) {
      const piece = pieces[from++]!;
      done.push(piece);
      at += piece.blocks.length;
      continue;
    }
    let to = from;
    while (to < pieces.length && places[to] === undefined) to++;
    const end = places[to] ?? blocks.length;
    const changed = touched(pieces.slice(from, to), blocks.slice(at, end), done, blocks[end]);
    for (const piece of changed) done.push(piece);
    from = to;
    at = end;
  }
  return done;
}

export function untouchedPlaces(pieces: readonly Piece[], doc: Node): Place[] {
  const matches = matchItems(
    pieces.flatMap(({ blocks }) => blocks),
    doc.children,
  );
  /** The part to which each block belongs. */
  const owners: (number | undefined)[] = [];
  let index = 0;
  const places = pieces.map(({ text, blocks }, owner): Place => {
    const start = matches.get(index);
    const isWhole = blocks.every((_, offset) => matches.get(index + offset) === start! + offset);
    index += blocks.length;
    if (start === undefined || !blocks.length || !isWhole) return undefined;
    const end = start + blocks.length;
    if (end < doc.childCount && owner === pieces.length - 1 && isOpen(text, blocks.at(-1)!)) {
      return undefined;
    }
    for (let at = start; at < end; at++) owners[at] = owner;
    return start;
  });

  // Neighbouring lists are separated only by their bullets, so they are written together.
  for (let at = 0; at < doc.childCount; at++) {
    const row = [at];
    for (let next = nextList(doc, at); next !== undefined; next = nextList(doc, next)) {
      row.push(next);
    }
    const isAsBefore = row.every((_, index) => {
      const [owner, before] = [owners[row[index]!], owners[row[index - 1]!]];
      return owner !== undefined && (index === 0 || owner - before! < 2);
    });
    if (row.length > 1 && !isAsBefore) {
      for (const list of row) if (owners[list] !== undefined) places[owners[list]] = undefined;
    }
    at = row.at(-1)!;
  }
  for (const [owner, place] of places.entries()) {
    if (place === undefined) continue;
    const { text, blocks } = pieces[owner]!;
    const next = place + blocks.length;
    const isAsBefore = owner
      ? places[owner - 1] !== undefined && owners[place - 1] === owner - 1
      : place === 0;
    const hasSameNext = next === doc.childCount || owners[next] === owner + 1;
    // This looks like a list item but isn't one. Below another block it might become one.
    const isLikeList = ITEM.test(text) && !isList(blocks[0]);
    const [before, after] = [doc.maybeChild(place - 1), doc.maybeChild(next)];
    if (
      (!isAsBefore && (isLikeList || drawsIn(before, text))) ||
      (!hasSameNext && isCodeBefore(text, after))
    ) {
      places[owner] = undefined;
    }
  }
  return places;
}

/** Whether the indented text would become a part of the list or footnote before it. */
export function drawsIn(before: Node | null | undefined, text: string): boolean {
  const isOpen = isList(before) || before?.type.name === "footnote_def" || isBlank(before);
  return isOpen && /^\s/.test(text);
}

/** Whether this is indented code that would go on in the next block, or hide a list. */
export function isCodeBefore(text: string, after: Node | null | undefined): boolean {
  return (
    /^(?: {4}|\t)/.test(text) &&
    (isList(after) || isBlank(after) || after?.type.name === "code_block")
  );
}

const ITEM = /^(?:[-+*]|\d{1,9}[.)])(?:\s|$)/;

/** Whether the text may include what is placed after it. */
function isOpen(text: string, last: Node): boolean {
  const { name } = last.type;
  if (name === "code_block")
    return /^(?:`{3}|~{3})/m.test(text) && !/(?:`{3}|~{3})[ \t]*$/.test(text);
  if (name === "math_block") return !/\${2}[ \t]*$/.test(text);
  return name === "html_block" && /^ {0,3}<(?:[!?]|script|pre|style|textarea)/im.test(text);
}

/** The index of the list that follows this one without anything written between them. */
function nextList(doc: Node, list: number): number | undefined {
  if (!isList(doc.child(list))) return undefined;
  let next = list + 1;
  while (isBlank(doc.maybeChild(next))) next++;
  return isList(doc.maybeChild(next)) ? next : undefined;
}

export const isBlank = (node: Node | null | undefined): boolean =>
  node?.type.name === "paragraph" && node.children.every(({ text }) => text?.trim() === "");
