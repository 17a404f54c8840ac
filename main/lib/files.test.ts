/*
 * Checks on real files that an atomic write deletes stale temporary files of its own target.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { writeFileAtomic } from "./files.ts";

test("a write clears away what killed processes left of the same file, and nothing else", () => {
  const folder = mkdtempSync(join(tmpdir(), "files-"));
  // Only the first has digits right after the target's name. The third belongs to keys.json.bak.
  for (const name of ["keys.json.17.tmp", "keys.json.tmp", "keys.json.bak.17.tmp"]) {
    writeFileSync(join(folder, name), "an old secret");
  }
  writeFileAtomic(join(folder, "keys.json"), "{}");
  expect(readdirSync(folder).sort()).toEqual([
    "keys.json",
    "keys.json.bak.17.tmp",
    "keys.json.tmp",
  ]);
  rmSync(folder, { recursive: true });
});
