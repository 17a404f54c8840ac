// People seldom say a title as it stands: "the dentist" is "Dentist Lea". A call that names
// nothing exactly is answered with what was probably meant, so that the next one can.

import type { Document } from "../../shared/documents.ts";
import { weekdayOf } from "../../shared/time.ts";

const MAX_SHOWN = 5;

/** A word of a title counts when one is within the other: "Arzt" and "Arzttermin". */
const MIN_WORD_LENGTH = 3;

export function wordsOf(text: string): string[] {
  const plain = text.normalize("NFKD").replace(/\p{M}/gu, "").toLowerCase();
  return plain.match(/[\p{L}\p{N}]+/gu) ?? [];
}

function isAlike(a: string, b: string): boolean {
  if (a === b) return true;
  const [short, long] = a.length < b.length ? [a, b] : [b, a];
  return short.length >= MIN_WORD_LENGTH && long.includes(short);
}

/** "For" alone, in "Packing for skiing", makes nothing alike. */
const LEAST_SHARE = 2 / 5;

/**
 * Which share of the words, by their letters, is in the title, and by how much it is longer:
 * in all languages it is the small words that say little.
 */
function likeness(wanted: string[], title: string): number {
  const words = wordsOf(title);
  const found = wanted.filter((word) => words.some((other) => isAlike(word, other)));
  const share = found.join("").length / wanted.join("").length;
  return share >= LEAST_SHARE ? share - words.length / 1000 : 0;
}

/** The documents whose titles are most like the text, best first; of equals the first given. */
function closest(documents: Document[], text: string): Document[] {
  const wanted = wordsOf(text);
  return documents
    .map((document) => ({ document, score: likeness(wanted, document.title) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ document }) => document);
}

/** "Klavier" means the "Klavierstunde", "Ben" not the "Benefits". */
const TELLING_LENGTH = 4;

/** The only document whose title has every word of the text, or a longer one that begins with it. */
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

/** `"Dentist Lea" (Wed 2026-12-30T09:00:00.000Z, id 54c2)`: enough to choose one and to name it. */
function named(document: Document): string {
  const { id, title } = document;
  const time = timeOf(document);
  return `"${title}" (${time ? `${weekdayOf(time)} ${time}, ` : ""}id ${id})`;
}

function timeOf({ data }: Document): string | undefined {
  const times = [data.start, data.due, data.nextFireAt, data.nextRun, data.endsAt];
  return times.find((value) => typeof value === "string");
}

/** The soonest first, as far as they have a time: a calendar can hold a year of one lesson. */
export function bySoonest(a: Document, b: Document): number {
  const [first, second] = [timeOf(a) ?? "~", timeOf(b) ?? "~"];
  return first < second ? -1 : Number(first > second);
}

export function namedAll(documents: Document[]): string {
  const more = documents.length > MAX_SHOWN ? `, and ${documents.length - MAX_SHOWN} more` : "";
  return documents.slice(0, MAX_SHOWN).map(named).join(", ") + more;
}

/** Models add anew what is there already, or what was to be changed, and the user has both. */
export function toldOfOthers(documents: Document[]): { note?: string } {
  if (documents.length === 0) return {};
  return { note: `There also is ${namedAll(documents)}. If only one was meant, delete the other.` };
}

/** What a refusal adds for the next try: the closest titles, or what there is. */
export function insteadOf(text: string | undefined, documents: Document[]): string {
  if (documents.length === 0) return "There is none.";
  const alike = text ? closest(documents, text) : [];
  if (alike.length === 0) return `There is: ${namedAll(documents)}.`;
  return `Closest: ${namedAll(alike)}. Use its id, or ask the user.`;
}
