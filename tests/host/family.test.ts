// To simulate more lives, beginning with a certain seed:
// FAMILY_SEED=12 FAMILY_LIVES=200 npx vitest run tests/host/family.test.ts

import { afterAll, expect, test } from "vitest";
import { liveAsFamily, startRestorableServer } from "../stand-ins/family.ts";

const { FAMILY_SEED = 1, FAMILY_LIVES = 2, FAMILY_STEPS = 40 } = process.env;
const seeds = Array.from({ length: Number(FAMILY_LIVES) }, (_, at) => Number(FAMILY_SEED) + at);

const server = await startRestorableServer();
// The host reads its server's address while it loads.
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

test.each(seeds)(
  "every word of a family is where it belongs, and nobody reads what they may not, life %i",
  async (seed) => {
    const log: string[] = [];
    const faults = await liveAsFamily({
      seed,
      steps: Number(FAMILY_STEPS),
      server,
      startHost,
      log: (line) => void log.push(line),
    });
    expect(faults, log.join("\n")).toEqual([]);
  },
  600_000,
);
