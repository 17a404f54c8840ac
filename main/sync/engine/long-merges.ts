// Taking one letter into a text as long as a book costs the CRDT library a good part of a
// second, and nobody could use the application meanwhile. Such merges run on a thread.

import { extname } from "node:path";
import { IdleThread } from "../../lib/idle-thread.ts";
import type { Merge, MergedDocument } from "./crdt-merge.ts";

const IDLE_MS = 30_000;
const LONG_TEXT = 100_000;
/** Changes travel compressed. */
const LONG_CHANGES_BYTES = 30_000;

const THREAD_FILE = new URL(`./merge-thread${extname(import.meta.url)}`, import.meta.url);

export interface LongMerged {
  merged: MergedDocument | undefined;
  refused: unknown[];
}

export function isLongMerge(text: string | undefined, changes: Uint8Array[]): boolean {
  if (text !== undefined && text.length > LONG_TEXT) return true;
  let bytes = 0;
  for (const change of changes) bytes += change.length;
  return bytes > LONG_CHANGES_BYTES;
}

export function longMergeThread(): IdleThread<Merge, LongMerged> {
  return new IdleThread({
    file: THREAD_FILE,
    idleMs: IDLE_MS,
    closed: "the sync engine was closed",
  });
}
