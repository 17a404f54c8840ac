// Writes a paragraph as plain text, to merge it letter by letter. Formatting and things without
// letters become private characters. Formatting applies to everything after it on its line.

import { Mark, type Node } from "prosemirror-model";
import { noteSchema } from "./schema.ts";

const FIRST_CODE = 0xf0000;
/**
 * Global, for replace and matchAll. Each of these characters takes two units in a JavaScript
 * string, which sizeOf has to allow for.
 */
const PRIVATE = /[\u{f0000}-\u{10ffff}]/gu;

/**
 * A character has its meaning only within one instance. Texts that are compared or merged must
 * come from the same one, which must also read the result.
 */
export class InlineText {
  readonly #codes = new Map<string, string>();
  readonly #marks = new Map<string, readonly Mark[]>();
  readonly #nodes = new Map<string, Node>();

  write(parent: Node): string {
    if (parent.type.spec.code) return parent.textContent;
    let text = "";
    let marks: readonly Mark[] = Mark.none;
    const mark = (next: readonly Mark[]) => {
      if (Mark.sameSet(marks, next)) return;
      marks = next;
      const code = this.#codeFor(`marks ${JSON.stringify(next)}`);
      this.#marks.set(code, next);
      text += code;
    };
    for (const node of parent.children) {
      mark(node.marks);
      if (node.type.name === "hard_break") {
        text += "\n";
        // A line starts without formatting, so bold text after the break writes its code again.
        // The reader resets at the same place.
        marks = Mark.none;
        continue;
      }
      // A private character in the note's own text gets a code too, so it can't be taken for
      // formatting.
      const written = node.isText
        ? node.text!.replace(PRIVATE, (letter) => this.#codeOfNode(noteSchema.text(letter)))
        : this.#codeOfNode(node.mark(Mark.none));
      // Code can continue in the next line without a visible line break.
      text += written.replaceAll("\n", () => this.#codeOfNode(noteSchema.text("\n")));
    }
    mark(Mark.none);
    return text;
  }

  sizeOf(text: string): number {
    let size = text.length;
    for (const [code] of text.matchAll(PRIVATE)) {
      // Formatting takes no room in the document, and a node takes its nodeSize. "ab", a
      // formatting code and "c" have length 5, and 5 + 0 - 2 gives 3.
      size += (this.#nodes.get(code)?.nodeSize ?? 0) - code.length;
    }
    return size;
  }

  read(text: string, isCode: boolean): Node[] {
    if (isCode) return text ? [noteSchema.text(text)] : [];
    const nodes: Node[] = [];
    let marks: readonly Mark[] = Mark.none;
    for (const [piece] of text.matchAll(/[\u{f0000}-\u{10ffff}]|\n|[^\n\u{f0000}-\u{10ffff}]+/gu)) {
      const known = this.#marks.get(piece);
      if (known) marks = known;
      else if (piece === "\n") {
        nodes.push(noteSchema.node("hard_break").mark(marks));
        marks = Mark.none;
      } else {
        const node = this.#nodes.get(piece) ?? noteSchema.text(piece);
        nodes.push(node.mark(marks));
      }
    }
    return nodes;
  }

  #codeOfNode(node: Node): string {
    const code = this.#codeFor(JSON.stringify(node));
    this.#nodes.set(code, node);
    return code;
  }

  /**
   * Equal keys get the same character, and a new key gets the next free one. The prefix "marks "
   * keeps formatting apart from nodes.
   */
  #codeFor(key: string): string {
    const known = this.#codes.get(key) ?? String.fromCodePoint(FIRST_CODE + this.#codes.size);
    this.#codes.set(key, known);
    return known;
  }
}
