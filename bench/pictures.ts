// Measures how long other requests of the window wait while somebody types beside a large picture,
// compared with a note without one. Also measures this while a screenshot is pasted and another
// note is edited, compared with pasting a word. The source editor doesn't accept pictures as files.

import type { Page } from "playwright-core";
import type { AssistantBridge } from "../bridge/api.ts";
import { openApplication, startServer, waitFor } from "../tests/e2e/application.ts";
import { compare, startAsking, type Measured } from "./measure.ts";

declare const assistant: AssistantBridge;

const PICTURE_LETTERS = 5_000_000;
/** The width of a picture of random dots, which gives a file of 5 MB. */
const SCREENSHOT_SIDE = 1210;

export default async function measurePictures(): Promise<Measured[]> {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  await app.page.evaluate(makeNotes, PICTURE_LETTERS);
  const words = await compare(
    { name: "waiting for words beside a picture, of 50 ms more", rounds: 15, aim: 1 },
    () => app.page.evaluate(waitBeside, "plain"),
    () => app.page.evaluate(waitBeside, "picture"),
  );
  await app.page.getByRole("button", { name: "Notes", exact: true }).click();
  const pastes = await compare(
    { name: "waiting for a pasted screenshot, of 50 ms more", rounds: 5, aim: 1 },
    (round) => waitForPaste(app.page, `word ${round}`, 0),
    // Each screenshot has a different size.
    (round) => waitForPaste(app.page, `file ${round}`, SCREENSHOT_SIDE + round),
  );
  return [words, pastes].map((row) => ({ ...row, floorMs: row.floorMs + 50 }));
}

async function makeNotes(letters: number): Promise<void> {
  const picture = `![](data:image/png;base64,${"iVBORw0K".repeat(letters / 8)})`;
  for (const [id, body] of Object.entries({ plain: "", picture })) {
    await assistant.docsCreate({ id, type: "note", title: id, body });
  }
}

/**
 * The longest time that another request takes between a save and the moment when the screen has
 * read the note again.
 */
async function waitBeside(id: string): Promise<number> {
  const [note] = await assistant.docsList({ ids: [id] });
  const baseBody = note!.body;
  let waitedMs = 0;
  let isSaved = false;
  const saved = assistant
    .docsUpdate(id, { body: `${baseBody} word`, baseBody })
    .then(() => assistant.docsList({ ids: [id] }))
    .finally(() => (isSaved = true));
  while (!isSaved) {
    const from = performance.now();
    await assistant.workspaceState();
    waitedMs = Math.max(waitedMs, performance.now() - from);
  }
  await saved;
  return waitedMs;
}

/**
 * The longest time that another request takes between pasting and the moment when both notes are
 * stored.
 */
async function waitForPaste(page: Page, id: string, side: number): Promise<number> {
  const otherId = `after ${id}`;
  await page.evaluate(
    async (ids) => {
      for (const id of ids) await assistant.docsCreate({ id, type: "note", title: id, body: "" });
    },
    [id, otherId],
  );
  const open = async (name: string) => {
    await page.getByRole("treeitem").getByText(name, { exact: true }).click();
    await page
      .getByRole("region", { name, exact: true })
      .getByLabel("Note text", { exact: true })
      .click();
  };
  await open(id);
  await page.evaluate(copy, side);
  const stop = await page.evaluateHandle(startAsking);
  await page.keyboard.press("ControlOrMeta+v");
  await open(otherId);
  await page.keyboard.type("words");
  await waitFor(() =>
    page.evaluate(
      async ([id, otherId, least]) => {
        const [other] = await assistant.docsList({ ids: [otherId] });
        if (other!.body.trim() !== "words") return undefined;
        const [pasted] = await assistant.docsList({ ids: [id] });
        return pasted!.body.length >= least || undefined;
      },
      [id, otherId, side * side + 1] as const,
    ),
  );
  return stop.evaluate((stop) => stop());
}

/** Copies a picture to the clipboard; with a size of 0, a word. */
async function copy(side: number): Promise<void> {
  if (!side) return navigator.clipboard.writeText("word");
  const noise = new ImageData(side, side);
  noise.data.forEach((_, at) => (noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 256));
  const canvas = new OffscreenCanvas(side, side);
  canvas.getContext("2d")!.putImageData(noise, 0, 0);
  await navigator.clipboard.write([
    new ClipboardItem({ "image/png": await canvas.convertToBlob() }),
  ]);
}
