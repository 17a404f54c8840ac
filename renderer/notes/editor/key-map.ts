// The live editor's own keys. The editor library's keys handle everything else.

import {
  chainCommands,
  createParagraphNear,
  exitCode,
  joinBackward,
  joinForward,
  liftEmptyBlock,
  selectNodeForward,
  splitBlock,
} from "prosemirror-commands";
import { liftListItem, sinkListItem } from "prosemirror-schema-list";
import { Selection, type Command, type Transaction } from "prosemirror-state";
import { goToNextCell } from "prosemirror-tables";
import type { FormatAction } from "../source-actions.ts";
import { keepingAll } from "./as-text.ts";
import { applyPmAction, followedBy } from "./commands.ts";
import {
  afterSelected,
  breakInCell,
  deleteEmptyListItemAtStart,
  deleteSelected,
  exitCallout,
  goToNodeBefore,
  insertHardBreak,
  intoCode,
  intoNewRow,
  joinOverListBoundary,
  leaveCalloutTitle,
  lineInPlace,
  newlineInCode,
  outOfTable,
  selectDrawing,
  splitListItemTask,
  stayInNote,
  toEnd,
} from "./key-commands.ts";
import { redo, undo } from "./own-history.ts";
import { noteSchema } from "./schema.ts";

interface KeyMapDeps {
  onSave: () => void;
}

/**
 * The commands in a chain run in order until one returns true, so an entry's place in its chain
 * decides which behaviour wins. The chains below are module constants, which exist by the time
 * this function is called after loading.
 */
export function buildKeymap({ onSave }: KeyMapDeps): Record<string, Command> {
  const listItem = noteSchema.nodes["list_item"]!;
  return {
    "Mod-b": action("bold"),
    "Mod-i": action("italic"),
    "Mod-k": action("link"),
    "Mod-s": () => {
      onSave();
      // True marks the key as handled, which keeps the browser from opening its own save dialog.
      return true;
    },
    "Mod-z": undo,
    // Always handled: with Caps Lock on, the library would otherwise take it for undo.
    "Shift-Mod-z": chainCommands(redo, () => true),
    "Mod-y": redo,
    Enter: afterSelected(followedBy(enter, dropBlank)),
    "Shift-Enter": afterSelected(chainCommands(exitCode, insertHardBreak)),
    "Mod-Enter": chainCommands(exitCode, exitCallout),
    Backspace: backspace,
    "Mod-Backspace": backspace,
    "Shift-Backspace": backspace,
    Delete: deleteForward,
    "Mod-Delete": deleteForward,
    Tab: chainCommands(goToNextCell(1), intoNewRow, sinkListItem(listItem), stayInNote),
    "Shift-Tab": chainCommands(goToNextCell(-1), liftListItem(listItem)),
    "Mod-End": toEnd,
    ArrowUp: chainCommands(intoCode("up", -1), outOfTable("up", -1)),
    ArrowLeft: intoCode("left", -1),
    ArrowDown: chainCommands(intoCode("down", 1), outOfTable("down", 1)),
    ArrowRight: intoCode("right", 1),
  };
}

/**
 * Code comes first, so that Enter there adds a plain line break and no list or block command sees
 * it. A selection over several blocks is replaced before the commands that expect a cursor.
 * breakInCell is reached only once splitBlock has declined.
 */
const enter = chainCommands(
  newlineInCode,
  lineInPlace,
  leaveCalloutTitle,
  splitListItemTask,
  liftEmptyBlock,
  createParagraphNear,
  splitBlock,
  breakInCell,
);

/** Removes a space at the start of a new line, which would be stored as "&#x20;". */
function dropBlank(tr: Transaction): void {
  const { $head } = tr.selection;
  // The pattern also matches nothing, so exec can't return null here. An empty block, or one that
  // begins with a picture, gives an empty blank.
  const [blank] = /^ */.exec($head.parent.firstChild?.text ?? "")!;
  // Spaces at the start of a code line are content and stay. After a line break within a block the
  // offset isn't 0, so nothing is removed there either.
  const isNewLine = !$head.parentOffset && !$head.parent.type.spec.code;
  // Enter before the space in "one two" leaves " two" on the new line, and one character is
  // deleted at the cursor.
  if (blank && isNewLine) tr.delete($head.pos, $head.pos + blank.length);
}

/**
 * deleteSelected takes any selection that isn't empty, so the commands after it deal with a
 * cursor. A drawing has to be selected before joinBackward gets a chance to act on it.
 */
const backspace = chainCommands(
  deleteSelected,
  deleteEmptyListItemAtStart,
  joinOverListBoundary,
  selectDrawing(-1),
  keepingAll(joinBackward, ({ selection }) => selection.from),
  goToNodeBefore,
);

const deleteForward = chainCommands(
  deleteSelected,
  selectDrawing(1),
  keepingAll(joinForward, ({ doc, selection: { $to } }) => {
    // Finds where the text of the next block starts. With the paragraphs "ab" and "cd" and the
    // cursor at 3, the first block ends at 4 and the result is 5. That is the same place from
    // which Backspace would join the two. At the end of the note the cursor's own position is
    // used.
    const next = $to.depth ? Selection.findFrom(doc.resolve($to.after()), 1, true) : null;
    return next?.from ?? $to.pos;
  }),
  selectNodeForward,
);

const action =
  (name: FormatAction): Command =>
  (state, dispatch) =>
    applyPmAction(state, dispatch, name);
