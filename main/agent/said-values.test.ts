import { expect, test } from "vitest";
import { addDaysKey } from "../../shared/day-keys.ts";
import { localDateKey } from "../../shared/time.ts";
import { isSaidIn } from "./said-values.ts";

const day = (days: number) => addDaysKey(localDateKey(), days);
const weekday = new Date(2026, 0, 2).toLocaleDateString("en", { weekday: "long" });

test.each([
  ["Choir is tomorrow", day(1), day(40)],
  ["Choir is off next week", day(7), day(21)],
  [`The dentist is on ${weekday}`, "2026-01-02", "2026-01-03"],
  ["Verschieb den Chor morgen auf 20 Uhr", day(1), day(4)],
  ["Der Zahnarzt ist am Freitag", "2026-01-02", "2026-01-03"],
  ["There is no choir on the 12th", "2099-01-12", "2099-01-22"],
  ["Choir is at 19:30 on the 6th", "2099-01-06", "2099-01-30"],
  ["Lena has cello at 5 now", "17:00", "17:30"],
  ["Le train part à 14h15", "14:15", "14:00"],
  ["We meet in Main Street", "Main Street", "Station Street"],
  ["We meet at the station", "station", ""],
])("“%s” says %s, but not “%s”", (message, said, unsaid) => {
  expect([said, unsaid].map((value) => isSaidIn(message, value))).toEqual([true, false]);
});
