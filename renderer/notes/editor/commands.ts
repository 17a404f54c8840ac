// The toolbar's actions in the live editor. Each makes its change in one transaction, so it can be
// undone in one step.

import { setBlockType, toggleMark, wrapIn } from "prosemirror-commands";
import { NodeRange, type Node, type ResolvedPos } from "prosemirror-model";
import { wrapInList } from "prosemirror-schema-list";
import {
  NodeSelection,
  Selection,
  TextSelection,
  type Command,
  type EditorState,
  type Transaction,
} from "prosemirror-state";
import { calloutDefaultTitle } from "../markdown-kit.ts";
import type { FormatAction } from "../source-actions.ts";
import { writeAsText } from "./as-text.ts";
import { closeHistory } from "./own-history.ts";
import { noteSchema, textAttr } from "./schema.ts";

/**
 * Maps the toolbar's actions to ProseMirror commands, which `applyPmAction` looks up and runs. A
 * command called without `dispatch` only reports whether it could act; with it, the command builds
 * a transaction and hands it over. `followedBy` hooks into that handover, so further changes join
 * the transaction before it reaches the editor. Inserting commands first settle the selection: it
 * either narrows to the words that the new node takes over, or moves behind them.
 */
const { nodes, marks } = noteSchema;

/**
 * In a selection that is only partly bold, the first use makes all of it bold. The mark is removed
 * only once the whole selection has it.
 */
const mark = (name: string): Command =>
  toggleMark(marks[name]!, null, { removeWhenPresent: false });

/** The target of a new wiki link until the user enters one. */
export const NEW_TARGET = "Note title";

/**
 * The entries are built while the module loads, so `nodes`, `marks` and `mark` have to be defined
 * above. The functions further down are hoisted. A pattern given to `insert` decides which
 * selected words may become the node's content: `a|b` can't be a wiki link's target, so that link
 * gets `NEW_TARGET` and is placed after the words.
 */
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
  link: toggleMark(marks["link"]!, { href: "url" }),
  image: followedBy(
    insert((words = "alt") => noteSchema.node("image", { src: "", alt: words }), /./),
    selectImage,
  ),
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
  action: FormatAction,
): boolean {
  // Undoing the action must not remove the words that were typed just before.
  const closed = followedBy(ACTIONS[action], (tr) => tr.docChanged && closeHistory(tr));
  return closed(state, dispatch);
}

/** The command, with a further change in the same transaction. */
export function followedBy(command: Command, change: (tr: Transaction) => unknown): Command {
  // With nested calls the inner change runs first: a new image is selected by `selectImage`, then
  // the history is closed, then the transaction is dispatched.
  return (state, dispatch, view) => {
    const changed = (tr: Transaction) => {
      change(tr);
      dispatch?.(tr);
    };
    // Without `dispatch` the command must not receive a callback either, or a mere check would
    // build and change a transaction.
    return command(state, dispatch && changed, view);
  };
}

function codeAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const type = nodes["code_block"]!;
  // Called without `dispatch`, this only checks whether a selected block can become code.
  if (!setBlockType(type, { lang: "" })(state)) return false;
  const { tr } = state;
  // This comes before the change of type, which would remove inline nodes and marks that a code
  // block doesn't admit. The ranges belong to the old document, so they are mapped through what
  // earlier rounds have written.
  for (const { $from, $to } of state.selection.ranges) {
    writeAsText(tr, tr.mapping.map($from.pos, -1), tr.mapping.map($to.pos));
  }
  // `tr.selection` already follows the rewritten text, so its positions need no mapping here.
  for (const { $from, $to } of tr.selection.ranges) {
    // Blocks that are already code keep their language.
    tr.setBlockType($from.pos, $to.pos, type, (block) => ({
      lang: block.type === type ? textAttr(block, "lang") : "",
    }));
  }
  dispatch?.(tr.scrollIntoView());
  return true;
}

/** The selected words become a part of the new node if possible. Otherwise it comes after them. */
function insert(create: (words?: string) => Node, words?: RegExp): Command {
  return (state, dispatch) => {
    const { tr } = state;
    const chosen = words && chosenWords(state);
    const used = chosen && words.test(chosen) ? chosen.trim() : "";
    if (used) {
      // A space that was selected together with a word stays beside it.
      const start = state.selection.from + chosen!.indexOf(used);
      // With " foo " selected from position 10, `used` is "foo" and starts at 11, so 11 to 14 is
      // replaced and both spaces stay. Counting letters as positions works because `chosenWords`
      // admits nothing but text.
      tr.setSelection(TextSelection.create(tr.doc, start, start + used.length));
    } else goAfter(tr);
    dispatch?.(tr.replaceSelectionWith(create(used || undefined)).scrollIntoView());
    return true;
  };
}

/** The selected text; undefined if something else than letters is selected. */
function chosenWords({ selection, doc }: EditorState): string | undefined {
  const { $from, $to, from, to, empty } = selection;
  if (empty || !$from.sameParent($to) || !$from.parent.inlineContent) return undefined;
  let isText = !$from.parent.type.spec.code;
  // `textBetween` would leave out an image between two words, and the insertion would then delete
  // it. Linked text is refused as well.
  doc.nodesBetween(from, to, (node) => {
    if (node.isInline && (!node.isText || marks["link"]!.isInSet(node.marks))) isText = false;
  });
  return isText ? doc.textBetween(from, to) : undefined;
}

/** Moves the cursor after the selection, so that nothing is replaced. */
function goAfter(tr: Transaction): void {
  const { selection, doc } = tr;
  if (selection.empty) return;
  const $end = doc.resolve(selection.to);
  // After a selected block the end may lie between blocks, where no cursor can stand. The next
  // place for text is taken, or else the nearest one before.
  const place = $end.parent.inlineContent
    ? TextSelection.create(doc, selection.to)
    : (Selection.findFrom($end, 1, true) ?? Selection.findFrom($end, -1, true));
  if (place) tr.setSelection(place);
  else {
    // A document without any place for text gets an empty paragraph at its end.
    tr.insert(doc.content.size, nodes["paragraph"]!.create());
    tr.setSelection(Selection.atEnd(tr.doc));
  }
}

/** Selects a new picture, so that the user can enter its address. */
function selectImage(tr: Transaction): void {
  const { nodeBefore, pos } = tr.selection.$from;
  // An image takes up one position, so it starts at `pos - 1`. If it didn't land directly before
  // the cursor, the selection stays.
  if (nodeBefore?.type === nodes["image"]) tr.setSelection(NodeSelection.create(tr.doc, pos - 1));
}

function toggleHeading(level: number): Command {
  return (state, dispatch) => {
    // Using the level that the block already has turns it back into a paragraph; another level
    // only changes the heading.
    const type = isHeading(state.selection, level) ? nodes["paragraph"]! : nodes["heading"]!;
    return setBlockType(type, type === nodes["heading"] ? { level } : null)(state, dispatch);
  };
}

function isHeading(selection: Selection, level: number): boolean {
  const { $from, to } = selection;
  const selected = selection instanceof NodeSelection ? selection.node : undefined;
  const block = selected?.isTextblock ? selected : $from.parent;
  // A selection that reaches beyond its first block doesn't count as a heading, so all its blocks
  // become headings instead of being reset.
  if (block === $from.parent && to > $from.end()) return false;
  return block.type === nodes["heading"] && block.attrs["level"] === level;
}

// Lists

interface Found {
  node: Node;
  /** The position directly before the node. */
  pos: number;
  depth: number;
}

export function findAround($pos: ResolvedPos, type: string): Found | undefined {
  // Goes from the innermost node outwards and stops before the document itself, which has no
  // position before it.
  for (let depth = $pos.depth; depth > 0; depth--) {
    const node = $pos.node(depth);
    if (node.type.name === type) return { node, pos: $pos.before(depth), depth };
  }
  return undefined;
}

function taskAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const item = findAround(state.selection.$from, "list_item");
  if (item) {
    // `null` means an item without a checkbox, `false` an open task. Using the action on a ticked
    // task therefore removes the checkbox together with its tick.
    const checked = item.node.attrs["checked"] === null ? false : null;
    dispatch?.(state.tr.setNodeAttribute(item.pos, "checked", checked));
    return true;
  }
  const listOfTasks = followedBy(wrapInList(nodes["bullet_list"]!), (tr) => {
    const { from, to } = tr.selection;
    // Setting an attribute changes no sizes, so the positions stay valid during the walk. Items
    // that already have a checkbox keep its state.
    tr.doc.nodesBetween(from, to, (node, pos) => {
      if (node.type === nodes["list_item"] && node.attrs["checked"] === null) {
        tr.setNodeAttribute(pos, "checked", false);
      }
    });
  });
  return listOfTasks(state, dispatch);
}

// Callouts and tables

function calloutAction(state: EditorState, dispatch?: (tr: Transaction) => void): boolean {
  const type = nodes["callout"]!;
  const range = replaceableBlocks(state.selection);
  if (!range) return false;
  if (!dispatch) return true;
  const { parent, startIndex, endIndex, start, end } = range;
  const title = nodes["callout_title"]!.create(null, noteSchema.text(calloutDefaultTitle("note")));
  const body = parent.children.slice(startIndex, endIndex);
  const tr = state.tr.replaceWith(start, end, type.create(null, [title, ...body]));
  // With the callout at position 5, 6 is inside it and 7 is inside its title, before the first
  // letter.
  dispatch(tr.setSelection(TextSelection.create(tr.doc, start + 2)).scrollIntoView());
  return true;
}

/** The innermost selected blocks that can be put into a callout. */
function replaceableBlocks({ $from, $to }: Selection): NodeRange | undefined {
  const type = nodes["callout"]!;
  const titled = type.contentMatch.matchType(nodes["callout_title"]!)!;
  // Starts at the deepest node that contains both ends and moves outwards. Two things must hold:
  // the parent accepts a callout in place of the blocks, and the blocks are complete, valid
  // content after a title. `calloutAction` relies on this, as `create` doesn't check content.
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
  goAfter(tr);
  // `replaceSelectionWith` may put the table beside the paragraph or split it, so its final
  // position is unknown. The cursor's old position serves to find it again.
  const { from } = tr.selection;
  tr.replaceSelectionWith(table);

  let nearest: number | undefined;
  tr.doc.descendants((node, pos) => {
    if (node.type !== nodes["table"]) return !node.isTextblock;
    // With `from` at 20 and tables at 3 and 21, the distances are 17 and 1, so the second is
    // chosen. Tables inside other tables aren't visited.
    if (nearest === undefined || Math.abs(pos - from) < Math.abs(nearest - from)) nearest = pos;
    return false;
  });
  if (nearest !== undefined) {
    // One position further is inside the table, from where `near` finds the first header cell.
    tr.setSelection(Selection.near(tr.doc.resolve(nearest + 1)));
  }
  dispatch(tr.scrollIntoView());
  return true;
}
