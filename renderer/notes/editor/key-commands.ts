// What certain keys do in lists, tables, callouts and beside drawings. The editor library's own
// commands would lose text there, or leave the cursor in the wrong place.

import { selectNodeBackward, splitBlock } from "prosemirror-commands";
import { GapCursor } from "prosemirror-gapcursor";
import type { Node, ResolvedPos } from "prosemirror-model";
import { splitListItem } from "prosemirror-schema-list";
import {
  NodeSelection,
  Selection,
  TextSelection,
  type Command,
  type EditorState,
  type Transaction,
} from "prosemirror-state";
import { addRowAfter, goToNextCell, isInTable } from "prosemirror-tables";
import { addCommand } from "./as-text.ts";
import { findAround, followedBy } from "./commands.ts";
import { isList, noteSchema } from "./schema.ts";

const { nodes } = noteSchema;

/** The arrow keys select a picture that they pass. Typed text is added after it. */
export function afterSelected(command: Command): Command {
  return (state, dispatch, view) => {
    const { selection, tr } = state;
    if (!(selection instanceof NodeSelection) || !selection.node.isInline) {
      return command(state, dispatch, view);
    }
    const after = TextSelection.create(tr.doc, selection.to);
    return command(state.apply(tr.setSelection(after)), dispatch, view);
  };
}

/** For a whole list, the library leaves no line, and typing would go into the block beside it. */
export function deleteChosen({ selection, doc, tr }: EditorState): Transaction {
  const { $from, $to, from, to } = selection;
  const isOfBlocks = selection instanceof TextSelection && !$from.sameParent($to);
  if (!isOfBlocks) return tr.deleteSelection();
  try {
    tr.delete(from, to);
  } catch {
    // A callout's title can't be joined with a quote, so both stay and only their text goes.
    const parts: [from: number, to: number][] = [];
    doc.nodesBetween(from, to, (node, pos) => {
      const end = pos + 1 + node.content.size;
      if (node.isTextblock) parts.push([Math.max(from, pos + 1), Math.min(to, end)]);
      else if (node.isBlock && node.isAtom) parts.push([pos, pos + node.nodeSize]);
    });
    for (const [start, end] of parts.reverse()) tr.delete(start, end);
  }
  // If a list was selected together with other text, a plain line stays and no list item.
  const $left = tr.doc.resolve(from);
  const depth = $from.sharedDepth(to) + 1;
  const line = nodes["paragraph"]!.create();
  if (depth > $left.depth || !isEmptied($left.node(depth))) {
    return tr.setSelection(Selection.near($left));
  }
  const index = $left.index(depth - 1);
  if ($left.node(depth - 1).canReplaceWith(index, index + 1, line.type)) {
    tr.replaceWith($left.before(depth), $left.after(depth), line);
  }
  return tr.setSelection(Selection.near(tr.doc.resolve($left.before(depth))));
}

function isEmptied(block: Node): boolean {
  let isEmpty = true;
  block.descendants(({ isLeaf }) => void (isEmpty &&= !isLeaf));
  return isEmpty;
}

export const deleteSelected: Command = (state, dispatch) => {
  if (state.selection.empty) return false;
  dispatch?.(deleteChosen(state).scrollIntoView());
  return true;
};

// Enter

/** Replaces a selection over several blocks by a line break. */
export const lineInPlace: Command = (state, dispatch) => {
  const { selection } = state;
  if (!(selection instanceof TextSelection) || selection.$from.sameParent(selection.$to))
    return false;
  const tr = deleteChosen(state);
  addCommand(tr, state, splitBlock);
  dispatch?.(tr.scrollIntoView());
  return true;
};

/** Enter in a list. A new item after a task is a task too, and isn't ticked. */
export const splitListItemTask: Command = (state, dispatch) => {
  const item = findAround(state.selection.$from, "list_item");
  if (!item) return false;
  const { checked, day } = item.node.attrs as { checked: boolean | null; day: number | null };
  // Enter at the start of a day moves the whole line down.
  const later = state.selection.$from.parentOffset ? 1 : 0;
  const next = { checked: checked === null ? null : false, day: day && day + later };
  const split = splitListItem(nodes["list_item"]!, next);
  const splitTask = followedBy(split, (tr) => {
    // After an empty nested item, the new item belongs to the outer list.
    const added = findAround(tr.selection.$from, "list_item");
    const before = added && tr.doc.resolve(added.pos).nodeBefore;
    if (added?.node.attrs["checked"] === null && before && before.attrs["checked"] !== null) {
      tr.setNodeAttribute(added.pos, "checked", false);
    }
  });
  return splitTask(state, dispatch);
};

/** Enter in a code block adds a line break. Two of them don't end the block. */
export const newlineInCode: Command = (state, dispatch) => {
  const { $head, $anchor } = state.selection;
  if (!$head.parent.type.spec.code || !$head.sameParent($anchor)) return false;
  dispatch?.(state.tr.insertText("\n").scrollIntoView());
  return true;
};

/** Enter in a callout's title moves to the empty line below it and doesn't add another. */
export const leaveCalloutTitle: Command = (state, dispatch) => {
  const { $head, empty } = state.selection;
  if ($head.parent.type.name !== "callout_title" || !empty) return false;
  const below = $head.node(-1).maybeChild(1);
  if ($head.parentOffset < $head.parent.content.size || !below?.isTextblock || below.content.size) {
    return false;
  }
  dispatch?.(state.tr.setSelection(Selection.near(state.doc.resolve($head.after()), 1)));
  return true;
};

export const insertHardBreak: Command = (state, dispatch) => {
  dispatch?.(state.tr.replaceSelectionWith(noteSchema.node("hard_break")).scrollIntoView());
  return true;
};

/** Enter in a table cell adds a line break, because a cell is one paragraph that can't be split. */
export const breakInCell: Command = (state, dispatch) => {
  const { $from, $to } = state.selection;
  // The whole note can be selected too, and there is nothing around it.
  const isInCell = $from.depth > 0 && $from.node(-1).type.spec["tableRole"] !== undefined;
  return isInCell && $from.sameParent($to) && insertHardBreak(state, dispatch);
};

export const exitCallout: Command = (state, dispatch) => {
  const callout = findAround(state.selection.$from, "callout");
  if (!callout) return false;
  if (dispatch) {
    const after = callout.pos + callout.node.nodeSize;
    const tr = state.tr.insert(after, nodes["paragraph"]!.create());
    dispatch(tr.setSelection(TextSelection.create(tr.doc, after + 1)).scrollIntoView());
  }
  return true;
};

// Backspace and Delete

function cursorAtStart(state: EditorState): ResolvedPos | undefined {
  const { selection } = state;
  const $cursor = selection instanceof TextSelection ? selection.$cursor : undefined;
  return $cursor?.parentOffset === 0 ? $cursor : undefined;
}

/** Backspace in an empty list item deletes the whole item and not only its bullet. */
export const deleteEmptyListItemAtStart: Command = (state, dispatch) => {
  const $cursor = cursorAtStart(state);
  if (!$cursor || $cursor.parent.content.size > 0) return false;
  const item = findAround($cursor, "list_item");
  if (!item || item.depth !== $cursor.depth - 1 || item.node.childCount > 1) return false;
  if (!dispatch) return true;

  const { tr, doc } = state;
  const isOnlyItem = $cursor.node(item.depth - 1).childCount === 1;
  const depth = isOnlyItem ? item.depth - 1 : item.depth;
  const from = $cursor.before(depth);
  const to = $cursor.after(depth);
  const parent = $cursor.node(depth - 1);
  if (isOnlyItem && parent.childCount === 1) {
    // The cursor needs a paragraph, and there is no other.
    tr.replaceWith(from, to, nodes["paragraph"]!.create());
    tr.setSelection(TextSelection.create(tr.doc, from + 1));
  } else {
    tr.delete(from, to);
    tr.setSelection(Selection.near(tr.doc.resolve(Math.min(from, doc.content.size)), -1));
  }
  dispatch(tr.scrollIntoView());
  return true;
};

/** Backspace after a list adds the text to the end of its last item. */
export const joinOverListBoundary: Command = (state, dispatch) => {
  const $cursor = cursorAtStart(state);
  if (!$cursor || $cursor.depth === 0) return false;
  const from = $cursor.before();
  const list = state.doc.resolve(from).nodeBefore;
  if (!isList(list)) return false;

  const content = $cursor.parent.content;
  const tr = state.tr.delete(from, $cursor.after());
  const end = Selection.findFrom(tr.doc.resolve(from), -1, true);
  if (!end?.$from.parent.isTextblock || !end.$from.parent.type.validContent(content)) return false;
  if (!dispatch) return true;
  tr.insert(end.from, content);
  tr.setSelection(TextSelection.create(tr.doc, end.from));
  dispatch(tr.scrollIntoView());
  return true;
};

/** Selects a drawing before the cursor, but no text, which the next letter would replace. */
export const goToNodeBefore: Command = (state, dispatch, view) => {
  const $cursor = cursorAtStart(state);
  if (!$cursor) return selectNodeBackward(state, dispatch, view);
  let { depth } = $cursor;
  const isFirst = () => $cursor.index(depth - 1) === 0 && !$cursor.node(depth).type.spec.isolating;
  while (depth > 1 && isFirst()) depth--;
  const edge = state.doc.resolve($cursor.before(depth));
  if (!edge.nodeBefore?.isTextblock) return selectNodeBackward(state, dispatch, view);
  dispatch?.(state.tr.setSelection(Selection.near(edge, -1)).scrollIntoView());
  return true;
};

/** The first key press selects a formula or drawing beside the text, the second deletes it. */
export function selectDrawing(side: -1 | 1): Command {
  return (state, dispatch) => {
    const { $from, empty } = state.selection;
    const isAtEdge = $from.parentOffset === (side < 0 ? 0 : $from.parent.content.size);
    if (!empty || !isAtEdge || $from.depth === 0) return false;
    const edge = side < 0 ? $from.before() : $from.after();
    const next = state.doc.resolve(edge)[side < 0 ? "nodeBefore" : "nodeAfter"];
    if (next?.type !== nodes["math_block"] && next?.type !== nodes["html_block"]) return false;
    const start = side < 0 ? edge - next!.nodeSize : edge;
    dispatch?.(state.tr.setSelection(NodeSelection.create(state.doc, start)).scrollIntoView());
    return true;
  };
}

// Tab

/** Tab in a table's last cell adds a row. The browser would leave the note. */
export const intoNewRow: Command = (state, dispatch, view) => {
  if (!isInTable(state) || !addRowAfter(state, dispatch)) return false;
  if (dispatch && view) goToNextCell(1)(view.state, dispatch);
  return true;
};

/**
 * Tab types a space between words. The browser would leave the note, and what is typed next would
 * press buttons, or go to the assistant.
 */
export const stayInNote: Command = ({ selection: { $from, empty }, tr }, dispatch) => {
  if (empty && $from.parentOffset > 0) dispatch?.(tr.insertText(" ").scrollIntoView());
  return true;
};

// Arrows and End

/** The browser would stop before a table, code or a formula at the end of the note. */
export const toEnd: Command = ({ doc, tr }, dispatch) => {
  dispatch?.(tr.setSelection(endOf(doc)).scrollIntoView());
  return true;
};

export function endOf(doc: Node): Selection {
  return isClosed(doc.lastChild)
    ? new GapCursor(doc.resolve(doc.content.size))
    : Selection.atEnd(doc);
}

/** Leaves a table without text beside it, where the cursor would stay in the last cell. */
export function outOfTable(direction: "up" | "down", side: 1 | -1): Command {
  return ({ selection: { $head, empty }, doc, tr }, dispatch, view) => {
    const table = findAround($head, "table");
    const lastRow = side > 0 ? (table?.node.childCount ?? 0) - 1 : 0;
    if (!table || !empty || $head.index(table.depth) !== lastRow) return false;
    if (!view?.endOfTextblock(direction)) return false;
    const edge = doc.resolve(side > 0 ? $head.after(table.depth) : table.pos);
    const beyond = side > 0 ? edge.nodeAfter : edge.nodeBefore;
    if (beyond && !isClosed(beyond)) return false;
    dispatch?.(tr.setSelection(new GapCursor(edge)).scrollIntoView());
    return true;
  };
}

/** Whether the block has no text in which the cursor could go on. */
function isClosed(node: Node | null): boolean {
  return !!node && (node.isAtom || node.type.name === "table");
}

/** The browser would skip code, because its text is hidden until the cursor is inside. */
export function intoCode(direction: "up" | "down" | "left" | "right", side: 1 | -1): Command {
  return (state, dispatch, view) => {
    const { selection } = state;
    if (!(selection instanceof TextSelection) || !selection.empty) return false;
    if (!view?.endOfTextblock(direction)) return false;
    const { $head } = selection;
    const edge = state.doc.resolve(side > 0 ? $head.after() : $head.before());
    const next = Selection.near(edge, side);
    if (!next.$head.parent.type.spec.code || next.$head.sameParent($head)) return false;
    dispatch?.(state.tr.setSelection(next).scrollIntoView());
    return true;
  };
}
