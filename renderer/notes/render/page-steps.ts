// The steps between a note's markdown and its page that belong to the page alone. Those it
// shares with the live editor are in markdown-kit.ts.

import type { Element, Nodes as PageNodes, Root as PageRoot } from "hast";
import type { Link, Paragraph, Root, Text } from "mdast";
import { SKIP, visit } from "unist-util-visit";
import { calloutDefaultTitle, readCalloutHeader, splitWikiLinks } from "../markdown-kit.ts";
import { sanitizeTree } from "./sanitize.ts";

/** Block quotes whose first line reads "[!type] Title" become callouts. */
export function remarkCallouts() {
  return (tree: Root) =>
    visit(tree, "blockquote", (quote) => {
      const first = quote.children[0];
      const header = first?.type === "paragraph" && readCalloutHeader(first.children);
      if (!header) return;

      first.children = header.rest;
      const title: Paragraph = {
        type: "paragraph",
        children: header.title.length
          ? header.title
          : [{ type: "text", value: calloutDefaultTitle(header.type) }],
        data: { hName: "div", hProperties: { className: ["callout-title"] } },
      };
      quote.children.unshift(title);
      quote.data = {
        hName: "div",
        hProperties: { className: ["callout", `callout-${header.type}`] },
      };
    });
}

/** [[Target]] and [[Target|alias]] become links that carry their target as the title. */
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
      return [SKIP, index + pieces.length];
    });
}

/** Draws each footnote's text, which is its number, where the footnote is referred to. */
export function remarkFootnoteNumbers() {
  return (tree: Root) => {
    const numbers = new Map<string, string>();
    visit(tree, "footnoteDefinition", (footnote, index, parent) => {
      const text = footnote.children[0];
      const number = text?.type === "paragraph" ? text.children[0] : undefined;
      if (!numbers.has(footnote.identifier) && number?.type === "text") {
        numbers.set(footnote.identifier, number.value);
      }
      parent!.children.splice(index!, 1);
      return index;
    });
    visit(tree, "footnoteReference", (reference, index, parent) => {
      const value = numbers.get(reference.identifier) ?? "";
      parent!.children[index!] = {
        type: "emphasis",
        children: [{ type: "text", value }],
        data: { hName: "sup" },
      };
    });
  };
}

/** Leaves of the page only what its footnotes say. */
export function rehypeFootnoteList() {
  return (tree: PageRoot) => {
    tree.children = tree.children.filter(
      (node) => node.type === "element" && node.properties.dataFootnotes,
    );
  };
}

export function rehypeSanitizeNote() {
  return sanitizeTree;
}

/** Takes display math out of its code block, so that it is drawn as an equation. */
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
      return SKIP;
    });
}

/** Notes the language the user gave; the highlighter adds one where it guesses. */
export function rehypeCodeLanguage() {
  return (tree: PageRoot) =>
    visit(tree, "element", (node) => {
      if (node.tagName !== "pre") return;
      const named = classesOf(codeOf(node)).find((name) => name.startsWith("language-"));
      if (named) node.properties.dataLanguage = named.slice("language-".length);
    });
}

export function codeOf(pre: Element): Element | undefined {
  return pre.children.find((child) => child.type === "element" && child.tagName === "code") as
    Element | undefined;
}

export function textOf(node: PageNodes): string {
  if (node.type === "text") return node.value;
  return "children" in node ? node.children.map(textOf).join("") : "";
}

function classesOf(element: Element | undefined): string[] {
  const names = element?.properties.className;
  return Array.isArray(names) ? names.map(String) : [];
}
