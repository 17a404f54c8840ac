// npm run bench: sets up what is missing, then measures.

import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { installBrowser, installPackages, nodeProgram, ROOT, toolEnvironment } from "./setup.mjs";

installPackages();
installBrowser({ display: true });

const { status } = spawnSync(
  nodeProgram(),
  [join(ROOT, "scripts/measure.ts"), ...process.argv.slice(2)],
  { cwd: ROOT, stdio: "inherit", env: toolEnvironment() },
);
process.exit(status ?? 1);
