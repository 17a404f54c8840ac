// Brings a change made elsewhere into a document that is being edited, by the rules of
// text-merge.ts. Only what others have changed is touched, each place by a step of its own, so
// the caret and everything typed meanwhile stay where they are.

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

/** Marks a transaction whose change was not made in this editor. */
export const EXTERNAL = "external";

/** When the caret was brought to its place by an edit made here; 0 when it has moved since. */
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
 * The change that brings another version of the text in, which `text` has then read.
 *
 * A page can differ from its text, as by a blank at the end of a line. That stays where it can,
 * but it is no edit: it must not bring back what others have deleted, again and again.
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
  // The blank or the line just typed is for the next word, also where others have written.
  const { nodeBefore } = state.selection.$head;
  const isBetweenWords = !/\S$/.test(nodeBefore?.text ?? "");
  const isAsSent =
    merged === incoming || (isBetweenWords && withoutBlanks(merged) === withoutBlanks(incoming));
  return isAsSent ? tr : externalChange(state, text.read(incoming));
}

const withoutBlanks = (markdown: string): string => markdown.replace(/\s|&#x20;/g, "");

/**
 * The change that brings `incoming` in, or undefined when there is nothing to do. `base` is what
 * both sides started from; without it the incoming document wins whole.
 */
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

/**
 * What was typed here among words that have gone to another block goes with them. Put into both
 * versions, it no longer keeps the old block in its place.
 */
function withTypedAlong(mine: Node, incoming: Node, base: Node): [incoming: Node, base: Node] {
  const changeTo = (doc: Node) => withEdits(new Transform(base), blockEdits(base, base, doc, 0));
  const here = changeTo(mine);
  const there = here?.docChanged && changeTo(incoming);
  if (!there) return [incoming, base];

  const placeOf = followWords(there);
  const [was, their] = [new Transform(base), new Transform(there.doc)];
  // They go from the end, so each has its place in the base.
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

/** Undefined when the two sides' blocks do not go together, such as half a table. */
function mergedByBlocks(state: EditorState, incoming: Node, base: Node): Transaction | undefined {
  const edits = blockEdits(base, state.doc, incoming, 0);
  return edits.includes(BROKEN) ? undefined : withEdits(state.tr, edits);
}

function withEdits<Change extends Transform>(
  tr: Change,
  edits: readonly Edit[],
): Change | undefined {
  try {
    // From the end, so that the places before stay valid.
    for (const edit of edits.toReversed()) edit(tr);
    tr.doc.check();
    return tr;
  } catch {
    return undefined;
  }
}

function mergedByLines(state: EditorState, incoming: Node, base: Node): Transaction {
  const [was, my, their] = [base, state.doc, incoming].map(docToMarkdown) as [
    string,
    string,
    string,
  ];
  const merged = mdToDoc(mergeKeepingAll(was, my, their));
  return (
    withEdits(state.tr, blockEdits(state.doc, state.doc, merged, 0)) ??
    state.tr.replaceWith(0, state.doc.content.size, merged.content)
  );
}

/** The next letter belongs behind the one before it, whatever was added there. */
function keepCaret(state: EditorState, tr: Transaction): void {
  const { selection } = state;
  if (!(selection instanceof TextSelection)) return;
  const { from, to, head, $to } = selection;
  const moved = followWords(tr)(to);
  const end = moved ?? tr.mapping.map(to, $to.parentOffset > 0 ? -1 : 1);
  // What is written in front of selected words must not be replaced with them.
  const start = moved ?? Math.min(tr.mapping.map(from, 1), end);
  // Somebody goes on with a word where the caret was put: the next one belongs behind it.
  const isAtEnd = selection.empty && !$to.nodeAfter && !editedAt.getState(state);
  const rest = isAtEnd ? firstWordLength(tr.doc.resolve(end).nodeAfter?.text ?? "") : 0;
  const [$start, $end] = [tr.doc.resolve(start + rest), tr.doc.resolve(end + rest)];
  if ($start.parent.inlineContent && $end.parent.inlineContent) {
    tr.setSelection(
      head === to ? new TextSelection($start, $end) : new TextSelection($end, $start),
    );
  } else {
    // Its line is gone: the next words belong behind the one before it, not in front of another.
    tr.setSelection(Selection.near($end, -1));
  }
}

/** Only a note's last line has its blank in the text: a new line below would take it away. */
function keepBlank({ selection: { $head: $was } }: EditorState, tr: Transaction): void {
  const { $head, empty } = tr.selection;
  if (!empty || $was.nodeAfter || $head.nodeAfter || $head.parent.type.spec.code) return;
  if (!$head.parent.inlineContent || $head.pos === Selection.atEnd(tr.doc).head) return;
  if ($was.parent.textContent === `${$head.parent.textContent} `) tr.insertText(" ");
}

type Edit = (tr: Transform) => void;

/**
 * Stands for a change to a block that was broken in two here, or to a table that lacks a column
 * in one version: the text tells where its parts belong.
 */
const BROKEN: Edit = () => {};

/** What has become of the blocks of one node. */
interface Version {
  /** Undefined for a block that is gone. */
  blocks: (Node | undefined)[];
  /** The new ones before each of these blocks, and at the end. */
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

/** All three are versions of one node; its content in the document begins at `pos`. */
function blockEdits(base: Node, mine: Node, theirs: Node, pos: number): Edit[] {
  if (base.eq(theirs)) return [];
  const my = versionOf(base.children, mine.children);
  const their = versionOf(base.children, theirs.children);

  const edits: Edit[] = [];
  /** Blocks side by side change in one step: half of it might not be allowed. */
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

/** Where both have changed a table, a column of one is to be in each row of the other. */
function haveOtherColumns(was: Node, here: Node | undefined, there: Node): boolean {
  if (was.type.name !== "table" || !here || here.eq(was)) return false;
  const widths = [was, here, there].map((table) => table.firstChild!.childCount);
  return new Set(widths).size > 1;
}

/** What two people have written in an empty item is an item each. */
function areTwoItems(was: Node, here: Node, there: Node): boolean {
  const [before, mine, theirs] = [was, here, there].map(textOf);
  return was.type.name === "list_item" && !before && !!mine && !!theirs && mine !== theirs;
}

const textOf = (node: Node): string => node.textBetween(0, node.content.size, "\n", " ");

/** The same for one block that stands at `pos`. */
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
  // Comes last: the letters stand, and some have other marks.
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
