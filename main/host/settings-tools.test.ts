/*
 * Runs the settings tools the way a model would: each call goes through a ToolRegistry as JSON
 * text, and its JSON answer is parsed again. Before each test a new SettingsStore is made in its
 * own temporary folder, so no test sees another's changes. The tests then compare the answer with
 * what the store holds. Two tables list inputs that are taken and inputs that are refused, and a
 * refusal must also leave the store as it was.
 */
import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ToolRegistry } from "../tools/tool-registry.ts";
import { SettingsStore } from "../workspaces/settings-store.ts";
import { settingsTools } from "./settings-tools.ts";

let folder: string;
let settings: SettingsStore;
let registry: ToolRegistry;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "settings-tools-"));
  settings = new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL);
  const calendars = [{ id: "c1", name: "Work", primary: true }];
  // The first callback stands for a user who agrees to everything, so each refusal below comes
  // from the tools' own checks.
  registry = new ToolRegistry(
    settingsTools(
      settings,
      async () => true,
      async () => [{ serverId: "s1", calendars }],
    ),
  );
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Errors are read from the `error` field of the answer, because the registry turns a failing tool
 * into content instead of throwing.
 */
async function call(name: string, input: unknown) {
  const call = { name, arguments: JSON.stringify(input) };
  const outcome = await registry.executeCall({ id: "1", type: "function", function: call }, "task");
  return JSON.parse(outcome.content) as Record<string, unknown>;
}

test("the assistant takes no model that would not answer", async () => {
  const server = {
    id: "own",
    name: "Own",
    url: "http://127.0.0.1:1",
    models: [{ id: "m", manual: true }],
  };
  settings.update({ servers: [server], activeModel: { serverId: "own", modelId: "m" } });
  const before = settings.get();
  // The first wish needs a local model that is ready. The second names a model missing from the
  // server's list, which holds only "m".
  const wishes = [
    { modelProvider: "local" },
    { activeModel: { serverId: "own", modelId: "better" } },
  ];
  for (const wish of wishes) {
    expect((await call("settings_update", wish)).error).toContain("nothing was changed");
  }
  expect(settings.get()).toEqual(before);
});

test("the model sees its settings and the calendars it may name", async () => {
  const answer = await call("settings_get", {});
  expect(answer.calendars).toEqual([
    { kind: "local", name: "Personal (local only)" },
    { kind: "mcp", serverId: "s1", calendarId: "c1", name: "Work", primary: true },
  ]);
  expect(answer.settings).not.toHaveProperty("autoContext");
});

/**
 * Unusable fields are dropped without failing the call: "all" is no context mode, so only maxSteps
 * is reported and stored. A null calendar means the local one, and a missing modelId is stored as
 * "".
 */
const accepted = [
  { input: { maxSteps: 12, contextMode: "all" }, updated: ["maxSteps"], stored: { maxSteps: 12 } },
  {
    input: { defaultCalendarHome: { serverId: "s1", calendarId: "c1" } },
    updated: ["defaultCalendarHome"],
    stored: { defaultCalendarHome: { kind: "mcp", serverId: "s1", calendarId: "c1" } },
  },
  {
    input: { defaultCalendarHome: null },
    updated: ["defaultCalendarHome"],
    stored: { defaultCalendarHome: { kind: "local" } },
  },
  {
    input: { activeModel: { serverId: "corvanth" } },
    updated: ["activeModel"],
    stored: { activeModel: { serverId: "corvanth", modelId: "" } },
  },
];
for (const { input, updated, stored } of accepted) {
  test(`settings_update takes ${JSON.stringify(input)}`, async () => {
    expect((await call("settings_update", input)).updated).toEqual(updated);
    expect(settings.get()).toMatchObject(stored);
  });
}

/**
 * 0 and 1 steps fail at different places: 0 is dropped as invalid, which leaves an empty patch,
 * while 1 is a valid setting that falls below the tool's own minimum. In the last row, the bad
 * calendar also stops the valid maxSteps.
 */
const refused = [
  { input: {}, says: "requires at least one recognized field" },
  { input: { maxSteps: 0 }, says: "requires at least one recognized field" },
  { input: { model: "x", autoContext: false }, says: "requires at least one recognized field" },
  { input: { activeModel: { serverId: "Velmora" } }, says: "only: corvanth (Velmora)" },
  { input: { maxSteps: 1 }, says: "nothing was changed: with fewer than 5 steps" },
  { input: { defaultCalendarHome: "work", maxSteps: 12 }, says: "invalid defaultCalendarHome" },
];
for (const { input, says } of refused) {
  test(`settings_update refuses ${JSON.stringify(input)} and writes nothing`, async () => {
    const before = settings.get();
    expect((await call("settings_update", input)).error).toContain(says);
    expect(settings.get()).toEqual(before);
  });
}
