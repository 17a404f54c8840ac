// Changing "this and the following" events cuts a series and starts a new one, which takes two
// writes. The first also stores in the series how to undo it. Whoever finds this note, even after a
// crash, removes it if the new series exists, and otherwise restores the old rules.

import { randomUUID } from "node:crypto";
import { systemClock, type Clock } from "../../lib/clock.ts";
import { errorText, PluginError } from "../../lib/errors.ts";
import { withRetry, type RetrySeams } from "../../lib/retry.ts";
import type { EventBody } from "./event-bodies.ts";
import { eventPath, eventsPath, GoogleRefusal, type GoogleApi, type Query } from "./google-api.ts";
import type { GoogleEvent } from "./types.ts";

/** Private properties that a series has while it is being cut. */
const STATE = "velmoraSplit";
const RULES = "velmoraSplitRules";
const NEXT = "velmoraSplitNext";
const SINCE = "velmoraSplitSince";
const NO_NOTE = { [STATE]: null, [RULES]: null, [NEXT]: null, [SINCE]: null };
const NOTE_LIMIT = 1000;
/** After this time, no device can still be working on the cut. */
const SPLIT_LIMIT_MS = 5 * 60_000;

/** An id for a new event. Google allows the letters a to v and digits. */
export function newEventId(): string {
  return randomUUID().replaceAll("-", "");
}

export interface SeriesCut {
  calendarId: string;
  series: GoogleEvent;
  kept: string[];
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

  /** If it throws, the message says what has become of the old series. */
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
      // The event already has its id, so it can safely be sent again.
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
    let newSeries: GoogleEvent | null | undefined;
    try {
      newSeries = await this.#finishSplit(unfinished);
    } catch (error) {
      if (!failure) return { ...next, id: nextId };
      throw new PluginError(
        `Google Calendar stopped answering while the series was being changed (${errorText(failure)}). Its later events may be missing for now; they are put back as soon as Google answers. Don't create them again.`,
      );
    }
    if (newSeries) return newSeries;
    const reason = failure ? errorText(failure) : "Google Calendar didn't take the new series";
    throw new PluginError(`${reason} — the series is as it was before.`);
  }

  /** Whether the series is still being cut, here or on another device. */
  isOpen(series: GoogleEvent): boolean {
    return series.extendedProperties?.private?.[STATE] === "open";
  }

  /** What can't be finished yet is tried again next time. */
  async finishOpen(): Promise<void> {
    for (const unfinished of [...this.#unfinished.values()]) {
      if (this.#now() >= unfinished.fromMs) await this.#finishSplit(unfinished).catch(() => {});
    }
  }

  /** Looks for cuts that a crash or another device has left half done. */
  async findOpen(calendarIds: readonly string[]): Promise<void> {
    for (const calendarId of calendarIds) {
      const open = await this.#api.pages<GoogleEvent>(eventsPath(calendarId), {
        privateExtendedProperty: `${STATE}=open`,
      });
      for (const series of open) {
        const since = Date.parse(series.extendedProperties?.private?.[SINCE] ?? "") || 0;
        if (!series.id || !this.isOpen(series) || series.recurringEventId) continue;
        this.#remember({ calendarId, seriesId: series.id, fromMs: since + SPLIT_LIMIT_MS });
      }
    }
    await this.finishOpen();
  }

  #remember(unfinished: Unfinished): void {
    const key = `${unfinished.calendarId} ${unfinished.seriesId}`;
    if (!this.#unfinished.has(key)) this.#unfinished.set(key, unfinished);
  }

  /** Finishes a cut. Returns the new series if it exists; otherwise the old one is restored. */
  async #finishSplit({ calendarId, seriesId }: Unfinished) {
    const path = eventPath(calendarId, seriesId);
    const series = await this.#api.findLive(calendarId, seriesId);
    const note = series?.extendedProperties?.private ?? {};
    const next = note[NEXT] ? await this.#api.findLive(calendarId, note[NEXT]) : undefined;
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

  /** A second attempt does no harm: because of the id, Google only answers that it exists. */
  async #insert(calendarId: string, body: EventBody, query: Query): Promise<void> {
    try {
      await this.#api.request("POST", eventsPath(calendarId), query, body);
    } catch (error) {
      const isTaken = error instanceof GoogleRefusal && error.status === 409;
      if (!isTaken || !(await this.#api.findLive(calendarId, body.id!))) throw error;
    }
  }
}

function rulesOf({ recurrence }: GoogleEvent): string[] {
  return (recurrence ?? []).filter((line) => line.startsWith("RRULE:"));
}
