// The process that `killed-process.ts` starts. It prints how often it has written.

import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

const [module, operation, folder, args] = process.argv.slice(2) as [string, string, string, string];
const WRITES = ["mkdirSync", "writeSync", "renameSync", "rmSync", "copyFileSync", "cpSync"];

let writes = 0;
let copying = false;
const copy = fs.cpSync;
const patched = fs as unknown as Record<string, (...values: unknown[]) => unknown>;
for (const name of WRITES) {
  const original = patched[name]!;
  patched[name] = (...values) => {
    // Copying the folder may itself use these functions.
    if (!copying) {
      copying = true;
      copy(folder, `${folder}-${writes++}`, { recursive: true });
      copying = false;
    }
    return original(...values);
  };
}
syncBuiltinESMExports();

const operations = (await import(module)) as Record<string, (...values: unknown[]) => unknown>;
await operations[operation]!(folder, ...(JSON.parse(args) as unknown[]));
process.stdout.write(String(writes));
