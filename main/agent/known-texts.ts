// What the assistant may send out unasked: a search, an address, a text that other people read. A web
// page can tell it to send the user's notes away, and a careless model searches the web for them.
// - What stands only in the user's own documents and memories stays here. One word of a title may
//   leave for each message of the user's, as in "weather Lisbon" after the note "Trip to Lisbon". People with whom the user shares a
//   list may get one word for each line, like "flour" from a recipe.
// - Models also tell a note in other words, or in another language, and a page may order them to write
//   it without spaces. So while the model answers from a note, a search may only have a few words and
//   letters of its own.
// - A code that the user writes is public only in that message, not in later ones.
// - An address is opened if somebody wrote it just so. Once the model has read a text of strangers, no
//   other one is. Before that, others may carry no private words, and may not lead to a site that a text
//   names which the model has read.

import { wordsOf } from "../tools/closest-titles.ts";

export interface KnownTexts {
  hasReadStrangers: boolean;
  /** The model has read a note that it could still be asked to tell. */
  hasNotesInMind: boolean;
  /** What the model was told by its tools, memories and the user's notes, and the user's codes. */
  told: string[];
  /** The words of the user and of web pages, but not the model's: it may have repeated a note. */
  publicTexts: string[];
  /** What strangers may have written. Links in it may be followed, even if its words are private. */
  strangersTexts: string[];
  /** What the model has looked for or opened on the web since the user wrote. */
  sent: string[];
}

/** Finds words with a number, unless they are links. */
export const CODES = /(?<!\S)(?!https?:)\S*\d\S*(?: \S*\d\S*)*/g;

export function mayOpen(address: string, texts: KnownTexts): boolean {
  const { publicTexts, strangersTexts, told, hasReadStrangers } = texts;
  // Users leave out the beginning and the last slash, and these can't hide anything.
  const bare = address.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  if (isWritten(bare, [...publicTexts, ...(hasReadStrangers ? strangersTexts : told)])) return true;
  // A stranger could have told the model what to write into it, in whatever letters.
  if (hasReadStrangers) return false;
  const site = siteOf(address);
  if (!site || isWritten(site, told)) return false;
  return maySend(decoded(bare).replace(/\.\p{L}+(?=[/?#]|$)/u, " "), texts);
}

function siteOf(address: string): string | undefined {
  return URL.parse(address)?.hostname.split(".").slice(-2).join(".");
}

/** A password's signs are encoded in an address, perhaps twice. */
export function decoded(address: string): string {
  try {
    const plain = decodeURIComponent(address.replaceAll("+", " "));
    return plain === address ? plain : decoded(plain);
  } catch {
    return address;
  }
}

const TITLES = /(?<="(?:title|openInApp)":")(?:[^"\\]|\\.)+/g;

/** Whether a stranger may read this text, such as the search service. */
export function maySend(text: string, texts: KnownTexts): boolean {
  const words = privateWordsIn(text, texts);
  if (hasNumber(words) || mayRetellNote(text, texts)) return false;
  if (!words.size) return true;
  // Otherwise a whole title could leave, word by word.
  const all = privateWordsIn([text, ...texts.sent.map(decoded)].join("\n"), texts);
  const titles = texts.told.flatMap((each) => each.match(TITLES) ?? []);
  return all.size < 2 && all.isSubsetOf(longWordsIn(titles));
}

const MAX_OWN_WORDS = 3;
/** Three long words have as many. */
const MAX_OWN_LETTERS = 36;

/** Whether the text has so much of the model's own that it could be what a note says. */
function mayRetellNote(text: string, { hasNotesInMind, told, publicTexts }: KnownTexts): boolean {
  if (!hasNotesInMind) return false;
  const known = [...told, ...publicTexts];
  const ownWords = longWordsIn([text]).difference(longWordsIn(known));
  // Short words have letters, too: a note could be cut into them.
  const ownLetters = [...allWordsIn([text]).difference(allWordsIn(known))].join("");
  return ownWords.size > MAX_OWN_WORDS || ownLetters.length > MAX_OWN_LETTERS;
}

/** With more pages of one site, the choice of links could spell a password. */
const MAX_PAGES = 3;

/** Whether the model may read this page, after the others that it has chosen. */
export function mayVisit(address: string, texts: KnownTexts): boolean {
  const ofSite = new Set(texts.sent.filter((page) => siteOf(page) === siteOf(address)));
  // A number that stands nowhere may be several codes in a row.
  const known = longWordsIn([...texts.told, ...texts.publicTexts]);
  const hasNewNumber = hasNumber(longWordsIn([decoded(address)]).difference(known));
  return ofSite.size <= MAX_PAGES && !hasNewNumber && mayOpen(address, texts);
}

/** Whether this text has a number that only the user knows, or a password with one. */
export function hasCode(text: string, texts: KnownTexts): boolean {
  return hasNumber(privateWordsIn(text, texts));
}

const hasNumber = (words: Set<string>) => /\d/.test([...words].join(""));

/** Whether this text may go into a document that other people read, too. */
export function mayTell(text: string, texts: KnownTexts): boolean {
  const words = privateWordsIn(text, texts);
  const isFact = (line: string) => longWordsIn([line]).intersection(words).size > 1;
  return !hasNumber(words) && !text.split("\n").some(isFact);
}

/**
 * The text without the words that only the user's documents have. Undefined if no stranger can have
 * ordered them.
 */
export function publicPartOf(text: string, texts: KnownTexts): string | undefined {
  if (!texts.hasReadStrangers) return undefined;
  const privateWords = privateWordsIn(text, texts);
  return privateWords.size ? [...longWordsIn([text]).difference(privateWords)].join(" ") : text;
}

function privateWordsIn(text: string, { told, publicTexts }: KnownTexts): Set<string> {
  return longWordsIn([text]).intersection(longWordsIn(told)).difference(longWordsIn(publicTexts));
}

const DATE_OR_AMOUNT = /^(20\d\d(\d\d)*|\d{1,3}\p{L}{1,2})$/u;
const FIELDS = /"\w+":|\\[nrt]/g;
/** A number like "882 114 06" is also known as "88211406", and "river-9" as "river9". */
const SIGNS_IN_CODES = /(?<=[\p{L}\p{N}])[._-](?=[\p{L}\p{N}])|(?<=\d)[ /]+(?=\d)/gu;

const plain = (texts: readonly string[]) => texts.join("\n").replace(FIELDS, " ");

const allWordsIn = (texts: readonly string[]) => new Set(wordsOf(plain(texts)));

/** Shorter words are in every text. The number in "4711a" counts as well. */
function longWordsIn(texts: readonly string[]): Set<string> {
  const text = plain(texts);
  const codes = wordsOf(text.replace(SIGNS_IN_CODES, "")).filter((word) => /\d/.test(word));
  const words = [...wordsOf(text), ...codes, ...(text.match(/\d+/g) ?? [])];
  return new Set(words.filter((word) => word.length > 3 && !DATE_OR_AMOUNT.test(word)));
}

/** Whether a text has the word or address to its end: it may be the beginning of a longer one. */
function isWritten(part: string, texts: readonly string[]): boolean {
  const start = String.raw`(?<=^|[^\p{L}\p{N}]|\\[nrt])`;
  const whole = new RegExp(`${start}${RegExp.escape(part)}(?![\\p{L}\\p{N}])`, "iu");
  return texts.some((text) => whole.test(text));
}
