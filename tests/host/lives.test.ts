import { afterAll, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { liveThrough } from "../stand-ins/lives.ts";

// `node scripts/lives.ts` simulates longer lives.
const server = await startTestServer();
afterAll(() => server.close());

test.each([1, 2])(
  "after a life with kills, full disks and old backups all devices agree, life %i",
  async (seed) => {
    const log: string[] = [];
    const faults = await liveThrough({
      seed,
      steps: 50,
      server,
      log: (line) => void log.push(line),
    });
    expect(faults, log.join("\n")).toEqual([]);
  },
  300_000,
);
