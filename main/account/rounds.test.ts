import { expect, test, vi } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import type { Account } from "./account.ts";
import { SyncRounds } from "./rounds.ts";

test("what was missed while the line was down comes when it is back, however recent the last round", async () => {
  const { timers, advance } = controlledClock();
  const round = vi.fn(async () => {});
  const rounds = new SyncRounds({
    timers,
    session: null,
    registry: () => undefined,
    engines: { start() {}, refreshBackground() {}, all: () => [{ round }] },
    parked: { park: async () => {} },
  } as unknown as Account);
  const line = (connected: boolean) => rounds.connectionChanged(connected);

  await rounds.syncAll();
  line(true);
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(2);

  // A round just before the line went down has not seen what came after.
  await rounds.syncAll();
  line(false);
  line(true);
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(4);

  // A round since the line came back has seen it.
  line(false);
  line(true);
  await rounds.syncAll();
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(5);

  // A line that only flickers costs no round each time.
  for (let times = 0; times < 5; times++) {
    line(false);
    line(true);
    await advance(300);
  }
  await advance(2_000);
  expect(round).toHaveBeenCalledTimes(6);
});
