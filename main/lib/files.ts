// Files that hold the user's data. A reader finds the old content or the new, never
// half of one; and a file nobody can read is kept under another name, since the next
// write would otherwise make its loss final.

import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";

export interface WriteOptions {
  /** Permission bits; 0o600 for secrets. */
  mode?: number;
}

export function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): void {
  const { mode = 0o644 } = options;
  mkdirSync(dirname(path), { recursive: true, mode: mode === 0o600 ? 0o700 : 0o755 });
  removeLeftovers(path);
  // Of its own, so that not even a second process could mix its bytes in.
  const temporary = `${path}.${process.pid}.tmp`;
  rmSync(temporary, { force: true });
  const file = openSync(temporary, "wx", mode);
  try {
    const bytes = typeof content === "string" ? Buffer.from(content) : content;
    for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(temporary, path);
}

const cleared = new Set<string>();

/** What killed processes had half written may hold secrets that were deleted since. */
function removeLeftovers(path: string): void {
  if (cleared.has(path)) return;
  cleared.add(path);
  const [folder, name] = [dirname(path), basename(path)];
  for (const other of readdirSync(folder)) {
    const isLeftover =
      other.startsWith(`${name}.`) && /^\.\d+\.tmp$/.test(other.slice(name.length));
    if (isLeftover) rmSync(join(folder, other), { force: true });
  }
}

export function writeJson(path: string, value: unknown, options?: WriteOptions): void {
  writeFileAtomic(path, JSON.stringify(value, null, 2), options);
}

/** The file's bytes, or undefined when there is no such file. */
export function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** Undefined when the file is missing or does not parse; an unreadable one is set aside first. */
export function readJson(path: string): unknown {
  const bytes = readIfThere(path);
  if (!bytes) return undefined;
  try {
    return JSON.parse(bytes.toString("utf8"));
  } catch {
    setAside(path);
    return undefined;
  }
}

/** Renames a file that cannot be read, so that no later write replaces it. */
export function setAside(path: string): string {
  const kept = `${path}.unreadable-${Date.now()}`;
  renameSync(path, kept);
  return kept;
}

/** Ids become names of files and folders, so one from outside must hold nothing else. */
export function isSafeId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,64}$/.test(id);
}
