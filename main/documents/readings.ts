// The texts that one run of a script has read. The user may go on writing meanwhile, and the script
// may read a text again but still change the older version. So its new text is merged with what the
// user has changed since that version. Otherwise the user's words would be lost, or be there twice.

import { WORDS } from "../../shared/text-diff.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";

/** Readings kept for one document: the first and the latest ones. */
const MAX_READINGS = 4;

export class Readings {
  readonly #texts = new Map<string, string[]>();
  readonly #written = new Set<string>();
  readonly #before = new Map<string, string>();
  readonly #caller: Readings | undefined;
  /** What the script reads of its changes to which the user hasn't agreed yet, by document. */
  readonly planned: Map<unknown, object>;

  /** `caller` has the readings of the run that has started this one. */
  constructor(caller?: Readings) {
    this.#caller = caller;
    this.planned = caller?.planned ?? new Map<unknown, object>();
  }

  /** For a write by the script. The next reading contains it, and replaces all earlier ones. */
  noteWrite(id: string): void {
    this.#written.add(id);
    this.#caller?.noteWrite(id);
  }

  /** The text before the script wrote in it. What it has written itself, it may change again. */
  textBefore(id: string, present: string): string {
    if (this.#caller) return this.#caller.textBefore(id, present);
    if (!this.#before.has(id)) this.#before.set(id, present);
    return this.#before.get(id)!;
  }

  /** If the script has written the text itself, `source` is the reading on which it is based. */
  remember(id: string, text: string, source?: string): void {
    if (this.#written.delete(id) && source === undefined) this.#texts.delete(id);
    const others = (this.#texts.get(id) ?? []).map((other) =>
      // The script's next text may be made from any reading, so its change goes into all of them.
      source === undefined ? other : other === source ? text : mergeKeepingAll(source, other, text),
    );
    const texts = [...new Set([text, ...others])];
    this.#texts.set(id, texts.length > MAX_READINGS ? texts.toSpliced(-2, 1) : texts);
  }

  /** The reading that differs least from `written`, so that this is probably based on it. */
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
