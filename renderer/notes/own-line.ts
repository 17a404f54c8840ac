// If two people press Enter in one place, the one new empty item belongs to whoever writes first.
// The other's editor creates another above it, so that their words don't run into each other.

import { MapMode, StateField, Transaction, type TransactionSpec } from "@codemirror/state";
import { withNumbers, withoutNumbers } from "../../shared/list-numbers.ts";
import { mergeText } from "../../shared/text-merge.ts";

/** After this time, an empty item belongs to nobody, so an unused window changes nothing. */
export const OWN_LINE_MS = 60_000;

/** When an edit made here last moved the cursor; 0 if it has moved in another way since. */
export const editedAt = StateField.define<number>({
  create: () => 0,
  update(time, tr) {
    if (tr.annotation(Transaction.addToHistory) === false) return time;
    if (tr.docChanged) return tr.annotation(Transaction.time)!;
    return tr.newSelection.eq(tr.startState.selection) ? time : 0;
  },
});

const ONLY_MARKS = /^[ \t>]*(?:(?:[-*+]|\d+[.)]) +(?:\[ \] +)?)?$/;

/** Puts others' words in a line of their own. Undefined unless they wrote in a line begun here. */
export function withOwnLine(change: Transaction): TransactionSpec | undefined {
  const { startState: before, changes, newDoc } = change;
  const { head, empty } = before.selection.main;
  const own = before.doc.lineAt(head);
  if (!empty || head < own.to || !ONLY_MARKS.test(own.text)) return undefined;
  if (Date.now() - before.field(editedAt) > OWN_LINE_MS) return undefined;
  const taken = newDoc.lineAt(change.newSelection.main.head);
  const isDeleted = changes.mapPos(own.from, -1, MapMode.TrackBefore) === null;
  if (isDeleted || ONLY_MARKS.test(`${taken.text} `)) return undefined;

  const [mine, lines] = [before.doc, newDoc].map((doc) =>
    withoutNumbers(doc.toString()).text.split("\n"),
  ) as [string[], string[]];
  const text = withNumbers(lines.toSpliced(taken.number - 1, 0, mine[own.number - 1]!).join("\n"));
  return {
    changes: mergeText(undefined, before.doc.toString(), text)?.changes ?? [],
    selection: { anchor: before.toText(text).line(taken.number).to },
  };
}
