// Finds events that overlap a new one or look like the same. The model is only told of them, but an
// almost certain duplicate is refused.

import { filled } from "../../../shared/json.ts";
import { deviceTimeZone, localDateKey, MINUTE_MS } from "../../../shared/time.ts";
import { errorText, PluginError } from "../../lib/errors.ts";
import { eventsPath, GoogleRefusal, invalid, type GoogleApi } from "./google-api.ts";
import type { GoogleEvent, ToolInput } from "./types.ts";
import { boundIn, instantMs, utcText } from "./zones.ts";

/**
 * Equals the highest score that similarity gives, for the same title at overlapping times. If that
 * score were lowered alone, refuseDuplicate would no longer refuse anything.
 */
const BLOCKING_SIMILARITY = 0.95;
/**
 * Equals the score for similar titles that overlap. The same title on the same day without an
 * overlap scores 0.6 and isn't reported by default.
 */
const DEFAULT_DUPLICATE_THRESHOLD = 0.7;

/**
 * One page is read per calendar, so no more events than this are compared in each.
 */
const CHECKED_EVENTS = "250";
const FREE_BUSY_DAYS = 90;

interface EventBrief {
  id: string;
  title: string;
  start: string;
  end: string;
  url?: string | null;
}

/**
 * One event can be in both lists, since likeness and overlap are judged separately.
 */
export interface ConflictReport {
  conflicts: {
    event: EventBrief;
    calendar: string;
    overlap: { duration: string; percentage: string };
  }[];
  duplicates: {
    event: EventBrief & { similarity: number };
    calendarId: string;
    suggestion: string;
  }[];
  warnings: string[];
}

export interface CheckOptions {
  duplicates: boolean;
  threshold?: number;
  zone: string;
}

export async function checkConflicts(
  api: GoogleApi,
  proposed: GoogleEvent,
  calendarIds: readonly string[],
  options: CheckOptions,
): Promise<ConflictReport> {
  const report: ConflictReport = { conflicts: [], duplicates: [], warnings: [] };
  const [startMs, endMs] = [proposed.start, proposed.end].map((time) =>
    instantMs(time, options.zone),
  );
  // An all-day event would overlap everything on its day, and an unreadable time gives no range to
  // ask for. Both get an empty report without a request.
  if (isAllDay(proposed) || Number.isNaN(startMs!) || Number.isNaN(endMs!)) return report;

  for (const calendarId of calendarIds) {
    try {
      // For Google, timeMin limits the end of an event and timeMax its start, so this returns what
      // touches the proposed time. The same title at a quite different time isn't found here.
      const { items = [] } = await api.request<{ items?: GoogleEvent[] }>(
        "GET",
        eventsPath(calendarId),
        {
          timeMin: utcText(startMs!),
          timeMax: utcText(endMs!),
          singleEvents: "true",
          orderBy: "startTime",
          maxResults: CHECKED_EVENTS,
        },
      );
      for (const event of items) compare(report, proposed, event, calendarId, options);
    } catch (error) {
      // This account may not read the calendar, so it is skipped.
      if (error instanceof GoogleRefusal && [403, 404].includes(error.status)) continue;
      // A failed check becomes a warning, and the remaining calendars are still compared.
      report.warnings.push(
        `Could not check calendar "${calendarId}" for conflicts: ${errorText(error)}`,
      );
    }
  }
  return report;
}

/** Adds an event of a calendar to the report if it is a likely duplicate or overlaps. */
function compare(
  report: ConflictReport,
  proposed: GoogleEvent,
  event: GoogleEvent,
  calendarId: string,
  { duplicates, threshold = DEFAULT_DUPLICATE_THRESHOLD, zone }: CheckOptions,
): void {
  // An event that is being changed would otherwise conflict with itself. The id must be present,
  // or two events without one would count as the same.
  if ((event.id && event.id === proposed.id) || event.status === "cancelled") return;

  const score = duplicates ? similarity(proposed, event, zone) : 0;
  // The flag is tested again because a threshold of 0 would let the score of 0 through when
  // duplicates aren't wanted.
  if (duplicates && score >= threshold) {
    report.duplicates.push({
      event: { ...briefOf(event), similarity: Math.round(score * 100) / 100 },
      calendarId,
      suggestion:
        score >= BLOCKING_SIMILARITY
          ? "This appears to be a duplicate. Consider updating the existing event instead."
          : "This event is very similar to an existing one. Is this intentional?",
    });
  }

  const overlapMs = overlapOf(proposed, event, zone);
  // Written this way round because NaN has to end here too, and "overlapMs <= 0" would let it
  // pass.
  if (!(overlapMs > 0)) return;
  // The percentage refers to the proposed event: 30 shared minutes of its 60 are 50%, however long
  // the other one is. The length can't be 0, as it is at least the overlap.
  const lengthMs = instantMs(proposed.end, zone) - instantMs(proposed.start, zone);
  report.conflicts.push({
    event: briefOf(event),
    calendar: calendarId,
    overlap: {
      duration: formatDuration(overlapMs),
      percentage: `${Math.round((overlapMs / lengthMs) * 100)}%`,
    },
  });
}

function isAllDay({ start }: GoogleEvent): boolean {
  return Boolean(start?.date) && !start?.dateTime;
}

/** The time that two events overlap. If they don't, it is 0, negative or NaN. */
function overlapOf(a: GoogleEvent, b: GoogleEvent, zone: string): number {
  // The later start is taken from the earlier end: 10:00–11:00 and 10:45–12:00 share 15 minutes.
  // Events that merely touch give 0.
  const start = Math.max(instantMs(a.start, zone), instantMs(b.start, zone));
  return Math.min(instantMs(a.end, zone), instantMs(b.end, zone)) - start;
}

function briefOf({ id, summary, start, end, htmlLink }: GoogleEvent): EventBrief {
  return {
    id: id ?? "",
    title: summary || "Untitled Event",
    start: start?.dateTime ?? start?.date ?? "",
    end: end?.dateTime ?? end?.date ?? "",
    url: htmlLink,
  };
}

function titlesMatch(a: string | null | undefined, b: string | null | undefined) {
  const [one, other] = [a, b].map((title) => (title ?? "").toLowerCase().trim());
  // Untitled events match nothing. Without this line they would, because every string includes the
  // empty one.
  if (!one || !other) return { exact: false, similar: false };
  if (one === other) return { exact: true, similar: true };
  if (one.includes(other) || other.includes(one)) return { exact: false, similar: true };

  // Words of up to three letters are ignored, as they say little about the subject.
  const [words, others] = [one, other].map((title) =>
    title.split(/\s+/).filter((word) => word.length > 3),
  ) as [string[], string[]];
  if (!words.length || !others.length) return { exact: false, similar: false };
  const shared = words.filter((word) => others.includes(word)).length;
  // Measured against the shorter title: "Project review Monday" and "Budget review" share one
  // word, and 1 of 2 is 0.5, just enough.
  return { exact: false, similar: shared / Math.min(words.length, others.length) >= 0.5 };
}

/**
 * The result is one of a few fixed steps, not a measured share. The order matters: a timed and an
 * all-day event get 0.2 even with the same title, and overlap is weighed before the day.
 */
export function similarity(a: GoogleEvent, b: GoogleEvent, zone: string): number {
  if (isAllDay(a) !== isAllDay(b)) return 0.2;
  const { exact, similar } = titlesMatch(a.summary, b.summary);
  const overlap = overlapOf(a, b, zone) > 0;
  if (exact && overlap) return 0.95;
  if (similar && overlap) return 0.7;
  if (exact) {
    const [day, other] = [a, b].map(({ start }) => localDateKey(instantMs(start, zone)));
    return day === other ? 0.6 : 0.4;
  }
  return similar ? 0.3 : 0.1;
}

/**
 * Rounds down to whole minutes and keeps at most two units. 90 minutes give "1 hour 30 minutes",
 * but 1510 give "1 day 1 hour" and drop the last 10.
 */
export function formatDuration(ms: number): string {
  const minutes = Math.floor(ms / MINUTE_MS);
  const [days, hours] = [Math.floor(minutes / 1440), Math.floor(minutes / 60) % 24];
  const part = (count: number, unit: string) => `${count} ${unit}${count === 1 ? "" : "s"}`;
  const pair = (large: string, rest: number, unit: string) =>
    rest ? `${large} ${part(rest, unit)}` : large;
  if (days) return pair(part(days, "day"), hours, "hour");
  if (hours) return pair(part(hours, "hour"), minutes % 60, "minute");
  return part(minutes, "minute");
}

function warningsFor({ warnings, duplicates, conflicts }: ConflictReport) {
  const all = [
    ...warnings,
    ...(duplicates.length ? [`Found ${duplicates.length} potential duplicate(s)`] : []),
    ...(conflicts.length ? [`Found ${conflicts.length} scheduling conflict(s)`] : []),
  ];
  return all.length ? all : undefined;
}

/**
 * Without a report the answer is returned as it is. With withDuplicates false, the duplicates
 * vanish from the warnings as well as from the list.
 */
export function withReport<Answer extends object>(
  answer: Answer,
  report: ConflictReport | undefined,
  withDuplicates = true,
) {
  if (!report) return answer;
  const shown = withDuplicates ? report : { ...report, duplicates: [] };
  const warnings = warningsFor(shown);
  return {
    ...answer,
    ...(shown.conflicts.length && { conflicts: shown.conflicts }),
    ...(shown.duplicates.length && { duplicates: shown.duplicates }),
    warnings,
  };
}

export function refuseDuplicate({ duplicates }: ConflictReport): void {
  // Works on what checkConflicts put into the report, so nothing is refused if duplicates weren't
  // checked or the threshold was above this score.
  const certain = duplicates.find(({ event }) => event.similarity >= BLOCKING_SIMILARITY);
  if (!certain) return;
  const { similarity: score, title } = certain.event;
  throw new PluginError(
    `Duplicate event detected (${Math.round(score * 100)}% similar). Event "${title}" already exists. To create anyway, set allowDuplicates to true.`,
  );
}

export async function freeBusy(api: GoogleApi, args: ToolInput) {
  const rows = Array.isArray(args.calendars) ? (args.calendars as unknown[]) : [];
  const named = rows.flatMap((row) => filled((row as ToolInput | null)?.id) ?? []);
  if (!named.length) throw new PluginError("get-freebusy needs calendars: [{ id }]");
  const [timeMin, timeMax] = [filled(args.timeMin), filled(args.timeMax)];
  if (!timeMin || !timeMax) throw new PluginError("get-freebusy needs timeMin and timeMax");

  const zone = filled(args.timeZone) ?? deviceTimeZone();
  const [from, to] = invalid(() => [boundIn(timeMin, zone), boundIn(timeMax, zone)] as const);
  // Exactly 90 days is still accepted.
  if (Date.parse(to) - Date.parse(from) > FREE_BUSY_DAYS * 1440 * MINUTE_MS) {
    throw new PluginError("The time gap between timeMin and timeMax must be less than 3 months");
  }
  const ids = await api.calendarIdsFor(named);
  const expansions = ["groupExpansionMax", "calendarExpansionMax"].filter(
    (name) => typeof args[name] === "number",
  );
  type Busy = { busy?: unknown[]; errors?: object[] };
  const answer = await api.request<{ calendars?: Record<string, Busy> }>(
    "POST",
    "/freeBusy",
    {},
    {
      timeMin: from,
      timeMax: to,
      timeZone: zone,
      items: ids.map((id) => ({ id })),
      ...Object.fromEntries(expansions.map((name) => [name, args[name]])),
    },
  );
  // A calendar missing from Google's answer gets an error entry, because an empty busy list alone
  // would look like free time.
  const busyOf = (id: string | undefined): Busy => {
    const entry = id === undefined ? undefined : answer.calendars?.[id];
    if (!entry) return { busy: [], errors: [{ reason: "notFound" }] };
    return { busy: entry.busy ?? [], ...(entry.errors?.length && { errors: entry.errors }) };
  };
  // Names and ids are paired by position, so calendarIdsFor has to keep the order of its input.
  // The answer uses the names that the caller gave.
  const calendars = Object.fromEntries(named.map((name, index) => [name, busyOf(ids[index])]));
  return { timeMin, timeMax, calendars };
}
