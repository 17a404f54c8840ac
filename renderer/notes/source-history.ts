// Undo and redo for the source editor. Words by others stay when the text around them is taken back
// or restored, with one space between them and their neighbours.

import { history, historyKeymap, redo } from "@codemirror/commands";
import {
  Prec,
  RangeSet,
  RangeValue,
  StateField,
  Transaction,
  type ChangeSpec,
  type Range,
} from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import type { TextChange } from "../../shared/text-merge.ts";
import { numbersOf, rememberLostNumbers } from "./source-numbers.ts";

const THEIRS = new (class extends RangeValue {})();

const othersWords = StateField.define<RangeSet<RangeValue>>({
  create: () => RangeSet.empty,
  update(words, tr) {
    const add: Range<RangeValue>[] = [];
    if (tr.annotation(Transaction.addToHistory) === false) {
      tr.changes.iterChanges((_fromA, _toA, from, to) => {
        if (from < to) add.push(THEIRS.range(from, to));
      });
    }
    return words.map(tr.changes).update({ add });
  },
});

export const sourceHistory = [
  history(),
  othersWords,
  rememberLostNumbers((tr) => (isFromHistory(tr) ? tr.startState.field(othersWords) : undefined)),
  // With Caps Lock on, the editor would otherwise take this for the shortcut without Shift.
  Prec.high(
    EditorView.domEventHandlers({
      keydown(event, view) {
        const isRedo = event.shiftKey && (event.ctrlKey || event.metaKey) && !event.altKey;
        if (!isRedo || event.key.toLowerCase() !== "z") return false;
        redo(view);
        return true;
      },
    }),
  ),
  keymap.of(historyKeymap),
  // Runs after the listeners that report the undo itself.
  Prec.lowest(
    EditorView.updateListener.of(({ view, transactions }) => {
      const last = transactions.at(-1);
      if (!last || !isFromHistory(last)) return;
      const numbers = numbersOf(last, last.startState.field(othersWords));
      const changes = [...numbers, ...blanksOf(last, numbers)];
      if (changes.length) {
        view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) });
      }
    }),
  ),
];

const ITEM_NUMBER = /^[ \t>]*\d+[.)](?!\S)/;

const isFromHistory = (tr: Transaction): boolean =>
  tr.isUserEvent("undo") || tr.isUserEvent("redo");

/** The changes that leave exactly one space between words by others and the words beside them. */
function blanksOf(tr: Transaction, numbers: TextChange[]): ChangeSpec[] {
  const places = new Set<number>();
  let isDeletion = true;
  tr.changes.iterChanges((_fromA, _toA, from, to) => {
    isDeletion &&= from === to;
    places.add(from).add(to);
  }, true);
  const hasTheirs = (from: number, to: number) => {
    let has = false;
    tr.state.field(othersWords).between(from, to, () => void (has = true));
    return has;
  };
  const isAroundTheirs = hasTheirs(Math.min(...places) - 1, Math.max(...places) + 1);
  return [...places].flatMap((from): ChangeSpec[] => {
    const number = numbers.find((number) => number.from <= from && from <= number.to);
    if (number) {
      // Where text is removed, the words on both sides meet.
      const sides =
        tr.newDoc.sliceString(number.from - 1, number.from) +
        tr.newDoc.sliceString(number.to, number.to + 1);
      return !number.insert && from === number.to && /^\S\S$/.test(sides)
        ? [{ from, insert: " " }]
        : [];
    }
    const around = tr.newDoc.sliceString(from - 1, from + 1);
    if (around === "  ") {
      // After redo of a deletion, the text has to be as it was after the first one.
      const wasThere = isDeletion && tr.isUserEvent("redo");
      return !wasThere && hasTheirs(from - 1, from + 1) ? [{ from, to: from + 1 }] : [];
    }
    // The number of a list item and the sign after it aren't two words.
    const line = tr.newDoc.lineAt(from);
    if (from - line.from < (ITEM_NUMBER.exec(line.text)?.[0].length ?? 0)) return [];
    return /^\S\S$/.test(around) && isAroundTheirs ? [{ from, insert: " " }] : [];
  });
}
