import { expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { followTimeZone } from "./time-zone.ts";

test("a computer that has travelled is noticed once, within half a minute", async () => {
  const { timers, advance } = controlledClock();
  const changes: string[] = [];
  let zone = "Europe/Berlin";
  const stop = followTimeZone(() => changes.push(zone), { timers, readZone: () => zone });

  await advance(60_000);
  zone = "Asia/Tokyo";
  await advance(120_000);
  expect(changes).toEqual(["Asia/Tokyo"]);

  stop();
  zone = "Europe/Berlin";
  await advance(60_000);
  expect(changes).toHaveLength(1);
});
