// Many test files share a process. What one of them has replaced must not reach the next.

import { afterAll, afterEach, vi } from "vitest";
import { leftovers } from "./leftovers.ts";

afterEach(async () => {
  for (const end of leftovers.splice(0)) await end();
});

afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});
