// Many servers send the model's thoughts as the beginning of its answer, between marks such as
// <think>.

const OPENING = "<think>";
const CLOSING = "</think>";

export class ThoughtSplitter {
  #state: "beginning" | "thinking" | "thought" | "text" = "beginning";
  /** Text that is held back, because it may be the beginning of a mark. */
  #held = "";
  #thoughts = "";

  push(piece: string): { thought: string; text: string } {
    this.#held += piece;
    if (this.#state === "beginning") {
      // Blank text is passed over at once, as a server may send it endlessly.
      if (!piece.trim()) return this.#give();
      const start = this.#held.trimStart();
      if (start.length < OPENING.length && OPENING.startsWith(start)) return this.#give();
      this.#state = start.startsWith(OPENING) ? "thinking" : "text";
      if (this.#state === "thinking") this.#held = start.slice(OPENING.length);
    }
    if (this.#state === "thinking") {
      const end = this.#held.indexOf(CLOSING);
      if (end === -1) return this.#give(this.#held.length - markLengthAtEnd(this.#held));
      const { thought } = this.#give(end);
      this.#held = this.#held.slice(CLOSING.length);
      this.#state = "thought";
      return { thought, text: this.push("").text };
    }
    // The empty lines between thoughts and answer are dropped.
    if (this.#state === "thought") {
      this.#held = this.#held.trimStart();
      if (this.#held) this.#state = "text";
    }
    return this.#give(this.#held.length);
  }

  /** Returns the rest as the answer. If the thoughts never ended, that is all of it. */
  end(): string {
    if (this.#state === "thinking") return (this.#thoughts + this.#held).trim();
    return this.#state === "beginning" ? this.#held : "";
  }

  #give(length = 0): { thought: string; text: string } {
    const given = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    if (this.#state !== "thinking") return { thought: "", text: given };
    this.#thoughts += given;
    return { thought: given, text: "" };
  }
}

/** How many characters of the closing mark the text may end with. */
function markLengthAtEnd(text: string): number {
  for (let length = CLOSING.length - 1; length > 0; length--) {
    if (text.endsWith(CLOSING.slice(0, length))) return length;
  }
  return 0;
}
