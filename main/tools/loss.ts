// What a model's call takes from the user, or gives to other people. `main/agent/strangers-orders.ts`
// decides whether the user is asked about it. Tools call `askBeforeLoss`, since only they know which
// document is meant and how much of it goes. What no tool knows is seen by the store they write to.

import { isDeepStrictEqual } from "node:util";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { parentIdOf } from "../../shared/notes-order.ts";
import type { ShareView } from "../../shared/sharing.ts";
import { excerpt } from "../../shared/text.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { withMethods } from "../documents/with-methods.ts";
import { PermanentError } from "../lib/errors.ts";
import type { Named } from "./closest-titles.ts";
import type { PluginContext } from "./plugin-host.ts";
import type { ToolContext } from "./tool-registry.ts";

export interface Loss extends Partial<Named> {
  /** The question to the user, like “Delete “Diary””. */
  deed: string;
  /** The document, if it is still as it was made: the chat that made it may take it back. */
  id?: string;
  /** The name by which the user's message can mean it. All times of a series have none. */
  title?: string;
  /** What else the message may mean. Only read when it seems to name this one. */
  others?: () => Named[];
  /** The text of a list's item, which has no id. */
  item?: string;
  /** It isn't enough that the message names it: it has to order its deletion. */
  isLarge?: boolean;
  /** The document stays, and the change can be undone, so a job may make it. */
  isChange?: boolean;
  /** Other people could read the document. Then `title` and `id` are those of the shared place. */
  isShared?: boolean;
  /** What the model may have meant instead. It is told so before the user is asked. */
  hint?: string;
}

type Call = Pick<ToolContext, "place">;

/** So many letters of a text may go without a question, but at most a part of a short one. */
export const MOST_LOST = 500;

const MOST_QUOTED = 200;

/** By these words in the transcript, the next call is known to be repeated on purpose. */
export const INSIST = "make the same call again";

/** Thrown, so that the store undoes what the call has written, but it is no failure. */
export class LossQuestion extends PermanentError {
  constructor({ deed, hint = `the user is asked first: ${deed}? If you mean it` }: Loss) {
    super(`nothing was done: ${hint}, ${INSIST}`);
  }
}

/** Ends a model's call before it takes something from the user, unless that is meant. */
export function askBeforeLoss({ place }: Call, loss: Loss): void {
  if (!place || place.isMeant) return;
  if (!place.losses) throw new LossQuestion(loss);
  place.losses.push(loss);
}

/** Whoever agrees to the first loss is asked about no other, but must know what is shared. */
export function wholeLoss(losses: readonly Loss[]): Loss | undefined {
  const [first] = losses;
  const share = losses.find(({ isShared }) => isShared);
  if (!first || !share || first === share) return first;
  return { deed: `${first.deed}. ${share.deed}`, hint: first.hint, isShared: true };
}

export function lossOfDocument(
  store: Pick<SyncableStore, "list">,
  document: Document,
  verb = "Delete",
): Loss {
  const { id, type, title, data, createdAt, updatedAt } = document;
  return {
    deed: `${verb} “${title}”`,
    title,
    data,
    others: () => store.list({ type }),
    ...((verb === "Change" || createdAt === updatedAt) && { id }),
  };
}

/** "Choir is off next week" must not end the choir, nor "Choir is at 8 tomorrow" move all its times. */
export function lossOfTimes(
  verb: "Delete" | "Change",
  { id, title }: Document,
  instead: string,
  from?: string,
): Loss {
  const times = from ? `all times from ${from} on` : "all times";
  const effect = verb === "Delete" ? "go" : "change";
  return {
    deed: `${verb} ${times} of “${title}”`,
    hint: `${times} of "${title}" would ${effect}. ${instead} If the user wants that`,
    ...(verb === "Change" && { id, isChange: true }),
  };
}

/**
 * The store for a model's call. A model that puts notes in order doesn't know that a folder is
 * shared. And once it has read a web page, nobody knows who asked for a change of what was there.
 */
export function askingStore({ store, sharesOf }: PluginContext, call: Call): DocumentStore {
  const { since = "", hasJustReadStrangers } = call.place ?? {};
  const askBeforeSharing = (document: Document, before: ShareView[] = []) => {
    const known = new Set(before.map(({ collectionId }) => collectionId));
    const added = sharesOf?.(document).find(({ collectionId }) => !known.has(collectionId));
    if (!added) return;
    const shared = store.get(added.docId);
    const name = added.kind === "tag" ? `#${String(shared?.data.tag)}` : String(shared?.title);
    // The message may name a folder inside the shared one.
    const folder = added.kind === "folder" && store.get(parentIdOf(document) ?? "");
    const text = excerpt(document.body, MOST_QUOTED);
    askBeforeLoss(call, {
      deed: `Share “${document.title}” with the people of “${name}”${text && `: “${text}”`}`,
      isShared: true,
      id: added.docId,
      title: name,
      ...(folder && { id: folder.id, title: folder.title }),
    });
  };
  return withMethods(store, {
    create(input) {
      const document = store.create(input);
      // The next to-do of a series has an id of its own, and belongs where the last one was.
      if (!input.id) askBeforeSharing(document);
      return document;
    },
    update(id, patch) {
      const before = store.get(id);
      const shares = before && (patch.data || patch.tags) && sharesOf?.(before);
      const after = store.update(id, patch);
      if (shares) askBeforeSharing(after, shares);
      // Some tools write again what they have just made. A run may end its own job.
      const isOld = before && before.createdAt < since && before.type !== JOB_TYPE;
      if (isOld && hasJustReadStrangers && !isAddedTo(before, after)) {
        askBeforeLoss(call, lossOfDocument(store, before, "Change"));
      }
      return after;
    },
  });
}

/** Whether only its text is longer. */
function isAddedTo(before: Document, after: Document): boolean {
  const { body, updatedAt } = before;
  const lines = new Set(after.body.split("\n"));
  const isWhole = body.split("\n").every((line) => line === "" || lines.has(line));
  return isWhole && isDeepStrictEqual({ ...after, body, updatedAt }, before);
}
