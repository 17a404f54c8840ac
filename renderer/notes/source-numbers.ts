// Corrects the numbers of a list after undo and redo. When others add an item, the history takes
// all numbers that change below it for words by others, and old ones would stay or come back.

import { invertedEffects } from "@codemirror/commands";
import {
  StateEffect,
  StateField,
  Transaction,
  type RangeSet,
  type RangeValue,
} from "@codemirror/state";
import { NEXT, numbersIn, withoutNumbers } from "../../shared/list-numbers.ts";
import type { TextChange } from "../../shared/text-merge.ts";

type Words = RangeSet<RangeValue>;

/** Marks a step that restores items without knowing their numbers. */
const lacksNumbers = StateEffect.define();

/** Marks a step that numbers items again, once for each number it writes. */
const writesNumber = StateEffect.define<string>();

/** Places where others have deleted lines, with what was written there since. */
const gaps = StateField.define<{ from: number; to: number }[]>({
  create: () => [],
  update(before, tr) {
    const { changes, startState } = tr;
    const places = before.map(({ from, to }) => {
      return { from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) };
    });
    if (tr.annotation(Transaction.addToHistory) === false) {
      changes.iterChanges((fromA, toA, from, to) => {
        if (toA > startState.doc.lineAt(fromA).to) places.push({ from, to });
      });
    }
    return places;
  },
});

/** `othersBefore` returns the words by others in the text before undo or redo. */
export function rememberLostNumbers(othersBefore: (tr: Transaction) => Words | undefined) {
  const effects = invertedEffects.of((tr) => {
    const others = othersBefore(tr);
    const losesOne = others && othersNumbers(tr, others).some(({ isLeftOver }) => isLeftOver);
    return [
      ...(losesOne ? [lacksNumbers.of(null)] : []),
      ...replacedNumbers(tr).map((number) => writesNumber.of(number)),
    ];
  });
  return [gaps, effects];
}

/** The changes that correct the numbers after the step, in order. */
export function numbersOf(tr: Transaction, others: Words): TextChange[] {
  const changes = othersNumbers(tr, others).map(({ from, to, isLeftOver }) => {
    return { from, to, insert: isLeftOver ? "" : NEXT };
  });
  for (const stray of strayNumbers(tr)) {
    const beside = changes.find(({ from, to }) => from <= stray.to && stray.from <= to);
    if (!beside) changes.push(stray);
    else {
      beside.from = Math.min(beside.from, stray.from);
      beside.to = Math.max(beside.to, stray.to);
    }
  }
  if (tr.effects.some((effect) => effect.is(lacksNumbers))) {
    tr.changes.iterChanges((_fromA, _toA, from, to) => {
      const start = tr.newDoc.lineAt(from).from;
      for (const { index, 0: indent } of tr.newDoc.sliceString(start, to).matchAll(NO_NUMBER)) {
        const at = start + index + indent.length;
        if (at >= from) changes.push({ from: at, to: at, insert: NEXT });
      }
    });
  }
  if (!changes.length) return [];

  changes.sort((a, b) => a.from - b.from);
  const counted = numbersIn(tr.state.changes(changes).apply(tr.newDoc).toString()).values();
  return changes
    .map((change) => ({ ...change, insert: change.insert && counted.next().value!.number }))
    .filter(({ from, to, insert }) => insert !== tr.newDoc.sliceString(from, to));
}

const NO_NUMBER = /^[ \t>]*(?=[.)](?!\S))/gm;

/** Numbers that others have written as part of the count, by their position after the step. */
function othersNumbers({ startState, changes, newDoc }: Transaction, others: Words) {
  if (!others.size) return [];
  const stays = (at: number) => changes.mapPos(at, 1) < changes.mapPos(at + 1, -1);
  let growth = 0;
  return withoutNumbers(startState.doc.toString()).taken.flatMap(({ at, length, number }) => {
    const start = at + growth;
    const sign = start + number.length;
    growth += number.length - length;
    let [isTheirs, isOnlyNumber] = [false, false];
    others.between(start, sign, (from, to) => {
      isTheirs ||= from <= start && to >= sign;
      isOnlyNumber ||= to === sign;
    });
    if (!isTheirs || !stays(start)) return [];

    if (!stays(sign)) {
      const [from, to] = [changes.mapPos(start, 1), changes.mapPos(sign, -1)];
      return isOnlyNumber ? [{ from, to, isLeftOver: true }] : [];
    }
    const to = changes.mapPos(sign, 1);
    const [, digits] = /^[ \t>]*(\d+)$/.exec(newDoc.sliceString(newDoc.lineAt(to).from, to)) ?? [];
    return digits ? [{ from: to - digits.length, to, isLeftOver: false }] : [];
  });
}

function replacedNumbers({ changes, startState: { doc } }: Transaction): string[] {
  const numbers: string[] = [];
  changes.iterChanges((from, to, _fromB, _toB, insert) => {
    if (from === to || !DIGITS.test(insert.line(1).text)) return;
    const isNumber = /^[ \t>]*\d+[.)]$/.test(doc.sliceString(doc.lineAt(from).from, to + 1));
    if (isNumber) numbers.push(doc.sliceString(from, to));
  }, true);
  return numbers;
}

const DIGITS = /^\d+$/;

/** Old numbers that the step has put back where their items were, or after restored words. */
function strayNumbers({ effects, changes, startState }: Transaction): TextChange[] {
  const numbers = effects.flatMap((effect) => (effect.is(writesNumber) ? effect.value : []));
  if (!numbers.length) return [];
  const inGaps: { text: string; end: number }[] = [];
  changes.iterChanges((fromA, toA, _from, end, insert) => {
    const text = insert.toString();
    const isInGap = startState.field(gaps).some(({ from, to }) => fromA <= to && from <= toA);
    const isAtLineEnd = toA === startState.doc.lineAt(toA).to;
    if (isInGap && isAtLineEnd) inGaps.push({ text, end });
    else if (numbers.includes(text)) numbers.splice(numbers.indexOf(text), 1);
  }, true);
  // An exact match is tried first, because the restored words may end with the same number.
  return inGaps
    .sort((a, b) => a.text.length - b.text.length)
    .flatMap(({ text, end }) => {
      let words = text;
      for (const number of numbers.toReversed()) {
        if (!words.endsWith(number)) continue;
        words = words.slice(0, -number.length);
        numbers.splice(numbers.lastIndexOf(number), 1);
      }
      return words === text ? [] : { from: end - text.length + words.length, to: end, insert: "" };
    });
}
