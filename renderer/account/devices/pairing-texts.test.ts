/*
 * Checks the pairing texts at the values where their output changes: code length, the second of
 * expiry, the megabyte limit and the shortest bare invite. Unreadable times are covered too, as
 * they must neither show NaN nor count as expired.
 */
import { expect, test } from "vitest";
import {
  countdownLabel,
  formatBytes,
  formatConfirmationCode,
  isExpired,
  looksLikePairInvite,
  sentText,
} from "./pairing-texts.ts";

test("a code reads in two groups, and anything else as it came", () => {
  // The hyphens are dropped before the digits are counted, so their positions don't matter.
  expect(formatConfirmationCode("12-34-56")).toBe("123 456");
  expect(formatConfirmationCode("12345")).toBe("12345");
});

test("the time left counts down to nothing, and an unreadable end never passes", () => {
  const end = "2026-03-02T08:10:00.000Z";
  const before = (seconds: number) => Date.parse(end) - seconds * 1000;
  expect(countdownLabel(end, before(600))).toBe("10:00");
  // Part of a second is cut off: 61.9 becomes 61.
  expect(countdownLabel(end, before(61.9))).toBe("1:01");
  expect(countdownLabel(end, before(-5))).toBe("0:00");
  expect(countdownLabel("soon", 0)).toBe("0:00");
  expect(isExpired(end, before(0))).toBe(true);
  expect(isExpired(end, before(1))).toBe(false);
  expect(isExpired("soon", Date.now())).toBe(false);
});

test("sizes are never nothing, and change their unit at a megabyte", () => {
  // The unit is chosen before rounding, so one byte under a megabyte reads "1024 KB".
  expect([0, 1_048_575, 1_048_576].map(formatBytes)).toEqual(["1 KB", "1024 KB", "1.0 MB"]);
  expect(sentText({ chunks: 1, bytes: 300 })).toBe("Sent 1 KB in 1 chunk.");
});

/**
 * A link needs one character after the separator. Bare text needs 16 characters, and at most two
 * equals signs at its end.
 */
const invites: [text: string, isInvite: boolean][] = [
  ["velmora://pair#", false],
  ["velmora://pair#x", true],
  ["corvanth://pair#", false],
  ["corvanth://pair#x", true],
  ["VELMORA://PAIR#eyJ2", true],
  ["  velmora://pair#eyJ2\n", true],
  ["velmora://pairing#eyJ2Ijox", false],
  ["eyJ2IjoxLCJpZCI6", true],
  ["eyJ2IjoxLCJpZCI6==", true],
  ["eyJ2IjoxLCJpZCI6===", false],
  ["eyJ2IjoxLCJpZCI", false],
  ["https://example.org/pair#eyJ2", false],
];
for (const [text, isInvite] of invites) {
  test(`${JSON.stringify(text)} ${isInvite ? "may be" : "is no"} invite`, () => {
    expect(looksLikePairInvite(text)).toBe(isInvite);
  });
}
