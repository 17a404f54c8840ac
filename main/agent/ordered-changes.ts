// Whether the user's newest message orders a change of what was there before. It does if it names the
// thing and says its new day and time. What the chat has changed just before is "it": it needn't be
// named, and "undo that" says how it was. Links and quotes order nothing.

import { isNamedIn, saidOf } from "../tools/closest-titles.ts";
import type { Loss } from "../tools/loss.ts";
import { isSaidIn } from "./said-values.ts";

export interface Order {
  /** What the user's newest message says, without links and quotes. */
  wish: string;
  /** What the chat has changed just before, if that is one thing. `was` is empty if it is new. */
  it?: { id: string; isOwn: boolean; was: string } | undefined;
}

const LINKS = /https?:\S+/g;
/** What follows an empty line or a colon with a quotation mark is mostly a pasted mail. */
const QUOTED = /(:\s*[\n"'“„«»‘]|\n\s*\n).*/s;

export const wishIn = (message: string) => message.replace(QUOTED, "").replace(LINKS, "");

/** "Could you move it to five?" is an order, but "Did Weber ring?" doesn't tick "Ring Weber". */
function withoutQuestions(wish: string): string {
  const sentences = wish.split(/(?<=[.!?？؟])\s+|\n/);
  return sentences.filter((sentence) => !/[?？؟]\P{L}*$/u.test(sentence)).join("\n");
}

export function isOrdered(loss: Loss, { wish: message, it }: Order): boolean {
  const { becomes = [], when = [], isForMany } = loss;
  const wish = becomes.length ? message : withoutQuestions(message);
  const says = (text: string, values: string[]) => values.every((value) => isSaidIn(text, value));
  // "Lunch with Anna tomorrow at one" may be new, so it means neither "it" nor lunch with Tom. And
  // "Choir is at eight tomorrow" doesn't mean all its times.
  const mayBeOther = when.length > 0 && says(wish, when);
  if (!wish || (mayBeOther && isForMany)) return false;
  if (!mayBeOther && mayBeIt(loss, it)) return says(`${wish}\n${it?.was}`, becomes);
  return isNamed(loss, wish, mayBeOther) && says(wish, becomes);
}

/** "Friendlier" means a text that the chat has written, but "thanks" ticks no new to-do. */
function mayBeIt({ id, becomes }: Loss, it: Order["it"]): boolean {
  if (!it || it.id !== id) return false;
  return becomes ? becomes.length > 0 || it.was !== "" : it.isOwn;
}

function isNamed(loss: Loss, wish: string, needsAll: boolean): boolean {
  const { title, others = () => [], isShared } = loss;
  if (!title) return false;
  if (isShared) return wish.toLowerCase().includes(title.toLowerCase());
  if (needsAll && saidOf({ title }, wish).share < 1) return false;
  return isNamedIn(wish, { title }, others);
}
