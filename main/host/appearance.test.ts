/*
 * Checks the choice of colours along its whole path: a window's request, the handler, the shell's
 * theme and the file in the profile. A temporary profile folder is shared by both tests, so the
 * second one overwrites the file that the first has left.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { MemoryShell } from "../../tests/stand-ins/memory-shell.ts";
import { readAppearance } from "./appearance-file.ts";
import { registerAppearanceIpc } from "./appearance.ts";

const profile = mkdtempSync(join(tmpdir(), "velmora-looks-"));
afterAll(() => rmSync(profile, { recursive: true }));

test("the chosen appearance holds at once and after the next start; others are refused", async () => {
  const shell = new MemoryShell();
  registerAppearanceIpc(shell, profile);
  const { assistant } = await shell.openWindow({
    width: 1,
    height: 1,
    backgroundColor: "#000000",
    onNavigate: () => "refuse",
  });
  expect(await assistant.appearanceGet()).toBe("system");
  expect(await assistant.appearanceSet("dark")).toBeUndefined();
  expect(shell.theme).toBe("dark");
  // The cast gets a wrong value past the type check, so that the handler's own check has to refuse
  // it.
  await expect(assistant.appearanceSet("sepia" as "dark")).rejects.toThrow(
    /^Unknown appearance: sepia$/,
  );
  expect(await assistant.appearanceGet()).toBe("dark");
  expect(readFileSync(join(profile, "appearance.json"), "utf8")).toBe('{"appearance":"dark"}');

  // Read from the file alone, as the next start would.
  expect(readAppearance(profile)).toBe("dark");
});

test("a file with anything else reads as the system's appearance", () => {
  // The last two make `JSON.parse` throw.
  for (const text of ['{"appearance":"sepia"}', "null", "{", ""]) {
    writeFileSync(join(profile, "appearance.json"), text);
    expect(readAppearance(profile)).toBe("system");
  }
});
