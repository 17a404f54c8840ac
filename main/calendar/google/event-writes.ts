/*
 * Carries out the calendar tools that create, change, answer and delete events. Arguments are
 * turned into event bodies first, then conflicts are looked up where that applies, and the write
 * comes last. For a recurring event the scope decides whether the request goes to one occurrence,
 * to the series, or cuts the series in two. In a cut, the old series gets rules that end before
 * the chosen occurrence and a new one continues from there. Times given for a later occurrence are
 * converted into a shift of the whole series, since the series is stored with the times of its
 * first occurrence.
 */
import { filled } from "../../../shared/json.ts";
import { DAY_MS, deviceTimeZone, hasZone, isDateOnly, timeMs } from "../../../shared/time.ts";
import { systemClock, type Clock } from "../../lib/clock.ts";
import { errorText, PluginError } from "../../lib/errors.ts";
import {
  asPatch,
  createBody,
  endKeepingDuration,
  forDuplication,
  mergeAttendees,
  timeObject,
  updateBody,
  writeQuery,
  type EventBody,
} from "./event-bodies.ts";
import {
  decorate,
  eventPath,
  eventsPath,
  GoogleRefusal,
  invalid,
  requireEventId,
  stringList,
  type GoogleApi,
} from "./google-api.ts";
import { EventInserts } from "./event-inserts.ts";
import { checkConflicts, refuseDuplicate, withReport, type ConflictReport } from "./overlaps.ts";
import {
  countOf,
  exceptionDates,
  excludedBefore,
  googleInstanceId,
  isInstanceId,
  movedRecurrence,
  seriesIdOf,
  slotIn,
  slotOf,
  timeOf,
  truncateRecurrence,
  withCount,
} from "./recurrence.ts";
import { SeriesSplits, type SplitSeams } from "./series-split.ts";
import type { GoogleEvent, GoogleTime, ToolInput } from "./types.ts";
import { instantMs, utcText, zonedInstant } from "./zones.ts";

/**
 * The error text in createEvents repeats this number, so the two have to change together.
 */
const BATCH_LIMIT = 50;
/** After this many equal failures in a row, the rest of a batch isn't tried. */
const SAME_FAILURES = 3;

const RESPONSES = ["accepted", "declined", "tentative", "needsAction"];

/**
 * Inserts and splits keep state about unfinished attempts, so one instance has to serve all calls
 * of an account for repeated attempts to be recognised.
 */
export class EventWrites {
  readonly splits: SeriesSplits;
  readonly #api: GoogleApi;
  readonly #now: Clock;
  readonly #inserts: EventInserts;

  constructor(api: GoogleApi, seams: SplitSeams = {}) {
    this.#api = api;
    this.#inserts = new EventInserts(api);
    this.#now = seams.now ?? systemClock;
    this.splits = new SeriesSplits(api, seams);
  }

  /**
   * Builds the body before the checks, because the body together with the calendar is also the key
   * by which a repeated attempt is recognised. On a retry there is no report in the answer.
   */
  async createEvent(args: ToolInput) {
    const calendarId = await this.#api.calendarFor(args.calendarId);
    const zone = filled(args.timeZone) ?? deviceTimeZone();
    const body = invalid(() => createBody(args, zone));

    // A second attempt would take the event from the first one for a duplicate.
    let report: ConflictReport | undefined;
    if (!this.#inserts.isRetry(calendarId, body)) {
      report = await checkConflicts(this.#api, body, checkedCalendars(args, calendarId), {
        duplicates: true,
        zone,
        ...(typeof args.duplicateSimilarityThreshold === "number" && {
          threshold: args.duplicateSimilarityThreshold,
        }),
      });
      // The check also runs when duplicates are allowed. They then appear in the report and don't
      // stop the insert.
      if (args.allowDuplicates !== true) refuseDuplicate(report);
    }
    const event = await this.#inserts.insert(calendarId, body, args.sendUpdates);
    return withReport({ event: decorate(event, calendarId) }, report);
  }

  /**
   * Creates the events one after another and records each failure with its index, so one bad event
   * doesn't stop the rest. Unlike createEvent, it looks for neither conflicts nor duplicates.
   */
  async createEvents(args: ToolInput) {
    const events = args.events as ToolInput[] | undefined;
    if (!Array.isArray(events) || events.length < 1 || events.length > BATCH_LIMIT) {
      throw new PluginError("create-events takes 1 to 50 events");
    }
    const created: unknown[] = [];
    const failed: { index: number; summary: unknown; error: string }[] = [];
    let [lastFailure, inARow] = ["", 0];
    for (const [index, event] of events.entries()) {
      const summary = event?.summary;
      // If five events all fail with the same message, 0 to 2 are tried and 3 and 4 are skipped.
      // The counter doesn't change any more once it gets here, so everything after that is skipped
      // too.
      if (inARow === SAME_FAILURES) {
        failed.push({ index, summary, error: `Skipped: ${lastFailure}` });
        continue;
      }
      try {
        const own = { ...event, calendarId: event?.calendarId ?? args.calendarId };
        const calendarId = await this.#api.calendarFor(own.calendarId);
        // The event's own zone comes before the one for the batch, and the device's zone is the
        // last resort.
        const zone = filled(event?.timeZone) ?? filled(args.timeZone) ?? deviceTimeZone();
        const body = invalid(() => createBody(own, zone));
        const updates = filled(event?.sendUpdates) ?? args.sendUpdates;
        created.push(decorate(await this.#inserts.insert(calendarId, body, updates), calendarId));
        inARow = 0;
      } catch (error) {
        const message = errorText(error);
        // A different message starts the count again at 1, and a success sets it back to 0.
        inARow = message === lastFailure ? inARow + 1 : 1;
        lastFailure = message;
        failed.push({ index, summary, error: message });
      }
    }
    return {
      created,
      failed,
      totalRequested: events.length,
      totalCreated: created.length,
      totalFailed: failed.length,
    };
  }

  /**
   * Without a scope, the id decides: that of a series changes the whole series, any other id just
   * the event it names.
   */
  async updateEvent(args: ToolInput) {
    const calendarId = await this.#api.calendarFor(args.calendarId);
    const eventId = requireEventId("update-event", args);
    const zone = filled(args.timeZone) ?? deviceTimeZone();
    const scope = filled(args.modificationScope);
    const body = invalid(() => updateBody(args, zone));
    const changesTime = body.start !== undefined || body.end !== undefined;

    // The current event is read when times, a scope or guests are involved. Any scope loads it,
    // which is why the switch below can rely on `existing!`.
    const existing =
      changesTime || scope || Array.isArray(args.attendees)
        ? await this.#get(calendarId, eventId)
        : undefined;
    const isSeries = Boolean(existing?.recurrence?.length);
    if (scope && scope !== "all" && !isSeries && !existing?.recurringEventId) {
      throw new PluginError('Scope other than "all" only applies to recurring events');
    }
    // This has to happen before the patch, while the old times still stand. The report goes into
    // the answer and nothing here refuses the change because of it.
    const report =
      existing && changesTime && args.checkConflicts !== false
        ? await this.#checkMove(args, existing, eventId, calendarId, zone)
        : undefined;
    // A patch replaces the whole guest list, so sending the bare addresses would wipe out the
    // answers given so far.
    if (Array.isArray(args.attendees)) {
      body.attendees = mergeAttendees(existing?.attendees, args.attendees);
    }

    const patch = (id: string, changes: EventBody) =>
      this.#api.request<GoogleEvent>(
        "PATCH",
        eventPath(calendarId, id),
        writeQuery(changes, args.sendUpdates),
        changes,
      );
    // The id may be that of an occurrence, so the change is sent to the series it belongs to.
    // Times can't be passed on as they are, since they would move the start of the series to that
    // occurrence. seriesPatch converts them, and for that it needs the series itself.
    const changeSeries = async () => {
      const seriesId = existing?.recurringEventId || eventId;
      if (!existing || !changesTime) return patch(seriesId, body);
      const series = existing.recurringEventId ? await this.#get(calendarId, seriesId) : existing;
      return patch(
        seriesId,
        invalid(() => seriesPatch(series, existing, body, zone)),
      );
    };

    let event: GoogleEvent;
    switch (scope) {
      case undefined:
        event = isSeries ? await changeSeries() : await patch(eventId, body);
        break;
      case "all":
        event = await changeSeries();
        break;
      case "thisEventOnly":
        event = await patch(this.#occurrenceId(args, existing!, eventId, zone), body);
        break;
      case "thisAndFollowing":
        event = await this.#changeFollowing(args, calendarId, existing!, body, zone);
        break;
      default:
        throw new PluginError(`Invalid modification scope: ${scope}`);
    }
    return withReport({ event: decorate(event, calendarId) }, report, false);
  }

  /**
   * Changes the user's own row in the guest list, the one Google marks with self. Guests are told
   * nothing unless sendUpdates says so, whereas deleteEvent notifies all by default.
   */
  async respond(args: ToolInput) {
    const calendarId = await this.#api.calendarFor(args.calendarId);
    const eventId = requireEventId("respond-to-event", args);
    const response = filled(args.response) ?? "";
    if (!RESPONSES.includes(response)) {
      throw new PluginError("response must be accepted, declined, tentative or needsAction");
    }
    const scope = filled(args.modificationScope);
    let event = await this.#respondTarget(args, calendarId, eventId, scope);
    const own = event.attendees?.find(({ self }) => self);
    if (!own) {
      throw new PluginError(
        "You are not an attendee of this event. Only attendees can respond to event invitations.",
      );
    }
    if (own.organizer) {
      throw new PluginError(
        "You are the organizer of this event. Organizers do not respond to their own event invitations.",
      );
    }

    const comment = filled(args.comment);
    const answered = { ...own, responseStatus: response, ...(comment && { comment }) };
    const sendUpdates = filled(args.sendUpdates) ?? "none";
    // The target may be the series or an occurrence and not the event named in the arguments, so
    // its own id is used. The complete list is sent because a patch replaces it, and every row but
    // the user's goes back unchanged.
    event = await this.#api.request<GoogleEvent>(
      "PATCH",
      eventPath(calendarId, event.id ?? eventId),
      { sendUpdates },
      { attendees: event.attendees!.map((row) => (row === own ? answered : row)) },
    );
    const reach =
      { thisEventOnly: " for this instance only", all: " for all instances" }[scope ?? ""] ?? "";
    const note = comment ? ` with note: "${comment}"` : "";
    return {
      event: decorate(event, calendarId),
      responseStatus: response,
      sendUpdates,
      message: `Your response has been set to "${response}"${reach}${note}`,
    };
  }

  /**
   * With a futureStartDate the series is ended before that date by shortening its rules. If
   * nothing would be left of it, the code goes on to the DELETE below and removes the series
   * altogether.
   */
  async deleteEvent(args: ToolInput) {
    const calendarId = await this.#api.calendarFor(args.calendarId);
    let eventId = requireEventId("delete-event", args);
    if (filled(args.futureStartDate)) {
      const existing = await this.#get(calendarId, eventId);
      const zone = deviceTimeZone();
      const { series, first, seriesZone, isWhole } = await this.#cutAt(
        args,
        calendarId,
        existing,
        zone,
      );
      // The given id may name one occurrence. Without this, the DELETE would remove that
      // occurrence and leave the series.
      eventId = series.id!;
      if (!isWhole) {
        const recurrence = invalid(() => truncateRecurrence(series.recurrence!, first, seriesZone));
        const query = { sendUpdates: filled(args.sendUpdates) ?? "all" };
        await this.#api.request("PATCH", eventPath(calendarId, eventId), query, { recurrence });
        return { success: true, deleted: true, eventId, calendarId, message: "Series ended" };
      }
    }
    try {
      await this.#api.request("DELETE", eventPath(calendarId, eventId), {
        sendUpdates: filled(args.sendUpdates) ?? "all",
      });
    } catch (error) {
      // An earlier attempt, whose answer was lost, or somebody else has already deleted the event.
      if (!(error instanceof GoogleRefusal && error.status === 410)) throw error;
    }
    const message = "Event deleted successfully";
    return { success: true, deleted: true, eventId, calendarId, message };
  }

  #get(calendarId: string, eventId: string): Promise<GoogleEvent> {
    return this.#api.request<GoogleEvent>("GET", eventPath(calendarId, eventId));
  }

  #checkMove(
    args: ToolInput,
    existing: GoogleEvent,
    eventId: string,
    calendarId: string,
    zone: string,
  ): Promise<ConflictReport> {
    const [start, end] = [filled(args.start), filled(args.end)];
    // The times are read again from the arguments because those in the update body carry the nulls
    // of a patch.
    const proposed = invalid(() => ({
      ...existing,
      id: eventId,
      ...(filled(args.summary) && { summary: filled(args.summary) }),
      ...(start && { start: timeObject(start, zone) }),
      ...(end && { end: timeObject(end, zone) }),
    }));
    return checkConflicts(this.#api, proposed, checkedCalendars(args, calendarId), {
      duplicates: false,
      zone,
    });
  }

  #occurrenceId(args: ToolInput, existing: GoogleEvent, eventId: string, zone: string): string {
    const original = filled(args.originalStartTime);
    if (!original) {
      throw new PluginError(
        "originalStartTime is required when modificationScope is 'thisEventOnly'",
      );
    }
    // An id that already names an occurrence is used as it is. Otherwise the id is made from the
    // series and the original start.
    if (isInstanceId(eventId)) return eventId;
    return googleInstanceId(eventId, occurrenceTime(original, existing, zone), zone);
  }

  /**
   * Finds the event whose guest list gets the answer: the series for “all”, one occurrence for
   * “thisEventOnly”, and otherwise the event that was named. A missing originalStartTime is
   * refused before anything is read.
   */
  async #respondTarget(
    args: ToolInput,
    calendarId: string,
    eventId: string,
    scope: string | undefined,
  ): Promise<GoogleEvent> {
    const original = filled(args.originalStartTime);
    if (scope === "thisEventOnly" && !original) {
      throw new PluginError(
        'originalStartTime is required when modificationScope is "thisEventOnly"',
      );
    }
    const event = await this.#get(calendarId, eventId);
    if (scope === "all") {
      const seriesId = event.recurringEventId || seriesIdOf(eventId);
      // Saves a second read when the event just loaded is the series.
      return seriesId === eventId ? event : this.#get(calendarId, seriesId);
    }
    if (scope !== "thisEventOnly") return event;
    if (!event.recurrence?.length && !event.recurringEventId) {
      throw new PluginError(
        'modificationScope "thisEventOnly" can only be used with recurring events',
      );
    }
    if (isInstanceId(eventId)) return event;
    const zone = filled(args.timeZone) ?? deviceTimeZone();
    const occurrence = occurrenceTime(original!, event, zone);
    return this.#get(calendarId, googleInstanceId(eventId, occurrence, zone));
  }

  /**
   * Everything for both halves is worked out before the split writes anything, so invalid input
   * can't leave a series cut without its continuation.
   */
  async #changeFollowing(
    args: ToolInput,
    calendarId: string,
    existing: GoogleEvent,
    body: EventBody,
    zone: string,
  ): Promise<GoogleEvent> {
    const { series, first, seriesZone, isWhole } = await this.#cutAt(
      args,
      calendarId,
      existing,
      zone,
    );
    if (isWhole) {
      // When the change starts at the first occurrence, there is nothing to keep and the series is
      // patched in place. It is passed as its own occurrence, so the shift is measured from its
      // own start.
      const changes = invalid(() => seriesPatch(series, series, body, zone));
      const query = writeQuery(changes, args.sendUpdates);
      return this.#api.request("PATCH", eventPath(calendarId, series.id!), query, changes);
    }

    const rules = await this.#rulesFrom(first, calendarId, series, seriesZone);
    const next = invalid(() => continuation(args, series, first, rules, body, zone));
    return this.splits.split({
      calendarId,
      series,
      kept: invalid(() => truncateRecurrence(series.recurrence!, first, seriesZone)),
      next,
      keptQuery: { sendUpdates: filled(args.sendUpdates) },
      nextQuery: writeQuery(next, args.sendUpdates),
    });
  }

  /** Finds where a series has to be cut. `isWhole` means that nothing of it comes before. */
  async #cutAt(args: ToolInput, calendarId: string, existing: GoogleEvent, zone: string) {
    const future = filled(args.futureStartDate);
    if (!future) {
      throw new PluginError(
        "futureStartDate is required when modificationScope is 'thisAndFollowing'",
      );
    }
    // A bare date counts until its end. Today is therefore accepted in the afternoon too, although
    // the day began in the past. The negated comparison also refuses a date that can't be read,
    // because NaN isn't greater than anything.
    const givenEndMs = timeMs(future) + (isDateOnly(future) ? DAY_MS : 0);
    if (!(givenEndMs > this.#now())) throw new PluginError("futureStartDate must be in the future");

    // Splits left over from earlier calls get a chance to finish first. If this series is still
    // open after that, it is refused, since a second cut would work on rules that are about to
    // change.
    await this.splits.finishOpen();
    const seriesId = existing.recurringEventId || existing.id!;
    const series = existing.recurringEventId ? await this.#get(calendarId, seriesId) : existing;
    if (!series.recurrence?.length) throw new PluginError("Event does not have recurrence rules");
    if (this.splits.isOpen(series)) {
      throw new PluginError(
        "An earlier change of this series is still being finished. Try again in a few minutes.",
      );
    }
    const first = await this.#firstFrom(future, calendarId, series, existing, zone);
    const seriesZone = series.start?.timeZone || zone;
    // Instants are compared, so the same moment written in another way still counts as the start
    // of the series.
    const isWhole = instantMs(first, seriesZone) === instantMs(series.start, seriesZone);
    return { series, first, seriesZone, isWhole };
  }

  /** The start of the first occurrence at or after a time, as the rules give it. */
  async #firstFrom(
    future: string,
    calendarId: string,
    series: GoogleEvent,
    named: GoogleEvent,
    zone: string,
  ): Promise<GoogleTime> {
    const seriesZone = series.start?.timeZone || zone;
    const isDay = isDateOnly(future);
    // A bare date begins at midnight in the zone of the series. A local time is read in the
    // caller's zone, and one with an offset needs no zone.
    const fromMs = isDay
      ? Date.parse(zonedInstant(`${future}T00:00:00`, seriesZone))
      : timeMs(hasZone(future) ? future : zonedInstant(future, zone));
    const startMs = (event: GoogleEvent) =>
      event.start?.date
        ? Date.parse(zonedInstant(`${event.start.date}T00:00:00`, seriesZone))
        : instantMs(event.start, seriesZone);
    // An all-day event starts with its day, and any time of that day means it.
    const lateMs = series.start?.date && !isDay ? DAY_MS - 1 : 0;

    // For a timed series lateMs is 0 and the time has to match exactly. For an all-day occurrence
    // on 5 March, 15:00 on that day is 15 hours off and still means it.
    const isMeant = (ms: number) => Math.abs(ms - fromMs) <= lateMs;
    const { originalStartTime } = named;
    if (
      originalStartTime &&
      [startMs(named), instantMs(originalStartTime, seriesZone)].some(isMeant)
    ) {
      // The named occurrence may have been moved, and either its present or its original start may
      // be given. The original one is returned, because the rules of the series know no other.
      return inZone(originalStartTime, seriesZone);
    }
    // Google compares timeMin with the end of an event, so an occurrence that began earlier and is
    // still running comes back as well. For 10:00, one from 09:00 to 11:00 is listed and then
    // dropped by the filter below.
    const instances = await this.#api.request<{ items?: GoogleEvent[] }>(
      "GET",
      `${eventPath(calendarId, series.id!)}/instances`,
      { timeMin: utcText(fromMs - lateMs), maxResults: "50" },
    );
    const [first] = (instances.items ?? [])
      .filter((event) => startMs(event) >= fromMs - lateMs)
      .sort((a, b) => startMs(a) - startMs(b));
    if (!first) throw new PluginError(`This series has no event from ${future} on`);
    // The search goes by the present start, but the cut is made at the place in the rules, which
    // for a moved occurrence is its original start.
    return inZone(first.originalStartTime ?? first.start!, seriesZone);
  }

  /** The rules for the occurrences from a given one on. Cancelled ones stay cancelled. */
  async #rulesFrom(
    first: GoogleTime,
    calendarId: string,
    series: GoogleEvent,
    zone: string,
  ): Promise<string[]> {
    const rules = series.recurrence!;
    const firstMs = instantMs(first, zone);
    // Goes by the original start, so an occurrence that was moved across the cut stays on the side
    // where the rules put it.
    const isLater = ({ originalStartTime }: GoogleEvent) =>
      instantMs(originalStartTime, zone) >= firstMs;

    // This returns the series and only those occurrences that differ from the rule.
    const different = series.iCalUID
      ? await this.#api.pages<GoogleEvent>(eventsPath(calendarId), {
          iCalUID: series.iCalUID,
          showDeleted: "true",
          maxResults: "2500",
        })
      : [];
    // The list also holds the series and occurrences that were merely changed, and these are
    // sorted out. Cancellations belong to the old series, so without being added as exceptions
    // they would come back to life in the new one.
    const cancelled = different
      .filter((event) => event.recurringEventId === series.id && event.status === "cancelled")
      .filter(isLater)
      .map(({ originalStartTime }) => originalStartTime!);
    const following = [...rules, ...exceptionDates(cancelled, zone)];

    // Rules without a count can go on unchanged, since the place of the cut doesn't alter where
    // they end.
    const count = countOf(rules);
    if (count === undefined) return following;
    // Cancelled occurrences have to be included, because they use up the count like the others.
    const all = await this.#api.pages<GoogleEvent>(
      `${eventPath(calendarId, series.id!)}/instances`,
      { showDeleted: "true", maxResults: "2500" },
    );
    // The rule also counts dates that are excluded from the series, and those have no occurrence.
    const struckOut = excludedBefore(rules, slotOf(first, zone));
    const before = all.filter((event) => !isLater(event)).length + struckOut;
    // With a count of 10, three occurrences and one excluded date before the cut, 10 - 4 = 6
    // remain. The new series has at least its first occurrence, hence the minimum of 1.
    return withCount(following, Math.max(1, count - before));
  }
}

function checkedCalendars(args: ToolInput, calendarId: string): string[] {
  const named = stringList(args.calendarsToCheck);
  // An empty list means the same as none: the event's own calendar is checked.
  return named?.length ? named : [calendarId];
}

function inZone(time: GoogleTime, zone: string): GoogleTime {
  return time.date ? { date: time.date } : { ...time, timeZone: time.timeZone || zone };
}

/** The original start as Google expects it: for an all-day series it is a day. */
function occurrenceTime(original: string, event: GoogleEvent, zone: string): GoogleTime {
  // The event decides, not the form of the input, so for an all-day series 2026-03-05T09:00 is
  // shortened to 2026-03-05.
  const isDay = Boolean((event.originalStartTime ?? event.start)?.date);
  return isDay ? { date: original.slice(0, 10) } : invalid(() => timeObject(original, zone));
}

/** The times may be given for a later occurrence. The series moves by the same amount. */
function seriesPatch(
  series: GoogleEvent,
  occurrence: GoogleEvent,
  body: EventBody,
  zone: string,
): EventBody {
  // Without new times the body can go to the series as it is.
  if (!body.start && !body.end) return body;
  const seriesZone = series.start?.timeZone || zone;
  const from = slotOf(series.start!, seriesZone);
  const at = slotOf(occurrence.originalStartTime ?? occurrence.start!, seriesZone);
  const newStart = body.start ? slotIn(givenTime(body.start), zone, seriesZone) : at;
  // The shift is taken from wall times, so a clock change between the two dates doesn't alter the
  // hour. If the series starts on Monday 5 January at 10:00 and its occurrence of 19 January at
  // 10:00 is moved to the 20th at 11:00, the series then starts on 6 January at 11:00. With just
  // an end given, newStart equals at and the start stays.
  const to = { ...newStart, wallMs: from.wallMs + newStart.wallMs - at.wallMs };
  const start = timeOf(to);
  // These times supply the length. For an occurrence from 10:00 to 11:00, a new end of 12:00 alone
  // makes the whole series two hours long. Without a new end, the series keeps its length.
  const times = body.end
    ? { start: body.start ? givenTime(body.start) : occurrence.start, end: givenTime(body.end) }
    : series;
  // Rules given by the caller win. Otherwise the existing ones are adjusted to the new start and
  // sent along if that changed them.
  const rules = series.recurrence ?? [];
  const recurrence = body.recurrence ?? movedRecurrence(rules, from, to);
  return {
    ...body,
    start: asPatch(start),
    end: asPatch(endKeepingDuration(start, times, zone)),
    ...(recurrence.join() !== rules.join() && { recurrence }),
  };
}

/** The time without the null that deletes the other form. */
function givenTime({ date, dateTime, timeZone }: GoogleTime): GoogleTime {
  return date ? { date } : { dateTime, ...(timeZone && { timeZone }) };
}

/**
 * Builds the series that takes over after the cut: a copy of the old one, with the changes laid
 * over it and the new times and rules on top. The times come from the arguments and not from the
 * body, whose nulls are meant for patching an event that exists.
 */
function continuation(
  args: ToolInput,
  series: GoogleEvent,
  first: GoogleTime,
  rules: string[],
  body: EventBody,
  zone: string,
): EventBody {
  const seriesZone = series.start?.timeZone || zone;
  const [givenStart, givenEnd] = [filled(args.start), filled(args.end)];
  const from = slotOf(first, seriesZone);
  // Both ends are expressed in the zone of the series, so it goes on repeating by the same clock
  // even if the caller uses another zone.
  const to = givenStart ? slotIn(timeObject(givenStart, zone), zone, seriesZone) : from;
  const start = timeOf(to);
  // Without a given end the old length is kept: if a series from 10:00 to 11:00 goes on at 14:00,
  // it ends at 15:00.
  const end = givenEnd
    ? timeOf(slotIn(timeObject(givenEnd, zone), zone, seriesZone))
    : endKeepingDuration(start, series, seriesZone);
  return {
    ...forDuplication(series as EventBody),
    ...body,
    start,
    end,
    recurrence: body.recurrence ?? movedRecurrence(rules, from, to),
  };
}
