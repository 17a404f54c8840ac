// An answer can get lost after Google has created the event, and then the caller tries again. So a
// new event gets its id here, and repeating the request means the same event.

import { errorText, RepeatableError } from "../../lib/errors.ts";
import { writeQuery, type EventBody } from "./event-bodies.ts";
import { eventsPath, GoogleRefusal, type GoogleApi } from "./google-api.ts";
import { newEventId } from "./series-split.ts";
import type { GoogleEvent } from "./types.ts";

export class EventInserts {
  readonly #api: GoogleApi;
  /** Ids of events that may or may not have been created, by what was sent. */
  readonly #uncertain = new Map<string, string>();

  constructor(api: GoogleApi) {
    this.#api = api;
  }

  isRetry(calendarId: string, body: EventBody): boolean {
    return this.#uncertain.has(attemptKey(calendarId, body));
  }

  async insert(calendarId: string, body: EventBody, sendUpdates: unknown): Promise<GoogleEvent> {
    const key = attemptKey(calendarId, body);
    const earlierId = this.#uncertain.get(key);
    const earlier =
      earlierId && (await this.#api.findLive(calendarId, earlierId).catch(unknownEnd));
    if (earlier) {
      this.#uncertain.delete(key);
      return earlier;
    }

    // Google doesn't take the id of a deleted event again.
    const id = body.id ?? (earlier === null ? newEventId() : (earlierId ?? newEventId()));
    try {
      const event = await this.#api.request<GoogleEvent>(
        "POST",
        eventsPath(calendarId),
        writeQuery(body, sendUpdates),
        { ...body, id },
      );
      this.#uncertain.delete(key);
      return event;
    } catch (error) {
      const isOurs = earlierId === id;
      if (error instanceof GoogleRefusal && !(error.status === 409 && isOurs)) {
        this.#uncertain.delete(key);
        throw error;
      }
      this.#uncertain.set(key, id);
      const arrived = await this.#api.findLive(calendarId, id).catch(() => unknownEnd(error));
      if (!arrived) throw new RepeatableError(errorText(error), { cause: error });
      this.#uncertain.delete(key);
      return arrived;
    }
  }
}

function unknownEnd(error: unknown): never {
  throw new RepeatableError(
    `${errorText(error)} — it isn't known whether the event was created. Making the same call again creates it at most once.`,
    { cause: error },
  );
}

function attemptKey(calendarId: string, body: EventBody): string {
  return JSON.stringify([calendarId, body]);
}
