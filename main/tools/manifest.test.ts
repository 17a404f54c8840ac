/*
 * Runs `validateManifest` on small manifests and compares the whole list of problems, so a changed
 * wording, order or prefix breaks a test. The cases start from `base`, which has no problems
 * itself, and spread their own parts over it. For screens, `view` wraps one component in a
 * complete view and `problemsOf` puts the `ui` into `base`. Component cases are rows of a table
 * that a loop turns into tests. One case covers the other outcome: a manifest whose shape makes
 * the check throw.
 */
import { describe, expect, test } from "vitest";
import { validateManifest } from "./manifest.ts";

/**
 * It declares the one docType "trip". A source that names another type, like "bus" below, is
 * therefore reported as undeclared.
 */
const base = { id: "p", name: "P", version: "1", docTypes: [{ type: "trip" }], tools: [] };
const source = { docType: "trip" };
/**
 * The smallest component without problems. It fills the widget of every `view`, so that what is
 * reported comes from the component under test.
 */
const stat = { kind: "stat", source, aggregate: "count", label: "Trips" };
/**
 * The component goes into the `view` panel, so its problems start with "p/ui/v/view". `rest` is
 * spread last and can replace any field, even the widget.
 */
const view = (component: object, rest: object = {}) => ({
  id: "v",
  docType: "trip",
  label: "Trips",
  icon: "🧳",
  widget: { components: [stat] },
  view: { components: [component] },
  ...rest,
});
const problemsOf = (ui: unknown) => validateManifest({ ...base, ui });

test("a sound manifest has no problems", () => {
  // The name has a letter, a dash, an underscore and a digit, the kinds of signs the pattern
  // allows. The schema has no `type`, which is accepted just like "object".
  const tool = { name: "a-b_9", description: "d", inputSchema: { properties: {} } };
  // Covers the optional parts of a list that must pass: an "exists" filter without a value, a
  // known formatter, a `toggle` that may write "title" as well as "data." paths, and an empty
  // `unset`. As `onPress` is "edit", the view needs the form below.
  const list = {
    kind: "list",
    source: { docType: ["trip"], where: [{ path: "data.x", op: "exists" }], orderBy: "data.start" },
    itemSummary: "{data.due|countdown} left",
    toggle: {
      isOn: { path: "data.done", equals: true },
      set: { "data.doneAt": "$now", title: "x" },
      unset: {},
    },
    onPress: "edit",
  };
  const form = { fields: [{ key: "title", label: "Title", input: "text", target: "title" }] };
  const ui = { views: [view(list, { accent: "teal", form })] };
  expect(validateManifest({ ...base, tools: [tool], ui })).toEqual([]);
});

// The order follows the steps of the check: required fields, then docTypes, then tools in their
// order. As the id is missing too, "?" takes its place in the prefixes.
test("every problem is reported at once, what is missing first", () => {
  // The first tool breaks the name and the schema's type. The second has 65 characters where 64
  // are allowed, an empty description and a list as its schema. The third lacks a schema, and the
  // fourth is sound except that its name is taken.
  const tools = [
    { name: "my tool", description: "d", inputSchema: { type: "array" } },
    { name: "x".repeat(65), description: "", inputSchema: [] },
    { name: "ok", description: "d" },
    { name: "ok", description: "d", inputSchema: {} },
  ];
  const long = "x".repeat(65);
  expect(validateManifest({ docTypes: [{ type: "a" }, { type: "a" }, {}], tools })).toEqual([
    "manifest.id is required",
    "manifest.name is required",
    "manifest.version is required",
    "?: duplicate docType a",
    "?: docType with empty type",
    '?: tool name "my tool" must match /^[a-zA-Z0-9_-]{1,64}$/',
    '?: tool my tool inputSchema.type must be "object" (got "array")',
    `?: tool name "${long}" must match /^[a-zA-Z0-9_-]{1,64}$/`,
    `?: tool ${long} needs a description`,
    `?: tool ${long} inputSchema must be a JSON Schema object`,
    "?: tool ok needs an inputSchema",
    "?: duplicate tool ok",
  ]);
});

test("what is drawn as it stands must be text, or the screen could not be drawn", () => {
  // `chart` and `groupBy` are valid here, so what remains are the two values of the wrong type:
  // `groups` is text instead of a list, and `heading` is an object.
  const chart = {
    kind: "chart",
    source,
    chart: "bar",
    groupBy: "data.x",
    groups: "x",
    heading: {},
  };
  // `options` has one entry, so the form check is content with it, and it is the check for texts
  // that rejects the object inside. The key is one that every plain object inherits.
  const field = { key: "constructor", label: 7, input: "select", options: [{}] };
  // `createDefaults` may contain anything, so its `key` of 1 is missing from the expected
  // problems, although a `key` elsewhere must be text.
  const rest = {
    icon: { a: 1 },
    refreshOn: 5,
    form: { fields: [field], createDefaults: { key: 1 } },
  };
  // The problem of the form comes first because views are checked before the walk over all texts.
  // That walk follows the order of the fields in the manifest, hence name before ui.
  expect(validateManifest({ ...base, name: {}, ui: { views: [view(chart, rest)] } })).toEqual([
    'p/ui/v: form field key "constructor" is taken',
    "p: name must be text",
    "p: ui.views[0].icon must be text",
    "p: ui.views[0].view.components[0].groups must be a list of texts",
    "p: ui.views[0].view.components[0].heading must be text",
    "p: ui.views[0].refreshOn must be a list of texts",
    "p: ui.views[0].form.fields[0].label must be text",
    "p: ui.views[0].form.fields[0].options must be a list of texts",
  ]);
});

// A list of problems needs something to go through. With text in place of the tools, the check
// stops with an error instead of returning.
test("a shape that is past naming throws", () => {
  expect(() => validateManifest({ ...base, tools: "none" })).toThrow("tools must be a list");
});

describe("views", () => {
  test("that are no list end the check", () => {
    expect(problemsOf({ views: {} })).toEqual([
      "p: ui.views must be an array of view objects. Each view is { id, docType, label, icon, widget: { components: [...] }, view: { components: [...] } }.",
    ]);
  });

  test("show by example what a panel must look like", () => {
    // `typeof` gives "object" for a list, hence the odd second message. Both broken entries are
    // skipped, and the third view is still checked. Its widget is a bare component without a
    // `components` array.
    expect(problemsOf({ views: [null, [], view(stat, { widget: stat, accent: "pink" })] })).toEqual(
      [
        "p: each ui view must be an object, not null",
        "p: each ui view must be an object, not object",
        'p/ui/v: unknown theme token "pink"',
        'p/ui/v: "widget" must be an object with a components array, e.g. widget: { components: [ { kind: "stat", source: { docType: "trip" }, aggregate: "count", label: "…" } ] }',
      ],
    );
  });

  test("that open a form must have one", () => {
    expect(problemsOf({ views: [view({ kind: "cards", source, onPress: "edit" })] })).toEqual([
      'p/ui/v: onPress "edit" requires the view to declare a form',
    ]);
  });

  // Used twice in one form, it breaks three rules: no options, a repeated key, and two fields for
  // the title. The title is counted after the loop over the fields, so that problem comes last.
  const select = { key: "a", label: "A", input: "select", target: "title" };
  test("check their form", () => {
    expect(problemsOf({ views: [view(stat, { form: { fields: [select, select] } })] })).toEqual([
      'p/ui/v: select field "a" needs options',
      'p/ui/v: duplicate form field key "a"',
      'p/ui/v: select field "a" needs options',
      "p/ui/v: at most one form field may target the title",
    ]);
  });

  // "due" lacks the "data." in front, "body" can't be written by a toggle, and "data." names no
  // field.
  const toggle = { isOn: { path: "due", equals: 1 }, set: { body: "" }, unset: { "data.": 1 } };
  // The problems stand here without their prefix, which the loop below adds. The first three rows
  // expect a single problem, since without a known kind and a source nothing further can be
  // checked.
  const components: { component: unknown; problems: string[] }[] = [
    {
      component: "x",
      problems: [
        'each component must be an object, e.g. { kind: "stat", source: { docType: "…" }, aggregate: "count", label: "…" }',
      ],
    },
    {
      component: { kind: "map" },
      problems: [
        'unknown component kind "map" — expected one of list, table, cards, calendar, chart, stat',
      ],
    },
    {
      component: { kind: "list" },
      problems: [
        'component needs a "source" object naming a docType, e.g. source: { docType: "trip" }',
      ],
    },
    {
      component: { kind: "list", source, itemTitle: "{due}" },
      problems: ['template references invalid path "due"'],
    },
    {
      component: { kind: "list", source, itemTitle: "{title|upper}" },
      problems: ['unknown formatter "upper" in template "{title|upper}"'],
    },
    {
      component: { kind: "list", source, itemTitle: "{title" },
      problems: ['unbalanced braces in template "{title"'],
    },
    {
      component: { kind: "list", source, toggle, onPress: "expand" },
      problems: [
        'toggle isOn path "due" is invalid',
        'toggle set path "body" is not writable',
        'toggle unset path "data." is not writable',
        'onPress "expand" needs an expansion',
      ],
    },
    {
      component: {
        kind: "table",
        source: { docType: ["", "bus"], where: [{ path: "data.x", op: "eq" }], orderBy: "x" },
        columns: [],
      },
      problems: [
        "datasource needs a docType",
        'datasource docType "bus" is not declared by this plugin',
        'filter on "data.x" (op eq) needs a value',
        'orderBy path "x" is invalid',
        'table needs a non-empty "columns" array',
      ],
    },
    {
      component: { kind: "calendar", source, endField: "x" },
      problems: ["calendar startField is invalid", "calendar endField is invalid"],
    },
    {
      component: { kind: "chart", source, chart: "pie" },
      problems: ['unknown chart type "pie"', "chart groupBy path is invalid"],
    },
    {
      component: { kind: "stat", source, aggregate: "sum" },
      problems: ['unknown aggregate "sum"', "stat needs a label"],
    },
  ];
  for (const { component, problems } of components) {
    // The first problem serves as the name of the test, so rows should differ in it to be told
    // apart when one fails.
    test(`say of a component: ${problems[0]}`, () => {
      expect(problemsOf({ views: [view(component as object)] })).toEqual(
        problems.map((problem) => `p/ui/v/view: ${problem}`),
      );
    });
  }
});
