// How a note's markdown is read. The live editor and the formatted page share this, so that they
// find the same tasks, line breaks, callouts and wiki links in a text.
// The functions called `remark…` change a whole syntax tree. Their order is: remarkCellPipes,
// remarkTaskMarkers, then those that only the formatted page needs, and finally remarkSoftBreak.

import type { Literal, Nodes, PhrasingContent, Root, RootContent, Text } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { mathFromMarkdown } from "mdast-util-math";
import { gfm } from "micromark-extension-gfm";
// For the type of `hChildren`.
import type {} from "react-markdown";
import { visit } from "unist-util-visit";
import { remarkItemDays } from "./item-days.ts";
import { noteMath } from "./note-math.ts";

/** The types of callouts that the editor offers. When reading, any word is accepted. */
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

export function calloutDefaultTitle(type: string): string {
  return type.charAt(0).toUpperCase() + type.slice(1);
}

export interface CalloutHeader {
  type: string;
  /** Empty if there is only the marker. */
  title: PhrasingContent[];
  /** Everything after the first line. */
  rest: PhrasingContent[];
}

const CALLOUT_MARKER = /^\[!(\w+)\][ \t]*/;

/** Reads "[!type] Title" in the first line of a quote. */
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

// A wiki link can't contain a line break, because the two readers split lines at different times.
const WIKI = /\[\[(?!\[)([^\]|\n]+)(?:\|([^\]\n]+))?\]\]/g;

/** An address. Inside it, these signs are ordinary characters. */
const ADDRESS_ALONE = /^(?:https?:\/\/|www\.)\S+$/i;

/** Splits the text into wiki links and the text between them. No part is empty. */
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

/** The syntax tree of a note, with the changes that every reader needs. */
export function parseMarkdown(markdown: string): Root {
  const tree = fromMarkdown(markdown, {
    extensions: [gfm(), noteMath()],
    mdastExtensions: [gfmFromMarkdown(), mathFromMarkdown()],
  });
  remarkCellPipes(tree);
  remarkTaskMarkers(tree);
  remarkItemDays(tree, markdown);
  remarkSoftBreak(tree);
  return tree;
}

/** In a table cell, "\|" means "|", but the parser converts it only in text and code. */
export function remarkCellPipes(tree: Root): void {
  visit(tree, "tableCell", (cell) => {
    visit(cell, (node: Nodes) => {
      if (node.type !== "inlineMath" && node.type !== "html") return;
      node.value = node.value.replace(/\\([\\|])/g, (pair, escaped) =>
        escaped === "|" ? "|" : pair,
      );
      // The formatted page is made from this copy of the formula.
      const drawn = node.type === "inlineMath" ? node.data?.hChildren?.[0] : undefined;
      if (drawn?.type === "text") drawn.value = node.value;
    });
  });
}

const TASK_MARKER = /^\[([ xX])\](?: |$)/;

/** Recognises tasks that the parser doesn't, such as an item that contains only a checkbox. */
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

/** A line break within a paragraph is kept. In standard markdown it would only be a space. */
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

/** A line break has no other sign in a table cell. */
export const BREAK_TAG = /^<br\s*\/?>$/i;

const BLOCK_PARENTS = ["root", "blockquote", "listItem", "footnoteDefinition"];

/** Shows the source of these parts. */
export function writeAsText(tree: Root, isMeant: (node: Literal) => boolean): void {
  visit(tree, (node, _index, parent) => {
    if (!("value" in node) || !isMeant(node) || BREAK_TAG.test(node.value)) return;
    const text: Text = { type: "text", value: node.value };
    const isBlock = BLOCK_PARENTS.includes(parent!.type);
    Object.assign(node, isBlock ? { type: "paragraph", children: [text] } : text);
  });
  remarkSoftBreak(tree);
}
