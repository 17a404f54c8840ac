import { createContext, useState } from "react";
import type { ChangedDocuments, Document } from "../../shared/documents.ts";
import { useBridgeEvent } from "./bridge.ts";

/** What to read of a list that is behind: all, or the documents with these ids. */
export type Behind = "all" | ReadonlySet<string> | undefined;

export interface KeptList {
  types: readonly string[];
  /** One for each type. */
  lists: Document[][];
  /** All of them joined: the same array as before, so that what was worked out of it still holds. */
  docs: Document[];
  behind: Behind;
}

/**
 * The lists of the screens that were left, by what was asked for. They go with the workspace
 * that provides them; without a provider nothing is kept.
 */
export const KeptLists = createContext<Map<string, KeptList> | null>(null);

/** For the frame of a workspace: a screen that is opened again need not read its list anew. */
export function useKeptLists(): Map<string, KeptList> {
  const [kept] = useState(() => new Map<string, KeptList>());
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    for (const list of kept.values()) list.behind = withChange(list.behind, changed, list.types);
  });
  return kept;
}

/** What is to be read once this has changed too. */
export function withChange(
  behind: Behind,
  changed: ChangedDocuments | undefined,
  types: readonly string[],
): Behind {
  if (changed && !changed.types.some((type) => types.includes(type))) return behind;
  if (!changed?.ids || behind === "all") return "all";
  return new Set([...(behind ?? []), ...changed.ids]);
}
