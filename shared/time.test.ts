/*
 * Checks how time texts are read and how moments are written, inside inTimeZone where the result
 * depends on the device's zone. The reading cases send each text through both toStoredTime and
 * toUtcInstant, which share timeMs. The other tests cover clock changes, offsets and blanks around
 * a day.
 */
import { describe, expect, test } from "vitest";
import { inTimeZone } from "../tests/stand-ins/time-zone.ts";
import {
  isDateOnly,
  localDateKey,
  localNowLabel,
  localOffset,
  timeMs,
  toLocalIso,
  toLocalNaive,
  toStoredTime,
  toUtcInstant,
} from "./time.ts";

describe("what counts as a time, in Berlin", () => {
  const cases = [
    { text: " 2024-03-01 ", stored: "2024-03-01", instant: "2024-02-29T23:00:00.000Z" },
    { text: "2024-03-01 09:15", stored: "2024-03-01T08:15:00.000Z" },
    { text: "2024-03-01T09:15:00.1239", stored: "2024-03-01T08:15:00.123Z" },
    { text: "2024-03-01T09:15+0100", stored: "2024-03-01T08:15:00.000Z" },
    { text: "2024-03-01 09:15:00z", stored: "2024-03-01T09:15:00.000Z" },
    { text: "2024-02-30", stored: undefined },
    { text: "2023-02-29T10:00", stored: undefined },
    { text: "2024-03-01T24:00", stored: undefined },
    { text: "2024-03-01T10:60", stored: undefined },
    { text: "2024-03-01t09:15", stored: undefined },
    { text: "tomorrow", stored: undefined },
  ];
  // Only the plain day has its own `instant`: it is stored as a day, but its midnight at +01:00 is
  // 23:00 UTC the evening before. Elsewhere the default makes both functions expect the same,
  // undefined included.
  for (const { text, stored, instant = stored } of cases) {
    test(JSON.stringify(text), () => {
      inTimeZone("Europe/Berlin", () => {
        expect(toStoredTime(text)).toBe(stored);
        expect(toUtcInstant(text)).toBe(instant);
      });
    });
  }
});

test("a time that a clock change skips lands after the gap, one that it repeats is the first", () => {
  inTimeZone("Europe/Berlin", () => {
    // With the offset from before the gap, +01:00, 02:30 is 01:30 UTC, which the clock then shows
    // as 03:30 at +02:00.
    expect(toLocalNaive("2024-03-31 02:30")).toBe("2024-03-31T03:30:00");
    expect(toUtcInstant("2024-10-27 02:30")).toBe("2024-10-27T00:30:00.000Z");
  });
});

test("moments are shown on the device's clock", () => {
  const moment = Date.parse("2024-01-01T03:00:00Z");
  inTimeZone("America/St_Johns", () => {
    // localOffset splits the size without its sign: 210 minutes give 3 and 30, while flooring -3.5
    // would give -4.
    expect(toLocalIso(moment)).toBe("2023-12-31T23:30:00-03:30");
    expect(localDateKey(moment)).toBe("2023-12-31");
  });
  inTimeZone("UTC", () => expect(localOffset(moment)).toBe("+00:00"));
  inTimeZone("America/New_York", () => {
    expect(localNowLabel(Date.parse("2026-12-22T00:39:00Z"))).toBe(
      "Monday, December 21, 2026 at 7:39 PM EST (America/New_York)",
    );
  });
});

test("a day must stand alone to be one, though blanks around it are read over", () => {
  expect(isDateOnly(" 2024-03-01")).toBe(false);
  expect(timeMs(" 2024-03-01")).not.toBeNaN();
});
