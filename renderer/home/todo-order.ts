import {
  compare,
  displayOrderFor,
  dueMs,
  type Compare,
  type Todo,
} from "../planning/todos/order.ts";
import { midnight } from "./agenda.ts";

/** To-dos due today or earlier come first. Otherwise the order is that of the to-do screen. */
export function homeTodoOrder(tagOrder: readonly string[], nowMs: number): Compare {
  const tonight = midnight(nowMs, 1) - 1;
  const isDue = (todo: Todo) => dueMs(todo) <= tonight;
  const byRank = displayOrderFor(tagOrder);
  return (a, b) => {
    const aDue = isDue(a);
    if (aDue !== isDue(b)) return aDue ? -1 : 1;
    return (aDue && compare(dueMs(a), dueMs(b))) || byRank(a, b);
  };
}
