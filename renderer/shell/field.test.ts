import { afterEach, expect, test, vi } from "vitest";
import { startField } from "./field.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("the field moves only while its window has the focus, and never after its end", async () => {
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  const frames = new Map<number, FrameRequestCallback>();
  vi.stubGlobal("requestAnimationFrame", (onFrame: FrameRequestCallback) => {
    frames.set(frames.size + 1, onFrame);
    return frames.size;
  });
  vi.stubGlobal("cancelAnimationFrame", (frame: number) => frames.delete(frame));
  const focus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const context = new Proxy({}, { get: () => () => {}, set: () => true });
  const canvas = { getContext: () => context } as unknown as HTMLCanvasElement;

  const stop = startField(canvas);
  expect(frames.size).toBe(1);
  focus.mockReturnValue(false);
  window.dispatchEvent(new Event("blur"));
  await vi.waitFor(() => expect(frames.size).toBe(0));
  focus.mockReturnValue(true);
  window.dispatchEvent(new Event("focus"));
  expect(frames.size).toBe(1);

  window.dispatchEvent(new Event("blur"));
  stop();
  await new Promise((done) => setTimeout(done, 5));
  expect(frames.size).toBe(0);
});
