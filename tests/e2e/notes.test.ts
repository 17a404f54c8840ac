// Uses the notebook as people do: sorting notes, writing in every editor, and never losing a word,
// whoever else writes.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import { addNote, openNotes, storedBody } from "./notebook.ts";
import { useModel, type OpenApplication } from "./application.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

/**
 * Shows the tree as lines of text, with two spaces for each level below the first: a note in a
 * folder has level 2 and reads "  Museums".
 */
const outline = (app: OpenApplication) =>
  app.page.evaluate(() =>
    [...document.querySelectorAll('[role="treeitem"]')].map((row) => {
      const title = row.querySelector(".notebook-title")?.textContent;
      return `${"  ".repeat(Number(row.getAttribute("aria-level")) - 1)}${title}`;
    }),
  );

test("file notes in folders, write in both editors, and find it all after a restart", async () => {
  const { app } = shared;
  const { notes, row, title, text, source, mode } = await openNotes(app);

  // Until the new note is open, the title on the screen belongs to another note.
  const newNoteOpens = () => expect.poll(() => title.inputValue()).toBe("Untitled note");

  await notes.getByRole("button", { name: "+ New note" }).click();
  await newNoteOpens();
  await title.fill("Trip to Lyon");
  await text.click();
  await app.page.keyboard.type("# Packing\nbring the **charger** and");
  // The plus on this button is the wide one and not the "+" of "+ New note". The names have to be
  // copied exactly.
  await notes.getByRole("button", { name: "＋ Folder" }).click();
  await notes.getByPlaceholder("Folder name").fill("Travel");
  await app.page.keyboard.press("Enter");
  await row("Travel").waitFor();
  await notes.getByRole("button", { name: "＋ Note" }).click();
  await newNoteOpens();
  await title.fill("Museums");
  // The tree has to show the new title before a row can be dragged by it.
  await row("Museums").waitFor();

  await row("Trip to Lyon").dragTo(row("Travel"));
  await expect.poll(() => outline(app)).toEqual(["Travel", "  Trip to Lyon", "Museums"]);
  // Dropped on a folder, a note goes into it. Dropped on a note, it goes in front of that note and
  // into the same folder.
  await row("Museums").dragTo(row("Trip to Lyon"));
  await expect.poll(() => outline(app)).toEqual(["Travel", "  Museums", "  Trip to Lyon"]);

  // Valid markdown that an editor would write in another way, such as stars for a list and short
  // lines in the table. Looking at it in each mode must not rewrite it.
  const body = "* kept as *written*\n\n| a | b |\n|--|--|\n| 1 | 2 |\n";
  await addNote(app, "Exact", body);
  await row("Exact").click();
  await text.getByText("written").waitFor();
  await mode("Source");
  await source.getByText("* kept").waitFor();
  await mode("Live");
  await mode("Split");
  await app.screenshot("notes-split");
  // Moves to another note first, so that whatever leaving "Exact" might save is included in the
  // check.
  await row("Trip to Lyon").click();
  expect(await storedBody(app, "Exact")).toBe(body);

  await source.getByText("**charger**").waitFor();
  await source.press("Control+End");
  await app.page.keyboard.type("\na [[Museums]] list");
  await notes.locator(".note-preview").getByRole("button", { name: "Museums" }).click();
  await expect.poll(() => title.inputValue()).toBe("Museums");

  // When copied from the formatted page, a formula and code stay what they are.
  await source.fill("so $x^2$ is\n\n```js\nlet a;\n```\n");
  const written = await source.innerText();
  const drawn = notes.locator(".note-preview");
  // The copy is taken from what is drawn, so the code has to be there before everything is
  // selected.
  await drawn.locator(".code").waitFor();
  await drawn.evaluate((page) => getSelection()!.selectAllChildren(page));
  await app.page.keyboard.press("Control+c");
  await mode("Live");
  await text.click();
  // Replaces the whole note with the formatted copy. Its source must then read as before, with the
  // dollars and the language "js".
  await app.page.keyboard.press("Control+a");
  await app.page.keyboard.press("Control+v");
  await mode("Source");
  await expect.poll(() => source.innerText()).toBe(written);

  const again = await shared.restart();
  const reopened = await openNotes(again);
  await reopened.row("Trip to Lyon").click();
  await reopened.text.getByRole("heading", { name: "Packing" }).waitFor();
  expect(await storedBody(again, "Trip to Lyon")).toBe(
    "# Packing\n\nbring the **charger** and\n\na [[Museums]] list",
  );
});

test("one goes on where one was after a change of editor or note, and sees it in the notebook", async () => {
  const { app } = shared;
  const line = "Words that *fill* a [line](https://x.org/a) or more of them. ".repeat(3);
  const long = Array.from({ length: 400 }, (_, index) => `${index} ${line.trim()}`).join("\n\n");
  await addNote(app, "Long", long);
  for (let index = 0; index < 30; index++) await addNote(app, `Short ${index}`, "short");
  const { notes, row, title, text, mode } = await openNotes(app);
  // An element that isn't shown has no box and counts as out of sight. Of several matches the last
  // is taken.
  const isInSight = async (words: string) => {
    const found = await notes.getByText(words).last().boundingBox();
    // The editor scrolls no further than needed, so the last line may touch the lower edge at 840.
    return !!found && found.y > 140 && found.y + found.height < 850;
  };

  let height = 0;
  const heightOf = async (words: string) =>
    Math.round((await text.getByText(words).boundingBox())?.y ?? 0);
  const rest = (words: string) => {
    // The old height is read before the new one is assigned, so this compares two looks 250 ms
    // apart. It also leaves the last height behind, which is compared again after the note was
    // left.
    const isAtRest = async () => height === (height = await heightOf(words));
    return expect.poll(isAtRest, { interval: 250 }).toBe(true);
  };

  await row("Long").click();
  await text.getByText("155 Words").click();
  await app.page.keyboard.press("End");
  await app.page.keyboard.type(" one");
  for (const [name, word] of Object.entries({ Source: "two", Split: "three", Live: "four" })) {
    await mode(name);
    // Keys go to whatever has the focus. Typing before the new editor has it would lose the word.
    const isWriting = () => app.page.evaluate("document.activeElement.isContentEditable");
    await expect.poll(isWriting).toBe(true);
    // This editor draws a long note in steps. Who writes before its end may have to look for the place.
    if (name === "Live") {
      await text.getByText("399 Words").waitFor({ state: "attached" });
      await rest("155 Words");
    }
    await app.page.keyboard.type(` ${word}`);
    await expect.poll(() => isInSight(word), { message: name }).toBe(true);
  }
  // The four words stand side by side only if each editor went on exactly where the one before it
  // stopped, as there was no click in between.
  await rest("one two three four");
  await row("Short 1").first().click();
  // The row was found by a part of its name, so the title tells whether the right note is open,
  // and that "Long" has been left.
  await expect.poll(() => title.inputValue()).toBe("Short 1");
  await addNote(app, "Above all", "new");
  await row("Long").click();
  await expect.poll(() => heightOf("one two three four")).toBe(height);

  // With more than thirty notes in the tree, the new one has to be brought into sight.
  await notes.getByRole("button", { name: "＋ Note" }).click();
  await expect.poll(() => isInSight("Untitled note")).toBe(true);
});

test("in large text, too, a note stands where one left it, and a table's menu above the table", async () => {
  const { app } = shared;
  const { notes, row, title, text } = await openNotes(app);
  const lines = Array.from({ length: 60 }, (_, index) => `Line ${index}`).join("\n\n");
  await addNote(app, "Tall", `${lines}\n\n| a |\n| - |\n| b |\n\n${lines}\n`);
  await addNote(app, "Other", "short");
  await app.page.evaluate(() => assistant.setZoomFactor(1.4));

  await row("Tall").click();
  const table = text.locator("table");
  await table.getByText("b").click();
  // Taken after the click, which may have scrolled the note. This is the place to which the note
  // has to return.
  const place = (await table.boundingBox())!;
  const menu = (await notes.locator(".zuravu-pm-tablemenu").boundingBox())!;
  expect(menu.y + menu.height).toBeLessThanOrEqual(place.y);
  await row("Other").click();
  await expect.poll(() => title.inputValue()).toBe("Other");
  await row("Tall").click();
  // Allows less than 2 pixels of difference, since places in enlarged text needn't fall on whole
  // pixels.
  await expect.poll(async () => Math.abs((await table.boundingBox())!.y - place.y)).toBeLessThan(2);
});

test("what is drawn at the top of a note stays as it is, and enter in the title leads below it", async () => {
  const { app } = shared;
  const { row, title, text } = await openNotes(app);
  const diagram = "```mermaid\ngraph TD; A --> B\n```\n\n";
  await addNote(app, "Drawn", `${diagram}end\n`);
  await row("Drawn").click();
  await text.locator("div.mermaid").waitFor();
  // Opening a note that begins with a diagram must not open the diagram's source as well.
  expect(await text.locator(".zuravu-pm-source").isVisible()).toBe(false);
  await title.press("Enter");
  await app.page.keyboard.type("The ");
  // Enter skips the diagram and puts the caret in front of "end", so the words join to "The end".
  await expect.poll(() => storedBody(app, "Drawn")).toBe(`${diagram}The end\n`);

  const box = "<div>box</div>\n";
  await addNote(app, "Boxed", box);
  await row("Boxed").click();
  await text.getByText("box").waitFor();
  await title.press("Enter");
  await app.page.keyboard.type("new");
  // Below the box there is no line to go to, so one is made, and the box itself stays untouched.
  await expect.poll(() => storedBody(app, "Boxed")).toBe(`${box}\nnew\n`);
});

test("the assistant edits the open note while its user types", async () => {
  // The update comes 700 ms after the request, while the words are still being typed: they take
  // 230 keys at 15 ms each, about 3.5 seconds.
  const model = await startModelServer({
    replies: [
      {
        when: "Add the hotel",
        calls: [{ name: "note_update", arguments: { title: "Plan", append: "Hotel booked." } }],
        delayMs: 700,
      },
      { text: "Added." },
    ],
  });
  const { app } = shared;
  await useModel(app, model);
  await addNote(app, "Plan", "First line\n\nLast line");
  const { text } = await openNotes(app);

  const composer = app.page.getByRole("textbox", { name: "Message the assistant" });
  await composer.fill("Add the hotel");
  await composer.press("Enter");
  // One pixel from the left edge the caret lands in front of "First", so the words must end up
  // there in one piece.
  await text.getByText("First line").click({ position: { x: 1, y: 8 } });
  const words = Array.from({ length: 60 }, (_, index) => `w${index}`);
  await app.page.keyboard.type(words.join(" ") + " ", { delay: 15 });

  await text.getByText("Hotel booked.").waitFor();
  await expect.poll(() => storedBody(app, "Plan")).toMatch(/w59 First line\n\nLast line/);
  const stored = (await storedBody(app, "Plan")) ?? "";
  expect(stored).toContain(words.join(" "));
  expect(stored).toContain("Hotel booked.");
  await model.close();
});

test("every letter stays in its place while others change the note above, below and beside it", async () => {
  const { app } = shared;
  const { row, text, source, mode } = await openNotes(app);
  const tasks = Array.from({ length: 9 }, (_, index) => `- [ ] task ${index}`);

  // Both editors take in changes from outside in their own way, so each gets a note and the whole
  // course of events.
  for (const [editor, name] of [
    [text, "Live"],
    [source, "Source"],
  ] as const) {
    await addNote(app, `Tasks ${name}`, `# Today\n\n${tasks.join("\n")}\n\nThe end.\n`);
    await row(`Tasks ${name}`).click();
    await mode(name);
    await editor.getByText("task 4").click();
    await app.page.waitForTimeout(250);
    await app.page.keyboard.press("End");

    // Not awaited here, so that the changes and the typing run side by side. The nine pauses add
    // up to 4,230 ms, the 270 keys to about 4,860 ms.
    const writing = app.page.evaluate(async (title) => {
      for (let round = 0; round < 9; round++) {
        await new Promise((resolve) => setTimeout(resolve, 350 + 90 * (round % 4)));
        const note = (await assistant.docsList({ type: "note", title }))[0]!;
        // Each round ticks one task from above and one from below. In round 4 both are task 4, the
        // very line that is being written in, and after it none is left to tick.
        const body = note.body
          .replace(`[ ] task ${round}`, `[x] task ${round}`)
          .replace(`[ ] task ${8 - round}`, `[x] task ${8 - round}`)
          .replace("# Today", `# Today ${round}`)
          .replace("The end.", `New ${round}.\n\nThe end.`);
        // Names the text that the change started from. The words typed since then are missing in
        // the new body, and must not be taken for deleted.
        await assistant.docsUpdate(note.id, { body, baseBody: note.body });
      }
    }, `Tasks ${name}`);
    const words = Array.from({ length: 70 }, (_, index) => ` w${index}`).join("");
    await app.page.keyboard.type(words, { delay: 18 });
    await writing;
    await app.page.keyboard.type(" done");

    // The 4 occurs in one task only, so the typed words are expected there and nowhere else.
    const done = tasks.map((task) => task.replace("[ ]", "[x]").replace("4", `4${words} done`));
    // Each "New" goes directly in front of the end, so these count up. Each number goes directly
    // behind "Today", so the heading counts down.
    const added = Array.from({ length: 9 }, (_, round) => `New ${round}.\n\n`).join("");
    await expect
      .poll(() => storedBody(app, `Tasks ${name}`))
      .toBe(`# Today 8 7 6 5 4 3 2 1 0\n\n${done.join("\n")}\n\n${added}The end.\n`);
  }
});

test("words typed for a note that is still being opened go into it", async () => {
  const { app } = shared;
  for (const title of ["Live", "Source", "Left", "First"]) await addNote(app, title, "words");
  const { row, text, mode } = await openNotes(app);
  // Measured while an editor is there. Later the press has to land before the asked note has one
  // of its own.
  const box = (await text.boundingBox())!;
  const writeAhead = async (title: string, next?: string) => {
    // Stops the host but not the page, so the note can't be read while the keys arrive. The
    // finally lets the host go on even after a failure, or everything after it would hang.
    app.process.kill("SIGSTOP");
    try {
      await row(title).click();
      await app.page.mouse.click(box.x + 200, box.y + 200);
      await app.page.keyboard.type(" typed ");
      if (next) await row(next).click();
    } finally {
      app.process.kill("SIGCONT");
    }
  };

  for (const name of ["Live", "Source"]) {
    await mode(name);
    await writeAhead(name);
    // The region bears the name of the note once that is open. What is typed from here on must
    // follow the earlier words.
    await app.page.getByRole("region", { name }).waitFor();
    await app.page.keyboard.type("on");
    await expect.poll(() => storedBody(app, name)).toBe("words typed on");
  }

  await writeAhead("Left", "First");
  // The note was left before it was ever shown. Its words are added as a paragraph of their own,
  // spaces included, and none go to "First".
  await expect.poll(() => storedBody(app, "Left")).toBe("words\n\n typed ");
  expect(await storedBody(app, "First")).toBe("words");
});

test("a hostile note runs nothing, sends nothing and leaves the application where it is", async () => {
  const { app } = shared;
  // Whatever is obeyed here leaves a trace: the title turns to "hit", the address changes, or a
  // layer covers the window.
  const body = `[relative](/gone) [script](javascript:document.title='hit')

<a href="/gone" target="_self">self</a> <a href="https://velmora/gone">own</a>

<script>document.title='hit'</script><img src="x" onerror="document.title='hit'">

<svg onload="document.title='hit'"><a href="/gone"><text y="20">drawn</text></a></svg>

<form action="/gone"><button>Send</button></form><iframe src="/"></iframe>
<div class="dialog-scrim">cover</div>

\`\`\`mermaid
flowchart LR
  A[<img src=x onerror="document.title='hit'">] --> B
  click B "/gone" _self
  click A call alert()
\`\`\`
`;
  await addNote(app, "Gift", body);
  const { notes, mode } = await openNotes(app);
  const address = app.page.url();
  const opened = app.openedLinks();
  for (const name of ["Live", "Split"]) {
    await mode(name);
    const shown = notes.locator(".zuravu");
    // The diagram brings links of its own, so they have to be drawn before the links are
    // collected.
    await shown.locator(".mermaid svg").waitFor();
    // Forced clicks skip the checks for a covered or moving target, and one that can't land is
    // ignored, as only the consequences count.
    for (const link of await shown.locator("a, svg a, .dialog-scrim").all()) {
      await link.click({ force: true, noWaitAfter: true }).catch(() => {});
    }
    expect(await shown.locator("script, form, iframe, button:text('Send')").count()).toBe(0);
    await app.screenshot(`notes-hostile-${name}`);
    // The layer over the note doesn't cover anything else.
    await mode("Source");
  }
  expect(app.page.url()).toBe(address);
  expect(await app.page.title()).not.toBe("hit");
  expect(app.openedLinks()).toEqual(opened);
});

test("what is typed right after asking for a note goes into it, however long the host takes", async () => {
  const { app } = shared;
  await addNote(app, "Old", "as it was");
  const folder = await app.page.evaluate(() =>
    assistant.notesCreate({ type: "folder", title: "Travel" }, null),
  );
  const { notes, row, text } = await openNotes(app);
  await text.getByText("as it was").waitFor();

  const button = notes.getByRole("button", { name: "＋ Note" });
  // Each key is also the title that gets typed. The empty folder comes before the menu, since its
  // "Add a note" row needs "Travel" to have no note yet.
  const ways = {
    "By click": () => button.click(),
    "By double click": () => button.dblclick({ delay: 30 }),
    "In an empty folder": () => row("Add a note").dblclick({ delay: 30 }),
    "By menu": async () => {
      await row("Travel").click({ button: "right" });
      await app.page.getByRole("menuitem", { name: "New note" }).click();
    },
  };
  for (const [name, ask] of Object.entries(ways)) {
    app.process.kill("SIGSTOP");
    try {
      await ask();
      // The first line has to go into the title, and Enter has to lead on to the text, all before
      // the host has answered.
      await app.page.keyboard.type(`${name}\nmilk and eggs`);
    } finally {
      app.process.kill("SIGCONT");
    }
    await expect.poll(() => storedBody(app, name), { message: name }).toMatch(/^milk and eggs\n?$/);
  }
  const stored = await app.page.evaluate(() => assistant.docsList({ type: "note" }));
  // "Old" and one note for each of the four ways: a double click must not make two. The folder
  // isn't of this type and doesn't count.
  expect(stored).toHaveLength(5);
  expect(stored.find(({ title }) => title === "By menu")?.data.parentId).toBe(folder.id);
  expect(await storedBody(app, "Old")).toBe("as it was");
});
