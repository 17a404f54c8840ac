// Finds out what a killed process leaves behind. The operation runs in a separate process. Before
// each change to the file system, its folder is copied, and a kill at that moment would leave
// exactly these files. So one run gives the state after a kill at every moment.

import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";

const CHILD = fileURLToPath(new URL("./killed-child.ts", import.meta.url));

export interface KilledOperation {
  /** The URL of the module that exports the operation. */
  module: string;
  operation: string;
  /** The folder in which the operation works. It is passed as the first argument. */
  folder: string;
  args?: unknown[];
}

/** Copies of the folder from before each change and from the end. */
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
