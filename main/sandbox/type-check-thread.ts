// Checks scripts in a thread of its own, because the compiler is slow and would block the host.

import { parentPort } from "node:worker_threads";
import { checkScript } from "./type-check.ts";

parentPort!.on("message", ({ source, globalsDts }: { source: string; globalsDts: string }) =>
  parentPort!.postMessage(checkScript(source, globalsDts)),
);
