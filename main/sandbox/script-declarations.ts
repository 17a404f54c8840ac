// Describes for the type checker what a script can use, and makes samples for the trial run.

import type { JsonSchema } from "../../shared/agent.ts";
import type { CapabilityGrant } from "../../shared/grants.ts";
import { isRecord } from "../../shared/json.ts";
import { EVERYDAY_DECLARATIONS } from "./everyday.ts";
import type { ToolDefinition } from "../tools/tool-registry.ts";

const IDENTIFIER_RE = /^[A-Za-z_$][A-Za-z0-9_$]*$/;
/**
 * Anything nested deeper becomes `any`, which also brings a schema that contains itself to an end.
 */
const DEEPEST_TYPE = 10;
const DEEPEST_SAMPLE = 6;

export type LookupTool = (
  name: string,
) => Pick<ToolDefinition, "inputSchema" | "outputSchema"> | undefined;

interface DeclaredScript {
  paramsSchema: JsonSchema;
  grant: CapabilityGrant;
}

/**
 * Builds the declarations that a script is checked against, from its parameters and its grant. A
 * tool that `lookupTool` doesn't know adds a problem and is left out, while the others are still
 * declared.
 */
export function buildGlobalsDts(
  { paramsSchema, grant }: DeclaredScript,
  lookupTool: LookupTool,
): { text: string; problems: string[] } {
  const problems: string[] = [];
  const members: string[] = [];
  for (const name of grant.tools) {
    const tool = lookupTool(name);
    if (!tool) {
      problems.push(`grant names unknown tool "${name}" — remove it or use a registered tool name`);
      continue;
    }
    // If the tool requires no field, the script may call it without an argument.
    const optional = requiresInput(tool.inputSchema) ? "" : "?";
    const input = tsTypeFromSchema(tool.inputSchema);
    const output = tool.outputSchema ? tsTypeFromSchema(tool.outputSchema) : "any";
    members.push(`${propertyKey(name)}(input${optional}: ${input}): Promise<${output}>;`);
  }
  // The store and `fetch` are declared only if the grant has document types or hosts, so using
  // them without a grant is already a type error.
  const store = grant.docTypes.length ? storeDeclarations(grant.docTypes) : undefined;
  members.push(...(store?.members ?? []));
  if (grant.network.length) members.push(FETCH_MEMBER);

  const text = [
    ...(store ? [store.interfaces] : []),
    `declare const params: ${tsTypeFromSchema(paramsSchema)};`,
    // For the type checker, "{}" would be an empty object that can still be filled.
    `declare const tools: ${members.length ? `{\n${members.join("\n")}\n}` : "Record<never, never>"};`,
    "declare const console: { log(...values: any[]): void; warn(...values: any[]): void; error(...values: any[]): void };",
    EVERYDAY_DECLARATIONS,
  ].join("\n");
  return { text, problems };
}

const FETCH_MEMBER =
  "fetch(input: { url: string; method?: string; headers?: Record<string, string>; body?: string }): Promise<{ status: number; headers: Record<string, string>; text: string }>;";

function storeDeclarations(docTypes: readonly string[]) {
  // For the types note and task this is `"note" | "task"`. The same union limits what can be
  // created and what can be listed or searched for.
  const type = docTypes.map((name) => JSON.stringify(name)).join(" | ");
  const interfaces = `interface __Document {
  id: string; space: string; type: ${type}; title: string; body: string;
  data: Record<string, any>; tags: string[]; createdAt: string; updatedAt: string;
}
interface __Link { id?: string; title: string; type?: string }
interface __SearchHit { id: string; space: string; type: string; title: string; snippet: string }`;
  const members = [
    `store_create(input: { space?: string; type: ${type}; title: string; body?: string; data?: Record<string, any>; tags?: string[] }): Promise<__Document>;`,
    "store_get(input: { id: string }): Promise<__Document | null>;",
    "store_update(input: { id: string; title?: string; body?: string; data?: Record<string, any>; tags?: string[]; space?: string }): Promise<__Document>;",
    "store_delete(input: { id: string }): Promise<boolean>;",
    `store_list(input?: { type?: ${type}; space?: string; tag?: string; title?: string; limit?: number } | null): Promise<__Document[]>;`,
    `store_search(input: { query: string; types?: (${type})[]; space?: string; limit?: number }): Promise<__SearchHit[]>;`,
    "store_links(input: { id: string }): Promise<{ outgoing: __Link[]; incoming: __Link[] }>;",
  ];
  return { interfaces, members };
}

/**
 * Turns a JSON schema into the text of a TypeScript type. The first case that fits wins, so
 * `const` and `enum` come before the wider `type`, and fields next to an `anyOf` are ignored. What
 * it can't express becomes `any`, so that the check doesn't refuse a script for it.
 */
function tsTypeFromSchema(schema: unknown, depth = 0): string {
  if (schema === false) return "never";
  if (!isRecord(schema) || depth > DEEPEST_TYPE) return "any";
  const inner = (part: unknown) => tsTypeFromSchema(part, depth + 1);
  // Each part gets brackets, because `&` binds more tightly than `|` and a union within an `allOf`
  // would otherwise fall apart.
  const each = (parts: unknown[], sign: string) =>
    parts.map((part) => `(${inner(part)})`).join(` ${sign} `);

  if (schema.const !== undefined) return JSON.stringify(schema.const);
  if (Array.isArray(schema.enum)) {
    // An empty list joins to an empty text, which would be a syntax error in the declarations, so
    // it becomes `never`.
    return schema.enum.map((value) => JSON.stringify(value)).join(" | ") || "never";
  }
  const oneOf = [schema.anyOf, schema.oneOf].find(isFilledList);
  if (oneOf) return each(oneOf, "|");
  if (isFilledList(schema.allOf)) return each(schema.allOf, "&");
  // Each type gets a copy of the whole schema, so that `items` and `properties` still apply to it.
  // `["string", "null"]` becomes `(string) | (null)`.
  if (Array.isArray(schema.type)) {
    return (
      each(
        schema.type.map((type: unknown) => ({ ...schema, type })),
        "|",
      ) || "any"
    );
  }
  switch (schema.type) {
    case "string":
    case "boolean":
    case "null":
      return schema.type;
    case "number":
    case "integer":
      return "number";
    case "array":
      // Without the brackets, `"a" | "b"[]` would mean one text or a list of the other.
      return `(${inner(schema.items)})[]`;
    case "object":
      return objectType(schema, inner);
    default:
      return "any";
  }
}

function objectType(schema: JsonSchema, inner: (part: unknown) => string): string {
  const properties = Object.entries((schema.properties ?? {}) as JsonSchema);
  if (properties.length === 0) return "Record<string, any>";
  const required = Array.isArray(schema.required) ? schema.required : [];
  const fields = properties.map(
    ([name, part]) => `${propertyKey(name)}${required.includes(name) ? "" : "?"}: ${inner(part)};`,
  );
  const { additionalProperties: more } = schema;
  // Further keys are `any`, whatever their schema says, because TypeScript demands that all named
  // fields fit the type of an index signature.
  if (more === true || isRecord(more)) fields.push("[key: string]: any;");
  return `{ ${fields.join(" ")} }`;
}

/**
 * Makes one plausible value for the trial run. Values that the schema itself gives come first, as
 * they fit better than an invented one: the default, then the first example, `const` and the first
 * of `enum`. Below `DEEPEST_SAMPLE` levels, and where no type is known, it is null.
 */
export function sampleFromSchema(schema: unknown, depth = 0): unknown {
  if (!isRecord(schema) || depth > DEEPEST_SAMPLE) return null;
  const inner = (part: unknown) => sampleFromSchema(part, depth + 1);
  if (schema.default !== undefined) return schema.default;
  if (isFilledList(schema.examples)) return schema.examples[0];
  if (schema.const !== undefined) return schema.const;
  if (isFilledList(schema.enum)) return schema.enum[0];
  const parts = [schema.anyOf, schema.oneOf, schema.allOf].find(isFilledList);
  if (parts) return inner(parts[0]);

  const type: unknown = Array.isArray(schema.type) ? schema.type[0] : schema.type;
  switch (type) {
    case "string":
      return typeof schema.format === "string"
        ? (TEXT_SAMPLES[schema.format] ?? "sample")
        : "sample";
    case "number":
    case "integer":
      return sampleNumber(schema);
    case "boolean":
      return true;
    case "array":
      // One item rather than none, so that a loop over the list has something to work on.
      return schema.items ? [inner(schema.items)] : [];
    case "object":
      // Optional fields are filled as well, not only the required ones.
      return Object.fromEntries(
        Object.entries((schema.properties ?? {}) as JsonSchema).map(([name, part]) => [
          name,
          inner(part),
        ]),
      );
    default:
      return null;
  }
}

/**
 * Samples by the `format` of a text. A format that isn't listed here gives "sample".
 */
const TEXT_SAMPLES: Record<string, string> = {
  date: "2026-01-15",
  "date-time": "2026-01-15T09:30:00Z",
  time: "09:30:00",
  duration: "PT30M",
  email: "ann@example.org",
  hostname: "example.org",
  uri: "https://example.org/",
  url: "https://example.org/",
  uuid: "123e4567-e89b-42d3-a456-426614174000",
};

/**
 * Takes 1 and moves it into the range: a minimum of 5 gives 5, a maximum of 0 gives 0, and no
 * limits leave 1. An exclusive minimum of 3 gives 4.
 */
function sampleNumber({ minimum, maximum, exclusiveMinimum }: JsonSchema): number {
  if (typeof exclusiveMinimum === "number") return exclusiveMinimum + 1;
  const least = typeof minimum === "number" ? minimum : -Infinity;
  const most = typeof maximum === "number" ? maximum : Infinity;
  return Math.min(Math.max(1, least), most);
}

/**
 * A name such as `get-page` isn't an identifier and has to be quoted as a key.
 */
function propertyKey(name: string): string {
  return IDENTIFIER_RE.test(name) ? name : JSON.stringify(name);
}

function requiresInput(schema: JsonSchema | undefined): boolean {
  return isFilledList(schema?.required);
}

function isFilledList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0;
}
