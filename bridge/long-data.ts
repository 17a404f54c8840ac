// The letters of pictures that both ends of the bridge have. A note with a picture crosses
// with every word that is typed in it, its millions of letters only once: after that a name
// stands for them. They travel in parts, so that others get their answers in between.
//
// The page alone decides when to let go of one, and the host confirms it: until then names
// may be on their way to the page.

export interface DataPart {
  data: string;
  letters: string;
  isLast: boolean;
}

const PART = 200_000;

export class LongData {
  /** The one used last is at the end. */
  readonly #names = new Map<string, string>();
  readonly #data = new Map<string, string>();
  readonly #prefix: string;
  #lastName = 0;

  /** Keeps apart the names that the two ends give. */
  constructor(prefix: string) {
    this.#prefix = prefix;
  }

  nameOf(data: string): { name: string; isNew: boolean } {
    const known = this.#names.get(data);
    const name = known ?? `${this.#prefix}${++this.#lastName}`;
    this.#names.delete(data);
    this.keep(name, data);
    return { name, isNew: known === undefined };
  }

  keep(name: string, data: string): void {
    this.#names.set(data, name);
    this.#data.set(name, data);
  }

  dataOf(name: string): string | undefined {
    return this.#data.get(name);
  }

  forget(name: string): void {
    const data = this.#data.get(name);
    this.#data.delete(name);
    if (data !== undefined && this.#names.get(data) === name) this.#names.delete(data);
  }

  /** Names none of those that were used longest ago any more, beyond so many letters. */
  leaveOut(most: number): string[] {
    const left: string[] = [];
    let letters = 0;
    for (const [data, name] of [...this.#names].reverse()) {
      letters += data.length;
      if (letters <= most) continue;
      this.#names.delete(data);
      left.push(name);
    }
    return left;
  }
}

export function partOf(name: string, data: string, from: number): DataPart {
  const to = from + PART;
  return { data: name, letters: data.slice(from, to), isLast: to >= data.length };
}

export function* partsOf(name: string, data: string): Generator<DataPart> {
  for (let from = 0; from < data.length; from += PART) yield partOf(name, data, from);
}
