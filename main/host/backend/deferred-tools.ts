// Chooses the tools for each request, because every description costs tokens and a small model has
// little room. Tools for common requests are included in full. The others are only named in the
// description of a tool that loads them for the next step.

import { excerpt } from "../../../shared/text.ts";
import { textsOf } from "../../tools/arguments.ts";
import {
  BY_HAND,
  ToolRegistry,
  toChatTool,
  type ChatTool,
  type ToolDefinition,
} from "../../tools/tool-registry.ts";
import { listProp, objectProp, textProp } from "../../tools/value-schemas.ts";

export const LOAD_TOOLS_NAME = "load_tools";

interface ToolFamily {
  /** What the tools of the family can do, for families that are only named. */
  about: string;
  everyday?: string[];
}

/** The families by the beginning of their tools' names. Tools without one are always included. */
const FAMILIES: Record<string, ToolFamily> = {
  note_: {
    about: "delete or move notes",
    everyday: ["note_create", "note_get", "note_update", "note_list"],
  },
  folder_: { about: "rename, move, delete folders of notes", everyday: ["folder_create"] },
  alarm_: {
    about: "switch alarms off and on, skip a day, end a ringing one",
    everyday: ["alarm_create", "alarm_list", "alarm_update", "alarm_delete"],
  },
  timer_: { about: "pause timers", everyday: ["timer_start", "timer_list", "timer_stop"] },
  memory_: { about: "find, correct, forget what you remember", everyday: ["memory_save"] },
  weather_: { about: "weather" },
  location_: { about: "where the user is" },
  settings_: { about: "model, default calendar, other settings" },
  workspace_: { about: "workspaces and sharing" },
  spotlight_: { about: "cards on the home screen" },
  script_: { about: "scripts for work on much data" },
  plugin_: { about: "new kinds of documents, with tools and a screen" },
  chat_: { about: "earlier turns of this chat" },
  expand_: { about: "output that was cut out" },
};

const OUTSIDE_TOOL = "mcp__";
/** These tools are only useful if the conversation was shortened. */
const TRANSCRIPT_TOOLS = ["chat_history", "expand_result"];

/** The family to which a tool's name belongs. Scripts ("script__…") have none. */
function familyOf(name: string): string | undefined {
  const [prefix = ""] = /^[a-z]+_(?!_)/.exec(name) ?? [];
  if (!Object.hasOwn(FAMILIES, prefix)) return undefined;
  return FAMILIES[prefix]?.everyday?.includes(name) ? undefined : prefix;
}

function toolSummary(tool: Pick<ToolDefinition, "description">): string {
  const [sentence = ""] = tool.description.split(/(?<=[.!?])\s/, 1);
  return excerpt(sentence.replace(/\s+/g, " ").trim(), 110, 109);
}

function describe(waiting: ToolDefinition[]): string {
  const lines = waiting.map((tool) => {
    const family = familyOf(tool.name);
    return family ? `${family}: ${FAMILIES[family]?.about}` : `${tool.name}: ${toolSummary(tool)}`;
  });
  return [
    "More tools. Load one by its name, or all that begin alike, then call them in your next step.",
    ...new Set(lines),
  ].join("\n");
}

/** The tools of one run. It can execute every tool of the workspace, not only those it offers. */
class DisclosureRegistry extends ToolRegistry {
  readonly #workspace: ToolRegistry;
  readonly #isCondensed: () => boolean;
  readonly #loaded = new Set<string>();

  constructor(workspace: ToolRegistry, isCondensed: () => boolean) {
    super();
    this.#workspace = workspace;
    this.#isCondensed = isCondensed;
    this.register({
      name: LOAD_TOOLS_NAME,
      description: "",
      inputSchema: objectProp(["names"], { names: listProp(textProp()) }),
      execute: async (input) => this.#load(input),
    });
  }

  override get(name: string): ToolDefinition | undefined {
    return super.get(name) ?? this.#workspace.get(name);
  }

  override has(name: string): boolean {
    return this.get(name) !== undefined;
  }

  override list(): ToolDefinition[] {
    return [...this.#workspace.list(), ...super.list()];
  }

  override toChatTools(): ChatTool[] {
    const tools = this.list().filter((tool) => tool.isUsable?.() ?? true);
    const waiting = tools.filter(({ name }) => this.#isWaiting(name));
    return tools.flatMap((tool) => {
      if (waiting.includes(tool)) return [];
      if (tool.name !== LOAD_TOOLS_NAME) return [toChatTool(tool)];
      return waiting.length ? [toChatTool({ ...tool, description: describe(waiting) })] : [];
    });
  }

  #isWaiting(name: string): boolean {
    return !this.#loaded.has(name) && this.#isDeferred(name);
  }

  #isDeferred(name: string): boolean {
    if (TRANSCRIPT_TOOLS.includes(name)) return !this.#isCondensed();
    // No family's description mentions a tool of an installed plugin, such as "note_stats".
    if (this.get(name)?.pluginId) return false;
    return name.startsWith(OUTSIDE_TOOL) || familyOf(name) !== undefined;
  }

  #load(input: unknown) {
    const given = (input as { names?: unknown } | null)?.names;
    // Some models write all names into one text.
    const names = textsOf(given)?.flatMap((text) => text.match(/[^\s,]+/g) ?? []) ?? [];

    const deferred = this.list().flatMap(({ name }) => (this.#isDeferred(name) ? [name] : []));
    const meant = (name: string) => {
      const alike = deferred.filter((each) => each.startsWith(name.replace(/_*$/, "_")));
      return this.has(name) || alike.length === 0 ? [name] : alike;
    };
    const wanted = names.flatMap(meant).map((name) => this.get(name)?.name ?? name);
    const loaded = wanted.filter((name) => this.has(name));
    const unknown = wanted.filter((name) => !this.has(name));
    for (const name of loaded) this.#loaded.add(name);
    return {
      loaded,
      ...(unknown.length ? { unknown } : {}),
      note: loaded.length
        ? "Now callable — invoke them on your next step."
        : `No tools loaded. ${BY_HAND}`,
    };
  }
}

/** With `isCondensed`, the model no longer sees the beginning of the conversation. */
export function buildDisclosureRegistry(
  workspace: ToolRegistry,
  isCondensed: () => boolean = () => false,
): ToolRegistry {
  return new DisclosureRegistry(workspace, isCondensed);
}
