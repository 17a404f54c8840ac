// What timers and alarms have in common. Timeouts don't survive a restart, so they are set from the
// documents at the start and after every change. This class is told of its own writes before they
// return, so a document is marked while its ring is being written. Everything called from outside
// catches errors, so that one badly written document doesn't stop the others.

import type { Document, SyncableStore } from "../../shared/documents.ts";
import { silentForEveryone } from "../../shared/ring.ts";
import { DAY_MS, timeMs } from "../../shared/time.ts";
import { MAX_TIMER_MS, systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import type { OnError } from "../lib/errors.ts";
import {
  ALERT_EFFECTS,
  logFailure,
  NOTIFY_EFFECTS,
  RING_EFFECTS,
  type Effect,
  withMissedTime,
} from "./effects.ts";

const RING_INTERVAL_MS = 1800;

export interface WatcherDeps {
  store: Pick<SyncableStore, "list" | "get" | "update" | "onChange">;
  /** Whether this device's account hears the item. By default everyone does. */
  audible?: (doc: Document) => boolean;
  fireEffects?: (effects: readonly Effect[], doc: Document) => void;
  /** Called when an item has rung or was found too late to ring. */
  onCompleted?: (doc: Document) => void;
  now?: Clock;
  timers?: Timers;
  /** For a late item: another device may have rung, and that change has to arrive first. */
  catchUpMs?: number;
  withdrawNotification?: (id: string) => void;
  onError?: OnError;
}

export abstract class RingWatcher {
  protected readonly store: WatcherDeps["store"];
  protected readonly deps: WatcherDeps;
  protected readonly now: Clock;
  /** Items whose ring is being written at the moment. The change handler ignores them. */
  protected readonly completing = new Set<string>();
  protected stopped = true;

  readonly #type: "timer" | "alarm";
  readonly #timers: Timers;
  readonly #timeouts = new Map<string, () => void>();
  readonly #rings = new Map<string, () => void>();
  #unsubscribe = () => {};

  constructor(type: "timer" | "alarm", deps: WatcherDeps) {
    this.#type = type;
    this.deps = deps;
    this.store = deps.store;
    this.now = deps.now ?? systemClock;
    this.#timers = deps.timers ?? systemTimers;
  }

  start(): void {
    this.#unsubscribe();
    this.stopped = false;
    this.#unsubscribe = this.store.onChange(({ id, docType }) => {
      if (docType === this.#type) this.guarded(`change:${id}`, () => this.#changed(id));
    });
    this.rearmAll();
  }

  stop(): void {
    this.stopped = true;
    this.#unsubscribe();
    for (const id of [...this.#timeouts.keys()]) this.clear(id);
    for (const id of [...this.#rings.keys()]) this.clearRing(id);
  }

  rearmAll(): void {
    for (const doc of this.store.list({ type: this.#type })) {
      this.guarded(`start:${doc.id}`, () => {
        if (this.isWaiting(doc)) this.arm(doc);
        else if (this.isSounding(doc) && this.hears(doc)) this.ensureRinging(doc, RING_EFFECTS);
      });
    }
  }

  protected abstract isWaiting(doc: Document): boolean;
  protected abstract isSounding(doc: Document): boolean;
  protected abstract dueAt(doc: Document): string | undefined;
  /** Sets the timeout, or fires the item if it is already due. */
  protected abstract arm(doc: Document): void;
  /** Writes that the item is due. `quiet`: it was found too late to ring. */
  protected abstract fire(doc: Document, quiet: boolean): void;
  protected abstract notifyOnce(doc: Document): void;
  /** Called after a change. By then timeouts are cleared, and a ring that has ended is off. */
  protected abstract changed(doc: Document, wasRinging: boolean): void;

  #changed(id: string): void {
    this.clear(id);
    const doc = this.store.get(id);
    if (!doc) {
      this.clearRing(id);
      this.forget(id);
      this.withdrawNotification(id);
      return;
    }

    const wasRinging = this.#rings.has(id);
    if (!this.isSounding(doc)) this.clearRing(id);
    this.changed(doc, wasRinging);
  }

  protected forget(_id: string): void {}

  /** Fires the item, unless its document has changed in the meantime. */
  protected complete(id: string, quiet: boolean, isCaughtUp = false): void {
    this.clear(id);
    if (this.stopped || this.completing.has(id)) return;
    const doc = this.store.get(id);
    if (doc?.type !== this.#type || !this.isWaiting(doc)) return;
    const dueAt = this.dueAt(doc);
    if (!dueAt) return;
    // Long waits are made of several timeouts, so this one may have ended early. The remaining time
    // is passed on: calculating it again could find the item a moment too late and silence it.
    const delayMs = timeMs(dueAt) - this.now();
    if (delayMs > 0) return this.waitOn(doc, delayMs);
    const { catchUpMs = 0 } = this.deps;
    const hasSlept = -delayMs > MAX_TIMER_MS;
    if (hasSlept && !isCaughtUp && catchUpMs > 0) return this.#completeWhenCaughtUp(id, quiet);

    this.completing.add(id);
    try {
      const isMissed = quiet || this.isLongPast(doc, -delayMs);
      if (isMissed && !this.isForOthers(doc)) this.#tellMissed(doc, dueAt);
      this.fire(doc, isMissed);
    } finally {
      this.completing.delete(id);
    }
  }

  /** Whether nobody waits for the item any more. Then the user is told without a sound. */
  protected isLongPast(_doc: Document, overdueMs: number): boolean {
    return overdueMs > DAY_MS;
  }

  #tellMissed(doc: Document, dueAt: string): void {
    this.perform(NOTIFY_EFFECTS, withMissedTime(doc, timeMs(dueAt)));
  }

  protected completeAt(id: string, atMs: number): void {
    this.clear(id);
    const delayMs = atMs - this.now();
    // Written this way so that an item with an unreadable time, whose delay is NaN, fires too.
    if (!(delayMs > 0)) {
      const { catchUpMs = 0 } = this.deps;
      const quiet = delayMs < 0;
      if (quiet && catchUpMs > 0) return this.#completeWhenCaughtUp(id, quiet);
      return this.complete(id, quiet);
    }
    this.#wait(id, delayMs);
  }

  /** Called when a timeout has ended before the item is due. */
  protected waitOn(doc: Document, delayMs: number): void {
    this.#wait(doc.id, delayMs);
  }

  #wait(id: string, delayMs: number): void {
    this.#completeIn(Math.min(delayMs, MAX_TIMER_MS), id, false, false);
  }

  #completeWhenCaughtUp(id: string, quiet: boolean): void {
    this.#completeIn(this.deps.catchUpMs ?? 0, id, quiet, true);
  }

  #completeIn(delayMs: number, id: string, quiet: boolean, isCaughtUp: boolean): void {
    const run = () => this.guarded(`fire:${id}`, () => this.complete(id, quiet, isCaughtUp));
    this.#timeouts.set(id, this.#timers.after(delayMs, run));
  }

  protected ensureRinging(doc: Document, effects = ALERT_EFFECTS): void {
    if (this.stopped || !this.isSounding(doc) || this.#rings.has(doc.id)) return;
    this.perform(effects, doc);

    const { id } = doc;
    const repeat = () => {
      const current = this.store.get(id);
      if (current?.type !== this.#type || !this.isSounding(current)) return this.clearRing(id);
      this.perform(RING_EFFECTS, current);
    };
    const cancel = this.#timers.every(RING_INTERVAL_MS, () => this.guarded(`ring:${id}`, repeat));
    this.#rings.set(id, cancel);
  }

  protected hears(doc: Document): boolean {
    return this.deps.audible?.(doc) ?? true;
  }

  /** Whether only other people hear this item. If nobody does, everybody gets the notification. */
  protected isForOthers(doc: Document): boolean {
    return !this.hears(doc) && !silentForEveryone(doc.data);
  }

  /** Shows the effects. They belong to the host, and if they fail, the item must still ring. */
  protected perform(effects: readonly Effect[], doc: Document): void {
    this.guarded(`effects:${doc.id}`, () => this.deps.fireEffects?.(effects, doc));
  }

  protected withdrawNotification(id: string): void {
    this.deps.withdrawNotification?.(id);
  }

  protected write(id: string, data: Document["data"]): Document {
    return this.store.update(id, { data });
  }

  protected clear(id: string): void {
    this.#timeouts.get(id)?.();
    this.#timeouts.delete(id);
  }

  protected clearRing(id: string): void {
    this.#rings.get(id)?.();
    this.#rings.delete(id);
  }

  protected guarded(context: string, run: () => void): void {
    try {
      run();
    } catch (error) {
      (this.deps.onError ?? logFailure)(`${this.#type}:${context}`, error);
    }
  }
}
