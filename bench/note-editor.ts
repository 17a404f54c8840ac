// Measures typing a letter in a note of 1 MB, from the key press until it is drawn, compared with
// the editor library alone on the same text.

import type { Page } from "playwright-core";
import { openPreview } from "../tests/preview/serve.ts";
import { median, type Measured } from "./measure.ts";

/**
 * Generates one long Markdown note, opens it in the preview page with the application's editor and
 * then with the bare one, and types the same sentence into each. The page itself records the time
 * of each key press, and the median counts. keystroke recognizes a finished note by its last
 * paragraph, so the generated text has to end with "The end."
 */
declare const noteEditor: { open: (text: string) => void; openBare: (text: string) => void };

const SIZE = 1_000_000;

export default async function measureNoteEditor(): Promise<Measured[]> {
  const text = aLongNote();
  await using preview = await openPreview("editor.html");
  const { page } = preview;
  await page.evaluate((note) => noteEditor.open(note), text);
  const ms = await keystroke(page);
  await page.evaluate((note) => noteEditor.openBare(note), text);
  const floorMs = await keystroke(page);
  return [{ name: "keystroke in a note of 1 MB", floorMs, ms, aim: 2 }];
}

async function keystroke(page: Page): Promise<number> {
  // The last paragraph shows that the whole note has been built, which may take up to two minutes.
  await page.waitForFunction(
    `document.querySelector(".ProseMirror")?.lastElementChild?.textContent === "The end."`,
    undefined,
    { timeout: 120_000 },
  );
  await page.locator(".ProseMirror > p").first().click();
  // The frame callback runs just before drawing and the timeout inside it after that, so the time
  // includes the drawing. Listening in the capture phase starts the clock before the editor
  // handles the key.
  await page.evaluate(`
    globalThis.strokes = [];
    addEventListener("keydown", () => {
      const pressed = performance.now();
      requestAnimationFrame(() => setTimeout(() => strokes.push(performance.now() - pressed)));
    }, true);
  `);
  for (const letter of "these words are typed one by one") {
    await page.keyboard.press(letter === " " ? "Space" : letter);
    // Leaves time for a stroke to be drawn, so that the next one doesn't wait behind it.
    await page.waitForTimeout(40);
  }
  return median(await page.evaluate<number[]>("strokes"));
}

/**
 * Adds days until the length reaches SIZE, counting 2 for the blank line that joins two parts.
 * Headings, links, lists and emphasis give the editor varied content.
 */
function aLongNote(): string {
  const parts: string[] = [];
  for (let length = 0, index = 1; length < SIZE; index++) {
    const part = [
      `## Day ${index}`,
      `We walked for **six hours** along the [river](https://example.com/${index}), and met nobody. `.repeat(
        5,
      ),
      "- [x] bread\n- [ ] water\n- a *new* map",
      `See [[Day ${index - 1}]] for the way up. `.repeat(12),
    ].join("\n\n");
    parts.push(part);
    length += part.length + 2;
  }
  return `${parts.join("\n\n")}\n\nThe end.\n`;
}
