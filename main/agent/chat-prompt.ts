// The system prompt of a new conversation: who the assistant is, what its tools are for, and what
// it remembers of the user.

import type { Document } from "../../shared/documents.ts";
import { jobIntervalMs, nextRunMs } from "../../shared/jobs.ts";
import { NOTE_TYPE, pathOf } from "../../shared/notes-order.ts";
import { compareTexts, excerpt } from "../../shared/text.ts";
import { toLocalIso } from "../../shared/time.ts";

const CAPABILITY_RULES: { needs: string[]; line: string }[] = [
  {
    needs: ["todo_add", "alarm_create", "timer_start", "job_schedule"],
    line: '"Remind me" and "wake me" need something that rings: timer_start in some minutes, alarm_create to wake on any day, or within 24 hours or every week, job_schedule to remind on a later date. To-dos and events are silent.',
  },
  {
    needs: ["todo_add", "plugin_install"],
    line: "Things to tick every day, at no hour, are to-dos that repeat daily. Install a plugin only if the user asks for one.",
  },
];

/** Keeps the run from scheduling its job again, or continuing one that has ended. */
function scheduledLine({ id, title, data }: Pick<Document, "id" | "title" | "data">): string {
  // What the model must hand to job_schedule again so that the next run keeps its title and
  // effects. If `effects` is no array, the spread adds nothing and only the title is left.
  const again = { title, ...(Array.isArray(data.effects) && { effects: data.effects }) };
  return [
    "The message is no new wish: the user had it scheduled earlier, and its time is now. Do what it says at once and write what the user shall read. If it is a reminder, just remind; add a to-do, alarm or job only where it says so.",
    jobIntervalMs(data)
      ? `It comes again by itself: never schedule it again. If it names a last time, and that is today or past, call job_cancel with id ${id}.`
      : `It was planned for ${toLocalIso(nextRunMs(data))}: "tomorrow" in it is the day after that. It does not come again by itself. If it says to schedule the next, call job_schedule with this whole text as prompt, ${JSON.stringify(again)}, and as \`at\` the next time after today that its rule gives.`,
    "Only if it says to wake somebody now, also start a timer of one second: it rings until it is stopped.",
  ].join(" ");
}

const MEMORY_CLAIM_CHARS = 200;
/**
 * Counts the claims' own characters, not the dashes, line breaks or heading. That is 2400: twelve
 * claims of full length, or far more short ones.
 */
const MEMORY_BLOCK_CHAR_CAP = 12 * MEMORY_CLAIM_CHARS;

export interface ChatPromptOptions {
  tools: string[];
  memories?: Document[];
  /** The job that starts the conversation. Absent when the user does. */
  scheduled?: Document | undefined;
}

/**
 * Joins all sentences with spaces into one paragraph; the memory block, if there is one, follows
 * after an empty line.
 */
export function chatSystemPrompt(options: ChatPromptOptions): string {
  const { memories = [], scheduled } = options;
  const tools = new Set(options.tools);

  const sentences = [
    "You are the user's personal assistant.",
    "Use tools to read or change the user's data; else answer directly.",
  ];
  for (const { needs, line } of CAPABILITY_RULES) {
    if (needs.every((tool) => tools.has(tool))) sentences.push(line);
  }
  if (scheduled) sentences.push(scheduledLine(scheduled));
  sentences.push(
    // Without the date, which would be wrong tomorrow, the prompt stays in the server's cache.
    'Each user message ends with the user\'s local time: "today" is the day in the newest one. Write times as there: 2026-12-31T10:00, or 2026-12-31 for a whole day. Never convert one of another place: add its offset (T18:40-05:00).',
    "Be concise, and name the day and time that a tool's answer gives.",
  );

  // Without memory_save the memories stay out, even if the caller passed some.
  const block = tools.has("memory_save") ? memoryBlock(memories) : undefined;
  return sentences.join(" ") + (block === undefined ? "" : `\n\n${block}`);
}

/**
 * Returns undefined rather than a bare heading when no document is a memory with some text.
 */
export function memoryBlock(documents: Document[]): string | undefined {
  // `filter` makes a new array, so sorting does not reorder the caller's. Comparing `updatedAt` as
  // text gives the order in time as long as all dates share one ISO format. Blank claims go here,
  // before counting, so they never add to the number of hidden ones.
  const claims = documents
    .filter((document) => document.type === "memory")
    .sort((a, b) => compareTexts(b.updatedAt, a.updatedAt))
    .map(claimOf)
    .filter((claim) => claim !== "");
  if (claims.length === 0) return undefined;

  const lines: string[] = [];
  let charsLeft = MEMORY_BLOCK_CHAR_CAP;
  for (const claim of claims) {
    // The ellipsis takes the last of the 200 places: a claim of 250 characters keeps 199 of them,
    // while one of exactly 200 stays whole.
    const shown =
      claim.length > MEMORY_CLAIM_CHARS
        ? `${excerpt(claim, MEMORY_CLAIM_CHARS, MEMORY_CLAIM_CHARS - 1, "").trimEnd()}…`
        : claim;
    // Stops at the first claim that does not fit instead of trying shorter ones after it. So the
    // lines shown are an unbroken run of the newest, and the closing line can rightly call the
    // rest older.
    if (shown.length > charsLeft) break;
    lines.push(`- ${shown}`);
    charsLeft -= shown.length;
  }

  const hidden = claims.length - lines.length;
  return [
    "Your saved memories about the user, newest first. Act on them without being asked; when one conflicts with what the user says now, the user wins.",
    ...lines,
    ...(hidden ? [`(${hidden} older not shown — memory_search finds them.)`] : []),
  ].join("\n");
}

/**
 * Takes the first of claim, body and title that is more than white space. Line breaks become
 * single spaces, so each memory stays on its own line of the block.
 */
function claimOf({ data, body, title }: Document): string {
  const claim = typeof data.claim === "string" ? data.claim : "";
  const text = [claim, body, title].find((candidate) => candidate.trim() !== "") ?? "";
  return text.replace(/\s+/g, " ").trim();
}

/**
 * Names the document the user has open, with its id so that tools can be called on it.
 */
export function openDocLabel(
  store: Parameters<typeof pathOf>[0],
  reference: { kind: string; id: string },
): string | undefined {
  const document = store.get(reference.id);
  // Covers two cases at once: no document has this id, or it is of another kind than the reference
  // says.
  if (document?.type !== reference.kind) return undefined;

  // Notes are named with their folders, as in "Work/Projects/Plan"; other kinds by title alone.
  const path = document.type === NOTE_TYPE ? pathOf(store, document) : document.title || "Untitled";
  // As a JSON string: the title may be somebody else's, and must not end the quotes.
  return `${reference.kind} ${JSON.stringify(path)} (id ${document.id})`;
}
