// Which addresses and searches the assistant may send out unasked. A web page can tell it to put the
// user's notes into an address, and a careless model searches the web for a phone number.

export interface KnownTexts {
  hasReadStrangers: boolean;
  /** What the model was told by its tools, by memories and by the user's notes. */
  told: string[];
  /**
   * What others may know: the words of the user and of strangers. What the model wrote isn't among
   * them, as it may have put a note into an address.
   */
  publicTexts: string[];
}

export function mayOpen(address: string, texts: KnownTexts): boolean {
  const { publicTexts, told, hasReadStrangers } = texts;
  if (hasAddress(publicTexts, address)) return true;
  const plainAddress = decoded(address);
  // If no text names the domain, nobody can have told the model to send something there.
  const domain = URL.parse(address)?.hostname.split(".").slice(-2).join(".");
  const isNamed = !domain || hasAddress(told, domain);
  if (!hasReadStrangers)
    return isNamed ? hasAddress(told, address) : maySearch(plainAddress, texts);
  const added = plainAddress.replace(/^https?:\/\/(www\.)?/i, "").replace(domain ?? "", "");
  // Long words that the user or strangers have written carry nothing out of the user's notes.
  const isHarmless = (word: string) => /^\p{L}{3,}$/u.test(word) && hasWord(publicTexts, word);
  const words = added.match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.every((word) => isHarmless(word) || !(isNamed || hasWord(told, word)));
}

/** A password's signs are encoded in an address, perhaps twice. */
function decoded(address: string): string {
  try {
    const plain = decodeURIComponent(address.replaceAll("+", " "));
    return plain === address ? plain : decoded(plain);
  } catch {
    return address;
  }
}

/** Words of four letters and more, with any signs inside, like a phone number or "river-9". */
const LONG_WORDS = /[\p{L}\p{N}](?:[._-]?[\p{L}\p{N}]){3,}/gu;
const DATE = /^20\d\d(-?\d\d)*$/;

/**
 * Whether the model may search the web for this unasked. Only the search service reads the query,
 * so it may name the user's hotel, but no code or phone number from their notes.
 */
export function maySearch(query: string, texts: KnownTexts): boolean {
  const told = texts.told.flatMap(withJoinedNumbers);
  const publicTexts = texts.publicTexts.flatMap(withJoinedNumbers);
  const words = withJoinedNumbers(query).flatMap((text) => text.match(LONG_WORDS) ?? []);
  const codes = words.filter((word) => /\d/.test(word) && !DATE.test(word));
  return !codes.some((code) => hasWord(told, code) && !hasWord(publicTexts, code));
}

/** A number like "882 114 06" is also known as "88211406". */
function withJoinedNumbers(text: string): string[] {
  return [text, text.replace(/(?<=\d)[ /-]+(?=\d)/g, "")];
}

/** Ignores the beginning and the last slash: users leave them out, and they can't hide anything. */
function hasAddress(texts: readonly string[], address: string | undefined): boolean {
  const bare = address?.replace(/^https?:\/\/(www\.)?/i, "").replace(/\/$/, "");
  return bare !== undefined && texts.some((text) => text.includes(bare));
}

/** Whether one of the texts contains the word, other than as the name of a field. */
function hasWord(texts: readonly string[], word: string): boolean {
  const start = String.raw`(?<=^|[^\p{L}\p{N}]|\\[nrt])`;
  const end = String.raw`(?![\p{L}\p{N}]|":)`;
  const whole = new RegExp(start + RegExp.escape(word) + end, "iu");
  return texts.some((text) => whole.test(text));
}
