// Two versions of a text, merged by lines and words. Where both wrote the same words anew,
// both stay.

import { mergeText, wordsOf } from "../../../shared/text-merge.ts";

export function mergeBodies(base: string, one: string, other: string): string {
  if (one === other || other === base) return one;
  return one === base ? other : (mergeText(base, one, other)?.text ?? one);
}

/** Of two new names both stay, since nobody can tell which is meant. */
export function mergeNames(base: string, one: string, other: string): string {
  const joined = joinName(base, one, other);
  if (joined !== undefined) return joined;
  return [...new Set([one, other].flatMap((name) => name.split(BETWEEN)))].join(BETWEEN);
}

const BETWEEN = " / ";

/** Undefined when both changed the same words, or wrote at the same place. */
export function joinName(base: string, one: string, other: string): string | undefined {
  if (one === other || other === base) return one;
  if (one === base) return other;
  const [was, here, there] = [base, one, other].map(wordsOf) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ];
  // With nothing left of what both knew, words of two names would make a third.
  if (was.intersection(here).isDisjointFrom(there)) return undefined;
  const joined = mergeText(base, one, other)?.text ?? one;
  const isClear = joined === (mergeText(base, other, one)?.text ?? other);
  return isClear && !joined.includes("\n") ? joined : undefined;
}
