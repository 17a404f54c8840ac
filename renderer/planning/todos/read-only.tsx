// To-dos that are shared for reading only. Changes would stay on this device and only seem to work.

import { createContext, useContext, useMemo } from "react";
import { useSharedWithMe } from "../../account/people/shared-items.ts";
import { Sign } from "../../parts/Glyph.tsx";

export const VIEW_ONLY = "Shared with you as view-only";

export const ReadOnlyTodos = createContext<ReadonlySet<string>>(new Set());

export function useReadOnlyTodoIds(): ReadonlySet<string> {
  const shared = useSharedWithMe();
  return useMemo(() => new Set(shared.flatMap(({ todoIds = [] }) => todoIds)), [shared]);
}

export function useIsReadOnly(todoId: string): boolean {
  return useContext(ReadOnlyTodos).has(todoId);
}

export function ViewOnlyMark() {
  return (
    <span className="view-only" role="img" title={VIEW_ONLY} aria-label={VIEW_ONLY}>
      <Sign text="👁" size={14} />
    </span>
  );
}
