// The numbers of a list after undo and redo. An item that somebody else adds counts the ones
// below it anew, and the history takes those numbers for their words: it would leave one behind
// when its item goes, and put the old number beside the new one. And it would bring back the old
// number of an item that somebody else has deleted.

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

/** Goes with a step that brings items back whose numbers it does not know. */
const lacksNumbers = StateEffect.define();

/** Goes with a step that counts items anew, for each number that it writes. */
const writesNumber = StateEffect.define<string>();

/** Where others have deleted lines, with what was written there since. */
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

/** `othersBefore` gives others' words in the text that a step of undo or redo starts from. */
export function rememberLostNumbers(othersBefore: (tr: Transaction) => Words | undefined) {
  const effects = invertedEffects.of((tr) => {
    const others = othersBefore(tr);
    const losesOne = others && othersNumbers(tr, others).some(({ isLeft }) => isLeft);
    return [
      ...(losesOne ? [lacksNumbers.of(null)] : []),
      ...replacedNumbers(tr).map((number) => writesNumber.of(number)),
    ];
  });
  return [gaps, effects];
}

/** What sets the numbers right after the step, in order. */
export function numbersOf(tr: Transaction, others: Words): TextChange[] {
  const changes = othersNumbers(tr, others).map(({ from, to, isLeft }) => {
    return { from, to, insert: isLeft ? "" : NEXT };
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

/** The numbers that others wrote and that counted up, by where they stand after the step. */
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
      return isOnlyNumber ? [{ from, to, isLeft: true }] : [];
    }
    const to = changes.mapPos(sign, 1);
    const [, digits] = /^[ \t>]*(\d+)$/.exec(newDoc.sliceString(newDoc.lineAt(to).from, to)) ?? [];
    return digits ? [{ from: to - digits.length, to, isLeft: false }] : [];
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

/** The numbers that the step has put where their items were, also behind words it brings back. */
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
  // Each is found once, and by itself first: the words may end in the same number.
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
