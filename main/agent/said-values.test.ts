/*
 * Checks messages in several languages, each against a value that it says and one that it doesn't.
 * Days near today are computed when the tests run, because weekdays and bare day numbers count
 * just for a while. Dates in 2099 are too far off for that, so their day and month must both be
 * found in the message.
 */
import { expect, test } from "vitest";
import { addDaysKey, fromKey } from "../../shared/day-keys.ts";
import { localDateKey } from "../../shared/time.ts";
import { isSaidIn } from "./said-values.ts";

const day = (days: number) => addDaysKey(localDateKey(), days);
const weekdayOf = (key: string, language: string) =>
  fromKey(key).toLocaleDateString(language, { weekday: "long" });

// In "halb acht" the word becomes 8, one hour after the 7 of 19:30, which counts because of
// "halb".
test.each([
  ["Choir is tomorrow", day(1), day(40)],
  [`The dentist is on ${weekdayOf(day(10), "en")}`, day(10), day(17)],
  [`Der Zahnarzt ist am ${weekdayOf(day(3), "de")}`, day(3), day(4)],
  [`The dentist is on the ${fromKey(day(20)).getDate()}th`, day(20), day(385)],
  ["Verschieb den Chor morgen auf 20 Uhr", day(1), day(4)],
  ["There is no choir on 12 January", "2099-01-12", "2099-02-12"],
  ["Der Chor ist am 12.2. um acht", "2099-02-12", "2099-01-12"],
  ["Choir is on 2/12 at 1", "2099-02-12", "2099-01-01"],
  [`It is on the ${fromKey(day(2)).getDate()}th at ${fromKey(day(3)).getDate()}`, day(2), day(3)],
  ["Choir is at 19:30 on Jan 6", "2099-01-06", "2099-01-30"],
  ["The dentist has moved to the 21st, at 10", "10:00", "21:00"],
  ["Verschieb ihn auf den 21.\num halb acht", "19:30", "21:00"],
  ["Yoga starts at half past six", "18:30", "19:00"],
  ["Der Chor ist um acht", "20:00", "20:30"],
  ["Lena has cello at 5 now", "17:00", "17:30"],
  ["Le train part à 14h15", "14:15", "14:00"],
  ["We meet at six", "18:00", ""],
])("“%s” says %s, but not “%s”", (message, said, unsaid) => {
  expect([said, unsaid].map((value) => isSaidIn(message, value))).toEqual([true, false]);
});
