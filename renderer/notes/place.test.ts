/*
 * Checks that a place in the markdown survives a change of editor and edits by others. The first
 * test carries one offset through three rounds of reading, typing and writing, from 60 repeatable
 * starting points. The second calls `placeAfter` alone.
 */
import { Selection } from "prosemirror-state";
import { Transform } from "prosemirror-transform";
import { expect, test } from "vitest";
import { sampleNote } from "../../tests/preview/sample-note.ts";
import { randomFrom } from "../../tests/stand-ins/random.ts";
import { NoteText } from "./editor/note-text.ts";
import { noteSchema } from "./editor/schema.ts";
import { placeAfter } from "./place.ts";

const NOTE = `${sampleNote}
-
- \\* item

| long name |   |
| --------- | - |
| c         |   |

See https://example.com/huts, "**quoted**" \`code\`
`;

test("letters typed in both editors by turns stand one behind the other", () => {
  for (let seed = 1; seed <= 60; seed++) {
    const random = randomFrom(seed);
    const start = Math.floor(random() * NOTE.length);
    let [markdown, at] = [NOTE, start];
    for (const [live, source] of ["ab", "cd", "ef"]) {
      const text = new NoteText();
      const doc = text.read(markdown);
      const $place = doc.resolve(text.placeOf(at)!.pos);
      // A place between blocks can't take a letter, so the next text position is used, or the end
      // of the note if none follows.
      const { $head } = Selection.findFrom($place, 1, true) ?? Selection.atEnd(doc);
      const letter = noteSchema.text(live!, $head.marks());
      const typed = new Transform(doc).insert($head.pos, letter).doc;
      // `at - 1` is the offset behind the live letter, where the source letter goes in. `at`
      // itself is then behind both, where the next round begins.
      at = text.offsetOf(typed, $head.pos + 1) + 1;
      markdown = text.write(typed);
      markdown = markdown.slice(0, at - 1) + source + markdown.slice(at - 1);
    }
    expect(markdown, `seed ${seed}, at ${start}`).toContain("abcdef");
  }
});

test("the place stays where it was when others write above, below and around it", () => {
  const before = "one\n\ntwo three\n\nfour";
  const now = "zero\n\none\n\ntwo and three\n\nfour five";
  // "ree" begins at 11. "zero\n\n" and "and " add 6 + 4 letters before it, which gives 21, while "
  // five" comes later and adds nothing.
  const place = placeAfter(before.indexOf("ree"), before, now);
  expect(now.slice(place)).toBe("ree\n\nfour five");
});
