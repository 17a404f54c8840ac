// The assistant's tools for to-dos, which have a due date, a priority and a repeat.

import type { Document, DocumentData, SyncableStore } from "../../shared/documents.ts";
import {
  RECUR_FREQ_IDS,
  RECUR_WEEKDAY_IDS,
  recurFromInput,
  recurToInput,
} from "../../shared/repeat-input.ts";
import { isDateOnly, localDateKey, readMs, timeMs } from "../../shared/time.ts";
import {
  isOpen,
  describeRecur,
  dueDayKey,
  firstOccurrence,
  FREQS,
  normalizeRecur,
  PRIORITIES,
  recurOf,
  seriesIdOf,
  TAG_SHARE_TYPE,
  TODO_TYPE,
  withDueDay,
  type TodoData,
} from "../../shared/todos.ts";
import type { UiSource, UiToggle, UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import {
  choiceOf,
  filledText,
  isGiven,
  limitOf,
  partOf,
  referenceOf,
  tagOf,
  textOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import {
  asItWas,
  createCommonFields,
  createCommonProps,
  definePlugin,
  docRefProps,
  firstRows,
  isoDateTimeDesc,
  parseIsoDate,
  parseRangeEnd,
  resolveDoc,
  summarize,
  withChange,
} from "../tools/define-plugin.ts";
import { toldOfOthers } from "../tools/closest-titles.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import { askBeforeLoss, lossOfDocument, lossOfSeries } from "../tools/loss.ts";
import { choiceProp, listProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import {
  deleteInstance,
  deleteSeries,
  ensureNextInstance,
  nextOpenOf,
  setDone,
  unmakeNext,
} from "./todo-series.ts";

const STATUSES = ["open", "done"] as const;
const LISTED = [...STATUSES, "all"] as const;

/**
 * The stored shape, in which only status is required. Unlike repeatProp, recur holds weekdays as
 * numbers and has an anchor day, so what a model gives must pass through recurFromInput before it
 * fits here.
 */
const todoDataSchema = objectProp(["status"], {
  status: choiceProp(STATUSES),
  due: textProp(),
  priority: choiceProp(PRIORITIES),
  order: numberProp(),
  completedAt: textProp(),
  recur: objectProp(["freq"], {
    freq: choiceProp(FREQS),
    interval: numberProp(),
    weekdays: listProp(numberProp()),
    monthDay: numberProp(),
    until: textProp(),
    count: numberProp(),
    anchor: textProp(),
  }),
  seriesId: textProp(),
  seriesIndex: numberProp(),
});

const tagShareDataSchema = objectProp(["tag", "collectionId", "people"], {
  tag: textProp(),
  collectionId: textProp(),
  people: listProp(
    objectProp(["email", "role", "inviteId", "status"], {
      email: textProp(),
      role: choiceProp(["viewer", "editor"]),
      inviteId: textProp(),
      status: choiceProp(["pending", "accepted", "revoked"]),
      granteeAccount: textProp(),
    }),
  ),
});

/**
 * The repeat as a model writes it, with weekdays by name. It has no anchor because applyRepeat
 * works that out itself.
 */
const repeatProp = objectProp(["freq"], {
  freq: choiceProp(RECUR_FREQ_IDS),
  interval: numberProp(),
  weekdays: listProp(choiceProp(RECUR_WEEKDAY_IDS)),
  monthDay: numberProp(),
  until: textProp(),
  count: numberProp(),
});

const priorityProp = choiceProp(PRIORITIES);

/**
 * Status and completedAt change together in both directions, so an open to-do keeps no time of
 * completion.
 */
const TOGGLE_DONE: UiToggle = {
  isOn: { path: "data.status", equals: "done" },
  set: { "data.status": "done", "data.completedAt": "$now" },
  unset: { "data.status": "open", "data.completedAt": "$unset" },
};

/**
 * Shared by the count, the short list and the chart, so that they agree on what counts as open.
 */
const openTodos: UiSource = {
  docType: TODO_TYPE,
  where: [{ path: "data.status", op: "eq", value: "open" }],
};

/**
 * The widget shows open to-dos only, while the list of the full view has no filter and shows
 * ticked ones too. The form sets status through createDefaults because the schema requires it, and
 * its empty priority option lets a to-do go without one.
 */
const todosView: UiView = {
  id: "todos",
  docType: TODO_TYPE,
  label: "To-dos",
  icon: "☑️",
  accent: "green",
  widget: {
    components: [
      { kind: "stat", source: openTodos, label: "Open to-dos", aggregate: "count" },
      {
        kind: "list",
        source: { ...openTodos, orderBy: "data.due", limit: 3 },
        itemSummary: "{data.due|relative}",
        toggle: TOGGLE_DONE,
      },
    ],
  },
  view: {
    components: [
      {
        kind: "list",
        source: { docType: TODO_TYPE, orderBy: "data.due" },
        itemSummary: "{data.due|relative} {data.priority}",
        toggle: TOGGLE_DONE,
        onPress: "edit",
      },
      {
        kind: "chart",
        chart: "bar",
        source: openTodos,
        groupBy: "data.priority",
        groups: [...PRIORITIES],
        emptyGroup: "none",
        heading: "Open by priority",
      },
    ],
  },
  form: {
    fields: [
      { key: "title", label: "To-do", input: "text", target: "title", required: true },
      { key: "due", label: "Due", input: "datetime", target: "data" },
      {
        key: "priority",
        label: "Priority",
        input: "select",
        target: "data",
        options: ["", ...PRIORITIES],
      },
    ],
    createDefaults: { status: "open" },
  },
};

/** Open to-dos of this title, on the same day or without one: many days may have the same to do. */
function openLike(store: SyncableStore, title: string, due: string | undefined): Document[] {
  // Anything but a string counts as having no day, which the comparison below treats as a match
  // for every day.
  const dayOf = (time: unknown) => (typeof time === "string" ? dueDayKey(time) : undefined);
  return store.list({ type: TODO_TYPE, title }).filter((todo) => {
    // For a new to-do on 1 May, an open one at 09:00 on 1 May matches, and so does one without a
    // date, but one on 2 May does not. If the new one has no date, each open to-do of that title
    // matches.
    const days = [dayOf(todo.data.due), dayOf(due)];
    return isOpen(todo) && (days[0] === days[1] || days.includes(undefined));
  });
}

/**
 * The answer of every to-do tool is built from this. An empty due or priority is left undefined,
 * and the repeat is turned back into the form the tools accept, so a model can send it again as it
 * stands.
 */
function todoSummary(todo: Document) {
  const { status, due, priority } = todo.data as TodoData;
  const recur = recurOf(todo.data);
  return summarize(todo, {
    status,
    due: due || undefined,
    priority: priority || undefined,
    repeat: recur && recurToInput(recur),
  });
}

/** To-dos without a due date come last. */
function dueMs({ data }: Document): number {
  // Two to-dos without a date must compare as equal: MAX_VALUE minus itself is 0, whereas Infinity
  // minus itself would be NaN and upset the sort.
  return readMs(data.due) ?? Number.MAX_VALUE;
}

/** Weak models repeat a call, and then the title would mean the next to-do of the series. */
function checkIsDue(todo: Document, { id }: ToolArguments, { inChat }: ToolContext): void {
  // Suppose "Bins" is ticked and the next one of its series is made in the same chat. A second
  // call by title would then find that next one, whose seriesIndex is 1 and which is newer than
  // inChat.since, so it is refused. The first of a series has index 0 and passes, as does a to-do
  // without a series. An explicit id also passes, because it leaves no doubt about which one is
  // meant.
  const { title, data, createdAt } = todo;
  const hasJustComeUp = data.seriesIndex && inChat?.since && createdAt > inChat.since;
  if (!hasJustComeUp || filledText(id)) return;
  throw new PluginError(`not done again: "${title}" is settled until ${String(data.due)}`);
}

/** The stored repeat in words, so that the model reports what was really saved. */
function repeatsOf(todo: Pick<Document, "data">): string {
  const recur = recurOf(todo.data);
  return recur ? describeRecur(recur) : "does not repeat";
}

// The due date moves to the first day of the repeat: "every Monday" on a Wednesday's to-do begins
// on the Monday after. The caller sets the series id.
function applyRepeat(data: TodoData, repeat: unknown): void {
  // The rule is counted from the day the to-do is due, or from today if it has no due date.
  const startDay = data.due ? dueDayKey(data.due) : localDateKey();
  const rule = recurFromInput(repeat, startDay);
  // No rule means that the repeat ends. The three fields go together, so that a single to-do does
  // not still count as part of a series.
  if (!rule) {
    delete data.recur;
    delete data.seriesId;
    delete data.seriesIndex;
    return;
  }
  // For a to-do due on Wednesday 2024-05-01 with a weekly repeat on Mondays, this is 2024-05-06.
  // There is no first day if, for example, until lies before it, and the call then fails before
  // data is changed.
  const firstDay = firstOccurrence(rule, startDay);
  if (!firstDay) {
    throw new PluginError("that repeat rule has no occurrences — check repeat.until");
  }
  // The anchor is the first real occurrence and not the start day, so rule and due date begin on
  // the same day.
  data.recur = normalizeRecur({ ...rule, anchor: firstDay }, firstDay);
  // A due time keeps its time of day and only moves to the new day; without one, the to-do gets
  // the bare date.
  data.due = data.due ? withDueDay(data.due, firstDay) : firstDay;
  // A to-do that is already in a series keeps its place there when its rule changes; a new series
  // starts at 0.
  data.seriesIndex ??= 0;
}

export const todosPlugin = definePlugin(
  {
    id: "todos",
    name: "To-dos",
    version: "0.1.0",
    description: "Tasks with status, due date, priority",
  },
  [
    { type: TODO_TYPE, description: "A todo item.", dataSchema: todoDataSchema },
    {
      type: TAG_SHARE_TYPE,
      description:
        "The share configuration of one shared tag, one per space and tag. Written by the sharing service, not by an agent tool.",
      dataSchema: tagShareDataSchema,
    },
  ],
  [
    {
      name: "todo_add",
      description:
        "Add a task, with a day or time if it has one. To-dos make NO sound: a reminder at a time is a timer_start, alarm_create or job_schedule.",
      properties: {
        title: textProp(),
        due: textProp(isoDateTimeDesc),
        priority: priorityProp,
        notes: textProp(),
        repeat: {
          ...repeatProp,
          description:
            'Only for what comes again and again. Every other Monday: {"freq":"weekly","interval":2,"weekdays":["mon"]}. Each 1st: {"freq":"monthly","monthDay":1}; 31 is the last day. until and count only if the user gave an end.',
        },
        ...createCommonProps,
      },
      required: ["title"],
      mayLose: true,
      // All input is read and checked before the first write, so a refused date, priority or
      // repeat leaves nothing behind.
      run(input, { store }) {
        const title = filledText(input.title);
        if (!title) throw new PluginError("a to-do needs a title");
        const due = filledText(input.due);
        const priority = choiceOf(input.priority, PRIORITIES, "priority");
        const data: TodoData = { status: "open" };
        if (due) data.due = parseIsoDate(due, "due");
        if (priority) data.priority = priority;
        if (isGiven(input.repeat)) applyRepeat(data, input.repeat);

        const body = textOf(input.notes);
        const common = createCommonFields(input);
        // This must run before the create, or the new to-do would be found as its own double. It
        // uses data.due and not the input, because applyRepeat may have moved the day.
        const others = toldOfOthers(openLike(store, title, data.due));
        const todo = store.create({ type: TODO_TYPE, title, body, data, ...common });
        if (!data.recur) return { ...todoSummary(todo), ...others };
        // A series is named after the id of its first to-do, which exists only once that is
        // stored. This is why a repeating to-do takes a second write.
        const first = store.update(todo.id, { data: { ...data, seriesId: todo.id } });
        return { ...todoSummary(first), repeats: repeatsOf(first), ...others };
      },
    },
    {
      name: "todo_list",
      description: "List to-dos, the next due first.",
      properties: {
        status: choiceProp(LISTED, "Default open"),
        tag: textProp(),
        due_before: textProp("Only those due by then, that day included"),
        limit: numberProp("Default 50"),
      },
      run(input, { store }) {
        const status = choiceOf(input.status, LISTED, "status") ?? "open";
        const dueBefore = filledText(input.due_before);
        // The end of the range is exclusive: a bare day is read as its end, so that to-dos due on
        // that day still pass the filter below.
        const beforeMs = dueBefore ? parseRangeEnd(dueBefore, "due_before") : undefined;
        const todos = store
          .list({ type: TODO_TYPE, tag: tagOf(input.tag) })
          .filter((todo) => status === "all" || isOpen(todo) === (status === "open"))
          .filter(({ data }) => beforeMs === undefined || timeMs(data.due) < beforeMs);
        // Only open to-dos are sorted by due date; the other lists keep the order of the store.
        // Sorting has to come before the limit, which would otherwise cut off some that are due
        // soonest.
        if (status === "open") todos.sort((a, b) => dueMs(a) - dueMs(b));
        const { rows, more } = firstRows(todos, limitOf(input.limit, 50));
        return { todos: rows.map(todoSummary), ...more };
      },
    },
    {
      name: "todo_complete",
      description: "Tick a to-do that the user has done, or mentions as done.",
      properties: docRefProps,
      mayLose: true,
      run(input, { store }, call) {
        const todo = resolveDoc(store, TODO_TYPE, partOf(input, call), "todo", isOpen);
        // This stands before the write, so a repeated call cannot tick the next to-do as well.
        checkIsDue(todo, input, call);
        const done = setDone(store, todo, true);
        // The document read earlier still shows the state before, so the answer can tell old from
        // new.
        const change = withChange(todoSummary(todo), todoSummary(done));
        return { ...change, ...nextDue(nextOpenOf(store, done)) };
      },
    },
    {
      name: "todo_update",
      description: "Change a to-do, or reopen it with status open.",
      properties: {
        ...docRefProps,
        new_title: textProp(),
        due: textProp("A date alone keeps the time of day; empty clears both"),
        priority: priorityProp,
        status: choiceProp(STATUSES),
        repeat: { ...repeatProp, description: 'As in todo_add; freq "none" ends it' },
      },
      mayLose: true,
      run(input, { store }, call) {
        const status = choiceOf(input.status, STATUSES, "status");
        // A to-do to be reopened is usually ticked already, so for status open the search is not
        // steered towards open ones.
        const meant = status === "open" ? undefined : isOpen;
        const todo = resolveDoc(store, TODO_TYPE, partOf(input, call), "todo", meant);
        if (status === "done") checkIsDue(todo, input, call);
        // A copy, because the original is compared with the result further down to see whether the
        // status really changed.
        const data = { ...todo.data } as TodoData;

        const due = textOf(input.due);
        // An empty due removes the date, while a due that was left out changes nothing.
        if (due === "") delete data.due;
        else if (due !== undefined) {
          // With a to-do due on 1 May at 15:00, "2024-05-02" gives 2 May at 15:00, while a value
          // with its own time replaces the old one completely.
          const time = parseIsoDate(due, "due");
          // "Tomorrow instead" keeps the time of day.
          data.due = data.due && isDateOnly(time) ? withDueDay(data.due, time) : time;
        }

        const priority = choiceOf(input.priority, PRIORITIES, "priority");
        if (priority) data.priority = priority;

        if (status) data.status = status;
        if (status === "open") delete data.completedAt;
        // Ticking what is already ticked keeps the first time of completion.
        if (status === "done" && isOpen(todo)) data.completedAt = new Date().toISOString();

        const repeatGiven = isGiven(input.repeat);
        // This comes after the due date has been changed, since the new rule is counted from that
        // day.
        if (repeatGiven) applyRepeat(data, input.repeat);
        // A to-do that starts to repeat becomes the first of its own series; one that has a series
        // id keeps it, so its ties to the others hold.
        if (repeatGiven && data.recur) data.seriesId ??= todo.id;

        const title = filledText(input.new_title);
        const updated = store.update(todo.id, { data, title });
        // The old state decides here and the updated document is passed on. Only a real change of
        // status makes or takes back the next to-do; saying done twice adds nothing.
        if (status === "done" && todo.data.status !== "done") ensureNextInstance(store, updated);
        if (status === "open" && !isOpen(todo)) unmakeNext(store, updated);
        // A new date on a ticked to-do would look like a success although nothing comes up again,
        // so the answer carries a note.
        const isStillDone = !status && !isOpen(updated);
        return {
          ...withChange(todoSummary(todo), todoSummary(updated)),
          // "Sorry, it's Wednesdays" may have moved only this one: the rule keeps its own day.
          ...((repeatGiven || (due && recurOf(data))) && { repeats: repeatsOf(updated) }),
          ...(isStillDone && {
            note: "It is ticked, so it will NOT come up. todo_update with status open reopens it.",
          }),
        };
      },
    },
    {
      name: "todo_delete",
      description: "Delete a to-do without having done it.",
      properties: {
        ...docRefProps,
        scope: choiceProp(
          ["occurrence", "series"],
          "Of one that repeats: occurrence (default) goes on to its next day",
        ),
      },
      mayLose: true,
      run(input, { store }, call) {
        const todo = resolveDoc(store, TODO_TYPE, referenceOf(input), "todo", isOpen);
        const seriesId = seriesIdOf(todo);
        // The scope series counts only for a to-do that has a series id; any other is deleted as a
        // single one.
        if (seriesId !== undefined && filledText(input.scope) === "series") {
          // The question comes before the deletion here and below, so nothing is lost if it stops
          // the call.
          askBeforeLoss(call, lossOfSeries("Delete", todo));
          const { deleted, kept } = deleteSeries(store, seriesId);
          const was = asItWas(todoSummary(todo), todo);
          return { deleted, kept_completed: kept, series: true, ...was };
        }
        // Deleting one occurrence also brings up the next, so a repeated call by title could
        // remove day after day. Deleting the whole series has no such next one and skips this
        // check.
        checkIsDue(todo, input, call);
        askBeforeLoss(call, lossOfDocument(todo));
        const was = asItWas(todoSummary(todo), todo);
        return { deleted: 1, ...was, ...nextDue(deleteInstance(store, todo)) };
      },
    },
  ],
  { views: [todosView] },
);

/**
 * An empty object adds no field when spread into an answer, so next_due appears only if there is a
 * next to-do with a date.
 */
function nextDue(next: Document | undefined): DocumentData {
  return next?.data.due ? { next_due: next.data.due } : {};
}
