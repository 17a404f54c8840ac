// Installs what is missing on a new machine. Runs on plain Node 20 without packages, and takes only
// a few milliseconds if there is nothing to do.

import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const STAMP = join(ROOT, "node_modules", ".installed-lock");

/** Includes fonts, which a minimal machine doesn't have. */
const BROWSER_PACKAGES = [
  "chromium",
  "chromium-sandbox",
  "fonts-liberation",
  "fonts-noto-color-emoji",
];

export function installPackages() {
  const lock = readFileSync(join(ROOT, "package-lock.json"));
  const hash = createHash("sha256").update(lock).digest("hex");
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === hash) return;
  if (!isInstalled(JSON.parse(lock.toString()))) {
    console.log("Installing packages…");
    // npm may run on an older Node and prints a warning for every package that needs version 24.
    run(process.platform === "win32" ? "npm.cmd" : "npm", ["ci", "--loglevel=error"]);
  }
  writeFileSync(STAMP, hash);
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

/** @param {{display?: boolean}} needs display: also a virtual screen, which the tests use */
export function installBrowser({ display = false } = {}) {
  const missing = [];
  if (!process.env.ASSISTANT_BROWSER && !hasBrowser()) missing.push(...BROWSER_PACKAGES);
  if (display && process.platform === "linux" && !inPath(["Xvfb"])) missing.push("xvfb");
  if (!missing.length) return;

  const install = `apt-get install -y --no-install-recommends ${missing.join(" ")}`;
  if (process.platform === "linux" && inPath(["apt-get"]) && process.getuid?.() === 0) {
    console.log(`Installing ${missing.join(", ")}…`);
    run("apt-get", ["update", "-qq"]);
    run("sh", ["-c", `DEBIAN_FRONTEND=noninteractive ${install} >/dev/null`]);
    return;
  }
  const advice =
    process.platform === "darwin"
      ? "brew install --cask chromium"
      : process.platform === "win32"
        ? "winget install Google.Chrome"
        : `sudo ${install}`;
  console.error(
    `This needs ${missing.join(", ")}. Install it with:\n\n  ${advice}\n\n` +
      "An installed browser of the Chromium family elsewhere can be named in ASSISTANT_BROWSER.",
  );
  process.exit(1);
}

/**
 * While Node.js cleans up its memory for new objects, nothing else runs, for up to 90 ms. If this
 * memory is small, it is cleaned more often, but only for a few milliseconds each time.
 */
const SHORT_SWEEPS = "--max-semi-space-size=16";

/**
 * The environment in which `node` is the version that npm has installed, with a cache for compiled
 * code.
 */
export function toolEnvironment(more = {}) {
  const path = join(ROOT, "node_modules", ".bin") + delimiter + (process.env.PATH ?? "");
  const compiled = join(ROOT, "node_modules", ".cache", "compiled");
  const options = [process.env.NODE_OPTIONS, SHORT_SWEEPS].filter(Boolean).join(" ");
  return {
    ...process.env,
    PATH: path,
    NODE_COMPILE_CACHE: compiled,
    NODE_OPTIONS: options,
    ...more,
  };
}

/**
 * The Node that runs the sources: the installed package, or the present one if it is new enough.
 */
export function nodeProgram() {
  const brought = join(ROOT, "node_modules", ".bin", "node");
  if (existsSync(brought)) return brought;
  if (Number(process.versions.node.split(".")[0]) >= 24) return process.execPath;
  console.error(`Velmora runs on Node 24 or later; this is ${process.version}.`);
  process.exit(1);
}

function hasBrowser() {
  const { platform, env } = process;
  if (platform === "darwin") {
    return ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"].some((name) =>
      ["/Applications", join(env.HOME ?? "", "Applications")].some((folder) =>
        existsSync(join(folder, `${name}.app`)),
      ),
    );
  }
  // Every Windows has Edge.
  if (platform === "win32") return true;
  return inPath([
    "chromium",
    "chromium-browser",
    "google-chrome-stable",
    "google-chrome",
    "microsoft-edge-stable",
    "microsoft-edge",
    "brave-browser",
  ]);
}

function inPath(names) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) =>
    names.some((name) => {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return true;
      } catch {
        return false;
      }
    }),
  );
}

function run(program, args) {
  const { status } = spawnSync(program, args, {
    cwd: ROOT,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (status !== 0) {
    console.error(`"${program} ${args.join(" ")}" failed.`);
    process.exit(1);
  }
}
