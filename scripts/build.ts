// Builds what the browser runs, when its sources changed: the interface (vite) and the
// script that runs ahead of the page. Both land in build/.

import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const ROOT = join(import.meta.dirname, "..");
const STAMP = join(ROOT, "build", ".sources");
const INTERFACE = ["renderer", "tour", "shared", "bridge", "resources", "vite.config.ts"];
const SOURCES = [...INTERFACE, "main/shell/page", "package-lock.json", "scripts/build.ts"];

/** True when something had to be built. */
export async function buildIfChanged(): Promise<boolean> {
  const state = stateOf(SOURCES);
  if (existsSync(STAMP) && readFileSync(STAMP, "utf8") === state) return false;
  const lastBuild = statSync(STAMP, { throwIfNoEntry: false });
  await Promise.all([buildInterface(), buildPageScript()]);
  removeOldFiles(join(ROOT, "build/renderer/assets"), lastBuild?.mtimeMs ?? Date.now());
  // Taken before the build: a file saved meanwhile is built next time.
  writeFileSync(STAMP, state);
  return true;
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
  // Vite obeys it: a build begun by a test would leave the user a slow development one.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = "production";
  try {
    await build({ configFile: join(ROOT, "vite.config.ts"), logLevel: "warn" });
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
}

/** Open windows load files of the last build, however old it is, or of one shortly before it. */
export function removeOldFiles(folder: string, lastBuildMs: number): void {
  const limitMs = lastBuildMs - 14 * 24 * 3_600_000;
  for (const name of readdirSync(folder)) {
    const file = join(folder, name);
    // Another start may build at the same time, and take the same files away.
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats && stats.mtimeMs < limitMs) rmSync(file, { force: true });
  }
}

/** Names, sizes and times tell a change without reading every file. */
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
