// Open to-dos are sorted by the user's order of tags, then by priority, due date, the place set by
// hand, and age. So dragging can only reorder those that are equal in everything before.

import type { DocumentHead } from "../../../shared/documents.ts";
import { textOf } from "../../../shared/json.ts";
import { isDateOnly, localDateKey, readMs, timeMs, type DayKey } from "../../../shared/time.ts";
import { HIGHEST_FIRST, isOpen, type Priority, type TodoData } from "../../../shared/todos.ts";

export type Todo = DocumentHead<TodoData>;
export type Compare = (a: Todo, b: Todo) => number;

export type PrioKey = Priority | "none";

export const PRIO_KEYS: readonly PrioKey[] = [...HIGHEST_FIRST, "none"];

export const PRIO: Record<PrioKey, { label: string; color: string }> = {
  high: { label: "High", color: "var(--bad)" },
  medium: { label: "Medium", color: "var(--warn)" },
  low: { label: "Low", color: "var(--tok-neutral)" },
  none: { label: "No priority", color: "var(--tok-neutral)" },
};

export function prioKeyOf({ data }: Todo): PrioKey {
  return PRIO_KEYS.find((key) => key === data.priority) ?? "none";
}

/** Sorting needs each due time many times. Data is replaced and never modified. */
const dueTimes = new WeakMap<TodoData, number>();

/** The due time in milliseconds; infinite if there is none, so that the to-do comes last. */
export function dueMs({ data }: Todo): number {
  const known = dueTimes.get(data);
  if (known !== undefined) return known;
  const ms = readMs(data.due) ?? Infinity;
  dueTimes.set(data, ms);
  return ms;
}

export function dueKey(todo: Todo): DayKey | undefined {
  const ms = dueMs(todo);
  return ms === Infinity ? undefined : localDateKey(ms);
}

/** The time of day; empty for a whole day. */
export function timeOf(value: string | undefined): string {
  const ms = value && !isDateOnly(value) ? timeMs(value) : Number.NaN;
  if (Number.isNaN(ms)) return "";
  const date = new Date(ms);
  const twoDigits = (n: number) => String(n).padStart(2, "0");
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

// Subtracting wouldn't work if both are infinite.
export function compare<Value extends string | number>(a: Value, b: Value): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/** The tag that is first in the user's order counts. A to-do without any comes last. */
export function tagRank(tags: readonly string[], order: readonly string[]): number {
  const places = tags.map((tag) => order.indexOf(tag)).filter((place) => place >= 0);
  return Math.min(order.length, ...places);
}

export const byPriorityThenDue: Compare = (a, b) =>
  PRIO_KEYS.indexOf(prioKeyOf(a)) - PRIO_KEYS.indexOf(prioKeyOf(b)) || compare(dueMs(a), dueMs(b));

function handPlace({ data }: Todo): number {
  return Number.isFinite(data.order) ? (data.order as number) : Infinity;
}

export const byManualThenCreated: Compare = (a, b) =>
  compare(handPlace(a), handPlace(b)) ||
  // If neither was placed by hand, the older one comes first.
  (handPlace(a) === Infinity ? compare(a.createdAt, b.createdAt) : 0) ||
  compare(a.id, b.id);

export function displayOrderFor(tagOrder: readonly string[]): Compare {
  const ranks = new Map<string, number>();
  const rank = ({ id, tags }: Todo) => {
    const known = ranks.get(id) ?? tagRank(tags, tagOrder);
    ranks.set(id, known);
    return known;
  };
  return (a, b) => rank(a) - rank(b) || byPriorityThenDue(a, b) || byManualThenCreated(a, b);
}

export const byCompleted: Compare = (a, b) =>
  compare(textOf(b.data.completedAt), textOf(a.data.completedAt)) || compare(a.id, b.id);

export function tiedInPriority(a: Todo, b: Todo, tagOrder: readonly string[]): boolean {
  return tagRank(a.tags, tagOrder) === tagRank(b.tags, tagOrder) && dueMs(a) === dueMs(b);
}

export type PrioGroups = Record<PrioKey, Todo[]>;

export function groupByPriority(open: readonly Todo[], order: Compare): PrioGroups {
  const sorted = open.toSorted(order);
  const groups = PRIO_KEYS.map((key) => [key, sorted.filter((todo) => prioKeyOf(todo) === key)]);
  return Object.fromEntries(groups) as PrioGroups;
}

/** A text that is the same for equal arrangements. */
export function groupsKey(groups: PrioGroups): string {
  return PRIO_KEYS.map((key) => `${key}:${idsKey(groups[key])}`).join("|");
}

export function idsKey(todos: readonly Todo[]): string {
  return todos.map(({ id }) => id).join(",");
}

/** Moves a to-do. Returns the same object if nothing changes, so that nothing is drawn again. */
export function moveInGroups(
  groups: PrioGroups,
  id: string,
  key: PrioKey,
  index: number,
): PrioGroups {
  const moved = PRIO_KEYS.flatMap((from) => groups[from]).find((todo) => todo.id === id);
  if (!moved) return groups;
  const next = Object.fromEntries(
    PRIO_KEYS.map((from) => [from, groups[from].filter((todo) => todo !== moved)]),
  ) as PrioGroups;
  next[key].splice(Math.min(Math.max(index, 0), next[key].length), 0, moved);
  return groupsKey(next) === groupsKey(groups) ? groups : next;
}

/** The to-do follows the same one as on the screen, as others may have changed the list. */
export function droppedPlace(shown: readonly Todo[], stored: readonly Todo[], id: string): number {
  const others = stored.map((todo) => todo.id).filter((other) => other !== id);
  const ids = shown.map((todo) => todo.id);
  const above = ids.slice(0, ids.indexOf(id)).findLast((other) => others.includes(other));
  return above === undefined ? 0 : others.indexOf(above) + 1;
}

export interface NewPlace {
  id: string;
  order: number;
}

/** The affected groups are numbered again, but a number that still fits doesn't change. */
export function planReorder(
  todos: readonly Todo[],
  order: Compare,
  movedId: string,
  key: PrioKey,
  shown: readonly Todo[],
): NewPlace[] {
  const groups = groupByPriority(todos.filter(isOpen), order);
  const next = moveInGroups(groups, movedId, key, droppedPlace(shown, groups[key], movedId));
  if (next === groups) return [];
  const touched = PRIO_KEYS.filter((name) => idsKey(next[name]) !== idsKey(groups[name]));
  return touched.flatMap((name) =>
    next[name].flatMap((todo, place) => {
      const fits = todo.data.order === place && prioKeyOf(todo) === name;
      return fits ? [] : { id: todo.id, order: place };
    }),
  );
}

export function cleanTag(raw: string): string {
  return raw.trim().replace(/^#+/, "").trim().toLowerCase();
}
