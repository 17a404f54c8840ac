/*
 * Checks keys by exact results, by their growth at either end, and by their order after many
 * insertions. The exact keys also pin down how a midpoint is chosen, so changing that rule fails
 * here even if the order still holds.
 */
import { expect, test } from "vitest";
import { keyAfter, keyBetween } from "./sort-keys.ts";

/**
 * In the second row "a" is digit 36 and the open end counts as 62, so the middle, 49, gives "n".
 */
const cases: [string | null, string | null, string][] = [
  [null, null, "a0"],
  ["a0", null, "n"],
  ["n", null, "t"],
  ["z", null, "zV"],
  ["zV", null, "zk"],
  [null, "a0", "I"],
  [null, "1", "0U"],
  ["a0", "n", "g"],
  ["a0", "b", "aV"],
  ["a0", "a1", "a0V"],
  ["a", "a1", "a0U"],
  ["az", "b", "azV"],
  ["a0V", "a1", "a0k"],
  ["Z", "a0", "Z0U"],
];

test.each(cases)("between %s and %s lies %s", (lower, upper, key) => {
  expect(keyBetween(lower, upper)).toBe(key);
});

test("appending and prepending keep giving short keys in order", () => {
  const appended = ["a0"];
  while (appended.length < 13) appended.push(keyAfter(appended.at(-1)));
  expect(appended.join(" ")).toBe("a0 n t w y z zV zk zs zw zy zz zzV");

  const prepended = ["a0"];
  while (prepended.length < 9) prepended.unshift(keyBetween(null, prepended[0]));
  expect(prepended.join(" ")).toBe("07 0F 0U 1 2 4 9 I a0");
});

test("a key fits between any two neighbours, however often one inserts there", () => {
  const keys = ["a0"];
  let seed = 7;
  for (let n = 0; n < 5000; n++) {
    // The fixed seed repeats the same positions in each run. Position 0 or the end leaves one
    // neighbour undefined, an open bound.
    seed = (seed * 48271) % 2147483647;
    const at = seed % (keys.length + 1);
    const key = keyBetween(keys[at - 1], keys[at]);
    if (at > 0) expect(key > (keys[at - 1] ?? "")).toBe(true);
    if (at < keys.length) expect(key < (keys[at] ?? "")).toBe(true);
    keys.splice(at, 0, key);
  }
});

test("bounds in the wrong order are refused", () => {
  expect(() => keyBetween("n", "n")).toThrow('keyBetween: a ("n") must sort before b ("n")');
});
