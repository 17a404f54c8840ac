// Changes to documents that others change too: the assistant, another device, or this
// screen a moment ago. Each starts from what is stored then, not from what was on screen.

import type { Document, DocumentData, DocumentPatch } from "../../shared/documents.ts";
import { isLeaving } from "./leaving.ts";

export interface DataChange<Data = DocumentData> {
  doc: Document<Data>;
  /** Puts back the fields that this change wrote, and leaves what others did in the rest. */
  revert: () => Promise<void>;
}

/** The last change under way, by document. */
const underWay = new Map<string, Promise<unknown>>();

/**
 * Writes the data that `change` makes of the stored data, one change at a time for each
 * document. Nothing is written when it gives undefined. A change that a closing window makes
 * starts from `shown`.
 */
export function changeData<Data extends object = DocumentData>(
  id: string,
  change: (data: Data, doc: Document<Data>) => Data | undefined,
  shown?: Document<Data>,
): Promise<DataChange<Data> | undefined> {
  return inTurn(id, async () => {
    const made = await writeFromStored(
      id,
      (stored) => {
        const data = change(stored.data as Data, stored as Document<Data>) as DocumentData;
        return data && { data };
      },
      shown as Document | undefined,
    );
    if (!made) return undefined;

    const doc = made.doc as Document<Data>;
    const before = made.stored.data;
    const written = changedKeys(before, made.patch.data ?? {});
    const revert = async () => {
      await changeData(id, (now) => withFieldsOf(now, before, written));
    };
    return { doc, revert };
  });
}

/** The same for a change that may touch the title and the text too. */
export function changeDocument(
  id: string,
  change: (doc: Document) => DocumentPatch,
): Promise<void> {
  return inTurn(id, async () => {
    await writeFromStored(id, change);
  });
}

const MOST_ATTEMPTS = 20;

/** Another device's change may come in between reading and writing: then it begins anew. */
async function writeFromStored(
  id: string,
  change: (stored: Document) => DocumentPatch | undefined,
  shown?: Document,
): Promise<{ stored: Document; patch: DocumentPatch; doc: Document } | undefined> {
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const stored = shown && isLeaving() ? shown : await readStored(id);
    const patch = change(stored);
    if (!patch || Object.keys(patch).length === 0) return undefined;
    const before = Object.fromEntries(
      Object.keys(patch).map((key) => [key, stored[key as keyof Document]]),
    );
    const doc = await assistant.docsChange(id, before, patch);
    if (doc) return { stored, patch, doc };
  }
  throw new Error("Others keep changing it. Please try again.");
}

async function readStored(id: string): Promise<Document> {
  const [stored] = await assistant.docsList({ ids: [id] });
  if (!stored) throw new Error("It is no longer there: somebody has deleted it.");
  return stored;
}

/** Brings deleted documents back as they were. One that is there already counts as brought back. */
export async function restoreDocs(docs: readonly Document[]): Promise<void> {
  const there = await idsThere(docs);
  const results = await Promise.allSettled(
    docs.filter(({ id }) => !there.has(id)).map((doc) => assistant.docsCreate(doc)),
  );
  const failed = results.find((result) => result.status === "rejected");
  if (!failed) return;
  // Somebody else may have been quicker.
  const thereNow = await idsThere(docs);
  if (docs.some(({ id }) => !thereNow.has(id))) throw failed.reason;
}

export interface Deletion {
  /** What is gone now, whole: `restoreDocs` brings it back. */
  deleted: Document[];
  /** Why the rest is still there. */
  failure?: unknown;
}

/** Deletes in this order, and stops at the first that fails. */
export async function deleteDocs(ids: readonly string[]): Promise<Deletion> {
  const deleted: Document[] = [];
  try {
    const stored = new Map((await assistant.docsList({ ids })).map((doc) => [doc.id, doc]));
    for (const id of ids) {
      const doc = stored.get(id);
      if (doc && (await assistant.docsDelete(id))) deleted.push(doc);
    }
    return { deleted };
  } catch (failure) {
    return { deleted, failure };
  }
}

async function idsThere(docs: readonly Document[]): Promise<Set<string>> {
  const ids = docs.map(({ id }) => id);
  return new Set((await assistant.docsList({ ids, withoutBody: true })).map(({ id }) => id));
}

function inTurn<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
  const earlier = underWay.get(id);
  // A closing window sends only what is sent at once.
  const result = earlier || !isLeaving() ? Promise.resolve(earlier).then(work) : work();
  const settled = result
    .catch(() => {})
    .then(() => {
      if (underWay.get(id) === settled) underWay.delete(id);
    });
  underWay.set(id, settled);
  return result;
}

function changedKeys(before: DocumentData, after: DocumentData): string[] {
  return Object.keys({ ...before, ...after }).filter(
    (key) => JSON.stringify(before[key]) !== JSON.stringify(after[key]),
  );
}

function withFieldsOf<Data extends object>(
  data: Data,
  source: DocumentData,
  keys: readonly string[],
): Data {
  const next = { ...data } as DocumentData;
  for (const key of keys) {
    if (Object.hasOwn(source, key)) next[key] = source[key];
    else delete next[key];
  }
  return next as Data;
}
