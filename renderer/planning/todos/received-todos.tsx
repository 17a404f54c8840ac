// To-dos that somebody else shares. They stand among the user's own, so each has a sign. If they are
// shared for reading only, changes would stay on this device and only seem to work.

import { createContext, useContext, useMemo } from "react";
import type { SharedCollection } from "../../../shared/sharing.ts";
import { useSharedWithMe } from "../../account/people/shared-items.ts";
import { Sign } from "../../parts/Glyph.tsx";

export const VIEW_ONLY = "Shared with you as view-only";

/** The share of each to-do that counts, by the to-do's id. */
type Received = ReadonlyMap<string, SharedCollection>;

export const ReceivedTodos = createContext<Received>(new Map());

export function useReceivedTodos(): Received {
  const shared = useSharedWithMe();
  return useMemo(() => {
    const rankOf = ({ role, documents }: SharedCollection, id: string) =>
      documents[id] === "out" ? 0 : role === "viewer" ? 1 : 2;
    const received = new Map<string, SharedCollection>();
    for (const share of shared) {
      for (const id of Object.keys(share.documents)) {
        const known = received.get(id);
        if (!known || rankOf(share, id) > rankOf(known, id)) received.set(id, share);
      }
    }
    return received;
  }, [shared]);
}

export const isReadOnlyIn = (received: Received, todoId: string) =>
  received.get(todoId)?.role === "viewer";

export function useIsReadOnly(todoId: string): boolean {
  return isReadOnlyIn(useContext(ReceivedTodos), todoId);
}

/** Who shares the to-do, if what the user writes in it goes to others. */
export function sharedByText(received: Received, todoId: string): string | undefined {
  const share = received.get(todoId);
  if (share?.role !== "editor" || share.documents[todoId] !== "in") return undefined;
  return `Shared with you${share.email ? ` by ${share.email}` : ""}`;
}

export function ViewOnlyMark() {
  return (
    <span className="view-only" role="img" title={VIEW_ONLY} aria-label={VIEW_ONLY}>
      <Sign text="👁" size={14} />
    </span>
  );
}
