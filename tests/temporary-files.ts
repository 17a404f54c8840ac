// Deletes all temporary files of a test run at its end, even if a test was interrupted.

import { accessSync, constants, mkdtempSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";

const PREFIX = "velmora-tests-";
/** Linux keeps the files of this folder in memory. */
const MEMORY = "/dev/shm";
const ROOM_BYTES = 2 * 1024 ** 3;

export default function setup(): (() => void) | undefined {
  // Another project of the same run has made the folder already.
  if (basename(tmpdir()).startsWith(PREFIX)) return undefined;
  const folder = folderInMemory() ?? mkdtempSync(join(tmpdir(), PREFIX));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

/**
 * The application writes each change to the disk before it goes on, and the tests would spend a
 * third of their time waiting for that. In a container, this folder may be too small, or programs
 * may not run there.
 */
function folderInMemory(): string | undefined {
  let folder: string | undefined;
  try {
    const { bavail, bsize } = statfsSync(MEMORY);
    if (bavail * bsize < ROOM_BYTES) return undefined;
    folder = mkdtempSync(join(MEMORY, PREFIX));
    const program = join(folder, "program");
    writeFileSync(program, "", { mode: 0o700 });
    accessSync(program, constants.X_OK);
    return folder;
  } catch {
    if (folder) rmSync(folder, { recursive: true, force: true });
    return undefined;
  }
}
