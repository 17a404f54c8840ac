// Runs the benchmarks in bench/, either all or those named. Prints each beside the least time that
// the same work can take.

import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Measured } from "../bench/measure.ts";
import { openDisplay } from "../tests/stand-ins/display.ts";
import { buildIfChanged } from "./build.ts";
import { installBrowser } from "./install-browser.ts";

const FOLDER = join(import.meta.dirname, "../bench");
const named = process.argv.slice(2);

// Whatever is missing must be set up before the display is opened and before the first benchmark
// is imported.
installBrowser({ display: true });
await buildIfChanged();
const display = await openDisplay();
// Set before the benchmarks are imported, so that their code and the processes they start can find
// this screen.
process.env.DISPLAY = display.name;

/**
 * Names come without ".ts". One that matches no file is passed over silently, so the table may
 * have no rows.
 */
const files = readdirSync(FOLDER)
  .filter((file) => file.endsWith(".ts") && file !== "measure.ts")
  .filter((file) => !named.length || named.includes(file.replace(".ts", "")));
/**
 * 3.14159 becomes "3.14 ms" and 12.6 becomes "13 ms", both padded to the ten characters of a
 * column.
 */
const figure = (size: number, unit = "ms") =>
  `${size < 10 ? size.toFixed(2) : size.toFixed(0)} ${unit}`.padStart(10);

console.log(`${"".padEnd(48)}${"measured".padStart(10)}${"floor".padStart(10)}   ratio    aim`);
for (const file of files) {
  const { default: measure } = (await import(join(FOLDER, file))) as {
    default: (folder: string) => Promise<Measured[]>;
  };
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  // The folder goes even when the benchmark's promise rejects; the rejection then ends the whole
  // run.
  const rows = await measure(folder).finally(() =>
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  );
  for (const { name, ms, floorMs, aim, unit } of rows) {
    const ratio = ms / floorMs;
    // 12 ms against a floor of 8 is a ratio of 1.50: over an aim of 1.4, but not over 1.5.
    const mark = ratio > aim ? "  over" : "";
    console.log(
      `${name.padEnd(48)}${figure(ms, unit)}${figure(floorMs, unit)}  ${ratio.toFixed(2).padStart(6)} ${aim.toFixed(1).padStart(6)}${mark}`,
    );
  }
}
display.stop();
process.exit();
