// What a tool's call takes from the user. The tool says so itself, since only it knows which document
// is meant and how much goes. `main/agent/strangers-orders.ts` decides whether the user is asked.

import type { Document } from "../../shared/documents.ts";
import { PermanentError } from "../lib/errors.ts";

export interface Loss {
  /** The question to the user, like “Delete “Diary””. */
  deed: string;
  /** The document, if it is still as it was made: the chat that made it may take it back. */
  id?: string;
  /** The name by which the user's message can mean it. A series has none, nor has a memory. */
  title?: string;
  /** The text of a list's item, which has no id. */
  item?: string;
  isLarge?: boolean;
  /** What the model may have meant instead. It is told so before the user is asked. */
  hint?: string;
}

interface Call {
  /** Only calls of a model have one; see `ToolContext`. */
  place?: { isMeant?: boolean; hasReadStrangers?: boolean };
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
  if (place && !place.isMeant) throw new LossQuestion(loss);
}

/** For alarms that stay. Only strangers want one silenced unasked, and it is noticed too late. */
export function askAfterStrangers(call: Call, document: Document, verb: string): void {
  if (call.place?.hasReadStrangers) askBeforeLoss(call, lossOfDocument(document, verb));
}

export function lossOfDocument(document: Document, verb = "Delete"): Loss {
  const { id, title, createdAt, updatedAt } = document;
  return { deed: `${verb} “${title}”`, title, ...(createdAt === updatedAt && { id }) };
}

/** "Choir is off next week" must not end the choir for good. */
export function lossOfSeries(title: string, instead: string, from?: string): Loss {
  const times = from ? `all times from ${from} on` : "all times";
  return {
    deed: `Delete ${times} of “${title}”`,
    isLarge: true,
    hint: `${times} of "${title}" would go. ${instead} If the user wants them no more`,
  };
}
