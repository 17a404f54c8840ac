/**
 * Runs some work in another time zone. The work has to be synchronous, because the time zone
 * applies to the whole process.
 */
export function inTimeZone<Result>(zone: string, work: () => Result): Result {
  const before = process.env.TZ;
  process.env.TZ = zone;
  try {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    if (timeZone !== zone) throw new Error(`this process stays in ${timeZone}`);
    return work();
  } finally {
    if (before === undefined) delete process.env.TZ;
    else process.env.TZ = before;
  }
}

/**
 * Examples of all kinds: no daylight saving, an offset of half an hour, changes in spring and
 * autumn in both hemispheres, and a change at midnight.
 */
export const TIME_ZONES = [
  "UTC",
  "Asia/Tehran",
  "Europe/Berlin",
  "America/New_York",
  "Australia/Lord_Howe",
  "Africa/Cairo",
];
