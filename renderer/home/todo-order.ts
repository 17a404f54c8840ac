import type { Document } from "../../shared/documents.ts";
import { timeMs } from "../../shared/time.ts";
import type { TodoData } from "../../shared/todos.ts";
import { midnight } from "./agenda.ts";

type Todo = Document<TodoData>;
type Compare = (a: Todo, b: Todo) => number;

const PRIORITY_ORDER = ["high", "medium", "low"];

/** What is due by tonight first, the rest by tag, priority and date. */
export function homeTodoOrder(tagOrder: readonly string[], nowMs: number): Compare {
  const tonight = midnight(nowMs, 1) - 1;
  const isDue = (todo: Todo) => dueMs(todo) <= tonight;
  const byRank = todoOrder(tagOrder);
  return (a, b) => {
    const aDue = isDue(a);
    if (aDue !== isDue(b)) return aDue ? -1 : 1;
    return (aDue && compare(dueMs(a), dueMs(b))) || byRank(a, b);
  };
}

function todoOrder(tagOrder: readonly string[]): Compare {
  const places = new Map(tagOrder.map((tag, place) => [tag, place]));
  const tagPlace = (todo: Todo) =>
    Math.min(tagOrder.length, ...todo.tags.map((tag) => places.get(tag) ?? tagOrder.length));
  const priority = (todo: Todo) => {
    const place = PRIORITY_ORDER.indexOf(todo.data.priority ?? "");
    return place < 0 ? PRIORITY_ORDER.length : place;
  };
  return (a, b) =>
    tagPlace(a) - tagPlace(b) ||
    priority(a) - priority(b) ||
    compare(dueMs(a), dueMs(b)) ||
    compare(handPlace(a), handPlace(b)) ||
    // Without a place given by hand, the older one first.
    (handPlace(a) === Infinity ? compare(a.createdAt, b.createdAt) : 0) ||
    compare(a.id, b.id);
}

/** Infinite without a due time. */
export function dueMs(todo: Todo): number {
  const ms = todo.data.due ? timeMs(todo.data.due) : Number.NaN;
  return Number.isNaN(ms) ? Infinity : ms;
}

function handPlace({ data }: Todo): number {
  return Number.isFinite(data.order) ? (data.order as number) : Infinity;
}

// Not by subtraction: two times that are both missing would give no number.
function compare<Value extends string | number>(a: Value, b: Value): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
