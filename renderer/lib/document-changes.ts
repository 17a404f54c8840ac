// The assistant, other devices and this screen may change a document at the same time. So each
// change starts from what is stored, not from what was on screen.

import type {
  Document,
  DocumentData,
  DocumentPatch,
  DocumentStep,
} from "../../shared/documents.ts";
import { isLeaving } from "./leaving.ts";

export interface DataChange<Data = DocumentData> {
  doc: Document<Data>;
  /** Undoes the change with `docsTakeBack`. */
  step: DocumentStep;
}

/** The latest unfinished change of each document. */
const underWay = new Map<string, Promise<unknown>>();

/**
 * `change` returns undefined to write nothing. Changes to one document are made one after another.
 * In a closing window there is no time to read the document, so the change starts from `shown`.
 */
export function changeData<Data extends object = DocumentData>(
  id: string,
  change: (data: Data, doc: Document<Data>) => Data | undefined,
  shown?: Document<Data>,
): Promise<DataChange<Data> | undefined> {
  return inTurn(id, async () => {
    const step = await writeFromStored(
      id,
      (stored) => {
        const data = change(stored.data as Data, stored as Document<Data>) as DocumentData;
        return data && { data };
      },
      shown as Document | undefined,
    );
    return step && { doc: step.after as Document<Data>, step };
  });
}

/** Like changeData, for changes that may also affect title, text and tags. */
export function changeDocument(
  id: string,
  change: (doc: Document) => DocumentPatch,
  shown?: Document,
): Promise<DocumentStep | undefined> {
  return inTurn(id, () => writeFromStored(id, change, shown));
}

const MAX_ATTEMPTS = 20;

/** If another device changes the document between reading and writing, this starts again. */
async function writeFromStored(
  id: string,
  change: (stored: Document) => DocumentPatch | undefined,
  shown?: Document,
): Promise<Required<DocumentStep> | undefined> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const stored = shown && isLeaving() ? shown : await readStored(id);
    const patch = change(stored);
    if (!patch || Object.keys(patch).length === 0) return undefined;
    const before = Object.fromEntries(
      Object.keys(patch).map((key) => [key, stored[key as keyof Document]]),
    );
    const doc = await assistant.docsChange(id, before, patch);
    if (doc) return { before: stored, after: doc };
  }
  throw new Error("Others keep changing it. Please try again.");
}

async function readStored(id: string): Promise<Document> {
  const [stored] = await assistant.docsList({ ids: [id] });
  if (!stored) throw new Error("It is no longer there: somebody has deleted it.");
  return stored;
}

/** Runs work with the same id one after another. The id may also name a whole list. */
export function inTurn<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
  const earlier = underWay.get(id);
  // When the window is closing, only requests that are sent immediately get through.
  const result = earlier || !isLeaving() ? Promise.resolve(earlier).then(work) : work();
  const ended = result
    .catch(() => {})
    .then(() => {
      if (underWay.get(id) === ended) underWay.delete(id);
    });
  underWay.set(id, ended);
  return result;
}
