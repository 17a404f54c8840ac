// Scripts and plugins are documents, and another device or person can write anything into them. One
// broken document must not affect the tools, screens and hooks of the others.

import { expect, test } from "vitest";
import type { DocumentData } from "../../shared/documents.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { matchTimerJobs } from "./hook-jobs.ts";
import {
  dataPluginChangeHooks,
  dataPluginSearchScopes,
  dataPluginTools,
  dataPluginViews,
  installedPlugins,
  pluginRow,
} from "./installed-plugins.ts";
import { savedScripts, savedScriptTools, scriptSummary } from "./saved-scripts.ts";
import { versionList } from "./versioned.ts";

const grant = { tools: ["x"], docTypes: ["habit"], network: [], spaces: ["a"], effects: ["sound"] };
const shared = {
  grant,
  approvedGrant: grant,
  version: 1,
  versions: [{ version: 1, savedAt: "x" }],
};
/**
 * A plugin with its optional parts filled in as well, because oddCopies can only replace what is
 * there. A new field in the plugin data is tested only once it also stands here.
 */
const plugin = {
  ...shared,
  manifest: {
    id: "odd",
    name: "P",
    version: "1",
    docTypes: [{ type: "habit" }],
    tools: [{ name: "t", description: "d", inputSchema: { type: "object" } }],
  },
  impls: { t: { source: "1" }, h: { source: "1" } },
  hooks: {
    timers: [{ impl: "h", everySeconds: 5, effects: ["sound"] }],
    onChange: [{ impl: "h", docTypes: ["note"] }],
  },
  learned: { from: "a", summary: "b" },
  disabled: { tools: ["z"], hooks: ["y"] },
  enabled: true,
  timersOn: { device: "laptop", account: "ann" },
};
const script = { ...shared, description: "d", paramsSchema: { type: "object" }, source: "1" };
/**
 * The last value is also the name of a property that plain objects inherit, so a lookup that
 * doesn't ask for own keys would find a function under it.
 */
const ODD = [{ a: 1 }, [{ a: 1 }], [null], 7, true, null, "constructor"];

for (const [type, whole] of Object.entries({ plugin, script })) {
  test(`whatever stands in a ${type}, the rest goes on`, () => {
    const store = new DocumentStore(":memory:");
    const { id } = store.create({ type, title: "odd" });
    // The runner fails the test when it is called, because collecting the tools, views and hooks
    // must not run a script.
    const code = {
      store,
      runner: { run: expect.fail },
      isTrusted: () => true,
      runs: { note() {} },
    };
    for (const data of oddCopies(whole)) {
      // The update passes the whole data of one copy, built from the intact original, so the
      // oddities don't add up from one round to the next.
      store.update(id, { data });
      const all = () => [
        dataPluginTools(code),
        dataPluginViews(code),
        dataPluginSearchScopes(code),
        dataPluginChangeHooks(code),
        installedPlugins(store).map((each) => pluginRow(each, code.isTrusted, String)),
        savedScriptTools(code),
        savedScripts(store).map((each) => [scriptSummary(each), versionList(each.data.versions)]),
        matchTimerJobs(store, { device: "laptop", account: "ann" }, 0),
      ];
      // The function is passed uncalled, so that expect can catch what it throws. The message
      // shows the data that caused it.
      expect(all, JSON.stringify(data)).not.toThrow();
    }
  });
}

/** Copies of a document in which one part each is replaced by an odd value. */
function oddCopies(whole: DocumentData): DocumentData[] {
  // Each key gets the seven odd values, and then one copy for each change further down. For {a: 1,
  // b: {c: 2}} that makes 7 for a, 7 for b and 7 for b.c, 21 in all.
  return Object.entries(whole).flatMap(([key, part]) => {
    const isRecord = typeof part === "object" && part !== null;
    const inner = isRecord ? oddCopies(part as DocumentData) : [];
    // The spread below turns an array into an object with the keys 0, 1 and so on. Object.values
    // makes it an array again, so that only the chosen part is odd and not its container.
    const copies = inner.map((copy) => (Array.isArray(part) ? Object.values(copy) : copy));
    return [...ODD, ...copies].map((odd) => ({ ...whole, [key]: odd }));
  });
}
