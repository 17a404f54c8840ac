/*
 * Checks that the Save button submits two unfinished server forms in one go, one that edits a
 * server and one that adds a server.
 */
import { expect, test } from "vitest";
import { defaultSettings } from "../../shared/settings-rules.ts";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { SettingsView } from "./SettingsView.tsx";

test("Save also saves the servers that are still being typed", async () => {
  let stored = defaultSettings("https://server");
  const bridge = createFakeBridge([], {
    settingsGet: () => stored,
    // Keeps each update, so that the final list shows whether the second form built on the first
    // one's result.
    settingsUpdate: (changes) => (stored = { ...stored, ...changes }),
    serverKeysList: () => [],
  });
  const page = await mountPage(<SettingsView />, bridge);
  await page.click("Edit");
  await page.type(".server-edit input", "Mine");
  await page.click("+ Add server");
  await page.type(".server-form input", "Home");
  await page.settle(() => document.querySelector<HTMLElement>(".settings-foot button")!.click());

  // If the second form had started from the older list, its save would have overwritten the name
  // "Mine".
  expect(stored.servers.map(({ name }) => name)).toEqual(["Mine", "Home"]);
  expect(document.querySelector("form")).toBeNull();
  expect(page.text()).toContain("Saved.");
});
