// Labels of links and footnotes. The meaning of a passage may depend on a definition anywhere else
// in the note.

import { visit } from "unist-util-visit";
import { parseMarkdown } from "../markdown-kit.ts";
import type { Passage } from "./passages.ts";
import { stringifyMdast } from "./to-markdown.ts";

const IN_BRACKETS = /\[((?:\\[^]|[^[\]\\])+)(?=\])/;
const ALL_IN_BRACKETS = new RegExp(IN_BRACKETS, "g");
const LONE_FOOTNOTE = /^\[\^([^\s[\]\\]+)\]:(?![^]*\]:)/;

/** The definition for each label. It applies to the whole note. */
export type Labels = ReadonlyMap<string, string>;

export function labelsIn(passages: readonly Passage[]): Labels {
  const labels = new Map<string, string>();
  const add = (label: string, markdown: string, isFootnote: boolean) => {
    const key = (isFootnote ? "^" : "") + comparable(label);
    if (!labels.has(key)) labels.set(key, markdown);
  };
  for (const { text: passage } of passages) {
    if (!passage.includes("]:")) continue;
    const footnote = LONE_FOOTNOTE.exec(passage)?.[1];
    if (footnote) {
      add(footnote, `[^${footnote}]: x`, true);
      continue;
    }
    visit(parseMarkdown(passage), (node) => {
      if (node.type !== "definition" && node.type !== "footnoteDefinition") return;
      const isFootnote = node.type === "footnoteDefinition";
      const written = passage.slice(node.position!.start.offset, node.position!.end.offset);
      // References use the label as it is written: "&amp;" isn't the same label as "&".
      const label = IN_BRACKETS.exec(written)?.[1]?.slice(isFootnote ? 1 : 0) ?? node.identifier;
      // For a reference to a footnote it is enough that the footnote exists.
      let markdown = isFootnote ? `[^${label}]: x` : written;
      if (!isFootnote && written.includes("\n")) {
        markdown = stringifyMdast({ type: "root", children: [node] });
      }
      add(label, markdown, isFootnote);
    });
  }
  return labels;
}

/** The definitions that a passage needs to mean the same when it is read alone. */
export function preludeFor(text: string, labels: Labels): string {
  if (!labels.size) return "";
  const named = Array.from(text.matchAll(ALL_IN_BRACKETS), ([, label]) => comparable(label!));
  const used = [...new Set(named)].flatMap((label) => labels.get(label) ?? []);
  // The comment prevents an indented passage from becoming a part of the footnote before it.
  return used.length ? [...used, "<!-- -->", ""].join("\n\n") : "";
}

/** Upper and lower case and spaces make no difference in labels. */
function comparable(text: string): string {
  return text.trim().replace(/\s+/g, " ").toLowerCase().toUpperCase();
}

/** The definitions of link addresses, as they are written. */
export function addressesIn(text: string): string[] {
  if (!text.includes("]:")) return [];
  const addresses: string[] = [];
  visit(parseMarkdown(text), "definition", ({ position }) => {
    addresses.push(text.slice(position!.start.offset, position!.end.offset));
  });
  return addresses;
}
