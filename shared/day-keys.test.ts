/*
 * Checks the month grid at its smallest and largest number of rows.
 */
import { expect, test } from "vitest";
import { calendarMonth } from "./day-keys.ts";

/**
 * Months count from 0: February 2015 starts on Sunday, 28 / 7 = 4 rows; August 2026 starts on
 * Saturday, (6 + 31) / 7 rounds up to 6.
 */
const months = [
  { name: "four full weeks", month: [2015, 1], weeks: 4, first: [1, 2, 3, 4, 5, 6, 7], last: 28 },
  { name: "a late start", month: [2026, 7], weeks: 6, first: [, , , , , , 1], last: undefined },
] as const;

for (const { name, month, weeks, first, last } of months) {
  test(`a month with ${name}`, () => {
    const rows = calendarMonth(month[0], month[1]).weeks;
    expect(rows).toHaveLength(weeks);
    expect(rows[0]).toEqual([...first]);
    expect(rows.at(-1)!.at(-1)).toBe(last);
    expect(rows.every((row) => row.length === 7)).toBe(true);
  });
}
