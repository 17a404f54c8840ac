// Makes alarms go off. An alarm that fell due while nothing was watching is told of and
// spent without a ring; its past `nextFireAt` is the only sign of that, so it is never moved
// before it has been spent.

import {
  AFTER_RING_MS,
  alarmAfterRing,
  computeNextFireAt,
  isAlarmTime,
  longestWaitMs,
  type AlarmData,
} from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import { hearersOf, silentForEveryone } from "../../shared/ring.ts";
import { HOUR_MS, timeMs } from "../../shared/time.ts";
import { NOTIFY_EFFECTS } from "./effects.ts";
import { RingWatcher, type WatcherDeps } from "./ring-watcher.ts";

export class AlarmWatcher extends RingWatcher {
  /** Ringing alarms that this device does not hear and has notified about. */
  readonly #ringingHere = new Set<string>();
  /** Each alarm as it was last armed. */
  readonly #armed = new Map<string, AlarmData>();

  constructor(deps: WatcherDeps) {
    super("alarm", deps);
  }

  /**
   * Moves every enabled alarm to its hour in this device's time zone. Only for a device
   * whose own zone has changed: the times are synced, and devices in two zones that did
   * this regularly would keep overwriting each other. One that somebody else hears stays:
   * they have not travelled. So does one that fell due on the way, or it would come again.
   */
  retime(): void {
    for (const doc of this.store.list({ type: "alarm" })) {
      const others = (hearersOf(doc.data)?.size ?? 0) - (this.hears(doc) ? 1 : 0);
      const isPast = timeMs(this.dueAt(doc) ?? "") <= this.now();
      if (others > 0 || isPast || !this.isWaiting(doc)) continue;
      this.guarded(`retime:${doc.id}`, () => this.#retime(doc));
    }
    this.rearmAll();
  }

  #retime(doc: Document): void {
    const nextFireAt = nextFireOf(doc, this.now());
    if (nextFireAt !== doc.data.nextFireAt) this.write(doc.id, { ...doc.data, nextFireAt });
  }

  // A clock that was ahead for a moment leaves times as far ahead. They are looked at when a
  // timeout wakes, not at each change: a device whose clock stays wrong would answer at once.
  protected override waitOn(doc: Document, delayMs: number): void {
    if (delayMs > longestWaitMs(alarmOf(doc).days)) this.#retime(doc);
    else super.waitOn(doc, delayMs);
  }

  protected isWaiting(doc: Document): boolean {
    return alarmOf(doc).status === "enabled";
  }

  protected isSounding(doc: Document): boolean {
    return alarmOf(doc).status === "ringing";
  }

  protected dueAt(doc: Document): string | undefined {
    return alarmOf(doc).nextFireAt;
  }

  protected rangAt(doc: Document): string | undefined {
    return alarmOf(doc).nextFireAt;
  }

  protected changed(doc: Document, wasRinging: boolean): void {
    const { id } = doc;
    const notified = this.#ringingHere.has(id);
    if (!this.isSounding(doc)) this.#ringingHere.delete(id);
    if (this.completing.has(id)) return;

    if (this.isSounding(doc)) {
      if (this.hears(doc)) this.ensureRinging(doc);
      else this.notifyOnce(doc);
      return;
    }

    const dismissed = wasRinging || notified;
    if (this.isWaiting(doc) && !dismissed) return this.arm(doc);
    // Where it made no sound the alert was the notice itself.
    if (!notified) this.withdrawAlert(id);
    if (this.isWaiting(doc)) return this.#dismissed(doc);
    if ("nextFireAt" in doc.data) {
      const { nextFireAt: _, ...rest } = doc.data;
      this.write(id, rest);
    }
  }

  /** Set back to enabled after a ring. With its old time it would ring again at once. */
  #dismissed(doc: Document): void {
    const { nextFireAt } = alarmOf(doc);
    if (nextFireAt && timeMs(nextFireAt) > this.now()) return this.arm(doc);
    const next = nextFireOf(doc, this.now() + AFTER_RING_MS);
    this.write(doc.id, { ...doc.data, nextFireAt: next });
  }

  protected override forget(id: string): void {
    this.#ringingHere.delete(id);
    this.#armed.delete(id);
  }

  protected arm(doc: Document): void {
    if (this.stopped || !this.isWaiting(doc)) return;
    const { nextFireAt, hour, minute, second, days } = alarmOf(doc);
    const fireAt = nextFireAt ? timeMs(nextFireAt) : Number.NaN;
    const before = this.#armed.get(doc.id);
    this.#armed.set(doc.id, alarmOf(doc));
    const isLeftBehind = before && fireAt > this.now() && keepsOldTime(before, alarmOf(doc));
    if (Number.isNaN(fireAt) || isLeftBehind) {
      // The change that this write announces arms it.
      this.write(doc.id, { ...doc.data, nextFireAt: nextFireOf(doc, this.now()) });
      return;
    }

    this.completeAt(doc.id, fireAt);
    if (fireAt <= this.now()) return;
    this.scheduleAlert(doc, {
      alarmId: doc.id,
      fireAt,
      repeat: { hour, minute, second, days },
    });
  }

  // The pills of half an hour ago are still to be taken, however many days were slept through.
  protected override isLongPast(doc: Document, overdueMs: number): boolean {
    if (!super.isLongPast(doc, overdueMs)) return false;
    const hasJustPassed = () => timeMs(nextFireOf(doc, this.now() - HOUR_MS)) <= this.now();
    return !alarmOf(doc).days.length || !hasJustPassed();
  }

  protected fire(doc: Document, quiet: boolean): void {
    const unheard = silentForEveryone(doc.data);
    // Whether it rang and when it is next is for a computer of those who hear it to say: theirs
    // may be off, and this one in another time zone.
    if (this.isForOthers(doc)) return quiet ? undefined : this.notifyOnce(doc);
    if (unheard && !quiet) this.perform(NOTIFY_EFFECTS, doc);
    if (unheard || quiet) {
      const spent = this.write(doc.id, alarmAfterRing(alarmOf(doc), this.now()));
      this.arm(spent);
      this.deps.onCompleted?.(spent);
      return;
    }

    const ringing = this.write(doc.id, { ...doc.data, status: "ringing" });
    this.ensureRinging(ringing);
    this.deps.onCompleted?.(ringing);
  }

  protected endStaleRing(doc: Document): void {
    this.clearRing(doc.id);
    this.withdrawAlert(doc.id);
    const ended = this.write(doc.id, alarmAfterRing(alarmOf(doc), this.now()));
    this.deps.onCompleted?.(ended);
  }

  protected notifyOnce(doc: Document): void {
    if (this.#ringingHere.has(doc.id)) return;
    this.#ringingHere.add(doc.id);
    this.perform(NOTIFY_EFFECTS, doc);
  }
}

/**
 * Two devices that change one alarm apart from each other can leave the hour of the one with
 * the next time of the other. Only where that time was right for the hour before is it known
 * to be wrong now, and not one of another time zone.
 */
function keepsOldTime(before: AlarmData, { hour, minute, second, days, nextFireAt }: AlarmData) {
  if (!nextFireAt || before.nextFireAt !== nextFireAt) return false;
  const isSame =
    hour === before.hour &&
    minute === before.minute &&
    second === before.second &&
    String(days) === String(before.days);
  return isAlarmTime(nextFireAt, before) && !isSame;
}

function alarmOf(doc: Document): AlarmData {
  return doc.data as AlarmData;
}

function nextFireOf(doc: Document, fromMs: number): string {
  const { hour, minute, second, days } = alarmOf(doc);
  return computeNextFireAt(hour, minute, second, days, fromMs);
}
