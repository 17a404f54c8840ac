/*
 * Checks that the spotlight survives a timer whose stored lengths are not numbers.
 */
import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { SpotlightPanel } from "./SpotlightPanel.tsx";

test("a timer with forged lengths is shown and can be stopped", async () => {
  // Their `toString` can't be called, so converting these objects to a number or text throws
  // instead of giving NaN.
  const data = { status: "paused", durationMs: { toString: 1 }, remainingMs: { toString: 1 } };
  const bridge = createFakeBridge([aDocument({ type: "timer", id: "Bad", data })]);
  const page = await mountPage(<SpotlightPanel openView={() => {}} hasView={() => true} />, bridge);
  await page.click("Stop");
  expect(bridge.docs.get("Bad")!.data.status).toBe("done");
});
