// Changes to the syntax tree that only the formatted page needs. Those that it shares with the live
// editor are in markdown-kit.ts.

import type { Element, ElementContent, Nodes as PageNodes, Root as PageRoot } from "hast";
import type { Link, Paragraph, Root, Text } from "mdast";
import { SKIP, visit } from "unist-util-visit";
import { isTooLongForColours } from "../editor/views/highlight.ts";
import { calloutDefaultTitle, readCalloutHeader, splitWikiLinks } from "../markdown-kit.ts";
import { inPortions, PORTION_LENGTH } from "../portions.ts";
import { sanitizeTree } from "./sanitize.ts";

/** Turns quotes that begin with "[!type] Title" into callouts. */
export function remarkCallouts() {
  return (tree: Root) =>
    visit(tree, "blockquote", (quote) => {
      // An empty quote has no first child, and a quote may begin with a list or code. Both stay
      // quotes.
      const first = quote.children[0];
      const header = first?.type === "paragraph" && readCalloutHeader(first.children);
      if (!header) return;

      first.children = header.rest;
      // The title keeps its nodes, so formatting in it survives. It is a paragraph only in the
      // markdown tree, and hName makes it a div on the page.
      const title: Paragraph = {
        type: "paragraph",
        children: header.title.length
          ? header.title
          : [{ type: "text", value: calloutDefaultTitle(header.type) }],
        data: { hName: "div", hProperties: { className: ["callout-title"] } },
      };
      quote.children.unshift(title);
      // The node stays a blockquote here and only its element changes. The visit then goes on into
      // its children, so a callout inside a callout is found too.
      quote.data = {
        hName: "div",
        hProperties: { className: ["callout", `callout-${header.type}`] },
      };
    });
}

/** Turns [[Target]] and [[Target|alias]] into links that have the target as their title. */
export function remarkWikiLink() {
  return (tree: Root) =>
    visit(tree, "text", (node, index, parent) => {
      if (!parent || index === undefined || !node.value.includes("[[")) return;
      const pieces = splitWikiLinks(node.value).map((piece): Text | Link => {
        if (typeof piece === "string") return { type: "text", value: piece };
        return {
          type: "link",
          url: "#",
          title: piece.target,
          children: [{ type: "text", value: piece.alias ?? piece.target }],
          data: { hProperties: { className: ["wikilink"] } },
        };
      });
      parent.children.splice(index, 1, ...(pieces as never[]));
      // Continues after the inserted nodes. If the text at index 4 became three pieces, the next
      // node is at 7. Otherwise the text inside the new links would be searched again.
      return [SKIP, index + pieces.length];
    });
}

/** For a piece of the page, whose footnotes have their number as their text (page-pieces.ts). */
export function remarkFootnoteNumbers() {
  return (tree: Root) => {
    // The numbers are collected before any reference is replaced. The piece begins with
    // definitions such as "[^a]: 3", and the note's own "[^a]: Some text" may follow. So the first
    // definition of a label counts, and later ones are removed unread.
    const numbers = new Map<string, string>();
    visit(tree, "footnoteDefinition", (footnote, index, parent) => {
      const text = footnote.children[0];
      const number = text?.type === "paragraph" ? text.children[0] : undefined;
      if (!numbers.has(footnote.identifier) && number?.type === "text") {
        numbers.set(footnote.identifier, number.value);
      }
      parent!.children.splice(index!, 1);
      // After the removal, the next node has moved to this index. Going on at index + 1 would pass
      // over it.
      return index;
    });
    visit(tree, "footnoteReference", (reference, index, parent) => {
      const value = numbers.get(reference.identifier) ?? "";
      // With no references or definitions left in the tree, the conversion to HTML adds no list of
      // footnotes to this piece.
      parent!.children[index!] = {
        type: "emphasis",
        children: [{ type: "text", value }],
        data: { hName: "sup" },
      };
    });
  };
}

/** For the piece at the end of the page: leaves only the texts of the footnotes. */
export function rehypeFootnoteList() {
  return (tree: PageRoot) => {
    // The list is a section at the top level of the page. The paragraph of references before it
    // was needed until now, because only footnotes that are referred to are listed, in the order
    // of their first reference.
    tree.children = tree.children.filter(
      (node) => node.type === "element" && node.properties.dataFootnotes,
    );
  };
}

/**
 * The tree that sanitizeTree returns replaces the one before it, so the steps that follow work on
 * the result.
 */
export function rehypeSanitizeNote() {
  return sanitizeTree;
}

/** Takes large formulas out of their code block, so that they are drawn as formulas. */
export function rehypeMathBlock() {
  return (tree: PageRoot) =>
    visit(tree, "element", (node, index, parent) => {
      if (node.tagName !== "pre" || !parent || index === undefined) return;
      if (!classesOf(codeOf(node)).includes("math-display")) return;
      parent.children[index] = {
        type: "element",
        tagName: "div",
        properties: { className: ["zuravu-mathblock"] },
        children: node.children,
      };
      // The old element is no longer in the tree, so its content isn't visited.
      return SKIP;
    });
}

/** Stores the language that the user has named, because the next step may guess another. */
export function rehypeCodeLanguage() {
  return (tree: PageRoot) =>
    visit(tree, "element", (node) => {
      if (node.tagName !== "pre") return;
      const code = codeOf(node);
      const named = classesOf(code).find((name) => name.startsWith("language-"));
      if (named) node.properties.dataLanguage = named.slice("language-".length);
      if (code && isTooLongForColours(textOf(code), !!named)) {
        // This class tells highlight.js to leave the block alone. The text is then rebuilt from
        // portions, with nothing lost, because SOME_LINES matches every character.
        code.properties.className = [...classesOf(code), "no-highlight"];
        const lines = textOf(code).match(SOME_LINES) ?? [];
        code.children = lines.flatMap((text) => inPortions(text)).map(portionOfText);
      }
    });
}

/**
 * Up to 25 lines with their line breaks, or a last line without one. 60 lines of which the last
 * has no break give groups of 25, 25, 9 and 1.
 */
const SOME_LINES = /(?:[^\n]*\n){1,25}|[^\n]+/g;
const portionOfText = (value: string) => portion([{ type: "text", value }]);

/**
 * A span around one of these could break the page, for example between the rows of a table, so
 * they stay outside the portions.
 */
const BLOCKS = new Set(
  `blockquote dd details div dl dt h1 h2 h3 h4 h5 h6 hr li ol p pre section summary table tbody td
  tfoot th thead tr ul`.split(/\s+/),
);
/** Lines of code are already separate, and drawings and formulas contain no lines. */
const isWhole = (node: PageRoot | Element) =>
  node.type === "element" &&
  (["pre", "svg"].includes(node.tagName) || classesOf(node).includes("katex"));

/** Splits long texts into portions, see portions.ts. */
export function rehypePortions() {
  return (tree: PageRoot) => {
    // Measured once for the whole tree, before anything is moved. The cutting looks up only nodes
    // that were there at this time.
    const lengths = new Map<PageNodes, number>();
    measure(tree, lengths);
    cutLongText(tree, lengths);
  };
}

/**
 * Every node that isn't text counts as 1 besides its content, so thousands of empty elements are
 * long too. A paragraph with "ab", a line break element and "c" has 1 + 2 + 1 + 1 = 5.
 */
function measure(node: PageNodes, lengths: Map<PageNodes, number>): number {
  let length = node.type === "text" ? node.value.length : 1;
  if ("children" in node) for (const child of node.children) length += measure(child, lengths);
  lengths.set(node, length);
  return length;
}

function cutLongText(parent: PageRoot | Element, lengths: ReadonlyMap<PageNodes, number>): void {
  if (lengths.get(parent)! <= PORTION_LENGTH || isWhole(parent)) return;
  const children: ElementContent[] = [];
  // The text since the last block, with at least one portion at any time, to which the next node
  // is added. `filled` is the length of the last portion.
  let portions: ElementContent[][] = [[]];
  let filled = 0;
  // Text that fitted into one portion is added without a span, so short text beside blocks keeps
  // its structure. Empty portions are dropped.
  const endText = () => {
    const isLong = portions.length > 1;
    children.push(
      ...(isLong ? portions.filter(({ length }) => length).map(portion) : portions[0]!),
    );
    portions = [[]];
    filled = 0;
  };
  for (const child of parent.children as ElementContent[]) {
    if (child.type === "element" && BLOCKS.has(child.tagName)) {
      // The text before the block has to be added first, or it would end up after it.
      endText();
      cutLongText(child, lengths);
      children.push(child);
      continue;
    }
    if (child.type === "text") {
      // The first value still belongs to the open portion, and each further one begins a new
      // portion. With 10 filled and values of 5 and 7 characters, the open portion grows to 15 and
      // the next one starts with 7.
      for (const [index, value] of inPortions(child.value, filled).entries()) {
        if (index) portions.push([]);
        filled = (index ? 0 : filled) + value.length;
        if (value) portions.at(-1)!.push({ type: "text", value });
      }
      continue;
    }
    const length = lengths.get(child)!;
    // An element isn't divided between two portions. If it doesn't fit, it begins a new one, and
    // if it is too long even for that, it gets portions inside itself.
    if (filled && filled + length > PORTION_LENGTH) {
      portions.push([]);
      filled = 0;
    }
    if (child.type === "element") cutLongText(child, lengths);
    portions.at(-1)!.push(child);
    filled += length;
  }
  endText();
  parent.children = children;
}

const portion = (children: ElementContent[]): Element => ({
  type: "element",
  tagName: "span",
  properties: { className: ["portion"] },
  children,
});

export function codeOf(pre: Element): Element | undefined {
  return pre.children.find((child) => child.type === "element" && child.tagName === "code") as
    Element | undefined;
}

export function textOf(node: PageNodes): string {
  if (node.type === "text") return node.value;
  return "children" in node ? node.children.map(textOf).join("") : "";
}

/**
 * Gives an empty list for a missing element too, so callers can pass on the result of codeOf
 * unchecked.
 */
function classesOf(element: Element | undefined): string[] {
  const names = element?.properties.className;
  return Array.isArray(names) ? names.map(String) : [];
}
