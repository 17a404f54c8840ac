// All tools that a workspace gets from plugins, and the store that they use.

import type { CoreType } from "../../shared/document-types.ts";
import type { HostedUiView } from "../../shared/ui-views.ts";
import { DocumentStore } from "../documents/document-store.ts";
import {
  type HostedTool,
  type PluginDefinition,
  PluginHost,
  type PluginHostOptions,
} from "../tools/plugin-host.ts";
import { eventsPlugin } from "./events.ts";
import { jobsPlugin } from "./jobs.ts";
import { listsPlugin } from "./lists.ts";
import { memoryPlugin } from "./memory.ts";
import { notesPlugin } from "./notes.ts";
import { todosPlugin } from "./todos.ts";

export interface ToolSet {
  tools: HostedTool[];
  uiViews: HostedUiView[];
  docTypes: string[];
  store: DocumentStore;
  /** Also closes the store, even if it was passed in. */
  close(): Promise<void>;
}

export interface ToolSetOptions extends PluginHostOptions {
  store?: DocumentStore;
  /** Where to open a store if none is given. */
  dbPath?: string;
  /** These plugins are activated after the core ones. */
  plugins?: PluginDefinition[];
  log?: (message: string) => void;
}

const CORE_PLUGINS: Record<CoreType, PluginDefinition> = {
  note: notesPlugin,
  todo: todosPlugin,
  list: listsPlugin,
  event: eventsPlugin,
  memory: memoryPlugin,
  job: jobsPlugin,
};

export async function createToolSet(options: ToolSetOptions): Promise<ToolSet> {
  const { dbPath, plugins = [], log } = options;
  if (!options.store && dbPath === undefined) {
    throw new Error("createToolSet needs a dbPath or a store");
  }
  const store = options.store ?? new DocumentStore(dbPath as string);
  const all = [...Object.values(CORE_PLUGINS), ...plugins];
  const host = new PluginHost(store, all, log, options);
  try {
    await host.activate();
  } catch (error) {
    if (!options.store) store.close();
    throw error;
  }

  return {
    tools: host.tools,
    uiViews: host.uiViews,
    docTypes: host.docTypes,
    store,
    async close() {
      try {
        await host.deactivate();
      } finally {
        store.close();
      }
    },
  };
}
