// Edits and merges documents in their saved form. For long ones, a thread does this
// (document-thread.ts).
//
// Reading a document's history takes much longer than adding to it. So the documents that were used
// last stay open, as long as their saved form is still the stored one.

import {
  applySnapshot,
  changesSince,
  forkAt,
  headsOf,
  initCrdtDoc,
  loadCrdtDoc,
  markDeleted,
  release,
  saveCrdtDoc,
  signedBy,
  withChanges,
  type NewState,
} from "./crdt-document.ts";
import { mergeChanges, type Merge, type MergedDocument } from "./crdt-merge.ts";
import { isDeleted } from "./crdt-reading.ts";
import type { CrdtDocument, Heads, DocSnapshot } from "./crdt-shape.ts";

export interface Edit {
  docId: string;
  /** Undefined for a new document. */
  saved: Uint8Array | undefined;
  /** Undefined when it was deleted. */
  snapshot: DocSnapshot | undefined;
  actor: string;
  /** If an older version was edited, that version and a new writer name for the edit. */
  older?: { heads: Heads; actor: string };
}

export interface Edited extends NewState {
  heads: Heads;
  isDeleted: boolean;
}

export interface DocumentMerge extends Merge {
  docId: string;
}

const MAX_OPEN = 8;
const MAX_BYTES = 1_000_000;

export class OpenDocuments {
  /** The last one is the document that was used last. */
  readonly #open = new Map<string, { saved: Uint8Array; state: CrdtDocument }>();
  readonly #keepsMerged: boolean;

  /** With `keepsMerged`, documents also stay open after a merge. */
  constructor({ keepsMerged = false } = {}) {
    this.#keepsMerged = keepsMerged;
  }

  edit({ docId, saved, snapshot, actor, older }: Edit): Edited {
    const opened = saved && this.#take(docId, saved);
    const before = opened ? signedBy(opened, actor) : saved && loadCrdtDoc(saved, actor);
    const known = before ? headsOf(before) : [];
    let after: CrdtDocument;
    let heads: Heads | undefined;
    if (!before) after = initCrdtDoc(snapshot!, actor);
    else if (!snapshot) after = markDeleted(before);
    else if (!older) after = applySnapshot(before, snapshot);
    else {
      const copy = applySnapshot(forkAt(before, older.heads, older.actor), snapshot);
      heads = headsOf(copy);
      after = withChanges(before, changesSince(copy, older.heads));
      release(copy);
    }
    const changes = changesSince(after, known);
    const kept = changes.length > 0 ? saveCrdtDoc(after) : saved!;
    this.#keep(docId, kept, after);
    return { saved: kept, changes, heads: heads ?? headsOf(after), isDeleted: isDeleted(after) };
  }

  merge(merge: DocumentMerge, onRefused: (error: unknown) => void): MergedDocument | undefined {
    const { docId, saved } = merge;
    const opened = saved && this.#take(docId, saved);
    const staysOpen = opened !== undefined || this.#keepsMerged;
    const { merged, state } = mergeChanges(merge, onRefused, { state: opened, staysOpen });
    if (merged && state) this.#keep(docId, (merged.settled ?? merged).saved, state);
    return merged;
  }

  close(): void {
    for (const docId of this.#open.keys()) this.#drop(docId);
  }

  #take(docId: string, saved: Uint8Array): CrdtDocument | undefined {
    const known = this.#open.get(docId);
    if (!known) return undefined;
    if (Buffer.compare(known.saved, saved) !== 0) {
      this.#drop(docId);
      return undefined;
    }
    this.#open.delete(docId);
    return known.state;
  }

  #keep(docId: string, saved: Uint8Array, state: CrdtDocument): void {
    this.#open.set(docId, { saved, state });
    let bytes = 0;
    for (const [at, [id, known]] of [...this.#open].reverse().entries()) {
      bytes += known.saved.length;
      if (at > 0 && (at >= MAX_OPEN || bytes > MAX_BYTES)) this.#drop(id);
    }
  }

  /** The library never gives back unused memory, so each document is released at once. */
  #drop(docId: string): void {
    const known = this.#open.get(docId);
    this.#open.delete(docId);
    if (known) release(known.state);
  }
}
