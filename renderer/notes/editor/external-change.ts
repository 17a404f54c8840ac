// Merges a change from elsewhere into an open document by the rules of text-merge.ts, each place in
// its own step, so the cursor and everything that was just typed stay where they are.

import { Fragment, Mark, Slice, type Node, type NodeType } from "prosemirror-model";
import {
  Plugin,
  Selection,
  TextSelection,
  type EditorState,
  type Transaction,
} from "prosemirror-state";
import { ReplaceStep, Transform } from "prosemirror-transform";
import { alignItems, firstWordLength } from "../../../shared/text-diff.ts";
import { haveSameEnds, mergeKeepingAll, mergeText } from "../../../shared/text-merge.ts";
import { mdToDoc } from "./from-markdown.ts";
import { InlineText } from "./inline-text.ts";
import { followWords } from "./moved-words.ts";
import type { NoteText } from "./note-text.ts";
import { docToMarkdown } from "./to-markdown.ts";

/** Marks a transaction whose change wasn't made in this editor. */
export const EXTERNAL = "external";

/** When an edit made here last moved the cursor; 0 if it has moved in another way since. */
export const editedAt = new Plugin<number>({
  state: {
    init: () => 0,
    apply(tr, time, before) {
      if (tr.getMeta(EXTERNAL)) return time;
      if (tr.docChanged) return tr.time;
      return tr.selection.eq(before.selection) ? time : 0;
    },
  },
});

/**
 * Afterwards `text` knows the merged version. What only the page contains, such as a space at the
 * end of a line, stays but is no edit: it would keep restoring what others have deleted.
 */
export function changeToText(
  state: EditorState,
  text: NoteText,
  incoming: string,
  base: string | undefined,
): Transaction | undefined {
  const isSaved = text.write(state.doc) === base;
  const baseDoc = base === undefined ? undefined : text.docOf(base);
  const tr = externalChange(state, text.read(incoming), baseDoc);
  if (!isSaved) return tr;

  const merged = text.write(tr?.doc ?? state.doc);
  // A space or an empty line that was just typed is for the next word.
  const { nodeBefore } = state.selection.$head;
  const isBetweenWords = !/\S$/.test(nodeBefore?.text ?? "");
  const isAsSent =
    merged === incoming || (isBetweenWords && withoutBlanks(merged) === withoutBlanks(incoming));
  return isAsSent ? tr : externalChange(state, text.read(incoming));
}

const withoutBlanks = (markdown: string): string => markdown.replace(/\s|&#x20;/g, "");

/** Undefined if nothing changes. Without the common `base`, `incoming` replaces everything. */
export function externalChange(
  state: EditorState,
  incoming: Node,
  base: Node = state.doc,
): Transaction | undefined {
  const tr =
    mergedByBlocks(state, ...withTypedAlong(state.doc, incoming, base)) ??
    mergedByLines(state, incoming, base);
  if (!tr.docChanged) return undefined;
  keepCaret(state, tr);
  keepBlank(state, tr);
  tr.setStoredMarks(state.storedMarks);
  return tr.setMeta(EXTERNAL, true);
}

// If others have moved words to another block, text typed here among them moves along. It is added
// to both versions, so the old block doesn't stay because of it.
function withTypedAlong(mine: Node, incoming: Node, base: Node): [incoming: Node, base: Node] {
  const changeTo = (doc: Node) => withEdits(new Transform(base), blockEdits(base, base, doc, 0));
  const here = changeTo(mine);
  const there = here?.docChanged && changeTo(incoming);
  if (!there) return [incoming, base];

  const placeOf = followWords(there);
  const [was, their] = [new Transform(base), new Transform(there.doc)];
  // The steps go from the end to the start, so each position is still valid in the base.
  for (const step of here.steps) {
    if (!(step instanceof ReplaceStep)) continue;
    const { from, to, slice } = step;
    const start = placeOf(from);
    if (start === undefined) continue;
    const end = start + to - from;
    if (end > their.doc.content.size || !their.doc.slice(start, end).eq(base.slice(from, to))) {
      continue;
    }
    if (!their.maybeStep(new ReplaceStep(start, end, slice)).failed) was.step(step);
  }
  return their.docChanged ? [their.doc, was.doc] : [incoming, base];
}

/** Undefined if the versions don't fit together block by block: half a table might be left. */
function mergedByBlocks(state: EditorState, incoming: Node, base: Node): Transaction | undefined {
  const edits = blockEdits(base, state.doc, incoming, 0);
  return edits.includes(BROKEN) ? undefined : withEdits(state.tr, edits);
}

function withEdits<Change extends Transform>(
  tr: Change,
  edits: readonly Edit[],
): Change | undefined {
  try {
    // From the end, so that earlier positions stay valid.
    for (const edit of edits.toReversed()) edit(tr);
    tr.doc.check();
    return tr;
  } catch {
    return undefined;
  }
}

function mergedByLines(state: EditorState, incoming: Node, base: Node): Transaction {
  const merged = mdToDoc(
    mergeKeepingAll(docToMarkdown(base), docToMarkdown(state.doc), docToMarkdown(incoming)),
  );
  return (
    withEdits(state.tr, blockEdits(state.doc, state.doc, merged, 0)) ??
    state.tr.replaceWith(0, state.doc.content.size, merged.content)
  );
}

/** Keeps the cursor after the last typed letter, whatever others have added there. */
function keepCaret(state: EditorState, tr: Transaction): void {
  const { selection } = state;
  if (!(selection instanceof TextSelection)) return;
  const { from, to, head, $to } = selection;
  const moved = followWords(tr)(to);
  const end = moved ?? tr.mapping.map(to, $to.parentOffset > 0 ? -1 : 1);
  // Text that others have added before the selected words must not become selected too.
  const start = moved ?? Math.min(tr.mapping.map(from, 1), end);
  // If others continue the word before the cursor, the cursor moves after it.
  const isAtEnd = selection.empty && !$to.nodeAfter && !editedAt.getState(state);
  const rest = isAtEnd ? firstWordLength(tr.doc.resolve(end).nodeAfter?.text ?? "") : 0;
  const [$start, $end] = [tr.doc.resolve(start + rest), tr.doc.resolve(end + rest)];
  if ($start.parent.inlineContent && $end.parent.inlineContent) {
    tr.setSelection(
      head === to ? new TextSelection($start, $end) : new TextSelection($end, $start),
    );
  } else {
    // If its line no longer exists, the cursor goes to the end of the line before.
    tr.setSelection(Selection.near($end, -1));
  }
}

/** Keeps a space that was just typed at a line's end, where markdown doesn't contain it. */
function keepBlank({ selection: { $head: $was } }: EditorState, tr: Transaction): void {
  const { $head, empty } = tr.selection;
  if (!empty || $was.nodeAfter || $head.nodeAfter || $head.parent.type.spec.code) return;
  if (!$head.parent.inlineContent || $head.pos === Selection.atEnd(tr.doc).head) return;
  if ($was.parent.textContent === `${$head.parent.textContent} `) tr.insertText(" ");
}

type Edit = (tr: Transform) => void;

/** Marks a change that has to be merged as text: a split block, or a table with new columns. */
const BROKEN: Edit = () => {};

/** What has happened to the blocks of a node. */
interface Version {
  /** The present version of each block; undefined if it was deleted. */
  blocks: (Node | undefined)[];
  /** New blocks before each of the old ones, and at the end. */
  added: Node[][];
}

function versionOf(was: readonly Node[], now: readonly Node[]): Version {
  const text = (node: Node) => `${node.type.name} ${node.textContent}`;
  const aligned = alignItems(was.map(text), now.map(text), (at, nowAt) =>
    canBecome(was[at]!, now[nowAt]!),
  );
  const version: Version = { blocks: [], added: [] };
  let done = 0;
  for (let at = 0; at <= was.length; at++) {
    const next = at === was.length ? now.length : aligned.get(at);
    version.added.push(now.slice(done, next ?? done));
    if (at < was.length) version.blocks.push(next === undefined ? undefined : now[next]);
    if (next !== undefined) done = next + 1;
  }
  return version;
}

function canBecome(a: Node, b: Node): boolean {
  const kind = ({ name }: NodeType) =>
    name === "heading" ? "paragraph" : name.replace(/^(bullet|ordered)_/, "");
  return kind(a.type) === kind(b.type);
}

/** The edits that merge three versions of a node, whose content begins at `pos`. */
function blockEdits(base: Node, mine: Node, theirs: Node, pos: number): Edit[] {
  if (base.eq(theirs)) return [];
  const my = versionOf(base.children, mine.children);
  const their = versionOf(base.children, theirs.children);

  const edits: Edit[] = [];
  /** Neighbouring blocks are replaced in one step, as a part of it might not be valid. */
  let place: { from: number; to: number; blocks: Node[] } | undefined;
  const replace = (from: number, to: number, blocks: readonly Node[]) => {
    if (place?.to === from) {
      place.to = to;
      place.blocks.push(...blocks);
      return;
    }
    const made = (place = { from, to, blocks: [...blocks] });
    edits.push((tr) => {
      const slice = new Slice(Fragment.from(made.blocks), 0, 0);
      tr.step(new ReplaceStep(made.from, made.to, slice));
    });
  };

  for (const [index, added] of their.added.entries()) {
    const addedHere = my.added[index]!;
    const isHere = added.every((block, at) => addedHere[at]?.eq(block));
    if (!isHere) replace(pos, pos, added);
    for (const block of addedHere) pos += block.nodeSize;

    const was = base.maybeChild(index);
    if (!was) break;
    const here = my.blocks[index];
    const there = their.blocks[index];
    const size = here?.nodeSize ?? 0;
    if (!there) {
      if (here?.eq(was)) replace(pos, pos + size, []);
    } else if (!there.eq(was)) {
      const parts = [...addedHere, ...(here ? [here] : []), ...my.added[index + 1]!];
      if (isBroken(was, here, parts) || haveOtherColumns(was, here, there)) edits.push(BROKEN);
      else if (here && areTwoItems(was, here, there)) replace(pos, pos, [there]);
      else if (here) edits.push(...editsWithin(was, here, there, pos));
      else replace(pos, pos, [there]);
    }
    pos += size;
  }
  return edits;
}

function isBroken(was: Node, here: Node | undefined, parts: readonly Node[]): boolean {
  if (!here || parts.length < 2) return false;
  const text = [textOf(was)];
  return !haveSameEnds(text, [textOf(here)]) && haveSameEnds(text, parts.map(textOf));
}

/** Whether a table has different columns here and there. Then every row needs all of them. */
function haveOtherColumns(was: Node, here: Node | undefined, there: Node): boolean {
  if (was.type.name !== "table" || !here || here.eq(was)) return false;
  const widths = [was, here, there].map((table) => table.firstChild!.childCount);
  return new Set(widths).size > 1;
}

/** Whether two people have written in the same empty item, so that there have to be two. */
function areTwoItems(was: Node, here: Node, there: Node): boolean {
  const [before, mine, theirs] = [was, here, there].map(textOf);
  return was.type.name === "list_item" && !before && !!mine && !!theirs && mine !== theirs;
}

const textOf = (node: Node): string => node.textBetween(0, node.content.size, "\n", " ");

function editsWithin(base: Node, mine: Node, theirs: Node, pos: number): Edit[] {
  const edits: Edit[] = [];
  if (theirs.type !== base.type && theirs.type !== mine.type) {
    edits.push((tr) => tr.setNodeMarkup(pos, theirs.type, theirs.attrs));
  } else if (theirs.type === mine.type) {
    for (const [name, value] of changedAttrs(base, mine, theirs)) {
      edits.push((tr) => tr.setNodeAttribute(pos, name, value));
    }
  }
  const inside = mine.isTextblock ? letterEdits : blockEdits;
  return mine.isLeaf ? edits : [...edits, ...inside(base, mine, theirs, pos + 1)];
}

function changedAttrs(base: Node, mine: Node, theirs: Node): [name: string, value: unknown][] {
  return Object.entries(theirs.attrs).flatMap(([name, there]): [string, unknown][] => {
    const [was, here] = [base.attrs[name], mine.attrs[name]] as unknown[];
    if (there === was || there === here) return [];
    const isText = [was, here, there].every((value) => typeof value === "string");
    return [
      [name, isText ? mergeKeepingAll(was as string, here as string, there as string) : there],
    ];
  });
}

function letterEdits(base: Node, mine: Node, theirs: Node, pos: number): Edit[] {
  const inline = new InlineText();
  const text = inline.write(mine);
  const merged = mergeText(inline.write(base), text, inline.write(theirs));
  if (!merged) return [];

  const isCode = !!mine.type.spec.code;
  const content = Fragment.fromArray(inline.read(merged.text, isCode));
  let growth = 0;
  const letters = merged.changes.map(({ from, to, insert }): Edit => {
    const start = inline.sizeOf(text.slice(0, from));
    const end = start + inline.sizeOf(text.slice(from, to));
    const size = inline.sizeOf(insert);
    const added = content.cut(start + growth, start + growth + size);
    growth += size - (end - start);
    if (start === end && !size) return () => {};
    return (tr) => tr.step(new ReplaceStep(pos + start, pos + end, new Slice(added, 0, 0)));
  });
  // Formatting comes last: by then the letters are right, and only some have a different style.
  return isCode ? letters : [(tr) => setMarks(tr, content, pos), ...letters];
}

function setMarks(tr: Transform, content: Fragment, start: number): void {
  content.forEach((wanted, offset) => {
    const from = start + offset;
    const to = from + wanted.nodeSize;
    tr.doc.nodesBetween(from, to, (node, pos) => {
      if (!node.isInline || Mark.sameSet(node.marks, wanted.marks)) return;
      const range = [Math.max(from, pos), Math.min(to, pos + node.nodeSize)] as const;
      tr.removeMark(...range);
      for (const mark of wanted.marks) tr.addMark(...range, mark);
    });
  });
}
