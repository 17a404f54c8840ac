import { useContext, type KeyboardEvent, type ReactNode } from "react";
import { isDateOnly, localDateKey, timeMs, type DayKey } from "../../../shared/time.ts";
import { describeRecur, isOpen, recurOf, shortRecurLabel } from "../../../shared/todos.ts";
import { sharedByText } from "../../account/people/shared-items.ts";
import { tagColor } from "../../lib/tags.ts";
import { timeOfDay } from "../../lib/time-labels.ts";
import { CrossButton } from "../../parts/Button.tsx";
import { Sign } from "../../parts/Glyph.tsx";
import { SharedMark } from "../../parts/SharedMark.tsx";
import { isFirstPress } from "../double-click.ts";
import { ReceivedTodos, useIsReadOnly, VIEW_ONLY, ViewOnlyMark } from "./received-todos.tsx";
import { dueKey, PRIO, prioKeyOf, type Todo } from "./order.ts";

export interface TodoActions {
  onToggle: (todo: Todo) => void;
  onEdit: (todo: Todo) => void;
  onDelete: (todo: Todo) => void;
}

export interface DragActions {
  isDragged: boolean;
  onStart: () => void;
  onEnd: () => void;
  /** Moves the to-do one place up or down, for users without a pointer. */
  onStep: (by: -1 | 1) => void;
}

/**
 * The handle works in two ways: dragging reports its start and end, while each press of an arrow
 * key asks for one step.
 */
export function Grip({ drag, title }: { drag: DragActions; title: string }) {
  return (
    <button
      type="button"
      className="on-hover grip"
      title="Drag to reorder"
      aria-label={`Move “${title}” with the arrow keys`}
      draggable
      onClick={(event) => event.stopPropagation()}
      onDragStart={(event) => {
        // By default the browser would show only the small handle under the pointer. The nearest
        // element with data-flip is the whole row, held 12 pixels in from its top left corner.
        // Without such an element the browser's own image stays.
        const row = event.currentTarget.closest("[data-flip]");
        if (row) event.dataTransfer.setDragImage(row, 12, 12);
        event.dataTransfer.effectAllowed = "move";
        drag.onStart();
      }}
      onDragEnd={drag.onEnd}
      onKeyDown={(event: KeyboardEvent) => {
        // Other keys give undefined and keep their usual effect, such as Tab moving the focus. For
        // the two arrows the default is stopped, or the list would scroll as well.
        const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined;
        if (!by) return;
        event.preventDefault();
        drag.onStep(by);
      }}
    >
      ⠿
    </button>
  );
}

interface TodoRowProps extends TodoActions {
  todo: Todo;
  todayKey: DayKey;
  showPriority?: boolean;
  /** With "held" there is no handle, but its space stays. */
  drag?: DragActions | "held" | undefined;
}

export function TodoRow({ todo, todayKey, showPriority = true, drag, ...actions }: TodoRowProps) {
  const { onToggle, onEdit, onDelete } = actions;
  const isDone = !isOpen(todo);
  const isReadOnly = useIsReadOnly(todo.id);
  // There are three outcomes: a working handle, an empty space of the same class for "held" or
  // view-only rows, and nothing at all when no `drag` is given.
  const moves = drag && drag !== "held" && !isReadOnly ? drag : undefined;
  // The data attributes are undefined rather than false when they don't apply. React then leaves
  // them out, whereas false would be written as the text "false" and still match a selector for
  // the attribute.
  return (
    <div
      className="todo-line"
      data-flip={todo.id}
      data-done={isDone || undefined}
      data-dragged={moves?.isDragged || undefined}
    >
      {moves ? (
        <Grip drag={moves} title={todo.title} />
      ) : (
        drag && <span className="on-hover grip" />
      )}
      <button
        type="button"
        role="checkbox"
        aria-checked={isDone}
        className="tick-box"
        title={isReadOnly ? VIEW_ONLY : isDone ? "Mark open" : "Mark done"}
        disabled={isReadOnly}
        aria-label={`${todo.title}: ${isDone ? "mark open" : "mark done"}`}
        onClick={(event) => isFirstPress(event) && onToggle(todo)}
      >
        {isDone && "✓"}
      </button>
      <div className="todo-words">
        <button type="button" className="todo-title" onClick={() => onEdit(todo)}>
          {todo.title}
        </button>
        <TodoMarks todo={todo} todayKey={todayKey} showPriority={showPriority} />
      </div>
      <DelButton todo={todo} onDelete={onDelete} />
    </div>
  );
}

/**
 * For a view-only to-do the mark takes the place of the button, so onDelete can't be reached from
 * here.
 */
export function DelButton({ todo, onDelete }: { todo: Todo; onDelete: (todo: Todo) => void }) {
  if (useIsReadOnly(todo.id)) return <ViewOnlyMark />;
  return (
    <CrossButton
      className="on-hover todo-delete"
      title="Delete"
      label={`Delete “${todo.title}”`}
      onClick={(event) => {
        // Keeps the click from also reaching a handler on an element around the button.
        event.stopPropagation();
        onDelete(todo);
      }}
    />
  );
}

interface TodoMarksProps {
  todo: Todo;
  todayKey: DayKey;
  showPriority: boolean;
}

/**
 * Gathers the small signs after the title. The priority dot is left out for done to-dos and for
 * the priority "none", even if showPriority is set. The repeat chip shows the short label and has
 * the full rule as its tooltip.
 */
export function TodoMarks({ todo, todayKey, showPriority }: TodoMarksProps) {
  const rule = recurOf(todo.data);
  const key = prioKeyOf(todo);
  const sharedBy = sharedByText(useContext(ReceivedTodos), todo.id);
  const marks: ReactNode = (
    <>
      {sharedBy && <SharedMark label={sharedBy} />}
      {showPriority && key !== "none" && isOpen(todo) && (
        <i
          className="status-dot"
          role="img"
          aria-label={`${PRIO[key].label} priority`}
          title={PRIO[key].label}
          style={{ background: PRIO[key].color }}
        />
      )}
      {todo.tags.map((tag) => (
        <span key={tag} className="ellipsis tag-pill" style={{ color: tagColor(tag) }}>
          {tag}
        </span>
      ))}
      {rule && (
        <span className="todo-chip" title={describeRecur(rule)}>
          <Sign text="🔁" size={12} /> {shortRecurLabel(rule)}
        </span>
      )}
      <DueChip todo={todo} todayKey={todayKey} />
    </>
  );
  return <span className="todo-marks">{marks}</span>;
}

function DueChip({ todo, todayKey }: { todo: Todo; todayKey: DayKey }) {
  const day = dueKey(todo);
  // Without a due there is no chip. The second check also tells the compiler that `due` is a
  // string for the call below.
  if (!day || !todo.data.due) return null;
  // Day keys are compared as text, which works because year, month and day come in that order with
  // fixed lengths. If today is 2024-01-09, then 2024-01-08 is overdue and 2024-01-10 gets no extra
  // class. Only days count: something due this morning is still "today" in the evening.
  const state = day < todayKey ? "overdue" : day === todayKey ? "today" : "";
  return <span className={`todo-chip ${state}`}>{dueText(todo.data.due, todayKey)}</span>;
}

/**
 * A due that is only a date gives "Today" or a short date in the user's locale, such as "Jan 9".
 * One with a time gets the time of day after it. The year isn't shown.
 */
function dueText(due: string, todayKey: DayKey): string {
  const ms = timeMs(due);
  const day =
    localDateKey(ms) === todayKey
      ? "Today"
      : new Date(ms).toLocaleDateString(undefined, { month: "short", day: "numeric" });
  return isDateOnly(due) ? day : `${day} ${timeOfDay(ms)}`;
}
