// Many models fill in every argument of a tool, with an empty text, a zero or an empty list for
// what they don't mean. Taken literally, that would clear fields and move notes.

import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { ToolRegistry } from "../tools/tool-registry.ts";
import { alarmPlugin } from "./alarms.ts";
import { spotlightPlugin } from "./spotlight.ts";
import { timerPlugin } from "./timers.ts";

// Only Date is faked, so promises and real timers still run while "now" stays at noon on 1 January
// 2027, local time. The dates in the cases below all lie after it. The void matters because a
// hook's return value can be taken for a cleanup function.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-01-01T12:00") }));
afterEach(() => void vi.useRealTimers());

/**
 * Keyed by the type that a schema gives a field. A type without an entry, such as boolean, gets
 * undefined, which counts as not given.
 */
const EMPTY: Record<string, unknown> = {
  string: "",
  number: 0,
  integer: 0,
  array: [],
  object: {},
};

/**
 * Each case holds only what the model means. To cover another tool, add a row whose titles exist
 * in the documents that the test creates first.
 */
const cases: [tool: string, args: Record<string, unknown>][] = [
  ["note_create", { title: "Roof", body: "Leaks" }],
  ["note_update", { title: "Boiler", append: "Serviced" }],
  ["note_update", { title: "Boiler", new_title: "Heating" }],
  ["note_list", {}],
  ["todo_add", { title: "Ring Weber", due: "2027-01-02" }],
  ["todo_update", { title: "Bins", priority: "low" }],
  ["todo_list", {}],
  ["list_add", { title: "Shopping", items: ["Eggs"] }],
  ["event_create", { title: "Swimming", start: "2027-01-07T10:00" }],
  ["event_update", { title: "Dentist", start: "2027-01-06T10:00" }],
  ["event_list", {}],
  ["alarm_update", { title: "Wake up", hour: 7 }],
  ["timer_start", { minutes: 3 }],
  ["memory_list", {}],
  ["job_schedule", { prompt: "What is on?", at: "2027-01-02T07:00", every_minutes: 1440 }],
  ["job_schedule", { title: "Rent", prompt: "Pay the rent", at: "2027-01-02T07:00" }],
  ["spotlight_suggest", { title: "Take an umbrella" }],
];

for (const [tool, args] of cases) {
  test(`${tool} ${JSON.stringify(args)} does the same with all else filled in`, async () => {
    // Both runs build the same documents with tools they open for themselves, so the only
    // difference between them is the filled-in arguments.
    const outcomes = [false, true].map(async (isFilledIn) => {
      const { call, store, registry } = await openTools([
        timerPlugin(),
        alarmPlugin(),
        spotlightPlugin(),
      ]);
      await call("folder_create", { title: "House" });
      // The optional fields are filled on purpose: a folder, tags, a repeat, a place or days that
      // an empty argument wiped out would show in the comparison.
      await call("note_create", { title: "Boiler", body: "1.5 bar", folder: "House", tags: ["a"] });
      const repeat = { freq: "weekly", weekdays: ["mon"] };
      await call("todo_add", { title: "Bins", due: "2027-01-04T19:00", repeat, tags: ["a"] });
      await call("list_create", { title: "Shopping", items: ["Milk"] });
      const times = { start: "2027-01-05T10:00", end: "2027-01-05T10:30" };
      await call("event_create", { title: "Dentist", ...times, location: "Main Street" });
      await call("alarm_create", { title: "Wake up", hour: 6, days: [1, 2] });
      await call("memory_save", { content: "Likes tea" });

      const { inputSchema } = registry.get(tool)!;
      const fields = Object.entries(inputSchema?.properties as Record<string, { type?: string }>);
      // The fields come from the tool's own schema, so an argument added to a tool later is
      // covered without a change here.
      const empty = Object.fromEntries(fields.map(([name, { type = "" }]) => [name, EMPTY[type]]));
      // The meant arguments are spread last and win over the fillers: new_title "Heating" replaces
      // the empty new_title.
      const answer = await call(tool, isFilledIn ? { ...empty, ...args } : args);
      const documents = store.list().map(({ createdAt: _, updatedAt: __, ...rest }) => rest);
      // The answer and the stored documents are both compared, since a tool could answer alike and
      // still store something else.
      const text = JSON.stringify([answer, documents], null, 1);
      // Ids differ between the two runs. The pattern fits 8 + 1 + 27 = 36 characters, the length
      // of a UUID.
      return text.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, "id");
    });
    const [plain, filledIn] = await Promise.all(outcomes);
    expect(filledIn).toBe(plain);
  });
}

test("an event that is moved keeps its place and end when the model leaves both empty", async () => {
  const { call } = await openTools();
  const times = { start: "2027-01-05T10:00", end: "2027-01-05T10:30" };
  await call("event_create", { title: "Dentist", ...times, location: "Main Street" });
  // The new start has no time of day and the end is empty. The half hour from 10:00 to 10:30 must
  // move along to 6 January.
  const moved = { title: "Dentist", start: "2027-01-06", end: "", location: "" };
  expect(await call("event_update", moved)).toMatchObject({
    location: "Main Street",
    end: expect.stringContaining("2027-01-06T10:30"),
  });
});

test("lists and rules that a model writes as text mean the same, or are refused", async () => {
  const { call, refusal, store } = await openTools();
  const { items } = await call("list_create", { title: "Shopping", items: '["Milk","Eggs"]' });
  expect(items).toHaveLength(2);
  // The empty text adds no item, so Bread makes three with Milk and Eggs. The refused "Ham, tea"
  // below must not change that count.
  await call("list_add", { title: "Shopping", items: [{ text: "Bread", done: false }, ""] });
  expect(await refusal("list_add", { title: "Shopping", items: "Ham, tea" })).toContain("a list");
  expect((await call("list_show")).remaining).toBe(3);

  const repeat = '{"freq":"weekly","weekdays":["mon"]}';
  expect((await call("todo_add", { title: "Bins", repeat })).repeats).toBe("Weekly on Mon");
  // Tags may come as one text with commas, unlike list items, where a comma may belong to the
  // item.
  await call("note_create", { title: "Roof", tags: "house, urgent" });
  expect(store.list({ tag: "urgent" })).toHaveLength(1);
});

test("an argument that a tool doesn't have is refused, and nothing else is done", async () => {
  const { store, toolSet } = await openTools();
  // The call goes through executeCall with its arguments as JSON text, the form in which a model
  // sends them, so the check of argument names takes part.
  const registry = new ToolRegistry(toolSet.tools);
  const write = async (name: string, args: object) => {
    const call = { name, arguments: JSON.stringify(args) };
    const place = { placeOf: () => ({ reply: 1, index: 0 }) };
    const whole = { id: name, type: "function", function: call } as const;
    return registry.executeCall(whole, "task-1", { retries: 0 }, place);
  };
  // Without the refusal the note would be saved without its text, and the model would believe that
  // all went well.
  const lost = await write("note_create", { title: "Wifi", content: "The code is 1234" });
  expect(lost.content).toContain("there is no argument content here, only title, body");
  expect(store.list()).toEqual([]);
  // An unknown argument that is empty loses nothing, so it doesn't stop the call.
  expect((await write("note_create", { title: "Wifi", body: "1234", content: "" })).ok).toBe(true);
});
