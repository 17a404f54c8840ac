// Runs long work of the CRDT library in a thread. In a text as long as a book, the library needs a
// good part of a second for one letter, and many seconds for a picture.

import { extname } from "node:path";
import { partsOfText, piecesOf } from "../../../shared/long-addresses.ts";
import { IdleThread } from "../../lib/idle-thread.ts";
import type { MergedDocument } from "../merging/crdt-merge.ts";
import type { DocumentMerge, Edit, Edited } from "../merging/open-documents.ts";

const IDLE_MS = 30_000;
/** About as much as the library reads in 15 ms. */
const LONG_BYTES = 20_000;

const THREAD_FILE = new URL(`./document-thread${extname(import.meta.url)}`, import.meta.url);

export type ThreadTask =
  | { kind: "letters"; docId: string; letters: string }
  /** The text has already been sent in parts. */
  | { kind: "edit"; edit: Edit; bodyLength: number; vaultKey: Uint8Array }
  | { kind: "merge"; merge: DocumentMerge };

export interface LongMerged {
  merged: MergedDocument | undefined;
  refused: unknown[];
}

export type ThreadAnswer =
  { kind: "letters" } | { kind: "edit"; edited: Edited } | ({ kind: "merge" } & LongMerged);

export function isLong(savedBytes: number, text = "", changes: Uint8Array[] = []): boolean {
  // Repeated words take few bytes but as much time as others, and changes take the most.
  const newBytes = changes.reduce((sum, { length }) => sum + length, 0);
  return savedBytes + text.length / 2 + 2 * newBytes > LONG_BYTES;
}

export class EngineThread {
  readonly #thread = new IdleThread<ThreadTask, ThreadAnswer>({
    file: THREAD_FILE,
    idleMs: IDLE_MS,
    closed: "the sync engine was closed",
  });

  async edit(edit: Edit, vaultKey: Uint8Array): Promise<Edited> {
    const { docId, snapshot } = edit;
    const body = snapshot?.body ?? "";
    // In parts, because sending a whole picture at once would block the host.
    for (const piece of piecesOf(body)) {
      for (const letters of partsOfText(piece)) {
        await this.#thread.run({ kind: "letters", docId, letters });
      }
    }
    const answer = await this.#thread.run({
      kind: "edit",
      edit: { ...edit, snapshot: snapshot && { ...snapshot, body: "" } },
      bodyLength: body.length,
      vaultKey,
    });
    return (answer as ThreadAnswer & { kind: "edit" }).edited;
  }

  async merge(merge: DocumentMerge): Promise<LongMerged> {
    return (await this.#thread.run({ kind: "merge", merge })) as LongMerged & ThreadAnswer;
  }

  close(): Promise<void> {
    return this.#thread.close();
  }
}
