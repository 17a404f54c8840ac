// The assistant's long-term memory. Each memory is one short claim, with the day on which it was
// last known to be true, so the assistant can judge whether it still holds.

import type { Document, DocumentData, SyncableStore } from "../../shared/documents.ts";
import {
  claimOf,
  docFieldsFor,
  hasMemorySchema,
  MEMORY_CLAIM_CAP,
  MEMORY_TYPE,
  MEMORY_TYPES,
  migrateMemoryDoc,
  stripRetiredMemoryFields,
  type MemoryData,
  type MemoryKind,
} from "../../shared/memory.ts";
import { localDateKey, timeMs, toStoredTime, type DayKey } from "../../shared/time.ts";
import type { UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import { filledText, limitOf, tagOf, textOf, type ToolArguments } from "../tools/arguments.ts";
import { wordsOf } from "../tools/closest-titles.ts";
import { askBeforeLoss, lossOfDocument } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import {
  createCommonFields,
  createCommonProps,
  definePlugin,
  resolveDoc,
  summarize,
  withChange,
} from "../tools/define-plugin.ts";
import { choiceProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { newestWidget } from "../tools/newest-widget.ts";

/**
 * The most memories that one migration run looks at. One beyond it would keep its old form in the
 * store, though `memory_get` would still show it converted.
 */
const MIGRATION_LIMIT = 10_000;

/**
 * The length limit in the schema only informs the caller. `validateMemoryData` checks it again,
 * which matters for `content` in `memory_update`, where the schema has no limit.
 */
const claimProp = (description: string) => ({
  ...textProp(description),
  maxLength: MEMORY_CLAIM_CAP,
});

/**
 * These are exactly the four fields that `validateMemoryData` returns, so a field added here has
 * to be filled there too.
 */
const memoryDataSchema = objectProp(["claim", "type", "trueAsOf", "provenance"], {
  claim: claimProp(`The distilled belief (at most ${MEMORY_CLAIM_CAP} characters)`),
  type: choiceProp(MEMORY_TYPES),
  trueAsOf: textProp("ISO date the claim was last known to hold"),
  provenance: textProp("Where it came from (session/task ref)"),
});

const kindProp = choiceProp(MEMORY_TYPES);
const memoryIdProp = textProp("Memory id");

/**
 * The list shows the body because the title of a long claim is cut short. The form offers title
 * and body although both hold the same claim, so an edit of either has to be carried over to the
 * other.
 */
const memoryView: UiView = {
  id: "memory",
  docType: MEMORY_TYPE,
  label: "Memory",
  icon: "🧠",
  accent: "amber",
  widget: newestWidget(MEMORY_TYPE, "Memories", "{createdAt|date}", "createdAt"),
  view: {
    components: [
      {
        kind: "list",
        source: { docType: MEMORY_TYPE, orderBy: "createdAt", direction: "desc" },
        itemTitle: "{body}",
        itemSummary: "{data.type} {createdAt|date} {tags|tags}",
        onPress: "edit",
      },
    ],
  },
  form: {
    fields: [{ key: "title", label: "Memory", input: "text", target: "title", required: true }],
    body: true,
  },
};

/**
 * Builds the data anew from four known fields, so whatever else the input holds is dropped.
 * `memory_save` and `memory_update` both pass through here before they store anything; the context
 * only supplies the task for the provenance.
 */
function validateMemoryData(input: DocumentData, { taskId }: ToolContext): MemoryData {
  // A claim that isn't a string is treated like an empty one and refused.
  const claim = typeof input.claim === "string" ? input.claim.trim() : "";
  if (claim === "") {
    throw new PluginError(
      "a memory needs a claim — the distilled fact to remember, in a sentence or two",
    );
  }
  // Measured after trimming, so spaces around a claim of 200 characters do no harm. `length`
  // counts UTF-16 units: an emoji like "👍" takes two.
  if (claim.length > MEMORY_CLAIM_CAP) {
    throw new PluginError(
      `claim is ${claim.length} characters, over the ${MEMORY_CLAIM_CAP}-character limit — shorten it to the durable fact, or split it into separate memories`,
    );
  }
  // Missing or empty values get defaults: the kind "user", today as the date, and the task as the
  // source. A provenance that is already there wins, so an update by a later task keeps the first
  // source.
  return {
    claim,
    type: input.type ? checkKind(input.type) : "user",
    trueAsOf: input.trueAsOf ? normalizeMemoryDate(input.trueAsOf) : localDateKey(),
    provenance: filledText(input.provenance) ?? (taskId ? `task ${taskId}` : "unattributed"),
  };
}

/**
 * Compares exactly, so "User" is refused. Returning the found constant instead of the input gives
 * the result its narrow type without a cast.
 */
function checkKind(value: unknown): MemoryKind {
  const kind = MEMORY_TYPES.find((known) => known === value);
  if (kind) return kind;
  throw new PluginError(`type must be one of ${MEMORY_TYPES.join("|")}, got "${textOf(value)}"`);
}

/**
 * Accepts a full time as well as a day, and reduces it to the local day. In a zone two hours ahead
 * of UTC, "2024-06-01T23:30:00Z" becomes 2024-06-02. An impossible day like "2024-02-30" is
 * refused, not moved into March.
 */
export function normalizeMemoryDate(value: unknown): DayKey {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "") throw new PluginError("trueAsOf must be an ISO-8601 date (YYYY-MM-DD)");
  const stored = toStoredTime(text);
  if (stored === undefined) {
    throw new PluginError(`trueAsOf must be an ISO-8601 date (YYYY-MM-DD), got "${text}"`);
  }
  return localDateKey(timeMs(stored));
}

/** The memory in its present form, without storing it. */
function readMemoryData(memory: Document): DocumentData {
  // Data in the present form is returned as it is. Otherwise the memory is converted in passing,
  // and if there is nothing to convert, its raw data has to do.
  return hasMemorySchema(memory.data) ? memory.data : (migrateMemoryDoc(memory) ?? memory.data);
}

/** The fields of a memory for the model. `type` is the kind of memory, not the document type. */
function memorySummary(memory: Document) {
  // These come from the stored data without conversion, so either may be missing in an older
  // memory and is then left out. `claimOf` finds a claim even if it is only in the body.
  const { type, trueAsOf } = memory.data;
  return summarize(memory, {
    ...(typeof type === "string" && type !== "" && { type }),
    claim: claimOf(memory),
    ...(Boolean(trueAsOf) && { trueAsOf }),
  });
}

function memoryRow(memory: Document) {
  // In lists the claim is called `content`, as in the arguments of `memory_save`.
  const { type, trueAsOf } = memory.data;
  return {
    id: memory.id,
    content: claimOf(memory),
    ...(typeof type === "string" && { type }),
    ...(typeof trueAsOf === "string" && { trueAsOf }),
  };
}

/**
 * The tool's name is only needed for the error message. An id that belongs to no memory is refused
 * by `resolveDoc`, so callers can rely on getting a document.
 */
function memoryById(store: SyncableStore, input: ToolArguments, tool: string): Document {
  const id = textOf(input.id);
  if (!id) throw new PluginError(`${tool} requires an id`);
  return resolveDoc(store, MEMORY_TYPE, { id }, "memory");
}

/** "Ben is not allergic to nuts" must not stand beside "Ben is allergic to nuts". */
function isVersionOf(before: string, after: string): boolean {
  // Only the sets of words count, not their order or repetition. "Likes tea" is a version of
  // "Likes green tea" because the longer claim has both its words. "Ben is allergic to nuts" and
  // "Ben is allergic to cats" are not versions, since each has a word of its own.
  const [old, now] = [before, after].map((claim) => new Set(wordsOf(claim)));
  // A memory without any words, like "👍", would count as a version of every other.
  return !old!.isDisjointFrom(now!) && (old!.isSubsetOf(now!) || now!.isSubsetOf(old!));
}

/**
 * Brings stored memories into the present form and returns how many were rewritten. Memories that
 * are up to date are neither written nor counted, so a repeated run returns 0.
 */
export function migrateMemoryDocs(store: SyncableStore): number {
  let rewritten = 0;
  for (const memory of store.list({ type: MEMORY_TYPE, limit: MIGRATION_LIMIT })) {
    const migrated = migrateMemoryDoc(memory);
    // Stripping is only tried if there was nothing to migrate, so a memory is written once at
    // most. A migration rewrites title, body and data together; stripping touches the data alone.
    const stripped = migrated ? undefined : stripRetiredMemoryFields(memory.data);
    if (migrated) store.update(memory.id, docFieldsFor(migrated));
    else if (stripped) store.update(memory.id, { data: stripped });
    else continue;
    rewritten++;
  }
  return rewritten;
}

/**
 * The tools that write are marked `mayLose` and call `askBeforeLoss` before they touch the store.
 * Its result isn't used, so it can stop a write only by throwing, and the order of these two steps
 * must stay.
 */
export const memoryPlugin = definePlugin(
  {
    id: "agent-memory",
    name: "Agent memory",
    version: "0.2.0",
    description: "Durable agent memories that persist between runs",
  },
  [
    {
      type: MEMORY_TYPE,
      description:
        "A remembered fact, preference, or observation — one current belief, distilled into data.claim and dated by data.trueAsOf.",
      dataSchema: memoryDataSchema,
    },
  ],
  [
    {
      name: "memory_save",
      description:
        "Remember a lasting fact about the user, like a preference or an allergy, for LATER conversations. The user doesn't see it as a note. Never for what they have to do or be reminded of.",
      properties: {
        content: claimProp("One short sentence"),
        type: kindProp,
        ...createCommonProps,
      },
      required: ["content"],
      mayLose: true,
      run(input, { store }, call) {
        // Only claim and type are passed on, so a new memory is always dated today and its source
        // is the current task.
        const data = validateMemoryData({ claim: input.content, type: input.type }, call);
        const known = store
          .list({ type: MEMORY_TYPE })
          .find((memory) => isVersionOf(claimOf(memory), data.claim));
        // Outside a chat a similar claim is saved beside the known one. In a chat the model gets
        // the id, so it can change the old memory instead of contradicting it.
        if (known && call.inChat) {
          throw new PluginError(
            `you remember “${claimOf(known)}” (id ${known.id}). If that has changed, load memory_update and rewrite it`,
          );
        }
        // A mistake here would affect every later conversation.
        const title = call.inChat?.hasJustReadStrangers ? undefined : data.claim;
        askBeforeLoss(call, { deed: `Remember “${data.claim}”`, title });
        // Later entries win, so a common field replaces one of the same name from `docFieldsFor`.
        const fields = { type: MEMORY_TYPE, ...docFieldsFor(data), ...createCommonFields(input) };
        return memorySummary(store.create(fields));
      },
    },
    {
      name: "memory_update",
      description:
        "Rewrite an existing memory in place when the belief changed or was sharpened: pass the NEW full claim (whole-value replacement, not an append) and optionally a corrected type or trueAsOf date. Prefer this over saving a second, near-duplicate memory — nothing merges duplicates for you afterwards.",
      properties: {
        id: memoryIdProp,
        claim: claimProp(
          `The new full claim (replaces the old one). Max ${MEMORY_CLAIM_CAP} characters.`,
        ),
        // memory_save calls it so, and many models write that here too.
        content: textProp("The same as claim"),
        type: kindProp,
        trueAsOf: textProp("ISO date the claim holds as of (default: today)"),
      },
      required: ["id"],
      mayLose: true,
      run(input, { store }, call) {
        const memory = memoryById(store, input, "memory_update");
        // If both names are filled, `claim` wins. If neither is, the update concerns only the type
        // or the date.
        const claim = filledText(input.claim) ?? filledText(input.content);
        // Repeating the same claim, or changing only its type or date, loses no words, so nobody
        // is asked.
        if (claim && claim !== claimOf(memory)) {
          const changes = [{ before: claimOf(memory), after: claim }];
          askBeforeLoss(call, { deed: "Change a memory", changes });
        }
        // The old date is kept only if no claim was given. Any given claim, even the same one
        // again, counts as confirmed and is dated today unless the call names a date.
        const heldSince = claim === undefined ? memory.data.trueAsOf : undefined;
        // The stored data comes first, so that the provenance survives. `||` lets an empty type or
        // date fall back as well. A claim that is kept is checked too: if it were over the limit,
        // even a change of type would be refused.
        const data = validateMemoryData(
          {
            ...memory.data,
            claim: claim ?? claimOf(memory),
            type: input.type || memory.data.type,
            trueAsOf: input.trueAsOf || heldSince,
          },
          call,
        );
        const updated = store.update(memory.id, docFieldsFor(data));
        // `memory` was read before the update, so it still provides the old side of the change.
        return withChange(memorySummary(memory), memorySummary(updated));
      },
    },
    {
      name: "memory_get",
      description:
        "Open one of YOUR memories by id. Returns the full claim, when it was last known to hold, and where it came from — so you can check whether an old belief is still good before acting on it.",
      properties: { id: memoryIdProp },
      required: ["id"],
      run(input, { store }) {
        const memory = memoryById(store, input, "memory_get");
        // An older memory is shown with its fields filled in, but the store stays as it is until
        // the migration.
        const { type, trueAsOf, provenance } = readMemoryData(memory);
        const { id, tags } = memory;
        return { memory: { id, claim: claimOf(memory), type, trueAsOf, provenance, tags } };
      },
    },
    {
      name: "memory_list",
      description: "List saved memories, newest first, optionally by type or tag.",
      properties: {
        type: { ...kindProp, description: "Only memories of this kind" },
        tag: textProp(),
        limit: numberProp("Default 20"),
      },
      run(input, { store }) {
        const wanted = filledText(input.type);
        // An unknown kind is refused, because an empty list would look as if there were no such
        // memories.
        const kind = wanted && checkKind(wanted);
        // The kind is filtered before the list is cut, so a limit of 20 means 20 memories of that
        // kind. The stored type is compared, so an older memory without one is missing under
        // "user" until it is migrated.
        const memories = store
          .list({ type: MEMORY_TYPE, tag: tagOf(input.tag) })
          .filter(({ data }) => !kind || data.type === kind)
          .slice(0, limitOf(input.limit, 20));
        return {
          memories: memories.map((memory) => ({
            ...memoryRow(memory),
            ...(memory.tags.length && { tags: memory.tags }),
            savedAt: memory.createdAt,
          })),
        };
      },
    },
    {
      name: "memory_forget",
      description: "Delete a memory by id.",
      properties: { id: textProp() },
      required: ["id"],
      mayLose: true,
      run(input, { store }, call) {
        const memory = memoryById(store, input, "memory_forget");
        const deed = `Forget “${claimOf(memory)}”`;
        // `deed` comes last to replace any wording from `lossOfDocument` with one that quotes the
        // claim.
        askBeforeLoss(call, { ...lossOfDocument(memory), deed });
        store.delete(memory.id);
        // The summary is made from the copy read earlier, so the answer can still say what was
        // forgotten.
        return { deleted: memory.id, was: memorySummary(memory) };
      },
    },
  ],
  { views: [memoryView] },
);
