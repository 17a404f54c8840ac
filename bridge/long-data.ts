// A note with a picture crosses the bridge with every typed word, but the picture's millions of
// letters cross only once. Then both ends store them, and messages only contain a name. The letters
// cross in parts, with other messages in between.
// Only the page decides when a picture is forgotten. It tells the host, and keeps the picture until
// the host answers: before that, messages with the picture's name may still arrive.

import { partsOfText } from "../shared/long-addresses.ts";

export interface DataPart {
  name: string;
  letters: string;
  isLast: boolean;
}

/**
 * Exactly half of each part in which `long-addresses.ts` keeps a long text. So no `DataPart` ends
 * early at the end of such a part, and `partsOf` can count in steps of this size.
 */
const PART = 125_000;

export class LongData {
  /**
   * The pictures in the order of their last use. A map with the letters as keys would have to read
   * all letters of a picture for each look.
   */
  #named: { name: string; data: string }[] = [];
  readonly #data = new Map<string, string>();
  readonly #prefix: string;
  #lastName = 0;

  /** The prefix keeps the names from the two ends apart. */
  constructor(prefix: string) {
    this.#prefix = prefix;
  }

  nameOf(data: string): { name: string; isNew: boolean } {
    const known = this.#named.find((one) => one.data === data);
    const name = known?.name ?? `${this.#prefix}${++this.#lastName}`;
    this.keep(name, data);
    return { name, isNew: !known };
  }

  keep(name: string, data: string): void {
    this.#named = this.#named.filter((one) => one.data !== data);
    this.#named.push({ name, data });
    this.#data.set(name, data);
  }

  dataOf(name: string): string | undefined {
    return this.#data.get(name);
  }

  forget(name: string): void {
    this.#named = this.#named.filter((one) => one.name !== name);
    this.#data.delete(name);
  }

  /**
   * Stops naming the pictures that were used longest ago, so that the others have at most `most`
   * letters. Returns the names. They stay valid until `forget`.
   */
  retireOldest(most: number): string[] {
    let letters = 0;
    const isRetired = ({ data }: { data: string }) => (letters += data.length) > most;
    const retired = this.#named.toReversed().filter(isRetired);
    this.#named = this.#named.filter((one) => !retired.includes(one));
    return retired.map(({ name }) => name);
  }
}

export function partOf(name: string, data: string, from: number): DataPart {
  let start = 0;
  for (const part of partsOfText(data)) {
    if (from < start + part.length) {
      const letters = part.slice(from - start, from - start + PART);
      return { name, letters, isLast: from + letters.length === data.length };
    }
    start += part.length;
  }
  return { name, letters: "", isLast: true };
}

export function* partsOf(name: string, data: string): Generator<DataPart> {
  for (let from = 0; from < data.length; from += PART) yield partOf(name, data, from);
}
