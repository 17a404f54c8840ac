// The texts that one run of a script has read. The user goes on writing meanwhile, and the script
// may read again and still go on with the older text. So what it writes is merged from the reading
// that it was made from. Otherwise the user's words would be lost, or be there twice.

import { WORDS } from "../../shared/text-diff.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";

/** Readings kept for one document: the first and the latest ones. */
const MOST_READINGS = 4;

export class Readings {
  /** By document, the latest first. */
  readonly #texts = new Map<string, string[]>();
  readonly #written = new Set<string>();
  readonly #caller: Readings | undefined;

  /** `caller` has the readings of the run that has started this one. */
  constructor(caller?: Readings) {
    this.#caller = caller;
  }

  /** After a write by a tool, what the next reading has more is not the user's. */
  noteWrite(id: string): void {
    this.#written.add(id);
    this.#caller?.noteWrite(id);
  }

  /** With `source`, the script has written the text itself, from that reading. */
  remember(id: string, text: string, source?: string): void {
    if (this.#written.delete(id) && source === undefined) this.#texts.delete(id);
    const others = (this.#texts.get(id) ?? []).map((other) =>
      // The script's next text may be made from any reading, so its change goes into all of them.
      source === undefined ? other : other === source ? text : mergeKeepingAll(source, other, text),
    );
    const texts = [...new Set([text, ...others])];
    this.#texts.set(id, texts.length > MOST_READINGS ? texts.toSpliced(-2, 1) : texts);
  }

  /** The reading that differs least from `written`; of equals the latest. */
  sourceOf(id: string, written?: string): string | undefined {
    const texts = this.#texts.get(id) ?? [];
    if (written === undefined || texts.length < 2) return texts[0];
    const writtenWords = wordsOf(written);
    const distances = texts.map((text) => distance(writtenWords, wordsOf(text)));
    return texts[distances.indexOf(Math.min(...distances))];
  }
}

/** Blanks are in every text, so they tell nothing. */
function wordsOf(text: string): string[] {
  return (text.toLowerCase().match(WORDS) ?? []).filter((word) => word.trim());
}

function distance(words: string[], others: string[]): number {
  const surplus = new Map<string, number>();
  for (const word of words) surplus.set(word, (surplus.get(word) ?? 0) + 1);
  for (const word of others) surplus.set(word, (surplus.get(word) ?? 0) - 1);
  return surplus.values().reduce((sum, count) => sum + Math.abs(count), 0);
}
