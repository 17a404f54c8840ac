import { expect, test, vi } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import type { AccountContext } from "./context.ts";
import { SyncRounds } from "./rounds.ts";

test("what was missed while the line was down comes when it is back, however recent the last round", async () => {
  const { now: steady, timers, advance } = controlledClock();
  let aheadMs = 0;
  const now = () => steady() + aheadMs;
  const round = vi.fn(async () => {});
  const notices = { connected: false };
  const rounds = new SyncRounds({
    now,
    timers,
    notices,
    session: null,
    registry: () => undefined,
    engines: { start() {}, refreshBackground() {}, all: () => [{ round }] },
    parked: { park: async () => {} },
  } as unknown as AccountContext);

  await rounds.syncAll();
  notices.connected = true;
  rounds.catchUpSoon();
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(2);

  // A line that only flickers costs no further rounds.
  rounds.catchUpSoon();
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(2);

  // A round that the clock says is still to come was long ago.
  aheadMs = -3_600_000;
  rounds.catchUpSoon();
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(3);
});
