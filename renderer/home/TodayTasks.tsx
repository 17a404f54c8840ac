import { useMemo, useRef, useState } from "react";
import type { Document } from "../../shared/documents.ts";
import type { TodoData } from "../../shared/todos.ts";
import { changeData } from "../lib/document-changes.ts";
import { errorText } from "../lib/error-text.ts";
import { onLeaving } from "../lib/leaving.ts";
import { orderedTags, tagAbbrev, tagColor, useTagOrder } from "../lib/tags.ts";
import { dueLabel } from "../lib/time-labels.ts";
import { useDocs } from "../lib/use-docs.ts";
import { midnight } from "./agenda.ts";
import { HomeCard, noteFor, type FirstStep } from "./HomeCard.tsx";
import { useReadOnlyTodoIds, VIEW_ONLY } from "../planning/todos/read-only.tsx";
import { dueMs, timeText } from "../planning/todos/order.ts";
import { homeTodoOrder } from "./todo-order.ts";
import { useRowsThatFit, useWidth } from "./use-rows-that-fit.ts";

type Todo = Document<TodoData>;

const USUAL_ROWS = 6;
const ROW_TAGS = 3;
/** About as wide as a letter. */
const LETTER_PX = 7;
/** The row's farewell plays before the to-do is written as done. */
const COMPLETE_MS = 680;

interface TodayTasksProps {
  nowMs: number;
  onOpen: (() => void) | undefined;
  firstStep: FirstStep | undefined;
}

/** The to-dos to do first; ticking one completes it. */
export function TodayTasks({ nowMs, onOpen, firstStep }: TodayTasksProps) {
  const read = useDocs<TodoData>("todo");
  const { docs } = read;
  const { saved } = useTagOrder();
  const { completing, error, complete } = useCompletion(docs);
  const readOnlyIds = useReadOnlyTodoIds();
  const body = useRef<HTMLDivElement>(null);

  const savedTags = saved.join("\n");
  // Sorting the to-dos of years takes a while: not again for every width and tick.
  const open = useMemo(() => {
    const tagOrder = orderedTags(
      savedTags.split("\n"),
      docs.flatMap((todo) => todo.tags),
    );
    return docs.filter((todo) => todo.data.status !== "done").sort(homeTodoOrder(tagOrder, nowMs));
  }, [docs, savedTags, nowMs]);
  const rows = useRowsThatFit(body, open.length, USUAL_ROWS);
  const width = useWidth(body);

  return (
    <HomeCard
      title="To-dos"
      glyph="todos"
      weight={1.5}
      rowCount={open.length}
      onOpen={onOpen}
      note={noteFor(read, open.length, "All clear — nothing open.")}
      firstStep={firstStep}
      bodyRef={body}
    >
      {open.slice(0, rows).map((todo) => (
        <TodoRow
          key={todo.id}
          todo={todo}
          nowMs={nowMs}
          width={width}
          completing={completing.has(todo.id)}
          isReadOnly={readOnlyIds.has(todo.id)}
          onTick={() => complete(todo)}
        />
      ))}
      {error && (
        <div className="field-error" role="alert">
          {error}
        </div>
      )}
    </HomeCard>
  );
}

/** Ticked, and not written yet. */
const unwritten = new Set<() => void>();

onLeaving(() => unwritten.forEach((write) => write()));

/** Ticked rows are written a little later, also when Home is left meanwhile. */
function useCompletion(todos: readonly Todo[]) {
  const [completing, setCompleting] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState<string | null>(null);

  const openIds = new Set(todos.filter((todo) => todo.data.status !== "done").map(({ id }) => id));
  if ([...completing].some((id) => !openIds.has(id)))
    setCompleting(completing.intersection(openIds));

  const complete = (todo: Todo) => {
    const { id } = todo;
    if (completing.has(id)) return;
    setCompleting((ids) => new Set(ids).add(id));
    const completedAt = new Date().toISOString();
    const write = () => {
      if (!unwritten.delete(write)) return;
      // Somebody may have changed the to-do since it was ticked.
      const done = (data: TodoData): TodoData | undefined =>
        data.status === "done" ? undefined : { ...data, status: "done", completedAt };
      changeData(id, done, todo).catch((failure: unknown) => {
        setError(errorText(failure));
        // It is not done: the row comes back.
        setCompleting((ids) => ids.difference(new Set([id])));
      });
    };
    unwritten.add(write);
    setTimeout(write, COMPLETE_MS);
  };

  return { completing, error, complete };
}

interface TodoRowProps {
  todo: Todo;
  nowMs: number;
  width: number;
  completing: boolean;
  isReadOnly: boolean;
  onTick: () => void;
}

function TodoRow({ todo, nowMs, width, completing, isReadOnly, onTick }: TodoRowProps) {
  const due = timeText(todo.data.due);
  const soon = dueMs(todo) < midnight(nowMs, 1);
  return (
    <label data-row className={completing ? "home-row todo-row completing" : "home-row todo-row"}>
      <input
        type="checkbox"
        checked={completing}
        disabled={isReadOnly}
        title={isReadOnly ? VIEW_ONLY : undefined}
        onChange={onTick}
      />
      <span className="home-row-title ellipsis">{todo.title}</span>
      <TagBadges
        tags={todo.tags}
        shown={tagsThatFit(todo.title, due ? dueLabel(due, nowMs) : "", width)}
      />
      {due && (
        <span className={soon ? "home-row-time soon" : "home-row-time"}>
          {dueLabel(due, nowMs)}
        </span>
      )}
    </label>
  );
}

/** The title gives way to the tags until it has half the row. */
function tagsThatFit(title: string, due: string, rowWidth: number): number {
  if (!rowWidth) return ROW_TAGS;
  const room = rowWidth - 50 - (due ? 9 + due.length * LETTER_PX : 0);
  const titleWidth = Math.min(title.length * LETTER_PX, room / 2);
  return Math.max(1, Math.min(ROW_TAGS, Math.floor((room - titleWidth - 18) / 37)));
}

function TagBadges({ tags, shown }: { tags: readonly string[]; shown: number }) {
  if (!tags.length) return null;
  return (
    <span className="tag-badges">
      {tags.slice(0, shown).map((tag) => (
        <span
          key={tag}
          className="tag-badge"
          title={tag}
          role="img"
          aria-label={`Tag ${tag}`}
          style={{ color: tagColor(tag) }}
        >
          {tagAbbrev(tag)}
        </span>
      ))}
      {tags.length > shown && <span className="tag-more">+{tags.length - shown}</span>}
    </span>
  );
}
