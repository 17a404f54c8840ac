// Undo and redo of a note's text. Others' words stay when those typed around them are taken
// back, and do not run into the next ones.

import { history, historyKeymap } from "@codemirror/commands";
import { Prec, Transaction, type ChangeSpec, type Extension } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";

export const sourceHistory: Extension = [
  history(),
  keymap.of(historyKeymap),
  // After the listeners that tell of the undo itself.
  Prec.lowest(
    EditorView.updateListener.of(({ view, transactions }) => {
      const last = transactions.at(-1);
      const changes = last?.isUserEvent("undo") ? missingBlanks(last) : [];
      if (changes.length) {
        view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) });
      }
    }),
  ),
];

function missingBlanks({ changes, newDoc }: Transaction): ChangeSpec[] {
  const emptied: number[] = [];
  changes.iterChanges((_fromA, _toA, from, to) => void (from === to && emptied.push(from)), true);
  // In one place, nobody has written in between.
  if (emptied.length < 2) return [];
  return emptied
    .filter((from) => /^\S\S$/.test(newDoc.sliceString(from - 1, from + 1)))
    .map((from) => ({ from, insert: " " }));
}
