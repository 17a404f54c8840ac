// An application that is opened from the dock or a menu has a short PATH. The programs for
// connections are often only in the PATH of the user's login shell.

import { execFileSync } from "node:child_process";

const MARKER = "__ASSISTANT_PATH__";
const TIME_LIMIT_MS = 3000;

interface LoginShellOptions {
  platform?: NodeJS.Platform;
  shell?: string;
  run?: (program: string, args: string[]) => string;
}

function readLoginShellPath(options: LoginShellOptions = {}): string | undefined {
  const { platform = process.platform, shell = process.env.SHELL, run = runShell } = options;
  if (platform === "win32" || !shell) return undefined;
  try {
    const output = run(shell, ["-ilc", `printf '%s' "${MARKER}$PATH"`]);
    // The last marker counts, because the shell may print its own command while it starts.
    const at = output.lastIndexOf(MARKER);
    return at < 0 ? undefined : output.slice(at + MARKER.length).trim() || undefined;
  } catch {
    return undefined;
  }
}

/** Adds the login shell's folders after those that PATH already has. */
export function applyLoginShellPath(
  options: LoginShellOptions = {},
  environment: NodeJS.ProcessEnv = process.env,
): void {
  const current = environment.PATH?.split(":") ?? [];
  const found = readLoginShellPath(options)?.split(":") ?? [];
  const missing = found.filter((folder) => folder && !current.includes(folder));
  if (missing.length > 0) environment.PATH = [...current, ...missing].join(":");
}

function runShell(program: string, args: string[]): string {
  return execFileSync(program, args, {
    encoding: "utf8",
    stdio: ["ignore", "pipe", "ignore"],
    env: { ...process.env, DISABLE_AUTO_UPDATE: "true" },
    timeout: TIME_LIMIT_MS,
  });
}
