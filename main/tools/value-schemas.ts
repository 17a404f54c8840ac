// The schemas of single values. Tools describe their input with them, and plugins their documents.

import type { JsonSchema } from "../../shared/agent.ts";

export function textProp(description?: string): JsonSchema {
  return described({ type: "string" }, description);
}

export function numberProp(description?: string): JsonSchema {
  return described({ type: "number" }, description);
}

export function flagProp(description?: string): JsonSchema {
  return described({ type: "boolean" }, description);
}

/**
 * The allowed values go into enum in the given order. With an empty list, enum is still written.
 */
export function choiceProp(values: readonly string[], description?: string): JsonSchema {
  return described({ type: "string", enum: values }, description);
}

export function listProp(items: JsonSchema, description?: string): JsonSchema {
  return described({ type: "array", items }, description);
}

export function objectProp(
  required: readonly string[],
  properties: Record<string, unknown>,
  description?: string,
): JsonSchema {
  // Without required names the keyword is left out: the length 0 ends the && and spreading a
  // number adds nothing. So objectProp([], {}) gives { type: "object", properties: {} }.
  const schema = { type: "object", properties, ...(required.length && { required }) };
  return described(schema, description);
}

function described(schema: JsonSchema, description: string | undefined): JsonSchema {
  // Only undefined leaves the description out. Otherwise a copy gets it, and the passed schema
  // stays unchanged.
  return description === undefined ? schema : { ...schema, description };
}
