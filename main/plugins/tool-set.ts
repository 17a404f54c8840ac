// All tools that a workspace gets from plugins.

import type { CoreType } from "../../shared/document-types.ts";
import {
  activatePlugins,
  type PluginContext,
  type PluginDefinition,
  type ToolSet,
} from "../tools/plugin-host.ts";
import { eventsPlugin } from "./events.ts";
import { jobsPlugin } from "./jobs.ts";
import { listsPlugin } from "./lists.ts";
import { memoryPlugin } from "./memory.ts";
import { notesPlugin } from "./notes.ts";
import { todosPlugin } from "./todos.ts";

/**
 * The Record type makes the compiler ask for a plugin for each CoreType, so a new core type cannot
 * be forgotten here.
 */
const CORE_PLUGINS: Record<CoreType, PluginDefinition> = {
  note: notesPlugin,
  todo: todosPlugin,
  list: listsPlugin,
  event: eventsPlugin,
  memory: memoryPlugin,
  job: jobsPlugin,
};

/** The given plugins come after the core ones. */
export function createToolSet(context: PluginContext, plugins: PluginDefinition[] = []): ToolSet {
  // Object.values keeps the order written above, so notes come first and the given plugins last.
  return activatePlugins([...Object.values(CORE_PLUGINS), ...plugins], context);
}
