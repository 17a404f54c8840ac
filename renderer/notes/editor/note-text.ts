// A note's text and its document, for one editor. Passages that are still as they were read
// are written back to the letter, and cost nothing: saving a long note while somebody types
// writes only what they touched.

import type { Node } from "prosemirror-model";
import { visit } from "unist-util-visit";
import { parseMarkdown } from "../markdown-kit.ts";
import { blocksFromMdast } from "./from-markdown.ts";
import { passagesOf } from "./passages.ts";
import { noteSchema } from "./schema.ts";
import { docToMarkdown, stringifyMdast } from "./to-markdown.ts";

interface Passage {
  text: string;
  blocks: readonly Node[];
}

export class NoteText {
  /** What was parsed for the text read last, by the markdown that was parsed. */
  #parsed = new Map<string, readonly Node[]>();
  /** Passages by their first block: as they were read, and as they were last written. */
  readonly #read = new WeakMap<Node, Passage>();
  readonly #written = new WeakMap<Node, Passage>();

  read(markdown: string): Node {
    return docOf(this.startReading(markdown).take());
  }

  startReading(markdown: string): Reading {
    const passages = passagesOf(markdown);
    const labels = labelsIn(passages);
    const isLabelled = labels.size > 0;
    const before = this.#parsed;
    this.#parsed = new Map();

    return new Reading(passages, (text, isLast) => {
      const used = isLabelled ? labelsFor(text, labels) : [];
      const prelude = preludeOf(used);
      const key = prelude + text;
      const blocks = this.#parsed.get(key) ?? before.get(key) ?? parse(prelude, text);
      this.#parsed.set(key, blocks);

      // An address that is kept elsewhere may go, and code that nobody closed or an indented
      // text would draw in what comes to stand beside them. Those passages are written anew.
      const leansOnOthers = used.some(({ isFootnote }) => !isFootnote);
      const last = blocks.at(-1)?.type.name;
      const isOpen =
        (isLast && MAY_BE_OPEN.has(last)) || (last === "code_block" && !CLOSING_FENCE.test(text));
      if (blocks[0] && !leansOnOthers && !isOpen && /^\S/.test(text)) {
        this.#read.set(blocks[0], { text, blocks });
      }
      return blocks;
    });
  }

  /** `rest` is the markdown of passages that are still to be read. */
  write(doc: Node, rest: readonly string[] = []): string {
    const texts: string[] = [];
    for (let index = 0; index < doc.childCount;) {
      const { text, blocks } = this.#passageAt(doc, index);
      if (text) texts.push(text);
      index += blocks.length;
    }
    texts.push(...rest);
    return texts.length ? `${texts.join("\n\n")}\n` : "";
  }

  #passageAt(doc: Node, index: number): Passage {
    const first = doc.child(index);
    for (const known of [this.#read.get(first), this.#written.get(first)]) {
      if (known && isAt(doc, index, known.blocks)) return known;
    }
    // Lists in a row are kept apart by their bullets, so they are written together.
    let end = index + 1;
    for (let next = nextList(doc, end); next; next = nextList(doc, end)) end = next + 1;
    const blocks = doc.children.slice(index, end);
    const passage = { text: docToMarkdown(docOf(blocks)).replace(/\n$/, ""), blocks };
    this.#written.set(first, passage);
    return passage;
  }
}

/**
 * A text on its way into a document, a few passages at a time. Every addition to the page
 * costs a layout, so more can be read than is taken at once.
 */
export class Reading {
  readonly #passages: readonly string[];
  readonly #read: (text: string, isLast: boolean) => readonly Node[];
  #next = 0;
  #taken = 0;
  #blocks: Node[] = [];

  constructor(
    passages: readonly string[],
    read: (text: string, isLast: boolean) => readonly Node[],
  ) {
    this.#passages = passages;
    this.#read = read;
  }

  readFor(budgetMs: number): void {
    const end = performance.now() + budgetMs;
    do {
      const text = this.#passages[this.#next];
      if (text === undefined) break;
      this.#next++;
      this.#blocks.push(...this.#read(text, this.isRead));
    } while (performance.now() < end);
  }

  /** The next blocks; all of them when no time is given. */
  take(budgetMs = Infinity): Node[] {
    this.readFor(budgetMs);
    const blocks = this.#blocks;
    this.#blocks = [];
    this.#taken = this.#next;
    return blocks;
  }

  /** The number of blocks that wait to be taken. */
  get ready(): number {
    return this.#blocks.length;
  }

  /** Whether only taking is left to do. */
  get isRead(): boolean {
    return this.#next === this.#passages.length;
  }

  /** What has not been taken yet. */
  get rest(): readonly string[] {
    return this.#passages.slice(this.#taken);
  }
}

export function docOf(blocks: readonly Node[]): Node {
  return noteSchema.node("doc", null, blocks.length ? blocks : [noteSchema.node("paragraph")]);
}

const MAY_BE_OPEN = new Set<string | undefined>(["code_block", "math_block", "html_block"]);
const CLOSING_FENCE = /(`{3}|~{3})[ \t]*$/;

function isAt(doc: Node, index: number, blocks: readonly Node[]): boolean {
  return (
    blocks.every((block, offset) => doc.maybeChild(index + offset) === block) &&
    nextList(doc, index + blocks.length) === undefined
  );
}

/** Where the list before `end` is followed by another, with nothing written between them. */
function nextList(doc: Node, end: number): number | undefined {
  if (!isList(doc.child(end - 1))) return undefined;
  let next = end;
  while (isBlank(doc.maybeChild(next))) next++;
  return isList(doc.maybeChild(next)) ? next : undefined;
}

const isList = (node: Node | null): boolean =>
  node?.type.name === "bullet_list" || node?.type.name === "ordered_list";

const isBlank = (node: Node | null): boolean =>
  node?.type.name === "paragraph" && node.children.every(({ text }) => text?.trim() === "");

/** A definition, which gives a meaning to its label everywhere in the note. */
interface Label {
  markdown: string;
  isFootnote: boolean;
}

const LONE_FOOTNOTE = /^\[\^([^\s[\]\\]+)\]:(?![^]*\]:)/;

function labelsIn(passages: readonly string[]): ReadonlyMap<string, Label> {
  const labels = new Map<string, Label>();
  const add = (label: string, markdown: string, isFootnote: boolean) => {
    const key = (isFootnote ? "^" : "") + comparable(label);
    if (!labels.has(key)) labels.set(key, { markdown, isFootnote });
  };
  for (const passage of passages) {
    if (!passage.includes("]:")) continue;
    const footnote = LONE_FOOTNOTE.exec(passage)?.[1];
    if (footnote) {
      add(footnote, `[^${footnote}]: x`, true);
      continue;
    }
    visit(parseMarkdown(passage), (node) => {
      if (node.type !== "definition" && node.type !== "footnoteDefinition") return;
      const isFootnote = node.type === "footnoteDefinition";
      const label = node.label ?? node.identifier;
      // For a reference it is enough that the footnote exists.
      const markdown = isFootnote
        ? `[^${label}]: x`
        : stringifyMdast({ type: "root", children: [node] });
      add(label, markdown, isFootnote);
    });
  }
  return labels;
}

const IN_BRACKETS = /\[((?:\\[^]|[^[\]\\])+)(?=\])/g;

function labelsFor(text: string, labels: ReadonlyMap<string, Label>): Label[] {
  const named = Array.from(text.matchAll(IN_BRACKETS), ([, label]) => comparable(label!));
  return [...new Set(named)].flatMap((label) => labels.get(label) ?? []);
}

function preludeOf(labels: readonly Label[]): string {
  if (!labels.length) return "";
  // The comment keeps an indented passage out of a footnote before it.
  return [...labels.map(({ markdown }) => markdown), "<!-- -->", ""].join("\n\n");
}

/** Labels are the same in any case and spacing. */
function comparable(text: string): string {
  return text.trim().replace(/\s+/g, " ").toLowerCase().toUpperCase();
}

function parse(prelude: string, text: string): Node[] {
  const tree = parseMarkdown(prelude + text);
  tree.children = tree.children.filter(
    (node) => node.type === "definition" || (node.position?.start.offset ?? 0) >= prelude.length,
  );
  return blocksFromMdast(tree);
}
