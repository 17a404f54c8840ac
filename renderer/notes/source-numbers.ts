// The numbers of a list after undo and redo. An item that somebody else adds counts the ones
// below it anew, and the history takes those numbers for their words: it would leave one behind
// when its item goes, and put the old number beside the new one.

import { invertedEffects } from "@codemirror/commands";
import { StateEffect, type RangeSet, type RangeValue, type Transaction } from "@codemirror/state";
import { NEXT, numbersIn, withoutNumbers } from "../../shared/list-numbers.ts";
import type { TextChange } from "../../shared/text-merge.ts";

type Words = RangeSet<RangeValue>;

/** Goes with a step that brings items back whose numbers it does not know. */
const lacksNumbers = StateEffect.define();

/** `othersBefore` gives others' words in the text that a step of undo or redo starts from. */
export function rememberLostNumbers(othersBefore: (tr: Transaction) => Words | undefined) {
  return invertedEffects.of((tr) => {
    const others = othersBefore(tr);
    const losesOne = others && othersNumbers(tr, others).some(({ isLeft }) => isLeft);
    return losesOne ? [lacksNumbers.of(null)] : [];
  });
}

/** What sets the numbers right after the step, in order. */
export function numbersOf(tr: Transaction, others: Words): TextChange[] {
  const changes = othersNumbers(tr, others).map(({ from, to, isLeft }) => {
    return { from, to, insert: isLeft ? "" : NEXT };
  });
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

const NO_NUMBER = /^[ \t]*(?=[.)](?!\S))/gm;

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
    const [, digits] = /^[ \t]*(\d+)$/.exec(newDoc.sliceString(newDoc.lineAt(to).from, to)) ?? [];
    return digits ? [{ from: to - digits.length, to, isLeft: false }] : [];
  });
}
