// Reads and writes files that contain the user's data. A reader always finds the whole old content
// or the whole new one. A file that can't be read is renamed and kept, since the next write would
// otherwise destroy it for good.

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
  // The name contains the process id, so that two processes never write into the same file.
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

/**
 * Deletes temporary files that killed processes have left. They may contain secrets that were
 * deleted since.
 */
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

/** The content of the file; undefined if it doesn't exist. */
export function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

/**
 * The parsed content; undefined if the file is missing or invalid. An invalid file is renamed
 * first.
 */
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

/** Renames a file that can't be read, so that it isn't overwritten. */
export function setAside(path: string): string {
  const kept = `${path}.unreadable-${Date.now()}`;
  renameSync(path, kept);
  return kept;
}

/**
 * Whether an id is safe as the name of a file or folder. An id from outside could contain a path.
 */
export function isSafeId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,64}$/.test(id);
}
