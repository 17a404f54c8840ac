/*
 * Checks that the plugin page reads its list again after a plugin was allowed, by changing the
 * fake host's answer and then pushing an event.
 */
import { expect, test } from "vitest";
import type { PluginRow } from "../../shared/grants.ts";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { PluginsView } from "./PluginsView.tsx";

test("a plugin that was allowed while its card is on the screen no longer waits to be", async () => {
  const plugin: PluginRow = {
    id: "habits",
    name: "Habits",
    description: "",
    version: 1,
    enabled: true,
    learned: null,
    grant: { tools: [], docTypes: [], network: [], effects: [] },
    unapproved: false,
    fromOthers: true,
    tools: [],
    hooks: [],
    timersOn: null,
    views: [],
    docTypes: [],
    versions: [],
  };
  const bridge = createFakeBridge();
  bridge.answer({ pluginsList: () => [plugin] });
  const page = await mountPage(<PluginsView />, bridge);
  const waiting = page.text();

  // The answer must change before the event is pushed, because the refresh reads it. The event
  // names no types, as the view expects for an allowance, and only `fromOthers` differs between
  // the two rows.
  bridge.answer({ pluginsList: () => [{ ...plugin, fromOthers: false }] });
  await page.settle(() => bridge.push({ type: "docs-changed", changed: { types: [], ids: [] } }));
  expect(page.text()).not.toBe(waiting);
});
