// What a request offers. Every tool's parameters cost tokens in each one, and a small model
// has room for few: what a household asks for every day is there in full, and the rest is
// named in the description of a tool that loads it from the next step on.

import { excerpt } from "../../../shared/text.ts";
import {
  ToolRegistry,
  toChatTool,
  type ChatTool,
  type ToolDefinition,
} from "../../tools/tool-registry.ts";

export const LOAD_TOOLS_NAME = "load_tools";

interface ToolFamily {
  /** The names say the rest. */
  about: string;
  everyday?: string[];
}

/** By the beginning of their tools' names. A tool of no family is always offered. */
const FAMILIES: Record<string, ToolFamily> = {
  note: {
    about: "notes",
    everyday: ["note_create", "note_get", "note_update", "note_list"],
  },
  folder: { about: "folders of notes" },
  alarm: {
    about: "alarms",
    everyday: ["alarm_create", "alarm_list", "alarm_update", "alarm_delete"],
  },
  timer: { about: "countdowns", everyday: ["timer_start", "timer_list", "timer_stop"] },
  job: { about: "reminders and scheduled work", everyday: ["job_schedule"] },
  memory: { about: "what you remember of the user", everyday: ["memory_save"] },
  weather: { about: "weather" },
  location: { about: "where the user is" },
  settings: { about: "model, default calendar and other settings" },
  workspace: { about: "workspaces and whom they are shared with" },
  spotlight: { about: "cards on the home screen" },
  script: { about: "saved scripts for work on much data" },
  plugin: { about: "new kinds of documents, with tools and a screen of their own" },
  chat: { about: "earlier turns of this conversation" },
  expand: { about: "a tool's output that was cut out of this conversation" },
};

const OUTSIDE_TOOL = "mcp__";
/** Only a shortened conversation has anything for them to find. */
const TRANSCRIPT_TOOLS = ["chat_history", "expand_result"];

/** The family that a tool waits in until it is loaded; saved scripts ("script__…") have none. */
function familyOf(name: string): ToolFamily | undefined {
  const [, prefix = ""] = /^([a-z]+)_(?!_)/.exec(name) ?? [];
  const family = Object.hasOwn(FAMILIES, prefix) ? FAMILIES[prefix] : undefined;
  return family?.everyday?.includes(name) ? undefined : family;
}

/** A tool's first sentence, on one line. */
function toolSummary(tool: Pick<ToolDefinition, "description">): string {
  const [sentence = ""] = tool.description.split(/(?<=[.!?])\s/, 1);
  return excerpt(sentence.replace(/\s+/g, " ").trim(), 110, 109);
}

function describe(waiting: ToolDefinition[]): string {
  const lines = new Map<string, string[]>();
  for (const tool of waiting) {
    const about = familyOf(tool.name)?.about ?? toolSummary(tool);
    lines.set(about, [...(lines.get(about) ?? []), tool.name]);
  }
  return [
    "More tools. Call load_tools with the names you need, then call them in your next step.",
    ...[...lines].map(([about, names]) => `- ${names.join(", ")}: ${about}`),
  ].join("\n");
}

/**
 * The tools of one run: all that the workspace has at the moment, also what was installed or
 * removed meanwhile, and the run's own. It offers fewer than it runs.
 */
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
      inputSchema: {
        type: "object",
        properties: { names: { type: "array", items: { type: "string" } } },
        required: ["names"],
      },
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
    if (this.#loaded.has(name)) return false;
    if (TRANSCRIPT_TOOLS.includes(name)) return !this.#isCondensed();
    return name.startsWith(OUTSIDE_TOOL) || familyOf(name) !== undefined;
  }

  #load(input: unknown) {
    const given = (input as { names?: unknown } | null)?.names;
    const names = [given].flat().filter((name) => typeof name === "string");

    const loaded = names.filter((name) => this.has(name));
    const unknown = names.filter((name) => !this.has(name));
    for (const name of loaded) this.#loaded.add(name);
    return {
      loaded,
      ...(unknown.length ? { unknown } : {}),
      note: loaded.length ? "Now callable — invoke them on your next step." : "No tools loaded.",
    };
  }
}

/** `isCondensed` tells whether the conversation's beginning is out of the model's sight. */
export function buildDisclosureRegistry(
  workspace: ToolRegistry,
  isCondensed: () => boolean = () => false,
): ToolRegistry {
  return new DisclosureRegistry(workspace, isCondensed);
}
