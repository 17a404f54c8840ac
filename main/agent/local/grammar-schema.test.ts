/*
 * Checks both directions of the schema rewriting against the real grammar code of the runtime. A
 * sample is written as the model would write it, with null for what is left out; the grammar must
 * accept it, and withoutPlaceholders must give back what the tool should receive. The samples come
 * from sampleOf for the built-in tools and from a table for schemas of other shapes. One test
 * takes the whole way through LocalModelClient with a tiny model file. The runtime, the folder and
 * the tools are set up once and shared by the tests.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getLlama, LlamaLogLevel, type Llama } from "node-llama-cpp";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { JsonSchema } from "../../../shared/agent.ts";
import { writeChatModel } from "../../../tests/stand-ins/tiny-models.ts";
import { builtInTools } from "../../../tests/stand-ins/workspace.ts";
import { toChatTool, type ToolDefinition } from "../../tools/tool-registry.ts";
import { LocalModelClient } from "./chat-client.ts";
import { toGrammarSchema, withoutPlaceholders } from "./grammar-schema.ts";

let llama: Llama;
let folder: string;
let tools: ToolDefinition[];
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "grammar-"));
  const logLevel = LlamaLogLevel.error;
  // Runs on the processor with one thread, so the tests need no graphics card. With build "never"
  // a missing binary fails at once instead of starting a long compilation.
  llama = await getLlama({ gpu: false, build: "never", maxThreads: 1, logLevel });
  tools = await builtInTools();
});
afterAll(async () => {
  // The runtime goes first, since it may still hold the model file that lies in the folder.
  await llama.dispose();
  rmSync(folder, { recursive: true });
});

function grammarOf(schema: JsonSchema) {
  // The schema is known only at run time, so the cast gives the library's type inference something
  // small to work on. It has no effect on the grammar.
  return llama.createGrammarForJsonSchema(toGrammarSchema(schema) as { const: null });
}

test("every built-in tool can be called, with everything given or only what it needs", async () => {
  // Guards the loop below, which would pass without checking anything if the list of tools were
  // empty.
  expect(tools.length).toBeGreaterThan(40);
  for (const tool of tools) {
    const { parameters } = toChatTool(tool).function;
    const grammar = await grammarOf(parameters);
    for (const everything of [true, false]) {
      const { written, meant } = sampleOf(parameters, everything) as Record<string, object>;
      // parse also checks the value against the converted schema and throws if it doesn't fit, so
      // this line already tests toGrammarSchema.
      const read: unknown = grammar.parse(JSON.stringify(written));
      expect(withoutPlaceholders(read, parameters), tool.name).toEqual(meant);
    }
  }
});

test("a model writes a call in which most is left out", async () => {
  const tool = toChatTool(tools.find(({ name }) => name === "todo_add")!);
  // With false, the optional properties are null in written and absent in meant.
  const { written, meant } = sampleOf(tool.function.parameters, false);
  const file = join(folder, "chat.gguf");
  writeChatModel(file, [{ say: "No." }, { when: "@now", call: "todo_add", params: written }]);
  const client = new LocalModelClient({ modelPath: file, contextSize: 16_384, llama });
  const { choices } = await client.complete({
    model: "tiny",
    messages: [{ role: "user", content: "@now" }],
    tools: [tool],
  });
  // The nulls must be gone from the arguments, which shows that the client itself removes them
  // before it returns the call.
  expect(JSON.parse(choices[0]!.message.tool_calls![0]!.function.arguments)).toEqual(meant);
});

// As in the tools of outside servers.
const object = (properties: object, further: object = {}): JsonSchema => ({
  type: "object",
  properties,
  ...further,
});
/**
 * Each row has a name, a schema, the value as the model writes it and the value the tool should
 * get. An undefined at the end means that both are the same, through the default parameter of the
 * test below.
 */
const cases: [string, JsonSchema, unknown, unknown][] = [
  ["a property of any type", object({ a: {}, b: true }), { a: [1], b: { c: 2 } }, undefined],
  [
    "any of several",
    object({ a: { anyOf: [{ type: "string" }, object({ b: { type: "number" } })] } }),
    { a: { b: null } },
    { a: {} },
  ],
  [
    "all of several",
    object({
      a: { allOf: [object({ b: { type: "string" } }, { required: ["b"] }), object({ c: {} })] },
    }),
    { a: { b: "x", c: null } },
    { a: { b: "x" } },
  ],
  [
    "an object without named properties",
    object({ a: { type: "object" } }),
    { a: { x: null } },
    undefined,
  ],
  [
    "a reference",
    object({ a: { $ref: "#/$defs/A" } }, { $defs: { A: { enum: ["x"] } } }),
    { a: "x" },
    undefined,
  ],
  [
    "a schema inside itself",
    object({ a: { $ref: "#" } }),
    { a: { a: { a: null } } },
    { a: { a: {} } },
  ],
  [
    "null where it is a value",
    object({ a: { type: ["string", "null"] } }, { required: ["a"] }),
    { a: null },
    undefined,
  ],
  [
    "a list of objects",
    object({ a: { type: "array", items: object({ b: { type: "boolean" } }) } }),
    { a: [{ b: null }, { b: true }] },
    { a: [{}, { b: true }] },
  ],
  [
    "limits that the grammar lacks",
    object({ a: { type: "string", pattern: "^x$", maxLength: 1e6 } }),
    { a: "y" },
    undefined,
  ],
];
test.each(cases)("%s is accepted", async (_name, schema, written, meant = written) => {
  const grammar = await grammarOf(schema);
  const read: unknown = grammar.parse(JSON.stringify(written));
  expect(withoutPlaceholders(read, schema)).toEqual(meant);
});

test("a schema that unfolds without end stays small", () => {
  // Nine definitions each refer to all nine. A reference stops only at a name that is already open
  // on its own path, so full unfolding would give 9 × 8 × 7 and so on, or 362,880 paths of full
  // length. The limit on parts has to end this earlier.
  const links = Array.from({ length: 9 }, (_, to) => [`p${to}`, { $ref: `#/$defs/D${to}` }]);
  const definition = object(Object.fromEntries(links) as object);
  const definitions = Object.fromEntries(links.map((_, at) => [`D${at}`, definition]));
  const size = JSON.stringify(toGrammarSchema({ ...definition, $defs: definitions })).length;
  expect(size).toBeLessThan(200_000);
});

/** An example value for a schema: as the model writes it, and as the tool should get it. */
function sampleOf(schema: JsonSchema, everything: boolean): { written: unknown; meant: unknown } {
  // The order matters: an enum or oneOf decides the value even if the schema also names a type.
  if (Array.isArray(schema.enum)) return same(schema.enum[0]);
  if (Array.isArray(schema.oneOf)) return sampleOf(schema.oneOf.at(-1) as JsonSchema, everything);
  if (schema.type === "array") {
    const item = sampleOf((schema.items ?? { type: "string" }) as JsonSchema, everything);
    return { written: [item.written], meant: [item.meant] };
  }
  if (schema.type === "object") {
    const written: Record<string, unknown> = {};
    const meant: Record<string, unknown> = {};
    const required = (schema.required ?? []) as string[];
    for (const [name, property] of Object.entries((schema.properties ?? {}) as JsonSchema)) {
      // For a required string a and an optional integer b, with everything false, written is { a:
      // "text", b: null } and meant is { a: "text" }.
      if (everything || required.includes(name)) {
        const value = sampleOf(property as JsonSchema, everything);
        written[name] = value.written;
        meant[name] = value.meant;
      } else {
        written[name] = null;
      }
    }
    return { written, meant };
  }
  const values: Record<string, unknown> = {
    string: "text",
    number: 1.5,
    integer: 2,
    boolean: true,
  };
  // A type may be a list, and then its first entry is used. A schema without a known type gets a
  // string, which fits since any value is allowed there.
  const type = [schema.type].flat()[0] as string;
  return same(type in values ? values[type] : "anything");
}

function same(value: unknown) {
  return { written: value, meant: value };
}
