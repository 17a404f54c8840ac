// The documents a screen shows, kept up with the host's. The first read brings the list;
// after that a change costs as much as what changed, not as much as the list is long.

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
import { KeptLists, withChange, type Behind, type KeptList } from "./kept-lists.ts";

const DOCS_CHANGED: readonly BackendEventType[] = ["docs-changed"];
const NO_DOCS: never[] = [];

export interface Docs<Data = DocumentData, Doc = Document<Data>> {
  /** Latest edit first, type by type. */
  docs: Doc[];
  /** False until the first answer or failure: the time to show that something is coming. */
  loaded: boolean;
  error: string | null;
  refresh: () => void;
  /** Shows a document as the host has just answered it, until it is read again. */
  show: (doc: Document) => void;
}

/**
 * The documents of one type or several, joined in the order of the types, followed through
 * the events of `refreshOn`. A failed read keeps the last good list.
 */
export function useDocs<Data = DocumentData>(
  docType: string | readonly string[],
  refreshOn: readonly BackendEventType[] = DOCS_CHANGED,
): Docs<Data> {
  return useDocuments(docType, {}, refreshOn) as Docs<Data>;
}

/** The same without the texts, and on request only the latest: for lists that grow with the years. */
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
  // Before the screen is painted: a list that was kept is there at once.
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

/** Reads one at a time, so that no answer is older than what is shown. */
function createReader({ types, part, refreshOn, kept, show }: ReaderOptions) {
  const key = JSON.stringify([types, part, refreshOn]);
  let lists: Document[][] | undefined;
  let docs: Document[] = NO_DOCS;
  let behind: Behind;
  let reading = false;
  let stopped = false;

  const showDocs = () => show(() => ({ docs, loaded: true, error: null }));

  async function read(): Promise<void> {
    if (reading) return;
    reading = true;
    while (behind && !stopped) {
      // What moves up into a list of the latest is known only to the host.
      const isWhole = behind === "all" || !lists || part.limit !== undefined;
      const ids = isWhole ? undefined : [...behind];
      behind = undefined;
      try {
        const answers = await Promise.all(
          types.map((type) => assistant.docsList({ type, ...part, ...(ids && { ids }) })),
        );
        const known = ids && lists;
        lists = known ? answers.map((answer, i) => merged(known[i]!, ids, answer)) : answers;
        docs = lists.flat();
        if (!stopped) showDocs();
      } catch (failure) {
        // The change that was to be read is still missing in the list.
        lists = undefined;
        if (!stopped) show(({ docs }) => ({ docs, loaded: true, error: errorText(failure) }));
      }
    }
    reading = false;
  }

  function follow(changed: ChangedDocuments | undefined): void {
    behind = withChange(behind, changed, types);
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
    /** Gives the way to stop. */
    start() {
      stopped = false;
      const unsubscribe = onBridgeEvent(refreshOn, (event) =>
        follow(event.type === "docs-changed" ? event.changed : undefined),
      );
      const left = kept?.get(key);
      if (left) {
        kept?.delete(key);
        ({ lists, docs, behind } = left);
        showDocs();
        void read();
      } else follow(undefined);

      return () => {
        stopped = true;
        unsubscribe();
        const followsDocuments = refreshOn.join() === DOCS_CHANGED.join();
        if (lists && !reading && followsDocuments) kept?.set(key, { types, lists, docs, behind });
      };
    },
  };
}

/** The list with these documents as they are now; one without an answer is gone. */
function merged(list: Document[], ids: readonly string[], answer: readonly Document[]): Document[] {
  const outdated = new Set(ids);
  const rest = list.filter((doc) => !outdated.has(doc.id));
  return answer.length ? [...rest, ...answer].sort(latestFirst) : rest;
}

function latestFirst(a: Document, b: Document): number {
  if (a.updatedAt !== b.updatedAt) return a.updatedAt < b.updatedAt ? 1 : -1;
  return a.id < b.id ? -1 : 1;
}
