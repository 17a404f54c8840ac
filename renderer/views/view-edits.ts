// What a click or a form on a plugin's screen writes. Each change starts from the stored document
// and affects only what the user has changed.

import type {
  Document,
  DocumentData,
  DocumentInput,
  DocumentPatch,
} from "../../shared/documents.ts";
import { isDateOnly, readMs, toLocalNaive, toStoredTime } from "../../shared/time.ts";
import type { UiExpansion, UiForm, UiFormField, UiPath, UiToggle } from "../../shared/ui-views.ts";
import { getPath, plainText } from "./view-values.ts";

export type UiChecklist = Extract<UiExpansion, { kind: "checklist" }>;

export function toggleIsOn(doc: Document, { isOn }: UiToggle): boolean {
  return getPath(doc, isOn.path) === isOn.equals;
}

export function togglePatch(doc: Document, toggle: UiToggle, nowMs: number): DocumentPatch {
  return applyPatchValues(doc, toggleIsOn(doc, toggle) ? toggle.unset : toggle.set, nowMs);
}

/** The document with these values. "$now" is the present time, and "$unset" removes a field. */
export function applyPatchValues(
  doc: Document,
  values: Record<UiPath, unknown>,
  nowMs: number,
): DocumentPatch {
  const patch: DocumentPatch = {};
  const data = { ...doc.data };
  for (const [path, given] of Object.entries(values)) {
    const value = given === "$now" ? new Date(nowMs).toISOString() : given;
    if (path === "title") {
      if (typeof value === "string" && value !== "$unset") patch.title = value;
      continue;
    }
    const key = dataKey(path);
    if (key === undefined) continue;
    if (value === "$unset") delete data[key];
    else data[key] = value;
    patch.data = data;
  }
  return patch;
}

function dataKey(path: UiPath): string | undefined {
  return path.startsWith("data.") ? path.slice("data.".length) : undefined;
}

export interface ChecklistItem {
  text: string;
  done: boolean;
}

export function checklistItems(doc: Document, spec: UiChecklist): ChecklistItem[] {
  return itemsAt(doc, spec)
    .map(fieldsOf)
    .map((item) => ({
      text: plainText(item[spec.textField]),
      done: item[spec.doneField] === true,
    }));
}

export function checklistTogglePatch(
  doc: Document,
  spec: UiChecklist,
  index: number,
): DocumentPatch {
  const items = itemsAt(doc, spec);
  const item = fieldsOf(items[index]);
  items[index] = { ...item, [spec.doneField]: item[spec.doneField] !== true };
  return itemsPatch(doc, spec, items);
}

export function checklistAddPatch(doc: Document, spec: UiChecklist, text: string): DocumentPatch {
  const item = { [spec.textField]: text, [spec.doneField]: false };
  return itemsPatch(doc, spec, [...itemsAt(doc, spec), item]);
}

/** All items as they are stored, even invalid ones, because the whole list is written back. */
function itemsAt(doc: Document, { path }: UiChecklist): unknown[] {
  const items = getPath(doc, path);
  return Array.isArray(items) ? [...(items as unknown[])] : [];
}

function fieldsOf(item: unknown): DocumentData {
  return typeof item === "object" && item !== null ? (item as DocumentData) : {};
}

function itemsPatch(doc: Document, { path }: UiChecklist, items: unknown[]): DocumentPatch {
  const key = dataKey(path);
  return key === undefined ? {} : { data: { ...doc.data, [key]: items } };
}

/** What the user has typed into a form and not saved: the body, and the fields by key. */
export interface FormDraft {
  values: Record<string, string>;
  body?: string;
  /** The body when the user began to type. */
  baseBody?: string;
}

export const EMPTY_DRAFT: FormDraft = { values: {} };

/** The value in the form that an input needs. */
export function formValue(doc: Document | undefined, field: UiFormField): string {
  if (!doc) return "";
  const stored = field.target === "title" ? doc.title : doc.data[field.key];
  const text = plainText(stored);
  if (field.input !== "date" && field.input !== "datetime") return text;
  const ms = isDateOnly(text) ? undefined : readMs(text);
  const local = ms === undefined ? text : toLocalNaive(ms);
  return local.slice(0, field.input === "date" ? 10 : 16);
}

export function missingRequired(form: UiForm, valueOf: (field: UiFormField) => string): string[] {
  return form.fields
    .filter((field) => field.required && !valueOf(field).trim())
    .map(({ label }) => label);
}

function storedValue({ input }: UiFormField, text: string): unknown {
  if (input === "number") return Number.isNaN(Number(text)) ? text : Number(text);
  if (input === "datetime") return toStoredTime(text) ?? text;
  return text;
}

export function formToInput(form: UiForm, docType: string, draft: FormDraft): DocumentInput {
  const data = { ...form.createDefaults };
  let title = "";
  for (const field of form.fields) {
    const text = (draft.values[field.key] ?? "").trim();
    if (field.target === "title") title = text;
    else if (text) data[field.key] = storedValue(field, text);
  }
  return { type: docType, title, data, ...(draft.body && { body: draft.body }) };
}

/** Fields that the user didn't touch keep their value, even if the input can't show it. */
export function formToPatch(form: UiForm, doc: Document, draft: FormDraft) {
  const data = { ...doc.data };
  const patch: DocumentPatch & { baseBody?: string } = {};
  for (const field of form.fields) {
    const typed = draft.values[field.key];
    if (typed === undefined || typed === formValue(doc, field)) continue;
    const text = typed.trim();
    if (field.target === "title") {
      patch.title = text;
      continue;
    }
    if (text) data[field.key] = storedValue(field, text);
    else delete data[field.key];
    patch.data = data;
  }
  if (draft.body !== undefined)
    Object.assign(patch, { body: draft.body, baseBody: draft.baseBody });
  return patch;
}
