/*
 * Checks how a shell's answer is merged into PATH, first with canned output and then with a real
 * process. The tests hand in their own environment object, so the PATH of the test run stays as it
 * is.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { applyLoginShellPath } from "./login-shell-path.ts";

/**
 * In the first case the text after the second marker counts. /usr/bin is known and the last part
 * is empty, so /opt/bin alone is added.
 */
const cases = [
  {
    name: "what the shell knows comes behind what is there",
    prints: "Welcome! __ASSISTANT_PATH__ \n__ASSISTANT_PATH__/opt/bin:/usr/bin:",
    path: "/usr/bin:/bin:/opt/bin",
  },
  { name: "nothing new leaves it alone", prints: "__ASSISTANT_PATH__/bin", path: "/usr/bin:/bin" },
  { name: "no answer leaves it alone", prints: "zsh: command not found", path: "/usr/bin:/bin" },
];
for (const { name, prints, path } of cases) {
  test(name, () => {
    const environment = { PATH: "/usr/bin:/bin" };
    const run = () => prints;
    applyLoginShellPath({ platform: "darwin", shell: "/bin/zsh", run }, environment);
    expect(environment.PATH).toBe(path);
  });
}

test("a real shell is asked for its PATH", () => {
  const folder = mkdtempSync(join(tmpdir(), "login-shell-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const shell = join(folder, "shell");
  // The machine's own start-up files can take longer than the application waits.
  writeFileSync(shell, '#!/bin/sh\nexec /bin/bash --noprofile --norc "$@"\n', { mode: 0o755 });
  // The shell still inherits the PATH of the test run. This object is just the one to be changed.
  const environment = { PATH: "" };
  applyLoginShellPath({ platform: "linux", shell }, environment);
  expect(environment.PATH).toContain("/usr/bin");
});
