// Undo and redo of a note's text. Others' words stay when those typed around them are taken
// back or come again, with one blank between them and their neighbours.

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
  // With the capitals locked, the key map would take this for the key without Shift.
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
  // After the listeners that tell of the undo itself.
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

/** What leaves one blank between others' words and those beside them. */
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
      // Where one goes, the words on its two sides meet.
      const sides =
        tr.newDoc.sliceString(number.from - 1, number.from) +
        tr.newDoc.sliceString(number.to, number.to + 1);
      return !number.insert && from === number.to && /^\S\S$/.test(sides)
        ? [{ from, insert: " " }]
        : [];
    }
    const around = tr.newDoc.sliceString(from - 1, from + 1);
    if (around === "  ") {
      // Deleted again, a word leaves what it left before.
      const wasThere = isDeletion && tr.isUserEvent("redo");
      return !wasThere && hasTheirs(from - 1, from + 1) ? [{ from, to: from + 1 }] : [];
    }
    // A list's number and its sign are no two words.
    const line = tr.newDoc.lineAt(from);
    if (from - line.from < (ITEM_NUMBER.exec(line.text)?.[0].length ?? 0)) return [];
    return /^\S\S$/.test(around) && isAroundTheirs ? [{ from, insert: " " }] : [];
  });
}
