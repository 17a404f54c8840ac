import { daysBetweenKeys, fromKey } from "../../shared/day-keys.ts";
import { isDateOnly, localDateKey } from "../../shared/time.ts";

/** Whether a message says a day or a time, like "2026-12-31" or "17:00". */
export function isSaidIn(message: string, value: string): boolean {
  if (isDateOnly(value)) return saysDay(message, value);
  const [, hour, minute] = /^(\d\d?):(\d\d)$/.exec(value) ?? [];
  return hour !== undefined && saysTime(message, Number(hour) % 12, minute!);
}

const HOURS = [
  "twelve one two three four five six seven eight nine ten eleven",
  "zwölf eins zwei drei vier fünf sechs sieben acht neun zehn elf",
  "douze une deux trois quatre cinq six sept huit neuf dix onze",
  "doce una dos tres cuatro cinco seis siete ocho nueve diez once",
].flatMap((hours) => hours.split(" ").map((word, hour) => [word, String(hour)] as const));
const IN_FIGURES = new Map(HOURS);
/** "At 5" may be 17:00, but "the 5th" isn't, nor "am 5. um acht". */
const TIMES = /(?<!\d)(\d\d?)(?:[:.h](\d\d))?(?!\d|st|nd|rd|th|\.\s\p{Ll})/gu;

function saysTime(message: string, hour: number, minute: string): boolean {
  const text = message.toLowerCase().replace(/\p{L}+/gu, (word) => IN_FIGURES.get(word) ?? word);
  // "Half past seven" is "halb acht" in German.
  const isBetween = minute !== "00" && /half|halb|demi|media|quart|viertel|cuarto/.test(text);
  return text.matchAll(TIMES).some(([, said, saidMinute = "00"]) => {
    const hoursLater = (Number(said) + 12 - hour) % 12;
    return isBetween ? hoursLater < 2 : hoursLater === 0 && saidMinute === minute;
  });
}

/** People write to the assistant in their own language, whatever the computer speaks. */
const LANGUAGES = ["en", "de", "fr", "es", "it", "nl", "pt", undefined];

/** As "tomorrow", this or the next Friday, or the next 21st. After that, it needs its month. */
function saysDay(message: string, day: string): boolean {
  const date = fromKey(day);
  const [count, month] = [date.getDate(), date.getMonth() + 1];
  const days = daysBetweenKeys(localDateKey(), day);
  const isSoon = (limit: number) => days >= 0 && days <= limit;
  const hasName = (name: string) => message.toLowerCase().includes(name.toLowerCase());
  const has = (pattern: string) => RegExp(`(?<![\\d:])0?(${pattern})(?![\\d:])`).test(message);
  // "At 10" isn't the 10th.
  if (isSoon(31) && has(`${count}(st|nd|rd|th|\\.)`)) return true;
  if (has(`${count}(\\. ?|/)0?${month}|${month}[/-]0?${count}`)) return true;
  return LANGUAGES.some((language) => {
    const relative = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
    const nameOf = (part: "weekday" | "month") =>
      date.toLocaleDateString(language, { [part]: "long" });
    if (hasName(relative.format(days, "day"))) return true;
    if (isSoon(14) && hasName(nameOf("weekday"))) return true;
    return has(`${count}`) && hasName(nameOf("month").slice(0, 3));
  });
}
