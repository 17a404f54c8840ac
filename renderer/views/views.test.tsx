/*
 * Checks how a view described as data is turned into text, lists, charts and edits. The first half
 * calls the pure helpers with a fixed time, so the results don't depend on the clock. The second
 * half mounts SchemaView on a fake bridge, types and clicks as a user would, then reads both the
 * page and the documents held by the bridge. Form drafts outlive a mounted page, so the tests that
 * look at typed text clear them before mounting.
 */
import { expect, test } from "vitest";
import type { UiForm, UiView } from "../../shared/ui-views.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { clearFormDrafts } from "../lib/form-drafts.ts";
import { SchemaView } from "./SchemaView.tsx";
import { applyPatchValues, checklistTogglePatch, formToPatch, formValue } from "./view-edits.ts";
import {
  chartGroups,
  duration,
  matchesFilter,
  queryDocs,
  relative,
  renderTemplate,
} from "./view-values.ts";

const now = Date.parse("2024-05-01T12:00:00Z");
/**
 * No title is given here, yet the first template expects { title } to read "d", the same as the
 * id. Whatever is in rest is spread last, so it wins over the defaults.
 */
const doc = (data: object, rest: object = {}) =>
  aDocument({ id: "d", type: "habit", data: data as Record<string, unknown>, ...rest });

/**
 * Besides plain values, these pin the edge cases. A missing value leaves nothing, and the space
 * before it goes too ("v1 ·"). Progress counts only a done that is exactly true, so "yes" makes it
 * 2/3. Elapsed time stays at 0s for a start in the future. An unknown filter, a number that is no
 * date, __proto__ and a path leading through a number all give empty text. With nested braces only
 * the innermost pair is replaced.
 */
const templates = [
  { template: "{ title } has { data.n }", data: { n: 3 }, text: "d has 3" },
  { template: "v{data.version} · {data.description}", data: { version: 1 }, text: "v1 ·" },
  {
    template: "{data.items|progress} done",
    data: { items: [{ done: true }, { done: "yes" }, { done: true }] },
    text: "2/3 done",
  },
  {
    template: "{data.items|count} {data.items|tags}",
    data: { items: ["a", "b"] },
    text: "2 #a #b",
  },
  { template: "{data.at|countdown}", data: { at: "2024-05-01T11:59:55Z" }, text: "5s overdue" },
  { template: "{data.at|elapsed}", data: { at: "2024-05-02T00:00:00Z" }, text: "0s" },
  {
    template: "{data.n|date}{data.x|smell}{data.__proto__}{data.n.m.o}",
    data: { n: 5, x: "1" },
    text: "",
  },
  { template: "{ a { title }} }", data: {}, text: "{ a d} }" },
];
for (const { template, data, text } of templates) {
  test(`${template} reads "${text}"`, () =>
    expect(renderTemplate(template, doc(data), now)).toBe(text));
}

test("times are told in round numbers", () => {
  // The values sit around one and a half of a unit, where the wording changes: 80 seconds is still
  // "now" but 1.5 minutes is "in 2 min", 89 minutes stay minutes but 100 become 2 hours, and 36
  // hours become 2 days.
  const minutes = [80 / 60, 1.5, -100, -89, 35 * 60, 36 * 60];
  expect(minutes.map((n) => relative(now + n * 60_000, now))).toEqual([
    "now",
    "in 2 min",
    "2 hours ago",
    "89 min ago",
    "in 35 hours",
    "in 2 days",
  ]);
  // Durations are cut, not rounded: 999 ms is "0s". Hours keep counting past a day, so 90,000,000
  // ms reads 25h.
  expect([999, 61_000, 3_661_000, 90_000_000].map(duration)).toEqual([
    "0s",
    "1m 01s",
    "1h 01m 01s",
    "25h 00m 00s",
  ]);
});

test("documents are filtered by kind, ordered with the blank ones last, and counted by group", () => {
  // The ids are the positions, so document "0" has n = 3, "1" has none, "2" has 1 and "3" has 2.
  const docs = [3, undefined, 1, 2].map((n, i) =>
    aDocument({ id: String(i), type: "habit", data: { n } }),
  );
  const order = (direction: "asc" | "desc") =>
    queryDocs(docs, { docType: "habit", orderBy: "data.n", direction }, now).map(({ id }) => id);
  // Descending is not just ascending reversed: document "1", which has no value, stays last both
  // ways.
  expect([order("asc"), order("desc")]).toEqual([
    ["2", "3", "0", "1"],
    ["0", "3", "2", "1"],
  ]);
  const holds = (op: "eq" | "lt" | "exists", value?: unknown) =>
    docs.filter((d) => matchesFilter(d, { path: "data.n", op, value }, now)).length;
  // Equality doesn't convert types, so the text "3" matches nothing while the number 3 matches
  // one. The document without a value is neither less than 3 nor existing.
  expect([holds("eq", "3"), holds("eq", 3), holds("lt", 3), holds("exists")]).toEqual([0, 1, 2, 3]);
  const chart = {
    kind: "chart",
    chart: "bar",
    source: { docType: "habit" },
    groupBy: "data.n",
    groups: ["9", "1"],
    emptyGroup: "none",
  } as const;
  // The groups named in the chart come first, in their given order and even with a count of 0. The
  // rest follow in the order the documents bring them up: 3, then the blank one as "none", then 2.
  // The spread is there because "as const" makes the array readonly.
  expect(
    chartGroups(docs, { ...chart, groups: [...chart.groups] }, now).map(
      ({ label, count }) => `${label}:${count}`,
    ),
  ).toEqual(["9:0", "1:1", "3:1", "none:1", "2:1"]);
});

test("a form writes back only what was typed", () => {
  const form: UiForm = {
    fields: [
      { key: "title", label: "Title", input: "text", target: "title" },
      { key: "when", label: "When", input: "datetime", target: "data" },
      { key: "list", label: "List", input: "text", target: "data" },
      { key: "n", label: "N", input: "number", target: "data" },
    ],
  };
  const stored = doc({ when: "2024-05-01T10:11:12.345Z", list: ["a", "b"], n: 1, other: {} });
  // These are the values as the inputs would show them, so passing them back unchanged stands for
  // a form nobody touched.
  const shown = Object.fromEntries(
    form.fields.map((field) => [field.key, formValue(stored, field)]),
  );
  // An untouched form must give an empty patch. Otherwise saving could cut the milliseconds from
  // the time or turn the list into text.
  expect(formToPatch(form, stored, { values: shown })).toEqual({});
  // Clearing the number removes n. The patch carries the whole data object, so it must also hold
  // "other", which has no field in the form.
  expect(formToPatch(form, stored, { values: { ...shown, n: " " } })).toEqual({
    data: { when: "2024-05-01T10:11:12.345Z", list: ["a", "b"], other: {} },
  });
  // "$unset" removes a key and "$now" becomes the given time as ISO text. Only the first "data."
  // is a path here: "data.a.b" is stored under the flat key "a.b".
  expect(
    applyPatchValues(
      stored,
      { title: "$unset", "data.n": "$unset", "data.a.b": "$now", body: "x" },
      now,
    ).data,
  ).toEqual({
    when: stored.data.when,
    list: ["a", "b"],
    other: {},
    "a.b": "2024-05-01T12:00:00.000Z",
  });
});

test("ticking an item leaves the others as they are, whatever a plugin has put there", () => {
  const spec = {
    kind: "checklist",
    path: "data.items",
    textField: "text",
    doneField: "done",
  } as const;
  const stored = doc({ items: ["plain", { text: "a" }], n: 1 });
  // The patch holds all of data, so the plain string and n have to be carried along or saving
  // would lose them.
  expect(checklistTogglePatch(stored, spec, 1)).toEqual({
    data: { items: ["plain", { text: "a", done: true }], n: 1 },
  });
});

/**
 * The list shows two types while the form belongs to "habit" alone. That difference is what the
 * test about the Edit buttons relies on.
 */
const view: UiView & { pluginId: string } = {
  pluginId: "habits",
  id: "habits",
  docType: "habit",
  label: "Habits",
  icon: "✅",
  widget: { components: [] },
  view: {
    components: [
      {
        kind: "list",
        source: { docType: ["habit", "other"] },
        onPress: "expand",
        toggle: {
          isOn: { path: "data.done", equals: true },
          set: { "data.done": true },
          unset: { "data.done": "$unset" },
        },
        expansion: {
          kind: "checklist",
          path: "data.items",
          textField: "text",
          doneField: "done",
          allowAdd: true,
        },
      },
    ],
  },
  form: {
    fields: [{ key: "title", label: "Name", input: "text", target: "title", required: true }],
    body: true,
  },
};
/**
 * A function, so that each test starts with new objects and not with those another test has
 * changed.
 */
const documents = () => [
  aDocument({
    id: "run",
    type: "habit",
    title: "Run",
    data: { items: [{ text: "shoes" }, { text: "water" }] },
  }),
  aDocument({ id: "far", type: "other", title: "Far" }),
];

/**
 * Fails with an exception if no row starts with the title or the row has no Edit button. Call it
 * inside settle, because it only clicks and doesn't wait for the page.
 */
function editIn(title: string) {
  const row = [...document.querySelectorAll(".schema-row")].find((each) =>
    each.textContent.startsWith(title),
  );
  [...row!.querySelectorAll("button")].find((button) => button.textContent === "Edit")!.click();
}

test("nothing that happens elsewhere takes away what is being typed", async () => {
  clearFormDrafts();
  const bridge = createFakeBridge(documents());
  const page = await mountPage(<SchemaView view={view} />, bridge);
  await page.type(".schema-form input", "Swi");
  // A change elsewhere, a new list of screens, another document and another screen must not delete
  // what was typed.
  await page.settle(() => bridge.api.docsCreate({ type: "habit", title: "Sync" }));
  await page.settle(() => editIn("Run"));
  await page.type(".schema-form input", "Run far");
  // This changes the document being edited, but not the field being typed in. Saving later must
  // keep both the new title and this streak.
  await page.settle(() => bridge.api.docsUpdate("run", { data: { streak: 5 } }));
  await page.unmount();
  // The clone is equal but not the same object, so drafts can't depend on the identity of the
  // view.
  const later = await mountPage(<SchemaView view={structuredClone(view)} />, bridge);
  const field = () => document.querySelector<HTMLInputElement>(".schema-form input")!.value;
  expect(field()).toBe("Swi");

  await later.settle(() => editIn("Run"));
  expect(later.text()).toContain("Edit habit");
  expect(field()).toBe("Run far");
  await later.click("Save");
  expect(bridge.docs.get("run")).toMatchObject({ title: "Run far", data: { streak: 5 } });
  // After the save the form is back to creating, with the draft that was put aside when the edit
  // began.
  expect(field()).toBe("Swi");
  await later.type(".schema-form input", "Swim");
  await later.click("Create");
  expect([...bridge.docs.values()].map(({ title }) => title)).toContain("Swim");
  expect(field()).toBe("");
});

test("a failed save keeps the words and says why", async () => {
  clearFormDrafts();
  const bridge = createFakeBridge(documents(), {
    docsCreate: () => Promise.reject(new Error("No workspace is open.")),
  });
  const page = await mountPage(<SchemaView view={view} />, bridge);
  await page.type(".schema-form input", "Swim");
  await page.click("Create");
  expect(page.text()).toContain("No workspace is open.");
  expect(document.querySelector<HTMLInputElement>(".schema-form input")!.value).toBe("Swim");
});

test("quick presses all count, and only documents of the form can be edited", async () => {
  const bridge = createFakeBridge(documents());
  const page = await mountPage(<SchemaView view={view} />, bridge);
  expect(
    [...document.querySelectorAll("button")].filter((b) => b.textContent === "Edit"),
  ).toHaveLength(1);
  await page.click("Run");
  const boxes = () => [
    ...document.querySelectorAll<HTMLInputElement>(".schema-list input[type=checkbox]"),
  ];
  // The first three boxes are the toggle of "Run" and its two items. They are clicked in one go,
  // with no wait between them. As a checklist patch carries the whole data object, each press must
  // build on the one before, or the last would undo the others.
  await page.settle(() =>
    boxes()
      .slice(0, 3)
      .forEach((box) => box.click()),
  );
  expect(bridge.docs.get("run")!.data).toEqual({
    done: true,
    items: [
      { text: "shoes", done: true },
      { text: "water", done: true },
    ],
  });
  await page.click("Run");
  // Pressing the row again folds the checklist away, which leaves one toggle for each of the two
  // rows.
  expect(boxes()).toHaveLength(2);
});
