// The live editor's own keys. The framework's base bindings come after them, for what these
// leave unhandled.

import {
  chainCommands,
  createParagraphNear,
  deleteSelection,
  exitCode,
  joinBackward,
  joinForward,
  liftEmptyBlock,
  selectNodeForward,
  splitBlock,
} from "prosemirror-commands";
import { GapCursor } from "prosemirror-gapcursor";
import type { Node } from "prosemirror-model";
import { liftListItem, sinkListItem } from "prosemirror-schema-list";
import { TextSelection, Selection, type Command } from "prosemirror-state";
import { addRowAfter, goToNextCell, isInTable } from "prosemirror-tables";
import { keepingAll } from "./as-text.ts";
import {
  applyPmAction,
  breakInCell,
  deleteEmptyListItemAtStart,
  exitCallout,
  findAround,
  goToNodeBefore,
  insertHardBreak,
  selectDrawing,
  joinOverListBoundary,
  splitListItemTask,
  type FormatAction,
} from "./commands.ts";
import { redo, undo } from "./own-history.ts";
import { noteSchema } from "./schema.ts";

interface KeyMapDeps {
  onSave: () => void;
}

export function buildKeymap({ onSave }: KeyMapDeps): Record<string, Command> {
  const listItem = noteSchema.nodes["list_item"]!;
  return {
    "Mod-b": action("bold"),
    "Mod-i": action("italic"),
    "Mod-k": action("link"),
    "Mod-s": () => {
      onSave();
      return true;
    },
    "Mod-z": undo,
    // With nothing left and the capitals locked, the key would be taken for the one without Shift.
    "Shift-Mod-z": chainCommands(redo, () => true),
    "Mod-y": redo,
    Enter: chainCommands(
      newlineInCode,
      leaveCalloutTitle,
      splitListItemTask,
      liftEmptyBlock,
      createParagraphNear,
      splitBlock,
      breakInCell,
    ),
    "Shift-Enter": chainCommands(exitCode, insertHardBreak),
    "Mod-Enter": chainCommands(exitCode, exitCallout),
    Backspace: backspace,
    "Mod-Backspace": backspace,
    "Shift-Backspace": backspace,
    Delete: deleteForward,
    "Mod-Delete": deleteForward,
    Tab: chainCommands(goToNextCell(1), intoNewRow, sinkListItem(listItem), stayInItem),
    "Shift-Tab": chainCommands(goToNextCell(-1), liftListItem(listItem)),
    "Mod-End": toEnd,
    ArrowUp: chainCommands(intoCode("up", -1), outOfTable("up", -1)),
    ArrowLeft: intoCode("left", -1),
    ArrowDown: chainCommands(intoCode("down", 1), outOfTable("down", 1)),
    ArrowRight: intoCode("right", 1),
  };
}

const backspace = chainCommands(
  deleteSelection,
  deleteEmptyListItemAtStart,
  joinOverListBoundary,
  selectDrawing(-1),
  keepingAll(joinBackward, ({ selection }) => selection.from),
  goToNodeBefore,
);

const deleteForward = chainCommands(
  deleteSelection,
  selectDrawing(1),
  keepingAll(joinForward, ({ doc, selection: { $to } }) => {
    const next = $to.depth ? Selection.findFrom(doc.resolve($to.after()), 1, true) : null;
    return next?.from ?? $to.pos;
  }),
  selectNodeForward,
);

const action =
  (name: FormatAction): Command =>
  (state, dispatch) =>
    applyPmAction(state, dispatch, name);

/** In code a line ending is a character like any other, and two of them end no block. */
const newlineInCode: Command = (state, dispatch) => {
  const { $head, $anchor } = state.selection;
  if (!$head.parent.type.spec.code || !$head.sameParent($anchor)) return false;
  dispatch?.(state.tr.insertText("\n").scrollIntoView());
  return true;
};

/** After the last cell the browser would leave the note, and what is typed next be lost. */
const intoNewRow: Command = (state, dispatch, view) => {
  if (!isInTable(state) || !addRowAfter(state, dispatch)) return false;
  if (dispatch && view) goToNextCell(1)(view.state, dispatch);
  return true;
};

/** An item that goes no deeper: here too the browser would take the next letters elsewhere. */
const stayInItem: Command = ({ selection }) => !!findAround(selection.$from, "list_item");

/** An empty line under the title is there to be written on, not to be pushed down. */
const leaveCalloutTitle: Command = (state, dispatch) => {
  const { $head, empty } = state.selection;
  if ($head.parent.type.name !== "callout_title" || !empty) return false;
  const below = $head.node(-1).maybeChild(1);
  if ($head.parentOffset < $head.parent.content.size || !below?.isTextblock || below.content.size) {
    return false;
  }
  dispatch?.(state.tr.setSelection(Selection.near(state.doc.resolve($head.after()), 1)));
  return true;
};

/** The browser stops before a table, code or a formula at the end, or stays where it is. */
const toEnd: Command = ({ doc, tr }, dispatch) => {
  const end = isClosed(doc.lastChild)
    ? new GapCursor(doc.resolve(doc.content.size))
    : Selection.atEnd(doc);
  dispatch?.(tr.setSelection(end).scrollIntoView());
  return true;
};

/** Where nothing can be written beside a table, the arrow would stay in its last cell. */
function outOfTable(direction: "up" | "down", side: 1 | -1): Command {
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

/** It holds no text of its own, or none that goes on behind it. */
function isClosed(node: Node | null): boolean {
  return !!node && (node.isAtom || node.type.name === "table");
}

/** The browser would step over code: its text is hidden until the caret is in it. */
function intoCode(direction: "up" | "down" | "left" | "right", side: 1 | -1): Command {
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
