// Keeps a list item empty that was just begun here when others write in it. own-line.ts does the
// same for the source editor and explains why.

import { TextSelection, type EditorState, type Transaction } from "prosemirror-state";
import { Transform } from "prosemirror-transform";
import { OWN_LINE_MS } from "../own-line.ts";
import { editedAt, externalChange } from "./external-change.ts";

/** If others have written in the cursor's item, their words go into an item of their own. */
export function withOwnItem(state: EditorState, change: Transaction): Transaction {
  const [$own, $taken] = [state.selection.$head, change.selection.$head];
  const isInItem = [$own, $taken].every(
    ($pos) => $pos.depth > 1 && $pos.node(-1).type.name === "list_item" && !$pos.index(-1),
  );
  if (!isInItem || !state.selection.empty || $own.parent.content.size) return change;
  if (!$taken.parent.content.size || change.mapping.mapResult($own.pos).deleted) return change;
  if (change.time - editedAt.getState(state)! > OWN_LINE_MS) return change;

  const at = $taken.before(-1);
  const { type, attrs } = $own.node(-1);
  const { doc } = new Transform(change.doc).insert(at, type.create(attrs, $own.parent));
  // Calculated again, so that no step touches the own item. Undoing that item keeps their words.
  const tr = externalChange(state, doc);
  return tr?.doc.eq(doc) ? tr.setSelection(TextSelection.create(tr.doc, at + 2)) : change;
}
