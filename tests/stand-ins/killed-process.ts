// Runs an operation in a process of its own and kills that process just before one of
// its changes to the file system, then before the next, until it gets through. What is
// left on the disk each time is what a user has after a crash or a power button.

import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";

const CHILD = fileURLToPath(new URL("./killed-child.ts", import.meta.url));

export interface KilledRun {
  /** URL of the module that exports the operation. */
  module: string;
  operation: string;
  args: unknown[];
}

/** True when the operation was killed, false when it ended first. */
export async function killBeforeWrite(write: number, run: KilledRun): Promise<boolean> {
  const child = [run.module, run.operation, JSON.stringify(run.args), String(write)];
  return new Promise((resolve, reject) => {
    execFile(process.execPath, ["--no-warnings", CHILD, ...child], (error, _out, errors) => {
      if (!error) resolve(false);
      else if (error.signal === "SIGKILL") resolve(true);
      else reject(new Error(`the operation failed: ${errors}`));
    });
  });
}

/**
 * Calls `prepare` for the arguments of each attempt and `check` after its process died.
 * Answers how many writes there were, so that a test can see it tried something.
 */
export async function killAtEveryWrite<Args extends unknown[]>(options: {
  module: string;
  operation: string;
  prepare: () => Args;
  check: (args: Args, write: number) => void | Promise<void>;
}): Promise<number> {
  const { module, operation, prepare, check } = options;
  const attempt = async (write: number) => {
    const args = prepare();
    const killed = await killBeforeWrite(write, { module, operation, args });
    await check(args, write);
    return killed;
  };

  const AT_ONCE = 4;
  for (let write = 1; ; write += AT_ONCE) {
    const batch = Array.from({ length: AT_ONCE }, (_, index) => attempt(write + index));
    const killed = await Promise.all(batch);
    if (killed.includes(false)) return write - 1 + killed.indexOf(false);
  }
}
