// Changes start from what is stored, as the assistant and other devices change the same to-dos.

import { isOpen, recurOf, TODO_TYPE, type TodoData } from "../../../shared/todos.ts";
import { changeData, inTurn } from "../../lib/document-changes.ts";
import { forEveryone } from "../../lib/for-everyone.ts";
import { undoFor } from "../../lib/undo.ts";
import { displayOrderFor, planReorder, PRIO, prioKeyOf, type PrioKey, type Todo } from "./order.ts";

const AT_A_TIME = 5;

export const todosUndo = undoFor("todo");

export function isRecurring({ data }: Pick<Todo, "data">): boolean {
  return recurOf(data) !== undefined && Boolean(data.seriesId);
}

/** For a repeating to-do, the host creates the next one, and removes it when this is taken back. */
export const toggleDone = todosUndo.action(async (todo: Todo): Promise<void> => {
  const isDone = isOpen(todo);
  const steps = await assistant.todoSetDone(todo.id, isDone);
  todosUndo.pushSteps(`${isDone ? "Completed" : "Reopened"} “${todo.title}”`, steps);
});

/** Deletes one to-do. A repeating one comes back on its next date. */
export const deleteOne = todosUndo.action(async ({ id, title }: Todo): Promise<void> => {
  const whose = await forEveryone(id);
  todosUndo.pushSteps(`Deleted “${title}”${whose}`, await assistant.todoDelete(id, "occurrence"));
});

/** Deletes a whole series. Its completed to-dos stay as history. */
export const deleteSeries = todosUndo.action(async ({ id, title }: Todo): Promise<void> => {
  const whose = await forEveryone(id);
  const steps = await assistant.todoDelete(id, "series");
  todosUndo.pushSteps(`Deleted the recurring “${title}”${whose}`, steps);
});

/** Puts a to-do where it is in `shown`, the order on the screen. */
export const reorderTodo = todosUndo.action(
  (tagOrder: readonly string[], movedId: string, key: PrioKey, shown: readonly Todo[]) =>
    // The next drop may come before this one is stored, and has to start from its result.
    inTurn("order of to-dos", async (): Promise<void> => {
      const todos = (await assistant.docsList({
        type: TODO_TYPE,
        withoutBody: true,
      })) as unknown as Todo[];
      const moved = todos.find(({ id }) => id === movedId);
      const places = planReorder(todos, displayOrderFor(tagOrder), movedId, key, shown);
      if (!moved || places.length === 0) return;
      const isMoved = prioKeyOf(moved) !== key;
      const results = await someAtATime(places, ({ id, order }) =>
        changeData<TodoData>(id, (data) => {
          if (id !== movedId || !isMoved) return { ...data, order };
          const { priority: _, ...rest } = data;
          return { ...rest, ...(key !== "none" && { priority: key }), order };
        }),
      );
      // If only a part of the changes failed, the others can be taken back.
      const steps = results.flatMap(
        (result) => (result.status === "fulfilled" && result.value?.step) || [],
      );
      if (steps.length) {
        todosUndo.push({
          label: isMoved
            ? `Moved “${moved.title}” to ${PRIO[key].label}`
            : `Reordered “${moved.title}”`,
          steps,
          async revert() {
            let isChanged = false;
            for (let from = 0; from < steps.length; from += AT_A_TIME) {
              const some = steps.slice(from, from + AT_A_TIME);
              isChanged = (await assistant.docsTakeBack(some)) || isChanged;
            }
            return isChanged;
          },
        });
      }
      const failed = results.find((result) => result.status === "rejected");
      if (failed) throw failed.reason as Error;
    }),
);

/** A few at a time, so that hundreds of items don't block other requests to the host. */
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
