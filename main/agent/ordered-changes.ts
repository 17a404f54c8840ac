// Whether the user's newest message orders a change of what was there before. It does if it names the
// thing and says its new day, time and place. What the chat has changed just before is "it": it needn't
// be named, and "undo that" says how it was. Links and quotes order nothing.

import { isNamedIn, saidOf } from "../tools/closest-titles.ts";
import type { Loss } from "../tools/loss.ts";
import { isSaidIn } from "./said-values.ts";

export interface Order {
  /** The user's own words, without links and quotes. */
  words: string;
  /** The same without questions. */
  wish: string;
  /** What the chat has changed just before, if that is one thing. `was` is empty if it is new. */
  it?: { id: string; isOwn: boolean; was: string } | undefined;
}

const LINKS = /https?:\S+/g;
/** What follows an empty line or a colon with a quotation mark is mostly a pasted mail. */
const QUOTED = /(:\s*[\n"'“„«»‘]|\n\s*\n).*/s;

export function wordsAndWishIn(message: string): Pick<Order, "words" | "wish"> {
  const words = message.replace(QUOTED, "").replace(LINKS, "");
  const sentences = words.split(/(?<=[.!?？؟])\s+|\n/);
  const wish = sentences.filter((sentence) => !/[?？؟]\P{L}*$/u.test(sentence)).join("\n");
  return { words, wish };
}

export function isOrdered(loss: Loss, { words, wish, it }: Order): boolean {
  const { becomes = [], when = [] } = loss;
  // "Could you move it to five?" says what becomes of it. Other questions order nothing.
  const message = becomes.length ? words : wish;
  // "Lunch with Anna tomorrow at one" may be new. It doesn't mean lunch with Tom, nor "it".
  const mayBeNew = when.length > 0 && when.every((value) => isSaidIn(message, value));
  const isIt = message !== "" && !mayBeNew && mayBeIt(loss, it);
  const said = isIt ? `${message}\n${it?.was}` : message;
  return (
    (isIt || isNamed(loss, message, mayBeNew)) && becomes.every((value) => isSaidIn(said, value))
  );
}

/** "Friendlier" means a text that the chat has written, but "thanks" ticks no new to-do. */
function mayBeIt({ id, becomes }: Loss, it: Order["it"]): boolean {
  if (!it || it.id !== id) return false;
  return becomes ? becomes.length > 0 || it.was !== "" : it.isOwn;
}

function isNamed(loss: Loss, message: string, needsAll: boolean): boolean {
  const { title, others = () => [], isShared } = loss;
  if (!title) return false;
  if (isShared) return message.toLowerCase().includes(title.toLowerCase());
  if (needsAll && saidOf({ title }, message).share < 1) return false;
  return isNamedIn(message, { title }, others);
}
