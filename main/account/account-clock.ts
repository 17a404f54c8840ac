// The server's clock, which all devices of an account share: this computer's may be wrong.

import { Listeners } from "../../shared/listeners.ts";
import type { AccountContext } from "./context.ts";

/** Smaller differences mean nothing: an answer takes some time, and its date has whole seconds. */
const NOTICED_MS = 5_000;
/** An answer that took longer doesn't tell the time well enough. */
const LONGEST_ANSWER_MS = 4_000;
/** A clock without a battery begins in 1970. With far more, the times of alarms would be no dates. */
const MOST_AHEAD_MS = 100 * 365 * 24 * 60 * 60_000;

export class AccountClock {
  readonly #account: AccountContext;
  readonly #listeners = new Listeners();
  readonly onChange = this.#listeners.add;

  constructor(account: AccountContext) {
    this.#account = account;
  }

  /** How far this computer's clock is ahead. While offline, this comes from an earlier run. */
  get aheadMs(): number {
    return this.#account.session?.clockAheadMs ?? 0;
  }

  now = (): number => this.#account.now() - this.aheadMs;

  compare(date: string | null, sentMs: number): void {
    const { session, now } = this.#account;
    const [serverMs, ownMs] = [Date.parse(date ?? ""), now()];
    const tookMs = ownMs - sentMs;
    if (!session || Number.isNaN(serverMs) || tookMs < 0 || tookMs > LONGEST_ANSWER_MS) return;

    const measuredMs = ownMs - serverMs;
    if (Math.abs(measuredMs) > MOST_AHEAD_MS) return;
    const isRight = Math.abs(measuredMs) < NOTICED_MS;
    if (isRight ? this.aheadMs === 0 : Math.abs(measuredMs - this.aheadMs) < NOTICED_MS) return;
    if (isRight) delete session.clockAheadMs;
    else session.clockAheadMs = measuredMs;
    this.#account.persistSession().catch((error: unknown) => this.#account.onError("clock", error));
    this.#listeners.call();
  }
}
