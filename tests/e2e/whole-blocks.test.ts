// Deletes whole blocks of every kind, replaces them by typing, and cuts and pastes them. The blocks
// beside them must not change, and what is pasted has to be the same as before.

import { expect, test } from "vitest";
import { openPreview } from "../preview/serve.ts";
import { randomFrom } from "../stand-ins/random.ts";

/**
 * Exists in the page alone. It is declared here so that actOnBlocks, which is sent to the page as
 * source text, can be type-checked.
 */
declare const noteEditor: { open: (text: string) => void; getMarkdown: () => string };

const RUNS = Number(process.env["BLOCK_RUNS"] ?? 100);

/**
 * The word carries the block's index, as in "w3w", so a check for one block can't be met by
 * another block of the same kind. A rule has no room for a word and ignores it.
 */
const KINDS: Record<string, (word: string) => string> = {
  text: (word) => `${word} [a](x.org) end`,
  lines: (word) => `${word} one\nsecond line`,
  formula: (word) => `${word} $x$ and more`,
  heading: (word) => `## ${word} head`,
  bullets: (word) => `- ${word} milk\n- bread`,
  numbers: (word) => `1. ${word} first\n2. second`,
  tasks: (word) => `- [x] ${word} done\n- [ ] open\n  - [ ] nested`,
  quote: (word) => `> ${word} said\n>\n> more`,
  callout: (word) => `> [!tip] ${word} title\n>\n> body`,
  table: (word) => `| ${word} | b |\n| --- | - |\n| c   | d |`,
  code: (word) => `\`\`\`js\nlet ${word};\n\nend\n\`\`\``,
  math: (word) => `$$\n${word} x^2\n$$`,
  html: (word) => `<div>${word}</div>`,
  rule: () => "---",
};
/**
 * These are not chosen as the first or last block, because the selection has to begin and end in
 * editable text. They can still lie between the two and are deleted with them.
 */
const WITHOUT_TEXT = ["math", "html", "rule"];
/**
 * The first three double as key names for the keydown event. "type" sends no such key, and "cut"
 * takes a path of its own.
 */
const DEEDS = ["Backspace", "Delete", "Enter", "type", "cut"];

/**
 * Ignores differences that don't matter: the bullets that separate two lists in a row, and the
 * widths of a table's columns.
 */
const plain = (text: string) =>
  text
    .replace(/^\* /gm, "- ")
    .replace(/^(\d+)\) /gm, "$1. ")
    .replace(/ +/g, " ")
    .replace(/-+/g, "-");

test("what stands beside deleted, typed over or cut blocks stays, and what was cut comes back", async () => {
  await using preview = await openPreview("editor.html");
  const { page } = preview;
  for (let seed = 1; seed <= RUNS; seed++) {
    const random = randomFrom(seed);
    const upTo = (limit: number) => Math.floor(random() * limit);
    const kinds: string[] = [];
    while (kinds.length < 5) {
      const kind = Object.keys(KINDS)[upTo(Object.keys(KINDS).length)]!;
      // Either false or the pattern itself. A list or quote doesn't follow another one: bullets
      // and then tasks, for example, would be read as one list across the blank line.
      const like = /bullets|numbers|tasks|quote/.test(kind) && /bullets|numbers|tasks|quote/;
      if (!like || !like.test(kinds.at(-1) ?? "")) kinds.push(kind);
    }
    const withText = [...kinds.keys()].filter((index) => !WITHOUT_TEXT.includes(kinds[index]!));
    // With no text anywhere there is no place for the selection, so this seed is passed over.
    if (!withText.length) continue;
    const first = withText[upTo(withText.length)]!;
    // Reaches at most seed % 3 blocks further and stops at one with text. With seed 5 and first 1
    // the limit is 3. If block 3 is a rule and block 2 a table, last is 2. The first block itself
    // qualifies, so there is always a result.
    const last = withText.findLast((index) => index >= first && index <= first + (seed % 3))!;
    const blocks = kinds.map((kind, index) => KINDS[kind]!(`w${index}w`));
    const note = `${blocks.join("\n\n")}\n`;
    const deed = DEEDS[upTo(DEEDS.length)]!;

    const texts = await page.evaluate(actOnBlocks, { note, first, last, deed });
    const label = `seed ${seed}: ${deed} on ${first} to ${last} of ${kinds.join(", ")}`;
    for (const text of texts) {
      // Checked in the text after each step, so damage that a later step would repair is noticed
      // too.
      const beside = blocks.filter((_, index) => index < first || index > last);
      for (const block of beside) expect(plain(text), label).toContain(plain(block));
    }
    if (deed === "cut") expect(plain(texts.at(-1)!), label).toBe(plain(note));
    else expect(texts.at(-1), label).toContain("Hello");
  }
});

interface Deed {
  note: string;
  first: number;
  last: number;
  deed: string;
}

/** Runs in the page and returns the note after each step. */
async function actOnBlocks({ note, first, last, deed }: Deed): Promise<string[]> {
  // Ends the current turn, so that waiting events such as selectionchange are handled before the
  // next step.
  const pause = () => new Promise((resolve) => setTimeout(resolve));
  const editor = () => document.querySelector<HTMLElement>(".ProseMirror");
  // Tells the old editor from the new one. Without it the loop below would be content with the
  // old.
  const before = editor();
  noteEditor.open(note);
  // For a moment, there may be no editor at all.
  while (!editor() || editor() === before) await pause();
  await pause();

  const root = editor()!;
  // A slow computer reads the note in several steps.
  while (root.childElementCount < 5) await pause();
  const textsIn = (block: Element) => {
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) {
      const text = walker.currentNode as Text;
      // Text that can't be edited, such as a label inside a block, is no place for the cursor.
      if (text.length && text.parentElement!.isContentEditable) texts.push(text);
    }
    return texts;
  };
  root.focus();
  const start = textsIn(root.children[first]!)[0]!;
  const end = textsIn(root.children[last]!).at(-1)!;
  getSelection()!.setBaseAndExtent(start, 0, end, end.length);
  await pause();

  const texts: string[] = [];
  const send = async (event: Event) => {
    root.dispatchEvent(event);
    await pause();
    texts.push(noteEditor.getMarkdown());
  };
  // Without cancelable, preventDefault would have no effect and defaultPrevented below would stay
  // false.
  const options = { bubbles: true, cancelable: true };
  if (deed === "cut") {
    // Made-up events don't reach the system's clipboard. Paste gets the object that cut has
    // filled.
    const clipboardData = new DataTransfer();
    await send(new ClipboardEvent("cut", { ...options, clipboardData }));
    await send(new ClipboardEvent("paste", { ...options, clipboardData }));
    return texts;
  }
  if (deed !== "type") await send(new KeyboardEvent("keydown", { ...options, key: deed }));
  // The editor library leaves letters within a block to the browser.
  for (const key of "Hello") {
    const press = new KeyboardEvent("keypress", { ...options, key, charCode: key.charCodeAt(0) });
    await send(press);
    // A made-up key press inserts nothing by itself. This does the browser's part, but not for a
    // letter the editor has handled, which would then appear twice.
    if (!press.defaultPrevented) document.execCommand("insertText", false, key);
    await pause();
  }
  // send read the text before insertText ran, so the last letter may be missing there.
  texts.push(noteEditor.getMarkdown());
  return texts;
}
