// Rarely used tools cost thousands of tokens in each request. A run sees them as one
// line each in the description of a tool that loads them; from the next step on the
// model reads those it loaded in full.

import { excerpt } from "../../../shared/text.ts";
import {
  ToolRegistry,
  toChatTool,
  type ChatTool,
  type ToolDefinition,
} from "../../tools/tool-registry.ts";

export const LOAD_TOOLS_NAME = "load_tools";

const DEFERRED_PREFIXES = [
  "plugin_",
  "job_",
  "mcp__",
  "settings_",
  "spotlight_",
  "folder_",
  "weather_",
  "workspace_",
];

const DEFERRED_SCRIPT_TOOLS = new Set([
  "script_save",
  "script_run",
  "script_rollback",
  "script_get",
  "script_list",
  "script_delete",
]);

function isDeferredTool(name: string): boolean {
  return (
    DEFERRED_SCRIPT_TOOLS.has(name) || DEFERRED_PREFIXES.some((prefix) => name.startsWith(prefix))
  );
}

/** A tool's first sentence, on one line. */
function toolSummary(tool: Pick<ToolDefinition, "description">): string {
  const [sentence = ""] = tool.description.split(/(?<=[.!?])\s/, 1);
  return excerpt(sentence.replace(/\s+/g, " ").trim(), 110, 109);
}

/** A registry that offers fewer tools than it runs. */
class DisclosureRegistry extends ToolRegistry {
  readonly hidden: Set<string>;

  constructor(tools: Iterable<ToolDefinition>, hidden: Set<string>) {
    super(tools);
    this.hidden = hidden;
  }

  reveal(name: string): void {
    this.hidden.delete(name);
  }

  override toChatTools(): ChatTool[] {
    return this.list()
      .filter((tool) => !this.hidden.has(tool.name))
      .map(toChatTool);
  }
}

/** The tools of one run; the registry itself when it holds nothing to defer. */
export function buildDisclosureRegistry(registry: ToolRegistry): ToolRegistry {
  const tools = registry.list();
  const deferred = tools.filter((tool) => isDeferredTool(tool.name));
  if (!deferred.length) return registry;

  const view = new DisclosureRegistry(tools, new Set(deferred.map((tool) => tool.name)));
  view.register({
    name: LOAD_TOOLS_NAME,
    description: [
      "Some advanced tools (scripts, plugins, jobs, and connected MCP servers like Google Calendar) are summarized here to save space — their full parameters aren't loaded yet. To use one, call load_tools with its name(s) FIRST, then call the tool on your NEXT step.",
      "Available:",
      ...deferred.map((tool) => `- ${tool.name}: ${toolSummary(tool)}`),
    ].join("\n"),
    inputSchema: {
      type: "object",
      properties: {
        names: { type: "array", items: { type: "string" }, description: "Names of tools to load" },
      },
      required: ["names"],
    },
    execute: async (input) => loadTools(view, input),
  });
  return view;
}

function loadTools(view: DisclosureRegistry, input: unknown) {
  const given = (input as { names?: unknown } | null)?.names;
  const names = Array.isArray(given) ? given.filter((name) => typeof name === "string") : [];

  const loaded = names.filter((name) => view.has(name));
  const unknown = names.filter((name) => !view.has(name));
  for (const name of loaded) view.reveal(name);
  return {
    loaded,
    ...(unknown.length ? { unknown } : {}),
    note: loaded.length ? "Now callable — invoke them on your next step." : "No tools loaded.",
  };
}
