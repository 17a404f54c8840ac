// What built-in plugins are written with. Their tools are plain functions over the document store,
// and all find and report documents in the same way.

import { rangeEndMs } from "../../shared/day-keys.ts";
import type { Document, DocumentInput } from "../../shared/documents.ts";
import { toStoredTime, toUtcInstant, weekdayOf } from "../../shared/time.ts";
import { isRecord } from "../../shared/json.ts";
import type { DocType, PluginManifest } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import { BY_HAND, type ToolContext } from "./tool-registry.ts";
import { type BodyCheck, DEFAULT_SPACE, type DocumentStore } from "../documents/document-store.ts";
import { withoutWebPictures } from "../documents/web-pictures.ts";
import type { PluginContext, PluginDefinition } from "./plugin-host.ts";
import { argumentsOf, tagsOf, type DocumentReference } from "./arguments.ts";
import { askingStore } from "./loss.ts";
import { bySoonest, insteadOf, namedAll, onlyWithWords } from "./closest-titles.ts";
import { listProp, textProp } from "./value-schemas.ts";

export type PluginMeta = Pick<PluginManifest, "id" | "name" | "version" | "description">;

export interface ToolSpecification {
  name: string;
  description: string;
  /** The arguments, each with its JSON schema. */
  properties?: Record<string, unknown>;
  required?: string[];
  runsOnce?: boolean;
  /** The tool may take away, change or share what is there, and works in the store alone. */
  mayLose?: boolean;
  /** The input is what the model wrote. It hasn't been checked against the schema. */
  run(input: Record<string, unknown>, plugin: PluginContext, call: ToolContext): unknown;
}

export function definePlugin(
  meta: PluginMeta,
  docTypes: DocType[],
  tools: ToolSpecification[],
  ui?: PluginManifest["ui"],
): PluginDefinition {
  const types = docTypes.map(({ type }) => type);
  return {
    manifest: { ...meta, docTypes, tools: tools.map(declarationOf), ui },
    activate: (plugin) =>
      tools.map((tool) => {
        const declaration = declarationOf(tool);
        const run = (input: unknown, call: ToolContext) =>
          plugin.store.oncePerCall(call, () => {
            const given = argumentsOf(input, declaration.inputSchema, call);
            if (!call.inChat) return tool.run(given, plugin, call);
            const store = tool.mayLose ? askingStore(plugin, call) : plugin.store;
            const result = store.checkingBodies(pictureCheck(call), () =>
              tool.run(given, { ...plugin, store }, call),
            );
            return result instanceof Promise ? result : sparing(result, types);
          });
        return {
          ...declaration,
          ...(tool.runsOnce && { runsOnce: true }),
          execute: async (input: unknown, call: ToolContext = { taskId: "", callId: "" }) =>
            run(input, call),
          ...(tool.mayLose && {
            findLoss: (input: unknown, call: ToolContext) =>
              tryOut(plugin.store, () => run(input, call)),
          }),
        };
      }),
  };
}

function declarationOf({ name, description, properties = {}, required }: ToolSpecification) {
  return { name, description, inputSchema: { type: "object", properties, required } };
}

/** Opening a note sends requests for its pictures, and a stranger may have ordered one. */
function pictureCheck({ inChat }: ToolContext): BodyCheck | undefined {
  if (!inChat?.hasJustReadStrangers) return undefined;
  return (write) => withoutWebPictures(write, () => false);
}

/** Does the work and takes it back. It throws if the work can't be done. */
export function tryOut(store: Pick<DocumentStore, "transaction">, work: () => unknown): void {
  const takenBack = new Error("only tried");
  try {
    store.transaction(() => {
      work();
      throw takenBack;
    });
  } catch (error) {
    if (error !== takenBack) throw error;
  }
}

export const createCommonProps = {
  tags: listProp(textProp()),
  space: textProp(),
};

export const docRefProps = {
  id: textProp(),
  title: textProp("Present title"),
};

export const isoDateTimeDesc = "Date or time, like 2026-12-31T10:00";

/** A past document may have the same title as a coming one, so current documents come first. */
export function resolveDoc(
  store: Pick<DocumentStore, "get" | "list">,
  type: string | readonly string[],
  reference: DocumentReference,
  label: string,
  isCurrent?: (document: Document) => boolean,
): Document {
  const types = [type].flat();
  const listed = (title?: string) =>
    types.flatMap((each) => store.list({ type: each, ...(title && { title }) })).sort(bySoonest);
  const candidates = () => {
    const documents = listed();
    const current = isCurrent ? documents.filter(isCurrent) : documents;
    return current.length ? current : documents;
  };
  const choice = (text?: string) => insteadOf(text, candidates());

  const { id, title } = reference;
  if (id) {
    // The search returns ids with "docs:" before them. Somebody else's document could be named so.
    const document = store.get(id.replace(/^docs:/, ""));
    if (document && types.includes(document.type)) return document;
    if (!title) throw new PluginError(`no ${label} with id ${id}. ${choice(id)}`);
  }
  if (!title) throw new PluginError(`provide id or title of the ${label}. ${choice()}`);

  const titled = listed(title);
  const current = isCurrent ? titled.filter(isCurrent) : [];
  const [whole, ...others] = current.length ? current : titled;
  // "The list" means no particular one, even if there is a "Packing list".
  const words = title.trim().toLowerCase() === label ? "" : title;
  const found = whole ?? (reference.part ? onlyWithWords(words, candidates()) : undefined);
  if (!found) {
    const [other] = store.list({ title, limit: 1 });
    const hint = other ? ` But one of type ${other.type} has this title. ${BY_HAND}.` : "";
    throw new PluginError(`no ${label} titled "${title}". ${choice(words)}${hint}`);
  }
  if (others.length) {
    const all = namedAll([found, ...others]);
    throw new PluginError(`multiple ${label}s titled "${title}" — use an id: ${all}`);
  }
  return found;
}

/** Leaves out what nearly all rows have in common: a conversation pays for each word. */
function sparing(result: unknown, types: readonly unknown[]): unknown {
  if (Array.isArray(result)) return result.map((entry) => sparing(entry, types));
  if (!isRecord(result) || "body" in result) return result;
  const entries = Object.entries(result).filter(
    ([name, value]) =>
      !(name === "space" && value === DEFAULT_SPACE) && !(name === "type" && types.includes(value)),
  );
  return Object.fromEntries(
    entries.map(([name, value]) => [name, Array.isArray(value) ? sparing(value, types) : value]),
  );
}

export function summarize<Extra extends object>(document: Document, extra?: Extra) {
  const { due, nextFireAt, nextRun } = (extra ?? {}) as Record<string, unknown>;
  const day = weekdayOf(due ?? nextFireAt ?? nextRun);
  const { id, type, title, space, tags } = document;
  return {
    id,
    type,
    title,
    space,
    tags: tags.length ? tags : undefined,
    day,
    ...(extra as Extra),
  };
}

/** Adds to a changed document's summary what it was before, so that the model can put it back. */
export function withChange<Summary extends object>(before: object, after: Summary) {
  const now = new Map(Object.entries(after));
  const was = Object.entries(before).filter(
    ([name, value]) =>
      value !== undefined && JSON.stringify(value) !== JSON.stringify(now.get(name)),
  );
  return { ...after, ...(was.length && { was: Object.fromEntries(was) }) };
}

/** The whole deleted document, so that the model can create it again. */
export function asItWas(summary: object, { body }: Document): { was: object } {
  return { was: { ...summary, ...(body && { notes: body }) } };
}

export function firstRows<Row>(rows: Row[], limit: number) {
  return {
    rows: rows.slice(0, limit),
    more: rows.length > limit ? { truncated: true as const, total: rows.length } : {},
  };
}

/** Reads a time. A day stays a day, anything else becomes a UTC instant. */
export function parseIsoDate(value: unknown, field: string): string {
  return readTime(toStoredTime, value, field);
}

export function parseIsoInstant(value: unknown, field: string): string {
  return readTime(toUtcInstant, value, field);
}

/** The end of a range in epoch milliseconds. If a day is given, it belongs to the range. */
export function parseRangeEnd(value: string, field: string): number {
  parseIsoInstant(value, field);
  return rangeEndMs(value);
}

function readTime(
  read: (text: string) => string | undefined,
  value: unknown,
  field: string,
): string {
  const time = typeof value === "string" ? read(value) : undefined;
  if (time !== undefined) return time;
  const given = typeof value === "string" ? value : JSON.stringify(value);
  throw new PluginError(`${field} must be an ISO-8601 date/datetime, got "${given}"`);
}

/** The tags and space for a new document. What the call leaves out, the store decides. */
export function createCommonFields(
  input: Record<string, unknown>,
): Pick<DocumentInput, "tags" | "space"> {
  const { space } = input;
  return {
    tags: tagsOf(input.tags),
    space: typeof space === "string" && space !== "" ? space : undefined,
  };
}
