// What a tool's call takes from the user. The tool says so itself, since only it knows which document
// is meant and how much goes. What it would give to other people counts as well, see
// `main/tools/sharing-store.ts`. `main/agent/strangers-orders.ts` decides whether the user is asked.

import { isDeepStrictEqual } from "node:util";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { withMethods } from "../documents/with-methods.ts";
import { PermanentError } from "../lib/errors.ts";
import type { Named } from "./closest-titles.ts";

export interface Loss extends Partial<Named> {
  /** The question to the user, like “Delete “Diary””. */
  deed: string;
  /** The document, if it is still as it was made: the chat that made it may take it back. */
  id?: string;
  /** The name by which the user's message can mean it. A series has none, nor has a memory. */
  title?: string;
  /** What else the message may mean. Only read when it seems to name this one. */
  others?: () => Named[];
  /** The text of a list's item, which has no id. */
  item?: string;
  isLarge?: boolean;
  /** The document stays, and the change can be undone, so a job may make it. */
  isChange?: boolean;
  /** Other people could read the document. Then `title` and `id` are those of the shared place. */
  isShared?: boolean;
  /** What the model may have meant instead. It is told so before the user is asked. */
  hint?: string;
}

interface Call {
  /** Only calls of a model have one; see `ToolContext`. */
  place?: {
    isMeant?: boolean;
    since?: string;
    /** Given when the call is only tried: it goes on, so that everything is found. */
    losses?: Loss[];
  };
}

/** By these words in the transcript, the next call is known to be repeated on purpose. */
export const INSIST = "make the same call again";

/** Thrown, so that the store undoes what the call has written, but it is no failure. */
export class LossQuestion extends PermanentError {
  readonly loss: Loss;

  constructor(loss: Loss) {
    const { deed, hint = `the user is asked first: ${deed}? If you mean it` } = loss;
    super(`nothing was done: ${hint}, ${INSIST}`);
    this.loss = loss;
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
  const { id, type, title, createdAt, updatedAt } = document;
  return {
    deed: `${verb} “${title}”`,
    title,
    others: () => store.list({ type }),
    ...(createdAt === updatedAt && { id }),
  };
}

/** It can be undone, but after a page was read, nobody knows who asked for it. */
export function lossOfChange(store: Pick<SyncableStore, "list">, document: Document): Loss {
  return { ...lossOfDocument(store, document, "Change"), id: document.id };
}

/** Asks before a tool changes what was there. An item of a list can be named instead of the list. */
export function askingBeforeChange(store: DocumentStore, call: Call, item?: string): DocumentStore {
  return withMethods(store, {
    update(id, patch) {
      const before = store.get(id);
      const after = store.update(id, patch);
      // Some tools write again what they have just made. A run may end its own job.
      const isOld = before && before.createdAt < (call.place?.since ?? "");
      if (isOld && before.type !== JOB_TYPE && !isAddedTo(before, after)) {
        askBeforeLoss(call, { ...lossOfChange(store, before), item });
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

/** "Choir is off next week" must not end the choir for good. */
export function lossOfSeries(title: string, instead: string, from?: string): Loss {
  const times = timesFrom(from);
  return {
    deed: `Delete ${times} of “${title}”`,
    isLarge: true,
    hint: `${times} of "${title}" would go. ${instead} If the user wants them no more`,
  };
}

/** "Choir is at 8 tomorrow" must not move all its times. */
export function lossOfTimes({ id, title }: Document, instead: string, from?: string): Loss {
  const times = timesFrom(from);
  return {
    deed: `Change ${times} of “${title}”`,
    id,
    hint: `${times} of "${title}" would change. ${instead} If the user means them all`,
    isChange: true,
  };
}

function timesFrom(day: string | undefined): string {
  return day ? `all times from ${day} on` : "all times";
}
