// Turns markdown into a document for the live editor.

import type {
  Blockquote,
  Definition,
  List,
  Nodes,
  PhrasingContent,
  Root,
  RootContent,
  Table,
} from "mdast";
import { Mark, type Attrs, type Node } from "prosemirror-model";
import { visit } from "unist-util-visit";
import { inOneWord } from "../../lib/web-pictures.ts";
import { numberOf } from "../item-days.ts";
import {
  calloutDefaultTitle,
  parseMarkdown,
  readCalloutHeader,
  splitWikiLinks,
  writeAsText,
} from "../markdown-kit.ts";
import { noteSchema } from "./schema.ts";

/**
 * Keyed by the parser's normalised identifier, which references carry too, so a look-up needs no
 * conversion.
 */
type Definitions = ReadonlyMap<string, Definition>;

export function mdToDoc(markdown: string): Node {
  // Flattening gives up the grouping by child, so a child without blocks, such as a definition,
  // leaves no trace in the document.
  return docOf(blocksByChild(parseMarkdown(markdown)).flat());
}

/** Tags in a copied text stay visible: hidden ones would take in the words typed beside them. */
export function copiedToDoc(markdown: string): Node {
  const tree = parseMarkdown(markdown);
  writeAsText(tree, ({ type }) => type === "html");
  // Changes the nodes in place, so it has to come before blocksByChild, which copies the addresses
  // into attributes.
  visit(tree, ["image", "link"], (node) => {
    if ("url" in node) node.url = inOneWord(node.url);
  });
  return docOf(blocksByChild(tree).flat());
}

/**
 * Without blocks, the document gets one empty paragraph, so that there is still a place to type.
 */
export function docOf(blocks: readonly Node[]): Node {
  return create("doc", null, orEmptyParagraph(blocks));
}

/** The blocks that each child of the syntax tree becomes, usually one. */
export function blocksByChild(root: Root): Node[][] {
  // Collected from the whole tree before the first block is converted, because a reference may
  // stand above its definition.
  const definitions = new Map<string, Definition>();
  visit(root, "definition", (definition) => {
    // If an identifier is defined twice, the first definition counts, as in markdown.
    if (!definitions.has(definition.identifier)) {
      definitions.set(definition.identifier, definition);
    }
  });
  // Entry i belongs to root.children[i]. A child that yields nothing keeps an empty array, so the
  // positions still match.
  return root.children.map((child) => blockToPM(child, definitions));
}

/**
 * The schema checks the content here and throws if it doesn't fit the type, so a wrong conversion
 * fails at once instead of giving an invalid document.
 */
function create(type: string, attrs: Attrs | null, content?: readonly Node[]): Node {
  return noteSchema.node(type, attrs, content);
}

const paragraph = (content?: readonly Node[]): Node => create("paragraph", null, content);

const orEmptyParagraph = (blocks: readonly Node[]): readonly Node[] =>
  blocks.length ? blocks : [paragraph()];

/**
 * ProseMirror refuses empty text nodes, so an empty string has to become no node at all.
 */
const textNodes = (text: string, marks: readonly Mark[] = Mark.none): Node[] =>
  text ? [noteSchema.text(text, marks)] : [];

// Blocks

function blocksToPM(nodes: readonly Nodes[], definitions: Definitions): Node[] {
  return nodes.flatMap((node) => blockToPM(node, definitions));
}

/**
 * Returns an array because a node may also become nothing: definitions and unknown types give an
 * empty one, which flatMap in blocksToPM then drops.
 */
function blockToPM(node: Nodes, definitions: Definitions): Node[] {
  switch (node.type) {
    case "paragraph":
      return [paragraph(phrasingToPM(node.children, definitions))];
    case "heading":
      return [create("heading", { level: node.depth }, phrasingToPM(node.children, definitions))];
    case "blockquote":
      // A callout is written as a quote with a special first line, so that reading is tried first,
      // and undefined means an ordinary quote.
      return [
        calloutFromBlockquote(node, definitions) ??
          create("blockquote", null, orEmptyParagraph(blocksToPM(node.children, definitions))),
      ];
    case "thematicBreak":
      return [create("horizontal_rule", null)];
    case "code":
      // The language is missing for an indented block or a bare fence, and both are stored as an
      // empty string.
      return [create("code_block", { lang: node.lang ?? "" }, textNodes(node.value))];
    case "math":
      return [create("math_block", { src: node.value })];
    case "html":
      // A line with nothing but a break tag is a block of HTML for the parser. It becomes a
      // paragraph with a line break, while "<br>text" stays an html_block.
      return BR.test(node.value.trim())
        ? [paragraph([create("hard_break", null)])]
        : [create("html_block", { value: node.value })];
    case "list":
      return [listToPM(node, definitions)];
    case "table":
      return [tableToPM(node, definitions)];
    case "footnoteDefinition":
      // The label keeps the spelling of the text, whereas the identifier is normalised. The
      // footnoteReference case chooses in the same way, so both ends of a footnote carry equal
      // labels.
      return [
        create(
          "footnote_def",
          { label: node.label ?? node.identifier },
          orEmptyParagraph(blocksToPM(node.children, definitions)),
        ),
      ];
    // Nothing is lost here, as leafToPM writes the address into each link or image that refers to
    // it.
    case "definition":
      return [];
    default:
      return [];
  }
}

function listToPM(list: List, definitions: Definitions): Node {
  const items = list.children.map((item) => {
    const content = blocksToPM(item.children, definitions);
    // Each item has to begin with a paragraph. "- # Title" therefore becomes an empty paragraph
    // and then the heading, and an empty item gets a single empty paragraph.
    if (content[0]?.type.name !== "paragraph") content.unshift(paragraph());
    // For checked, null means an item without a checkbox, false an open task and true a completed
    // one.
    const attrs = { checked: item.checked ?? null, day: numberOf(item) };
    return create("list_item", attrs, content);
  });
  const tight = !isSpread(list);
  return list.ordered
    ? create("ordered_list", { start: list.start ?? 1, tight }, items)
    : create("bullet_list", { tight }, items);
}

/** Whether empty lines separate the items. In quotes, the parser is wrong about nested lists. */
function isSpread({ children, spread }: List): boolean {
  // One gap is enough to make the whole list spread. The first item has nothing before it and
  // can't count as a gap.
  return children.some((item, index) => {
    const before = children[index - 1];
    const end = before && lastLine(before);
    // Without positions to compare, the parser's own flag decides, but only from the second item
    // on.
    if (!end || !item.position) return !!before && spread === true;
    return item.position.start.line > end + 1;
  });
}

/**
 * Goes down through the last children to a node that isn't a list, an item or a quote, and takes
 * the end of that one. An empty container falls back to its own end.
 */
function lastLine(node: RootContent): number | undefined {
  const isContainer =
    node.type === "listItem" || node.type === "list" || node.type === "blockquote";
  const last = isContainer ? node.children.at(-1) : undefined;
  return last ? lastLine(last) : node.position?.end.line;
}

function tableToPM(table: Table, definitions: Definitions): Node {
  const align = table.align ?? [];
  // The widest row decides, and there is at least one column. With two alignments and rows of two
  // and three cells the width is 3, and the shorter row is filled up with an empty cell.
  const width = Math.max(1, align.length, ...table.children.map((row) => row.children.length));
  const rows = table.children.map((row, rowIndex) => {
    const cells = Array.from({ length: width }, (_, column) => {
      const content = phrasingToPM(row.children[column]?.children ?? [], definitions);
      const type = rowIndex === 0 ? "table_header" : "table_cell";
      return create(type, { align: align[column] ?? null }, [paragraph(content)]);
    });
    return create("table_row", null, cells);
  });
  return create("table", null, rows);
}

/**
 * Returns undefined unless the quote starts with a paragraph that readCalloutHeader accepts.
 */
function calloutFromBlockquote(quote: Blockquote, definitions: Definitions): Node | undefined {
  const [first, ...others] = quote.children;
  const header = first?.type === "paragraph" && readCalloutHeader(first.children);
  if (!header) return undefined;

  const body = blocksToPM(others, definitions);
  // What the first paragraph holds besides the header goes in front of the other blocks, so its
  // order in the text is kept.
  if (header.rest.length) body.unshift(paragraph(phrasingToPM(header.rest, definitions)));
  // A header without a title gets the default one for its type as real text.
  const title = header.title.length
    ? phrasingToPM(header.title, definitions)
    : textNodes(calloutDefaultTitle(header.type));
  return create("callout", { calloutType: header.type }, [
    create("callout_title", null, title),
    ...orEmptyParagraph(body),
  ]);
}

// Inline content

function phrasingToPM(
  nodes: readonly PhrasingContent[],
  definitions: Definitions,
  marks: readonly Mark[] = Mark.none,
): Node[] {
  // The result is flat, since ProseMirror keeps formatting as marks on each leaf. The marks grow
  // on the way down: in "**a *b***", "a" gets strong, and "b" gets strong and em.
  return withWholeDrawings(nodes).flatMap((node) => leafToPM(node, definitions, marks));
}

/** Joins the tags of a drawing (SVG) within a line, which the parser returns one by one. */
function withWholeDrawings(nodes: readonly PhrasingContent[]): readonly PhrasingContent[] {
  const start = nodes.findIndex((node) => node.type === "html" && /^<svg\b/i.test(node.value));
  // If there is no opening tag, start is -1 and this may find a stray closing tag, so both results
  // are checked before use.
  const end = nodes.findIndex(
    (node, index) => index > start && node.type === "html" && /^<\/svg\s*>$/i.test(node.value),
  );
  if (start < 0 || end < 0) return nodes;
  const pieces = nodes.slice(start, end + 1);
  // An unclosed tag would swallow the following text as its attributes.
  if (pieces.some((node) => node.type === "html" && node.value.includes("<", 1))) return nodes;
  // Formatting, code or images between the tags are no longer source text and can't be joined, so
  // the nodes then stay as they are.
  if (!pieces.every((node) => node.type === "html" || node.type === "text")) return nodes;

  // The parser has already decoded the text, so a "<" that was written as "&lt;" must be escaped
  // again, or it would open a tag.
  const value = pieces
    .map((node) => (node.type === "text" ? escapeHtml(node.value) : node.value))
    .join("");
  // What follows the drawing is searched again, since a line can have several.
  return [
    ...nodes.slice(0, start),
    ...(value ? [{ type: "html" as const, value }] : []),
    ...withWholeDrawings(nodes.slice(end + 1)),
  ];
}

function escapeHtml(text: string): string {
  // The "&" has to come first. Otherwise "<" would become "&lt;" and then "&amp;lt;".
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}

function leafToPM(node: PhrasingContent, definitions: Definitions, marks: readonly Mark[]): Node[] {
  const leaf = (type: string, attrs: Attrs | null) => [
    noteSchema.node(type, attrs, undefined, marks),
  ];
  // Adds the mark to those from outside and hands the new set down. The given set isn't changed,
  // so siblings keep the old one.
  const within = (mark: string, attrs: Attrs | null, children: PhrasingContent[]) =>
    phrasingToPM(children, definitions, noteSchema.mark(mark, attrs).addToSet(marks));

  switch (node.type) {
    case "text":
      return textToPM(node.value, marks);
    case "emphasis":
      return within("em", null, node.children);
    case "strong":
      return within("strong", null, node.children);
    case "delete":
      return within("strikethrough", null, node.children);
    case "link":
      return within("link", { href: node.url, title: node.title ?? null }, node.children);
    case "linkReference": {
      // In markdown, brackets without a matching definition are plain text, so a reference implies
      // an entry, provided that the definitions come from the same tree.
      const found = definitions.get(node.identifier)!;
      return within("link", { href: found.url, title: found.title ?? null }, node.children);
    }
    case "image":
      return leaf("image", { src: node.url, alt: node.alt ?? "", title: node.title ?? null });
    case "imageReference": {
      const found = definitions.get(node.identifier)!;
      return leaf("image", { src: found.url, alt: node.alt ?? "", title: found.title ?? null });
    }
    case "inlineCode":
      // Code can't have any other formatting, except for a link.
      return textNodes(node.value, noteSchema.mark("code").addToSet(marks));
    case "break":
      return leaf("hard_break", null);
    case "inlineMath":
      return leaf("math_inline", { src: node.value });
    case "footnoteReference":
      return leaf("footnote_ref", { label: node.label ?? node.identifier });
    case "html":
      return htmlToPM(node.value, leaf);
    default:
      return [];
  }
}

/**
 * Only tags without attributes match these three patterns. A break tag with a class, for example,
 * is kept as HTML.
 */
const BR = /^<br[ \t]*\/?>$/i;
const LEADING_BR = /^<br[ \t]*\/?>/i;
const TRAILING_BR = /<br[ \t]*\/?>$/i;

function htmlToPM(value: string, leaf: (type: string, attrs: Attrs | null) => Node[]): Node[] {
  const before: Node[] = [];
  const after: Node[] = [];
  let rest = value;
  // Takes the breaks off the front one by one: "<br><br>x<br>" gives two hard breaks here, one in
  // the next loop, and "x" stays as HTML between them.
  for (let tag = LEADING_BR.exec(rest); tag; tag = LEADING_BR.exec(rest)) {
    before.push(...leaf("hard_break", null));
    rest = rest.slice(tag[0].length);
  }
  // A value made up only of breaks is used up by the loop above, so none is counted twice.
  for (let tag = TRAILING_BR.exec(rest); tag; tag = TRAILING_BR.exec(rest)) {
    after.push(...leaf("hard_break", null));
    rest = rest.slice(0, tag.index);
  }
  return [...before, ...(rest ? leaf("html_inline", { value: rest }) : []), ...after];
}

/**
 * Wiki links are looked for only in text nodes, so the same brackets within inline code stay code.
 * They keep the marks around them.
 */
function textToPM(text: string, marks: readonly Mark[]): Node[] {
  return splitWikiLinks(text).map((piece) =>
    typeof piece === "string"
      ? noteSchema.text(piece, marks)
      : noteSchema.node("wikilink", { ...piece, alias: piece.alias ?? null }, undefined, marks),
  );
}
