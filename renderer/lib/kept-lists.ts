import { createContext, useState } from "react";
import type { ChangedDocuments, Document } from "../../shared/documents.ts";
import { useBridgeEvent } from "./bridge.ts";

/** What has to be read again: everything, or only the documents with these ids. */
export type Behind = "all" | ReadonlySet<string> | undefined;

export interface KeptList {
  types: readonly string[];
  lists: Document[][];
  /** The same array as long as nothing changes, so that results made from it stay valid. */
  docs: Document[];
  behind: Behind;
}

/** The lists of screens that were left, by what they asked for. Only a provider keeps any. */
export const KeptLists = createContext<Map<string, KeptList> | null>(null);

/** A screen that is opened again needn't read its list anew. */
export function useKeptLists(): Map<string, KeptList> {
  const [kept] = useState(() => new Map<string, KeptList>());
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    for (const list of kept.values()) list.behind = withChange(list.behind, changed, list.types);
  });
  return kept;
}

export function withChange(
  behind: Behind,
  changed: ChangedDocuments | undefined,
  types: readonly string[],
): Behind {
  if (changed && !changed.types.some((type) => types.includes(type))) return behind;
  if (!changed?.ids || behind === "all") return "all";
  return new Set([...(behind ?? []), ...changed.ids]);
}
