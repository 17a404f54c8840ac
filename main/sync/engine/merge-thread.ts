/*
 * Runs merges posted to this worker thread and posts back their results.
 */
import { parentPort } from "node:worker_threads";
import { mergeChanges, type Merge } from "./crdt-merge.ts";
import type { LongMerged } from "./long-merges.ts";

parentPort!.on("message", (merge: Merge) => {
  // Gathered in an array, since a callback can't be posted between threads.
  const refused: unknown[] = [];
  const merged = mergeChanges(merge, (error) => refused.push(error));
  parentPort!.postMessage({ merged, refused } satisfies LongMerged);
});
