/*
 * Draws the to-dos screen and holds its state: the view, the filters, the open form, the pending
 * delete question and the last error. The to-dos arrive as heads, are split into open and done and
 * counted by tag, and are then filtered for the list and the board, while the dashboard gets them
 * unfiltered. The views report back through one shared set of actions, whose failures end up in
 * the error line. Editing fetches the full document before the form opens. Deleting a repeating
 * to-do goes through a dialog that waits until the form is gone.
 */
import { useDeferredValue, useMemo, useState } from "react";
import type { Document } from "../../../shared/documents.ts";
import { localDateKey } from "../../../shared/time.ts";
import {
  HIGHEST_FIRST,
  isOpen,
  seriesIdOf,
  TODO_TYPE,
  type TodoData,
} from "../../../shared/todos.ts";
import { useSharedWithMe } from "../../account/people/shared-items.ts";
import { errorText } from "../../lib/error-text.ts";
import { useHasDraft } from "../../lib/form-drafts.ts";
import { useLatestOnly } from "../../lib/latest-only.ts";
import { orderedTags, tagColor, useTagOrder } from "../../lib/tags.ts";
import { useMinuteTick } from "../../lib/time-labels.ts";
import { useDocHeads } from "../../lib/use-docs.ts";
import { useWorkspaceShared } from "../../lib/workspace-shared.ts";
import { Button } from "../../parts/Button.tsx";
import { ScreenTitle } from "../../parts/Glyph.tsx";
import { Loading } from "../../parts/Loading.tsx";
import { ErrorLine } from "../../parts/Notice.tsx";
import { Segments } from "../../parts/Segments.tsx";
import { keepToFirstButton } from "../double-click.ts";
import { PRIO, type PrioKey, type Todo } from "./order.ts";
import { ReceivedTodos } from "./received-todos.tsx";
import { RecurDeleteDialog } from "./RecurDeleteDialog.tsx";
import { SharedTags, useSharedTags } from "./SharedTags.tsx";
import { TagList } from "./TagList.tsx";
import { deleteOne, isRecurring, reorderTodo, todosUndo, toggleDone } from "./todo-changes.ts";
import { TodoBoard, type GroupBy } from "./TodoBoard.tsx";
import { TodoDashboard, type TagCount } from "./TodoDashboard.tsx";
import { NEW_TODO, TodoFormPanel } from "./TodoFormPanel.tsx";
import { TodoList, type Reorder, type StatusFilter } from "./TodoList.tsx";
import { UndoMessage } from "../../parts/UndoMessage.tsx";
import "./todos.css";

const MODES = [
  { value: "list", label: "List" },
  { value: "board", label: "Board" },
  { value: "dashboard", label: "Dashboard" },
] as const;

const GROUPINGS: { value: GroupBy; label: string }[] = [
  { value: "priority", label: "Priority" },
  { value: "tag", label: "Tag" },
  { value: "due", label: "Due date" },
];

/**
 * In the state, null means that no form is open, whereas a form whose editing is null is for a new
 * to-do.
 */
interface OpenForm {
  editing: Document<TodoData> | null;
  /** Each opened form gets a new key, so it is a new one even while the last one slides out. */
  key: string;
}

const newForm = (editing: OpenForm["editing"]): OpenForm => ({
  editing,
  key: crypto.randomUUID(),
});

/**
 * Follows from MODES, so a new entry there widens it. The choice of view in the markup ends with
 * the dashboard, which would then be drawn for the new value too.
 */
type Mode = (typeof MODES)[number]["value"];

/**
 * startsNew counts only when the component mounts, because it is read in the initialiser of the
 * form's state. A later change of the prop opens nothing.
 */
export function TodosView({ startsNew = false }: { startsNew?: boolean }) {
  const { docs, loaded, error: readError } = useDocHeads<TodoData>(TODO_TYPE);
  const received = useSharedWithMe();
  const isWorkspaceShared = useWorkspaceShared();
  const sharedTags = useSharedTags();
  const tagStore = useTagOrder();
  /** The order after a drag. It applies until another order is stored. */
  const [dropped, setDropped] = useState<{ order: string[]; over: string } | null>(null);
  // Joined into one text, so that two orders are compared by their content and not by the identity
  // of their arrays.
  const storedOrder = tagStore.saved.join("\n");
  // Setting state while rendering makes React render again at once. The condition ends this, as
  // dropped is null the next time.
  if (dropped && dropped.over !== storedOrder) setDropped(null);
  const savedOrder = dropped?.order ?? tagStore.saved;
  const todayKey = localDateKey(useMinuteTick());
  const [mode, setMode] = useState<Mode>("list");
  const [status, setStatus] = useState<StatusFilter>("all");
  const [groupBy, setGroupBy] = useState<GroupBy>("priority");
  const [priority, setPriority] = useState<PrioKey | null>(null);
  // The tag as it was clicked. What filters is the checked value further down, so a tag that
  // vanishes and returns is in force again.
  const [chosenTag, setTag] = useState<string | null>(null);
  const [form, setForm] = useState<OpenForm | null>(() => (startsNew ? newForm(null) : null));
  const hasDraft = useHasDraft(NEW_TODO);
  const opening = useLatestOnly();
  const [deleting, setDeleting] = useState<Todo | null>(null);
  // When the form closes, it gives the focus back. A dialog that opened earlier would then lose it.
  const isFormGone = useDeferredValue(form === null);
  const [error, setError] = useState<string | null>(null);
  const fail = (failure: unknown) => setError(errorText(failure));

  const { open, done, tags, tagOrder } = useMemo(() => {
    const open = docs.filter(isOpen);
    // Tags of completed to-dos are entered too, so a tag stays in the list when nothing open has
    // it. With "home" on two open to-dos and "work" on a completed one, the counts are home 2 and
    // work 0.
    const counts = new Map(
      docs.flatMap((todo) => todo.tags.map((tag): [string, number] => [tag, 0])),
    );
    // The lookup can't miss: open is a part of docs, so each of its tags was entered with 0 above.
    for (const tag of open.flatMap((todo) => todo.tags)) counts.set(tag, counts.get(tag)! + 1);
    const tags = [...counts]
      .map(([tag, count]): TagCount => ({ tag, count, color: tagColor(tag) }))
      .sort((a, b) => b.count - a.count || a.tag.localeCompare(b.tag));
    const done = docs.filter((todo) => !isOpen(todo));
    return { open, done, tags, tagOrder: orderedTags(savedOrder, counts.keys()) };
  }, [docs, savedOrder]);
  // The tag no longer exists if its last to-do was deleted.
  const tag = chosenTag !== null && tagOrder.includes(chosenTag) ? chosenTag : null;
  const filtered = useMemo(() => {
    // A filter that is null lets everything pass, and if both are set, both must fit. The undo
    // message asks the same function, so it agrees with the list on what is visible.
    const passes = ({ data, tags }: Pick<Document, "data" | "tags">) =>
      (!priority || data.priority === priority) && (!tag || tags.includes(tag));
    return {
      passes,
      todos: docs.filter(passes),
      open: open.filter(passes),
      done: done.filter(passes),
    };
  }, [docs, open, done, priority, tag]);

  // A document still being fetched for an earlier click must not replace the form opened now, so
  // that request is given up first.
  const openForm = (editing: Document<TodoData> | null) => {
    opening.drop();
    setForm(newForm(editing));
  };
  const actions = {
    onToggle: (todo: Todo) => void toggleDone(todo).catch(fail),
    onEdit(todo: Todo) {
      const isLatest = opening.begin();
      // The views hold only heads, but the form needs the full document. If the answer contains
      // none, nothing opens.
      assistant.docsList({ ids: [todo.id] }).then(([editing]) => {
        // The user may have begun a new to-do in the meantime.
        if (editing && isLatest()) openForm(editing as unknown as Document<TodoData>);
      }, fail);
    },
    // The form calls this as well. For a repeating to-do it only notes which one is meant, and the
    // dialog asks the rest. Any other is deleted without a question.
    onDelete(todo: Todo) {
      if (isRecurring(todo)) setDeleting(todo);
      else deleteOne(todo).catch(fail);
    },
  };
  // Because of the catch, the promise that the views get resolves even if the move failed. The
  // failure is seen only in the error line.
  const onReorder: Reorder = (id, key, shown) => reorderTodo(tagOrder, id, key, shown).catch(fail);
  const knownTags = [...new Set([...tags, ...sharedTags.shared].map((known) => known.tag))];
  const saveTagOrder = async (next: string[]) => {
    // Shows the new order while the save is still running. With a stored order of a, b and a drop
    // to b, a, the local copy applies as long as the store says a, b, and goes as soon as it says
    // anything else.
    setDropped({ order: next, over: storedOrder });
    await tagStore.save(next);
    // Reached only if the save succeeded. tagOrder is still the one from the render in which the
    // drag ended, so reverting stores the order from before it.
    todosUndo.push({ label: "Reordered tags", revert: () => tagStore.save(tagOrder) });
  };

  // The list has the status as its key, so another status mounts a new list whose own state starts
  // afresh. On the board, dragging is off while a tag is chosen.
  return (
    <ReceivedTodos value={received}>
      <div className="todos" onClickCapture={keepToFirstButton}>
        <UndoMessage
          of={["todo"]}
          shows={(todo) =>
            filtered.passes(todo) && (status === "all" || isOpen(todo) === (status === "open"))
          }
        />
        <aside className="planning-side" aria-label="Filters">
          <ScreenTitle id="todos">To-dos</ScreenTitle>
          {mode === "list" && (
            <Choices
              title="Status"
              chosen={status}
              options={[
                { value: "all", label: "All", count: docs.length },
                { value: "open", label: "Open", count: open.length },
                { value: "done", label: "Done", count: done.length },
              ]}
              onChoose={setStatus}
            />
          )}
          {mode === "board" && (
            <Choices title="Group by" chosen={groupBy} options={GROUPINGS} onChoose={setGroupBy} />
          )}
          {mode === "list" && (
            <Choices
              title="Priority"
              chosen={priority}
              options={HIGHEST_FIRST.map((value) => ({
                value,
                ...PRIO[value],
                count: open.filter((todo) => todo.data.priority === value).length,
              }))}
              onChoose={(next) => setPriority(next === priority ? null : next)}
            />
          )}
          {tags.length > 0 && (
            <TagList
              tags={tags}
              order={tagOrder}
              chosen={tag}
              onChoose={(next) => setTag(next === tag ? null : next)}
              onOrder={(next) => saveTagOrder(next).catch(fail)}
            />
          )}
          {!isWorkspaceShared && (
            <SharedTags
              shared={sharedTags.shared}
              onChanged={sharedTags.refresh}
              todos={docs}
              knownTags={knownTags}
            />
          )}
        </aside>
        <div className="planning-main">
          <header className="buttons planning-bar">
            <Segments label="View" value={mode} options={MODES} onChange={setMode} />
            <span className="planning-count">
              {open.length} open · {done.length} done
            </span>
            <Button look="primary" onClick={() => openForm(null)}>
              {!form && hasDraft ? "Continue new to-do" : "+ New to-do"}
            </Button>
          </header>
          <ErrorLine message={error} onHide={() => setError(null)} />
          {readError && <p className="field-hint">{readError}</p>}
          {!loaded ? (
            <Loading />
          ) : mode === "list" ? (
            <TodoList
              key={status}
              todos={filtered.todos}
              {...actions}
              status={status}
              todayKey={todayKey}
              tagOrder={tagOrder}
              tagFilter={tag}
              onReorder={onReorder}
            />
          ) : mode === "board" ? (
            <TodoBoard
              open={filtered.open}
              done={filtered.done}
              {...actions}
              groupBy={groupBy}
              todayKey={todayKey}
              tagOrder={tagOrder}
              canDrag={!tag}
              onReorder={onReorder}
            />
          ) : (
            <TodoDashboard
              todos={docs}
              open={open}
              done={done}
              tags={tags}
              todayKey={todayKey}
              {...actions}
            />
          )}
        </div>
        {form && (
          <TodoFormPanel
            key={form.key}
            editing={form.editing}
            knownTags={knownTags}
            onClose={() => setForm(null)}
            onError={fail}
            onDelete={() => form.editing && actions.onDelete(form.editing)}
          />
        )}
        {deleting && isFormGone && (
          <RecurDeleteDialog
            todo={deleting}
            openCount={open.filter((todo) => seriesIdOf(todo) === seriesIdOf(deleting)).length}
            onClose={() => setDeleting(null)}
            onDelete={(remove) => {
              // The dialog closes before the deletion is finished, so a failure has to appear in
              // the screen's error line. The variable still holds the to-do of this render,
              // although the state is being cleared.
              setDeleting(null);
              remove(deleting).catch(fail);
            }}
          />
        )}
      </div>
    </ReceivedTodos>
  );
}

interface ChoicesProps<Value extends string> {
  title: string;
  /**
   * Null leaves all options unpressed, as when no priority is chosen.
   */
  chosen: Value | null;
  /**
   * A count of 0 is shown; only undefined leaves the number out.
   */
  options: readonly { value: Value; label: string; color?: string; count?: number }[];
  /**
   * Also called for the option that is already chosen. A caller that wants a second click to clear
   * the choice, as for the priority, compares the values itself.
   */
  onChoose: (value: Value) => void;
}

function Choices<Value extends string>({ title, chosen, options, onChoose }: ChoicesProps<Value>) {
  return (
    <section>
      <h2 className="group-title">{title}</h2>
      {options.map(({ value, label, color, count }) => (
        <button
          key={value}
          type="button"
          className="row side-choice"
          aria-pressed={value === chosen}
          onClick={() => onChoose(value)}
        >
          {color && <i className="status-dot" style={{ background: color }} />}
          {label}
          {count !== undefined && <small>{count}</small>}
        </button>
      ))}
    </section>
  );
}
