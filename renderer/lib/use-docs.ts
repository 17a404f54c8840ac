import { useEffect, useMemo, useState } from "react";
import type { BackendEventType } from "../../bridge/events.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import { useBridgeEvent } from "./bridge.ts";
import { errorText } from "./error-text.ts";
import { useLatestOnly } from "./latest-only.ts";

const DOCS_CHANGED: readonly BackendEventType[] = ["docs-changed"];
const NO_DOCS: never[] = [];
/** More would queue up, each outdated on arrival, when documents change faster than they are read. */
const MAX_READS_UNDER_WAY = 3;

export interface Docs<Data = DocumentData> {
  docs: Document<Data>[];
  /** False until the first answer or failure: the time to show that something is coming. */
  loaded: boolean;
  error: string | null;
  refresh: () => void;
}

/**
 * The documents of one type or several, joined in the order of the types, read again on
 * every event of `refreshOn`. A failed read keeps the last good list.
 */
export function useDocs<Data = DocumentData>(
  docType: string | readonly string[],
  refreshOn: readonly BackendEventType[] = DOCS_CHANGED,
): Docs<Data> {
  const [docs, setDocs] = useState<Document<Data>[]>(NO_DOCS);
  const [loaded, setLoaded] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const guard = useLatestOnly();
  const types = typeof docType === "string" ? docType : docType.join("\n");

  const refresh = useMemo(() => {
    const wanted = types.split("\n").filter(Boolean);
    let underWay = 0;
    let changedMeanwhile = false;

    async function read(): Promise<void> {
      if (underWay === MAX_READS_UNDER_WAY) {
        changedMeanwhile = true;
        return;
      }
      underWay++;
      const isLatest = guard.begin();
      let outcome: () => void;
      try {
        const lists = await Promise.all(wanted.map((type) => assistant.docsList({ type })));
        outcome = () => {
          setDocs(lists.flat() as Document<Data>[]);
          setError(null);
        };
      } catch (failure) {
        outcome = () => setError(errorText(failure));
      }
      underWay--;
      if (!isLatest()) return;
      outcome();
      setLoaded(true);
      if (!changedMeanwhile) return;
      changedMeanwhile = false;
      void read();
    }
    return () => void read();
  }, [guard, types]);

  useEffect(() => {
    refresh();
    return guard.drop;
  }, [refresh, guard]);
  useBridgeEvent(refreshOn, refresh);

  return { docs, loaded, error, refresh };
}
