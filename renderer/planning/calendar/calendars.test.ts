/*
 * Checks that a calendar keeps its given colour only if that is a plain CSS colour, and otherwise
 * gets the one made from its id.
 */
import { expect, test } from "vitest";
import { tagColor } from "../../lib/tags.ts";
import { calendarsFrom } from "./calendars.ts";

const own = tagColor("c");
const colors = [
  { given: "#4285F4", shown: "#4285F4" },
  { given: "rgb(1, 2, 3)", shown: "rgb(1, 2, 3)" },
  { given: "teal", shown: "teal" },
  { given: "url(https://example.org/seen)", shown: own },
  { given: "red url(//example.org)", shown: own },
  { given: 5, shown: own },
];
for (const { given, shown } of colors) {
  test(`a calendar of the colour ${given} loads nothing`, () => {
    const document = { type: "calendar-event", data: { calendarId: "c", color: given } };
    // The local calendar comes first, so the document's own is at index 1.
    expect(calendarsFrom([document], [])[1]?.color).toBe(shown);
  });
}
