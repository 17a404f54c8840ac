import { parentPort } from "node:worker_threads";
import { checkScript } from "./type-check.ts";

parentPort!.on("message", ({ source, globalsDts }: { source: string; globalsDts: string }) =>
  parentPort!.postMessage(checkScript(source, globalsDts)),
);
