// Completed to-dos keep their rows while the pointer is there. If the rows below moved up at once,
// a fast hand would click the wrong one.

import { useEffect, useMemo, useState, type MouseEvent } from "react";
import { isOpen } from "../../../shared/todos.ts";
import type { Todo } from "./order.ts";

const HOLD_MS = 2000;

const NONE: ReadonlySet<string> = new Set();

export function useRowsInPlace<Row extends Todo>(todos: readonly Row[]) {
  /** The to-dos that were open at the first click. */
  const [held, setHeld] = useState(NONE);
  const [isOver, setOver] = useState(false);
  useEffect(() => {
    if (isOver) return;
    const timer = setTimeout(() => setHeld(NONE), HOLD_MS);
    return () => clearTimeout(timer);
  }, [isOver, held]);

  const rows = useMemo(() => {
    const isTicked = (todo: Row) => !isOpen(todo) && held.has(todo.id);
    const series = new Set(todos.filter(isTicked).map(({ data }) => data.seriesId));
    // The next one of a repeating to-do would push the others down.
    const isNext = ({ id, data }: Row) =>
      data.seriesId !== undefined && series.has(data.seriesId) && !held.has(id);
    return {
      /** The open to-dos, and those just completed. */
      open: todos.filter((todo) => isTicked(todo) || (isOpen(todo) && !isNext(todo))),
      done: todos.filter((todo) => !isOpen(todo) && !isTicked(todo)),
    };
  }, [todos, held]);

  return {
    ...rows,
    area: {
      onPointerEnter: () => setOver(true),
      onPointerLeave: () => setOver(false),
      onClick({ detail }: MouseEvent) {
        // With the keyboard no row has to stay: the focus goes to the next one.
        if (detail === 0 || held !== NONE) return;
        setHeld(new Set(todos.filter(isOpen).map(({ id }) => id)));
      },
    },
  };
}
