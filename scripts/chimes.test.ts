/*
 * Checks the finished WAV files against the catalogue: each must exist, last as long as listed, be
 * loud enough and differ from the others, since equal contents would merge in the set.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { CHIMES } from "../shared/chimes.ts";

const folder = join(import.meta.dirname, "..", "resources", "chimes");

test("every chime has a sound of its own, as long as the catalogue says", () => {
  const sounds = new Set<string>();
  for (const chime of CHIMES) {
    const path = join(folder, `${chime.file}.wav`);
    expect(existsSync(path), path).toBe(true);
    const wav = readFileSync(path);
    expect(wav.toString("latin1", 0, 4) + wav.toString("latin1", 8, 12)).toBe("RIFFWAVE");
    // These offsets need a plain 44-byte header. The length may differ by less than 0.005 seconds.
    const bytesPerSecond = wav.readUInt32LE(28);
    expect(wav.readUInt32LE(40) / bytesPerSecond, chime.id).toBeCloseTo(chime.seconds, 2);

    const samples = new Int16Array(wav.buffer, wav.byteOffset + 44, (wav.length - 44) / 2);
    expect(
      samples.reduce((most, value) => Math.max(most, Math.abs(value)), 0),
      chime.id,
    ).toBeGreaterThan(8000);
    sounds.add(wav.toString("latin1"));
  }
  expect(sounds.size).toBe(CHIMES.length);
});
