import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildIfChanged } from "../../scripts/build.ts";

/** The tests open what is built, so that must be what the sources say. */
export default async function setup(): Promise<() => void> {
  // One folder for every profile: the workers that make them end without a last word.
  const folder = mkdtempSync(join(tmpdir(), "velmora-test-"));
  process.env.VELMORA_TEST_FOLDER = folder;
  await buildIfChanged();
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
