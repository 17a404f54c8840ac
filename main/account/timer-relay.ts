// Tells the server about timers that were started or changed here, so that phones can show them on
// their lock screens. These reports aren't encrypted, so they contain no more than what is shown
// there, and are sent only if that has changed.

import type { Document, DocumentChange, SyncableStore } from "../../shared/documents.ts";
import { RING_FOR_KEY, RING_FOR_PERSON_PREFIX } from "../../shared/ring.ts";
import { readMs } from "../../shared/time.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import type { OnError } from "../lib/errors.ts";

const DELAY_MS = 250;

export interface TimerRelayBody {
  timerId: string;
  label: string;
  status: "running" | "paused" | "ringing" | "ended";
  /** Set while the timer runs, in milliseconds since 1970. */
  endsAt?: number;
  /** Set while the timer rings. */
  endedAt?: number;
  remainingMs: number;
  durationMs: number;
  /** The accounts that hear it. Null means everyone except those in `silent`. */
  heard: string[] | null;
  silent: string[];
}

export interface TimerPartition {
  workspace: string;
  /** Set when the workspace belongs to another account. */
  owner?: string;
}

export interface TimerRelayOptions {
  send: (body: TimerRelayBody & TimerPartition) => Promise<void>;
  onError?: OnError;
  now?: Clock;
  timers?: Timers;
}

type TimerStore = Pick<SyncableStore, "get">;

export class TimerRelay {
  readonly #options: TimerRelayOptions;
  readonly #waiting = new Map<string, () => void>();
  /** For each timer, the last report to the server. */
  readonly #lastReports = new Map<string, string>();

  constructor(options: TimerRelayOptions) {
    this.#options = options;
  }

  changed(partition: TimerPartition, store: TimerStore, { id }: Pick<DocumentChange, "id">): void {
    const { timers = systemTimers } = this.#options;
    const key = [partition.owner ?? "", partition.workspace, id].join("|");
    const document = store.get(id);
    if (document ? document.type !== "timer" : !this.#lastReports.has(key)) return;

    this.#waiting.get(key)?.();
    const cancel = timers.after(DELAY_MS, () => {
      this.#waiting.delete(key);
      this.#tell(key, partition, store, id);
    });
    this.#waiting.set(key, cancel);
  }

  close(): void {
    for (const cancel of this.#waiting.values()) cancel();
    this.#waiting.clear();
  }

  #tell(key: string, { workspace, owner }: TimerPartition, store: TimerStore, id: string): void {
    const { send, onError = () => {}, now = systemClock } = this.#options;
    const report = (error: unknown) => onError(`timer-relay:${id}`, error);
    try {
      const document = store.get(id);
      // The timer was created and deleted before the server knew of it.
      if (!document && !this.#lastReports.has(key)) return;
      const body = timerRelayBody(document, id, now());
      if (!body) return;
      const fingerprint = fingerprintOf(body);
      if (fingerprint === this.#lastReports.get(key)) return;
      if (body.status === "ended") this.#lastReports.delete(key);
      else this.#lastReports.set(key, fingerprint);
      send({ ...body, workspace, ...(owner && { owner }) }).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

/** What a lock screen shows of the timer; undefined for any other document. */
function timerRelayBody(
  document: Document | undefined,
  timerId: string,
  nowMs: number,
): TimerRelayBody | undefined {
  if (document && document.type !== "timer") return undefined;
  const data = document?.data ?? {};
  const timer = {
    timerId,
    label: document?.title || "Timer",
    durationMs: typeof data.durationMs === "number" ? data.durationMs : 0,
    remainingMs: 0,
  };
  const { status } = data;
  if (status !== "running" && status !== "paused" && status !== "ringing") {
    return { ...timer, status: "ended", heard: null, silent: [] };
  }

  const audience = audienceOf(data);
  if (status === "paused") {
    const remainingMs = typeof data.remainingMs === "number" ? Math.max(0, data.remainingMs) : 0;
    return { ...timer, status, remainingMs, ...audience };
  }
  const endsAt = readMs(data.endsAt);
  if (status === "running" && endsAt !== undefined) {
    return { ...timer, status, endsAt, remainingMs: Math.max(0, endsAt - nowMs), ...audience };
  }
  const endedAt = readMs(data.completedAt);
  return { ...timer, status: "ringing", ...(endedAt !== undefined && { endedAt }), ...audience };
}

function audienceOf(data: Document["data"]): Pick<TimerRelayBody, "heard" | "silent"> {
  const choosing = (choice: boolean) =>
    Object.keys(data)
      .filter((key) => key.startsWith(RING_FOR_PERSON_PREFIX) && data[key] === choice)
      .map((key) => key.slice(RING_FOR_PERSON_PREFIX.length));
  const list = data[RING_FOR_KEY];
  const listed = Array.isArray(list) ? list.filter((account) => typeof account === "string") : null;
  return {
    heard: listed && [...new Set([...choosing(true), ...listed])],
    silent: choosing(false),
  };
}

/** The report without the remaining time of a running timer, which changes all the time. */
function fingerprintOf(body: TimerRelayBody): string {
  return JSON.stringify(body.status === "running" ? { ...body, remainingMs: undefined } : body);
}
