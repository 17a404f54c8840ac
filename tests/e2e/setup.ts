import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildIfChanged } from "../../scripts/build.ts";

/** Builds the interface if necessary, because the tests open the built version. */
export default async function setup(): Promise<() => void> {
  // All profiles are in one folder that is deleted here, because the workers that create them are
  // ended without warning.
  const folder = mkdtempSync(join(tmpdir(), "velmora-test-"));
  process.env.VELMORA_TEST_FOLDER = folder;
  await buildIfChanged();
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
