// Reads and writes files with the user's data. A reader finds the whole old content or the whole
// new one. A file that can't be read is renamed and kept, since the next write would destroy it.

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
  /** The file's permissions; 0o600 for secrets. */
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
  // Two processes must not write into the same file.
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

/** Killed processes may have left temporary files, with secrets that were deleted since. */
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

export function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/** Undefined if the file is missing or invalid. An invalid one is renamed first. */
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

export function setAside(path: string): string {
  const kept = `${path}.unreadable-${Date.now()}`;
  renameSync(path, kept);
  return kept;
}

/** An id from outside could contain a path. */
export function isSafeId(id: unknown): id is string {
  // "__proto__" and the like would get lost in a record of ids.
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,64}$/.test(id) && !(id in {});
}
