import { afterEach, expect, test, vi } from "vitest";
import { startField } from "./field.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("the field moves only while its window has the focus, and never after its end", () => {
  vi.useFakeTimers();
  // Reports that reduced motion isn't wanted, as the field would otherwise never move.
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  const focus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  let pictures = 0;
  const context = new Proxy({}, { get: () => () => {}, set: () => true });
  const canvas = () => {
    // Drawing asks for the context anew each time, so counting these calls shows activity.
    const getContext = () => (pictures++, context);
    return { style: {}, getContext } as unknown as HTMLCanvasElement;
  };
  const picturesWithin = (ms: number) => {
    const before = pictures;
    vi.advanceTimersByTime(ms);
    return pictures - before;
  };

  const stop = startField({ dots: canvas(), pulse: canvas(), glow: canvas() });
  expect(picturesWithin(5_000)).toBeGreaterThan(3);
  focus.mockReturnValue(false);
  window.dispatchEvent(new Event("blur"));
  // The field checks the focus in a timeout after the blur, which must run before counting.
  vi.advanceTimersByTime(1);
  expect(picturesWithin(5_000)).toBe(0);
  focus.mockReturnValue(true);
  window.dispatchEvent(new Event("focus"));
  expect(picturesWithin(5_000)).toBeGreaterThan(3);

  // Leaves that timeout pending when the field stops. The window still counts as focused, so the
  // late check must not start it again.
  window.dispatchEvent(new Event("blur"));
  stop();
  expect(picturesWithin(5_000)).toBe(0);
});
