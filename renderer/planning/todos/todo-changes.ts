// What the to-do screens do, each deed with the way to take it back. Changes start from
// what is stored then: the assistant and other devices work on the same to-dos.

import type { Document, DocumentInput } from "../../../shared/documents.ts";
import { isRecord } from "../../../shared/json.ts";
import { localDateKey } from "../../../shared/time.ts";
import {
  asLastInstance,
  isOpen,
  planSeriesDelete,
  recurOf,
  successorOf,
  TODO_TYPE,
  withoutRecur,
  type TodoData,
} from "../../../shared/todos.ts";
import { changeData, deleteDocs, restoreDocs } from "../../lib/document-changes.ts";
import { createUndoStack } from "../../lib/undo-store.ts";
import { displayOrderFor, planReorder, PRIO, prioKeyOf, type PrioKey, type Todo } from "./order.ts";

const AT_A_TIME = 5;

export const todosUndo = createUndoStack();

export function isRecurring({ data }: Pick<Todo, "data">): boolean {
  return recurOf(data) !== undefined && Boolean(data.seriesId);
}

async function storedTodo(id: string): Promise<Document<TodoData> | undefined> {
  const [todo] = await assistant.docsList({ ids: [id] });
  return todo as Document<TodoData> | undefined;
}

/** How the series of a to-do goes on after it: only a repeating one has a successor. */
async function planSuccessor(todo: Document) {
  if (!recurOf(todo.data) || !todo.data.seriesId) return undefined;
  const todos = await assistant.docsList({ type: TODO_TYPE });
  const series = todos.filter(({ data }) => data.seriesId === todo.data.seriesId);
  const next = successorOf(
    todo,
    series,
    (id) => todos.find((known) => known.id === id),
    localDateKey(),
  );
  return next && !todos.some(({ id }) => id === next.id) ? next : undefined;
}

/**
 * The host made it when its predecessor was done; whoever worked on it since keeps it. One that
 * was done and opened again is as it was made: with two open, the series would come twice.
 */
async function dropUntouched(made: DocumentInput & { id: string }): Promise<void> {
  const todo = await storedTodo(made.id);
  if (todo && contentOf(todo) === contentOf(made)) await assistant.docsDelete(made.id);
}

/** Sync gives the fields of a record back in another order. */
function contentOf({ title, body, tags, data }: DocumentInput): string {
  return JSON.stringify([title, body, tags, data], (_, value: unknown) =>
    isRecord(value) ? Object.entries(value).sort() : value,
  );
}

/** Does what its box promised when it was pressed: a second press before the answer changes nothing. */
export async function toggleDone(shown: Todo): Promise<void> {
  const { id, title } = shown;
  const isDone = isOpen(shown);
  const stored = await storedTodo(id);
  const successor = stored && isDone && isOpen(stored) ? await planSuccessor(stored) : undefined;
  const change = await changeData<TodoData>(id, (stored) => {
    if (isOpen({ data: stored }) !== isDone) return undefined;
    const { completedAt: _, ...data } = stored;
    return isDone
      ? { ...data, status: "done", completedAt: new Date().toISOString() }
      : { ...data, status: "open" };
  });
  if (!change) return;
  todosUndo.push({
    label: `${isDone ? "Completed" : "Reopened"} “${title}”`,
    async revert() {
      if (successor) await dropUntouched(successor);
      await change.revert();
    },
  });
}

/** A repeating to-do comes back on its next date. */
export async function deleteOne({ id, title }: Todo): Promise<void> {
  const stored = await storedTodo(id);
  if (!stored) return;
  // One that is done has had its successor: a series that was ended stays so.
  const successor = isOpen(stored) ? await planSuccessor(stored) : undefined;
  if (successor) await assistant.docsCreate(successor);
  const { deleted, failure } = await deleteDocs([id]);
  // Without the deletion there would be two of it.
  if (successor && !deleted.length) await dropUntouched(successor);
  if (deleted.length) {
    todosUndo.push({
      label: `Deleted “${title}”`,
      async revert() {
        if (successor) await dropUntouched(successor);
        await restoreDocs(deleted);
      },
    });
  }
  if (failure) throw failure as Error;
}

/** Its done instances stay as history. */
export async function deleteSeries(todo: Todo): Promise<void> {
  const { seriesId } = todo.data;
  if (!seriesId) return deleteOne(todo);
  const todos = await assistant.docsList({ type: TODO_TYPE, withoutBody: true });
  const { remove, strip } = planSeriesDelete(todos, seriesId);
  const reverts: (() => Promise<void>)[] = [];
  try {
    const rules: (() => Promise<void>)[] = [];
    for (const id of remove) {
      // A device that completes it before it hears of this learns that nothing should follow.
      const change = await changeData<TodoData>(id, asLastInstance);
      if (change) rules.push(change.revert);
    }
    const { deleted, failure } = await deleteDocs(remove);
    if (deleted.length) reverts.push(() => restoreDocs(deleted));
    reverts.push(...rules);
    if (failure) throw failure as Error;
    for (const id of strip) {
      const change = await changeData<TodoData>(id, withoutRecur);
      if (change) reverts.push(change.revert);
    }
  } finally {
    // Also what came before a failure can be taken back.
    if (reverts.length) {
      todosUndo.push({
        label: `Deleted the recurring “${todo.title}”`,
        revert: () => inTurn(reverts),
      });
    }
  }
}

export async function reorderTodo(
  todos: readonly Todo[],
  tagOrder: readonly string[],
  movedId: string,
  key: PrioKey,
  index: number,
): Promise<void> {
  const moved = todos.find(({ id }) => id === movedId);
  const stamps = planReorder(todos, displayOrderFor(tagOrder), movedId, key, index);
  if (!moved || stamps.length === 0) return;
  const isMoved = prioKeyOf(moved) !== key;
  const results = await someAtATime(stamps, ({ id, order }) =>
    changeData<TodoData>(id, (data) => {
      if (id !== movedId || !isMoved) return { ...data, order };
      const { priority: _, ...rest } = data;
      return { ...rest, ...(key !== "none" && { priority: key }), order };
    }),
  );
  const landed = results.filter((result) => result.status === "fulfilled");
  if (landed.length) {
    todosUndo.push({
      label: isMoved
        ? `Moved “${moved.title}” to ${PRIO[key].label}`
        : `Reordered “${moved.title}”`,
      async revert() {
        throwFirst(await someAtATime(landed, async ({ value }) => value?.revert()));
      },
    });
  }
  throwFirst(results);
}

/** A column of hundreds must not keep the host from whatever else is asked of it. */
async function someAtATime<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const results: PromiseSettledResult<Result>[] = [];
  for (let from = 0; from < items.length; from += AT_A_TIME) {
    results.push(...(await Promise.allSettled(items.slice(from, from + AT_A_TIME).map(work))));
  }
  return results;
}

function throwFirst(results: readonly PromiseSettledResult<unknown>[]): void {
  const failed = results.find((result) => result.status === "rejected");
  if (failed) throw failed.reason as Error;
}

async function inTurn(steps: readonly (() => Promise<void>)[]): Promise<void> {
  for (const step of steps) await step();
}
