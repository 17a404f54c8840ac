// Notes as people write them, in many hands: the readmes of installed packages. One more word
// must change nothing else, neither in the line it goes to nor anywhere else.

import { readFileSync } from "node:fs";
import { EditorState } from "prosemirror-state";
import { expect, test } from "vitest";
import { textSpan } from "../../../shared/text-diff.ts";
import { NoteText } from "./note-text.ts";

test.each([
  "@modelcontextprotocol/server-filesystem/README.md",
  "acorn/README.md",
  "better-sqlite3-multiple-ciphers/README.md",
  "diff/README.md",
  "eslint/README.md",
  "express-rate-limit/readme.md",
  "fast-check/README.md",
  "http-errors/HISTORY.md",
  "jws/readme.md",
  "katex/README.md",
  "lru-cache/README.md",
  "mdast-util-to-markdown/readme.md",
  "picomatch/README.md",
  "prosemirror-tables/README.md",
  "qs/CHANGELOG.md",
  "rrule/CHANGELOG.md",
])("%s", (file) => {
  const source = readFileSync(`node_modules/${file}`, "utf8");
  const text = new NoteText();
  const doc = text.read(source);
  expect(text.write(doc)).toBe(source);

  const ends: number[] = [];
  doc.descendants((node, pos) => {
    if (node.isTextblock && node.childCount) ends.push(pos + 1 + node.content.size);
  });
  let state = EditorState.create({ doc });
  let before = source;
  // From the end, so that the places before stay valid.
  for (const part of [1, 0.8, 0.6, 0.4, 0.2]) {
    const end = ends[Math.ceil(ends.length * part) - 1]!;
    state = state.apply(state.tr.insertText(" added", end));
    const after = text.write(state.doc);
    const span = textSpan(before, after)!;
    const replaced = before.slice(span.start, span.endA);
    // Behind code the word is code as well.
    const inserted = after.slice(span.start, span.endB).replaceAll("`", "").trim();
    expect({ replaced, inserted }).toEqual({ replaced: "", inserted: "added" });
    before = after;
  }
});
