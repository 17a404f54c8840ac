// What a note can contain in the live editor: nothing that markdown can't express. Copy and paste
// use the same HTML, so elements without text store all their data in attributes.

import {
  Schema,
  type MarkSpec,
  type Node,
  type NodeSpec,
  type TagParseRule,
} from "prosemirror-model";
import { tableNodes } from "prosemirror-tables";
import { CALLOUT_TYPES } from "../markdown-kit.ts";

/** An attribute that always contains text in this schema. */
export const textAttr = (node: Node, name: string): string => node.attrs[name] as string;

const text = (element: HTMLElement, name: string): string => element.getAttribute(name) ?? "";

/** Marks what this window has made. A copied web page can't know it, and so hides nothing here. */
export const OWN = `data-own-${crypto.randomUUID()}`;

/** Reads an attribute of a node from the attribute of its HTML element. */
const storedIn = (tag: string, from: string, attr: string): TagParseRule => ({
  tag: `${tag}[${from}][${OWN}]`,
  getAttrs: (element) => ({ [attr]: text(element, from) }),
});

/** An element whose only content is a text. It is edited as a whole. */
const holding = (
  attr: string,
  [tag, from, className]: [tag: string, from: string, className: string],
  shown = (stored: string) => stored,
): NodeSpec => ({
  attrs: { [attr]: { default: "" } },
  atom: true,
  parseDOM: [storedIn(tag, from, attr)],
  toDOM: (node) => {
    const stored = textAttr(node, attr);
    return [tag, { [OWN]: "", [from]: stored, class: className }, shown(stored)];
  },
});

/** Marks the sign at the start of a copied task. Other programs don't know its checkbox. */
export const TASK_SIGN = "data-task-sign";

const blocks: Record<string, NodeSpec> = {
  doc: { content: "block+" },

  paragraph: {
    group: "block",
    content: "inline*",
    parseDOM: [{ tag: "p" }],
    toDOM: () => ["p", 0],
  },

  heading: {
    group: "block",
    content: "inline*",
    attrs: { level: { default: 1 } },
    defining: true,
    parseDOM: [1, 2, 3, 4, 5, 6].map((level) => ({ tag: `h${level}`, attrs: { level } })),
    toDOM: (node) => [`h${node.attrs["level"]}`, 0],
  },

  blockquote: {
    group: "block",
    content: "block+",
    defining: true,
    parseDOM: [{ tag: "blockquote" }],
    toDOM: () => ["blockquote", 0],
  },

  callout: {
    group: "block",
    content: "callout_title block+",
    attrs: { calloutType: { default: "note" } },
    defining: true,
    parseDOM: [
      {
        tag: "div.callout",
        getAttrs: (element) => {
          const named = [...element.classList].find((name) => name.startsWith("callout-"));
          const type = named?.slice("callout-".length);
          return { calloutType: CALLOUT_TYPES.find((known) => known === type) ?? "note" };
        },
      },
    ],
    toDOM: (node) => ["div", { class: `callout callout-${node.attrs["calloutType"]}` }, 0],
  },

  callout_title: {
    content: "inline*",
    defining: true,
    parseDOM: [{ tag: "div.callout-title" }],
    toDOM: () => ["div", { class: "callout-title" }, 0],
  },

  horizontal_rule: {
    group: "block",
    parseDOM: [{ tag: "hr" }],
    toDOM: () => ["hr"],
  },

  code_block: {
    group: "block",
    content: "text*",
    marks: "",
    attrs: { lang: { default: "" } },
    code: true,
    defining: true,
    parseDOM: [
      {
        tag: "pre",
        preserveWhitespace: "full",
        getAttrs: (element) => {
          const classes = element.querySelector("code")?.classList ?? [];
          const named = [...classes].find((name) => name.startsWith("language-"));
          return { lang: named?.slice("language-".length) ?? "" };
        },
      },
    ],
    toDOM: (node) => {
      const lang = textAttr(node, "lang");
      return ["pre", ["code", lang ? { class: `language-${lang}` } : {}, 0]];
    },
  },

  math_block: {
    group: "block",
    ...holding("src", ["div", "data-math-block", "math-display"]),
  },

  bullet_list: {
    group: "block",
    content: "list_item+",
    attrs: { tight: { default: true } },
    parseDOM: [{ tag: "ul", getAttrs: (element) => ({ tight: isTight(element) }) }],
    toDOM: (node) => ["ul", { "data-tight": String(node.attrs["tight"]) }, 0],
  },

  ordered_list: {
    group: "block",
    content: "list_item+",
    attrs: { start: { default: 1 }, tight: { default: true } },
    parseDOM: [
      {
        tag: "ol",
        getAttrs: (element) => ({
          start: parseInt(text(element, "start"), 10) || 1,
          tight: isTight(element),
        }),
      },
    ],
    toDOM: (node) => {
      const { start, tight } = node.attrs as { start: number; tight: boolean };
      return ["ol", { ...(start === 1 ? {} : { start }), "data-tight": String(tight) }, 0];
    },
  },

  list_item: {
    content: "paragraph block*",
    attrs: { checked: { default: null }, day: { default: null } },
    defining: true,
    parseDOM: [
      {
        tag: "li",
        getAttrs: (element) => {
          const checked = element.getAttribute("data-checked");
          const day = Number(element.dataset["day"]) || null;
          return { checked: checked === null ? null : checked === "true", day };
        },
      },
      { tag: `span[${TASK_SIGN}]`, ignore: true },
    ],
    toDOM: (node) => {
      const { checked, day } = node.attrs as { checked: boolean | null; day: number | null };
      const number = { "data-day": day, value: day };
      if (checked === null) return ["li", number, 0];
      return ["li", { ...number, "data-checked": String(checked), class: "task-list-item" }, 0];
    },
  },

  ...tableNodes({
    tableGroup: "block",
    cellContent: "paragraph",
    cellAttributes: {
      align: {
        default: null,
        getFromDOM: (cell) => cell.style.textAlign || null,
        setDOMAttr: (align, attrs) => {
          if (typeof align !== "string") return;
          const style = typeof attrs["style"] === "string" ? attrs["style"] : "";
          attrs["style"] = `${style}text-align: ${align};`;
        },
      },
    },
  }),

  footnote_def: {
    group: "block",
    content: "block+",
    attrs: { label: { default: "" } },
    defining: true,
    parseDOM: [storedIn("div", "data-footnote-def", "label")],
    toDOM: (node) => [
      "div",
      { [OWN]: "", "data-footnote-def": textAttr(node, "label"), class: "zuravu-pm-fndef" },
      0,
    ],
  },

  html_block: {
    group: "block",
    ...holding("value", ["div", "data-html-block", "zuravu-pm-html"]),
  },
};

const inlines: Record<string, NodeSpec> = {
  text: { group: "inline" },

  image: {
    group: "inline",
    inline: true,
    attrs: { src: { default: "" }, alt: { default: "" }, title: { default: null } },
    atom: true,
    draggable: true,
    parseDOM: [
      {
        tag: "img[src]",
        getAttrs: (element) => ({
          src: text(element, "src"),
          alt: text(element, "alt"),
          title: element.getAttribute("title"),
        }),
      },
    ],
    toDOM: (node) => {
      const { src, alt, title } = node.attrs as { src: string; alt: string; title: string | null };
      return ["img", { src, alt, ...(title ? { title } : {}) }];
    },
  },

  hard_break: {
    group: "inline",
    inline: true,
    selectable: false,
    // Replaces the line breaks of code when it becomes a paragraph, and the reverse.
    linebreakReplacement: true,
    parseDOM: [{ tag: "br" }],
    toDOM: () => ["br"],
  },

  math_inline: {
    group: "inline",
    inline: true,
    ...holding("src", ["span", "data-math-inline", "math-inline"]),
  },

  wikilink: {
    group: "inline",
    inline: true,
    attrs: { target: { default: "" }, alias: { default: null } },
    atom: true,
    parseDOM: [
      {
        tag: `span[data-wikilink][${OWN}]`,
        getAttrs: (element) => ({
          target: text(element, "data-wikilink"),
          alias: element.getAttribute("data-alias"),
        }),
      },
    ],
    toDOM: (node) => {
      const { target, alias } = node.attrs as { target: string; alias: string | null };
      const attrs = {
        [OWN]: "",
        class: "wikilink",
        "data-wikilink": target,
        ...(alias ? { "data-alias": alias } : {}),
      };
      return ["span", attrs, alias || target];
    },
  },

  footnote_ref: {
    group: "inline",
    inline: true,
    ...holding("label", ["sup", "data-footnote-ref", "zuravu-pm-fnref"], (label) => `[${label}]`),
  },

  html_inline: {
    group: "inline",
    inline: true,
    ...holding("value", ["span", "data-html-inline", "zuravu-pm-html-inline"], () => ""),
  },
};

// The order also determines how formatting is nested in markdown: a link is always outermost.
const marks: Record<string, MarkSpec> = {
  link: {
    attrs: { href: { default: "" }, title: { default: null } },
    inclusive: false,
    parseDOM: [
      {
        tag: "a[href]",
        getAttrs: (element) => ({
          href: element.getAttribute("data-href") ?? text(element, "href"),
          title: element.getAttribute("title"),
        }),
      },
    ],
    toDOM: (mark) => {
      const { href, title } = mark.attrs as { href: string; title: string | null };
      // An address that would run a script stays in the note but is never used on the page.
      const address = runsScript(href) ? { href: "#", "data-href": href } : { href };
      return ["a", { ...address, ...(title ? { title } : {}) }, 0];
    },
  },

  em: {
    parseDOM: [{ tag: "em" }, { tag: "i" }, { style: "font-style=italic" }],
    toDOM: () => ["em", 0],
  },

  strong: {
    parseDOM: [
      { tag: "strong" },
      // Some word processors put a whole copy into a "b" element with normal weight.
      { tag: "b", getAttrs: (element) => element.style.fontWeight !== "normal" && null },
      {
        style: "font-weight",
        getAttrs: (weight) => /^(bold|[7-9]\d\d)$/.test(weight) && null,
      },
    ],
    toDOM: () => ["strong", 0],
  },

  strikethrough: {
    parseDOM: [
      { tag: "del" },
      { tag: "s" },
      { tag: "strike" },
      ...["text-decoration", "text-decoration-line"].map((style) => ({
        style,
        getAttrs: (lines: string) => lines.includes("line-through") && null,
      })),
    ],
    toDOM: () => ["del", 0],
  },

  code: {
    // Links are allowed, because names of functions are often written [`so`](address).
    excludes: "code em strong strikethrough",
    parseDOM: [{ tag: "code" }],
    toDOM: () => ["code", 0],
  },
};

function runsScript(address: string): boolean {
  // Browsers ignore spaces and control characters before and inside the first part of an address.
  const bare = [...address].filter((character) => character > " ").join("");
  return /^(javascript|vbscript|data):/i.test(bare);
}

function isTight(list: HTMLElement): boolean {
  return list.getAttribute("data-tight") !== "false";
}

export const isList = (node: Node | null | undefined): boolean =>
  node?.type.name === "bullet_list" || node?.type.name === "ordered_list";

export const noteSchema = new Schema({ nodes: { ...blocks, ...inlines }, marks });
