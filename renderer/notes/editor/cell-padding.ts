// To compare and change the words of a table, each cell temporarily gets one space on either side.
// Only for text that is known to be a table; for whole notes there is `mergeUnpadded`.

import { alignItems } from "../../../shared/text-diff.ts";

const BAR = /[ \t]*(?<!\\)\|[ \t]*/g;
const ROW = /(?<!\\)\|/;

export function withoutPadding(text: string): string {
  return text.split("\n").map(plainRow).join("\n");
}

/** Restores the removed spaces, even if the text has changed since. */
export function withPaddingOf(original: string, text: string): string {
  const padded = original.split("\n");
  const lines = text.split("\n");
  const became = alignItems(padded.map(plainRow), lines);
  for (const [from, to] of became) lines[to] = padRow(padded[from]!, lines[to]!);
  return lines.join("\n");
}

function plainRow(line: string): string {
  if (!ROW.test(line)) return line;
  const row = line
    .replace(BAR, " | ")
    .replace(/\|  (?=\|)/g, "| ")
    .trim();
  return `${row.startsWith("|") ? "" : "| "}${row}${row.endsWith("|") ? "" : " |"}`;
}

function padRow(original: string, row: string): string {
  if (plainRow(original) === row || !ROW.test(original)) return original;
  const bars = Array.from(original.matchAll(BAR), ([bar]) => bar);
  const cells = row.split(BAR);
  // The first and last "|" of a row may be missing.
  if (!/^\s*\|/.test(original)) cells.shift();
  if (!/\|\s*$/.test(original)) cells.pop();
  if (cells.length !== bars.length + 1) return row;
  // All spaces of an empty cell belong to the "|" before it.
  const before = original.split(BAR);
  const isFilled = (index: number) => before[index] === "" && cells[index] !== "";
  const spaced = bars.map((bar, index) => {
    const left = isFilled(index) ? ` ${bar.trimStart()}` : bar;
    return isFilled(index + 1) ? `${left.trimEnd()} ` : left;
  });
  return cells.map((cell, index) => cell + (spaced[index] ?? "")).join("");
}
