// Simulates devices that live through everything that can happen to them, until something goes
// wrong:
// node scripts/lives.ts [first seed] [lives] [steps of each]
// If a life fails, its log is kept. Only the short lives in lives.test.ts run with the other tests.

import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startTestServer } from "../tests/stand-ins/account-server.ts";
import { liveThrough } from "../tests/stand-ins/lives.ts";

const [first = Date.now() % 1e6, count = 20, steps = 300] = process.argv.slice(2).map(Number);

let failed = 0;
for (let seed = first; seed < first + count; seed++) {
  const server = await startTestServer();
  const log: string[] = [];
  const begun = performance.now();
  const faults = await liveThrough({
    seed,
    steps,
    server,
    slow: true,
    log: (line) => void log.push(`${((performance.now() - begun) / 1000).toFixed(2)} ${line}`),
  }).catch((error: unknown) => [error instanceof Error ? error.stack! : String(error)]);
  await server.close();
  const seconds = ((performance.now() - begun) / 1000).toFixed(0);
  if (faults.length === 0) {
    console.log(`${seed} is well after ${seconds} s`);
    continue;
  }
  failed++;
  const file = join(tmpdir(), `life-${seed}.log`);
  writeFileSync(file, [...log, ...faults].join("\n"));
  console.log(`${seed} has ${faults.length} faults after ${seconds} s, see ${file}`);
  for (const fault of faults.slice(0, 5)) console.log(`    ${fault.slice(0, 400)}`);
}
process.exitCode = failed > 0 ? 1 : 0;
