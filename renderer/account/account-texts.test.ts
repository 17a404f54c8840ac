/*
 * Pins down the wording of the account and device texts, mostly at the values where it changes:
 * none, one and several, a missing answer, or a unit that is just full. Some checks compare the
 * whole sentence, others just the part that matters to the case. The device labels get a fixed
 * present moment, so their results do not depend on the clock.
 */
import { expect, test } from "vitest";
import { forgetKeyWarning, formatE164, syncLine, unsyncedSignOutMessage } from "./account-texts.ts";
import { expiryLabel, lastActiveLabel } from "../../shared/device-labels.ts";

test("the question before everything is deleted says where else it is", () => {
  const text = (keyHolders: string[] | null, hasOtherKey = false) =>
    forgetKeyWarning({ keyHolders, hasOtherKey }).message;
  // A name made of spaces counts as unnamed, and two names are joined by “and” without a comma.
  expect(text(["Laptop", " "])).toMatch(
    /^Your notes.* should also be on “Laptop” and “Unnamed device”\. Check that they open there/,
  );
  // An empty list means the server answered and named no device. The null in the next check means
  // there was no answer, so the text may not claim that nothing is elsewhere.
  expect(text([])).toContain("are nowhere else. Export a backup first, or they are gone for good.");
  expect(text(null)).toContain("If they are not, they are gone for good.");
  // A different key elsewhere outweighs the empty list: the advice is then to cancel, not to
  // export.
  expect(text([], true)).toContain("do what the notice at the top says first");
  expect(text(["Laptop"])).toMatch(/scheduled jobs.* are only on this computer/);
});

test("unsent changes wait for the next sign-in, unless the key goes", () => {
  expect(unsyncedSignOutMessage(1, false)).toBe(
    "1 change on this computer has not reached the server. It stays here and goes up the next time you sign in on this computer — nowhere else has it yet.",
  );
  expect(unsyncedSignOutMessage(2, true)).toBe(
    "2 changes on this computer have not reached the server. They are deleted with everything else here, and no other device has them.",
  );
});

test("a failed sync is told even where an earlier one went well", () => {
  const sync = {
    pendingPush: 0,
    lastSyncAt: "2026-03-02T08:00:00Z",
    lastError: null,
    bootstrapRequired: false,
    bootstrapPending: false,
  };
  expect(syncLine(null)).toBe("Not running");
  expect(syncLine({ ...sync, lastSyncAt: null })).toBe("Waiting for first sync…");
  expect(syncLine(sync)).not.toContain("pending");
  expect(syncLine({ ...sync, pendingPush: 3 })).toMatch(/ — 3 pending$/);
  // The error wins although lastSyncAt is still set, and the name of the error class is cut from
  // the text.
  expect(syncLine({ ...sync, lastError: "SyncNetworkError: Cannot reach example.org" })).toBe(
    "Error: Cannot reach example.org",
  );
});

test("phone numbers are grouped where the grouping is known", () => {
  // Only the first has exactly ten digits after +1. The second has eleven and the third another
  // country code, so both must come back unchanged.
  const numbers = ["+15550100199", "+155501001990", "+4915112345678"];
  expect(numbers.map(formatE164)).toEqual(["+1 (555) 010-0199", ...numbers.slice(1)]);
});

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const now = Date.parse("2026-03-02T08:00:00Z");
const at = (offsetMs: number) => new Date(now + offsetMs).toISOString();

test("a device's last contact and end are told in whole units, rounded down", () => {
  const seen = (ms: number) =>
    lastActiveLabel({ lastSeenAt: at(-ms), enrolledAt: at(-9 * DAY) }, now);
  // One second short of an hour is 59.98 minutes, which must not become 60.
  expect(seen(HOUR - 1000)).toBe("Last active 59 min ago");
  expect(seen(HOUR)).toBe("Last active 1 hour ago");
  expect(seen(47 * HOUR)).toBe("Last active 1 day ago");
  // A time one minute ahead, as when two clocks disagree, must not give a negative age.
  expect(seen(-MINUTE)).toBe("Last active just now");
  expect(lastActiveLabel({ lastSeenAt: null, enrolledAt: at(-3.4 * DAY) }, now)).toBe(
    "Added 3 days ago · never synced",
  );

  const left = (ms: number) => expiryLabel(at(ms), now);
  // Half an hour would round down to zero, so the label has a floor of one hour.
  expect(left(30 * MINUTE)).toBe("Expires in 1 hour unless it connects");
  expect(left(47 * HOUR)).toBe("Expires in 1 day unless it connects");
  expect(left(-1)).toBe("Expired — it will drop off the account");
  expect(expiryLabel("soon", now)).toBe("");
});
