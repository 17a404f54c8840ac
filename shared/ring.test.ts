/*
 * Checks who hears a timer by running one table of audience data past two accounts, then checks
 * how a new document gets its audience and how one account's choice is added. The functions take
 * plain objects, so no store or session is set up.
 */
import { expect, test } from "vitest";
import { ringsFor, silentForEveryone, stampRingFor, withRingFor } from "./ring.ts";

/**
 * No third account is named, so `silent` is true exactly where `ann` and `bo` are both false.
 */
const cases = [
  { name: "without an audience everyone hears it", data: {}, ann: true, bo: true, silent: false },
  {
    name: "a list names who hears it",
    data: { ringFor: ["ann"] },
    ann: true,
    bo: false,
    silent: false,
  },
  { name: "an empty list silences it", data: { ringFor: [] }, ann: false, bo: false, silent: true },
  {
    name: "a person's own choice goes before the list",
    data: { ringFor: ["ann"], "ringFor:ann": false, "ringFor:bo": true },
    ann: false,
    bo: true,
    silent: false,
  },
  {
    name: "the last one to turn it off leaves nobody",
    data: { ringFor: ["ann"], "ringFor:ann": false },
    ann: false,
    bo: false,
    silent: true,
  },
  {
    name: "a choice that is no boolean counts for nothing",
    data: { ringFor: [], "ringFor:bo": "true" },
    ann: false,
    bo: false,
    silent: true,
  },
];

for (const { name, data, ann, bo, silent } of cases) {
  test(name, () => {
    expect([ringsFor(data, "ann"), ringsFor(data, "bo")]).toEqual([ann, bo]);
    // Without a list `hearersOf` gives undefined, not an empty set, so the first case isn't
    // silent.
    expect(silentForEveryone(data)).toBe(silent);
    // While nobody is signed in, there is no account that could be left out.
    expect(ringsFor(data, null)).toBe(true);
  });
}

test("a new timer rings for its creator, unless it came with an audience", () => {
  const timer = { type: "timer", title: "Tea" };
  expect(stampRingFor(timer, "ann").data).toEqual({ ringFor: ["ann"] });
  // `toBe` demands the same object back, not an equal copy.
  expect(stampRingFor(timer, null)).toBe(timer);
  // The key's presence counts, not its length, so an empty list stays empty.
  const silent = { ...timer, data: { ringFor: [] } };
  expect(stampRingFor(silent, "ann")).toBe(silent);
  const note = { type: "note", title: "Tea" };
  expect(stampRingFor(note, "ann")).toBe(note);
  // Bo's choice gets its own key; the list stays as it was.
  expect(withRingFor({ ringFor: ["ann"] }, "bo", true)).toEqual({
    ringFor: ["ann"],
    "ringFor:bo": true,
  });
});
