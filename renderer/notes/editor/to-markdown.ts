// Writes a document as markdown that is read back as the same text. Most rules exist for that: text
// isn't bold if there is a space next to "**", for example.

import type {
  AlignType,
  BlockContent,
  Blockquote,
  Break,
  DefinitionContent,
  Html,
  Link,
  List,
  ListItem,
  Literal,
  Nodes,
  Parents,
  PhrasingContent,
  Root,
  Table,
  Text,
} from "mdast";
import { gfmFromMarkdown, gfmToMarkdown } from "mdast-util-gfm";
import type { InlineMath } from "mdast-util-math";
import {
  defaultHandlers,
  toMarkdown,
  type Handle,
  type Info,
  type Options,
  type State,
} from "mdast-util-to-markdown";
import type { Mark, MarkType, Node } from "prosemirror-model";
import { SKIP, visit } from "unist-util-visit";
import { numberOf } from "../item-days.ts";
import { BREAK_TAG, calloutDefaultTitle, writeAsText } from "../markdown-kit.ts";
import { noteMathToMarkdown } from "../note-math.ts";
import { mdToDoc } from "./from-markdown.ts";
import { noteSchema, textAttr } from "./schema.ts";

/** Text that is written as it is, without backslashes. */
interface RawInline extends Literal {
  type: "rawInline" | "wikilink";
}

declare module "mdast" {
  interface PhrasingContentMap {
    rawInline: RawInline;
    wikilink: RawInline;
  }
  interface RootContentMap {
    rawInline: RawInline;
    wikilink: RawInline;
  }
  interface BreakData {
    /** Written with a backslash, because the next line would otherwise begin a block. */
    hard?: boolean;
  }
}

type Flow = BlockContent | DefinitionContent;

export function docToMarkdown(doc: Node): string {
  return checked(doc, WRITER);
}

/** Without the spaces that align a table's columns, a changed letter changes only one line. */
export function docToPlainMarkdown(doc: Node): string {
  return checked(doc, PLAIN_WRITER);
}

/**
 * Reads the text once more before it is used. The source of a formula, for example, could end it
 * early. What is in it would then be shown, or take in the words beside it. Such a part becomes text.
 */
function checked(doc: Node, writer: Options): string {
  const root = toMdast(doc);
  for (
    let safer = writer;
    ;
    safer = { ...writer, handlers: { ...writer.handlers, text: tagless } }
  ) {
    const text = written(root, safer);
    const parts = partsIn(root);
    if (!parts.length && !text.includes("\\<")) return text;
    const read = partsIn(toMdast(mdToDoc(`${text}\n.`)));
    const lost = parts.filter((part) => !takeOut(read, part));
    if (!lost.length && (!read.length || safer !== writer)) return text;
    writeAsText(root, (node) => lost.includes(partOf(node)));
    linkAddresses(root);
  }
}

/** Behind an address, readers would take the backslash of "\\<" into it, and see a tag. */
const tagless: Handle = (node: Text, parent, state, info) =>
  defaultHandlers.text(node, parent, state, info).replaceAll("\\<", "&lt;");

/** Whatever is written as it is. A line break in a table cell is always safe. */
const PARTS = ["html", "math", "inlineMath", "wikilink"];

const partOf = ({ type, value }: Literal): string =>
  PARTS.includes(type) && !BREAK_TAG.test(value)
    ? // In a table cell, some signs are written in another way.
      `part ${value.replace(/\\Vert |&#92;|[\s\\|]/g, "")}`
    : "";

function partsIn(root: Root): string[] {
  const parts: string[] = [];
  visit(root, (node) => void ("value" in node && parts.push(partOf(node))));
  return parts.filter(Boolean);
}

function takeOut(parts: string[], part: string): boolean {
  const at = parts.indexOf(part);
  if (at >= 0) parts.splice(at, 1);
  return at >= 0;
}

/** The text for other programs, which would show the backslashes. */
export function docToText(doc: Node): string {
  const handlers = { ...WRITER.handlers, text: ({ value }: Text) => value };
  return written(toMdast(doc), { ...WRITER, handlers });
}

function toMdast(doc: Node): Root {
  const root: Root = { type: "root", children: flowChildren(doc) };
  removeZeroWidth(root);
  linkAddresses(root);
  for (const linkMailAddresses of LINK_MAIL) linkMailAddresses(root);
  return root;
}

/** Some pages put spaces without width between letters. Notes are stored without them. */
function removeZeroWidth(root: Root): void {
  visit(root, (node: Nodes) => {
    for (const [name, value] of Object.entries(node)) {
      if (typeof value === "string" && value.includes("\u200b")) {
        Object.assign(node, { [name]: value.replaceAll("\u200b", "") });
      }
    }
  });
}

// Readers turn an address in the text into a link, and a backslash in it would change where it
// leads. So it is written as the link that they will see.
const LINK_MAIL = gfmFromMarkdown().flatMap(({ transforms }) => transforms ?? []);

const TYPED_ADDRESS = /(?<![a-z\d])(?:https?:\/\/|www\.)(?=[\p{L}\d])[^\s<>]+/iu;

const SENTENCE_SIGNS = /[!"&',.:;?…\p{Pi}\p{Pf}！，、。：；？）」』】》]+$/u;

/** Punctuation after an address belongs to the sentence, and so does a closing bracket alone. */
function withoutPunctuation(address: string): string {
  let open = 0;
  const end = address.split("").findIndex((letter) => {
    if ("([{".includes(letter)) open++;
    return ")]}".includes(letter) && open-- === 0;
  });
  return address.slice(0, end < 0 ? undefined : end).replace(SENTENCE_SIGNS, "");
}

function linkAddresses(root: Root): void {
  visit(root, (node: Nodes, index, parent) => {
    if (node.type === "link") return SKIP;
    const found = node.type === "text" && TYPED_ADDRESS.exec(node.value);
    if (!found) return undefined;
    const value = withoutPunctuation(found[0]);
    const url = /^www/i.test(value) ? `http://${value}` : value;
    const rest = node.value.slice(found.index + value.length);
    const after: Text[] = rest ? [{ type: "text", value: rest }] : [];
    node.value = node.value.slice(0, found.index);
    parent!.children.splice(
      index! + 1,
      0,
      { type: "link", url, children: [{ type: "text", value }] },
      ...after,
    );
    return undefined;
  });
}

/** Changes the tree, so that text that only looks like a task stays as it was typed. */
export function stringifyMdast(root: Root): string {
  return written(root, WRITER);
}

function written(root: Root, writer: Options): string {
  taskLookalikesVerbatim(root);
  return toMarkdown(root, writer);
}

// Blocks

function flowChildren(node: Node, skip = 0): Flow[] {
  return node.children.slice(skip).flatMap((child) => blockToMdast(child) ?? []);
}

function blockToMdast(node: Node): Flow | undefined {
  switch (node.type.name) {
    case "paragraph": {
      const children = inlineToMdast(node, false);
      return children.length ? { type: "paragraph", children } : undefined;
    }
    case "heading": {
      const depth = Math.min(6, Math.max(1, Number(node.attrs["level"]) || 1));
      return {
        type: "heading",
        depth: depth as 1 | 2 | 3 | 4 | 5 | 6,
        children: inlineToMdast(node, true),
      };
    }
    case "blockquote":
      return { type: "blockquote", children: flowChildren(node) };
    case "callout":
      return calloutToMdast(node);
    case "horizontal_rule":
      return { type: "thematicBreak" };
    case "code_block":
      return { type: "code", lang: textAttr(node, "lang") || null, value: node.textContent };
    case "math_block":
      return { type: "math", value: textAttr(node, "src") };
    case "html_block":
      return { type: "html", value: textAttr(node, "value") };
    case "bullet_list":
    case "ordered_list":
      return listToMdast(node);
    case "table":
      return tableToMdast(node);
    case "footnote_def": {
      const label = textAttr(node, "label");
      return {
        type: "footnoteDefinition",
        identifier: label.toLowerCase(),
        label,
        children: flowChildren(node),
      };
    }
    default: {
      const value = node.textContent;
      return value ? { type: "paragraph", children: [{ type: "text", value }] } : undefined;
    }
  }
}

function calloutToMdast(callout: Node): Blockquote {
  const type = textAttr(callout, "calloutType") || "note";
  const title = callout.child(0);
  const header: PhrasingContent[] = [{ type: "rawInline", value: `[!${type}]` }];
  const written = withoutLeadingBlank(inlineToMdast(title, true));
  const isDefault =
    written.length === 1 &&
    written[0]?.type === "text" &&
    written[0].value === calloutDefaultTitle(type);
  if (written.length && !isDefault) header.push({ type: "text", value: " " }, ...written);
  return {
    type: "blockquote",
    children: [{ type: "paragraph", children: header }, ...flowChildren(callout, 1)],
  };
}

function listToMdast(node: Node): List {
  const spread = node.attrs["tight"] !== true;
  let number = (Number(node.attrs["start"]) || 1) - 1;
  const list: List = {
    type: "list",
    spread,
    children: node.children.map((item) => {
      number = (item.attrs["day"] as number | null) ?? number + 1;
      return { ...itemToMdast(item, spread), data: { hProperties: { value: String(number) } } };
    }),
  };
  if (node.type.name === "bullet_list") return { ...list, ordered: false };
  return { ...list, ordered: true, start: numberOf(list.children[0]!) };
}

function itemToMdast(item: Node, spread: boolean): ListItem {
  const checked = item.attrs["checked"] as boolean | null;
  const children = flowChildren(item);
  // The library writes a task's checkbox only into a first paragraph.
  if (checked !== null && children[0]?.type !== "paragraph") {
    const box: PhrasingContent = { type: "rawInline", value: checked ? "[x]" : "[ ]" };
    children.unshift({ type: "paragraph", children: [box] });
    return { type: "listItem", spread, children };
  }
  return { type: "listItem", spread, checked, children };
}

const ALIGNMENTS: readonly unknown[] = ["left", "center", "right"];

function tableToMdast(table: Node): Table {
  return {
    type: "table",
    align: table.child(0).children.map((cell) => {
      const align: unknown = cell.attrs["align"];
      return ALIGNMENTS.includes(align) ? (align as AlignType) : null;
    }),
    children: table.children.map((row) => ({
      type: "tableRow",
      children: row.children.map((cell) => ({
        type: "tableCell",
        children: withoutLeadingBlank(inlineToMdast(cell.child(0), true)),
      })),
    })),
  };
}

/** Spaces at the edges of a cell have no meaning. */
function withoutLeadingBlank(content: PhrasingContent[]): PhrasingContent[] {
  const [first, ...others] = content;
  if (first?.type !== "text") return content;
  const value = first.value.trimStart();
  return value ? [{ ...first, value }, ...others] : withoutLeadingBlank(others);
}

// Inline content

interface Piece {
  node: Node;
  marks: readonly Mark[];
  /** The part of a text node that belongs to this piece. */
  text: string;
}

function inlineToMdast(parent: Node, breaksAsHtml: boolean): PhrasingContent[] {
  let pieces: Piece[] = parent.children.map((node) => ({
    node,
    marks: node.marks,
    text: node.text ?? "",
  }));
  for (const type of [schema.em, schema.strong, schema.strikethrough]) {
    if (pieces.some((piece) => type.isInSet(piece.marks))) pieces = withBareEdges(pieces, type);
  }
  pieces = withoutLineEndBlanks(pieces);
  const leaves = pieces.map((piece, index) => ({
    marks: piece.marks,
    leaf: leafToMdast(pieces, index, breaksAsHtml),
  }));
  return nestMarks(apart(leaves));
}

/** Keeps formulas separate: "$a$$b$" would be a single formula, and "$a$2" none. */
function apart(leaves: Leaf[]): Leaf[] {
  return leaves.flatMap((piece, index) => {
    const { leaf, marks } = piece;
    if (leaves[index - 1]?.leaf.type !== "inlineMath") return [piece];
    if (leaf.type === "inlineMath")
      return [{ marks: [], leaf: { type: "text", value: " " } }, piece];
    if (leaf.type !== "text" || !/^\d/.test(leaf.value)) return [piece];
    const digit = `&#${leaf.value.charCodeAt(0)};`;
    const rest = leaf.value.slice(1);
    return [
      { marks, leaf: { type: "rawInline", value: digit } },
      ...(rest ? [{ marks, leaf: { type: "text" as const, value: rest } }] : []),
    ];
  });
}

const schema = noteSchema.marks as Record<"em" | "strong" | "strikethrough" | "code", MarkType>;

/** Removes formatting from spaces at its edges: "**word **" would be read as asterisks. */
function withBareEdges(pieces: Piece[], type: MarkType): Piece[] {
  const parts = pieces.flatMap((piece) => {
    if (!piece.node.isText || !type.isInSet(piece.marks)) return piece;
    const texts = piece.text.match(/^\s+|\S(?:[^]*\S)?|\s+$/g) ?? [];
    return texts.map((text) => ({ ...piece, text }));
  });
  return withBareStart(withBareStart(parts, type).reverse(), type).reverse();
}

function withBareStart(pieces: Piece[], type: MarkType): Piece[] {
  let isStart = true;
  return pieces.map((piece) => {
    const isBlank = piece.node.isText ? !piece.text.trim() : isBreak(piece);
    isStart = !type.isInSet(piece.marks) || (isStart && isBlank);
    return isStart ? { ...piece, marks: piece.marks.filter((mark) => mark.type !== type) } : piece;
  });
}

/** Markdown could only store a space at the end of a line as "&#x20;". */
function withoutLineEndBlanks(pieces: Piece[]): Piece[] {
  const result: Piece[] = [];
  let atLineEnd = true;
  for (const piece of pieces.toReversed()) {
    const isPlain = piece.node.isText && !schema.code.isInSet(piece.marks);
    const text = atLineEnd && isPlain ? piece.text.replace(/[ \t]+$/, "") : piece.text;
    if (piece.node.isText && !text) continue;
    result.push(text === piece.text ? piece : { ...piece, text });
    atLineEnd = isBreak(piece);
  }
  return result.reverse();
}

/** A line break in a formula, for example, would let its text begin a block. */
const inOneLine = (text: string): string => text.replace(/\s*[\r\n]\s*/g, " ");

const isBreak = (piece: Piece | undefined) => piece?.node.type.name === "hard_break";

function leafToMdast(pieces: Piece[], index: number, breaksAsHtml: boolean): PhrasingContent {
  const { node, marks, text } = pieces[index]!;
  switch (node.type.name) {
    case "text":
      return schema.code.isInSet(marks)
        ? { type: "inlineCode", value: text }
        : { type: "text", value: text };
    case "hard_break":
      return breakToMdast(pieces, index, breaksAsHtml);
    case "image": {
      const { src, alt, title } = node.attrs as { src: string; alt: string; title: string | null };
      return { type: "image", url: src, alt, title: title || null };
    }
    case "math_inline":
      // An empty formula would be written as "$$", which begins a formula of its own.
      return { type: "inlineMath", value: inOneLine(textAttr(node, "src")) || " " };
    case "wikilink": {
      const { target, alias } = node.attrs as { target: string; alias: string | null };
      return { type: "wikilink", value: inOneLine(`[[${target}${alias ? `|${alias}` : ""}]]`) };
    }
    case "footnote_ref": {
      const label = inOneLine(textAttr(node, "label"));
      return { type: "footnoteReference", identifier: label.toLowerCase(), label };
    }
    case "html_inline":
      return { type: "html", value: textAttr(node, "value") };
    default:
      return { type: "text", value: node.textContent };
  }
}

/** Text that would begin a block if it were at the start of a line. */
const BLOCK_START = /^(?:[#>*+|`-]|\d+[.)])/;

function breakToMdast(pieces: Piece[], index: number, asHtml: boolean): PhrasingContent {
  const next = pieces[index + 1];
  // No copy of the earlier pieces is made, because a paragraph may have thousands of lines.
  const isFirst = !pieces.some((piece, at) => at < index && !isBreak(piece));
  if (asHtml || isFirst || !next || isBreak(next) || next.node.type.name === "html_inline") {
    return { type: "html", value: "<br>" };
  }
  const hard = next.node.isText && !next.marks.length && BLOCK_START.test(next.text);
  return hard ? { type: "break", data: { hard } } : { type: "break" };
}

interface Leaf {
  marks: readonly Mark[];
  leaf: PhrasingContent;
}

function nestMarks(leaves: readonly Leaf[]): PhrasingContent[] {
  const result: PhrasingContent[] = [];
  for (let from = 0; from < leaves.length;) {
    const { marks, leaf } = leaves[from]!;
    const outer = marks[0];
    if (!outer || outer.type === schema.code) {
      result.push(leaf);
      from++;
      continue;
    }
    let to = from;
    while (to < leaves.length && outer.isInSet(leaves[to]!.marks)) to++;
    const inside = leaves.slice(from, to).map((inner) => ({
      ...inner,
      marks: outer.removeFromSet(inner.marks),
    }));
    result.push(markWrap(outer, nestMarks(inside)));
    from = to;
  }
  return result;
}

function markWrap(mark: Mark, children: PhrasingContent[]): PhrasingContent {
  switch (mark.type.name) {
    case "em":
      return { type: "emphasis", children };
    case "strong":
      return { type: "strong", children };
    case "strikethrough":
      return { type: "delete", children };
    default: {
      const { href, title } = mark.attrs as { href: string; title: string | null };
      return { type: "link", url: href, title: title || null, children };
    }
  }
}

// The writer

const TASK_LOOKALIKE = /^\[[ xX]\](?= |$)/;

function taskLookalikesVerbatim(root: Root): void {
  visit(root, "paragraph", (paragraph, _index, parent) => {
    const first = paragraph.children[0];
    if (parent?.type === "listItem" || first?.type !== "text") return;
    if (!TASK_LOOKALIKE.test(first.value)) return;
    const rest = first.value.slice(3);
    paragraph.children.splice(
      0,
      1,
      { type: "rawInline", value: first.value.slice(0, 3) },
      ...(rest ? [{ type: "text" as const, value: rest }] : []),
    );
  });
}

type Written<Kind> = (node: Kind, parent: Parents | undefined, state: State, info: Info) => string;

/** The markdown library calls `peek` to find out with which character a node begins. */
function handler<Kind>(write: Written<Kind>, peek: (node: Kind) => string): Handle {
  return Object.assign(write as Handle, { peek });
}

// In a table cell, "|" is written with a backslash, which is removed when it is read. If it already
// has a backslash, that would be lost, so `escapedBar` is written.
function forCell(state: State, value: string, escapedBar = "\\\\|"): string {
  if (!state.stack.includes("tableCell")) return value;
  return value.replace(/(\\*)\|/g, (_bar, slashes: string) =>
    slashes.length % 2 ? slashes.slice(1) + escapedBar : `${slashes}\\|`,
  );
}

const ADDRESS =
  /^(?:https?:\/\/|www\.)[a-z\d-]+(?:\.[a-z\d-]+)*(?::\d+)?(?:\/[\w./~%=+?#&@,:-]*)?$/i;
const MAIL_ADDRESS = /^[a-z\d.+-]+@[a-z\d-]+(?:\.[a-z\d-]+)+$/i;

/** The address if it can be written without brackets, because readers make the same link of it. */
function bareAddress({ url, title, children }: Link): string | undefined {
  const [only, another] = children;
  if (title || another || only?.type !== "text") return undefined;
  const text = only.value;
  // Punctuation at the end would count as a part of the sentence and not of the address.
  if (!/[a-z\d/]$/i.test(text)) return undefined;
  if (url === text || url === `http://${text}`) {
    return ADDRESS.test(text) && (url === text) !== text.startsWith("www.") ? text : undefined;
  }
  return url === `mailto:${text}` && MAIL_ADDRESS.test(text) ? text : undefined;
}

function endsAddress(link: Link, parent: Parents | undefined, { after }: Info): boolean {
  const siblings: readonly Nodes[] = parent?.children ?? [];
  const next = siblings[siblings.indexOf(link) + 1];
  return /^[.,;:!?)]*(\s|$)/.test(next?.type === "text" ? next.value : after);
}

// This handler writes the checkboxes of tasks.
const [writeParagraph] = (gfmToMarkdown().extensions ?? []).flatMap(
  ({ handlers }) => handlers?.["paragraph"] ?? [],
);
const noteMath = noteMathToMarkdown(withLoneStars(writeParagraph!));

/** "3 * 4" needs no backslash. Backslashes in code and tags may be the user's own. */
function withLoneStars(write: Handle): Handle {
  return (node, parent, state, info) => {
    const written = write(node, parent, state, info);
    return /[`<]/.test(written) ? written : written.replace(/(?<=\S )\\\*(?= )/g, "*");
  };
}

// Readers make links of addresses even if they contain backslashes.
const withoutAddressEscapes = (options?: Parameters<typeof gfmToMarkdown>[0]): Options[] =>
  (gfmToMarkdown(options).extensions ?? []).filter(
    ({ unsafe }) => !unsafe?.some(({ character }) => character === "@"),
  );

const verbatim = handler<RawInline>(
  (node, _parent, state) => forCell(state, node.value),
  (node) => node.value.charAt(0) || "[",
);

const WRITER: Options = {
  bullet: "-",
  emphasis: "*",
  strong: "*",
  fence: "`",
  fences: true,
  rule: "-",
  listItemIndent: "one",
  incrementListMarker: true,
  setext: false,
  extensions: [...withoutAddressEscapes(), noteMath],
  join: [
    // Directly below text, the lines of a table would belong to that text.
    (_left, right) => (right.type === "table" ? 1 : undefined),
    // The lines below a line of tags would belong to the tags.
    (left) =>
      left.type === "paragraph" && left.children.every(({ type }) => type === "html")
        ? 1
        : undefined,
    // Directly below a paragraph, a list has to begin with 1, also inside a quote.
    (left, right) => {
      let first: Nodes | undefined = right;
      while (first?.type === "blockquote") first = first.children[0];
      const isLate = first !== right && first?.type === "list" && first.start !== 1;
      return left.type === "paragraph" && isLate ? 1 : undefined;
    },
  ],
  handlers: {
    listItem: (item: ListItem, list, state, info) => {
      const alone = { ...(list as List), start: numberOf(item), children: [item] };
      return defaultHandlers.listItem(item, alone, state, info);
    },

    break: (node: Break) => (node.data?.hard ? "\\\n" : "\n"),

    rawInline: verbatim,
    wikilink: verbatim,

    html: handler<Html>(
      (node, _parent, state) => forCell(state, node.value, "&#92;\\|"),
      () => "<",
    ),

    inlineMath: handler<InlineMath>(
      // In a formula, "\|" is the sign for a norm. It also has a name, which is used here.
      (node, parent, state, info) =>
        forCell(state, noteMath.handlers!["inlineMath"]!(node, parent, state, info), "\\Vert "),
      () => "$",
    ),

    link: handler<Link>(
      (node, parent, state, info) => {
        const address = bareAddress(node);
        if (address && /[\s(]$/.test(info.before) && endsAddress(node, parent, info)) {
          return address;
        }
        return defaultHandlers.link(node, parent, state, info);
      },
      () => "[",
    ),
  },
};

const PLAIN_WRITER: Options = {
  ...WRITER,
  extensions: [...withoutAddressEscapes({ tablePipeAlign: false }), noteMath],
};
