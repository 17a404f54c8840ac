// The process that `killed-process.ts` starts and that ends itself without notice.

import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

const [module, operation, args, killAt] = process.argv.slice(2) as [string, string, string, string];
const WRITES = [
  "mkdirSync",
  "writeSync",
  "renameSync",
  "rmSync",
  "copyFileSync",
  "cpSync",
] as const;

let writes = 0;
const patched = fs as unknown as Record<string, (...values: unknown[]) => unknown>;
for (const name of WRITES) {
  const original = patched[name]!;
  patched[name] = (...values) => {
    writes++;
    if (writes === Number(killAt)) process.kill(process.pid, "SIGKILL");
    return original(...values);
  };
}
syncBuiltinESMExports();

const operations = (await import(module)) as Record<string, (...values: unknown[]) => unknown>;
await operations[operation]!(...(JSON.parse(args) as unknown[]));
