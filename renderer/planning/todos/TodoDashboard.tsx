/*
 * Sums up the to-dos in figures, the most overdue one, a short list of what is due soon, and bars
 * by priority and tag. The open and done lists arrive already split, and everything else is
 * derived from them and todayKey during rendering. The due-soon rows come from useRowsInPlace
 * instead of the plain open list, while the figures and the overdue card use the open list
 * directly. Actions such as ticking off are passed through to the rows.
 */
import { useContext, useMemo, type ReactNode } from "react";
import { daysBetweenKeys } from "../../../shared/day-keys.ts";
import { textOf } from "../../../shared/json.ts";
import { DAY_MS, localDateKey, type DayKey } from "../../../shared/time.ts";
import { HIGHEST_FIRST } from "../../../shared/todos.ts";
import { Button } from "../../parts/Button.tsx";
import { Empty } from "../../parts/Empty.tsx";
import { isFirstPress } from "../double-click.ts";
import { dueKey, dueMs, PRIO, prioKeyOf, type Todo } from "./order.ts";
import { isReadOnlyIn, ReceivedTodos, ViewOnlyMark } from "./received-todos.tsx";
import { useRowsInPlace } from "./rows-in-place.ts";
import { TodoRow, type TodoActions } from "./TodoRow.tsx";

const SOON = 5;
const TOP_TAGS = 5;

export interface TagCount {
  tag: string;
  count: number;
  color: string;
}

interface TodoDashboardProps extends TodoActions {
  todos: readonly Todo[];
  open: readonly Todo[];
  done: readonly Todo[];
  /** The tags that are used most come first. */
  tags: readonly TagCount[];
  todayKey: DayKey;
}

export function TodoDashboard(props: TodoDashboardProps) {
  const { todos, open, done, tags, todayKey, ...actions } = props;
  const received = useContext(ReceivedTodos);
  const inPlace = useRowsInPlace(todos);
  const { overdue, soon } = useMemo(() => {
    // Without a due date the day falls back to today, which is not before today, so the to-do
    // isn't overdue.
    const isOver = (todo: Todo) => (dueKey(todo) ?? todayKey) < todayKey;
    // Here the fallback is the empty string, which sorts before any day key, so undated to-dos
    // stay out. One due today counts as soon.
    const isSoon = (todo: Todo) => (dueKey(todo) ?? "") >= todayKey;
    // Safe from NaN only because the filters run first: undated to-dos have Infinity as their due
    // time, and Infinity minus Infinity is not a number.
    const byDue = (a: Todo, b: Todo) => dueMs(a) - dueMs(b);
    return {
      overdue: open.filter(isOver).sort(byDue),
      soon: inPlace.open.filter(isSoon).sort(byDue).slice(0, SOON),
    };
  }, [open, inPlace.open, todayKey]);
  const doneToday = done.filter((todo) => {
    // A missing or unreadable completion time gives NaN, and such a to-do isn't counted for today.
    const ms = Date.parse(textOf(todo.data.completedAt));
    return !Number.isNaN(ms) && localDateKey(ms) === todayKey;
  });
  const rate = useMemo(() => onTimeRate(done), [done]);
  // Has to come after the hooks above, since React needs the same hooks to run on every render.
  if (open.length + done.length === 0) {
    return <Empty glyph="todos" text="Nothing to do yet." />;
  }

  // The list is sorted by due time ascending, so this is the to-do that has been overdue longest.
  const latest = overdue[0];
  // The cast holds because a to-do only gets into overdue with a due day of its own.
  const days = latest ? daysBetweenKeys(dueKey(latest) as DayKey, todayKey) : 0;
  const priorities = HIGHEST_FIRST.map((key) => ({
    label: PRIO[key].label,
    color: PRIO[key].color,
    count: open.filter((todo) => prioKeyOf(todo) === key).length,
  }));
  // Relies on the tags arriving with the most used first; cutting the list then keeps the top
  // ones.
  const used = tags.filter(({ count }) => count > 0).slice(0, TOP_TAGS);
  return (
    <div className="todo-dashboard">
      <div className="figures">
        <Figure value={open.length} label="Open" />
        <Figure value={overdue.length} label="Overdue" color="var(--bad)" />
        <Figure value={doneToday.length} label="Done today" />
        <Figure value={rate} label="On-time rate, 30d" color="var(--ok)" />
      </div>
      {latest && (
        <section className="card overdue-card">
          <div>
            <span>
              Overdue {days} {days === 1 ? "day" : "days"}
            </span>
            <b>{latest.title}</b>
          </div>
          {isReadOnlyIn(received, latest.id) ? (
            <ViewOnlyMark />
          ) : (
            <Button onClick={(event) => isFirstPress(event) && actions.onToggle(latest)}>
              Mark done →
            </Button>
          )}
        </section>
      )}
      <div className="dashboard-panels">
        <section className="card" {...inPlace.area}>
          <h2>Due soon</h2>
          {soon.map((todo) => (
            <TodoRow
              key={todo.id}
              todo={todo}
              todayKey={todayKey}
              showPriority={false}
              {...actions}
            />
          ))}
          {soon.length === 0 && <p className="field-hint">Nothing due — the queue's clear.</p>}
        </section>
        <section className="card">
          <h2>Open by priority</h2>
          <Bars rows={priorities} />
          {used.length > 0 && (
            <>
              <h2>By tag</h2>
              <Bars rows={used.map(({ tag, ...row }) => ({ label: tag, ...row }))} />
            </>
          )}
        </section>
      </div>
    </div>
  );
}

function Figure({ value, label, color }: { value: ReactNode; label: string; color?: string }) {
  return (
    <div className="card figure">
      <b style={{ color }}>{value}</b>
      <small>{label}</small>
    </div>
  );
}

function Bars({ rows }: { rows: readonly { label: string; count: number; color: string }[] }) {
  // The longest bar fills the width and the others are relative to it: counts 4 and 1 give 100%
  // and 25%. The 1 avoids dividing zero by zero when every count is zero.
  const most = Math.max(1, ...rows.map(({ count }) => count));
  return (
    <ul className="bars">
      {rows.map(({ label, count, color }) => (
        <li key={label}>
          <span className="ellipsis">{label}</span>
          <div className="bar">
            <i style={{ width: `${(count / most) * 100}%`, background: color }} />
          </div>
          <b>{count}</b>
        </li>
      ))}
    </ul>
  );
}

/** A to-do is on time until its due day ends or, with a due time, for one more day. */
function onTimeRate(done: readonly Todo[]): string {
  const nowMs = Date.now();
  const judged = done.flatMap((todo) => {
    const completed = Date.parse(textOf(todo.data.completedAt));
    const due = dueMs(todo);
    // To-dos without a due date can't be on time or late, so they are left out. An unreadable
    // completion time is left out too, since a comparison with NaN is false.
    const counts = due !== Infinity && nowMs - completed <= 30 * DAY_MS;
    // For a due time at midnight, the limit is the last millisecond of that day: finishing at
    // 23:59:59.999 is on time, a millisecond later is not.
    return counts ? [completed <= due + DAY_MS - 1] : [];
  });
  // With nothing to judge, the division below would be zero by zero and show as NaN%.
  if (judged.length === 0) return "—";
  // Two on time out of three judged gives 67%.
  return `${Math.round((judged.filter(Boolean).length / judged.length) * 100)}%`;
}
