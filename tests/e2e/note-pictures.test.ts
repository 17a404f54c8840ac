// Pictures in notes are pasted, copied and saved whole.

import { describe, expect, test } from "vitest";
import type { OpenApplication } from "./application.ts";
import { addNote, openNotes, storedBody } from "./notebook.ts";
import { oneApplication } from "./one-application.ts";

describe("in any window", () => {
  const shared = oneApplication();

  test("the page can ask the web for nothing, even if the host is busy or has ended", async () => {
    const { page } = shared.app;
    const blocked = await page.evaluate(async () => {
      // The listener is there before the picture is asked for, so the event can't be missed. If
      // the policy let the request pass, the promise would never settle and the test would run out
      // of time.
      const violation = new Promise<Event>((resolve) => {
        document.addEventListener("securitypolicyviolation", resolve, { once: true });
      });
      new Image().src = "https://pictures.invalid/cat.png";
      return (await violation).type;
    });
    expect(blocked).toBe("securitypolicyviolation");
  });

  test("a large picture is shown, saved, copied into another note and there after a restart", async () => {
    const { app } = shared;
    for (const title of ["Copy", "Photo"]) await addNote(app, title, "words");
    const { row, text, source, mode } = await openNotes(app);
    // Gives the real width of each picture with this name. [900] thus means exactly one picture,
    // fully decoded, as a broken one has the width 0.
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
      // Noise hardly gets smaller as a PNG. The raw pixels are 900 × 700 × 4, or 2,520,000 bytes,
      // and base64 adds a third to what is left of them.
      for (let at = 0; at < dots.data.length; at++) dots.data[at] = Math.random() * 256;
      brush.putImageData(dots, 0, 0);
      const address = canvas.toDataURL();
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/html", `<p><img src="${address}" alt="dots"></p>`);
      // The browser inserts nothing by itself for an event made by a script, so whatever arrives
      // was put there by the page's own handling.
      const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(paste);
      return address;
    });
    await picture(app).toEqual([900]);
    // Looks for the full address, so a shortened one fails. A note that isn't found gives
    // undefined, and the poll just tries again.
    const isSaved = (title: string) =>
      expect.poll(async () => (await storedBody(app, title))?.includes(`![dots](${address})`));
    await isSaved("Photo").toBe(true);

    // The picture's address would be a line of millions of letters.
    await text.getByAltText("dots").click();
    // Until the picture is selected, a hidden address field would prove nothing.
    await expect.poll(() => app.page.locator(".ProseMirror-selectednode").count()).toBe(1);
    expect(await app.page.getByLabel("Address").isVisible()).toBe(false);

    // Each editor copies in its own way, and on the formatted page the browser does.
    const copied = () =>
      app.page.evaluate(() => {
        // Starts empty and belongs to this event alone, so the real clipboard is neither read nor
        // changed.
        const clipboardData = new DataTransfer();
        document.activeElement!.dispatchEvent(
          new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }),
        );
        return ["text/plain", "text/html"].map((type) => clipboardData.getData(type));
      });
    await app.page.keyboard.press("Control+A");
    const ofPage = await copied();
    // Splitting at the address gives two pieces if it occurs once. Both the plain text and the
    // HTML must hold it once and whole.
    expect(ofPage.map((copy) => copy.split(address).length)).toEqual([2, 2]);
    await mode("Split");
    await source.click();
    await app.page.keyboard.press("Control+A");
    expect((await copied())[0]).toContain(`![dots](${address})`);
    await picture(app).toEqual([900]);
    await app.page.evaluate(() => {
      getSelection()!.selectAllChildren(document.querySelector(".note-preview")!);
      // An element that isn't a control takes the focus only with a tab index. Without the focus,
      // the copy event would go to whichever element had it before.
      document.querySelector<HTMLElement>(".note-preview")!.tabIndex = 0;
      document.querySelector<HTMLElement>(".note-preview")!.focus();
    });
    expect((await copied())[1]).toContain(address);

    await row("Copy").click();
    await source.click();
    await app.page.keyboard.press("Control+End");
    // Hands over the plain text that the formatted editor gave for its copy. Pasted into the
    // source of another note, it has to be complete markdown.
    await app.page.evaluate((words) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", words!);
      const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(paste);
    }, ofPage[0]);
    await picture(app).toEqual([900]);
    await isSaved("Copy").toBe(true);

    const again = await shared.restart();
    // No row is chosen after the restart, so the notebook itself has to open a note that shows the
    // picture. The old application's handles are of no use here.
    await openNotes(again);
    await picture(again).toEqual([900]);
  });

  test("a pasted screenshot can be undone, and stays in a note that is left at once", async () => {
    const { app } = shared;
    for (const title of ["Other", "Shot"]) await addNote(app, title, "words");
    const { row, text } = await openNotes(app);
    // A canvas without a size is 300 by 150 pixels, hence the width of 300 below.
    const address = await app.page.evaluate(() => document.createElement("canvas").toDataURL());
    const paste = (next?: string) =>
      app.page.evaluate(
        ([address, next]) => {
          // Only what follows the comma of the address is base64. Its letters are turned back into
          // bytes, as a screenshot arrives as a file and not as text.
          const bytes = Uint8Array.from(atob(address.split(",")[1]!), (one) => one.charCodeAt(0));
          const clipboardData = new DataTransfer();
          clipboardData.items.add(new File([bytes], "image.png", { type: "image/png" }));
          document.activeElement!.dispatchEvent(
            new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
          );
          const rows = [...document.querySelectorAll<HTMLElement>(".notebook-title")];
          // Pastes and leaves the note in the same step, with no moment between them in which the
          // picture could be read or saved. Without a next title no row matches, and nothing is
          // clicked.
          rows.find(({ textContent }) => textContent === next)?.click();
        },
        [address, next] as const,
      );
    // Can be used again and again, as each comparison starts to poll anew.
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
    // The picture was finished after the switch, and still belongs to the note in which it was
    // pasted.
    expect(await storedBody(app, "Other")).toBe("words");

    // The shortcut pastes a picture without the browser, which would freeze the window. Text is left
    // to the browser.
    const copy = (type: string, content: string) =>
      app.page.evaluate(
        async ([type, content]) => {
          const bytes = Uint8Array.from(atob(content), (one) => one.charCodeAt(0));
          // The page has to hear of the change before the shortcut is pressed. The listener comes
          // before the write, so that the event can't be missed.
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
    // The list stays in the page and goes on filling. The handle reads it at the end. Listening in
    // the capture phase sees an event before the editor could stop it.
    const pastes = await app.page.evaluateHandle(() => {
      const types: string[] = [];
      addEventListener("paste", ({ clipboardData }) => types.push(...clipboardData!.types), true);
      return types;
    });
    await app.page
      .getByRole("region", { name: "Other", exact: true })
      .getByLabel("Note text")
      .click();
    // The write takes base64 for either kind of content, which is why the word further down goes
    // through btoa.
    await copyAndPaste("image/png", address.split(",")[1]!);
    await expect.poll(width).toBe(300);
    await copyAndPaste("text/plain", btoa("more"));
    await expect
      .poll(() => storedBody(app, "Other"))
      .toMatch(/^words!\[\]\(data:image\/png;base64,iVBOR[\w+/=]+\)more$/);
    // One entry means that only the text came as a paste by the browser, and that the picture got
    // in without one.
    expect(await pastes.jsonValue()).toEqual(["text/plain"]);

    // The same is true for text that was cut a moment ago, even if the busy page doesn't know of it
    // yet.
    await copy("image/png", address.split(",")[1]!);
    // The cut and the key follow each other within one call, which leaves the page no time to be
    // told of the clipboard.
    const isLeftToBrowser = await app.page.evaluate(() => {
      document.body.dispatchEvent(new ClipboardEvent("cut"));
      const modifier = navigator.platform.startsWith("Mac") ? "metaKey" : "ctrlKey";
      const keys = new KeyboardEvent("keydown", { key: "v", [modifier]: true, cancelable: true });
      // Gives false if a listener prevented the default. The event has to be cancelable, or the
      // answer would be true in any case.
      return document.activeElement!.dispatchEvent(keys);
    });
    expect(isLeftToBrowser).toBe(true);
  });

  test("a picture stays whole when the line above it is cut, and when it is cut into another note", async () => {
    const { app } = shared;
    // The address has 2000 letters, long enough to be shown shortened, and comes in groups of four
    // as base64 does.
    const photo = `*Our* photo ![dots](data:image/png;base64,${"x1Y/".repeat(500)})`;
    await addNote(app, "Album", "");
    await addNote(app, "Trip", `Old words\n${photo}`);
    const { row, text, source, mode } = await openNotes(app);
    // Ignores blank lines at either end, which the editors may treat differently, but nothing
    // within the text.
    const isStored = (title: string, body: string) =>
      expect.poll(async () => (await storedBody(app, title))?.trim()).toBe(body);

    await row("Trip").click();
    await mode("Source");
    await source.press("Control+Home");
    // With nothing selected, the source editor cuts the whole line of the caret, "Old words". The
    // line with the picture then moves up and must keep its address.
    await source.press("Control+X");
    await isStored("Trip", photo);

    await mode("Live");
    await text.press("Control+Home");
    // Now the picture itself is in the selection, and its address has to survive the way through
    // the clipboard into "Album".
    await text.press("Control+Shift+End");
    await text.press("Control+X");
    await isStored("Trip", "");
    await row("Album").click();
    await text.press("Control+V");
    await isStored("Album", photo);
  });
});

describe("on a display with its own clipboard", () => {
  const shared = oneApplication({ hasDisplay: true });

  // On Linux, selecting text is enough for the middle button to paste it elsewhere, with no copy
  // in between.
  test.runIf(process.platform === "linux")(
    "a picture that was only selected in its source is whole where the middle button puts it",
    async () => {
      const { app } = shared;
      const photo = `![dots](data:image/png;base64,${"x1Y/".repeat(500)})`;
      for (const title of ["Live", "Source"]) await addNote(app, title, "words");
      // The same line is there twice, as a picture and as text in a code block.
      await addNote(app, "Trip", `${photo}\n\n\`\`\`\n${photo}\n\`\`\``);
      const { row, text, source, mode } = await openNotes(app);

      await row("Trip").click();
      // What is shown there is also text.
      await text.locator(".zuravu-pm-shown", { hasText: /^text!\[dots\]\([!-~]+\)$/ }).waitFor();
      await mode("Source");
      // Three clicks select the line with the picture. No copy key follows, so only the selection
      // can carry the address.
      await source.locator(".cm-line").first().click({ clickCount: 3 });
      // Each name stands for a note, for the mode it is shown in and for the editor that is
      // clicked.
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
      const { app } = shared;
      // The small picture has 20 × 20 × 4, or 1,600 bytes of pixels, the large one 1,960,000.
      const sides = { Small: 20, Large: 700 };
      for (const title of Object.keys(sides)) await addNote(app, title, "");
      const { row } = await openNotes(app);

      for (const [title, side] of Object.entries(sides)) {
        await row(title).click();
        await app.page.getByRole("region", { name: title }).getByLabel("Note text").click();
        const copied = await app.page.evaluate(async (side) => {
          const noise = new ImageData(side, side);
          noise.data.forEach(
            (_, at) => (noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256),
          );
          const canvas = new OffscreenCanvas(side, side);
          canvas.getContext("2d")!.putImageData(noise, 0, 0);
          const { clipboard } = navigator;
          const isTold = new Promise((told) => clipboard.addEventListener("clipboardchange", told));
          await clipboard.write([new ClipboardItem({ "image/png": await canvas.convertToBlob() })]);
          await isTold;
          // The expected address is made from what the clipboard returns, not from the canvas, as
          // a picture may be encoded anew on its way.
          const [copy] = await clipboard.read();
          const reader = new FileReader();
          reader.readAsDataURL(await copy!.getType("image/png"));
          // Reading ends in a later task, so it is early enough to set the handler now.
          await new Promise((read) => (reader.onload = read));
          return reader.result as string;
        }, side);
        await app.page.keyboard.press(title === "Small" ? "Shift+Insert" : "Control+v");
        // Compares the whole body of a note that was empty, so a second copy of the picture would
        // fail as well.
        const isWhole = async () => (await storedBody(app, title)) === `![](${copied})\n`;
        await expect.poll(isWhole).toBe(true);
      }
    },
  );
});
