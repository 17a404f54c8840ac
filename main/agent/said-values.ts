import { daysBetweenKeys, fromKey } from "../../shared/day-keys.ts";
import { isDateOnly, localDateKey } from "../../shared/time.ts";
import { saidOf } from "../tools/closest-titles.ts";

/** Whether a message says a day, a time or a place, like "2026-12-31", "17:00" or "Main Street". */
export function isSaidIn(message: string, value: string): boolean {
  if (isDateOnly(value)) return saysDay(message, value);
  const [, hour, minute] = /^(\d\d?):(\d\d)$/.exec(value) ?? [];
  if (!hour) return saidOf({ title: value }, message).share === 1;
  const times = message.matchAll(/(?<!\d)(\d\d?)(?:[:.h](\d\d))?(?!\d)/g);
  // "At 5" may be 17:00.
  return times.some(
    ([, saidHour, saidMinute = "00"]) =>
      Number(saidHour) % 12 === Number(hour) % 12 && saidMinute === minute,
  );
}

/** People write to the assistant in their own language, whatever the computer speaks. */
const LANGUAGES = ["en", "de", "fr", "es", "it", "nl", "pt", undefined];

/** By its number, or as "tomorrow", "next week" or "Friday". */
function saysDay(message: string, day: string): boolean {
  const today = localDateKey();
  const days = daysBetweenKeys(today, day);
  const weeks = Math.floor((days + ((fromKey(today).getDay() + 6) % 7)) / 7);
  const names = LANGUAGES.flatMap((language) => {
    const relative = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
    const weekday = fromKey(day).toLocaleDateString(language, { weekday: "long" });
    return [weekday, relative.format(days, "day"), relative.format(weeks, "week")];
  });
  const isSaid = (name: string) => message.toLowerCase().includes(name.toLowerCase());
  // The 30 in "19:30" is no day.
  const number = RegExp(`(?<![\\d:])0?${fromKey(day).getDate()}(?![\\d:])`);
  return names.some(isSaid) || number.test(message);
}
