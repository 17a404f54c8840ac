// Checks a plugin's manifest. The assistant writes manifests too, so all problems are reported at
// once, each with how to fix it. It only throws when the manifest has no usable shape.

import {
  isReadablePath,
  isWritablePath,
  type PluginManifest,
  templateParts,
  UI_COMPONENT_KINDS,
  UI_FORMATTERS,
  UI_THEME_TOKENS,
} from "../../shared/ui-views.ts";
import { isRecord } from "../../shared/json.ts";
import { isGiven } from "./arguments.ts";

/**
 * The values are `unknown`, so the compiler demands a check before a field is used as text, a list
 * or an object.
 */
type Fields = Record<string, unknown>;

/**
 * The message about tool names repeats this pattern as text, so both must change together.
 */
const TOOL_NAME = /^[a-zA-Z0-9_-]{1,64}$/;

/** The problems of a manifest; none when it is valid. It may come from anyone. */
export function validateManifest(manifest: PluginManifest | Fields): string[] {
  const problems: string[] = [];
  // The manifest must be an object, and `docTypes` and `tools` must be lists, even if empty.
  // Otherwise `fieldsOf` or `listOf` throws and the problems found so far are lost.
  const fields = fieldsOf(manifest, "manifest");
  // This finds what is missing or empty. A value of the wrong type, like `name: {}`, passes here
  // and is reported by `shownProblems`.
  for (const field of ["id", "name", "version"]) {
    if (!fields[field]) problems.push(`manifest.${field} is required`);
  }
  const id = textOf(fields.id) || "?";

  // Filled completely before the views are checked, as their sources may name any of these types.
  const docTypes = new Set<string>();
  for (const docType of listOf(fields.docTypes, "docTypes")) {
    const type = textOf(fieldsOf(docType, "docTypes entry").type);
    if (!type) problems.push(`${id}: docType with empty type`);
    if (docTypes.has(type)) problems.push(`${id}: duplicate docType ${type}`);
    docTypes.add(type);
  }

  const toolNames = new Set<string>();
  for (const entry of listOf(fields.tools, "tools")) {
    const tool = fieldsOf(entry, "tools entry");
    const name = textOf(tool.name);
    // A missing name becomes "" and fails the pattern, so it needs no check of its own.
    if (!TOOL_NAME.test(name)) {
      problems.push(`${id}: tool name "${name}" must match /^[a-zA-Z0-9_-]{1,64}$/`);
    }
    if (toolNames.has(name)) problems.push(`${id}: duplicate tool ${name}`);
    toolNames.add(name);
    if (!tool.description) problems.push(`${id}: tool ${name} needs a description`);
    problems.push(...schemaProblems(tool.inputSchema).map((text) => `${id}: tool ${name} ${text}`));
  }

  // A plugin may do without screens. If `ui` is given, its views must be a list.
  if (isGiven(fields.ui)) problems.push(...validatePluginUi(id, fields.ui, docTypes));
  // Goes through the whole manifest once more, this time for the types of values. The paths start
  // at the top, like "ui.views[0].icon".
  problems.push(...shownProblems(fields).map((text) => `${id}: ${text}`));
  return problems;
}

/** Screens show these fields as text, and can't be drawn with anything else in them. */
const TEXTS = new Set(
  "id name version description type label icon heading header emptyGroup textField doneField key".split(
    " ",
  ),
);
/**
 * An empty list is fine for these. Whether a select field has any options is checked in
 * `formProblems`.
 */
const TEXT_LISTS = new Set(["groups", "options", "refreshOn"]);
/** Fields that may contain anything: values of documents, and schemas. */
const ANYTHING = new Set(
  "createDefaults set unset value equals inputSchema outputSchema dataSchema".split(" "),
);

/**
 * Walks through lists and objects and builds the path on the way. A field is judged by its name
 * alone, at whatever depth it stands, so a new field with one of the names above falls under the
 * same rule.
 */
function shownProblems(value: unknown, path = ""): string[] {
  if (Array.isArray(value)) {
    return value.flatMap((entry, index) => shownProblems(entry, `${path}[${index}]`));
  }
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, part]) => {
    const where = path ? `${path}.${name}` : name;
    // What may contain anything is not entered. Otherwise a tool whose schema has a property
    // called "label" would be told that "tools[0].inputSchema.properties.label must be text".
    // Missing fields are left to the other checks.
    if (!isGiven(part) || ANYTHING.has(name)) return [];
    const isText = (text: unknown) => typeof text === "string";
    if (TEXTS.has(name)) return isText(part) ? [] : [`${where} must be text`];
    // Any other field is searched for the known names inside it. Text and numbers end the search,
    // as they are neither lists nor records.
    if (!TEXT_LISTS.has(name)) return shownProblems(part, where);
    return Array.isArray(part) && part.every(isText) ? [] : [`${where} must be a list of texts`];
  });
}

/**
 * Returns the first problem that applies, worded so that it can follow "tool" and the tool's name,
 * which the caller puts in front.
 */
function schemaProblems(schema: unknown): string[] {
  if (!isGiven(schema)) return ["needs an inputSchema"];
  if (!isRecord(schema)) return ["inputSchema must be a JSON Schema object"];
  // A schema without a type counts as one for an object, so `{}` is enough for a tool without
  // arguments.
  if (schema.type === undefined || schema.type === "object") return [];
  return [`inputSchema.type must be "object" (got "${textOf(schema.type)}")`];
}

/**
 * Without a list of views there is nothing to go through, so the message shows the whole expected
 * shape and is the only one from here.
 */
function validatePluginUi(pluginId: string, ui: unknown, docTypes: ReadonlySet<string>): string[] {
  const views = isRecord(ui) ? ui.views : undefined;
  if (!Array.isArray(views)) {
    return [
      `${pluginId}: ui.views must be an array of view objects. Each view is { id, docType, label, icon, widget: { components: [...] }, view: { components: [...] } }.`,
    ];
  }

  const problems: string[] = [];
  const seen = new Set<string>();
  for (const view of views as unknown[]) {
    if (!isRecord(view)) {
      // `typeof null` is "object", and "must be an object, not object" would help nobody.
      const kind = view === null ? "null" : typeof view;
      problems.push(`${pluginId}: each ui view must be an object, not ${kind}`);
      continue;
    }
    const id = textOf(view.id);
    if (!id) problems.push(`${pluginId}: ui view with empty id`);
    else if (seen.has(id)) problems.push(`${pluginId}: duplicate ui view id "${id}"`);
    seen.add(id);
    // A view without an id is still checked, with "?" in its place, so that its other problems
    // come out in the same run.
    problems.push(...viewProblems(view, `${pluginId}/ui/${id || "?"}`, docTypes));
  }
  return problems;
}

function viewProblems(view: Fields, where: string, docTypes: ReadonlySet<string>): string[] {
  const problems: string[] = [];
  // `void` drops the new length that `push` returns. The prefix, like "p/ui/v", is added here and
  // in the calls of `componentProblems`, which extend it by the name of the panel.
  const report = (text: string) => void problems.push(`${where}: ${text}`);

  if (!view.label) report("label is required");
  if (!view.icon) report("icon is required");
  const docType = textOf(view.docType);
  if (!docType) report("docType is required");
  else if (!docTypes.has(docType)) report(`docType "${docType}" is not declared by this plugin`);
  if (isGiven(view.accent) && !isOneOf(UI_THEME_TOKENS, view.accent)) {
    report(`unknown theme token "${textOf(view.accent)}"`);
  }

  // The example names the view's own docType, so for a view of "trip" it can be copied as it
  // stands.
  const example = `source: { docType: "${docType || "…"}" }`;
  const examples = {
    widget: `{ kind: "stat", ${example}, aggregate: "count", label: "…" }`,
    view: `{ kind: "list", ${example} }`,
  };
  // Both panels are looked at before any component, so problems with the panels come first. A
  // panel without a list of components becomes `undefined`, which the steps below must allow for.
  const lists = (["widget", "view"] as const).map((part) => {
    const panel = view[part];
    const components = isRecord(panel) ? panel.components : undefined;
    if (!Array.isArray(components)) {
      report(
        `"${part}" must be an object with a components array, e.g. ${part}: { components: [ ${examples[part]} ] }`,
      );
      return undefined;
    }
    if (components.length === 0) report(`${part} needs at least one component`);
    return { part, components: components as unknown[] };
  });

  for (const list of lists) {
    for (const component of list?.components ?? []) {
      problems.push(...componentProblems(component, `${where}/${list?.part}`, docTypes));
    }
  }

  // Among the components, a press on an item of a list or of cards is what counts here as opening
  // the form.
  const opensForm = (component: unknown) =>
    isRecord(component) &&
    isOneOf(["list", "cards"], component.kind) &&
    component.onPress === "edit";
  // Asked only when both panels could be read. One component with "edit" in either of them is
  // enough to need a form.
  if (
    !isGiven(view.form) &&
    lists.every((list) => list !== undefined) &&
    lists.some((list) => list?.components.some(opensForm))
  ) {
    report(`onPress "edit" requires the view to declare a form`);
  }
  // `forEach` also passes an index and the list, which `report` ignores.
  if (isGiven(view.form)) formProblems(view.form).forEach(report);
  return problems;
}

function componentProblems(
  component: unknown,
  where: string,
  docTypes: ReadonlySet<string>,
): string[] {
  // The steps build on each other: without an object there is no kind, and without a known kind or
  // a source the later checks have nothing to go by. So the first of these problems is returned
  // alone, while the checks after them report everything they find.
  const texts = () => {
    if (!isRecord(component)) {
      return [
        `each component must be an object, e.g. { kind: "stat", source: { docType: "…" }, aggregate: "count", label: "…" }`,
      ];
    }
    if (!isOneOf(UI_COMPONENT_KINDS, component.kind)) {
      const kinds = UI_COMPONENT_KINDS.join(", ");
      return [`unknown component kind "${textOf(component.kind)}" — expected one of ${kinds}`];
    }
    if (!isRecord(component.source)) {
      // With no declared type, or an empty first one, the example shows "…" instead.
      const example = [...docTypes][0] || "…";
      return [
        `component needs a "source" object naming a docType, e.g. source: { docType: "${example}" }`,
      ];
    }
    return [...sourceProblems(component.source, docTypes), ...kindProblems(component)];
  };
  return texts().map((text) => `${where}: ${text}`);
}

function sourceProblems(source: Fields, docTypes: ReadonlySet<string>): string[] {
  const problems: string[] = [];
  // One type or a list of them is brought into one form. A missing docType becomes [""], which is
  // reported as a missing one. For ["", "bus"] there are two problems: a docType is needed, and
  // "bus" is not declared.
  const types = (Array.isArray(source.docType) ? source.docType : [source.docType]).map(textOf);
  if (types.length === 0 || types.includes("")) problems.push("datasource needs a docType");
  for (const type of types) {
    if (type && !docTypes.has(type)) {
      problems.push(`datasource docType "${type}" is not declared by this plugin`);
    }
  }
  for (const entry of isGiven(source.where) ? listOf(source.where, "where") : []) {
    const { path, op, value } = fieldsOf(entry, "filter");
    if (!isReadablePath(path)) problems.push(`filter path "${textOf(path)}" is invalid`);
    // The two tests for existence compare with nothing. For other operators just `undefined`
    // counts as missing, so false, 0 and "" are values to filter by.
    if (op !== "exists" && op !== "not-exists" && value === undefined) {
      problems.push(`filter on "${textOf(path)}" (op ${textOf(op)}) needs a value`);
    }
  }
  if (isGiven(source.orderBy) && !isReadablePath(source.orderBy)) {
    problems.push(`orderBy path "${textOf(source.orderBy)}" is invalid`);
  }
  return problems;
}

function kindProblems(component: Fields): string[] {
  // A template that is absent is skipped here, since `templateProblems` would report it. Where a
  // template is required, as in the columns of a table, that function is called directly.
  const optionalTemplates = (...names: string[]) =>
    names.flatMap((name) => (isGiven(component[name]) ? templateProblems(component[name]) : []));

  switch (component.kind) {
    case "list": {
      const { toggle, expansion } = component;
      const problems = optionalTemplates("itemTitle", "itemSummary");
      if (isGiven(toggle)) problems.push(...toggleProblems(fieldsOf(toggle, "toggle")));
      // The path is checked for a checklist. Other expansions pass without a look inside.
      if (
        isRecord(expansion) &&
        expansion.kind === "checklist" &&
        !isReadablePath(expansion.path)
      ) {
        problems.push(`checklist path "${textOf(expansion.path)}" is invalid`);
      }
      if (component.onPress === "expand" && !isGiven(expansion)) {
        problems.push(`onPress "expand" needs an expansion`);
      }
      return problems;
    }
    case "table": {
      const { columns } = component;
      if (!Array.isArray(columns) || columns.length === 0) {
        return [`table needs a non-empty "columns" array`];
      }
      // The value of a column is required: without it, the problem is an invalid path "".
      return columns.flatMap((column) => templateProblems(fieldsOf(column, "column").value));
    }
    // "$body" is accepted for `cardBody` as a fixed word and not read as a template.
    case "cards":
      return [
        ...optionalTemplates("cardTitle", "cardSubtitle"),
        ...(component.cardBody === "$body" ? [] : optionalTemplates("cardBody")),
      ];
    case "calendar": {
      const problems: string[] = [];
      if (!isReadablePath(component.startField)) problems.push("calendar startField is invalid");
      if (isGiven(component.endField) && !isReadablePath(component.endField)) {
        problems.push("calendar endField is invalid");
      }
      return problems;
    }
    case "chart": {
      const problems: string[] = [];
      if (component.chart !== "bar") {
        problems.push(`unknown chart type "${textOf(component.chart)}"`);
      }
      if (!isReadablePath(component.groupBy)) problems.push("chart groupBy path is invalid");
      return problems;
    }
    // This stands for "stat", as `componentProblems` lets only known kinds through. A kind added
    // to `UI_COMPONENT_KINDS` without a case of its own would be checked as a stat.
    default: {
      const problems: string[] = [];
      if (component.aggregate !== "count") {
        problems.push(`unknown aggregate "${textOf(component.aggregate)}"`);
      }
      if (!component.label) problems.push("stat needs a label");
      return problems;
    }
  }
}

function templateProblems(template: unknown): string[] {
  if (!isGiven(template)) return [`template references invalid path ""`];
  // This ends the whole check, unlike the problems below, which are collected.
  if (typeof template !== "string") throw new Error("a template must be text");

  const problems: string[] = [];
  // Splitting gives one piece more than there are braces, so equal lengths mean equal counts.
  // "{title" gives 2 pieces for "{" and 1 for "}", so it is reported.
  if (template.split("{").length !== template.split("}").length) {
    problems.push(`unbalanced braces in template "${template}"`);
  }
  for (const { path, formatter } of templateParts(template)) {
    if (!isReadablePath(path)) problems.push(`template references invalid path "${path}"`);
    // The formatter is optional: "{title}" has none, while "{title|upper}" names one that must be
    // known.
    if (formatter !== undefined && !isOneOf(UI_FORMATTERS, formatter)) {
      problems.push(`unknown formatter "${formatter}" in template "${template}"`);
    }
  }
  return problems;
}

/**
 * `isOn`, `set` and `unset` must all be objects, or `fieldsOf` throws. A toggle that clears
 * nothing therefore still needs `unset: {}`.
 */
function toggleProblems(toggle: Fields): string[] {
  const problems: string[] = [];
  const { path } = fieldsOf(toggle.isOn, "toggle.isOn");
  if (!isReadablePath(path)) problems.push(`toggle isOn path "${textOf(path)}" is invalid`);
  for (const part of ["set", "unset"]) {
    // The keys are the paths to write, so they must be writable, while the path of `isOn` need
    // only be readable. The values are not checked, as they may be anything.
    for (const key of Object.keys(fieldsOf(toggle[part], `toggle.${part}`))) {
      if (!isWritablePath(key)) problems.push(`toggle ${part} path "${key}" is not writable`);
    }
  }
  return problems;
}

function formProblems(form: unknown): string[] {
  const problems: string[] = [];
  const keys = new Set<string>();
  // All fields are converted before the first is checked, so an entry that is no object throws at
  // once.
  const fields = listOf(fieldsOf(form, "form").fields, "form.fields").map((field) =>
    fieldsOf(field, "form field"),
  );
  for (const field of fields) {
    const key = textOf(field.key);
    if (!key) problems.push("form field with empty key");
    // `in` also finds what an object inherits, so keys like "constructor" or "toString" are
    // refused, though no field of the form has them yet.
    if (key in {}) problems.push(`form field key "${key}" is taken`);
    if (keys.has(key)) problems.push(`duplicate form field key "${key}"`);
    keys.add(key);
    // This asks whether there is anything to choose from. That the options are texts is checked by
    // `shownProblems`.
    const hasOptions = Array.isArray(field.options) && field.options.length > 0;
    if (field.input === "select" && !hasOptions) {
      problems.push(`select field "${key}" needs options`);
    }
  }
  // Counted over the whole form, so three such fields still make one problem.
  if (fields.filter((field) => field.target === "title").length > 1) {
    problems.push("at most one form field may target the title");
  }
  return problems;
}

/**
 * `includes` on a list of strings would not accept an `unknown` value. The comparison is strict,
 * so a number or an object matches none of the names.
 */
function isOneOf(known: readonly string[], value: unknown): boolean {
  return known.some((entry) => entry === value);
}

/**
 * Makes text of any value, for messages and for comparing names. What is not given becomes "",
 * which the callers treat as missing, and an object like { a: 1 } becomes {"a":1}, so that the
 * message shows what was found.
 */
function textOf(value: unknown): string {
  if (!isGiven(value)) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}

/**
 * For places where the check can't go on without an object. The name in the error says which part
 * of the manifest was wrong.
 */
function fieldsOf(value: unknown, name: string): Fields {
  if (!isRecord(value)) throw new Error(`${name} must be an object`);
  return value;
}

/**
 * The counterpart of `fieldsOf` for lists. The entries stay `unknown`, so callers must check each
 * one themselves.
 */
function listOf(value: unknown, name: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(`${name} must be a list`);
  return value;
}
