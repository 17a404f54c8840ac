/*
 * Checks with empty files of different ages, in a temporary folder, which ones removeOldFiles
 * keeps.
 */
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeOldFiles } from "./build.ts";

test("an update after a month leaves open windows their files", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 3_600_000);
  for (const [name, days] of Object.entries({ new: 0, shown: 30, shownBefore: 40, old: 60 })) {
    writeFileSync(join(folder, name), "");
    utimesSync(join(folder, name), daysAgo(days), daysAgo(days));
  }

  // The limit lies 14 days before the last build. That build was 30 days ago, so files up to 44
  // days old stay: the one of 40 days is kept, the one of 60 goes.
  removeOldFiles(folder, daysAgo(30).getTime());
  expect(readdirSync(folder).sort()).toEqual(["new", "shown", "shownBefore"]);
});
