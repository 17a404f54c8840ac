// Makes countdown timers go off. A timer found at the start long after its end rings
// quietly: it shows as ended and waits to be dismissed, without a sound.

import type { Document } from "../../shared/documents.ts";
import { silentForEveryone } from "../../shared/ring.ts";
import { timeMs } from "../../shared/time.ts";
import type { TimerData } from "../../shared/timers.ts";
import { NOTIFY_EFFECTS } from "./effects.ts";
import { RingWatcher, type WatcherDeps } from "./ring-watcher.ts";

export class TimerWatcher extends RingWatcher {
  /** The instant this device last armed each timer for. */
  readonly #scheduledAt = new Map<string, number>();
  /** Runs this device has notified about. Several devices write "ringing" for one run. */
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

  protected rangAt(doc: Document): string | undefined {
    return timerOf(doc).completedAt;
  }

  protected changed(doc: Document): void {
    if (this.completing.has(doc.id)) return;
    if (this.isWaiting(doc)) {
      // One that was started again keeps the start of its run, and will end again.
      this.#notified.delete(runOf(doc));
      return this.arm(doc);
    }
    if (this.isSounding(doc)) {
      if (this.hears(doc)) this.ensureRinging(doc);
      else this.notifyOnce(doc);
      return;
    }

    // Where it makes no sound the alert is the notice itself: one delivered stays.
    const scheduledAt = this.#scheduledAt.get(doc.id);
    const delivered = scheduledAt !== undefined && scheduledAt <= this.now();
    this.#scheduledAt.delete(doc.id);
    if (timerOf(doc).status === "paused" || this.hears(doc) || !delivered) {
      this.withdrawAlert(doc.id);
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
    if (!(fireAt > this.now())) return;
    this.#scheduledAt.set(doc.id, fireAt);
    this.scheduleAlert(doc, { timerId: doc.id, fireAt });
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

  /** Nobody came: it stays, shown as ended, and makes no more sound. */
  protected endStaleRing(doc: Document): void {
    this.clearRing(doc.id);
    this.withdrawAlert(doc.id);
    const endedAt = timerOf(doc).completedAt ?? new Date(this.now()).toISOString();
    const ended = this.#writeRing(doc, endedAt, true);
    this.deps.onCompleted?.(ended);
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
