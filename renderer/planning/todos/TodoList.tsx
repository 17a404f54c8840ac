/*
 * Draws the to-dos as open ones under headings and done ones in a section that folds, and lets the
 * user reorder the open ones by dragging or with the arrow keys. The open to-dos are sorted into
 * `base`, the drag draft lays its own order over that, and the result is grouped by section and
 * flattened into lines for drawing. A finished move goes through `store` to onReorder. Pointer and
 * keys obey the same rule: a to-do passes only those it is tied with.
 */
import { useMemo, useRef } from "react";
import type { DayKey } from "../../../shared/time.ts";
import { isOpen } from "../../../shared/todos.ts";
import { useFlip } from "../../lib/use-flip.ts";
import { Disclosure } from "../../parts/Disclosure.tsx";
import { Empty } from "../../parts/Empty.tsx";
import { RowsInSight } from "../../parts/RowsInSight.tsx";
import {
  byCompleted,
  byPriorityThenDue,
  displayOrderFor,
  idsKey,
  prioKeyOf,
  tagRank,
  type PrioKey,
  type Todo,
} from "./order.ts";
import { useRowsInPlace } from "./rows-in-place.ts";
import { TodoRow, type DragActions, type TodoActions } from "./TodoRow.tsx";
import { movedTowards, useDragDraft } from "./use-drag-draft.ts";

export type StatusFilter = "all" | "open" | "done";
/** `shown` is the new order on the screen. */
export type Reorder = (id: string, key: PrioKey, shown: readonly Todo[]) => Promise<void>;

interface TodoListProps extends TodoActions {
  todos: readonly Todo[];
  status: StatusFilter;
  todayKey: DayKey;
  tagOrder: readonly string[];
  tagFilter: string | null;
  onReorder: Reorder;
}

/**
 * Headings and to-dos share one flat list, so that a single RowsInSight can draw both.
 */
type Line = { heading: string; count: number } | { todo: Todo };

/** The user can only change the order of to-dos that are equal in everything else. */
export function TodoList(props: TodoListProps) {
  const { todos, status, todayKey, tagOrder, tagFilter, onReorder, ...actions } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const { open, done, area: rowsArea } = useRowsInPlace(todos);
  // Under a tag filter all rows belong to one section, so the order of the tags has no part in
  // sorting.
  const base = useMemo(
    () => open.toSorted(displayOrderFor(tagFilter ? [] : tagOrder)),
    [open, tagOrder, tagFilter],
  );
  // While something is dragged, `rows` may differ from `base`: the first is what the screen shows,
  // the second is the sorted order from the to-dos.
  const draft = useDragDraft<readonly Todo[]>(base, idsKey);
  const rows = draft.layout;
  const container = useFlip(idsKey(rows), draft.draggedId);

  // A filter puts everything under its own tag. Otherwise the rank picks a tag from tagOrder, and
  // a rank with no entry there leads to the section without a tag.
  const sectionOf = (todo: Todo) => tagFilter ?? tagOrder[tagRank(todo.tags, tagOrder)] ?? "";
  // A missing neighbour is never tied. Callers can therefore look one place beyond either end of a
  // list without checking first.
  const tied = (a: Todo | undefined, b: Todo | undefined) =>
    a !== undefined &&
    b !== undefined &&
    sectionOf(a) === sectionOf(b) &&
    byPriorityThenDue(a, b) === 0;
  // Gives -1 for an unknown id. Reading that place yields undefined, which is tied with nothing.
  const placeIn = (list: readonly Todo[], id: string) => list.findIndex((todo) => todo.id === id);
  // Takes the priority from the moved to-do itself and does nothing if the id is no longer in the
  // list.
  const store = async (list: readonly Todo[], id: string) => {
    const moved = list[placeIn(list, id)];
    if (moved) await onReorder(id, prioKeyOf(moved), list);
  };

  const area = draft.area({
    layoutAt(row, id) {
      const from = placeIn(rows, id);
      const mayPass = (other: Todo) => tied(rows[from], other);
      return movedTowards(rows, from, placeIn(rows, row?.id ?? ""), row?.givesWay, mayPass);
    },
    store,
  });
  // Decides whether a row gets a handle. With priorities high, low, low and all else equal, the
  // first is held and the other two can swap. Neighbours are looked up in `base`, so the answer
  // doesn't depend on a drag in progress.
  const dragOf = (todo: Todo): DragActions | "held" => {
    if (tagFilter || !isOpen(todo)) return "held";
    const at = placeIn(base, todo.id);
    if (!tied(base[at - 1], todo) && !tied(todo, base[at + 1])) return "held";
    return {
      isDragged: draft.draggedId === todo.id,
      onStart: () => draft.start(todo.id),
      onEnd: draft.end,
      onStep(by) {
        // Uses the order on the screen, because the last move may not be stored yet.
        const from = placeIn(rows, todo.id);
        // At the top or bottom, or next to a to-do of another priority, due day or section, the
        // key does nothing.
        if (tied(todo, rows[from + by])) {
          void store(movedTowards(rows, from, from + by), todo.id);
        }
      },
    };
  };

  const sections = [...Map.groupBy(rows, sectionOf)];
  // If the section without a tag is the only one, its heading is "Open"; next to others it is "No
  // tag".
  const lines = sections.flatMap(([tag, todos]): Line[] => [
    { heading: tag || (sections.length === 1 ? "Open" : "No tag"), count: todos.length },
    ...todos.map((todo) => ({ todo })),
  ]);
  const doneRows = useMemo(() => done.toSorted(byCompleted), [done]);
  const showsOpen = status !== "done" && rows.length > 0;
  const showsDone = status !== "open" && done.length > 0;
  // The empty text appears only when neither part has a row to show under the chosen status. Open
  // to-dos alone don't prevent it while the filter is "done".
  if (!showsOpen && !showsDone) {
    const text = status === "done" ? "Nothing done yet." : "Nothing to do.";
    return <Empty glyph="todos" text={text} />;
  }
  return (
    <div ref={scroller} className="todo-list" {...rowsArea}>
      {showsOpen && (
        <div ref={container} data-reordering={draft.isShown || undefined} {...area}>
          <RowsInSight
            rows={lines}
            keyOf={(line) => ("todo" in line ? line.todo.id : `# ${line.heading}`)}
            scroller={scroller}
            rowHeight={38}
            varying
          >
            {(line) =>
              "todo" in line ? (
                <TodoRow
                  todo={line.todo}
                  todayKey={todayKey}
                  drag={dragOf(line.todo)}
                  {...actions}
                />
              ) : (
                <h2 className="group-title todo-heading">
                  {line.heading} <span>{line.count}</span>
                </h2>
              )
            }
          </RowsInSight>
        </div>
      )}
      {showsDone && (
        <Disclosure
          className="todo-done"
          defaultOpen={status === "done"}
          label={
            <span className="group-title todo-heading">
              Done <span>{done.length}</span>
            </span>
          }
        >
          <RowsInSight
            rows={doneRows}
            keyOf={({ id }) => id}
            scroller={scroller}
            rowHeight={38}
            varying
          >
            {(todo) => (
              <TodoRow
                todo={todo}
                todayKey={todayKey}
                showPriority={false}
                drag="held"
                {...actions}
              />
            )}
          </RowsInSight>
        </Disclosure>
      )}
    </div>
  );
}
