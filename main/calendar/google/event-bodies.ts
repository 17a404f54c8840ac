// Turns the arguments of the tools into events as Google takes them. This happens before any request,
// so if something throws here, nothing has been changed.

import { addDaysKey } from "../../../shared/day-keys.ts";
import { filled } from "../../../shared/json.ts";
import { hasZone, HOUR_MS, isDateOnly, timeMs } from "../../../shared/time.ts";
import { stringList, type Query } from "./google-api.ts";
import type { GoogleAttendee, GoogleEvent, GoogleTime, ToolInput } from "./types.ts";
import { instantMs, naiveMs, utcText, wallText } from "./zones.ts";

export type EventBody = GoogleEvent & Record<string, unknown>;

/**
 * Arguments that go to Google unchanged. Times, recurrence, the event id and the properties of
 * absences and working places are missing here because they are converted or completed further
 * down.
 */
const PASSTHROUGH = [
  "summary",
  "description",
  "location",
  "colorId",
  "attendees",
  "reminders",
  "transparency",
  "visibility",
  "guestsCanInviteOthers",
  "guestsCanModify",
  "guestsCanSeeOtherGuests",
  "anyoneCanAddSelf",
  "conferenceData",
  "extendedProperties",
  "attachments",
  "source",
  "eventType",
  "focusTimeProperties",
] as const;

function copyFields(args: ToolInput): EventBody {
  const body: ToolInput = {};
  for (const field of PASSTHROUGH) {
    // A null counts as not given, but false and an empty string are copied, so a description can
    // be emptied with "".
    if (args[field] !== undefined && args[field] !== null) body[field] = args[field];
  }
  const recurrence = stringList(args.recurrence);
  return { ...body, ...(recurrence && { recurrence }) };
}

/** The input may be a day, a local time, an instant, or a JSON object with its own zone. */
export function timeObject(input: string, zone: string): GoogleTime {
  const text = input.trim();
  if (text.startsWith("{")) return timeFromJson(text, zone);
  if (isDateOnly(text)) return { date: text };
  // A time with an offset is already an instant and needs no zone. A local time means nothing
  // without one.
  return hasZone(text) ? { dateTime: text } : { dateTime: text, timeZone: zone };
}

function timeFromJson(text: string, zone: string): GoogleTime {
  let given: { date?: unknown; dateTime?: unknown; timeZone?: unknown };
  try {
    given = JSON.parse(text) as typeof given;
  } catch {
    throw new Error("Invalid JSON in time input");
  }
  const { date, dateTime, timeZone } = given;
  if (date !== undefined && dateTime !== undefined) {
    throw new Error("Cannot specify both 'date' and 'dateTime' in time input");
  }
  if (typeof date === "string") return { date };
  if (typeof dateTime !== "string") {
    throw new Error("Invalid time object: must have either dateTime or date");
  }
  // An offset in the time wins over a timeZone given beside it, which is then left out.
  return hasZone(dateTime) ? { dateTime } : { dateTime, timeZone: filled(timeZone) ?? zone };
}

/** The next day for a day, an hour later for a time, and for a JSON object its start. */
function defaultEnd(start: string): string {
  const text = start.trim();
  if (isDateOnly(text)) return addDaysKey(text, 1);
  if (text.startsWith("{")) return text;
  // The hour is added on the wall clock and the result stays a local time, so timeObject gives it
  // the same zone as the start: 2026-12-31T23:30 becomes 2027-01-01T00:30:00.
  if (!hasZone(text) && !Number.isNaN(naiveMs(text))) return wallText(naiveMs(text) + HOUR_MS);
  const ms = timeMs(text);
  if (Number.isNaN(ms)) throw new Error(`"${start}" is not a time`);
  return utcText(ms + HOUR_MS);
}

/**
 * Builds the whole event for an insert. The start has to be there, and the end falls back to
 * defaultEnd. The zone of a series is filled in after both times exist, and the event type comes
 * last because its defaults depend on what the caller has already set.
 */
export function createBody(args: ToolInput, zone: string): EventBody {
  const start = filled(args.start);
  if (!start) throw new Error("create-event needs a start");
  const body = copyFields(args);
  body.start = timeObject(start, zone);
  body.end = timeObject(filled(args.end) ?? defaultEnd(start), zone);
  giveSeriesZone(body, zone);
  const eventId = filled(args.eventId);
  if (eventId) body.id = eventId;
  return withEventType(body, args);
}

/** Google repeats a series in its time zone and refuses a series without one. */
function giveSeriesZone({ recurrence, start, end }: EventBody, zone: string): void {
  if (!recurrence?.length) return;
  // A zone that is already set stays, and whole days get none.
  for (const time of [start, end]) if (time?.dateTime) time.timeZone ??= zone;
}

/**
 * Defaults stand before the body, so a transparency or visibility from the caller wins over them.
 * The property objects stand after it and are put together anew from the fields known here.
 */
function withEventType(body: EventBody, args: ToolInput): EventBody {
  switch (args.eventType) {
    case "focusTime":
      return { transparency: "opaque", ...body };
    case "outOfOffice": {
      const given = (args.outOfOfficeProperties ?? {}) as ToolInput;
      const declineMessage = filled(given.declineMessage);
      return {
        transparency: "opaque",
        ...body,
        outOfOfficeProperties: {
          autoDeclineMode: filled(given.autoDeclineMode) ?? "declineAllConflictingInvitations",
          ...(declineMessage && { declineMessage }),
        },
      };
    }
    case "workingLocation": {
      const given = args.workingLocationProperties as ToolInput | null | undefined;
      if (!given) {
        throw new Error(
          'workingLocationProperties is required when eventType is "workingLocation"',
        );
      }
      const place = filled(given.type);
      return {
        transparency: "transparent",
        visibility: "public",
        ...body,
        summary: body.summary || workingLocationSummary(given),
        workingLocationProperties: {
          type: place,
          ...(place === "homeOffice" && { homeOffice: {} }),
          ...(place === "officeLocation" && { officeLocation: given.officeLocation ?? {} }),
          ...(place === "customLocation" && { customLocation: given.customLocation ?? {} }),
        },
      };
    }
    default:
      return body;
  }
}

function workingLocationSummary(properties: ToolInput): string {
  const labelOf = (place: unknown) => filled((place as ToolInput | null | undefined)?.label);
  switch (properties.type) {
    case "homeOffice":
      return "Working from home";
    case "officeLocation":
      return `Working from ${labelOf(properties.officeLocation) ?? "office"}`;
    case "customLocation":
      return `Working from ${labelOf(properties.customLocation) ?? "custom location"}`;
    default:
      return "Working location";
  }
}

/**
 * Takes in just what was given, without a default end or defaults for the event type, because a
 * patch leaves fields that aren't mentioned as they are.
 */
export function updateBody(args: ToolInput, zone: string): EventBody {
  const [start, end] = [filled(args.start), filled(args.end)];
  const body = {
    ...copyFields(args),
    ...(start && { start: patchTime(start, zone) }),
    ...(end && { end: patchTime(end, zone) }),
  };
  giveSeriesZone(body, zone);
  return body;
}

/** The null deletes the other form, so an event with a time can become an all-day one. */
function patchTime(input: string, zone: string): GoogleTime {
  return asPatch(timeObject(input, zone));
}

/**
 * Works both ways: a day comes out with dateTime null, a time with date null. The nulls make sense
 * in a PATCH and not in a new event.
 */
export function asPatch(time: GoogleTime): GoogleTime {
  return time.date ? { date: time.date, dateTime: null } : { ...time, date: null };
}

/**
 * Google ignores conference data and attachments in a body unless the query announces them.
 */
export function writeQuery(body: EventBody, sendUpdates: unknown): Query {
  return {
    sendUpdates: filled(sendUpdates),
    ...(body.conferenceData ? { conferenceDataVersion: "1" } : {}),
    ...(body.attachments ? { supportsAttachments: "true" } : {}),
  };
}

/** Guests already invited keep their answer, and those no longer listed are removed. */
export function mergeAttendees(
  existing: readonly GoogleAttendee[] | null | undefined,
  incoming: readonly unknown[],
): GoogleAttendee[] {
  return incoming.flatMap((row) => {
    const email = filled((row as GoogleAttendee | null)?.email);
    if (!email) return [];
    // Addresses are compared without regard to capitals. A known guest keeps the entire existing
    // row, and of a new one just the email is taken over.
    const known = existing?.find((one) => one.email?.toLowerCase() === email.toLowerCase());
    return [known ?? { email }];
  });
}

/**
 * Gives the end that keeps an event's length from a new start: 10:00 to 11:30 moved to 14:00 ends
 * at 15:30. If a day replaces a time or the other way round, the old length says nothing, and the
 * end is one day or one hour later.
 */
export function endKeepingDuration(
  start: GoogleTime,
  event: Pick<GoogleEvent, "start" | "end">,
  zone: string,
): GoogleTime {
  const lengthMs = instantMs(event.end, zone) - instantMs(event.start, zone);
  const isSameKind = Boolean(start.date) === Boolean(event.start?.date);
  if (start.date) {
    // Rounding evens out a clock change: 47 hours are 1.96 days and count as 2. An unreadable
    // length is NaN, fails the comparison and gives one day.
    const days = isSameKind && lengthMs > 0 ? Math.round(lengthMs / (24 * HOUR_MS)) : 1;
    return { date: addDaysKey(start.date, days) };
  }
  const startMs = instantMs(start, zone);
  if (Number.isNaN(startMs)) throw new Error(`"${start.dateTime}" is not a time`);
  // Unlike a whole day, a timed event may have length zero.
  const endMs = startMs + (isSameKind && lengthMs >= 0 ? lengthMs : HOUR_MS);
  // The end is written as an instant, yet it still names a zone because a series needs one.
  return { dateTime: utcText(endMs), timeZone: start.timeZone ?? zone };
}

/** The event without the fields that a copy must not share with it. */
export function forDuplication(event: EventBody): EventBody {
  // A copy, because the caller still needs the event itself with its id.
  const copy = { ...event };
  for (const field of ["id", "etag", "iCalUID", "created", "updated", "htmlLink", "hangoutLink"]) {
    delete copy[field];
  }
  return copy;
}
