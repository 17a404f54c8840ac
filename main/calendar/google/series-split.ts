// Changing "this and the following" events cuts a series and starts another one: two writes
// that must not stay half done. The cut itself writes into the series how to undo it, so
// whoever finds it later, also after a crash, can finish it: when the new series stands,
// the note goes; when it doesn't, the old rules come back.

import { randomUUID } from "node:crypto";
import { systemClock, type Clock } from "../../lib/clock.ts";
import { errorText, PluginError } from "../../lib/errors.ts";
import { withRetry, type RetrySeams } from "../../lib/retry.ts";
import type { EventBody } from "./event-bodies.ts";
import { eventPath, eventsPath, GoogleRefusal, type GoogleApi, type Query } from "./google-api.ts";
import type { GoogleEvent } from "./types.ts";

/** Private properties of a series that is being cut. */
const STATE = "velmoraSplit";
const RULES = "velmoraSplitRules";
const NEXT = "velmoraSplitNext";
const SINCE = "velmoraSplitSince";
const NO_NOTE = { [STATE]: null, [RULES]: null, [NEXT]: null, [SINCE]: null };
/** Google takes no longer value. */
const NOTE_LIMIT = 1000;
/** By then a cut has ended on whatever device it was made. */
const SETTLED_MS = 5 * 60_000;

/** Google takes the letters a to v and digits. */
export function newEventId(): string {
  return randomUUID().replaceAll("-", "");
}

export interface SeriesCut {
  calendarId: string;
  series: GoogleEvent;
  /** The rules of what remains. */
  kept: string[];
  /** The series that goes on from there. */
  next: EventBody;
  keptQuery: Query;
  nextQuery: Query;
}

export interface SplitSeams extends RetrySeams {
  now?: Clock;
}

interface Unfinished {
  calendarId: string;
  seriesId: string;
  fromMs: number;
}

export class SeriesSplits {
  readonly #api: GoogleApi;
  readonly #seams: SplitSeams;
  readonly #now: Clock;
  readonly #unfinished = new Map<string, Unfinished>();

  constructor(api: GoogleApi, seams: SplitSeams = {}) {
    this.#api = api;
    this.#seams = seams;
    this.#now = seams.now ?? systemClock;
  }

  /** Gives the new series. When it throws, its message says what has become of the old one. */
  async split(cut: SeriesCut): Promise<GoogleEvent> {
    const { calendarId, series, kept, next } = cut;
    const seriesId = series.id!;
    const nextId = newEventId();
    const rules = rulesOf(series).join("\n");
    if (rules.length > NOTE_LIMIT) {
      throw new PluginError("The repeat rule of this series is too long to be cut in two.");
    }
    const note = {
      [STATE]: "open",
      [RULES]: rules,
      [NEXT]: nextId,
      [SINCE]: new Date(this.#now()).toISOString(),
    };
    const unfinished = { calendarId, seriesId, fromMs: this.#now() };
    let failure: unknown;
    try {
      await this.#api.request("PATCH", eventPath(calendarId, seriesId), cut.keptQuery, {
        recurrence: kept,
        extendedProperties: { private: note },
      });
      // Named beforehand, it can be sent again.
      await withRetry(
        () => this.#insert(calendarId, { ...next, id: nextId }, cut.nextQuery),
        { retries: 3, baseDelayMs: 500 },
        undefined,
        this.#seams,
      );
    } catch (error) {
      failure = error;
    }

    this.#remember(unfinished);
    let stands: GoogleEvent | undefined;
    try {
      stands = await this.#settle(unfinished);
    } catch (error) {
      if (!failure) return { ...next, id: nextId };
      throw new PluginError(
        `Google Calendar stopped answering while the series was being changed (${errorText(failure)}). Its later events may be missing for now; they are put back as soon as Google answers. Don't create them again.`,
      );
    }
    if (stands) return stands;
    const reason = failure ? errorText(failure) : "Google Calendar didn't take the new series";
    throw new PluginError(`${reason} — the series is as it was before.`);
  }

  /** Whether a cut of this series is still open, here or on another device. */
  isOpen(series: GoogleEvent): boolean {
    return series.extendedProperties?.private?.[STATE] === "open";
  }

  /** Finishes what was left half done; what cannot be finished yet is tried again next time. */
  async finishOpen(): Promise<void> {
    for (const unfinished of [...this.#unfinished.values()]) {
      if (this.#now() >= unfinished.fromMs) await this.#settle(unfinished).catch(() => {});
    }
  }

  /** Looks for cuts that a crash, or another device, has left open. */
  async findOpen(calendarIds: readonly string[]): Promise<void> {
    for (const calendarId of calendarIds) {
      const open = await this.#api.pages<GoogleEvent>(eventsPath(calendarId), {
        privateExtendedProperty: `${STATE}=open`,
      });
      for (const series of open) {
        const since = Date.parse(series.extendedProperties?.private?.[SINCE] ?? "") || 0;
        if (!series.id || !this.isOpen(series) || series.recurringEventId) continue;
        this.#remember({ calendarId, seriesId: series.id, fromMs: since + SETTLED_MS });
      }
    }
    await this.finishOpen();
  }

  #remember(unfinished: Unfinished): void {
    const key = `${unfinished.calendarId} ${unfinished.seriesId}`;
    if (!this.#unfinished.has(key)) this.#unfinished.set(key, unfinished);
  }

  /** Gives the new series when it stands; else the old one is whole again. */
  async #settle({ calendarId, seriesId }: Unfinished): Promise<GoogleEvent | undefined> {
    const path = eventPath(calendarId, seriesId);
    const series = await this.#find(calendarId, seriesId);
    const note = series?.extendedProperties?.private ?? {};
    const next = note[NEXT] ? await this.#find(calendarId, note[NEXT]) : undefined;
    if (series && this.isOpen(series)) {
      const old = note[RULES]?.split("\n") ?? [];
      const others = (series.recurrence ?? []).filter((line) => !line.startsWith("RRULE:"));
      await this.#api.request(
        "PATCH",
        path,
        { sendUpdates: "none" },
        {
          ...(!next && { recurrence: [...old, ...others] }),
          extendedProperties: { private: NO_NOTE },
        },
      );
    }
    this.#unfinished.delete(`${calendarId} ${seriesId}`);
    return next;
  }

  async #find(calendarId: string, eventId: string): Promise<GoogleEvent | undefined> {
    try {
      const event = await this.#api.request<GoogleEvent>("GET", eventPath(calendarId, eventId));
      return event.status === "cancelled" ? undefined : event;
    } catch (error) {
      if (error instanceof GoogleRefusal && error.status === 404) return undefined;
      throw error;
    }
  }

  /** The id makes a second try harmless: Google says that the first one has arrived. */
  async #insert(calendarId: string, body: EventBody, query: Query): Promise<void> {
    try {
      await this.#api.request("POST", eventsPath(calendarId), query, body);
    } catch (error) {
      const isTaken = error instanceof GoogleRefusal && error.status === 409;
      if (!isTaken || !(await this.#find(calendarId, body.id!))) throw error;
    }
  }
}

function rulesOf({ recurrence }: GoogleEvent): string[] {
  return (recurrence ?? []).filter((line) => line.startsWith("RRULE:"));
}
