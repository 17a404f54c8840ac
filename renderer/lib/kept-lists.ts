import { createContext, useState } from "react";
import type { ChangedDocuments, Document } from "../../shared/documents.ts";
import { useBridgeEvent } from "./bridge.ts";

/** What has to be read again: everything, or only the documents with these ids. */
export type ToRead = "all" | ReadonlySet<string> | undefined;

export interface KeptList {
  types: readonly string[];
  lists: Document[][];
  /** The same array as long as nothing changes, so that results made from it stay valid. */
  docs: Document[];
  toRead: ToRead;
}

/** The lists of screens that were left, by what they asked for. Only a provider keeps any. */
export const KeptLists = createContext<Map<string, KeptList> | null>(null);

/** A screen that is opened again needn't read its list anew. */
export function useKeptLists(): Map<string, KeptList> {
  const [kept] = useState(() => new Map<string, KeptList>());
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    for (const list of kept.values()) list.toRead = withChange(list.toRead, changed, list.types);
  });
  return kept;
}

export function withChange(
  toRead: ToRead,
  changed: ChangedDocuments | undefined,
  types: readonly string[],
): ToRead {
  if (changed && !changed.types.some((type) => types.includes(type))) return toRead;
  if (!changed?.ids || toRead === "all") return "all";
  return new Set([...(toRead ?? []), ...changed.ids]);
}
