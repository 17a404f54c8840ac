/*
 * Checks which stored copy of a calendar event is shown, and which write targets survive a partial
 * answer. Each table row goes through the deduplication and is compared as a list of joined ids.
 * The last test feeds the merged targets into the remembered list.
 */
import { expect, test } from "vitest";
import type { CalendarHome, CalendarTarget } from "./calendar.ts";
import {
  dedupeCalendarDocs,
  mergeWriteTargets,
  rememberedWriteTargets,
} from "./calendar-identity.ts";
import type { Document, DocumentData } from "./documents.ts";

/**
 * The data is spread after the default start, so a case can replace it; copies that don't share
 * it.
 */
function copy(id: string, data: DocumentData, title = "Team sync"): Document {
  const at = "2026-03-01T00:00:00.000Z";
  const rest = { space: "personal", body: "", tags: [], createdAt: at, updatedAt: at };
  return {
    id,
    type: "calendar-event",
    title,
    data: { start: "2026-03-02T09:00:00Z", ...data },
    ...rest,
  };
}

const calendars = (serverId: string, ...ids: string[]): CalendarTarget => ({
  serverId,
  calendars: ids.map((id) => ({ id, name: id })),
});
const home: CalendarHome = { kind: "mcp", serverId: "S", calendarId: "W" };

/**
 * In the first case "a" scores 300 for the default calendar and "b" 50 for being writable, so "a"
 * wins although it comes second. In the second, "a" gets 0 and "b" 50. The third ties at 0 and
 * keeps the input order; 10:30+01:00 is 09:30Z.
 */
const cases = [
  {
    name: "the copy in the default calendar stands for the event",
    docs: [
      copy("b", { iCalUID: "X@1", serverId: "T", calendarId: "q" }),
      copy("a", { iCalUID: "x@1", serverId: "S", calendarId: "W" }),
    ],
    preference: { defaultHome: home, writableTargets: [calendars("T", "q")] },
    shown: ["a+b"],
  },
  {
    name: "a calendar of the default server that this device cannot write gives way",
    docs: [
      copy("a", { iCalUID: "x", serverId: "S", calendarId: "X" }),
      copy("b", { iCalUID: "x", serverId: "T", calendarId: "q" }),
    ],
    preference: { defaultHome: home, writableTargets: [calendars("S", "W"), calendars("T", "q")] },
    shown: ["b+a"],
  },
  {
    name: "without an id, title and times tell the copies",
    docs: [
      copy("a", { end: "2026-03-02T09:30:00Z", serverId: "S" }, " team SYNC "),
      copy("b", { end: "2026-03-02T10:30:00+01:00", serverId: "T" }),
    ],
    preference: {},
    shown: ["a+b"],
  },
  {
    name: "a local event is never taken for a copy, and undated events come last",
    docs: [
      copy("late", { start: "soon" }),
      copy("m", {}),
      { ...copy("l", {}), type: "event" },
      copy("first", { start: "1970-01-01T00:00:00Z" }),
    ],
    preference: {},
    shown: ["first", "m", "l", "late"],
  },
];

for (const { name, docs, preference, shown } of cases) {
  test(name, () => {
    // The shown copy's id comes first, then its aliases by falling score, so "b+a" means "b" won.
    const result = dedupeCalendarDocs(docs, preference).map((event) =>
      [event.id, ...(event.aliases ?? []).map((alias) => alias.id)].join("+"),
    );
    expect(result).toEqual(shown);
  });
}

test("a server whose calendar list did not come keeps its last one while it is connected", () => {
  const known = [calendars("S", "W"), calendars("T", "q"), calendars("gone", "z")];
  const merged = mergeWriteTargets(known, [{ ...calendars("S", "primary"), standIn: true }]);
  expect(merged).toEqual([known[0]]);
  expect(rememberedWriteTargets(known, merged, ["S", "T"])).toEqual([known[0], known[1]]);
});
