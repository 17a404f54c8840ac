// Uses the live editor with real keys, clicks and pasted content.

import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openPreview, type OpenPreview } from "../preview/serve.ts";

/**
 * Exists only inside the opened page, so the tests reach it through functions that they hand to
 * page.evaluate and that run there.
 */
declare const noteEditor: {
  open: (text: string) => void;
  getMarkdown: () => string;
  heard: { links: string[]; wikiLinks: string[] };
};

let preview: OpenPreview;
let page: Page;

// All tests in here share this one page. Each opens its own note first, as the text and the caret
// of the test before would otherwise still be there.
beforeAll(async () => {
  preview = await openPreview("editor.html");
  page = preview.page;
});

afterAll(() => preview[Symbol.asyncDispose]());

async function openNote(text: string): Promise<void> {
  // The text goes in as an argument, because a function that runs in the page can't see the
  // variables around it here.
  await page.evaluate((note) => noteEditor.open(note), text);
  // With no editor, or with two at once, the selectors used next would find nothing or the wrong
  // one, so this goes on only at exactly one.
  await page.waitForFunction(() => document.querySelectorAll(".ProseMirror").length === 1);
}

async function clickInto(selector: string): Promise<void> {
  await page.locator(selector).first().click();
  // Directly after the focus, the editor would take a jump to the start for the browser's own and
  // reverse it.
  await page.waitForTimeout(250);
}

/**
 * Reads the note at the moment of the call and doesn't wait for a change, so a key's effect has to
 * be in the note by then.
 */
const markdown = () => page.evaluate(() => noteEditor.getMarkdown());
const type = (text: string) => page.keyboard.type(text);
const press = (keys: string) => page.keyboard.press(keys);

test("typed markdown, code and formulas become what they stand for, without a lost letter", async () => {
  await openNote("");
  await clickInto(".ProseMirror");
  // The second "- " is typed where the list has already begun a new item, and must not end up as
  // text. That item comes out as an open task, like its neighbour. The empty line ends the list.
  await type("# Trip\n- [x] pack\n- leave\n\n");
  // The space after "js" opens the code block, and what follows is its first line. Enter and even
  // an empty line stay in the code, so leaving it takes Shift+Enter.
  await type("```js let a = 1;\n\nlet b;");
  await press("Shift+Enter");
  // Here the space after the dollars opens the formula and a plain Enter leaves it, unlike in
  // code.
  await type("$$ x^2\nand $y$ too");
  expect(await markdown()).toBe(
    "# Trip\n\n- [x] pack\n- [ ] leave\n\n```js\nlet a = 1;\n\nlet b;\n```\n\n$$\nx^2\n$$\n\nand $y$ too\n",
  );
});

test("code is edited in its panel; undo there undoes in the note, and escape keeps the rest", async () => {
  await openNote("```js\none\n```\n\nafter\n");
  await page.locator(".zuravu-pm-code").click();
  // The press above has put the focus into the panel, so this goes to the end of the code and not
  // of the note: "one" becomes "one two".
  await press("Control+End");
  await type(" two");
  expect(await markdown()).toContain("one two");
  await press("Control+z");
  // The line break directly after "one" is what shows that " two" is gone.
  expect(await markdown()).toContain("one\n");
  await type(" three");
  // Escape puts the caret behind the block, at the start of the next paragraph, which turns
  // "after" into "right after".
  await press("Escape");
  await type("right ");
  expect(await markdown()).toBe("```js\none three\n```\n\nright after\n");

  await page.locator(".zuravu-pm-code").click();
  // A new language must keep the code, even if "one three" is no diagram that can be drawn.
  await page.getByPlaceholder("language").fill("mermaid");
  await page.locator(".zuravu-pm-mermaid").waitFor();
  expect(await markdown()).toContain("```mermaid\none three\n");
});

test("a diagram's corner changes its width", async () => {
  await openNote("```mermaid\ngraph TD; A --> B\n```\n");
  const diagram = page.locator("div.mermaid");
  await diagram.locator("svg").waitFor();
  const before = (await diagram.boundingBox())!;
  const [right, bottom] = [before.x + before.width, before.y + before.height];
  // The corner is taken 5 pixels inside its edges and let go 75 pixels to the right of them, so
  // the pointer travels 80. With -1 as the precision, the width may be off by less than 5 pixels.
  await page.mouse.move(right - 5, bottom - 5);
  await page.mouse.down();
  await page.mouse.move(right + 75, bottom - 5, { steps: 3 });
  await page.mouse.up();
  expect((await diagram.boundingBox())!.width).toBeCloseTo(before.width + 80, -1);
});

test("a table grows by a row while it is filled in with the tab key", async () => {
  await openNote("| a | b |\n| --- | --- |\n| c |  |\n");
  await clickInto("td");
  // The first round types nothing and only leaves "c". Tab after "d", in the last cell, makes the
  // new row, and Tab after "e" leads to the cell for "f".
  for (const text of ["", "d", "e"]) {
    await type(text);
    await press("Tab");
  }
  await type("f");
  expect(await markdown()).toContain("| c | d |\n| e | f |\n");
});

test("the arrow keys lead out of a table, and its menu is within reach behind escape", async () => {
  await openNote("| a | b |\n| - | - |\n| c | d |\n");
  await clickInto("td");
  // No line follows the table, so the arrow key has to make the one that "below" is written on.
  // ArrowUp then leads back into the table.
  await press("ArrowDown");
  await type("below");
  await press("ArrowUp");
  // Escape leaves the cells, after which Tab walks through the menu instead. The button reached
  // here takes away a column. The pattern at the end wants one column, whichever is left.
  await press("Escape");
  await press("Tab");
  await press("Tab");
  await press("Enter");
  await page.waitForTimeout(250);
  await press("Control+Home");
  await press("ArrowUp");
  await type("above");
  expect(await markdown()).toMatch(/^above\n\n\| \w \|\n\| - \|\n\| \w \|\n\nbelow\n$/);
});

test("a table's menu leaves the line above within reach", async () => {
  await openNote("above the table\n\n| a | b |\n| --- | --- |\n| c | d |\n");
  await clickInto("td");
  // The click waits until the line itself would receive it at this point. A menu lying over it
  // would let the test run out of time.
  await page.getByText("above the table").click({ position: { x: 20, y: 8 } });
  await press("End");
  await type("!");
  expect(await markdown()).toBe("above the table!\n\n| a | b |\n| --- | --- |\n| c | d |\n");
});

test("a list that is cut out and put back leaves the formula above it", async () => {
  await openNote("$$\na\n$$\n\n- b\n- c\n");
  await clickInto("li");
  await press("Home");
  // From the start of "b" this selects down to the end of "c", which is the whole list. The
  // formula is then the direct neighbour of the gap, and neither cut nor paste may touch it.
  await press("Shift+ArrowDown");
  await press("Shift+End");
  await press("Control+x");
  await press("Control+v");
  expect(await markdown()).toBe("$$\na\n$$\n\n- b\n- c\n");
});

test("the end of a note is below a table or a formula that closes it", async () => {
  for (const last of ["| a |\n| --- |\n| b |", "$$\nx\n$$"]) {
    await openNote(`first\n\n${last}\n`);
    // Starts in the first paragraph, so that the key has to go past the table or formula, and a
    // line has to be made there.
    await clickInto(".ProseMirror > p");
    await press("Control+End");
    await type("after");
    expect(await markdown()).toBe(`first\n\n${last}\n\nafter\n`);
  }
});

test("a line made to write on between two drawings goes when it stays empty", async () => {
  await openNote("```js\none\n```\n\n$$\nx\n$$\n\nafter\n");
  // Looks the paragraphs up anew at each count. "after" is one of them, and the line that Escape
  // makes is the second.
  const lines = page.locator(".ProseMirror > p");
  for (const written of ["", "between"]) {
    await page.locator(".zuravu-pm-code").click();
    await press("Escape");
    expect(await lines.count()).toBe(2);
    await type(written);
    await page.getByText("after").click();
    // With nothing written the count falls back to 1 once the caret is elsewhere. With "between"
    // it stays at 2.
    expect(await lines.count()).toBe(written ? 2 : 1);
  }
  expect(await markdown()).toBe("```js\none\n```\n\nbetween\n\n$$\nx\n$$\n\nafter\n");
});

test("a press ticks the task, and links open outside", async () => {
  await openNote(
    "- [ ] a\n  - [ ] b\n\n[[Plan]] [web](https://x.org/) [own](./settings)\n\n<div><a href='/x'>raw</a></div>\n",
  );
  const address = page.url();
  // Counted from 0, so this is the inner task "b". Its parent "a" must stay open.
  await page.getByRole("checkbox").nth(1).click();
  await page.locator(".wikilink").click();
  for (const link of await page.locator(".ProseMirror a").all()) {
    await link.click();
    // A middle click would open a tab of its own in a browser. It must neither do that nor be
    // reported, so the lists below hold each address just once.
    await link.click({ button: "middle" });
  }
  expect(await markdown()).toContain("- [ ] a\n  - [x] b\n");
  // The lists have to match in full: "./settings" and "/x" are pressed too, but aren't reported as
  // links to open.
  expect(await page.evaluate(() => noteEditor.heard)).toMatchObject({
    wikiLinks: ["Plan"],
    links: ["https://x.org/"],
  });
  expect(page.url()).toBe(address);
  expect(page.context().pages()).toHaveLength(1);
});

test("undo takes back the last change, not the empty line that a press below it made", async () => {
  await openNote("- [ ] a\n");
  await page.getByRole("checkbox").click();
  const list = (await page.locator(".ProseMirror ul").boundingBox())!;
  // Lands 50 pixels below the list, where the note has no text, and so makes an empty line to
  // write on.
  await page.mouse.click(list.x + 50, list.y + list.height + 50);
  expect(await page.locator(".ProseMirror > p").count()).toBe(1);
  await press("Control+z");
  expect(await markdown()).toBe("- [ ] a\n");
});

test("links and pictures get their addresses in place", async () => {
  await openNote("the map here\n");
  // The point 40 pixels in lies on "map", and the double click selects just that word.
  await page.getByText("the map here").dblclick({ position: { x: 40, y: 8 } });
  await press("Control+k");
  const address = page.getByLabel("Address");
  await expect.poll(() => address.inputValue()).toBe("url");
  await type("https://x.org/map");
  await press("Enter");
  // The caret is behind the link after Enter, and the link doesn't grow with what is typed.
  await type(" is");
  expect(await markdown()).toBe("the [map](https://x.org/map) is here\n");

  await press("End");
  await page.getByRole("button", { name: "Image" }).click();
  await type("https://x.org/a.png");
  await press("Enter");
  await type("!");
  expect(await markdown()).toBe(
    "the [map](https://x.org/map) is here![alt](https://x.org/a.png)!\n",
  );

  await page.waitForTimeout(250);
  await press("Home");
  // "the " has four letters, so the fifth step puts the caret within "map", and the field shows
  // that link's address.
  for (let letter = 0; letter < 5; letter++) await press("ArrowRight");
  await expect.poll(() => address.inputValue()).toBe("https://x.org/map");
  await address.fill("https://x.org/other");
  await press("Escape");
  // An emptied address takes the link away and leaves its word.
  await address.fill("");
  await press("Enter");
  expect(await markdown()).toBe("the map is here![alt](https://x.org/a.png)!\n");

  await openNote("");
  await clickInto(".ProseMirror");
  await type("see ");
  await press("Control+k");
  // Nothing was selected, so what is typed first becomes the words of the link, and its address is
  // filled in after that.
  await type("the plan");
  await address.fill("https://x.org/plan");
  await press("Enter");
  await type(" now");
  expect(await markdown()).toBe("see [the plan](https://x.org/plan) now\n");

  // Without Enter, the first address is kept and isn't used for the picture.
  await press("Control+k");
  await type("map");
  await address.fill("https://x.org/map");
  await page.getByRole("button", { name: "Image" }).click();
  await type("a.png");
  await press("Enter");
  expect(await markdown()).toContain(" now[map](https://x.org/map)![alt](a.png)\n");
});

test("what is typed after a link was undone goes into the text", async () => {
  await openNote("the map");
  await page.getByText("the map").dblclick({ position: { x: 40, y: 8 } });
  await press("Control+k");
  await type("x.org\n");
  await press("Control+z");
  await press("End");
  await type(" here");
  // Leaves open how much the one undo took back. What counts is that " here" stands behind
  // everything else and not in an address.
  expect(await markdown()).toMatch(/^the .*map.* here$/);
});

// In the second case the code can't hold a link and stays as it is, while the paragraph and the
// list item each get one of their own.
test.each([
  { name: "one line", note: "the map\n", linked: "[the map](x.org)\n" },
  {
    name: "several blocks",
    note: "```\ncode\n```\n\nthe map\n\n- here\n",
    linked: "```\ncode\n```\n\n[the map](x.org)\n\n- [here](x.org)\n",
  },
])("a whole note of $name is given an address, not replaced by it", async ({ note, linked }) => {
  await openNote(note);
  await page.getByText("the map").click();
  await press("Control+a");
  await press("Control+k");
  await type("x.org\n");
  expect(await markdown()).toBe(linked);
});

test("pastes from a page and from plain text", async () => {
  await openNote("hello world\n");
  await clickInto(".ProseMirror > p");
  await press("Home");
  for (let letter = 0; letter < 6; letter++) await press("ArrowRight");
  // Plain text is read as markdown, so the stars must arrive as bold and not as letters.
  await page.evaluate(() => navigator.clipboard.writeText("**big** "));
  await press("Control+v");
  await press("End");
  await press("Enter");
  await page.evaluate(async () => {
    // A markdown table keeps a cell on one line, so the two paragraphs come out joined by a br.
    // The script must leave nothing behind.
    const html = "<table><tr><td>a<td><p>b</p><p>c</p></table><script>x</script>";
    const item = new ClipboardItem({ "text/html": new Blob([html], { type: "text/html" }) });
    await navigator.clipboard.write([item]);
  });
  await press("Control+v");
  expect(await markdown()).toBe("hello **big** world\n\n| a | b<br>c |\n| - | - |\n");

  await openNote("| a | b |\n| - | - |\n| c | d |\n");
  await clickInto("td");
  // Paragraphs go into the cell at the caret, but a table is laid over the cells from there on:
  // "g" replaces all that the first round left in its cell.
  for (const html of ["<p>e</p><p>f</p>", "<table><tr><td>g</td><td>h</td></tr></table>"]) {
    await press("End");
    await page.evaluate(async (html) => {
      const item = new ClipboardItem({ "text/html": new Blob([html], { type: "text/html" }) });
      await navigator.clipboard.write([item]);
    }, html);
    await press("Control+v");
    await type("!");
    const pasted = html.startsWith("<p>") ? "| ce<br>f! | d |" : "| g | h! |";
    expect(await markdown()).toContain(pasted);
  }
});

test("a copy shows formulas and what is done elsewhere, and comes back as it was", async () => {
  const note = "- [x] a\n- [ ] b\n\n$$\nx^2\n$$\n\n<div>c</div>\n\n5 \\_ 6\n";
  await openNote(note);
  await clickInto("li");
  await page.evaluate(() => {
    addEventListener("copy", ({ clipboardData }) => {
      const copied = document.createElement("div");
      copied.innerHTML = clipboardData!.getData("text/html");
      // Puts both forms of the copy where the test can read them: the visible text of the HTML,
      // then the last five letters of the plain text. "5 _ 6" therefore appears twice, each time
      // without its backslash.
      document.title = copied.textContent + clipboardData!.getData("text/plain").slice(-5);
    });
  });
  await press("Control+a");
  await press("Control+c");
  expect(await page.title()).toBe("☑ a☐ bx^2<div>c</div>5 _ 65 _ 6");
  await press("Control+v");
  expect(await markdown()).toBe(note);
});

test("items of a list are dragged as a whole, and undo brings them back", async () => {
  const note = "- [x] first\n- second\n- [ ] third\n- last\n";
  await openNote(note);
  await clickInto("li:nth-child(2) p");
  await press("Home");
  // Selects "second" and "third", from the start of the one to the end of the other, so that both
  // are dragged.
  await press("Shift+ArrowDown");
  await press("Shift+End");
  const second = (await page.getByText("second").boundingBox())!;
  const last = (await page.getByText("last").boundingBox())!;
  await page.mouse.move(second.x + 5, second.y + 8);
  await page.mouse.down();
  await page.waitForTimeout(250);
  await page.mouse.move(second.x + 15, second.y + 10, { steps: 3 });
  // Let go behind the end of "last", the two items land after it in their old order, and "third"
  // stays an open task.
  await page.mouse.move(last.x + last.width - 1, last.y + 8, { steps: 3 });
  await page.mouse.up();
  await expect.poll(markdown).toBe("- [x] first\n- last\n- second\n- [ ] third\n");
  await press("Control+z");
  expect(await markdown()).toBe(note);
});

test("a very long note can be written in at once, and is saved whole", async () => {
  const lines = Array.from({ length: 6000 }, (_, index) => `Line *${index}* of many`);
  await openNote(`${lines.join("\n\n")}\n`);
  await clickInto(".ProseMirror > p");
  await press("Home");
  // No wait comes before the typing or before the reading, so neither may depend on the whole note
  // having been drawn.
  await type("First. ");
  expect(await markdown()).toBe(`First. ${lines.join("\n\n")}\n`);
  // Select all has to reach the paragraphs far below the window too, or some would be left beside
  // "gone".
  await press("Control+a");
  await press("Delete");
  await type("gone");
  expect(await markdown()).toBe("gone\n");
});
