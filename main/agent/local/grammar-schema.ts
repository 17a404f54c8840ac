// The on-device runtime's grammar knows less than JSON Schema: it requires every property, and one
// schema without a type makes the whole request fail. So schemas are rewritten first, and allow
// more where there is no exact form. For a property that it leaves out, the model writes null.

import type { GbnfJsonSchema } from "node-llama-cpp";
import type { JsonSchema } from "../../../shared/agent.ts";
import { isRecord, recordOf } from "../../../shared/json.ts";

/**
 * Translates tool schemas for the grammar and cleans up the values that come back. On the way out,
 * convert walks the schema, and resolve first replaces the references and merges the allOf parts
 * of each piece it meets. Optional properties gain null as an allowed value. On the way back,
 * dropNulls walks the value beside the original schema and removes those nulls again. Both ways
 * rely on resolve, variantsOf and requiredOf, so a change there must suit both.
 */
type Primitive = string | number | boolean | null;
type PrimitiveType = "string" | "number" | "integer" | "boolean" | "null";

const PRIMITIVE_TYPES: readonly unknown[] = ["string", "number", "integer", "boolean", "null"];
/** A schema may refer to itself without end. Parts after this many allow any value. */
const MAX_PARTS = 500;

/**
 * What is passed down during a conversion. The list of open references belongs to one path through
 * the schema and is copied when it grows.
 */
interface Scope {
  root: JsonSchema;
  /** The references that are being followed. One that leads back to itself allows any value. */
  open: readonly string[];
  /**
   * An object rather than a number, so that copies of the scope made by spreading still count down
   * together.
   */
  parts: { left: number };
}

function scopeOf(root: JsonSchema): Scope {
  // The root counts as open from the start, so a "#" inside it isn't unfolded a second time.
  return { root, open: ["#"], parts: { left: MAX_PARTS } };
}

/** Converts the parameters of a function: an object that has only the properties named here. */
export function toGrammarSchema(root: JsonSchema): GbnfJsonSchema {
  const { schema, scope } = resolve(root, scopeOf(root));
  return objectSchema(schema, scope, false);
}

/** Removes the nulls that the model wrote for properties it left out. */
export function withoutPlaceholders(params: unknown, schema: JsonSchema): unknown {
  return dropNulls(params, schema, schema);
}

function convert(value: unknown, outer: Scope): GbnfJsonSchema {
  // The children must be converted with the scope returned here, not with outer, or a reference
  // followed at this level would be forgotten and could unfold again below.
  const { schema, scope } = resolve(value, outer);
  const described = describedBy(schema);

  if (isPrimitive(schema.const)) return { const: schema.const, ...described };
  // An enum that holds objects or lists can't be written as a grammar enum. It falls through to
  // the type, or to any value if there is none.
  if (Array.isArray(schema.enum) && schema.enum.length > 0 && schema.enum.every(isPrimitive)) {
    return { enum: schema.enum, ...described };
  }

  const variants = variantsOf(schema);
  // If a type stands beside the variants, the type alone decides, and the variants are left out of
  // the grammar.
  if (schema.type === undefined && variants.length > 0) {
    return oneOf(
      variants.map((variant) => convert(variant, scope)),
      described,
    );
  }

  // A list of types is split up: ["string", "null"] stays one form with two types, while
  // ["object", "string"] becomes a oneOf of two forms.
  const types = typesOf(schema);
  const primitives = types.filter((type): type is PrimitiveType => PRIMITIVE_TYPES.includes(type));
  const forms: GbnfJsonSchema[] = [];
  if (types.includes("object")) forms.push(objectSchema(schema, scope, true));
  if (types.includes("array")) forms.push(arraySchema(schema, scope));
  if (primitives.length > 0) {
    forms.push({ type: primitives.length === 1 ? primitives[0]! : primitives, ...described });
  }
  if (forms.length === 0) return anyValue(described);
  return forms.length === 1 ? forms[0]! : oneOf(forms, described);
}

function objectSchema(schema: JsonSchema, scope: Scope, freeWhenEmpty: boolean): GbnfJsonSchema {
  const properties = recordOf(schema.properties);
  const required = requiredOf(schema);
  const converted = Object.entries(properties).map(([name, property]) => {
    const form = convert(property, scope);
    // The grammar demands that the property be written, so an optional one must at least allow
    // null.
    return [name, required.has(name) ? form : orNull(form)] as const;
  });
  const { additionalProperties: more } = schema;
  // A nested { type: "object" } with no named properties accepts any content unless
  // additionalProperties is false. For the parameters of a function the flag is false, so a
  // function without parameters gets an empty object. If additionalProperties is a schema, its
  // converted form replaces the true set here.
  const free = freeWhenEmpty && converted.length === 0 && more !== false;
  return {
    type: "object",
    properties: Object.fromEntries(converted),
    ...(free && { additionalProperties: true }),
    ...(isRecord(more) && { additionalProperties: convert(more, scope) }),
    ...describedBy(schema),
  };
}

function arraySchema(schema: JsonSchema, scope: Scope): GbnfJsonSchema {
  const { items } = schema;
  return {
    type: "array",
    items: isRecord(items) ? convert(items, scope) : anyValue({}),
    ...describedBy(schema),
  };
}

/**
 * Adds null in the simplest way the form permits: { enum: ["x"] } becomes ["x", null], "string"
 * becomes ["string", "null"], and a oneOf gets one more member. A const, an object or a list is
 * wrapped in a new oneOf. Enums and primitive types that already allow null are returned
 * unchanged.
 */
function orNull(form: GbnfJsonSchema): GbnfJsonSchema {
  if ("enum" in form) {
    return form.enum.includes(null) ? form : { ...form, enum: [...form.enum, null] };
  }
  if ("oneOf" in form) return { ...form, oneOf: [...form.oneOf, { type: "null" }] };
  if ("type" in form && form.type !== "object" && form.type !== "array") {
    const types = [form.type].flat() as PrimitiveType[];
    return types.includes("null") ? form : { ...form, type: [...types, "null"] };
  }
  return oneOf([form, { type: "null" }], {});
}

function anyValue(described: Described): GbnfJsonSchema {
  const primitive = { type: ["string", "number", "boolean", "null"] } as const;
  const forms = [primitive, { type: "array" }, { type: "object", additionalProperties: true }];
  return oneOf(forms as GbnfJsonSchema[], described);
}

function oneOf(forms: GbnfJsonSchema[], described: Described): GbnfJsonSchema {
  return { oneOf: forms, ...described };
}

interface Described {
  description?: string;
}

function describedBy({ description }: JsonSchema): Described {
  return typeof description === "string" && description ? { description } : {};
}

/** The schema with its references replaced and its `allOf` parts merged. */
function resolve(value: unknown, scope: Scope): { schema: JsonSchema; scope: Scope } {
  // Counts the calls of the whole conversion. Once 500 are used up, each further part becomes an
  // empty schema, which convert turns into any value.
  if (scope.parts.left-- <= 0) return { schema: {}, scope };
  const { $ref, allOf, ...own } = recordOf(value);
  if (typeof $ref === "string") {
    // The reference is already being followed on this path. Only its description is kept, so the
    // part allows any value.
    if (scope.open.includes($ref)) return { schema: { ...describedBy(own) }, scope };
    const inner = { ...scope, open: [...scope.open, $ref] };
    const target = resolve(referenced($ref, scope.root), inner);
    // Keywords beside the reference win over those of its target. The target's scope is returned
    // because it also holds the references followed on the way there.
    return { schema: { ...target.schema, ...own }, scope: target.scope };
  }
  if (!Array.isArray(allOf)) return { schema: own, scope };

  const members = (allOf as unknown[]).map((member) => resolve(member, scope));
  const schemas = [...members.map((member) => member.schema), own];
  // Later members win for ordinary keywords, and the schema's own come last. Properties and
  // required names are gathered from all of them instead: a member that requires b and one that
  // has c give an object with b and c, of which b is required.
  const merged = Object.assign({}, ...schemas) as JsonSchema;
  if (schemas.some((schema) => isRecord(schema.properties))) {
    merged.type = "object";
    merged.properties = Object.assign({}, ...schemas.map((schema) => recordOf(schema.properties)));
    merged.required = schemas.flatMap((schema) => [...requiredOf(schema)]);
  }
  return {
    schema: merged,
    scope: { ...scope, open: members.flatMap((member) => member.scope.open) },
  };
}

/** The same for checking values. They have an end, so here a schema may refer to itself. */
function resolved(value: unknown, root: JsonSchema): JsonSchema {
  // An empty open list lets "#" be followed here, unlike in a conversion. The walk still ends,
  // because dropNulls goes no deeper than the value does.
  return resolve(value, { ...scopeOf(root), open: [] }).schema;
}

function referenced(path: string, root: JsonSchema): unknown {
  // Only references within the same document can be followed. Others give an empty schema and so
  // allow any value.
  if (!path.startsWith("#")) return {};
  const keys = path.split("/").slice(1);
  // "#/$defs/A" leads to root.$defs.A, and "#" alone to the root. "~1" must be replaced before
  // "~0": the other way round, "~01" would end as "/" instead of "~1".
  return keys.reduce<unknown>(
    (value, key) => recordOf(value)[key.replaceAll("~1", "/").replaceAll("~0", "~")],
    root,
  );
}

function dropNulls(value: unknown, schemaValue: unknown, root: JsonSchema): unknown {
  const schema = resolved(schemaValue, root);
  if (Array.isArray(value)) {
    return value.map((item) => dropNulls(item, itemsOf(schema, root), root));
  }
  if (!isRecord(value)) return value;

  const { properties, required } = objectFormOf(schema, value, root);
  // A null goes only if the schema names the property and doesn't require it. Under a required or
  // unknown name it may be a real value, so it stays. Nulls that are items of a list stay as well.
  const kept = Object.entries(value).filter(
    ([name, item]) => item !== null || !(name in properties) || required.has(name),
  );
  return Object.fromEntries(
    kept.map(([name, item]) => [name, dropNulls(item, properties[name], root)]),
  );
}

function itemsOf(schema: JsonSchema, root: JsonSchema): unknown {
  if (schema.items !== undefined) return schema.items;
  return variantsOf(schema)
    .map((variant) => resolved(variant, root).items)
    .find((items) => items !== undefined);
}

/** Finds which of several object schemas fits a value: the one that has all its property names. */
function objectFormOf(schema: JsonSchema, value: Record<string, unknown>, root: JsonSchema) {
  // The model writes all the properties of the variant it chose, so their names show which one it
  // was. For { b: null } against a string or an object with b, the object is found and the null
  // can go. If several forms fit, the first wins; if none does, no property counts as known and
  // the nulls stay.
  const forms = [schema, ...variantsOf(schema).map((variant) => resolved(variant, root))];
  const form = forms.find(
    ({ properties }) =>
      isRecord(properties) && Object.keys(value).every((name) => name in properties),
  );
  return { properties: recordOf(form?.properties), required: requiredOf(form ?? {}) };
}

function variantsOf({ anyOf, oneOf }: JsonSchema): unknown[] {
  return [anyOf, oneOf].flatMap((variants) =>
    Array.isArray(variants) ? (variants as unknown[]) : [],
  );
}

function typesOf(schema: JsonSchema): unknown[] {
  if (schema.type !== undefined) return [schema.type].flat();
  // A schema may leave out its type. Properties then imply an object and items a list; with
  // neither, the empty result leads convert to any value.
  if (isRecord(schema.properties)) return ["object"];
  return schema.items === undefined ? [] : ["array"];
}

function requiredOf({ required }: JsonSchema): Set<unknown> {
  return new Set(Array.isArray(required) ? required : []);
}

function isPrimitive(value: unknown): value is Primitive {
  return value === null || ["string", "number", "boolean"].includes(typeof value);
}
