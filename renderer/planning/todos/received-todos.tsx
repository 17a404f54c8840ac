// To-dos that somebody else shares. They stand among the user's own, so each has a sign. If they are
// shared for reading only, changes would stay on this device and only seem to work.

import { createContext, useContext } from "react";
import type { SharedCollection } from "../../../shared/sharing.ts";
import { Sign } from "../../parts/Glyph.tsx";

export const VIEW_ONLY = "Shared with you as view-only";

type Received = readonly SharedCollection[];

export const ReceivedTodos = createContext<Received>([]);

/** What was taken out of one share can still be changed through another. */
export function isReadOnlyIn(received: Received, todoId: string): boolean {
  const those = received.filter(({ documents }) => documents[todoId]);
  const present = those.filter(({ documents }) => documents[todoId] === "in");
  const counted = present.length > 0 ? present : those;
  return counted.length > 0 && counted.every(({ role }) => role === "viewer");
}

export function useIsReadOnly(todoId: string): boolean {
  return isReadOnlyIn(useContext(ReceivedTodos), todoId);
}

export function ViewOnlyMark() {
  return (
    <span className="view-only" role="img" title={VIEW_ONLY} aria-label={VIEW_ONLY}>
      <Sign text="👁" size={14} />
    </span>
  );
}
