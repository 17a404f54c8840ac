// Makes countdown timers go off. If a timer ended long before the start of the application, there
// is no sound. It is shown as ended and waits to be dismissed.

import type { Document } from "../../shared/documents.ts";
import { silentForEveryone } from "../../shared/ring.ts";
import { timeMs } from "../../shared/time.ts";
import type { TimerData } from "../../shared/timers.ts";
import { NOTIFY_EFFECTS } from "./effects.ts";
import { RingWatcher, type WatcherDeps } from "./ring-watcher.ts";

export class TimerWatcher extends RingWatcher {
  /** For each timer, the time for which this device last armed it. */
  readonly #scheduledAt = new Map<string, number>();
  /** Runs that this device has announced. Several may write "ringing" for the same one. */
  readonly #notified = new Set<string>();

  constructor(deps: WatcherDeps) {
    super("timer", deps);
  }

  protected isWaiting(doc: Document): boolean {
    return timerOf(doc).status === "running";
  }

  protected isSounding(doc: Document): boolean {
    const { status, quiet } = timerOf(doc);
    return status === "ringing" && !quiet;
  }

  protected dueAt(doc: Document): string | undefined {
    return timerOf(doc).endsAt;
  }

  protected changed(doc: Document): void {
    if (this.completing.has(doc.id)) return;
    if (this.isWaiting(doc)) {
      // A timer that was paused and resumed has the same run, and will end again.
      this.#notified.delete(runOf(doc));
      return this.arm(doc);
    }
    if (this.isSounding(doc)) {
      if (this.hears(doc)) this.ensureRinging(doc);
      else this.notifyOnce(doc);
      return;
    }

    // On a device without the sound, the notification is all there is, and it stays.
    const scheduledAt = this.#scheduledAt.get(doc.id);
    const delivered = scheduledAt !== undefined && scheduledAt <= this.now();
    this.#scheduledAt.delete(doc.id);
    if (timerOf(doc).status === "paused" || this.hears(doc) || !delivered) {
      this.withdrawNotification(doc.id);
    }
  }

  protected override forget(id: string): void {
    this.#scheduledAt.delete(id);
  }

  protected arm(doc: Document): void {
    const { status, endsAt } = timerOf(doc);
    if (this.stopped || status !== "running" || !endsAt) return;

    const fireAt = timeMs(endsAt);
    this.completeAt(doc.id, fireAt);
    if (fireAt > this.now()) this.#scheduledAt.set(doc.id, fireAt);
  }

  protected fire(doc: Document, quiet: boolean): void {
    const data = timerOf(doc);
    if (quiet) {
      const ended = this.#writeRing(doc, data.endsAt, true);
      this.deps.onCompleted?.(ended);
      return;
    }

    const now = new Date(this.now()).toISOString();
    const unheard = silentForEveryone(doc.data);
    const ringing = this.#writeRing(doc, now, unheard);
    if (unheard) this.perform(NOTIFY_EFFECTS, ringing);
    else if (this.hears(ringing)) this.ensureRinging(ringing);
    else this.notifyOnce(ringing);
    this.deps.onCompleted?.(ringing);
  }

  #writeRing(doc: Document, completedAt: string | undefined, quiet: boolean): Document {
    const { durationMs, startedAt, sound } = timerOf(doc);
    const ringing: TimerData = { status: "ringing", durationMs, startedAt };
    if (completedAt) ringing.completedAt = completedAt;
    if (quiet) ringing.quiet = true;
    if (sound !== undefined) ringing.sound = sound;
    return this.write(doc.id, ringing);
  }

  protected notifyOnce(doc: Document): void {
    const run = runOf(doc);
    if (this.#notified.has(run)) return;
    this.#notified.add(run);
    this.perform(NOTIFY_EFFECTS, doc);
  }
}

function runOf(doc: Document): string {
  return `${doc.id}|${timerOf(doc).startedAt}`;
}

function timerOf(doc: Document): TimerData {
  return doc.data as TimerData;
}
