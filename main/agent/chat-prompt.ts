// What a new conversation begins with: who the assistant is, what its tools are for,
// the day, and what it remembers of the user.

import type { Document } from "../../shared/documents.ts";
import { NOTE_TYPE, pathOf } from "../../shared/notes-order.ts";
import { excerpt } from "../../shared/text.ts";
import { deviceTimeZone } from "../../shared/time.ts";

/** A line is said only when every tool it needs is there. */
const CAPABILITY_RULES: { needs: string[]; line: string }[] = [
  {
    needs: ["settings_get", "settings_update"],
    line: "Use `settings_get` / `settings_update` to read or change the user's preferences (e.g. defaultCalendarHome, the calendar new events are created in).",
  },
  {
    needs: ["script_save"],
    line: "For a multi-step data operation you'd repeat later, save a small sandboxed script with script_save — it runs as code, chaining granted tools without round trips — and rerun it via script_run.",
  },
  {
    needs: ["memory_save"],
    line: "Your memory is yours, not the user's: save with memory_save only when confident it will change how you help them in a LATER conversation. Most conversations produce nothing worth saving.",
  },
  {
    needs: ["plugin_install"],
    line: "To give the user a whole new capability with its own documents and dashboard panel — including wrapping an external REST API from its docs — install a data plugin with plugin_install.",
  },
];

const MEMORY_CLAIM_CHARS = 200;
const MEMORY_BLOCK_CHAR_CAP = 12 * MEMORY_CLAIM_CHARS;

export interface ChatPromptOptions {
  /** Names of the tools there are. */
  tools: string[];
  memories?: Document[];
  now?: Date | number;
  timeZone?: string;
}

export function chatSystemPrompt(options: ChatPromptOptions): string {
  const { memories = [], now, timeZone } = options;
  const tools = new Set(options.tools);

  const sentences = [
    "You are the user's personal assistant inside their local-first desktop app.",
    "Use tools to read or change the user's data; answer directly when no data is involved.",
  ];
  if (tools.has("todo_complete")) {
    sentences.push(
      "When the user says something is already done, find that todo and mark it complete with todo_complete.",
    );
  }
  for (const { needs, line } of CAPABILITY_RULES) {
    if (needs.every((tool) => tools.has(tool))) sentences.push(line);
  }
  sentences.push("Be concise.", `Today's date is ${localTodayLabel(now, timeZone)}.`);

  const block = tools.has("memory_save") ? memoryBlock(memories) : undefined;
  return sentences.join(" ") + (block === undefined ? "" : `\n\n${block}`);
}

/** "Monday, December 21, 2026 (Europe/Berlin)" */
function localTodayLabel(now: Date | number = Date.now(), timeZone?: string): string {
  const date = new Intl.DateTimeFormat("en-US", {
    weekday: "long",
    month: "long",
    day: "numeric",
    year: "numeric",
    timeZone,
  }).format(now);
  return `${date} (${timeZone ?? deviceTimeZone()})`;
}

/** The newest memories that fit; undefined when there are none. */
export function memoryBlock(documents: Document[]): string | undefined {
  const claims = documents
    .filter((document) => document.type === "memory")
    .sort((a, b) => compareText(b.updatedAt, a.updatedAt))
    .map(claimOf)
    .filter((claim) => claim !== "");
  if (claims.length === 0) return undefined;

  const lines: string[] = [];
  let left = MEMORY_BLOCK_CHAR_CAP;
  for (const claim of claims) {
    const shown =
      claim.length > MEMORY_CLAIM_CHARS
        ? `${excerpt(claim, MEMORY_CLAIM_CHARS, MEMORY_CLAIM_CHARS - 1, "").trimEnd()}…`
        : claim;
    if (shown.length > left) break;
    lines.push(`- ${shown}`);
    left -= shown.length;
  }

  const hidden = claims.length - lines.length;
  return [
    "Your saved memories about the user, newest first. Act on them without being asked; when one conflicts with what the user says now, the user wins.",
    ...lines,
    ...(hidden ? [`(${hidden} older not shown — memory_search finds them.)`] : []),
  ].join("\n");
}

function claimOf({ data, body, title }: Document): string {
  const claim = typeof data.claim === "string" ? data.claim : "";
  const text = [claim, body, title].find((candidate) => candidate.trim() !== "") ?? "";
  return text.replace(/\s+/g, " ").trim();
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/** Names what the user has open, for the model; undefined when it is gone. */
export function openDocLabel(
  store: Parameters<typeof pathOf>[0],
  reference: { kind: string; id: string },
): string | undefined {
  const document = store.get(reference.id);
  if (document?.type !== reference.kind) return undefined;

  const path = document.type === NOTE_TYPE ? pathOf(store, document) : document.title || "Untitled";
  // In quotes that a title cannot end: it may be somebody else's, and stands in the user's message.
  return `${reference.kind} ${JSON.stringify(path)} (id ${document.id})`;
}
