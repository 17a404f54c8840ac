/*
 * Asks whether deleting a repeating to-do means this one or the whole series, and hands the chosen
 * removal function to its parent, which runs it.
 */
import { describeRecur, recurOf } from "../../../shared/todos.ts";
import { Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import type { Todo } from "./order.ts";
import { deleteOne, deleteSeries } from "./todo-changes.ts";

interface RecurDeleteDialogProps {
  todo: Todo;
  openCount: number;
  onClose: () => void;
  /**
   * Receives the function, not a finished deletion, so the caller decides on which to-do and when
   * it runs.
   */
  onDelete: (remove: (todo: Todo) => Promise<void>) => void;
}

export function RecurDeleteDialog({ todo, openCount, onClose, onDelete }: RecurDeleteDialogProps) {
  // May be missing when the data holds no usable rule; the sentence below then leaves the
  // description out.
  const rule = recurOf(todo.data);
  // With openCount 1 this reads "the open one", with 3 "all 3 open ones".
  const openOnes = openCount === 1 ? "the open one" : `all ${openCount} open ones`;
  return (
    <Dialog
      title={`Delete “${todo.title}”`}
      onClose={onClose}
      foot={<Button onClick={onClose}>Cancel</Button>}
    >
      <p>This to-do repeats{rule && ` — ${describeRecur(rule).toLowerCase()}.`}</p>
      <div className="delete-choices">
        <button type="button" onClick={() => onDelete(deleteOne)}>
          <b>Delete this to-do</b>
          <span>Just this one. It comes back on its next date.</span>
        </button>
        <button type="button" className="danger" onClick={() => onDelete(deleteSeries)}>
          <b>Delete the repeating to-do</b>
          <span>
            Stops it repeating and removes {openOnes}. Completed ones stay in your history.
          </span>
        </button>
      </div>
    </Dialog>
  );
}
