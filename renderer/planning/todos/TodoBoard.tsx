// Cards can be dragged between the columns by priority, but not between those by tag and by day.

import { useMemo, useRef, type ReactNode } from "react";
import type { DayKey } from "../../../shared/time.ts";
import { isOpen } from "../../../shared/todos.ts";
import { tagColor } from "../../lib/tags.ts";
import { useFlip } from "../../lib/use-flip.ts";
import { RowsInSight } from "../../parts/RowsInSight.tsx";
import {
  byCompleted,
  byManualThenCreated,
  byPriorityThenDue,
  displayOrderFor,
  dueKey,
  dueMs,
  groupByPriority,
  groupsKey,
  moveInGroups,
  PRIO,
  PRIO_KEYS,
  prioKeyOf,
  tagRank,
  tiedInPriority,
  type PrioKey,
  type Todo,
} from "./order.ts";
import type { Reorder } from "./TodoList.tsx";
import { useIsReadOnly } from "./received-todos.tsx";
import { DelButton, Grip, TodoMarks, type DragActions } from "./TodoRow.tsx";
import { movedTowards, useDragDraft, type dropArea } from "./use-drag-draft.ts";

/**
 * Only grouping by priority supports dragging, since a drop there has one clear meaning: the card
 * takes on that column's priority.
 */
export type GroupBy = "priority" | "tag" | "due";

interface BoardProps {
  open: readonly Todo[];
  done: readonly Todo[];
  todayKey: DayKey;
  tagOrder: readonly string[];
  onEdit: (todo: Todo) => void;
  onDelete: (todo: Todo) => void;
}

interface Column {
  key: string;
  label: string;
  color: string;
  todos: readonly Todo[];
}

export function TodoBoard(
  props: BoardProps & { groupBy: GroupBy; canDrag: boolean; onReorder: Reorder },
) {
  // Takes the drag props out, so the tag and day boards never receive them.
  const { groupBy, canDrag, onReorder, ...board } = props;
  if (groupBy === "priority") {
    return <PriorityBoard {...board} canDrag={canDrag} onReorder={onReorder} />;
  }
  const columns = groupBy === "tag" ? tagColumns(board) : dueColumns(board);
  return <Columns {...board} columns={columns} card={(todo) => <Card todo={todo} {...board} />} />;
}

/**
 * Makes one column per tag in tagOrder, so a to-do with two of these tags appears in both. Empty
 * columns are dropped.
 */
function tagColumns({ open, tagOrder }: BoardProps): Column[] {
  // The manual order and creation time only decide between cards that tie on priority and due
  // date, where the first comparison gives 0.
  const sorted = open.toSorted((a, b) => byPriorityThenDue(a, b) || byManualThenCreated(a, b));
  const tags = tagOrder.map((tag) => ({
    key: tag,
    label: tag,
    color: tagColor(tag),
    todos: sorted.filter((todo) => todo.tags.includes(tag)),
  }));
  const untagged = sorted.filter((todo) => todo.tags.length === 0);
  return [
    ...tags,
    // The key is empty, because no real tag can be.
    { key: "", label: "Untagged", color: "var(--tok-neutral)", todos: untagged },
  ].filter(({ todos }) => todos.length > 0);
}

/**
 * The four tests exclude one another, so each open to-do lands in exactly one column. A to-do due
 * on todayKey itself is under Today, not Overdue.
 */
function dueColumns({ open, tagOrder, todayKey }: BoardProps): Column[] {
  const sorted = open.toSorted(displayOrderFor(tagOrder));
  const column = (label: string, color: string, holds: (day: DayKey | undefined) => boolean) => ({
    key: label,
    label,
    color,
    todos: sorted.filter((todo) => holds(dueKey(todo))),
  });
  return [
    column("Overdue", "var(--bad)", (day) => day !== undefined && day < todayKey),
    column("Today", "var(--accent)", (day) => day === todayKey),
    column("Upcoming", "var(--tok-blue)", (day) => day !== undefined && day > todayKey),
    column("No date", "var(--tok-neutral)", (day) => day === undefined),
  ].filter(({ todos }) => todos.length > 0);
}

/**
 * Keeps two layouts apart: base is what the stored to-dos give, and draft.layout is what is shown,
 * including a drag in progress. Drops are previewed in the draft, while steps from the grip work
 * on base.
 */
function PriorityBoard(props: BoardProps & { canDrag: boolean; onReorder: Reorder }) {
  const { open, tagOrder, canDrag, onReorder } = props;
  const base = useMemo(() => groupByPriority(open, displayOrderFor(tagOrder)), [open, tagOrder]);
  const draft = useDragDraft(base, groupsKey);
  const groups = draft.layout;
  const container = useFlip(groupsKey(groups), draft.draggedId);

  // Each column gets its own drop area, so key says which column the pointer is over.
  const areaOf = (key: PrioKey) =>
    draft.area({
      layoutAt(row, id) {
        const column = groups[key];
        // Searches every column, because the draft may already have moved the card out of the one
        // it started in.
        const dragged = PRIO_KEYS.flatMap((name) => groups[name]).find((todo) => todo.id === id);
        // The card can vanish during a drag, for instance when it is deleted elsewhere; the layout
        // then stays as it is.
        if (!dragged) return groups;
        const from = column.indexOf(dragged);
        if (from < 0) {
          // A card coming from another column isn't placed at the pointer but where tag and due
          // date sort it: before the first card that sorts after it, or at the end if there is
          // none. With tag ranks 0, 1, 2 in the column, a card of rank 1 due no earlier than its
          // equal goes to slot 2.
          const slot = column.findIndex((other) => sortsAfter(other, dragged, tagOrder));
          return moveInGroups(groups, id, key, slot < 0 ? column.length : slot);
        }
        // Within a column, a card can only move among cards that are equal in everything else.
        const to = column.findIndex((todo) => todo.id === row?.id);
        // Tag and due date come before the manual order in sorting, so passing a card that differs
        // in them would not last: the next sort would put it back.
        const mayPass = (other: Todo) => tiedInPriority(dragged, other, tagOrder);
        const next = movedTowards(column, from, to, row?.givesWay, mayPass);
        return moveInGroups(groups, id, key, next.indexOf(dragged));
      },
      // The layout alone tells where the card ended up. If no column holds it, undefined is
      // returned and nothing is stored.
      store(layout, id) {
        const column = PRIO_KEYS.find((name) => layout[name].some((todo) => todo.id === id));
        return column && onReorder(id, column, layout[column]);
      },
    });
  const dragOf = (todo: Todo): DragActions => ({
    isDragged: draft.draggedId === todo.id,
    onStart: () => draft.start(todo.id),
    onEnd: draft.end,
    onStep(by) {
      const key = prioKeyOf(todo);
      const from = base[key].indexOf(todo);
      // Past either end of the column this is undefined, so the step is ignored. A step also stays
      // within the same priority and among tied cards, as a drag inside a column does.
      const other = base[key][from + by];
      if (other && tiedInPriority(todo, other, tagOrder))
        void onReorder(todo.id, key, movedTowards(base[key], from, from + by));
    },
  });

  // Every priority's column stays, so that cards can be dropped there and none moves in a drag.
  const columns = PRIO_KEYS.filter(
    (key) => key !== "none" || groups[key].length > 0 || base[key].length > 0,
  ).map((key) => ({ key, ...PRIO[key], todos: groups[key] }));
  return (
    <div ref={container} className="board-room" data-reordering={draft.isShown || undefined}>
      <Columns
        {...props}
        columns={columns}
        areaOf={(key) => areaOf(key as PrioKey)}
        card={(todo) => (
          <Card todo={todo} {...props} isByPriority drag={canDrag ? dragOf(todo) : undefined} />
        )}
      />
    </div>
  );
}

/**
 * Equal rank and due date give false, so a card that enters a column lands below those it ties
 * with. Two to-dos without a due date tie as well, since Infinity is not greater than Infinity.
 */
function sortsAfter(other: Todo, card: Todo, tagOrder: readonly string[]): boolean {
  const [otherRank, rank] = [tagRank(other.tags, tagOrder), tagRank(card.tags, tagOrder)];
  return otherRank > rank || (otherRank === rank && dueMs(other) > dueMs(card));
}

type DropArea = ReturnType<typeof dropArea>;

interface ColumnsProps extends BoardProps {
  columns: readonly Column[];
  /**
   * Left out by the boards for tags and days, whose columns then accept no drops.
   */
  areaOf?: (key: string) => DropArea;
  card: (todo: Todo) => ReactNode;
}

function Columns(props: ColumnsProps) {
  const { columns, done, areaOf, card } = props;
  // Sorts a copy, as done belongs to the parent, and only again when done changes.
  const doneCards = useMemo(() => done.toSorted(byCompleted), [done]);
  const doneColumn = { key: "done", label: "Done", color: "var(--ok)", todos: doneCards };
  // An empty column would take up half of a narrow board.
  const all = doneCards.length ? [...columns, doneColumn] : columns;
  return (
    <div className="board">
      {all.map(({ key, label, color, todos }) => {
        // Recognised by the array's identity and not by its key, because a tag may itself be
        // called "done". The dash before the other keys below keeps the React keys apart for the
        // same reason.
        const isDone = todos === doneCards;
        return (
          <section key={isDone ? "done" : `-${key}`} aria-label={label}>
            <h2>
              <i className="status-dot" style={{ background: color }} />
              {label} <span>{todos.length}</span>
            </h2>
            <Cards todos={todos} area={isDone ? undefined : areaOf?.(key)}>
              {(todo) => (isDone ? <Card todo={todo} {...props} /> : card(todo))}
            </Cards>
          </section>
        );
      })}
    </div>
  );
}

interface CardsProps {
  todos: readonly Todo[];
  area: DropArea | undefined;
  children: (todo: Todo) => ReactNode;
}

/**
 * The drop area covers the whole scrolling box and not just the cards, so an empty column can
 * still be a target. The same element is passed to RowsInSight as the scroller.
 */
function Cards({ todos, area, children }: CardsProps) {
  const scroller = useRef<HTMLDivElement>(null);
  return (
    <div ref={scroller} className="board-cards" {...area}>
      <RowsInSight
        rows={todos}
        keyOf={({ id }) => id}
        scroller={scroller}
        rowHeight={80}
        varying
        fewRows={40}
      >
        {(todo) => <div className="board-place">{children(todo)}</div>}
      </RowsInSight>
    </div>
  );
}

interface CardProps {
  todo: Todo;
  todayKey: DayKey;
  onEdit: (todo: Todo) => void;
  onDelete: (todo: Todo) => void;
  isByPriority?: boolean;
  drag?: DragActions | undefined;
}

/**
 * A click anywhere on the card opens the editor. The title button has no handler of its own: its
 * click bubbles up to the article, which also makes the card usable from the keyboard.
 */
function Card({ todo, todayKey, onEdit, onDelete, isByPriority = false, ...rest }: CardProps) {
  // A read-only to-do loses its grip even on a board that allows dragging. The hook stands in the
  // condition's test, so it still runs on each render.
  const drag = useIsReadOnly(todo.id) ? undefined : rest.drag;
  return (
    <article
      className="todo-card"
      data-flip={todo.id}
      data-done={!isOpen(todo) || undefined}
      data-dragged={drag?.isDragged || undefined}
      onClick={() => onEdit(todo)}
    >
      <div className="todo-card-head">
        {drag && <Grip drag={drag} title={todo.title} />}
        <button type="button" className="todo-title">
          {todo.title}
        </button>
        <DelButton todo={todo} onDelete={onDelete} />
      </div>
      <TodoMarks todo={todo} todayKey={todayKey} showPriority={!isByPriority} />
    </article>
  );
}
