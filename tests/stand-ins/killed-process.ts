// What a killed process leaves behind. The operation runs in a process of its own, and
// just before each of its changes to the file system the folder it works on is copied:
// a kill at that moment would leave exactly these bytes, since all else dies with the
// process. One run so gives the state of every moment.

import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";

const CHILD = fileURLToPath(new URL("./killed-child.ts", import.meta.url));

export interface KilledOperation {
  /** URL of the module that exports it. */
  module: string;
  operation: string;
  /** Its first argument: where it works. */
  folder: string;
  args?: unknown[];
}

/** The folders as they were before the first change, before the second, … and at the end. */
export async function killedAtEveryWrite(killed: KilledOperation): Promise<string[]> {
  const { module, operation, folder, args = [] } = killed;
  const child = [CHILD, module, operation, folder, JSON.stringify(args)];
  const writes = await new Promise<number>((resolve, reject) => {
    execFile(process.execPath, ["--no-warnings", ...child], (error, output, errors) => {
      if (error) reject(new Error(`the operation failed: ${errors}`));
      else resolve(Number(output));
    });
  });
  return [...Array.from({ length: writes }, (_, write) => `${folder}-${write}`), folder];
}
