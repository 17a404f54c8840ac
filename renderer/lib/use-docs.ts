// A list is read as a whole only once. After that, only its changed documents are read.

import { useContext, useLayoutEffect, useMemo, useState } from "react";
import type { BackendEventType } from "../../bridge/events.ts";
import type {
  ChangedDocuments,
  Document,
  DocumentData,
  DocumentHead,
  DocumentQuery,
} from "../../shared/documents.ts";
import { onBridgeEvent } from "./bridge.ts";
import { errorText } from "./error-text.ts";
import { KeptLists, withChange, type ToRead, type KeptList } from "./kept-lists.ts";

const DOCS_CHANGED: readonly BackendEventType[] = ["docs-changed"];
const NO_DOCS: never[] = [];

export interface Docs<Data = DocumentData, Doc = Document<Data>> {
  /** For each type, the document that was edited last comes first. */
  docs: Doc[];
  /** False until the first answer or failure. Until then the screen shows that it is loading. */
  loaded: boolean;
  error: string | null;
  refresh: () => void;
  /** Shows a document that the host has just returned, until it is read again. */
  show: (doc: Document) => void;
}

/** The documents come in the order of the types. If a read fails, the last list stays. */
export function useDocs<Data = DocumentData>(
  docType: string | readonly string[],
  refreshOn: readonly BackendEventType[] = DOCS_CHANGED,
): Docs<Data> {
  return useDocuments(docType, {}, refreshOn) as Docs<Data>;
}

/** Without the texts, and on request only the latest documents: for lists that grow over years. */
export function useDocHeads<Data = DocumentData>(
  docType: string | readonly string[],
  limit?: number,
): Docs<Data, DocumentHead<Data>> {
  return useDocuments(docType, { withoutBody: true, limit }, DOCS_CHANGED) as Docs<
    Data,
    DocumentHead<Data>
  >;
}

interface Shown {
  docs: Document[];
  loaded: boolean;
  error: string | null;
}

type Part = Pick<DocumentQuery, "withoutBody" | "limit">;

function useDocuments(
  docType: string | readonly string[],
  { withoutBody, limit }: Part,
  refreshOn: readonly BackendEventType[],
): Docs {
  const [shown, setShown] = useState<Shown>({ docs: NO_DOCS, loaded: false, error: null });
  const kept = useContext(KeptLists);
  const types = typeof docType === "string" ? docType : docType.join("\n");
  const events = refreshOn.join("\n");
  const reader = useMemo(
    () =>
      createReader({
        types: types.split("\n").filter(Boolean),
        part: { withoutBody, limit },
        refreshOn: events.split("\n") as BackendEventType[],
        kept,
        show: setShown,
      }),
    [types, withoutBody, limit, events, kept],
  );
  // Before the first drawing, so that a list from an earlier visit is there at once.
  useLayoutEffect(() => reader.start(), [reader]);

  return { ...shown, refresh: reader.refresh, show: reader.showAnswer };
}

interface ReaderOptions {
  types: readonly string[];
  part: Part;
  refreshOn: readonly BackendEventType[];
  kept: Map<string, KeptList> | null;
  show: (change: (shown: Shown) => Shown) => void;
}

/** Reads one after another, so that an older answer never replaces a newer one. */
function createReader({ types, part, refreshOn, kept, show }: ReaderOptions) {
  const key = JSON.stringify([types, part, refreshOn]);
  let lists: Document[][] | undefined;
  let docs: Document[] = NO_DOCS;
  let toRead: ToRead;
  let reading = false;
  let stopped = false;

  const showDocs = () => show(() => ({ docs, loaded: true, error: null }));

  async function read(): Promise<void> {
    if (reading) return;
    reading = true;
    while (toRead && !stopped) {
      // In a list of the latest documents, others may move up, and only the host knows which.
      const isWhole = toRead === "all" || !lists || part.limit !== undefined;
      const ids = isWhole ? undefined : [...toRead];
      toRead = undefined;
      try {
        const answers = await Promise.all(
          types.map((type) => assistant.docsList({ type, ...part, ...(ids && { ids }) })),
        );
        const known = ids && lists;
        lists = known ? answers.map((answer, i) => merged(known[i]!, ids, answer)) : answers;
        docs = lists.flat();
        if (!stopped) showDocs();
      } catch (failure) {
        // The change that should have been read is still missing, so everything is read next time.
        lists = undefined;
        if (!stopped) show(({ docs }) => ({ docs, loaded: true, error: errorText(failure) }));
      }
    }
    reading = false;
  }

  function follow(changed: ChangedDocuments | undefined): void {
    toRead = withChange(toRead, changed, types);
    void read();
  }

  return {
    refresh: () => follow(undefined),
    showAnswer: (doc: Document) => {
      if (!lists || stopped) return;
      lists = lists.map((list, i) =>
        types[i] === doc.type ? merged(list, [doc.id], [doc]) : list,
      );
      docs = lists.flat();
      showDocs();
    },
    start() {
      stopped = false;
      const unsubscribe = onBridgeEvent(refreshOn, (event) =>
        follow(event.type === "docs-changed" ? event.changed : undefined),
      );
      const earlier = kept?.get(key);
      if (earlier) {
        kept?.delete(key);
        ({ lists, docs, toRead } = earlier);
        showDocs();
        void read();
      } else follow(undefined);

      return () => {
        stopped = true;
        unsubscribe();
        const followsDocuments = refreshOn.join() === DOCS_CHANGED.join();
        if (lists && !reading && followsDocuments) kept?.set(key, { types, lists, docs, toRead });
      };
    },
  };
}

/** The list with new versions of these documents. If the answer lacks one, it has been deleted. */
function merged(list: Document[], ids: readonly string[], answer: readonly Document[]): Document[] {
  const outdated = new Set(ids);
  const rest = list.filter((doc) => !outdated.has(doc.id));
  return answer.length ? [...rest, ...answer].sort(latestFirst) : rest;
}

function latestFirst(a: Document, b: Document): number {
  if (a.updatedAt !== b.updatedAt) return a.updatedAt < b.updatedAt ? 1 : -1;
  return a.id < b.id ? -1 : 1;
}
