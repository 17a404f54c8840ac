/*
 * Checks how the lines of a file become pairs, and which file and values win when they are loaded.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { loadLocalEnv, parseEnvFile } from "./env-file.ts";

test("a line is a key and its value, with one pair of quotes taken off", () => {
  const lines = [
    "  # a comment",
    " A = one = two ",
    `B="say "hi""`,
    `C="mixed'`,
    "D='",
    "E=",
    "=nameless",
    "no value",
    "A=last # kept",
  ];
  // The later A replaces the earlier one, and keeps its "#" because only a whole line can be a
  // comment. C and D lack a matching pair of quotes, so theirs stay.
  expect(Object.fromEntries(parseEnvFile(lines.join("\r\n")))).toEqual({
    A: "last # kept",
    B: 'say "hi"',
    C: `"mixed'`,
    D: "'",
    E: "",
  });
});

test("the first readable file fills only what is not set", () => {
  const folder = mkdtempSync(join(tmpdir(), "env-"));
  const [missing, first, second] = ["none", "first", "second"].map((name) => join(folder, name));
  writeFileSync(first!, "SET=file\nNEW=file");
  writeFileSync(second!, "OTHER=file");
  // SET is already there, so `??=` leaves it alone.
  const environment: NodeJS.ProcessEnv = { SET: "" };
  loadLocalEnv([missing!, first!, second!], environment);
  expect(environment).toEqual({ SET: "", NEW: "file" });
  rmSync(folder, { recursive: true });
});
