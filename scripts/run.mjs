// Runs one of the scripts here, on a new machine too: node scripts/run.mjs launch.ts [arguments]
// It starts on plain Node 20 without packages. If none are missing, that takes a few milliseconds.

import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const STAMP = join(ROOT, "node_modules", ".installed-lock");

/**
 * While Node.js cleans up its memory for new objects, nothing else runs, for up to 90 ms. If this
 * memory is small, it is cleaned more often, but only for a few milliseconds each time.
 */
const SHORT_SWEEPS = "--max-semi-space-size=16";

installPackages();
const [script, ...args] = process.argv.slice(2);
const child = spawn(nodeProgram(), [join(ROOT, "scripts", script), ...args], {
  cwd: ROOT,
  stdio: "inherit",
  env: {
    ...process.env,
    // Whatever the script starts as "node" is then the installed version, too.
    PATH: join(ROOT, "node_modules", ".bin") + delimiter + (process.env.PATH ?? ""),
    NODE_COMPILE_CACHE: join(ROOT, "node_modules", ".cache", "compiled"),
    NODE_OPTIONS: [process.env.NODE_OPTIONS, SHORT_SWEEPS].filter(Boolean).join(" "),
  },
});
// Ctrl+C reaches all processes. This one only waits until the others have ended.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => child.kill("SIGTERM"));
child.on("exit", (code) => process.exit(code ?? 1));

function installPackages() {
  const lock = readFileSync(join(ROOT, "package-lock.json"));
  const hash = createHash("sha256").update(lock).digest("hex");
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === hash) return;
  if (!isInstalled(JSON.parse(lock.toString()))) {
    console.log("Installing packages…");
    // What npm remembers of the registry saves it a question about each package. It may not know the
    // newest versions yet, and then it has to ask.
    if (!install("--prefer-offline") && !install()) {
      console.error("The packages could not be installed.");
      process.exit(1);
    }
  }
  writeFileSync(STAMP, hash);
}

function install(...flags) {
  // npm may run on an older Node and prints a warning for every package that needs version 24.
  const { status } = spawnSync("npm", ["ci", "--loglevel=error", ...flags], {
    cwd: ROOT,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  return status === 0;
}

/**
 * npm writes this list when it has finished. If it contains everything from the lock file, nothing
 * has to be installed.
 */
function isInstalled(lock) {
  const note = join(ROOT, "node_modules", ".package-lock.json");
  if (!existsSync(note)) return false;
  const installed = JSON.parse(readFileSync(note, "utf8")).packages;
  return Object.entries(lock.packages).every(
    ([path, { version, optional, devOptional }]) =>
      !path || optional || devOptional || installed[path]?.version === version,
  );
}

/** The Node that npm has installed, or this one if it is new enough. */
function nodeProgram() {
  const installed = join(ROOT, "node_modules", ".bin", "node");
  if (existsSync(installed)) return installed;
  if (Number(process.versions.node.split(".")[0]) >= 24) return process.execPath;
  console.error(`Velmora runs on Node 24 or later; this is ${process.version}.`);
  process.exit(1);
}
