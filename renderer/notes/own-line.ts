// Two people who press Enter at one place have done the same, so there is one empty item for
// both, and no text tells whose it is. Whoever writes in it first keeps it: the other's editor
// begins another one above it, where their words cannot run into those.

import { MapMode, StateField, Transaction, type TransactionSpec } from "@codemirror/state";
import { withNumbers, withoutNumbers } from "../../shared/list-numbers.ts";
import { mergeText } from "../../shared/text-merge.ts";

/** An item left empty for longer is anybody's: a window that is left alone writes nothing. */
export const OWN_LINE_MS = 60_000;

/** When the caret was brought to its place by an edit made here; 0 when it has moved since. */
export const editedAt = StateField.define<number>({
  create: () => 0,
  update(time, tr) {
    if (tr.annotation(Transaction.addToHistory) === false) return time;
    if (tr.docChanged) return tr.annotation(Transaction.time)!;
    return tr.newSelection.eq(tr.startState.selection) ? time : 0;
  },
});

const ONLY_MARKS = /^[ \t>]*(?:(?:[-*+]|\d+[.)]) +(?:\[ \] +)?)?$/;

/**
 * Others' change to the source, with their words in a line of their own. Undefined unless they
 * have written in one that was just begun here.
 */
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
