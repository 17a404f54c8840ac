// The texts that one run of a script has in hand. It may work for long on what it has read while
// the user goes on writing, and it may read again and still go on with the older text. What it
// writes is merged from the reading that it was made of, or the user's words would be lost, or
// stand there twice. The readings of a document differ only by what others have written.

import { WORDS } from "../../shared/text-diff.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";

/** Of one document: the first, and the latest. */
const MOST_READINGS = 4;

export class Readings {
  /** By document, the latest first. */
  readonly #texts = new Map<string, string[]>();
  readonly #written = new Set<string>();
  readonly #caller: Readings | undefined;

  /** With those of the run that has called this one. */
  constructor(caller?: Readings) {
    this.#caller = caller;
  }

  /** By whichever tool: what the next reading has more is the script's own, and not the user's. */
  noteWrite(id: string): void {
    this.#written.add(id);
    this.#caller?.noteWrite(id);
  }

  /** A text that was read, or one that was written from the reading `source`. */
  remember(id: string, text: string, source?: string): void {
    if (this.#written.delete(id) && source === undefined) this.#texts.delete(id);
    const others = (this.#texts.get(id) ?? []).map((other) =>
      // The script's own change goes into them all: its next text may take the place of that.
      source === undefined ? other : other === source ? text : mergeKeepingAll(source, other, text),
    );
    const texts = [...new Set([text, ...others])];
    this.#texts.set(id, texts.length > MOST_READINGS ? texts.toSpliced(-2, 1) : texts);
  }

  /** The reading that differs from `written` by the fewest words and signs; of equals the latest. */
  sourceOf(id: string, written?: string): string | undefined {
    const texts = this.#texts.get(id) ?? [];
    if (written === undefined || texts.length < 2) return texts[0];
    const writtenWords = wordsOf(written);
    const distances = texts.map((text) => distance(writtenWords, wordsOf(text)));
    return texts[distances.indexOf(Math.min(...distances))];
  }
}

/** Blanks and line breaks are in whatever anybody adds, and tell nothing. */
function wordsOf(text: string): string[] {
  return (text.toLowerCase().match(WORDS) ?? []).filter((word) => word.trim());
}

function distance(words: string[], others: string[]): number {
  const surplus = new Map<string, number>();
  for (const word of words) surplus.set(word, (surplus.get(word) ?? 0) + 1);
  for (const word of others) surplus.set(word, (surplus.get(word) ?? 0) - 1);
  return surplus.values().reduce((sum, count) => sum + Math.abs(count), 0);
}
