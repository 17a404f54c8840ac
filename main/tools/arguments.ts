// Reads the arguments of a tool call as the model wrote them. Nobody has checked them against the
// schema yet. Models write null for what they leave out, and numbers as text.

import type { JsonSchema } from "../../shared/agent.ts";
import { isRecord, recordOf } from "../../shared/json.ts";
import { PluginError } from "../lib/errors.ts";
import { asDeclared, type ToolContext } from "./tool-registry.ts";

export type ToolArguments = Record<string, unknown>;

export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** Reads the arguments of a built-in tool. `ToolContext.inChat` says who gets the lenient rules. */
export function argumentsOf(
  input: unknown,
  schema: JsonSchema | undefined,
  call: ToolContext,
): ToolArguments {
  const given = recordOf(input);
  // The call of a script is tried as if it came from the chat, and must then do the same.
  if (!call.inChat || call.inChat.agreed) return given;
  refuseUnknown(given, schema ?? {}, call);
  return withoutFillers(given);
}

// An empty name or id can't be meant, nor can several empty arguments: they show a model that fills
// in every one. Then all of them are ignored.
function withoutFillers(input: ToolArguments): ToolArguments {
  const names = [input.id, input.title, input.new_title, input.script_name];
  if (!names.includes("") && Object.values(input).filter(isEmpty).length < 2) return input;
  return Object.fromEntries(Object.entries(input).filter(([, value]) => !isEmpty(value)));
}

function isEmpty(value: unknown): boolean {
  return value === "" || (typeof value === "object" && Object.keys(value ?? {}).length === 0);
}

// A note's text under a wrong name would be lost, and the model told that all went well. Scripts
// are checked when they are saved, and may pass on more than a tool reads.
function refuseUnknown(input: unknown, schema: JsonSchema, { inChat }: ToolContext): void {
  if (!inChat) return;
  const known = Object.keys(recordOf(schema.properties));
  const unknown = Object.entries(recordOf(input))
    .filter(([name, value]) => !known.includes(name) && isGiven(value) && !isEmpty(value))
    .map(([name]) => name);
  if (unknown.length === 0) return;
  throw new PluginError(
    `Nothing was done: there is no argument ${unknown.join(", ")} here, only ${known.join(", ") || "none"}`,
  );
}

/** With a parameter missing, a script would write "undefined ml" and report that all went well. */
export function paramsOf(given: unknown, schema: JsonSchema, call: ToolContext): unknown {
  const params = asDeclared(given ?? {}, schema);
  const properties = Object.entries(recordOf(schema.properties));
  if (!isRecord(params) || properties.length === 0) return params;
  const defaults = properties.flatMap(([name, part]) => {
    const value = recordOf(part).default;
    return value === undefined || isGiven(params[name]) ? [] : [[name, value] as const];
  });
  const all = { ...params, ...Object.fromEntries(defaults) };
  const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
  const missing = required.filter((name) => all[String(name)] === undefined);
  if (missing.length && call.inChat)
    throw new PluginError(`Nothing was done: ${missing.join(", ")} is missing`);
  if (!schema.additionalProperties) refuseUnknown(all, schema, call);
  return all;
}

export function textOf(value: unknown): string | undefined {
  if (!isGiven(value)) return undefined;
  return typeof value === "string" ? value : JSON.stringify(value);
}

export function choiceOf<Choice extends string>(
  value: unknown,
  choices: readonly Choice[],
  field: string,
): Choice | undefined {
  const text = filledText(value);
  const choice = choices.find((known) => known === text);
  if (text && !choice) throw new PluginError(`${field} must be one of ${choices.join("|")}`);
  return choice;
}

export function filledText(value: unknown): string | undefined {
  return textOf(value)?.trim() || undefined;
}

export function textsOf(value: unknown): string[] | undefined {
  if (!isGiven(value)) return undefined;
  return (Array.isArray(value) ? value : [value]).map((entry) => textOf(entry) ?? "");
}

/** Models that fill in every argument write one blank tag when they mean none. */
export function tagsOf(value: unknown): string[] | undefined {
  const given = textsOf(typeof value === "string" ? value.split(",") : value);
  const tags = given?.filter((tag) => tag.trim() !== "");
  return given?.length && !tags?.length ? undefined : tags;
}

export function tagOf(value: unknown): string | undefined {
  return filledText(value)?.toLowerCase();
}

/** A yes or no, which models also write as text. */
export function switchOf(value: unknown, byDefault: boolean): boolean {
  const text = filledText(value)?.toLowerCase();
  return text === undefined ? byDefault : !["false", "no", "off", "0"].includes(text);
}

export function limitOf(value: unknown, byDefault: number): number {
  const limit = Math.floor(Number(value));
  return limit > 0 ? limit : byDefault;
}

export interface DocumentReference {
  id?: string;
  title?: string;
  /** Part of the title is enough if only one document matches: "the dentist" for "Dentist Lea". */
  part?: boolean;
}

/** For calls that delete or overwrite: they need the whole title. */
export function referenceOf(input: ToolArguments): DocumentReference {
  return { id: textOf(input.id) || undefined, title: textOf(input.title) || undefined };
}

export function partOf(input: ToolArguments, { inChat }: ToolContext): DocumentReference {
  return { ...referenceOf(input), part: inChat !== undefined };
}
