// Makes alarms go off. Only a `nextFireAt` in the past shows that an alarm was due while the
// application was closed, so it is never changed before the alarm has been dealt with.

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
  /** Ringing alarms that are silent on this device, and for which it has shown a notification. */
  readonly #ringingHere = new Set<string>();
  readonly #armed = new Map<string, AlarmData>();

  constructor(deps: WatcherDeps) {
    super("alarm", deps);
  }

  /**
   * Moves all enabled alarms to the same hour in this device's new time zone. Only a device whose
   * own zone has changed may do this: the times are synced, and devices in two zones would
   * otherwise keep overwriting each other. Alarms that somebody else hears stay, since that person
   * hasn't travelled. So do alarms that became due on the way, or they would ring again.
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

  // If the clock was ahead for a moment, an alarm may be set too far in the future. Correcting this
  // at every change would go on for ever with a device whose clock stays wrong.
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
    // On a device without the sound, the notification is all there is, and it stays.
    if (!notified) this.withdrawNotification(id);
    if (this.isWaiting(doc)) return this.#dismissed(doc);
    if ("nextFireAt" in doc.data) {
      const { nextFireAt: _, ...rest } = doc.data;
      this.write(id, rest);
    }
  }

  /** An alarm that is enabled again after its ring would ring at once with the old time. */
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
    const { nextFireAt } = alarmOf(doc);
    const fireAt = nextFireAt ? timeMs(nextFireAt) : Number.NaN;
    const before = this.#armed.get(doc.id);
    this.#armed.set(doc.id, alarmOf(doc));
    const isLeftBehind = before && fireAt > this.now() && keepsOldTime(before, alarmOf(doc));
    if (Number.isNaN(fireAt) || isLeftBehind) {
      // The change caused by this write arms the alarm.
      this.write(doc.id, { ...doc.data, nextFireAt: nextFireOf(doc, this.now()) });
      return;
    }

    this.completeAt(doc.id, fireAt);
  }

  // After a sleep of several days, today's alarm may still be only half an hour old, such as one
  // for taking pills. Then it isn't too late to ring.
  protected override isLongPast(doc: Document, overdueMs: number): boolean {
    if (!super.isLongPast(doc, overdueMs)) return false;
    const hasJustPassed = () => timeMs(nextFireOf(doc, this.now() - HOUR_MS)) <= this.now();
    return !alarmOf(doc).days.length || !hasJustPassed();
  }

  protected fire(doc: Document, quiet: boolean): void {
    const unheard = silentForEveryone(doc.data);
    // Only a device of somebody who hears the alarm decides whether it rang and when it is next.
    // Those devices may be off, and this one may be in another time zone.
    if (this.isForOthers(doc)) return quiet ? undefined : this.notifyOnce(doc);
    if (unheard && !quiet) this.perform(NOTIFY_EFFECTS, doc);
    if (unheard || quiet) {
      const afterRing = this.write(doc.id, alarmAfterRing(alarmOf(doc), this.now()));
      this.arm(afterRing);
      this.deps.onCompleted?.(afterRing);
      return;
    }

    const ringing = this.write(doc.id, { ...doc.data, status: "ringing" });
    this.ensureRinging(ringing);
    this.deps.onCompleted?.(ringing);
  }

  protected notifyOnce(doc: Document): void {
    if (this.#ringingHere.has(doc.id)) return;
    this.#ringingHere.add(doc.id);
    this.perform(NOTIFY_EFFECTS, doc);
  }
}

// When two devices change an alarm while offline, one may change the hour while the other's next
// time survives. That time must match the old hour, or it may come from another time zone.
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
