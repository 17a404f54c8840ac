// Builds what the browser runs if its sources have changed: the interface (with vite), and the
// script that runs before the page's own. Both are written to build/.

import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const ROOT = join(import.meta.dirname, "..");
const STAMP = join(ROOT, "build", ".sources");
const INTERFACE = ["renderer", "tour", "shared", "bridge", "resources", "vite.config.ts"];
const SOURCES = [...INTERFACE, "main/shell/page", "package-lock.json", "scripts/build.ts"];

export async function buildIfChanged(): Promise<void> {
  const state = stateOf(SOURCES);
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === state) return;
  const lastBuild = statSync(STAMP, { throwIfNoEntry: false });
  await Promise.all([buildInterface(), buildPageScript()]);
  removeOldFiles(join(ROOT, "build/renderer/assets"), lastBuild?.mtimeMs ?? Date.now());
  // The state is from before the build, so a file that was saved in the meantime is built next time.
  writeFileSync(STAMP, state);
}

export async function buildPageScript(): Promise<void> {
  const { rolldown } = await import("rolldown");
  const bundle = await rolldown({
    input: join(ROOT, "main/shell/page/page-script.ts"),
    tsconfig: join(ROOT, "main/shell/page/tsconfig.json"),
  });
  await bundle.write({ file: join(ROOT, "build/page-script.js"), format: "iife", minify: true });
  await bundle.close();
}

async function buildInterface(): Promise<void> {
  const { build } = await import("vite");
  // Vite uses this variable. If a test started the build, the user would otherwise get a slow
  // development version.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = "production";
  try {
    await build({ configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" });
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
}

/**
 * Deletes old files. Open windows load those of the last build, however old it is, or of one shortly
 * before it, so these stay.
 */
export function removeOldFiles(folder: string, lastBuildMs: number): void {
  const limitMs = lastBuildMs - 14 * 24 * 3_600_000;
  for (const name of readdirSync(folder)) {
    const file = join(folder, name);
    // Another start may build at the same time, and take the same files away.
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats && stats.mtimeMs < limitMs) rmSync(file, { force: true });
  }
}

/** Names, sizes and times are enough to notice a change without reading every file. */
function stateOf(paths: string[]): string {
  const hash = createHash("sha256");
  const visit = (path: string) => {
    const stats = statSync(join(ROOT, path), { throwIfNoEntry: false });
    if (!stats) return;
    if (!stats.isDirectory()) return void hash.update(`${path} ${stats.size} ${stats.mtimeMs}\n`);
    for (const name of readdirSync(join(ROOT, path)).sort()) visit(`${path}/${name}`);
  };
  paths.forEach(visit);
  return hash.digest("hex");
}

if (import.meta.main) await buildIfChanged();
