// npm test: sets up what is missing, then runs every check.

import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { installBrowser, installPackages, nodeProgram, ROOT, toolEnvironment } from "./setup.mjs";

installPackages();
installBrowser({ display: true });

const { status } = spawnSync(nodeProgram(), [join(ROOT, "scripts/checks.ts")], {
  cwd: ROOT,
  stdio: "inherit",
  env: toolEnvironment(),
});
process.exit(status ?? 1);
