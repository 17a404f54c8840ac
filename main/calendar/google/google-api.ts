// Requests to Google Calendar. One that was refused hasn't changed anything, but one that failed on
// the way may have.

import { textsOf } from "../../tools/arguments.ts";
import { systemTimers, type Timers } from "../../lib/clock.ts";
import { errorText, isPermanent, networkErrorText, PluginError } from "../../lib/errors.ts";
import { filled, parseJson, recordOf } from "../../../shared/json.ts";
import { deviceTimeZone } from "../../../shared/time.ts";
import type { GoogleTokens } from "../../connections/google-calendar-auth.ts";
import { GOOGLE_CALENDAR_API } from "./config.ts";
import type { GoogleCalendarRow, GoogleEvent, ToolInput } from "./types.ts";
import { dayOfWeek } from "./zones.ts";

const REQUEST_TIMEOUT_MS = 30_000;
const PAGE_LIMIT = 50;
const RETRIES = 3;
const FIRST_PAUSE_MS = 500;
/** The longest pause between two attempts while somebody is waiting for the answer. */
const LONGEST_PAUSE_MS = 20_000;

export type Query = Record<string, string | string[] | undefined>;

/** For the screen. The original message names the request, which only helps a model. */
export function forPeople(error: unknown): unknown {
  const { userMessage, cause } = (error ?? {}) as {
    userMessage?: string;
    cause?: { userMessage?: string };
  };
  const text = userMessage ?? cause?.userMessage;
  return text === undefined ? error : new Error(text, { cause: error });
}

export class GoogleRefusal extends PluginError {
  readonly status: number;
  /** Google is busy. Nothing has happened, and the same request can succeed later. */
  readonly isBusy: boolean;
  readonly pauseMs: number;
  readonly userMessage: string;

  constructor(message: string, detail: string, { status, headers }: Response) {
    const isBusy = status === 429 || (status === 403 && /rate ?limit|quota/i.test(message));
    super(isBusy ? "Google Calendar is busy. Try again in a minute." : message);
    this.status = status;
    this.isBusy = isBusy;
    this.pauseMs = Number(headers.get("retry-after")) * 1000 || 0;
    this.userMessage = isBusy
      ? this.message
      : [404, 410].includes(status)
        ? "It is no longer there in Google Calendar: somebody has deleted it, or no longer shares it with you."
        : `Google Calendar refused it: ${detail}`;
  }
}

export interface GoogleApiOptions {
  tokens: GoogleTokens;
  fetch?: typeof fetch;
  timers?: Timers;
}

export class GoogleApi {
  readonly #tokens: GoogleTokens;
  readonly #fetch: typeof fetch;
  readonly #timers: Timers;

  constructor({ tokens, fetch: send = fetch, timers = systemTimers }: GoogleApiOptions) {
    this.#tokens = tokens;
    this.#timers = timers;
    this.#fetch = send;
  }

  /** Repeats a failed request, unless it may have created an event, which would exist twice. */
  async request<Answer = unknown>(
    method: string,
    path: string,
    query: Query = {},
    body?: unknown,
  ): Promise<Answer> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.#requestOnce<Answer>(method, path, query, body);
      } catch (error) {
        const isBusy = error instanceof GoogleRefusal && error.isBusy;
        const mayRepeat = isBusy || (method !== "POST" && !isPermanent(error));
        if (attempt === RETRIES || !mayRepeat) throw error;
        const growing = FIRST_PAUSE_MS * 2 ** attempt;
        const pauseMs = Math.max(growing, isBusy ? error.pauseMs : 0);
        if (pauseMs > LONGEST_PAUSE_MS) throw error;
        await new Promise<void>((resolve) => void this.#timers.after(pauseMs, resolve));
      }
    }
  }

  async #requestOnce<Answer>(
    method: string,
    path: string,
    query: Query,
    body: unknown,
  ): Promise<Answer> {
    let response = await this.#send(method, path, query, body);
    if (response.status === 401) {
      await response.body?.cancel();
      this.#tokens.invalidate?.();
      response = await this.#send(method, path, query, body);
    }
    const text = response.status === 204 ? "" : await response.text();
    if (response.ok) return (text ? JSON.parse(text) : undefined) as Answer;

    const { status } = response;
    const detail = errorDetail(text);
    const message = `Google Calendar ${method} ${path} failed (${status}): ${detail}`;
    if (status >= 400 && status < 500) throw new GoogleRefusal(message, detail, response);
    const userMessage = `Google Calendar has a problem of its own (${status}). Try again later.`;
    throw Object.assign(new Error(message), { userMessage });
  }

  async pages<Item>(path: string, query: Query = {}): Promise<Item[]> {
    const items: Item[] = [];
    let pageToken: string | undefined;
    for (let page = 0; page < PAGE_LIMIT; page++) {
      const answer = await this.request<{ items?: Item[]; nextPageToken?: string }>("GET", path, {
        ...query,
        pageToken,
      });
      items.push(...(answer.items ?? []));
      pageToken = answer.nextPageToken;
      if (!pageToken) break;
    }
    return items;
  }

  calendarList(): Promise<GoogleCalendarRow[]> {
    return this.pages("/users/me/calendarList");
  }

  /** The event with this id; undefined if Google doesn't know it, null if it has been deleted. */
  async findLive(calendarId: string, id: string): Promise<GoogleEvent | null | undefined> {
    try {
      const event = await this.request<GoogleEvent>("GET", eventPath(calendarId, id));
      return event.status === "cancelled" ? null : event;
    } catch (error) {
      if (error instanceof GoogleRefusal && error.status === 404) return undefined;
      throw error;
    }
  }

  /** Finds the ids of calendars given by id or by name. Without any, it is the main calendar. */
  async calendarIdsFor(raw: unknown): Promise<string[]> {
    const given = stringList(raw) ?? [];
    const named = given.length ? given : ["primary"];
    const isId = (value: string) => value === "primary" || value.includes("@");
    if (named.every(isId)) return named;

    const rows = await this.calendarList();
    const byName = (name: string, field: "summary" | "summaryOverride") =>
      rows.find((row) => row[field]?.toLowerCase() === name.toLowerCase());
    return named.map((value) => {
      if (isId(value)) return value;
      const row =
        rows.find(({ id }) => id === value) ??
        byName(value, "summaryOverride") ??
        byName(value, "summary");
      // Unknown names are passed on, so that they appear in Google's refusal.
      return row?.id ?? value;
    });
  }

  async calendarFor(raw: unknown): Promise<string> {
    const [id] = await this.calendarIdsFor(filled(raw) ?? "primary");
    return id ?? "primary";
  }

  async #send(method: string, path: string, query: Query, body: unknown): Promise<Response> {
    const url = new URL(GOOGLE_CALENDAR_API + path);
    for (const [name, value] of Object.entries(query)) {
      for (const single of textsOf(value) ?? []) url.searchParams.append(name, single);
    }
    const token = await this.#tokens.accessToken();
    const sent = this.#fetch(url, {
      method,
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      headers: {
        authorization: `Bearer ${token}`,
        ...(body !== undefined && { "content-type": "application/json" }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    return sent.catch((error: unknown) => {
      const userMessage = `Couldn't reach Google Calendar: ${networkErrorText(error)}`;
      throw Object.assign(new Error(userMessage), { userMessage });
    });
  }
}

function errorDetail(text: string): string {
  const { error } = recordOf(parseJson(text));
  // Without either, the answer isn't from Google but a page from some server on the way.
  return filled(error) ?? filled(recordOf(error).message) ?? text.slice(0, 300);
}

export function eventsPath(calendarId: string): string {
  return `/calendars/${encodeURIComponent(calendarId)}/events`;
}

export function eventPath(calendarId: string, eventId: string): string {
  return `${eventsPath(calendarId)}/${encodeURIComponent(eventId)}`;
}

/** The event with details added that the model would otherwise have to work out. */
export function decorate(
  row: GoogleEvent | undefined,
  calendarId: string,
  // Passed in, because asking for the time zone takes longer than everything else here.
  zone = deviceTimeZone(),
) {
  const startDayOfWeek = dayOfWeek(row?.start, zone);
  const endDayOfWeek = dayOfWeek(row?.end, zone);
  return {
    ...row,
    calendarId,
    ...(startDayOfWeek && { startDayOfWeek }),
    ...(endDayOfWeek && { endDayOfWeek }),
  };
}

/** Models write a list as a list, as a single text, or as a text that looks like a list. */
export function stringList(raw: unknown): string[] | undefined {
  if (Array.isArray(raw)) return raw.filter((item) => filled(item) !== undefined) as string[];
  const text = filled(raw)?.trim();
  if (!text) return undefined;
  if (text.startsWith("[") && text.endsWith("]")) {
    // If it isn't JSON, it is a name with brackets.
    const list = parseJson(text.replaceAll("'", '"'));
    if (Array.isArray(list)) return list.filter((item) => typeof item === "string");
  }
  return [text];
}

export function requireEventId(tool: string, args: ToolInput): string {
  const id = filled(args.eventId);
  if (!id) throw new PluginError(`${tool} needs an eventId`);
  return id;
}

/** Runs a step that reads the model's input. If it fails, trying again won't help. */
export function invalid<Result>(build: () => Result): Result {
  try {
    return build();
  } catch (error) {
    throw error instanceof PluginError ? error : new PluginError(errorText(error));
  }
}
