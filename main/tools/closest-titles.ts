// People say "the dentist" and mean "Dentist Lea". When a call names no document exactly, the
// answer lists the closest titles for the next call.

import type { Document } from "../../shared/documents.ts";
import { compareTexts } from "../../shared/text.ts";
import { weekdayOf } from "../../shared/time.ts";

const MAX_SHOWN = 5;

/** From this length on, a word is like one that contains it: "Arzt" and "Arzttermin". */
const MIN_WORD_LENGTH = 3;

export function wordsOf(text: string): string[] {
  const plain = text.normalize("NFKD").replace(/\p{M}/gu, "").toLowerCase();
  return plain.match(/[\p{L}\p{N}]+/gu) ?? [];
}

/** How many letters two words have in common: "Einkaufsliste" and "list" have four. */
function lettersShared(a: string, b: string): number {
  const [short, long] = a.length < b.length ? [a, b] : [b, a];
  const isAlike = a === b || (short.length >= MIN_WORD_LENGTH && long.includes(short));
  return isAlike ? short.length : 0;
}

/** With a smaller share of the letters, "for" would find "Packing for skiing". */
const MIN_SHARE = 2 / 5;

/** How many of the wanted letters the title has, from 0 to 1. */
function likeness(wanted: string[], title: string): number {
  const words = wordsOf(title);
  const found = wanted.map((word) => Math.max(...words.map((other) => lettersShared(word, other))));
  const share = found.reduce((sum, letters) => sum + letters, 0) / wanted.join("").length;
  return share >= MIN_SHARE ? share - words.length / 1000 : 0;
}

function closest(documents: Document[], text: string): Document[] {
  const wanted = wordsOf(text);
  return documents
    .map((document) => ({ document, score: likeness(wanted, document.title) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ document }) => document);
}

/** From this length on, a word also means longer ones: "Klavier", but not "Ben" for "Benefits". */
const TELLING_LENGTH = 4;
/** The words that tell which title is meant: long ones, and short names like "Lea". */
const TELLING_WORDS = /[\p{L}\p{N}]{4,}|\p{Lu}\p{L}{2}/gu;

/** The document whose title has all these words, or longer ones, if there is only one. */
export function onlyWithWords(text: string, documents: Document[]): Document | undefined {
  const wanted = wordsOf(text);
  if (wanted.length === 0) return undefined;
  const [found, ...others] = documents.filter(({ title }) => {
    const words = wordsOf(title);
    return wanted.every((word) => words.some((other) => isMeantBy(word, other)));
  });
  return others.length ? undefined : found;
}

function isMeantBy(said: string, word: string): boolean {
  return word === said || (said.length >= TELLING_LENGTH && word.startsWith(said));
}

export type Named = Pick<Document, "title">;

/**
 * Whether a message means the thing with this name: "the plants are fine" means "Water the plants",
 * and "the car" doesn't. If the message says more of another name, it means that one: "dentist Paul"
 * isn't just "Dentist". A quarter of the name is enough if no other name has it.
 */
export function isNamedIn(message: string, named: Named, others: () => Named[]) {
  const { said, share } = saidOf(named, message);
  const isMeantInstead = (other: Named) => {
    const ofOther = saidOf(other, message);
    const isMore = ofOther.said.size > said.size || ofOther.share > share || share <= 1 / 2;
    return isMore && said.isSubsetOf(ofOther.said) && other.title !== named.title;
  };
  return share >= 1 / 4 && !others().some(isMeantInstead);
}

/** The words of the name that the message says, and how much of the telling words they are. */
export function saidOf({ title }: Named, message: string) {
  const words = wordsOf(message);
  const isSaid = (word: string) => words.some((other) => hasSameStem(word, other));
  const said = new Set(wordsOf(title).filter(isSaid));
  const telling = wordsOf(title.match(TELLING_WORDS)?.join(" ") ?? title);
  return { said, share: telling.filter(isSaid).join("").length / telling.join("").length };
}

/** True for "plant" and "plants", and for "Schule" and "Schulwecker", but not for "bread" and "break". */
function hasSameStem(a: string, b: string): boolean {
  const [short = "", long = ""] = [a, b].sort((one, other) => one.length - other.length);
  const stem = short.slice(0, Math.max(TELLING_LENGTH + 1, short.length - 1));
  return a === b || (short.length >= TELLING_LENGTH && long.startsWith(stem));
}

/** Like `"Dentist Lea" (Wed 2026-12-30T09:00:00.000Z, id 54c2)`, so the model can choose. */
function named(document: Document): string {
  const { id, title } = document;
  const time = timeOf(document);
  return `"${title}" (${time ? `${weekdayOf(time)} ${time}, ` : ""}id ${id})`;
}

export function timeOf({ data }: Pick<Document, "data">): string | undefined {
  const times = [data.start, data.due, data.nextFireAt, data.nextRun, data.endsAt];
  return times.find((value) => typeof value === "string");
}

/** The soonest first; what has no time comes last. */
export function bySoonest(a: Document, b: Document): number {
  return compareTexts(timeOf(a) ?? "~", timeOf(b) ?? "~");
}

export function namedAll(documents: Document[]): string {
  const more = documents.length > MAX_SHOWN ? `, and ${documents.length - MAX_SHOWN} more` : "";
  return documents.slice(0, MAX_SHOWN).map(named).join(", ") + more;
}

/** Models often create anew what exists or should have been changed, and the user has both. */
export function toldOfOthers(documents: Document[]): { note?: string } {
  if (documents.length === 0) return {};
  return { note: `There also is ${namedAll(documents)}. If only one was meant, delete the other.` };
}

/** The closest titles for the next call, or else a few of those that exist. */
export function insteadOf(text: string | undefined, documents: Document[]): string {
  if (documents.length === 0) return "There is none.";
  const alike = text ? closest(documents, text) : [];
  if (alike.length === 0) return `There is: ${namedAll(documents)}.`;
  return `Closest: ${namedAll(alike)}. Use its id, or ask the user.`;
}
