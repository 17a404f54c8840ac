// A plugin with a timer that creates a document of its own type, so that the runs can be counted.

import type { TimerHook } from "../../main/sandbox/installed-plugins.ts";

const grant = { tools: [], docTypes: ["cup"], network: [], effects: [] };

/** The data of the plugin's document, which has the title "tea". The plugin is switched off. */
export function teaPlugin(time: Omit<TimerHook, "impl">) {
  return {
    manifest: {
      id: "tea",
      name: "Tea",
      version: "1",
      docTypes: [{ type: "cup" }],
      tools: [{ name: "tea_pour", description: "Pours", inputSchema: { type: "object" } }],
    },
    impls: {
      tea_pour: { source: "return 1;" },
      drink: { source: 'await tools.store_create({ type: "cup", title: "Drink" });' },
    },
    hooks: { timers: [{ impl: "drink", ...time }] },
    grant,
    approvedGrant: grant,
    enabled: false,
    version: 1,
    versions: [],
  };
}
