// A picture in a text is an address of millions of letters. Reading or copying those at every typed
// word would freeze the program, so they are passed on as one untouched string.

const START = /data:[\w/+.;=-]{0,99};base64,/g;
const END = /[^A-Za-z\d+/=]|$/g;
const IN_DATA = /[A-Za-z\d+/=]/;
const LONG = 1000;

/** Words at even places, the letters of pictures at odd ones. */
export type Pieces = readonly string[];

interface Known {
  text: string;
  pieces: Pieces;
}

// The texts with pictures that were used last. They are global because the page has two separate
// programs: one carries texts to the host, the other shows them.
const recent = ((globalThis as { knownTexts?: Known[] }).knownTexts ??= []);
const MAX_RECENT = 6;

export function piecesOf(text: string): Pieces {
  if (text.length < LONG) return [text];
  const known = recent.find((one) => one.text === text);
  if (known) return known.pieces;
  if (!text.includes(";base64,")) return [text];

  const pieces: string[] = [];
  let done = 0;
  for (const { 0: start, index } of text.matchAll(START)) {
    const from = index + start.length;
    if (from < done) continue;
    const data = dataAt(text, from);
    if (data.length < LONG) continue;
    pieces.push(text.slice(done, from), data);
    done = from + data.length;
  }
  if (pieces.length === 0) return [text];
  pieces.push(text.slice(done));
  return remember(text, pieces).pieces;
}

const PART_LETTERS = 250_000;

interface Arrived {
  text: string;
  parts: readonly string[];
}

// The latest first. Searching a long text as a single string would first copy all of its parts
// together, which freezes the program for a moment.
const arrived = ((globalThis as { arrivedTexts?: Arrived[] }).arrivedTexts ??= []);

export function addLetters(parts: string[], letters: string): void {
  const last = parts.at(-1);
  if (last !== undefined && last.length < PART_LETTERS) parts[parts.length - 1] = last + letters;
  else parts.push(letters);
}

export function joinParts(parts: readonly string[]): string {
  const text = parts.reduce((whole, part) => whole + part, "");
  arrived.unshift({ text, parts });
  arrived.length = Math.min(arrived.length, MAX_RECENT);
  return text;
}

/** The text in parts, for callers that can't take it at once. */
export function* partsOfText(text: string): Generator<string> {
  const known = arrived.find((one) => one.text === text);
  if (known) return yield* known.parts;
  for (let at = 0; at < text.length; at += PART_LETTERS) yield text.slice(at, at + PART_LETTERS);
}

/** Puts the pieces together without copying them. */
export function joinPieces(pieces: Pieces): string {
  if (pieces.length === 1) return pieces[0]!;
  const known = recent.find(
    (one) =>
      one.pieces.length === pieces.length && one.pieces.every((piece, at) => piece === pieces[at]),
  );
  if (known) return known.text;
  const text = pieces.reduce((whole, piece) => whole + piece, "");
  return remember(text, pieces).text;
}

function remember(text: string, pieces: Pieces) {
  const one = { text, pieces };
  recent.unshift(one);
  recent.length = Math.min(recent.length, MAX_RECENT);
  return one;
}

function dataAt(text: string, from: number): string {
  for (const { pieces } of recent) {
    for (let at = 1; at < pieces.length; at += 2) {
      const data = pieces[at]!;
      const to = from + data.length;
      if (text.slice(from, to) === data && !IN_DATA.test(text.charAt(to))) return data;
    }
  }
  // A search for the end of the address, as one pattern can't match so many letters.
  END.lastIndex = from;
  return text.slice(from, END.exec(text)!.index);
}

/** The text without the letters of its pictures, for searches and comparisons. */
export function withoutData(text: string): string {
  const pieces = piecesOf(text);
  return pieces.length === 1 ? text : pieces.filter((_, at) => at % 2 === 0).join("");
}

/** A short name. It is valid in an address, and the letters of a picture never look like it. */
const NAMES = /\.\.\.[a-z\d]{8}/g;

const newName = (): string => `...${Math.random().toString(36).slice(2, 10).padEnd(8, "0")}`;

/** Elsewhere a name is just text. Restoring it would fill the note with a picture's letters. */
const NAMES_IN_ADDRESSES = new RegExp(`(?<=${START.source}${IN_DATA.source}*)${NAMES.source}`, "g");

/** Gives the pictures in a text short names, so that it can be shown and edited like any other. */
export class LongAddresses {
  readonly #data = new Map<string, string>();
  readonly #elsewhere: (name: string) => string | undefined;
  readonly #awaited = new Set<Promise<unknown>>();

  /** `elsewhere` finds the letters for names that were pasted from other texts. */
  constructor(elsewhere: (name: string) => string | undefined = () => undefined) {
    this.#elsewhere = elsewhere;
  }

  /** Resolves when all pictures are read. Until then, `restore` leaves their names in the text. */
  get awaited(): Promise<unknown> | undefined {
    return this.#awaited.size ? Promise.all(this.#awaited) : undefined;
  }

  /** The name of a picture that is in the text before its letters have been read. */
  nameAhead(letters: Promise<string>): string {
    const name = newName();
    const read: Promise<unknown> = letters
      .then((data) => this.#data.set(name, data))
      // A picture that can't be read shows as a broken one.
      .catch(() => {})
      .finally(() => this.#awaited.delete(read));
    this.#awaited.add(read);
    return name;
  }

  shorten(text: string): string {
    const pieces = piecesOf(text).map((piece, at) => {
      if (at % 2) return this.#nameOf(piece);
      for (const [name] of piece.matchAll(NAMES)) {
        const data = this.#data.get(name) ?? this.#elsewhere(name);
        if (data !== undefined) this.#data.set(name, data);
      }
      return piece;
    });
    return pieces.join("");
  }

  restore(text: string): string {
    return joinPieces(this.restorePieces(text));
  }

  restorePieces(text: string): Pieces {
    const pieces: string[] = [];
    let done = 0;
    for (const { 0: name, index } of this.#data.size ? text.matchAll(NAMES_IN_ADDRESSES) : []) {
      const data = this.#data.get(name);
      if (data === undefined) continue;
      pieces.push(text.slice(done, index), data);
      done = index + name.length;
    }
    return [...pieces, text.slice(done)];
  }

  dataOf(name: string): string | undefined {
    return this.#data.get(name);
  }

  #nameOf(data: string): string {
    // Compared one by one: a map with the letters as its key would have to read all of them first.
    for (const [name, known] of this.#data) if (known === data) return name;
    // Something typed right beside an address must not become part of the picture's letters.
    for (const [name, known] of this.#data) {
      const more = data.length - known.length;
      if (more < 0 || more > LONG) continue;
      if (data.startsWith(known)) return name + data.slice(known.length);
      if (data.endsWith(known)) return data.slice(0, more) + name;
    }
    const name = newName();
    this.#data.set(name, data);
    return name;
  }
}
