// The text of a note block by block, with the document nodes that were made from it. A list can be
// as long as a note, so each of its items is also a piece.

import type { Node } from "prosemirror-model";
import { parseMarkdown } from "../markdown-kit.ts";
import { blocksByChild } from "./from-markdown.ts";
import { preludeFor, type Labels } from "./labels.ts";
import { linesOf, type Passage } from "./passages.ts";

export interface Piece extends Passage {
  /** Usually one block. None if the text only defines link addresses. */
  blocks: readonly Node[];
  items?: readonly Piece[];
}

interface Parsed {
  blocks: readonly Node[];
  /** The line of the passage in which it begins. */
  line: number;
  itemLines?: number[];
}

/** Parsed results by their markdown, so they can be used again. */
export type ParsedTexts = Map<string, readonly Parsed[]>;

export class PieceReader {
  readonly parsed: ParsedTexts = new Map();
  readonly #labels: Labels;
  readonly #before: ParsedTexts;

  /** Passages that were already read keep their blocks. */
  constructor(labels: Labels, before: ParsedTexts = new Map()) {
    this.#labels = labels;
    this.#before = before;
  }

  read(passage: Passage): Piece[] {
    const prelude = preludeFor(passage.text, this.#labels);
    const key = prelude + passage.text;
    const parsed = this.parsed.get(key) ?? this.#before.get(key) ?? parse(prelude, passage.text);
    this.parsed.set(key, parsed);
    const cuts = cutAt(
      passage,
      parsed.map(({ line }) => line),
    );
    return cuts.map((cut, index) => {
      const { blocks, line, itemLines } = parsed[index]!;
      if (!itemLines) return { ...cut, blocks };
      const items = cutAt(
        { ...cut, gap: "" },
        itemLines.map((itemLine) => itemLine - line),
      );
      return {
        ...cut,
        blocks,
        items: items.map((item, at) => ({ ...item, blocks: [blocks[0]!.child(at)] })),
      };
    });
  }
}

function parse(prelude: string, text: string): Parsed[] {
  const tree = parseMarkdown(prelude + text);
  const blocks = blocksByChild(tree);
  const firstLine = prelude.split("\n").length;
  return tree.children.flatMap((child, index): Parsed | [] => {
    const before = tree.children[index - 1];
    // The parser includes definitions directly above an underlined heading in the heading.
    const isBelow = before?.type === "definition" && child.type === "heading";
    const firstOwn = isBelow ? before.position!.end.line + 1 : 0;
    const line = Math.max(child.position!.start.line, firstOwn) - firstLine;
    if (line < 0) return [];
    const parsed = { blocks: blocks[index]!, line };
    if (child.type !== "list") return parsed;
    const itemLines = child.children.map((item) => item.position!.start.line - firstLine);
    return { ...parsed, itemLines };
  });
}

/** Splits a passage before each of these lines. */
function cutAt({ source, gap }: Passage, begins: readonly number[]): Passage[] {
  const { lines, starts } = linesOf(source);
  return begins.map((begin, index) => {
    const from = index ? begin : 0;
    const next = begins[index + 1];
    let to = next ?? lines.length;
    while (next !== undefined && to > from + 1 && !lines[to - 1]!.trim()) to--;
    const end = starts[to - 1]! + lines[to - 1]!.length;
    return {
      text: lines.slice(from, to).join("\n"),
      source: source.slice(starts[from], end),
      gap: next === undefined ? gap : source.slice(end, starts[next]),
    };
  });
}
