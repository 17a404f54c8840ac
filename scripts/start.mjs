// npm start: sets up what is missing, then opens the application.

import { spawn } from "node:child_process";
import { join } from "node:path";
import { installBrowser, installPackages, nodeProgram, ROOT, toolEnvironment } from "./setup.mjs";

installPackages();
installBrowser();

const launcher = spawn(nodeProgram(), [join(ROOT, "scripts/launch.ts"), ...process.argv.slice(2)], {
  cwd: ROOT,
  stdio: "inherit",
  env: toolEnvironment(),
});
// Ctrl+C reaches all processes. This one only waits until the others have ended.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => launcher.kill("SIGTERM"));
launcher.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
