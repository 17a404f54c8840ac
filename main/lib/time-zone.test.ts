/*
 * Runs the time zone watch on a clock moved by hand, with the zone held in a variable, and
 * collects what it reports in one list.
 */
import { expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { followTimeZone } from "./time-zone.ts";

test("a computer that has travelled is noticed once, within half a minute", async () => {
  const { timers, advance } = controlledClock();
  const changes: string[] = [];
  let zone = "Europe/Berlin";
  const note = (now: string) => changes.push(now);
  const stop = followTimeZone("Europe/Berlin", note, { timers, readZone: () => zone });

  await advance(60_000);
  zone = "Asia/Tokyo";
  await advance(120_000);
  expect(changes).toEqual(["Asia/Tokyo"]);

  stop();
  zone = "Europe/Berlin";
  await advance(60_000);
  expect(changes).toHaveLength(1);

  // The look at the start compares with the zone passed in, so the change is reported although the
  // watch is stopped at once.
  followTimeZone("Asia/Tokyo", note, { timers, readZone: () => zone })();
  expect(changes).toEqual(["Asia/Tokyo", "Europe/Berlin"]);
});
