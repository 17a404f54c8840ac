// The letters of pictures, kept at both ends of the bridge. A note with a picture crosses the
// bridge with every typed word, but the picture's millions of letters cross only once. After that,
// a name stands for them. Long letters travel in parts, so that other requests get their answers in
// between.
// Only the page decides when a picture is forgotten, and the host confirms it. Until then, messages
// with its name may still be on their way to the page.

import { partsOfText } from "../shared/long-addresses.ts";

export interface DataPart {
  data: string;
  letters: string;
  isLast: boolean;
}

/** Half the size of the parts in which long texts are kept. */
const PART = 125_000;

export class LongData {
  /**
   * Pictures that have a name, the last used at the end. They are compared one by one, because a
   * map with the letters as its key would have to read all of them first.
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
   * Stops naming the pictures that were used longest ago, once all together have more than `most`
   * letters. Returns their names.
   */
  leaveOut(most: number): string[] {
    let letters = 0;
    const isLeft = ({ data }: { data: string }) => (letters += data.length) > most;
    const left = this.#named.toReversed().filter(isLeft);
    this.#named = this.#named.filter((one) => !left.includes(one));
    return left.map(({ name }) => name);
  }
}

export function partOf(name: string, data: string, from: number): DataPart {
  let start = 0;
  for (const part of partsOfText(data)) {
    if (from < start + part.length) {
      const letters = part.slice(from - start, from - start + PART);
      return { data: name, letters, isLast: from + letters.length === data.length };
    }
    start += part.length;
  }
  return { data: name, letters: "", isLast: true };
}

export function* partsOf(name: string, data: string): Generator<DataPart> {
  for (let from = 0; from < data.length; from += PART) yield partOf(name, data, from);
}
