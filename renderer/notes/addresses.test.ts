/*
 * Checks that a picture's letters are complete behind its short address, and that waiting for them
 * comes to an end.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { toBase64 } from "../lib/base64.ts";
import { addressesOfNote, addressOfFile } from "./addresses.ts";

test("a picture file that is read in several parts has all its bytes in the address", async () => {
  // Read in three parts of 187,500, 187,500 and 125,000 bytes. As 251 doesn't divide a part's
  // length, the parts start with 0, 3 and 6, so swapped parts would show.
  const bytes = Uint8Array.from({ length: 500_000 }, (_, at) => at % 251);
  const addresses = addressesOfNote();
  const file = { type: "image/png", bytes: Promise.resolve(new Blob([bytes])) };
  const address = addressOfFile(file, addresses);
  await addresses.awaited;
  expect(addresses.restore(address) === `data:image/png;base64,${toBase64(bytes)}`).toBe(true);
});

test("a picture that is never handed over does not keep its note from being saved", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const addresses = addressesOfNote();
  addressOfFile({ type: "image/png", bytes: new Promise(() => {}) }, addresses);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(addresses.awaited).toBeUndefined();
});
