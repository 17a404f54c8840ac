import { parentPort } from "node:worker_threads";
import { mergeChanges } from "./crdt-document.ts";
import type { LongMerge, LongMerged } from "./long-merges.ts";

parentPort!.on("message", ({ saved, changes }: LongMerge) => {
  const refused: unknown[] = [];
  const merged = mergeChanges(saved, changes, (error) => refused.push(error));
  parentPort!.postMessage({ merged, refused } satisfies LongMerged);
});
