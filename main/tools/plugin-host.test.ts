import { expect, test } from "vitest";
import { definePlugin } from "./define-plugin.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { type PluginDefinition, PluginHost } from "./plugin-host.ts";

const aPlugin = (id: string, toolNames: string[] = [], docType = id) =>
  definePlugin(
    { id, name: id, version: "1" },
    [{ type: docType }],
    toolNames.map((name) => ({
      name,
      description: "d",
      run: (input, { log }) => (log("ran"), input),
    })),
  );

const hostOf = (plugins: PluginDefinition[], options = {}, log?: (message: string) => void) =>
  new PluginHost(new DocumentStore(":memory:"), plugins, log, options);

test("hosts the tools of all plugins", async () => {
  const lines: string[] = [];
  const host = hostOf([aPlugin("a", ["one"]), aPlugin("b", ["two"])], {}, (line) =>
    lines.push(line),
  );
  expect(host.docTypes).toEqual([]);
  expect(() => host.tools).toThrow("PluginHost not activated");
  await host.activate();
  await expect(host.activate()).rejects.toThrow("PluginHost already active");

  expect(host.tools.map((tool) => [tool.name, tool.pluginId])).toEqual([
    ["one", "a"],
    ["two", "b"],
  ]);
  // Models write null for a call without arguments.
  expect(await host.tools[0]?.execute(null, { taskId: "t", callId: "c" })).toEqual({});
  expect(lines).toEqual(["[a] ran"]);

  await host.deactivate();
  expect(host.docTypes).toEqual([]);
});

const undeclared = { ...aPlugin("a", ["one"]), activate: () => [] };
const refusals = [
  { plugins: [aPlugin("a"), aPlugin("b", [], "a")], message: "doc type a claimed by both a and b" },
  {
    plugins: [aPlugin("a", ["x"]), aPlugin("b", ["x"])],
    message: "duplicate tool across plugins: x",
  },
  { plugins: [undeclared], message: "a: activate() returned tools [] but manifest declares [one]" },
  { plugins: [aPlugin("")], message: "invalid manifest for ?: manifest.id is required" },
];
for (const { plugins, message } of refusals) {
  test(`refuses: ${message}`, async () => {
    await expect(hostOf(plugins).activate()).rejects.toThrow(message);
  });
}
