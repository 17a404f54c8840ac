// Uses the notebook as people do: sorting notes, writing in every editor, and never losing a word,
// whoever else writes and however the window closes.

import { expect, onTestFinished, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { openVirtualDisplay } from "../stand-ins/display.ts";
import { startModelServer } from "../stand-ins/model-server.ts";
import { openApplication, startServer, type OpenApplication } from "./application.ts";

declare const assistant: AssistantBridge;

async function openNotes(app: OpenApplication) {
  await app.page.getByRole("button", { name: "Notes", exact: true }).click();
  const notes = app.page.getByRole("main", { name: "Notes" });
  return {
    notes,
    row: (name: string) => notes.getByRole("treeitem").filter({ hasText: name }),
    title: notes.getByRole("textbox", { name: "Title" }),
    text: notes.getByRole("textbox", { name: "Note text" }),
    source: notes.getByRole("textbox", { name: "Note source" }),
    mode: (name: string) => notes.getByRole("radio", { name }).click(),
  };
}

const addNote = (app: OpenApplication, title: string, body: string) =>
  app.page.evaluate(([title, body]) => assistant.notesCreate({ type: "note", title, body }, null), [
    title,
    body,
  ] as const);

const storedBody = (app: OpenApplication, title: string) =>
  app.page.evaluate(
    async (title) => (await assistant.docsList({ type: "note", title }))[0]?.body,
    title,
  );

const outline = (app: OpenApplication) =>
  app.page.evaluate(() =>
    [...document.querySelectorAll('[role="treeitem"]')].map((row) => {
      const title = row.querySelector(".notebook-title")?.textContent;
      return `${"  ".repeat(Number(row.getAttribute("aria-level")) - 1)}${title}`;
    }),
  );

test("file notes in folders, write in both editors, and find it all after a restart", async () => {
  await using server = await startServer();
  const app = await openApplication({ environment: server.settings });
  await app.signIn();
  const { notes, row, title, text, source, mode } = await openNotes(app);

  // Until the new note is open, the title on the screen belongs to another note.
  const newNoteOpens = () => expect.poll(() => title.inputValue()).toBe("Untitled note");

  await notes.getByRole("button", { name: "+ New note" }).click();
  await newNoteOpens();
  await title.fill("Trip to Lyon");
  await text.click();
  await app.page.keyboard.type("# Packing\nbring the **charger** and");
  await notes.getByRole("button", { name: "＋ Folder" }).click();
  await notes.getByPlaceholder("Folder name").fill("Travel");
  await app.page.keyboard.press("Enter");
  await row("Travel").waitFor();
  await notes.getByRole("button", { name: "＋ Note" }).click();
  await newNoteOpens();
  await title.fill("Museums");
  await row("Museums").waitFor();

  await row("Trip to Lyon").dragTo(row("Travel"));
  await expect.poll(() => outline(app)).toEqual(["Travel", "  Trip to Lyon", "Museums"]);
  await row("Museums").dragTo(row("Trip to Lyon"));
  await expect.poll(() => outline(app)).toEqual(["Travel", "  Museums", "  Trip to Lyon"]);

  const body = "* kept as *written*\n\n| a | b |\n|--|--|\n| 1 | 2 |\n";
  await addNote(app, "Exact", body);
  await row("Exact").click();
  await text.getByText("written").waitFor();
  await mode("Source");
  await source.getByText("* kept").waitFor();
  await mode("Live");
  await mode("Split");
  await app.screenshot("notes-split");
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
  await drawn.locator(".code").waitFor();
  await drawn.evaluate((page) => getSelection()!.selectAllChildren(page));
  await app.page.keyboard.press("Control+c");
  await mode("Live");
  await text.click();
  await app.page.keyboard.press("Control+a");
  await app.page.keyboard.press("Control+v");
  await mode("Source");
  await expect.poll(() => source.innerText()).toBe(written);
  await app.close();

  await using again = await openApplication({
    profile: app.profile,
    environment: server.settings,
  });
  const reopened = await openNotes(again);
  await reopened.row("Trip to Lyon").click();
  await reopened.text.getByRole("heading", { name: "Packing" }).waitFor();
  expect(await storedBody(again, "Trip to Lyon")).toBe(
    "# Packing\n\nbring the **charger** and\n\na [[Museums]] list",
  );
});

test("one goes on where one was after a change of editor or note, and sees it in the notebook", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const line = "Words that *fill* a [line](https://x.org/a) or more of them. ".repeat(3);
  const long = Array.from({ length: 400 }, (_, index) => `${index} ${line.trim()}`).join("\n\n");
  await addNote(app, "Long", long);
  for (let index = 0; index < 30; index++) await addNote(app, `Short ${index}`, "short");
  const { notes, row, title, text, mode } = await openNotes(app);
  const isInSight = async (words: string) => {
    const found = await notes.getByText(words).last().boundingBox();
    return !!found && found.y > 140 && found.y + found.height < 840;
  };

  await row("Long").click();
  await text.getByText("155 Words").click();
  await app.page.keyboard.press("End");
  await app.page.keyboard.type(" one");
  for (const [name, word] of Object.entries({ Source: "two", Split: "three", Live: "four" })) {
    await mode(name);
    const isWriting = () => app.page.evaluate("document.activeElement.isContentEditable");
    await expect.poll(isWriting).toBe(true);
    await app.page.keyboard.type(` ${word}`);
    await expect.poll(() => isInSight(word)).toBe(true);
  }
  const heightOf = async (words: string) =>
    Math.round((await text.getByText(words).boundingBox())?.y ?? 0);
  const height = await heightOf("one two three four");
  await row("Short 1").first().click();
  await expect.poll(() => title.inputValue()).toBe("Short 1");
  await addNote(app, "Above all", "new");
  await row("Long").click();
  await expect.poll(() => heightOf("one two three four")).toBe(height);

  await notes.getByRole("button", { name: "＋ Note" }).click();
  await expect.poll(() => isInSight("Untitled note")).toBe(true);
});

test("the assistant edits the open note while its user types", async () => {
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
  await using server = await startServer({
    ACCOUNT_SERVER_MODEL_URL: model.url,
    ACCOUNT_SERVER_MODEL: "stand-in",
  });
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  await addNote(app, "Plan", "First line\n\nLast line");
  const { text } = await openNotes(app);

  const composer = app.page.getByRole("textbox", { name: "Message the assistant" });
  await composer.fill("Add the hotel");
  await composer.press("Enter");
  await text.getByText("First line").click({ position: { x: 1, y: 8 } });
  const words = Array.from({ length: 60 }, (_, index) => `w${index}`);
  await app.page.keyboard.type(words.join(" ") + " ", { delay: 15 });

  await text.getByText("Hotel booked.").waitFor();
  await expect
    .poll(() => storedBody(app, "Plan"), { timeout: 8000 })
    .toMatch(/w59 First line\n\nLast line/);
  const stored = (await storedBody(app, "Plan")) ?? "";
  expect(stored).toContain(words.join(" "));
  expect(stored).toContain("Hotel booked.");
  await model.close();
});

test("every letter stays in its place while others change the note above, below and beside it", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const { row, text, source, mode } = await openNotes(app);
  const tasks = Array.from({ length: 9 }, (_, index) => `- [ ] task ${index}`);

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

    const writing = app.page.evaluate(async (title) => {
      for (let round = 0; round < 9; round++) {
        await new Promise((resolve) => setTimeout(resolve, 350 + 90 * (round % 4)));
        const note = (await assistant.docsList({ type: "note", title }))[0]!;
        const body = note.body
          .replace(`[ ] task ${round}`, `[x] task ${round}`)
          .replace(`[ ] task ${8 - round}`, `[x] task ${8 - round}`)
          .replace("# Today", `# Today ${round}`)
          .replace("The end.", `New ${round}.\n\nThe end.`);
        await assistant.docsUpdate(note.id, { body, baseBody: note.body });
      }
    }, `Tasks ${name}`);
    const words = Array.from({ length: 70 }, (_, index) => ` w${index}`).join("");
    await app.page.keyboard.type(words, { delay: 18 });
    await writing;
    await app.page.keyboard.type(" done");

    const done = tasks.map((task) => task.replace("[ ]", "[x]").replace("4", `4${words} done`));
    const added = Array.from({ length: 9 }, (_, round) => `New ${round}.\n\n`).join("");
    await expect
      .poll(() => storedBody(app, `Tasks ${name}`))
      .toBe(`# Today 8 7 6 5 4 3 2 1 0\n\n${done.join("\n")}\n\n${added}The end.\n`);
  }
});

const endings = [
  {
    name: "another panel is shown",
    end: async (app: OpenApplication) => {
      await app.page.getByRole("button", { name: "Home", exact: true }).click();
      await expect.poll(() => storedBody(app, "Draft")).toContain("last word");
      await app.close();
    },
  },
  {
    name: "the window is closed",
    end: (app: OpenApplication) => app.page.close({ runBeforeUnload: true }),
  },
  {
    name: "the application quits",
    end: (app: OpenApplication) => app.close(),
  },
  {
    name: "the application is killed a second later",
    end: async (app: OpenApplication) => {
      await app.page.waitForTimeout(1500);
      app.process.kill("SIGKILL");
    },
  },
];

for (const { name, end } of endings) {
  test(`what was just typed is kept when ${name}`, async () => {
    await using server = await startServer();
    const app = await openApplication({ environment: server.settings });
    await app.signIn();
    await addNote(app, "Draft", "");
    const { text } = await openNotes(app);
    await text.click();
    await app.page.keyboard.type("my last word");
    await end(app);
    await app.exited;

    await using again = await openApplication({
      profile: app.profile,
      environment: server.settings,
    });
    await again.page.getByText("Draft").first().waitFor();
    expect(await storedBody(again, "Draft")).toContain("my last word");
  });
}

test("a large picture is shown, saved, copied into another note and there after a restart", async () => {
  await using server = await startServer();
  const app = await openApplication({ environment: server.settings });
  await app.signIn();
  for (const title of ["Copy", "Photo"]) await addNote(app, title, "words");
  const { row, text, source, mode } = await openNotes(app);
  const picture = ({ page }: OpenApplication) =>
    expect.poll(() =>
      page
        .getByAltText("dots")
        .evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth)),
    );

  await row("Photo").click();
  await text.click();
  await app.page.keyboard.press("Control+End");
  const address = await app.page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 900, height: 700 });
    const brush = canvas.getContext("2d")!;
    const dots = brush.createImageData(900, 700);
    for (let at = 0; at < dots.data.length; at++) dots.data[at] = Math.random() * 256;
    brush.putImageData(dots, 0, 0);
    const address = canvas.toDataURL();
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/html", `<p><img src="${address}" alt="dots"></p>`);
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
    return address;
  });
  await picture(app).toEqual([900]);
  const isSaved = (title: string) =>
    expect.poll(async () => (await storedBody(app, title))?.includes(`![dots](${address})`));
  await isSaved("Photo").toBe(true);

  // The picture's address would be a line of millions of letters.
  await text.getByAltText("dots").click();
  await expect.poll(() => app.page.locator(".ProseMirror-selectednode").count()).toBe(1);
  expect(await app.page.getByLabel("Address").isVisible()).toBe(false);

  // Each editor copies in its own way, and on the formatted page the browser does.
  const copied = () =>
    app.page.evaluate(() => {
      const clipboardData = new DataTransfer();
      document.activeElement!.dispatchEvent(
        new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }),
      );
      return ["text/plain", "text/html"].map((type) => clipboardData.getData(type));
    });
  await app.page.keyboard.press("Control+A");
  const ofPage = await copied();
  expect(ofPage.map((copy) => copy.split(address).length)).toEqual([2, 2]);
  await mode("Split");
  await source.click();
  await app.page.keyboard.press("Control+A");
  expect((await copied())[0]).toContain(`![dots](${address})`);
  await picture(app).toEqual([900]);
  await app.page.evaluate(() => {
    getSelection()!.selectAllChildren(document.querySelector(".note-preview")!);
    document.querySelector<HTMLElement>(".note-preview")!.tabIndex = 0;
    document.querySelector<HTMLElement>(".note-preview")!.focus();
  });
  expect((await copied())[1]).toContain(address);

  await row("Copy").click();
  await source.click();
  await app.page.keyboard.press("Control+End");
  await app.page.evaluate((words) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", words!);
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
  }, ofPage[0]);
  await picture(app).toEqual([900]);
  await isSaved("Copy").toBe(true);
  await app.close();

  await using again = await openApplication({
    profile: app.profile,
    environment: server.settings,
  });
  await openNotes(again);
  await picture(again).toEqual([900]);
});

test("a pasted screenshot can be undone, and stays in a note that is left at once", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  for (const title of ["Other", "Shot"]) await addNote(app, title, "words");
  const { row, text } = await openNotes(app);
  const address = await app.page.evaluate(() => document.createElement("canvas").toDataURL());
  const paste = (next?: string) =>
    app.page.evaluate(
      ([address, next]) => {
        const bytes = Uint8Array.from(atob(address.split(",")[1]!), (one) => one.charCodeAt(0));
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File([bytes], "image.png", { type: "image/png" }));
        document.activeElement!.dispatchEvent(
          new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
        );
        const rows = [...document.querySelectorAll<HTMLElement>(".notebook-title")];
        rows.find(({ textContent }) => textContent === next)?.click();
      },
      [address, next] as const,
    );
  const stored = expect.poll(() => storedBody(app, "Shot"));

  await row("Shot").click();
  await text.click();
  await paste();
  await stored.toBe(`words![](${address})`);
  const width = () =>
    text.locator("img[src]").evaluate((one: HTMLImageElement) => one.naturalWidth);
  await expect.poll(width).toBe(300);
  await app.page.keyboard.press("ControlOrMeta+z");
  await stored.toBe("words");

  await paste("Other");
  await stored.toBe(`words![](${address})`);
  expect(await storedBody(app, "Other")).toBe("words");

  // The shortcut pastes a picture without the browser, which would freeze the window. Text is left
  // to the browser.
  const copy = (type: string, content: string) =>
    app.page.evaluate(
      async ([type, content]) => {
        const bytes = Uint8Array.from(atob(content), (one) => one.charCodeAt(0));
        const isTold = new Promise((resolve) =>
          navigator.clipboard.addEventListener("clipboardchange", resolve),
        );
        await navigator.clipboard.write([
          new ClipboardItem({ [type]: new Blob([bytes], { type }) }),
        ]);
        await isTold;
      },
      [type, content] as const,
    );
  const copyAndPaste = async (type: string, content: string) => {
    await copy(type, content);
    await app.page.keyboard.press("ControlOrMeta+v");
  };
  const pastes = await app.page.evaluateHandle(() => {
    const types: string[] = [];
    addEventListener("paste", ({ clipboardData }) => types.push(...clipboardData!.types), true);
    return types;
  });
  await app.page
    .getByRole("region", { name: "Other", exact: true })
    .getByLabel("Note text")
    .click();
  await copyAndPaste("image/png", address.split(",")[1]!);
  await expect.poll(width).toBe(300);
  await copyAndPaste("text/plain", btoa("more"));
  await expect
    .poll(() => storedBody(app, "Other"))
    .toMatch(/^words!\[\]\(data:image\/png;base64,iVBOR[\w+/=]+\)more$/);
  expect(await pastes.jsonValue()).toEqual(["text/plain"]);

  // The same is true for text that was cut a moment ago, even if the busy page doesn't know of it
  // yet.
  await copy("image/png", address.split(",")[1]!);
  const isLeftToBrowser = await app.page.evaluate(() => {
    document.body.dispatchEvent(new ClipboardEvent("cut"));
    const modifier = navigator.platform.startsWith("Mac") ? "metaKey" : "ctrlKey";
    const keys = new KeyboardEvent("keydown", { key: "v", [modifier]: true, cancelable: true });
    return document.activeElement!.dispatchEvent(keys);
  });
  expect(isLeftToBrowser).toBe(true);
});

test("words typed for a note that is still being opened go into it", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  for (const title of ["Live", "Source", "Left", "First"]) await addNote(app, title, "words");
  const { row, text, mode } = await openNotes(app);
  const box = (await text.boundingBox())!;
  const writeAhead = async (title: string, next?: string) => {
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
    await app.page.getByRole("region", { name }).waitFor();
    await app.page.keyboard.type("on");
    await expect.poll(() => storedBody(app, name)).toBe("words typed on");
  }

  await writeAhead("Left", "First");
  await expect.poll(() => storedBody(app, "Left")).toBe("words\n\n typed ");
  expect(await storedBody(app, "First")).toBe("words");
});

test("a picture stays whole when the line above it is cut, and when it is cut into another note", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const photo = `*Our* photo ![dots](data:image/png;base64,${"x1Y/".repeat(500)})`;
  await addNote(app, "Album", "");
  await addNote(app, "Trip", `Old words\n${photo}`);
  const { row, text, source, mode } = await openNotes(app);
  const isStored = (title: string, body: string) =>
    expect.poll(async () => (await storedBody(app, title))?.trim()).toBe(body);

  await row("Trip").click();
  await mode("Source");
  await source.press("Control+Home");
  await source.press("Control+X");
  await isStored("Trip", photo);

  await mode("Live");
  await text.press("Control+Home");
  await text.press("Control+Shift+End");
  await text.press("Control+X");
  await isStored("Trip", "");
  await row("Album").click();
  await text.press("Control+V");
  await isStored("Album", photo);
});

test.runIf(process.platform === "linux")(
  "a picture that was only selected in its source is whole where the middle button puts it",
  async () => {
    const display = await openVirtualDisplay();
    onTestFinished(display.stop);
    await using server = await startServer();
    const environment = { ...server.settings, DISPLAY: display.name };
    await using app = await openApplication({ environment });
    await app.signIn();
    const photo = `![dots](data:image/png;base64,${"x1Y/".repeat(500)})`;
    for (const title of ["Live", "Source"]) await addNote(app, title, "words");
    await addNote(app, "Trip", `${photo}\n\n\`\`\`\n${photo}\n\`\`\``);
    const { row, text, source, mode } = await openNotes(app);

    await row("Trip").click();
    // What is shown there is also text.
    await text.locator(".zuravu-pm-shown", { hasText: /^text!\[dots\]\([!-~]+\)$/ }).waitFor();
    await mode("Source");
    await source.locator(".cm-line").first().click({ clickCount: 3 });
    for (const name of ["Source", "Live"]) {
      await row(name).click();
      await mode(name);
      await (name === "Live" ? text : source).getByText("words").click({ button: "middle" });
      await expect.poll(() => storedBody(app, name)).toContain(photo);
    }
  },
);

test.runIf(process.platform === "linux" && !process.env.WAYLAND_DISPLAY)(
  "a copied picture is pasted whole, small or large, by either key",
  async () => {
    const display = await openVirtualDisplay();
    onTestFinished(display.stop);
    await using server = await startServer();
    const environment = { ...server.settings, DISPLAY: display.name };
    await using app = await openApplication({ environment });
    await app.signIn();
    const sides = { Small: 20, Large: 700 };
    for (const title of Object.keys(sides)) await addNote(app, title, "");
    const { row } = await openNotes(app);

    for (const [title, side] of Object.entries(sides)) {
      await row(title).click();
      await app.page.getByRole("region", { name: title }).getByLabel("Note text").click();
      const copied = await app.page.evaluate(async (side) => {
        const noise = new ImageData(side, side);
        noise.data.forEach((_, at) => (noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256));
        const canvas = new OffscreenCanvas(side, side);
        canvas.getContext("2d")!.putImageData(noise, 0, 0);
        const { clipboard } = navigator;
        const isTold = new Promise((told) => clipboard.addEventListener("clipboardchange", told));
        await clipboard.write([new ClipboardItem({ "image/png": await canvas.convertToBlob() })]);
        await isTold;
        const [copy] = await clipboard.read();
        const reader = new FileReader();
        reader.readAsDataURL(await copy!.getType("image/png"));
        await new Promise((read) => (reader.onload = read));
        return reader.result as string;
      }, side);
      await app.page.keyboard.press(title === "Small" ? "Shift+Insert" : "Control+v");
      const isWhole = async () => (await storedBody(app, title)) === `![](${copied})\n`;
      await expect.poll(isWhole).toBe(true);
    }
  },
);

test("a hostile note runs nothing, sends nothing and leaves the application where it is", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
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
    await shown.locator(".mermaid svg").waitFor();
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
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  await addNote(app, "Old", "as it was");
  const folder = await app.page.evaluate(() =>
    assistant.notesCreate({ type: "folder", title: "Travel" }, null),
  );
  const { notes, row, text } = await openNotes(app);
  await text.getByText("as it was").waitFor();

  const button = notes.getByRole("button", { name: "＋ Note" });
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
      await app.page.keyboard.type(`${name}\nmilk and eggs`);
    } finally {
      app.process.kill("SIGCONT");
    }
    await expect.poll(() => storedBody(app, name), { message: name }).toMatch(/^milk and eggs\n?$/);
  }
  const stored = await app.page.evaluate(() => assistant.docsList({ type: "note" }));
  expect(stored).toHaveLength(5);
  expect(stored.find(({ title }) => title === "By menu")?.data.parentId).toBe(folder.id);
  expect(await storedBody(app, "Old")).toBe("as it was");
});
