// Keys that order siblings without renumbering them: base-62 fractions, with digits in character
// order. So they compare as plain text, and there is always room for one more in between.

const DIGITS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
const BASE = DIGITS.length;
const FIRST_KEY = "a0";

/**
 * A key between two others. Without one of them, it is only after or before the other. There is no
 * key between "a" and "a0", so the result then comes after both.
 */
export function keyBetween(lower?: string | null, upper?: string | null): string {
  const a = lower ?? undefined;
  const b = upper ?? undefined;
  if (a === undefined && b === undefined) return FIRST_KEY;
  if (a !== undefined && b !== undefined && a >= b) {
    throw new Error(`keyBetween: a ("${a}") must sort before b ("${b}")`);
  }

  const lowerLength = a?.length ?? 0;
  const upperLength = b?.length ?? 0;
  let prefix = "";
  for (let i = 0; ; i++) {
    const low = i < lowerLength ? digitAt(a, i) : -1;
    const high = i < upperLength ? digitAt(b, i) : BASE;

    if (low === -1 && i >= lowerLength && i < upperLength) {
      const middle = Math.floor(high / 2);
      if (middle > 0) return prefix + DIGITS[middle];
      prefix += "0";
      continue;
    }
    if (high - low > 1) return prefix + DIGITS[Math.floor((low + high) / 2)];

    prefix += DIGITS[Math.max(low, 0)];
    if (a !== undefined && i + 1 >= lowerLength && i + 1 >= upperLength) return prefix + "V";
  }
}

export function keyAfter(last?: string | null): string {
  return keyBetween(last);
}

/** -1 for a character outside the alphabet, which another device may have written. */
function digitAt(key: string | undefined, index: number): number {
  return DIGITS.indexOf(key?.[index] ?? "?");
}
