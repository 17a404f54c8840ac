// The letters of pictures that both ends of the bridge have. A note with a picture crosses
// with every word that is typed in it, its millions of letters only once: after that a name
// stands for them. They travel in parts, so that others get their answers in between.
//
// The page alone decides when to let go of one, and the host confirms it: until then names
// may be on their way to the page.

import { partsOfText } from "../shared/long-addresses.ts";

export interface DataPart {
  data: string;
  letters: string;
  isLast: boolean;
}

/** Half of those that a text is kept in. */
const PART = 125_000;

export class LongData {
  /**
   * Those that are named when they come again, the one used last at the end. Compared one by one:
   * a map by the letters would first go through all of them.
   */
  #named: { name: string; data: string }[] = [];
  readonly #data = new Map<string, string>();
  readonly #prefix: string;
  #lastName = 0;

  /** Keeps apart the names that the two ends give. */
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

  /** Names none of those that were used longest ago any more, beyond so many letters. */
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
