// Changes to documents that others change too: the assistant, another device, or this
// screen a moment ago. Each starts from what is stored then, not from what was on screen.

import type { Document, DocumentData, DocumentEdit } from "../../shared/documents.ts";

export interface DataChange<Data = DocumentData> {
  doc: Document<Data>;
  /** Puts back the fields that this change wrote, and leaves what others did in the rest. */
  revert: () => Promise<void>;
}

/** The last change under way, by document. */
const underWay = new Map<string, Promise<unknown>>();

/**
 * Writes the data that `change` makes of the stored data, one change at a time for each
 * document. Nothing is written when it gives undefined.
 */
export function changeData<Data extends object = DocumentData>(
  id: string,
  change: (data: Data, doc: Document<Data>) => Data | undefined,
): Promise<DataChange<Data> | undefined> {
  return inTurn(id, async () => {
    const stored = (await readStored(id)) as Document<Data>;
    const data = change(stored.data, stored);
    if (!data) return undefined;

    const doc = (await assistant.docsUpdate(id, { data: data as DocumentData })) as Document<Data>;
    const before = stored.data as DocumentData;
    const written = changedKeys(before, data as DocumentData);
    const revert = async () => {
      await changeData(id, (now) => withFieldsOf(now, before, written));
    };
    return { doc, revert };
  });
}

/** The same for a change that may touch the title and the text too. */
export function changeDocument(id: string, change: (doc: Document) => DocumentEdit): Promise<void> {
  return inTurn(id, async () => {
    const patch = change(await readStored(id));
    if (Object.keys(patch).length > 0) await assistant.docsUpdate(id, patch);
  });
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
  const result = (underWay.get(id) ?? Promise.resolve()).then(work);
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
