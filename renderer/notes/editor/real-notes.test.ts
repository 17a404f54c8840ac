// Uses texts that many different people have written: the readmes of installed packages. Adding a
// word must change nothing else, neither in its line nor anywhere else.

import { readFileSync } from "node:fs";
import type { Node } from "prosemirror-model";
import { EditorState } from "prosemirror-state";
import { expect, test } from "vitest";
import { textSpan } from "../../../shared/text-diff.ts";
import { mergeKeepingAll } from "../../../shared/text-merge.ts";
import { externalChange } from "./external-change.ts";
import { NoteText } from "./note-text.ts";

/**
 * Both tests run once for each listed file and read it into an editor document through NoteText.
 * The first compares the written text before and after each inserted word. The second carries an
 * editor state, a stored text and their last common base through eight rounds, writing a word on
 * both sides, merging, and bringing the merged text back into the editor. Insertion positions come
 * from the ends of the non-empty text blocks.
 */
const FILES = [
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
];

test.each(FILES)("one more word in %s", (file) => {
  const source = readFileSync(`node_modules/${file}`, "utf8");
  const text = new NoteText();
  const doc = text.read(source);
  expect(text.write(doc)).toBe(source);

  const ends = endsOfText(doc);
  let state = EditorState.create({ doc });
  let before = source;
  // From the end, so that earlier positions stay valid.
  for (const part of [1, 0.8, 0.6, 0.4, 0.2]) {
    // Rounding up and subtracting one keeps the index in range: ten ends give the indexes 9, 7, 5,
    // 3 and 1.
    const end = ends[Math.ceil(ends.length * part) - 1]!;
    state = state.apply(state.tr.insertText(" added", end));
    const after = text.write(state.doc);
    const span = textSpan(before, after)!;
    const replaced = before.slice(span.start, span.endA);
    // After code, the new word is code too.
    const inserted = after.slice(span.start, span.endB).replaceAll("`", "").trim();
    expect({ replaced, inserted }).toEqual({ replaced: "", inserted: "added" });
    before = after;
  }
});

test.each(FILES)("%s, written in here and elsewhere", (file) => {
  const source = readFileSync(`node_modules/${file}`, "utf8");
  const text = new NoteText();
  let state = EditorState.create({ doc: text.read(source) });
  let stored = source;
  let base = source;
  const words: string[] = [];
  for (let round = 0; round < 8; round++) {
    const [mine, theirs] = [`mine${round}z`, `theirs${round}z`];
    const ends = endsOfText(state.doc);
    // The ends are collected anew each round because the merge moves positions. The remainder
    // wraps around: 100 ends give 0, 37, 74, then 11.
    state = state.apply(state.tr.insertText(` ${mine}`, ends[(round * 37) % ends.length]));
    const lines = stored.split("\n");
    const sentences = lines.flatMap((line, at) =>
      /^ *([*-] )?\w.*\w\.?\r?$/.test(line) ? at : [],
    );
    const at = sentences[(round * 23) % sentences.length]!;
    // The lookahead puts the word before a carriage return, so the line ending survives.
    lines[at] = lines[at]!.replace(/(?=\r?$)/, ` ${theirs}`);
    stored = lines.join("\n");
    words.push(mine, theirs);

    // As when the note is saved: the host answers with the merged text.
    const written = text.write(state.doc);
    stored = mergeKeepingAll(base, written, stored);
    const was = text.docOf(written);
    const change = externalChange(state, text.read(stored), was);
    if (change) state = state.apply(change);
    // Without this, the next merge would count this round's words as new on both sides.
    base = stored;
  }
  const result = text.write(state.doc);
  expect(result).toBe(stored);
  // Splitting at a word that occurs once gives two parts, so both a lost and a doubled word fail.
  expect(words.filter((word) => result.split(word).length !== 2)).toEqual([]);
  const without = words.reduce(
    (rest, word) => rest.replace(new RegExp(` ?\`? ${word}\`?`), ""),
    result,
  );
  expect(without.replaceAll("`", "")).toBe(source.replaceAll("`", ""));
});

function endsOfText(doc: Node): number[] {
  const ends: number[] = [];
  doc.descendants((node, pos) => {
    // Adding one steps inside the node: five letters in a paragraph at 10 end at 16.
    if (node.isTextblock && node.childCount) ends.push(pos + 1 + node.content.size);
  });
  return ends;
}
