/**
 * Runs a piece of work as a device in that time zone would. It has to be synchronous:
 * the zone belongs to the whole process.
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

/** No daylight saving; half an hour off; a change in spring and autumn on either half of the globe; a change at midnight. */
export const TIME_ZONES = [
  "UTC",
  "Asia/Tehran",
  "Europe/Berlin",
  "America/New_York",
  "Australia/Lord_Howe",
  "Africa/Cairo",
];
