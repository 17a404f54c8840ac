// What a plugin declares: its document types, its tools, and screens drawn from data.
// The host checks manifests (main/tools/manifest.ts); the screens draw the views.

import type { JsonSchema } from "./agent.ts";

export interface PluginManifest {
  id: string;
  name: string;
  version: string;
  description?: string;
  docTypes: DocType[];
  tools: ManifestTool[];
  ui?: { views: UiView[] };
}

export interface DocType {
  type: string;
  description?: string;
  dataSchema?: JsonSchema;
}

export interface ManifestTool {
  name: string;
  description: string;
  inputSchema: JsonSchema;
  outputSchema?: JsonSchema;
}

export const UI_THEME_TOKENS = [
  "neutral",
  "blue",
  "green",
  "amber",
  "red",
  "purple",
  "teal",
] as const;
export type UiThemeToken = (typeof UI_THEME_TOKENS)[number];

export const UI_COMPONENT_KINDS = ["list", "table", "cards", "calendar", "chart", "stat"] as const;

/** What may follow the bar in a template: "{data.due|countdown}". */
export const UI_FORMATTERS = [
  "date",
  "datetime",
  "time",
  "relative",
  "countdown",
  "elapsed",
  "count",
  "progress",
  "tags",
] as const;
export type UiFormatter = (typeof UI_FORMATTERS)[number];

/** Text in which "{path}" or "{path|formatter}" is replaced by a value of the document. */
export type UiTemplate = string;

/** The way to a value of a document, with dots: "title", "data.due". */
export type UiPath = string;

export interface UiView {
  id: string;
  /** The type of document that the view shows, and that its form creates. */
  docType: string;
  label: string;
  icon: string;
  accent?: UiThemeToken;
  /** A summary for a dashboard. */
  widget: { components: UiComponent[] };
  view: { components: UiComponent[] };
  form?: UiForm;
  /** The events on which the panel reads its data again; only "docs-changed" when absent. */
  refreshOn?: string[];
}

export type HostedUiView = UiView & { pluginId: string };

export type UiComponent = UiList | UiTable | UiCards | UiCalendar | UiChart | UiStat;

interface UiComponentBase {
  source: UiSource;
  heading?: string;
}

export interface UiList extends UiComponentBase {
  kind: "list";
  /** "{title}" when absent. */
  itemTitle?: UiTemplate;
  itemSummary?: UiTemplate;
  toggle?: UiToggle;
  expansion?: UiExpansion;
  onPress?: "edit" | "expand" | "none";
}

/**
 * The toggle is on when the value at `isOn.path` is the given one. Pressing it applies `unset` when
 * it is on, else `set`. "$now" is the current instant, "$unset" removes a field.
 */
export interface UiToggle {
  isOn: { path: UiPath; equals: unknown };
  set: Record<UiPath, unknown>;
  unset: Record<UiPath, unknown>;
}

export type UiExpansion =
  | { kind: "checklist"; path: UiPath; textField: string; doneField: string; allowAdd?: boolean }
  | { kind: "markdown-body" };

export interface UiTable extends UiComponentBase {
  kind: "table";
  columns: { header: string; value: UiTemplate }[];
  /** Each row gets a "Delete", which asks first. */
  allowDelete?: boolean;
}

export interface UiCards extends UiComponentBase {
  kind: "cards";
  /** "{title}" when absent. */
  cardTitle?: UiTemplate;
  cardSubtitle?: UiTemplate;
  /** "$body" shows the document's markdown. */
  cardBody?: UiTemplate;
  onPress?: "edit";
}

export interface UiCalendar extends UiComponentBase {
  kind: "calendar";
  startField: UiPath;
  endField?: UiPath;
}

export interface UiChart extends UiComponentBase {
  kind: "chart";
  chart: "bar";
  groupBy: UiPath;
  /** These groups are always shown, also when they are empty. */
  groups?: string[];
  /** The group for documents without a value, which are otherwise left out. */
  emptyGroup?: string;
}

export interface UiStat extends UiComponentBase {
  kind: "stat";
  aggregate: "count";
  label: string;
}

export interface UiSource {
  docType: string | string[];
  /** A document is shown when all of these are true. */
  where?: UiFilter[];
  orderBy?: UiPath;
  direction?: "asc" | "desc";
  limit?: number;
}

export const UI_FILTER_OPS = ["eq", "neq", "lt", "gte", "exists", "not-exists"] as const;

export interface UiFilter {
  path: UiPath;
  op: (typeof UI_FILTER_OPS)[number];
  /** "$now" is the current instant. */
  value?: unknown;
}

export interface UiForm {
  fields: UiFormField[];
  /** Adds a markdown editor for the body. */
  body?: boolean;
  /** The data that a new document gets besides the values of the form. */
  createDefaults?: Record<string, unknown>;
}

/** The application's own screens. A plugin's view with one of these ids would never be seen. */
export const SCREEN_IDS = [
  "home",
  "chat",
  "notes",
  "connections",
  "timeline",
  "plugins",
  "settings",
  "account",
] as const;

export const UI_INPUTS = ["text", "number", "date", "datetime", "select"] as const;

export interface UiFormField {
  key: string;
  label: string;
  input: (typeof UI_INPUTS)[number];
  /** The document's title, or the data field named by `key`. */
  target: "title" | "data";
  options?: string[];
  required?: boolean;
}

const READABLE = ["title", "body", "space", "tags", "createdAt", "updatedAt", "id", "type"];

export function isReadablePath(path: unknown): boolean {
  return typeof path === "string" && (READABLE.includes(path) || /^data\../s.test(path));
}

export function isWritablePath(path: unknown): boolean {
  return typeof path === "string" && (path === "title" || /^data\../s.test(path));
}

/** The placeholders of a template, in order. */
export function templateParts(
  template: UiTemplate,
): { text: string; path: string; formatter?: string }[] {
  return [...template.matchAll(/\{([^{}|]*)(?:\|([^{}|]*))?\}/g)].map((match) => ({
    text: match[0],
    path: (match[1] ?? "").trim(),
    ...(match[2] === undefined ? {} : { formatter: match[2].trim() }),
  }));
}
