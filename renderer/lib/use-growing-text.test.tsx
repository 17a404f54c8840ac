/*
 * Feeds the hook from a store and collects the different texts it draws, to check that mere growth
 * is held back while any other change shows at once.
 */
import { expect, test, vi } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { createStore, useStore } from "./store.ts";
import { useGrowingText } from "./use-growing-text.ts";

test("a text that never stops growing is drawn now and then, and a new one at once", async () => {
  const text = createStore("");
  const drawn = new Set<string>();
  function Answer() {
    const shown = useGrowingText(useStore(text));
    drawn.add(shown);
    return shown;
  }
  const page = await mountPage(<Answer />);
  const startedAt = performance.now();
  await page.settle(async () => {
    while (drawn.size < 10) {
      // Grows about every 3 ms, far faster than the shortest pause, so most of the versions must
      // be skipped.
      text.set((known) => `${known}.`);
      await new Promise((done) => setTimeout(done, 3));
    }
  });
  // The text is drawn at most every 40 ms.
  expect(drawn.size).toBeLessThan((performance.now() - startedAt) / 40 + 3);

  // Doesn't begin with the dots shown so far, so it can't count as growth.
  await page.settle(() => text.set(() => "Anew"));
  expect(page.text()).toBe("Anew");
  await page.settle(() => text.set(() => "Anew, whole"));
  // This text continues the last one and may have to wait for the timer.
  await vi.waitFor(async () => {
    await page.settle();
    expect(page.text()).toBe("Anew, whole");
  }, 60_000);
});
