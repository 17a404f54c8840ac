// Repairs the schemas of tools. Anybody may have written them, and with a single invalid one, model
// servers refuse every request. In doubt, the repaired schema allows more, since each tool checks
// its arguments anyway.

import type { JsonSchema } from "../../shared/agent.ts";
import { isRecord, recordOf } from "../../shared/json.ts";

const TYPES: unknown[] = ["string", "number", "integer", "boolean", "array", "object", "null"];

type Reading = (value: unknown) => unknown;

const isText = (value: unknown) => typeof value === "string";
const text: Reading = (value) => (isText(value) ? value : undefined);
const number: Reading = (value) => (typeof value === "number" ? value : undefined);
const filled = (list: unknown[]) => (list.length > 0 ? list : undefined);
const schemas: Reading = (value) =>
  Array.isArray(value) ? filled(value.map(validSchema)) : undefined;
const schemasByName: Reading = (value) =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, part]) => [name, validSchema(part)]))
    : undefined;

/** Each returns the keyword's value if it is valid. Other keywords may have any value. */
const KEYWORDS = new Map<string, Reading>([
  ["type", (value) => (TYPES.includes(value) ? value : filled(listOf(value, isType)))],
  ["enum", (value) => filled(listOf(value, () => true))],
  ["required", (value) => filled(listOf(value, isText))],
  ...["properties", "patternProperties", "$defs", "definitions"].map(each(schemasByName)),
  ...["anyOf", "oneOf", "allOf", "prefixItems"].map(each(schemas)),
  ...["items", "additionalProperties", "not"].map(each(validSchema)),
  ...["title", "description", "format", "pattern", "$ref"].map(each(text)),
  ...["minimum", "maximum", "exclusiveMinimum", "exclusiveMaximum", "multipleOf"].map(each(number)),
  ...["minLength", "maxLength", "minItems", "maxItems"].map(each(number)),
]);

function each(reading: Reading): (keyword: string) => [string, Reading] {
  return (keyword) => [keyword, reading];
}

function isType(value: unknown): boolean {
  return TYPES.includes(value);
}

function listOf(value: unknown, isGood: (entry: unknown) => boolean): unknown[] {
  return Array.isArray(value) ? [...new Set(value.filter(isGood))] : [];
}

function validSchema(value: unknown): JsonSchema | boolean {
  if (typeof value === "boolean") return value;
  // Many authors write only the type, as in { name: "string" }.
  const written = isText(value) ? { type: value } : recordOf(value);
  const schema: JsonSchema = Object.fromEntries(
    Object.entries(written)
      .map(([name, part]) => [name, (KEYWORDS.get(name) ?? ((any) => any))(part)] as const)
      .filter(([, part]) => part !== undefined),
  );
  const isList = [schema.type].flat().includes("array");
  return isList && schema.items === undefined ? { ...schema, items: {} } : schema;
}

/** The parameters of a function. They must be an object, without a choice of forms at the top. */
export function toParameters(inputSchema: JsonSchema | undefined): JsonSchema {
  const { anyOf, oneOf, allOf, enum: _, not: __, ...schema } = recordOf(validSchema(inputSchema));
  const forms = [anyOf, oneOf, allOf].flat().map((form) => recordOf(recordOf(form).properties));
  const properties = Object.assign({}, ...forms, schema.properties) as JsonSchema;
  return { ...schema, type: "object", properties };
}
