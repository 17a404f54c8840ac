/*
 * Checks that the tools cope with stored documents whose data has the wrong shape. The first test
 * writes malformed documents straight into the store and then lists each type through its tool;
 * the second completes a repeating to-do whose due day is the last four-digit one or no date at
 * all.
 */
import { expect, test } from "vitest";
import type { DocumentData } from "../../shared/documents.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { alarmPlugin } from "./alarms.ts";

test("lists, jobs, alarms and to-dos that a script wrote badly are still listed with the others", async () => {
  const { call, store } = await openTools([alarmPlugin()]);
  const add = (type: string, data: DocumentData) => store.create({ type, title: "Odd", data });
  add("list", { items: [null, { done: true }, { text: "Milk", done: false }, "Eggs"] });
  add("job", { status: "scheduled", prompt: "Plan" });
  add("alarm", { status: "enabled", hour: 7, days: "Monday" });
  add("todo", { status: "open", recur: { freq: "weekly", weekdays: "mon" } });

  // Null is dropped and the bare string counts as an open item, so three are left; one of them is
  // done, and 3 - 1 = 2 remain.
  expect((await call("list_list")).lists).toMatchObject([{ total: 3, remaining: 2 }]);
  const added = await call("list_add", { title: "Odd", items: ["milk", "Tea"] });
  // "milk" matches "Milk" despite its case and isn't added again. The item without text reads as
  // an empty string.
  expect(added.items.map(({ text }: { text: string }) => text)).toEqual([
    "",
    "Milk",
    "Eggs",
    "Tea",
  ]);
  expect((await call("job_list", { due_only: true })).jobs).toEqual([]);
  expect((await call("alarm_list")).alarms).toHaveLength(1);
  expect((await call("todo_list")).todos).toMatchObject([{ repeat: { freq: "weekly" } }]);
});

test.each(["9999-12-31", "soon"])("a repeating to-do due %j can be completed", async (due) => {
  const { call, store } = await openTools();
  const recur = { freq: "daily", anchor: "2024-01-01" };
  const data = { status: "open", due, recur, seriesId: "s", seriesIndex: 1 };
  const { id } = store.create({ id: "s:2024-01-01", type: "todo", title: "Odd", data });
  expect(await call("todo_complete", { id })).toMatchObject({ status: "done" });
});
