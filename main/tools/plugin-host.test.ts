/*
 * Activates small plugins over an in-memory store and checks what they yield together, then which
 * sets of plugins are refused. The helpers build plugins whose manifests are complete, so each
 * refusal has just one cause. The refusals stand in a table, and the expected message is also the
 * test's title.
 */
import { expect, test } from "vitest";
import { definePlugin } from "./define-plugin.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { type PluginDefinition, activatePlugins } from "./plugin-host.ts";

/**
 * The document type defaults to the id, so plugins with different ids clash only where a case asks
 * for it.
 */
const aPlugin = (id: string, toolNames: string[] = [], docType = id) =>
  definePlugin(
    { id, name: id, version: "1" },
    [{ type: docType }],
    toolNames.map((name) => ({
      name,
      description: "d",
      run: (input) => input,
    })),
  );

const activate = (plugins: PluginDefinition[]) =>
  activatePlugins(plugins, { store: new DocumentStore(":memory:") });

test("gives the tools of all plugins", async () => {
  const { tools, docTypes } = activate([aPlugin("a", ["one"]), aPlugin("b", ["two"])]);
  expect(docTypes).toEqual(["a", "b"]);
  expect(tools.map(({ name }) => name)).toEqual(["one", "two"]);
  // Models write null for a call without arguments.
  expect(await tools[0]?.execute(null, { taskId: "t", callId: "c" })).toEqual({});
});

/**
 * The spread keeps the manifest that declares "one".
 */
const undeclared = { ...aPlugin("a", ["one"]), activate: () => [] };
const refusals = [
  { plugins: [aPlugin("a"), aPlugin("b", [], "a")], message: "doc type a claimed by both a and b" },
  {
    plugins: [aPlugin("a", ["x"]), aPlugin("b", ["x"])],
    message: "tool x claimed by both a and b",
  },
  { plugins: [undeclared], message: "a: activate() returned tools [] but manifest declares [one]" },
  { plugins: [aPlugin("")], message: "invalid manifest for ?: manifest.id is required" },
];
for (const { plugins, message } of refusals) {
  test(`refuses: ${message}`, () => {
    expect(() => activate(plugins)).toThrow(message);
  });
}
