/*
 * Calls the to-do tools by name and checks both what they answer and what the store holds
 * afterwards. Each test opens its own tools, and the checks on whole lists and totals count on a
 * store that starts without to-dos. Ids returned by one call feed the next, so the order of calls
 * within a test matters. Two tests also run the recurring listener on the same store, where a
 * completion made through a tool must still lead to a single next instance.
 */
import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { startRecurringTodos } from "./todo-series.ts";

// In the far future, so that today never comes after a due date.
const everyMonday = { freq: "weekly", weekdays: ["mon"] };

test("what is due first is listed first, and told apart from all there is", async () => {
  const { call } = await openTools();
  await call("todo_add", { title: "Passport", due: "2098-01-02" });
  await call("todo_add", { title: "Someday" });
  // Added out of order, so that a list in order of creation would fail.
  for (const day of ["05", "03", "04"])
    await call("todo_add", { title: day, due: `2098-01-${day}` });
  // One less than the five to-dos. "Someday" has no due date, sorts last and is the one cut off.
  const { todos, ...more } = await call("todo_list", { limit: 4 });
  expect(todos.map(({ title }: { title: string }) => title)).toEqual([
    "Passport",
    "03",
    "04",
    "05",
  ]);
  // `more` is the whole answer except the to-dos, so any further field would fail here too.
  expect(more).toEqual({ truncated: true, total: 5 });
  // When everything fits, the key is absent rather than false.
  expect(await call("todo_list")).not.toHaveProperty("truncated");
});

test("whoever adds what is to do already that day is told of it", async () => {
  const { call } = await openTools();
  const { id, note: first } = await call("todo_add", { title: "Call Weber" });
  const { note } = await call("todo_add", { title: "Call Weber", due: "2098-01-02" });
  await call("todo_delete", { id });
  const { note: later } = await call("todo_add", { title: "Call Weber", due: "2098-01-03" });
  // The second add is told of the first, which is open and has no day. Once that one is deleted,
  // the to-do left is due on 01-02, and the same title on 01-03 is no repetition.
  expect([first, note, later]).toEqual([undefined, expect.stringContaining(id), undefined]);
});

test("a repeating to-do that was not done after all is there once, and can be done again", async () => {
  const { call } = await openTools();
  const { id } = await call("todo_add", { title: "Bins", due: "2098-01-06", repeat: everyMonday });
  await call("todo_complete", { id });
  await call("todo_update", { id, status: "open" });
  // An array in toMatchObject must match in length too, so this also proves that the instance for
  // 01-13 is gone.
  expect((await call("todo_list")).todos).toMatchObject([{ id }]);
  // Taking back the next instance must not use up its day: the second completion gets 01-13 again,
  // not 01-20.
  expect(await call("todo_complete", { id })).toMatchObject({ next_due: "2098-01-13" });
});

test("a repeating to-do starts on its rule's first day and comes back once", async () => {
  const { call, store } = await openTools();
  // From here on, each completion is seen by the listener as well as by the tool that makes it.
  const stop = startRecurringTodos(store);
  const first = await call("todo_add", {
    title: "Bins",
    due: "2098-01-01",
    priority: "high",
    tags: ["Home"],
    repeat: everyMonday,
  });
  // 01-01 is not a Monday, so the due date moves on to the first one, which also becomes the
  // anchor of the rule.
  expect(first).toMatchObject({ due: "2098-01-06", repeats: "Weekly on Mon", repeat: everyMonday });
  // The first instance lends its own id to the series. That is how isUntouched tells it from
  // instances created automatically.
  expect(store.get(first.id)?.data).toMatchObject({
    seriesId: first.id,
    seriesIndex: 0,
    recur: { anchor: "2098-01-06" },
  });

  const done = await call("todo_complete", { title: "bins" });
  expect(done).toMatchObject({ status: "done", next_due: "2098-01-13" });
  // Completing it again finds the instance that exists already and reports the same day.
  expect(await call("todo_complete", { id: first.id })).toMatchObject({ next_due: "2098-01-13" });
  // The id is made of the series id and the day, so whoever creates this instance arrives at the
  // same document.
  const next = store.get(`${first.id}:2098-01-13`);
  expect(next).toMatchObject({
    title: "Bins",
    tags: ["home"],
    data: { status: "open", due: "2098-01-13", priority: "high", seriesIndex: 1 },
  });
  expect(store.list({ type: "todo" }).length).toBe(2);

  // Deleting an open instance skips it, so the series moves on by a week.
  expect(await call("todo_delete", { id: next?.id })).toMatchObject({
    deleted: 1,
    next_due: "2098-01-20",
  });
  // The open instance of 01-20 is deleted, and the completed first one is kept. The one of 01-13
  // went before and is not counted.
  expect(await call("todo_delete", { id: first.id, scope: "series" })).toMatchObject({
    deleted: 1,
    kept_completed: 1,
    series: true,
  });
  // What tied it to the series is gone: recur, seriesId and seriesIndex. The rest of its data
  // stays.
  expect(Object.keys(store.get(first.id)?.data ?? {}).sort()).toEqual([
    "completedAt",
    "due",
    "priority",
    "status",
  ]);
  stop();
});

test("an instance moved to an earlier day still has a next one, done or deleted", async () => {
  const { call, store } = await openTools();
  await call("todo_add", { title: "Bins", due: "2098-01-06", repeat: everyMonday });
  expect(await call("todo_update", { title: "Bins", due: "2098-01-04" })).toMatchObject({
    repeats: expect.stringContaining("Mon"),
  });
  // Always by title: completed to-dos keep theirs.
  expect(await call("todo_complete", { title: "Bins" })).toMatchObject({ next_due: "2098-01-13" });
  // An empty new title changes nothing, as the next call still finds "Bins".
  await call("todo_update", { title: "Bins", new_title: "", due: "2098-01-10" });
  expect(await call("todo_complete", { title: "Bins" })).toMatchObject({ next_due: "2098-01-20" });
  await call("todo_update", { title: "Bins", due: "2098-01-14" });
  expect(await call("todo_delete", { title: "Bins" })).toMatchObject({ next_due: "2098-01-27" });
  // Moved back by weeks, the to-do repeats from there, but skips the days on which it was already
  // done.
  await call("todo_update", { title: "Bins", due: "2098-01-05" });
  // Of the Mondays after 01-05, the first two are used up. The instance of 01-20 was deleted, not
  // done, so that day is free again.
  expect(await call("todo_complete", { title: "Bins" })).toMatchObject({ next_due: "2098-01-20" });
  const open = store.list({ type: "todo" }).filter(({ data }) => data.status === "open");
  // The index grows with each instance, even when the day goes back: 0 to 3 were completed or
  // deleted before.
  expect(open).toMatchObject([{ title: "Bins", data: { due: "2098-01-20", seriesIndex: 4 } }]);
});

test("a series that has ended stays ended, whatever happens to its history", async () => {
  const { call, store } = await openTools();
  const stop = startRecurringTodos(store);
  const repeat = { ...everyMonday, count: 2 };
  const { id } = await call("todo_add", { title: "Course", due: "2098-01-06", repeat });
  await call("todo_complete", { id });
  const last = `${id}:2098-01-13`;
  // With a count of 2, the second instance is the last.
  expect(await call("todo_complete", { id: last })).not.toHaveProperty("next_due");

  // The first instance is done already, so none of these writes completes it anew. A series is
  // continued by the step from open to done, not by a write that finds it done.
  await call("todo_update", { id, new_title: "Course, part 1" });
  await call("todo_complete", { id });
  await call("todo_update", { id, status: "done" });
  await call("todo_delete", { id });
  expect(store.list({ type: "todo" }).map((todo) => todo.id)).toEqual([last]);
  stop();
});

test("an update combines a new due with a new rule, and clears what it is told to", async () => {
  const { call, store } = await openTools();
  const { id } = await call("todo_add", { title: "Call", priority: "low", notes: "by phone" });
  const updated = await call("todo_update", { id, due: "2098-01-01T09:30", repeat: everyMonday });
  expect(updated).toMatchObject({ repeats: "Weekly on Mon", priority: "low" });
  // The day moves to the rule's Monday, but the time of day is kept.
  expect(updated.due).toMatch(/^2098-01-06T09:30:00/);

  // Null leaves the repeat as it is. Removing it takes the frequency "none", as below.
  expect(await call("todo_update", { id, status: "done", repeat: null })).toMatchObject({
    repeat: everyMonday,
  });
  // Screens use this time to count what was done today.
  expect(store.get(id)?.data.completedAt).toBeTypeOf("string");
  const stopped = await call("todo_update", {
    id,
    status: "open",
    due: "",
    repeat: { freq: "none" },
  });
  expect(stopped).toMatchObject({ repeats: "does not repeat" });
  // toEqual treats a key holding undefined as missing, so this holds whether completedAt was
  // removed or just emptied.
  expect(store.get(id)?.data).toEqual({ status: "open", priority: "low" });
  expect(store.get(id)?.body).toBe("by phone");
});

test("to-dos are listed by status, tag and due time", async () => {
  const { call } = await openTools();
  await call("todo_add", { title: "Ninth", due: "2024-01-09T23:00", tags: ["work"] });
  await call("todo_add", { title: "Tenth", due: "2024-01-10" });
  await call("todo_add", { title: "Some day" });
  await call("todo_complete", { title: "Tenth" });
  const titles = async (args: object = {}) =>
    (await call("todo_list", args)).todos.map(({ title }: { title: string }) => title);
  expect(await titles()).toEqual(["Ninth", "Some day"]);
  // With completed ones included, "Tenth" comes first although "Ninth" is due a day earlier.
  expect(await titles({ status: "all", limit: 1 })).toEqual(["Tenth"]);
  // The limit includes its whole day: 23:00 on 01-09 still counts. A to-do without a due date is
  // left out.
  expect(await titles({ status: "all", due_before: "2024-01-09" })).toEqual(["Ninth"]);
  expect(await titles({ tag: "Work" })).toEqual(["Ninth"]);
});

test("a to-do that a script made without a status is open, as on the screen", async () => {
  const { store, call } = await openTools();
  // No data at all, so the default list has to treat a missing status as open.
  store.create({ type: "todo", title: "Water plants" });
  expect(await call("todo_list", {})).toMatchObject({ todos: [{ title: "Water plants" }] });
});

test("arguments that cannot be meant are refused", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("todo_add", { title: "Pay" });
  // Each row holds a tool, its arguments and a part of the expected message. "High" is refused
  // because priorities, unlike titles and tags, must match in case.
  const refusals: [string, object, string][] = [
    ["todo_add", { title: "X", priority: "High" }, "priority must be one of low|medium|high"],
    ["todo_add", { title: "X", due: "soon" }, 'due must be an ISO-8601 date/datetime, got "soon"'],
    ["todo_add", { title: "X", repeat: { freq: "hourly" } }, "repeat.freq must be one of"],
    ["todo_add", {}, "a to-do needs a title"],
    ["todo_update", { id, status: "completed" }, "status must be one of open|done"],
    ["todo_list", { status: "completed" }, "status must be one of open|done|all"],
    ["todo_complete", { title: "Play" }, 'no todo titled "Play"'],
  ];
  for (const [tool, args, message] of refusals) {
    expect(await refusal(tool, args)).toContain(message);
  }
  // A refused call must leave nothing behind: no half-made to-do, and no change to "Pay".
  expect(store.list({ type: "todo" }).map((todo) => todo.data)).toEqual([{ status: "open" }]);
});

test("a to-do that is ticked says so when it is given another day", async () => {
  const { call } = await openTools();
  const { id } = await call("todo_add", { title: "Pay the bill" });
  await call("todo_complete", { id });
  const change = { id, due: "2027-02-26" };
  expect((await call("todo_update", change)).note).toContain("NOT come up");
  // The same change, but it also reopens the to-do, so there is nothing to warn of.
  expect(await call("todo_update", { ...change, status: "open" })).not.toHaveProperty("note");
});
