// Finds the searchable text of a document: the words of its markdown body, the titles that it links
// to as [[Title]], and the values of its data.
//
// This runs at every write. So plain texts aren't parsed at all, and in a long note only the
// passages that have changed.

import { GFM, parser as commonmark } from "@lezer/markdown";
import { decodeNamedCharacterReference } from "decode-named-character-reference";
import { withoutData } from "../../shared/long-addresses.ts";
import { removeTags } from "../lib/html.ts";

export interface MarkdownText {
  text: string;
  linkTargets: string[];
}

interface Passage {
  text: string;
  links: string[];
}

/** Code is searchable, but [[Title]] is no link there. */
export function readMarkdown(body: string): MarkdownText {
  const markdown = withoutData(body);
  const passages =
    markdown.length < LONG_BODY ? [readPassage(markdown)] : readLongBody(passagesOf(markdown));

  const targets = new Map<string, string>();
  for (const target of passages.flatMap((passage) => passage.links)) {
    const key = target.toLowerCase();
    if (!targets.has(key)) targets.set(key, target);
  }
  return {
    text: passages.map((passage) => passage.text).join("\n"),
    linkTargets: [...targets.values()],
  };
}

function readPassage(markdown: string): Passage {
  return NEEDS_PARSER.test(markdown) && !isTangled(markdown)
    ? parsePassage(markdown)
    : { text: markdown.replace(/^ {0,3}(?:[-+]|#{1,6}) +/gm, ""), links: [] };
}

// Matches everything that may be more than a plain line, a "- " item or a "# " heading.
const NEEDS_PARSER = /[*_`~<&\\[\]|]|^(?: {4}| {0,3}(?:\t|>|\d+[.)]|[-+=:#][-+=:#\s]*$))|#\s*$/m;

// Many brackets that are never closed keep the parser busy for long. Such a passage is surely code.
const MAX_LINKS = 3000;
const MAX_MARKS = 5000;

function isTangled(markdown: string): boolean {
  if (markdown.split("](").length >= MAX_LINKS) return true;
  return markdown.length >= LONG_BODY && (markdown.match(/[*_~[\]>]/g)?.length ?? 0) >= MAX_MARKS;
}

const parser = commonmark.configure(GFM);

const MARKS = new Set([
  "HeaderMark",
  "QuoteMark",
  "ListMark",
  "TaskMarker",
  "EmphasisMark",
  "StrikethroughMark",
  "CodeMark",
  "CodeInfo",
  "LinkReference",
  "HorizontalRule",
  "LinkTitle",
  "Comment",
  "CommentBlock",
  "ProcessingInstruction",
  "ProcessingInstructionBlock",
]);
const CODE = new Set(["InlineCode", "FencedCode", "CodeBlock"]);
const LINKS = new Set(["Link", "Image"]);

function parsePassage(markdown: string): Passage {
  const text: string[] = [];
  // A wiki link can't extend over several pieces of text, and a line break ends a piece.
  const runs: string[] = [];
  let at = 0;
  let codeEnd = 0;

  const take = (to: number) => {
    if (to <= at) return;
    const piece = markdown.slice(at, to);
    text.push(piece);
    runs.push(at < codeEnd ? "\n" : piece);
    at = to;
  };
  const replace = (from: number, to: number, by: string) => {
    take(from);
    text.push(by);
    runs.push(by || "\n");
    at = Math.max(at, to);
  };

  parser.parse(markdown).iterate({
    enter(node) {
      const { name, from, to } = node;
      if (CODE.has(name)) {
        take(from);
        codeEnd = to;
      } else if (MARKS.has(name)) {
        replace(from, to, "");
      } else if (name === "TableDelimiter" || name === "HTMLTag") {
        replace(from, to, " ");
      } else if (name === "HTMLBlock") {
        replace(from, to, removeTags(markdown.slice(from, to)));
        return false;
      } else if (name === "Escape") {
        replace(from, to, markdown.slice(from + 1, to));
      } else if (name === "Entity") {
        replace(from, to, decodeEntity(markdown.slice(from, to)));
      } else if (name === "LinkMark" || name === "URL") {
        // "[[Plan]]" is also parsed as a link, but its brackets are text.
        const parent = node.node.parent;
        const isLink = parent && LINKS.has(parent.name) && parent.getChild("URL");
        if (isLink || (name === "LinkMark" && parent?.name === "Autolink")) replace(from, to, "");
      }
      return undefined;
    },
    leave({ name, to }) {
      if (CODE.has(name)) take(to);
    },
  });
  take(markdown.length);

  const links = [...runs.join("").matchAll(/\[\[([^[\]\r\n]+)\]\]/g)]
    .map((match) => (match[1] ?? "").trim())
    .filter((target) => target !== "");
  return { text: withoutBlanks(text.join("")), links };
}

// Removed marks leave blanks behind, which would be visible in search results.
function withoutBlanks(text: string): string {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "")
    .join("\n");
}

/** "/" for "&sol;" or "&#47;". */
export function decodeEntity(entity: string): string {
  const name = entity.slice(1, -1);
  if (!name.startsWith("#")) return decodeNamedCharacterReference(name) || entity;
  const code = /^#x/i.test(name) ? parseInt(name.slice(2), 16) : parseInt(name.slice(1), 10);
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : "\ufffd";
}

const LONG_BODY = 50_000;

// An open note is saved again and again, so the passages of the last long one are kept.
let recentPassages = new Map<string, Passage>();

function readLongBody(passages: string[]): Passage[] {
  const known = recentPassages;
  recentPassages = new Map();
  return passages.map((markdown) => {
    const passage = known.get(markdown) ?? readPassage(markdown);
    recentPassages.set(markdown, passage);
    return passage;
  });
}

// After an empty line, a line that starts with a letter or a heading's "#" ends every list, quote,
// table and indented code. Very long ones parse slowly, so they are cut between lines.
function passagesOf(markdown: string): string[] {
  const passages: string[] = [];
  let start = 0;
  let fence: string | undefined;
  let afterBlank = false;
  for (let at = 0; at < markdown.length;) {
    const next = markdown.indexOf("\n", at) + 1 || markdown.length;
    const mark = /^\s*(?:[-+*>]\s*)*(`{3,}|~{3,})/.exec(
      markdown.slice(at, Math.min(next, at + 80)),
    );
    if (mark?.[1] && (fence === undefined || mark[1].startsWith(fence))) {
      fence = fence === undefined ? mark[1] : undefined;
    }
    const length = at - start;
    const first = markdown.charAt(at);
    const canCut =
      (afterBlank && length > 2000 && /[\p{L}#]/u.test(first)) ||
      (length > 5000 && /[^\s|]/.test(first));
    if (!fence && canCut) {
      passages.push(markdown.slice(start, at));
      start = at;
    }
    afterBlank = markdown.slice(at, Math.min(next, at + 80)).trim() === "";
    at = next;
  }
  passages.push(markdown.slice(start));
  return passages;
}

/** A search for a city should not find every event in its time zone. */
const ZONE = "recurZone";

export function dataText(data: unknown): string {
  const values: string[] = [];
  const visit = (value: unknown) => {
    if (typeof value === "object" && value !== null) {
      for (const [key, part] of Object.entries(value)) if (key !== ZONE) visit(part);
    } else if (typeof value === "string") values.push(value);
    else if (typeof value === "number" || typeof value === "boolean") values.push(`${value}`);
  };
  visit(data);
  return values.join(" ");
}
