/*
 * Lists open to-dos on a Home card and lets the user tick them there. The documents pass through
 * `useRowsInPlace`, are sorted by tag order and time, and are cut to the number of rows that fit.
 * Each row shows its new state at once and takes it back if the write fails, with the error shown
 * below the list. The measured width of the body decides how many tags a row has space for.
 */
import { useMemo, useRef, useState } from "react";
import type { Document } from "../../shared/documents.ts";
import { textOf } from "../../shared/json.ts";
import { isOpen, type TodoData } from "../../shared/todos.ts";
import { errorText } from "../lib/error-text.ts";
import { orderedTags, tagAbbrev, tagColor, useTagOrder } from "../lib/tags.ts";
import { dueLabel } from "../lib/time-labels.ts";
import { useDocs } from "../lib/use-docs.ts";
import { midnight } from "./agenda.ts";
import { HomeCard, noteFor, type FirstStep } from "./HomeCard.tsx";
import { sharedByText, useSharedWithMe } from "../account/people/shared-items.ts";
import { isReadOnlyIn, VIEW_ONLY } from "../planning/todos/received-todos.tsx";
import { dueMs } from "../planning/todos/order.ts";
import { Failure } from "../parts/Notice.tsx";
import { SharedMark } from "../parts/SharedMark.tsx";
import { skipSecondPress } from "../planning/double-click.ts";
import { useRowsInPlace } from "../planning/todos/rows-in-place.ts";
import { toggleDone } from "../planning/todos/todo-changes.ts";
import { homeTodoOrder } from "./todo-order.ts";
import { useRowsThatFit, useWidth } from "./use-rows-that-fit.ts";

type Todo = Document<TodoData>;

const USUAL_ROWS = 6;
/**
 * The most tag badges a row shows, however wide it is.
 */
const ROW_TAGS = 3;
/**
 * An estimate for all letters, which spares measuring the text of each row.
 */
const LETTER_PX = 7;

interface TodayTasksProps {
  nowMs: number;
  onOpen: (() => void) | undefined;
  firstStep: FirstStep | undefined;
}

export function TodayTasks({ nowMs, onOpen, firstStep }: TodayTasksProps) {
  const read = useDocs<TodoData>("todo");
  const { docs } = read;
  const inPlace = useRowsInPlace(docs);
  const { saved } = useTagOrder();
  const [error, setError] = useState<string | null>(null);
  const fail = (failure: unknown) => setError(errorText(failure));
  const received = useSharedWithMe();
  const body = useRef<HTMLDivElement>(null);

  // Joined into text so that `useMemo` compares the tags by value and not by array.
  const savedTags = saved.join("\n");
  // Sorting several years takes a while, so it isn't repeated for every change of the width.
  const open = useMemo(() => {
    const tagOrder = orderedTags(
      savedTags.split("\n"),
      docs.flatMap((todo) => todo.tags),
    );
    // `toSorted` returns a new array, so the list owned by `useRowsInPlace` keeps its order. The
    // minute is a dependency, as the order depends on the time.
    return inPlace.open.toSorted(homeTodoOrder(tagOrder, nowMs));
  }, [docs, inPlace.open, savedTags, nowMs]);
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
      <div {...inPlace.area}>
        {open.slice(0, rows).map((todo) => (
          <TodoRow
            key={todo.id}
            todo={todo}
            nowMs={nowMs}
            width={width}
            isReadOnly={isReadOnlyIn(received, todo.id)}
            sharedBy={sharedByText(received, todo.id)}
            onError={fail}
          />
        ))}
      </div>
      <Failure text={error} />
    </HomeCard>
  );
}

interface TodoRowProps {
  todo: Todo;
  nowMs: number;
  width: number;
  isReadOnly: boolean;
  sharedBy: string | undefined;
  onError: (failure: unknown) => void;
}

function TodoRow({ todo, nowMs, width, isReadOnly, sharedBy, onError }: TodoRowProps) {
  // The stored value may not be text, so the label below is made from this checked one.
  const due = textOf(todo.data.due);
  /** The to-do when its box was clicked. The box changes before the host has answered. */
  const [pressed, setPressed] = useState<Todo | null>(null);
  // A press flips the stored state. An open to-do gives true === false, so unticked; once pressed,
  // true === true, so ticked. When a new document object arrives, `pressed` no longer matches and
  // the box follows the document again.
  const isDone = isOpen(todo) === (pressed === todo);
  const soon = dueMs(todo) < midnight(nowMs, 1);
  const toggle = () => {
    // Until the document is replaced or the write fails, further presses are ignored, so one
    // document is written once.
    if (pressed === todo) return;
    setPressed(todo);
    toggleDone(todo).catch((failure: unknown) => {
      // Puts the box back to what is stored.
      setPressed(null);
      onError(failure);
    });
  };
  return (
    <label
      data-row
      className={isDone ? "row home-row todo-row done" : "row home-row todo-row"}
      onClickCapture={skipSecondPress}
    >
      <input
        type="checkbox"
        checked={isDone}
        disabled={isReadOnly}
        title={isReadOnly ? VIEW_ONLY : undefined}
        onChange={toggle}
      />
      <span className="home-row-title ellipsis">{todo.title}</span>
      {sharedBy && <SharedMark label={sharedBy} />}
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

/** Until the title has half of the row, the tags make room for it. */
function tagsThatFit(title: string, due: string, rowWidth: number): number {
  // A width of 0 gives nothing to reckon with, so the full number is allowed.
  if (!rowWidth) return ROW_TAGS;
  // A row of 300 px with “Today” as its due label leaves 300 − 50 − (9 + 35) = 206.
  const room = rowWidth - 50 - (due ? 9 + due.length * LETTER_PX : 0);
  // A title of 30 letters would take 210 px but is counted with half the room, 103.
  const titleWidth = Math.min(title.length * LETTER_PX, room / 2);
  // Here (206 − 103 − 18) / 37 is about 2.3, so two badges fit. Even if the result is 0 or
  // negative, one is shown.
  return Math.max(1, Math.min(ROW_TAGS, Math.floor((room - titleWidth - 18) / 37)));
}

/**
 * Tags beyond `shown` are only counted: five tags with two shown end in “+3”. The tag itself is
 * the React key, so a to-do's tags need to be distinct.
 */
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
