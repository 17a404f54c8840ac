// What the toolbar and the keys do to a note in the live editor. Each command makes its
// change as one transaction, and so as one step to undo.

import { selectNodeBackward, setBlockType, toggleMark, wrapIn } from "prosemirror-commands";
import { closeHistory } from "./own-history.ts";
import { NodeRange, type Node, type ResolvedPos } from "prosemirror-model";
import { splitListItem, wrapInList } from "prosemirror-schema-list";
import {
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Command,
  type EditorState,
  type Transaction,
} from "prosemirror-state";
import { writeAsText } from "./as-text.ts";
import { calloutDefaultTitle } from "../markdown-kit.ts";
import type { SourceAction } from "../source-actions.ts";
import { noteSchema } from "./schema.ts";

const { nodes, marks } = noteSchema;

/** The editor knows its actions by the same names as the source editor. */
export type FormatAction = SourceAction;

const mark = (name: string, attrs?: object): Command =>
  toggleMark(marks[name]!, attrs ?? null, { removeWhenPresent: false });

/** What a new wiki link leads to until somebody names a note. */
export const NEW_TARGET = "Note title";

export const ACTIONS: Readonly<Record<FormatAction, Command>> = {
  bold: mark("strong"),
  italic: mark("em"),
  strike: mark("strikethrough"),
  code: mark("code"),
  h1: toggleHeading(1),
  h2: toggleHeading(2),
  h3: toggleHeading(3),
  ul: wrapInList(nodes["bullet_list"]!),
  ol: wrapInList(nodes["ordered_list"]!),
  task: taskAction,
  quote: wrapIn(nodes["blockquote"]!),
  callout: calloutAction,
  codeblock: codeAction,
  table: insertTable,
  hr: insert(() => noteSchema.node("horizontal_rule")),
  link: toggleLink,
  image: insertImage,
  wikilink: insert(
    (words) => noteSchema.node("wikilink", { target: words ?? NEW_TARGET }),
    /^[^[\]|\n]+$/,
  ),
  mathInline: insert((words) => noteSchema.node("math_inline", { src: words ?? "x" }), /^[^$\n]+$/),
  mathBlock: insert((words) => noteSchema.node("math_block", { src: words ?? "E = mc^2" }), /./s),
  mermaid: insert(() =>
    noteSchema.node("code_block", { lang: "mermaid" }, noteSchema.text("graph TD;")),
  ),
};

export function applyPmAction(
  state: EditorState,
  dispatch: ((tr: Transaction) => void) | undefined,
  action: string,
): boolean {
  if (!Object.hasOwn(ACTIONS, action)) return false;
  // Words typed just before stay when the action is undone.
  return ACTIONS[action as FormatAction](
    state,
    dispatch && ((tr) => dispatch(tr.docChanged ? closeHistory(tr) : tr)),
  );
}

function codeAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const type = nodes["code_block"]!;
  if (!setBlockType(type, { lang: "" })(state)) return false;
  const { tr } = state;
  for (const { $from, $to } of state.selection.ranges) {
    writeAsText(tr, tr.mapping.map($from.pos, -1), tr.mapping.map($to.pos));
  }
  for (const { $from, $to } of tr.selection.ranges) {
    tr.setBlockType($from.pos, $to.pos, type, { lang: "" });
  }
  dispatch?.(tr.scrollIntoView());
  return true;
}

/** The chosen words become part of what is made, where they can; else it comes behind them. */
function insert(create: (words?: string) => Node, words?: RegExp): Command {
  return (state, dispatch) => {
    const { tr } = state;
    const chosen = words && chosenWords(state);
    const used = chosen && words.test(chosen) ? chosen.trim() : "";
    if (used) {
      // A blank chosen along with a word stays beside it.
      const start = state.selection.from + chosen!.indexOf(used);
      tr.setSelection(TextSelection.create(tr.doc, start, start + used.length));
    } else goBehind(tr);
    dispatch?.(tr.replaceSelectionWith(create(used || undefined)).scrollIntoView());
    return true;
  };
}

/** The selected text, unless there is more to it than letters. */
function chosenWords({ selection, doc }: EditorState): string | undefined {
  const { $from, $to, from, to, empty } = selection;
  if (empty || !$from.sameParent($to) || !$from.parent.inlineContent) return undefined;
  let isText = !$from.parent.type.spec.code;
  doc.nodesBetween(from, to, (node) => {
    if (node.isInline && (!node.isText || marks["link"]!.isInSet(node.marks))) isText = false;
  });
  return isText ? doc.textBetween(from, to) : undefined;
}

/** What is inserted takes the place of nothing. */
function goBehind(tr: Transaction): void {
  const { selection, doc } = tr;
  if (selection.empty) return;
  const $end = doc.resolve(selection.to);
  const place = $end.parent.inlineContent
    ? TextSelection.create(doc, selection.to)
    : (Selection.findFrom($end, 1, true) ?? Selection.findFrom($end, -1, true));
  if (place) tr.setSelection(place);
  else {
    tr.insert(doc.content.size, nodes["paragraph"]!.create());
    tr.setSelection(Selection.atEnd(tr.doc));
  }
}

/** Selected, so that its address can be given. */
function insertImage(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const create = (words = "alt") => noteSchema.node("image", { src: "", alt: words });
  return insert(create, /./)(state, (tr) => {
    const { nodeBefore, pos } = tr.selection.$from;
    if (nodeBefore?.type === nodes["image"]) tr.setSelection(NodeSelection.create(tr.doc, pos - 1));
    dispatch?.(tr);
  });
}

function toggleLink(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  return toggleMark(marks["link"]!, { href: "url" })(state, dispatch);
}

function toggleHeading(level: number): Command {
  return (state, dispatch) => {
    const type = isHeading(state.selection, level) ? nodes["paragraph"]! : nodes["heading"]!;
    return setBlockType(type, type === nodes["heading"] ? { level } : null)(state, dispatch);
  };
}

function isHeading(selection: Selection, level: number): boolean {
  const { $from, to } = selection;
  const selected = selection instanceof NodeSelection ? selection.node : undefined;
  const block = selected?.isTextblock ? selected : $from.parent;
  if (block === $from.parent && to > $from.end()) return false;
  return block.type === nodes["heading"] && block.attrs["level"] === level;
}

// Lists

interface Found {
  node: Node;
  /** Directly before the node. */
  pos: number;
  depth: number;
}

/** The innermost node of the type around a position. */
export function findAround($pos: ResolvedPos, type: string): Found | undefined {
  for (let depth = $pos.depth; depth > 0; depth--) {
    const node = $pos.node(depth);
    if (node.type.name === type) return { node, pos: $pos.before(depth), depth };
  }
  return undefined;
}

function taskAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const item = findAround(state.selection.$from, "list_item");
  if (item) {
    const checked = item.node.attrs["checked"] === null ? false : null;
    dispatch?.(state.tr.setNodeAttribute(item.pos, "checked", checked));
    return true;
  }
  return wrapInList(nodes["bullet_list"]!)(
    state,
    dispatch &&
      ((tr) => {
        const { from, to } = tr.selection;
        tr.doc.nodesBetween(from, to, (node, pos) => {
          if (node.type === nodes["list_item"] && node.attrs["checked"] === null) {
            tr.setNodeAttribute(pos, "checked", false);
          }
        });
        dispatch(tr);
      }),
  );
}

/** Enter in a list. What follows a task, ticked or not, is a task still to do. */
export const splitListItemTask: Command = (state, dispatch) => {
  const item = findAround(state.selection.$from, "list_item");
  if (!item) return false;
  const isTask = item.node.attrs["checked"] !== null;
  return splitListItem(nodes["list_item"]!, isTask ? { checked: false } : undefined)(
    state,
    dispatch &&
      ((tr) => {
        // Out of an empty nested item, the new one belongs to the list around it.
        const added = findAround(tr.selection.$from, "list_item");
        const before = added && tr.doc.resolve(added.pos).nodeBefore;
        if (added?.node.attrs["checked"] === null && before && before.attrs["checked"] !== null) {
          tr.setNodeAttribute(added.pos, "checked", false);
        }
        dispatch(tr);
      }),
  );
};

function emptyCursor(state: EditorState): ResolvedPos | undefined {
  const { selection } = state;
  const $cursor = selection instanceof TextSelection ? selection.$cursor : undefined;
  return $cursor?.parentOffset === 0 ? $cursor : undefined;
}

/** Backspace in an empty item removes the item rather than the bullet alone. */
export const deleteEmptyListItemAtStart: Command = (state, dispatch) => {
  const $cursor = emptyCursor(state);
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
    // Nothing else is there to hold the cursor.
    tr.replaceWith(from, to, nodes["paragraph"]!.create());
    tr.setSelection(TextSelection.create(tr.doc, from + 1));
  } else {
    tr.delete(from, to);
    tr.setSelection(Selection.near(tr.doc.resolve(Math.min(from, doc.content.size)), -1));
  }
  dispatch(tr.scrollIntoView());
  return true;
};

/** Backspace after a list moves the text onto the end of its last item. */
export const joinOverListBoundary: Command = (state, dispatch) => {
  const $cursor = emptyCursor(state);
  if (!$cursor || $cursor.depth === 0) return false;
  const from = $cursor.before();
  const list = state.doc.resolve(from).nodeBefore;
  if (list?.type !== nodes["bullet_list"] && list?.type !== nodes["ordered_list"]) return false;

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

/**
 * Backspace where two blocks cannot be joined. A drawing is selected, but text never is as a
 * whole: the next letter would take its place.
 */
export const goToNodeBefore: Command = (state, dispatch, view) => {
  const $cursor = emptyCursor(state);
  if (!$cursor) return selectNodeBackward(state, dispatch, view);
  let { depth } = $cursor;
  const isFirst = () => $cursor.index(depth - 1) === 0 && !$cursor.node(depth).type.spec.isolating;
  while (depth > 1 && isFirst()) depth--;
  const edge = state.doc.resolve($cursor.before(depth));
  if (!edge.nodeBefore?.isTextblock) return selectNodeBackward(state, dispatch, view);
  dispatch?.(state.tr.setSelection(Selection.near(edge, -1)).scrollIntoView());
  return true;
};

/** A formula or a drawing next to the text is selected by the first press, and goes by the next. */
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

/** A link made without a selection goes on over the words typed next, until it is ended. */
export const keepTypingLink = new Plugin({
  appendTransaction(transactions, before, { selection, tr }) {
    const link = before.storedMarks && marks["link"]!.isInSet(before.storedMarks);
    const isTyping = transactions.some(({ docChanged }) => docChanged) && selection.empty;
    if (!link || !isTyping || !link.isInSet(selection.$from.nodeBefore?.marks ?? [])) return null;
    return tr.addStoredMark(link);
  },
});

/** Behind a link whose text is code, writing goes on as text. */
export const leaveLinkedCode = new Plugin({
  appendTransaction(_transactions, _before, { selection, storedMarks, tr }) {
    const { nodeBefore, nodeAfter } = selection.$from;
    if (storedMarks || !selection.empty || !nodeBefore?.isText) return null;
    const link = marks["link"]!.isInSet(nodeBefore.marks);
    const isCode = marks["code"]!.isInSet(nodeBefore.marks);
    return link && isCode && !link.isInSet(nodeAfter?.marks ?? []) ? tr.setStoredMarks([]) : null;
  },
});

// Callouts, tables and breaks

function calloutAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const type = nodes["callout"]!;
  const range = replaceableBlocks(state.selection);
  if (!range) return false;
  if (!dispatch) return true;
  const { parent, startIndex, endIndex, start, end } = range;
  const title = nodes["callout_title"]!.create(null, noteSchema.text(calloutDefaultTitle("note")));
  const body = parent.children.slice(startIndex, endIndex);
  const tr = state.tr.replaceWith(start, end, type.create(null, [title, ...body]));
  dispatch(tr.setSelection(TextSelection.create(tr.doc, start + 2)).scrollIntoView());
  return true;
}

/** The innermost blocks of the selection that a callout may hold and stand in for. */
function replaceableBlocks({ $from, $to }: Selection): NodeRange | undefined {
  const type = nodes["callout"]!;
  const titled = type.contentMatch.matchType(nodes["callout_title"]!)!;
  for (let depth = $from.sharedDepth($to.pos); depth >= 0; depth--) {
    if ($from.node(depth).inlineContent) continue;
    const range = new NodeRange($from, $to, depth);
    const { parent, startIndex, endIndex } = range;
    if (
      parent.canReplaceWith(startIndex, endIndex, type) &&
      titled.matchFragment(parent.content, startIndex, endIndex)?.validEnd
    ) {
      return range;
    }
  }
  return undefined;
}

function insertTable(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  if (!dispatch) return true;
  const row = (type: string) =>
    noteSchema.node(
      "table_row",
      null,
      [0, 1, 2].map(() => nodes[type]!.createAndFill()!),
    );
  const table = noteSchema.node("table", null, [
    row("table_header"),
    row("table_cell"),
    row("table_cell"),
  ]);
  const { tr } = state;
  goBehind(tr);
  const { from } = tr.selection;
  tr.replaceSelectionWith(table);

  let nearest: number | undefined;
  tr.doc.descendants((node, pos) => {
    if (node.type !== nodes["table"]) return !node.isTextblock;
    if (nearest === undefined || Math.abs(pos - from) < Math.abs(nearest - from)) nearest = pos;
    return false;
  });
  if (nearest !== undefined) {
    tr.setSelection(Selection.near(tr.doc.resolve(nearest + 1)));
  }
  dispatch(tr.scrollIntoView());
  return true;
}

export const insertHardBreak: Command = (state, dispatch) => {
  dispatch?.(state.tr.replaceSelectionWith(noteSchema.node("hard_break")).scrollIntoView());
  return true;
};

/** A cell is one paragraph, which cannot be split. */
export const breakInCell: Command = (state, dispatch) => {
  const { $from, $to } = state.selection;
  // Around the whole note, which can be selected too, there is nothing.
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
