import type { Node } from "prosemirror-model";
import type { Passage } from "./passages.ts";
import type { Piece } from "./pieces.ts";

/** Reads a text a few passages at a time. Adding many at once saves layouts of the page. */
export class Reading {
  readonly #passages: readonly Passage[];
  readonly #read: (passage: Passage) => Piece[];
  readonly #onTaken: (pieces: readonly Piece[], rest: readonly Passage[]) => void;
  #next = 0;
  #ready: Piece[] = [];

  constructor(
    passages: readonly Passage[],
    read: (passage: Passage) => Piece[],
    onTaken: (pieces: readonly Piece[], rest: readonly Passage[]) => void,
  ) {
    this.#passages = passages;
    this.#read = read;
    this.#onTaken = onTaken;
  }

  readFor(budgetMs: number): void {
    const end = performance.now() + budgetMs;
    do {
      const passage = this.#passages[this.#next];
      if (!passage) break;
      this.#next++;
      this.#ready.push(...this.#read(passage));
    } while (performance.now() < end);
  }

  /** The next blocks; without a time limit, all of them. */
  take(budgetMs = Infinity): Node[] {
    this.readFor(budgetMs);
    const pieces = this.#ready;
    this.#ready = [];
    this.#onTaken(pieces, this.#passages.slice(this.#next));
    return pieces.flatMap(({ blocks }) => blocks);
  }

  get ready(): number {
    return this.#ready.length;
  }

  /** Whether everything has been read, so that the pieces only have to be taken. */
  get isRead(): boolean {
    return this.#next === this.#passages.length;
  }

  get isTaken(): boolean {
    return this.isRead && !this.#ready.length;
  }
}
