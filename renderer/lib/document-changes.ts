// Changes to documents that others change too: the assistant, another device, or this
// screen a moment ago. Each starts from what is stored then, not from what was on screen.

import type {
  Document,
  DocumentData,
  DocumentPatch,
  DocumentStep,
} from "../../shared/documents.ts";
import { isLeaving } from "./leaving.ts";

export interface DataChange<Data = DocumentData> {
  doc: Document<Data>;
  /** For `docsTakeBack`. */
  step: DocumentStep;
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

/** The same for a change that may touch the title, the text and the tags too. */
export function changeDocument(
  id: string,
  change: (doc: Document) => DocumentPatch,
  shown?: Document,
): Promise<DocumentStep | undefined> {
  return inTurn(id, () => writeFromStored(id, change, shown));
}

const MOST_ATTEMPTS = 20;

/** Another device's change may come in between reading and writing: then it begins anew. */
async function writeFromStored(
  id: string,
  change: (stored: Document) => DocumentPatch | undefined,
  shown?: Document,
): Promise<Required<DocumentStep> | undefined> {
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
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
