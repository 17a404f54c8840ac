// Code blocks can contain only text. When other content is converted to code, its links, formulas
// and pictures become markdown, so that nothing is lost.

import type { Mark, Node } from "prosemirror-model";
import type { EditorState, Command, Transaction } from "prosemirror-state";
import { Selection } from "prosemirror-state";
import { noteSchema } from "./schema.ts";
import { docToMarkdown } from "./to-markdown.ts";

const { nodes, marks } = noteSchema;

export function leafAsText(leaf: Node): string {
  if (leaf.type.name === "hard_break") return "\n";
  if (!leaf.isInline) return "";
  const line = noteSchema.node("paragraph", null, [leaf]);
  return docToMarkdown(noteSchema.node("doc", null, line)).trimEnd();
}

/** Prepares the blocks between two positions for becoming code. Line breaks can stay. */
export function writeAsText(tr: Transaction, from: number, to: number): void {
  const pieces: { start: number; end: number; text: string }[] = [];
  tr.doc.nodesBetween(from, to, (block, pos, parent, index) => {
    if (!block.isTextblock) return;
    if (!parent?.canReplaceWith(index, index + 1, nodes["code_block"]!)) return;
    for (const { link, start, end } of runsOf(block)) {
      const inside = block.slice(start, end).content;
      const words = inside.textBetween(0, inside.size, null, (leaf) => leafAsText(leaf.mark([])));
      const address = link?.attrs["href"] as string | undefined;
      const text = !link || words === address ? words : `[${words}](${address})`;
      pieces.push({ start: pos + 1 + start, end: pos + 1 + end, text });
    }
  });
  for (const { start, end, text } of pieces.reverse()) {
    tr.replaceWith(start, end, text ? noteSchema.text(text) : []);
  }
}

interface Run {
  link: Mark | undefined;
  start: number;
  end: number;
}

/** The links in a block, each as a whole, and everything else that isn't text. */
function runsOf(block: Node): Run[] {
  const runs: Run[] = [];
  block.forEach((node, start) => {
    const link = marks["link"]!.isInSet(node.marks);
    const end = start + node.nodeSize;
    const last = runs.at(-1);
    if (link && last?.end === start && last.link?.eq(link)) last.end = end;
    else if (link || !(node.isText || node.type.name === "hard_break")) {
      runs.push({ link, start, end });
    }
  });
  return runs;
}

/** If the command joins the block at `placeOf` with code, the block first becomes plain text. */
export function keepingAll(command: Command, placeOf: (state: EditorState) => number): Command {
  return (state, dispatch, view) => {
    let joined: Transaction | undefined;
    if (!command(state, (tr) => (joined = tr), view)) return false;
    if (!dispatch || !joined) return true;

    const tr = state.tr;
    const place = placeOf(state);
    const isJoinedToCode =
      joined.docChanged &&
      joined.selection.$from.parent.type.spec.code &&
      !state.doc.resolve(place).parent.type.spec.code;
    if (isJoinedToCode) writeAsText(tr, place, place);
    if (!tr.docChanged) {
      dispatch(joined);
      return true;
    }
    const isDone = addCommand(tr, state, command);
    if (isDone) dispatch(tr.scrollIntoView());
    return isDone;
  };
}

/** Adds to a transaction what the command would do after it. */
export function addCommand(tr: Transaction, state: EditorState, command: Command): boolean {
  return command(state.apply(tr), ({ steps, selection }) => {
    for (const step of steps) tr.step(step);
    tr.setSelection(Selection.fromJSON(tr.doc, selection.toJSON()));
  });
}
