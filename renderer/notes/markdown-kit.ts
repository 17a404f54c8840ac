// How a note's markdown is read, in one place: the live editor and the read-only page must
// see the same tasks, line breaks, callouts and wiki links in the same text.
//
// The steps (`remark…`) take a whole syntax tree and change it in place, in this order:
// remarkCellPipes, remarkTaskMarkers, then the page's own steps, and last remarkSoftBreak.

import type { Nodes, PhrasingContent, Root, RootContent, Text } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { mathFromMarkdown } from "mdast-util-math";
import { gfm } from "micromark-extension-gfm";
import { visit } from "unist-util-visit";
import { noteMath } from "./note-math.ts";

/** The callouts one can make in the editor. Reading accepts any word. */
export const CALLOUT_TYPES = [
  "note",
  "tip",
  "info",
  "warning",
  "danger",
  "caution",
  "important",
  "quote",
  "example",
  "bug",
  "success",
  "question",
  "failure",
  "abstract",
  "todo",
] as const;

/** What a callout without a title of its own is called: "warning" gives "Warning". */
export function calloutDefaultTitle(type: string): string {
  return type.charAt(0).toUpperCase() + type.slice(1);
}

export interface CalloutHeader {
  /** In lower case. */
  type: string;
  /** Empty when the marker stands alone. */
  title: PhrasingContent[];
  /** What follows the header's line. */
  rest: PhrasingContent[];
}

const CALLOUT_MARKER = /^\[!(\w+)\][ \t]*/;

/** Reads "[!type] Title" on the first line of a block quote's first paragraph. */
export function readCalloutHeader(
  paragraph: readonly PhrasingContent[],
): CalloutHeader | undefined {
  const [first, ...others] = paragraph;
  const marker = first?.type === "text" ? CALLOUT_MARKER.exec(first.value) : null;
  if (first?.type !== "text" || !marker) return undefined;

  const after = first.value.slice(marker[0].length);
  const content = [...textNodes(after), ...others];
  const end = content.findIndex(
    (node) => node.type === "break" || (node.type === "text" && node.value.includes("\n")),
  );
  const header = { type: marker[1]!.toLowerCase(), title: content, rest: [] };
  const last = content[end];
  if (!last) return header;
  const [line, below] = last.type === "text" ? cutAt(last.value, last.value.indexOf("\n")) : [];
  return {
    ...header,
    title: [...content.slice(0, end), ...textNodes(line?.trimEnd())],
    rest: [...textNodes(below), ...content.slice(end + 1)],
  };
}

const textNodes = (value = ""): Text[] => (value ? [{ type: "text", value }] : []);

const cutAt = (text: string, at: number) => [text.slice(0, at), text.slice(at + 1)] as const;

export interface WikiLink {
  target: string;
  alias?: string;
}

// A link stays on its line: the two readers split lines at different moments.
const WIKI = /\[\[(?!\[)([^\]|\n]+)(?:\|([^\]\n]+))?\]\]/g;

/** The signs of an address mean nothing but themselves. */
const ADDRESS_ALONE = /^(?:https?:\/\/|www\.)\S+$/i;

/** The text cut into plain pieces and wiki links; no piece is empty. */
export function splitWikiLinks(text: string): (string | WikiLink)[] {
  if (!text.includes("[[") || ADDRESS_ALONE.test(text)) return text ? [text] : [];
  const pieces: (string | WikiLink)[] = [];
  let plainFrom = 0;
  for (const match of text.matchAll(WIKI)) {
    const target = match[1]!.trim();
    if (!target) continue;
    if (match.index > plainFrom) pieces.push(text.slice(plainFrom, match.index));
    const alias = match[2]?.trim();
    pieces.push(alias ? { target, alias } : { target });
    plainFrom = match.index + match[0].length;
  }
  if (plainFrom < text.length) pieces.push(text.slice(plainFrom));
  return pieces;
}

/** The note's syntax tree, after the steps that every reader needs. */
export function parseMarkdown(markdown: string): Root {
  const tree = fromMarkdown(markdown, {
    extensions: [gfm(), noteMath()],
    mdastExtensions: [gfmFromMarkdown(), mathFromMarkdown()],
  });
  remarkCellPipes(tree);
  remarkTaskMarkers(tree);
  remarkSoftBreak(tree);
  return tree;
}

/**
 * In a table cell "\|" stands for "|". The parser undoes that for text and code only, so
 * that a formula or a tag would keep the backslash.
 */
export function remarkCellPipes(tree: Root): void {
  visit(tree, "tableCell", (cell) => {
    visit(cell, (node: Nodes) => {
      if (node.type !== "inlineMath" && node.type !== "html") return;
      node.value = node.value.replace(/\\([\\|])/g, (pair, escaped) =>
        escaped === "|" ? "|" : pair,
      );
      // The page is made from this copy of the formula.
      const drawn = node.type === "inlineMath" ? node.data?.hChildren?.[0] : undefined;
      if (drawn?.type === "text") drawn.value = node.value;
    });
  });
}

const TASK_MARKER = /^\[([ xX])\](?: |$)/;

/** Makes tasks of the items that the parser leaves plain, such as one that is only a box. */
export function remarkTaskMarkers(tree: Root): void {
  visit(tree, "listItem", (item) => {
    if (typeof item.checked === "boolean") return;
    const paragraph = item.children[0];
    if (paragraph?.type !== "paragraph") return;
    const text = paragraph.children[0];
    if (text?.type !== "text") return;
    const marker = TASK_MARKER.exec(text.value);
    if (!marker) return;

    item.checked = marker[1] !== " ";
    text.value = text.value.slice(marker[0].length);
    if (!text.value) paragraph.children.shift();
  });
}

/** A line ending inside a paragraph is a line break of the note, not a space. */
export function remarkSoftBreak(tree: Root): void {
  visit(tree, "text", (node, index, parent) => {
    if (!parent || index === undefined || !/[\r\n]/.test(node.value)) return;
    const pieces: RootContent[] = [];
    for (const [line, value] of node.value.split(/\r\n|\r|\n/).entries()) {
      if (line > 0) pieces.push({ type: "break" });
      if (value) pieces.push({ type: "text", value } satisfies Text);
    }
    parent.children.splice(index, 1, ...(pieces as never[]));
    return index + pieces.length;
  });
}
