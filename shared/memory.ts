// What the assistant remembers about the user, one belief to a document. Writers keep the body
// equal to the claim. So a body that differs is the user's own edit on screen, and becomes the
// claim.

import type { Document, DocumentData, DocumentInput, DocumentPatch } from "./documents.ts";
import { localDateKey, readMs, type DayKey } from "./time.ts";

export const MEMORY_TYPE = "memory";
export const MEMORY_TYPES = ["user", "gotcha", "project", "reference"] as const;
export type MemoryKind = (typeof MEMORY_TYPES)[number];

/** Longest claim that the tools take, in UTF-16 units. */
export const MEMORY_CLAIM_CAP = 200;
const RETIRED_MEMORY_FIELDS = ["links", "hook", "hooked", "detector", "aboutWhen"] as const;

export type MemoryData = {
  claim: string;
  type: MemoryKind;
  /** The day the claim was last known to hold. */
  trueAsOf: DayKey;
  /** "task <id>", "unattributed" or "migrated". */
  provenance: string;
};

const EMPTY_TITLE = "(empty memory)";

/** Whether the claim is in its own field; earlier versions kept it in the body. */
export function hasMemorySchema(data: DocumentData): boolean {
  return typeof data.claim === "string" && data.claim.trim() !== "";
}

export function claimOf(document: Pick<Document, "data" | "body">): string {
  return hasMemorySchema(document.data) ? (document.data.claim as string) : document.body;
}

function titleFor(text: string): string {
  const line = text.trim().split(/\r?\n/, 1)[0] ?? "";
  if (line === "") return EMPTY_TITLE;
  return line.length > 80 ? `${line.slice(0, 77)}...` : line;
}

export function docFieldsFor(data: MemoryData): { title: string; body: string; data: MemoryData } {
  return { title: titleFor(data.claim), body: data.claim, data };
}

/** The memory in its present form; undefined when it has that already or is empty. */
export function migrateMemoryDoc(document: Document): MemoryData | undefined {
  if (hasMemorySchema(document.data)) return undefined;
  const claim = document.body.trim() || document.title.trim();
  if (claim === "" || claim === EMPTY_TITLE) return undefined;

  const trueAsOf = localDateKey(readMs(document.updatedAt));
  return { claim, type: "user", trueAsOf, provenance: "migrated" };
}

/** A copy without the retired fields, or undefined when there are none. */
export function stripRetiredMemoryFields(data: DocumentData): DocumentData | undefined {
  const retired: readonly string[] = RETIRED_MEMORY_FIELDS;
  const entries = Object.entries(data);
  const kept = entries.filter(([field]) => !retired.includes(field));
  return kept.length < entries.length ? Object.fromEntries(kept) : undefined;
}

/** The form writes only title and body. This copies the text into the claim, for the assistant. */
export function withEditedClaim(
  memory: Document,
  patch: DocumentPatch,
  today: DayKey = localDateKey(),
): DocumentPatch {
  if (memory.type !== MEMORY_TYPE || !hasMemorySchema(memory.data)) return patch;
  const claim = editedClaim(memory, patch);
  // An emptied body would leave a row without a text.
  if (claim === claimOf(memory).trim())
    return patch.body?.trim() === "" ? { ...patch, body: claim } : patch;
  const data = { ...memory.data, ...patch.data, claim, trueAsOf: today };
  return { ...patch, title: titleFor(claim), body: claim, data };
}

function editedClaim(memory: Document, patch: DocumentPatch): string {
  const body = (patch.body ?? claimOf(memory)).trim() || memory.title;
  // The form calls the title "Memory"; it is the first line of the claim.
  const title = patch.title?.trim() || memory.title;
  if (titleFor(body) !== memory.title) return body;
  if (body.startsWith(memory.title)) return title + body.slice(memory.title.length);
  // The claim was too long for the title. What follows the dots is taken from the body.
  return title.endsWith("...") ? title.slice(0, -3) + body.slice(memory.title.length - 3) : body;
}

/** A memory that the user writes. The assistant reads its title and body as one claim. */
export function withNewClaim(input: DocumentInput): DocumentInput {
  if (input.type !== MEMORY_TYPE || hasMemorySchema(input.data ?? {})) return input;
  const title = input.title.trim();
  const body = input.body?.trim() ?? "";
  const isTitled = !body || !title || titleFor(body) === title;
  const claim = isTitled ? body || title : `${title}\n${body}`;
  if (!claim) return input;
  const data = {
    claim,
    type: "user",
    trueAsOf: localDateKey(),
    provenance: "unattributed",
  } as const;
  return { ...input, ...docFieldsFor(data) };
}
