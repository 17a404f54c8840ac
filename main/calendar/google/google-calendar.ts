// Makes Google Calendar look like a connection to a tool server, like any other calendar.

import { filled } from "../../../shared/json.ts";
import { deviceTimeZone } from "../../../shared/time.ts";
import type { ConnectionInfo, McpServerConfig } from "../../../shared/connections.ts";
import { GrantEnded, type GoogleTokens } from "../../connections/google-calendar-auth.ts";
import type { McpConnectionLike, McpToolInfo } from "../../connections/types.ts";
import { debug } from "../../lib/debug.ts";
import { errorText, PluginError } from "../../lib/errors.ts";
import { googleCalendarConfig } from "./config.ts";
import { EventWrites } from "./event-writes.ts";
import {
  decorate,
  eventPath,
  eventsPath,
  GoogleApi,
  GoogleRefusal,
  invalid,
  requireEventId,
  stringList,
} from "./google-api.ts";
import { freeBusy } from "./overlaps.ts";
import type { SplitSeams } from "./series-split.ts";
import { GOOGLE_CALENDAR_TOOLS } from "./tools.ts";
import type { GoogleEvent, ToolInput } from "./types.ts";
import { boundIn, currentTime, toRfc3339 } from "./zones.ts";

export interface GoogleCalendarOptions {
  id: string;
  label: string;
  tokens: GoogleTokens;
  fetch?: typeof fetch;
  /** Called when the connection ends or comes back by itself. */
  onStatus?: () => void;
  /** The clock, and the pauses between the steps of a longer change. */
  seams?: SplitSeams;
}

/**
 * Listing, reading and searching run here through #api, while changes go through #writes, and both
 * use the same GoogleApi. The status goes from "disconnected" to "connecting" and then to
 * "connected" or "error"; tools are offered and calls accepted only while it is "connected".
 */
export class GoogleCalendarConnection implements McpConnectionLike {
  readonly config: McpServerConfig;
  readonly paginatedEventList = true;
  readonly #api: GoogleApi;
  readonly #writes: EventWrites;
  readonly #onStatus: (() => void) | undefined;
  #status: ConnectionInfo["status"] = "disconnected";
  #error: string | undefined;
  /**
   * Whether a failed connect is worth repeating. Errors other than PluginError count as passing; a
   * PluginError does so only if it is a GoogleRefusal with isBusy. A successful connect leaves
   * this false, so recover does nothing after #end has run.
   */
  #mayPass = false;
  /** Calendars that couldn't be read last time, by id, with the reason. */
  readonly #unread = new Map<string, string>();
  /**
   * Display names by calendar id, filled by #listCalendars. The error text needs them for a
   * calendar that fails later, and uses the bare id if it has no name yet.
   */
  readonly #names = new Map<string, string>();

  constructor({ id, label, tokens, fetch: send, onStatus, seams }: GoogleCalendarOptions) {
    this.#onStatus = onStatus;
    this.config = googleCalendarConfig(id, label);
    const timers = seams?.timers;
    this.#api = new GoogleApi({ tokens, fetch: send, timers });
    this.#writes = new EventWrites(this.#api, seams);
  }

  get status(): ConnectionInfo["status"] {
    return this.#status;
  }

  /**
   * The connection's own error comes first. Without one, the calendars in #unread give one line
   * each, so there can be an error text while the status is still "connected".
   */
  get error(): string | undefined {
    if (this.#error || this.#unread.size === 0) return this.#error;
    const calendars = [...this.#unread].map(
      ([id, reason]) => `The calendar “${this.#names.get(id) ?? id}” can’t be read. ${reason}`,
    );
    return calendars.join("\n");
  }

  get tools(): readonly McpToolInfo[] {
    return this.#status === "connected" ? GOOGLE_CALENDAR_TOOLS : [];
  }

  async connect(): Promise<void> {
    this.#status = "connecting";
    this.#error = undefined;
    this.#mayPass = false;
    try {
      // The smallest possible read shows whether the account can be reached; the answer itself
      // isn't used.
      await this.#api.request("GET", "/users/me/calendarList", { maxResults: "1" });
      this.#status = "connected";
    } catch (error) {
      this.#status = "error";
      this.#error = errorText(error);
      // If Google or the user has refused, trying again won't help.
      this.#mayPass =
        !(error instanceof PluginError) || (error instanceof GoogleRefusal && error.isBusy);
      throw error;
    }
    // This isn't awaited, so connecting doesn't wait for it. The catch keeps a failure here from
    // becoming an unhandled rejection, and the connection stays "connected".
    this.#finishEarlierChanges().catch((error: unknown) => {
      debug("calendar", () => `looking for unfinished changes failed: ${errorText(error)}`);
    });
  }

  /** A computer may start before its network, and would have no calendar until somebody asks. */
  async recover(): Promise<void> {
    if (this.#status !== "error" || !this.#mayPass) return;
    try {
      // When connect throws, it has already stored the new error and set #mayPass again, so the
      // next call decides afresh. Listeners are told only of a success.
      await this.connect();
    } catch {
      // The next attempt may succeed.
      return;
    }
    this.#onStatus?.();
  }

  async close(): Promise<void> {
    // An error outlasts closing, so that its reason can still be shown.
    if (this.#status !== "error") this.#status = "disconnected";
  }

  async callTool(name: string, args: ToolInput): Promise<unknown> {
    if (this.#status !== "connected") throw new Error("Google Calendar is not connected");
    try {
      return await this.#runTool(name, args);
    } catch (error) {
      // Only an ended grant changes the status. After other failures the connection stays usable,
      // and the caller gets the error in both cases.
      if (error instanceof GrantEnded) this.#end(error.message);
      throw error;
    }
  }

  /** If it stayed "connected", nobody would notice that the calendar is outdated. */
  #end(reason: string): void {
    // Several calls may fail at once on the same ended grant. The first one changes the status,
    // and the rest must not report it again.
    if (this.#status !== "connected") return;
    this.#status = "error";
    this.#error = reason;
    this.#onStatus?.();
  }

  async #runTool(name: string, args: ToolInput): Promise<unknown> {
    // Awaited before any tool runs, reads included. If it throws, the tool isn't started.
    await this.#writes.splits.finishOpen();
    const api = this.#api;
    switch (name) {
      case "list-calendars":
        return { calendars: await this.#listCalendars() };
      case "list-events":
        return this.#listEvents(args);
      case "search-events": {
        const query = filled(args.query);
        if (!query) throw new PluginError("search-events needs a query");
        // A search is a listing with Google's text query added. The count covers all calendars
        // read, so an event that stands in two of them counts twice.
        const { events, unread } = await this.#listEvents(args, query);
        return { events, totalCount: events.length, unread };
      }
      case "get-event": {
        const eventId = requireEventId(name, args);
        const calendarId = await api.calendarFor(args.calendarId);
        const event = await api.request<GoogleEvent>("GET", eventPath(calendarId, eventId));
        return { event: decorate(event, calendarId) };
      }
      case "list-colors":
        return this.#listColors();
      case "create-event":
        return this.#writes.createEvent(args);
      case "create-events":
        return this.#writes.createEvents(args);
      case "update-event":
        return this.#writes.updateEvent(args);
      case "delete-event":
        return this.#writes.deleteEvent(args);
      case "respond-to-event":
        return this.#writes.respond(args);
      case "get-freebusy":
        return freeBusy(api, args);
      case "get-current-time":
        return invalid(() => currentTime(filled(args.timeZone)));
      default:
        throw new PluginError(`Unknown Google Calendar tool "${name}"`);
    }
  }

  async #listCalendars() {
    const calendars = await this.#api.calendarList();
    for (const { id, summary, summaryOverride } of calendars) {
      if (id) this.#names.set(id, summaryOverride ?? summary ?? id);
    }
    // A calendar that has left the list can't be read again, so its complaint would otherwise stay
    // in the error text.
    for (const known of this.#unread.keys()) {
      if (!calendars.some(({ id }) => id === known)) this.#unread.delete(known);
    }
    return calendars;
  }

  /** If one calendar fails, it is named in the answer and the others are still there. */
  async #listEvents(args: ToolInput, q?: string) {
    const zone = filled(args.timeZone);
    // With a time zone given, a bound is read in that zone; otherwise toRfc3339 converts it alone.
    const bound = (value: unknown) => {
      const given = filled(value);
      return given && invalid(() => (zone ? boundIn(given, zone) : toRfc3339(given)));
    };
    // Google sorts by start time only if series are expanded into single occurrences, so these two
    // settings belong together. 2500 is the largest page it allows for events.
    const query = {
      singleEvents: "true",
      orderBy: "startTime",
      maxResults: "2500",
      timeMin: bound(args.timeMin),
      timeMax: bound(args.timeMax),
      timeZone: zone,
      q,
      privateExtendedProperty: stringList(args.privateExtendedProperty),
      sharedExtendedProperty: stringList(args.sharedExtendedProperty),
    };
    const deviceZone = deviceTimeZone();
    const events: ReturnType<typeof decorate>[] = [];
    const unread: { calendarId: string; error: string }[] = [];
    const calendarIds = await this.#api.calendarIdsFor(args.calendarId);
    // Kept to compare with the text afterwards: a calendar that fails twice for the same reason is
    // reported once. The finally block makes this work when the listing throws, too.
    const before = this.error;
    try {
      for (const calendarId of calendarIds) {
        try {
          // All pages are awaited before a row is added, so a calendar that fails halfway leaves
          // no partial list in the answer.
          const rows = await this.#api.pages<GoogleEvent>(eventsPath(calendarId), query);
          for (const row of rows) events.push(decorate(row, calendarId, deviceZone));
          this.#unread.delete(calendarId);
        } catch (error) {
          // With a single calendar there is nothing else to answer, so its failure is that of the
          // call and isn't noted in #unread. An ended grant concerns the whole connection and is
          // handled in callTool.
          if (error instanceof GrantEnded || calendarIds.length === 1) throw error;
          // If two of three calendars fail, the answer holds the events of the third and two
          // entries here. If all three fail, the error of the last one is thrown.
          unread.push({ calendarId, error: errorText(error) });
          this.#unread.set(calendarId, reasonOf(error));
          // If every calendar fails, the problem isn't a single calendar.
          if (unread.length === calendarIds.length) throw error;
        }
      }
    } finally {
      if (this.error !== before) this.#onStatus?.();
    }
    // Spreading 0 adds nothing, so "unread" is absent rather than empty when every calendar was
    // read.
    return { events, ...(unread.length && { unread }) };
  }

  async #listColors() {
    type Colours = Record<string, { background?: string; foreground?: string }>;
    const answer = await this.#api.request<{ event?: Colours; calendar?: Colours }>(
      "GET",
      "/colors",
    );
    const plain = (colours: Colours = {}) =>
      Object.fromEntries(
        Object.entries(colours).map(([id, { background = "", foreground = "" }]) => [
          id,
          { background, foreground },
        ]),
      );
    return { event: plain(answer.event), calendar: plain(answer.calendar) };
  }

  async #finishEarlierChanges(): Promise<void> {
    const calendars = await this.#api.calendarList();
    // Finishing a change means writing, so calendars that are only readable are left out, as are
    // those without a role.
    const own = calendars.filter(({ accessRole }) => /^(owner|writer)$/.test(accessRole ?? ""));
    await this.#writes.splits.findOpen(own.flatMap(({ id }) => id ?? []));
  }
}

/**
 * Google also answers 403 when too many requests were made, so the status alone doesn't prove that
 * a calendar is gone; isBusy must be false as well.
 */
function reasonOf(error: unknown): string {
  // Other refusals pass, such as one for a page of results that was requested too late.
  const isGone = error instanceof GoogleRefusal && [403, 404].includes(error.status);
  return isGone && !error.isBusy
    ? "It was deleted, or is no longer shared with you: take it out of your list in Google Calendar."
    : "It is tried again every few minutes.";
}
