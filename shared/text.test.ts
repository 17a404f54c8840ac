/*
 * Sends whole addresses and near misses through addressOf and expects the same text back or null.
 */
import { expect, test } from "vitest";
import { addressOf } from "./text.ts";

const cases = [
  { name: "digits", text: "ada1990@home.example", counts: true },
  { name: "signs that real addresses have", text: "o'neil.ada+notes@home-1.example", counts: true },
  { name: "other alphabets", text: "संपर्क@डाटामेल.भारत", counts: true },
  { name: "a sentence", text: "ada@home.example. Your code is 178 960" },
  { name: "a code after a comma", text: "ada@home.example,code:178960" },
  { name: "a letter that looks like a space", text: "ada\u3164code@home.example" },
  { name: "a sign that looks like a space", text: "ada\u2800code@home.example" },
  { name: "more than an address can have", text: `${"a".repeat(250)}@home.example` },
  { name: "a list around it", text: ["ada@home.example"] },
];
for (const { name, text, counts } of cases) {
  test(`an address with ${name} ${counts ? "counts" : "is none"}`, () => {
    // The refused cases leave `counts` out, and undefined chooses null here. The list case gets
    // there because textOf comes before the pattern, so an address inside an array isn't taken out
    // of it.
    expect(addressOf(text)).toBe(counts ? text : null);
  });
}
