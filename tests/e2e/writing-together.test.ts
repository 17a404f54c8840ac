// Two people write in one note at the same time, each in a window of their own.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { OpenApplication } from "./application.ts";
import { twoComputers } from "./one-application.ts";

declare const assistant: AssistantBridge;

/**
 * All three tests write in these two windows. Their notes have different titles, so that storedIn
 * and openIn find the right one.
 */
const computers = twoComputers();

const STOPS = ["Bakery", "Market", "Pharmacy", "Library", "Station"];
const TASKS = ["Milk", "Eggs", "Bread"];
/**
 * Numbers the stops by their place, so an added one moves all those after it: with one more behind
 * Bakery, Market goes from 2 to 3. Tasks are taken as they are, including any "- [ ] " in front.
 */
const noteWith = (tasks: string[], stops: string[]) =>
  [
    "# Saturday",
    "",
    ...tasks,
    "",
    ...stops.map((stop, at) => `${at + 1}. ${stop}`),
    "",
    "Back by noon.",
    "",
  ].join("\n");

/**
 * Reads what this window's own application has stored, not what its editor shows. The result is
 * undefined until the note has arrived, which lets callers poll for it.
 */
const storedIn = ({ page }: OpenApplication, title: string) =>
  page.evaluate(
    async (title) => (await assistant.docsList({ type: "note", title }))[0]?.body,
    title,
  );

/**
 * Returns once the last line of the note is on show, so that goTo can find the lines above it.
 */
async function openIn({ page }: OpenApplication, title: string, editor: string): Promise<void> {
  await page.getByRole("button", { name: "Notes", exact: true }).click();
  await page.getByRole("treeitem").filter({ hasText: title }).click();
  await page.getByRole("radio", { name: editor }).click();
  await page.getByRole("textbox", { name: TEXT_BOX }).getByText("Back by noon").waitFor();
}

/**
 * Fits the text box of either editor. It may stand below openIn because that function runs only
 * when a test calls it.
 */
const TEXT_BOX = /Note (?:text|source)/;

/** Moves the cursor to the end of the line with these words. */
async function goTo({ page }: OpenApplication, words: string): Promise<void> {
  await page.getByRole("textbox", { name: TEXT_BOX }).getByText(words).click();
  // End works from where the cursor is, so the click must have taken effect by then.
  await page.waitForTimeout(250);
  await page.keyboard.press("End");
}

/**
 * Gives "a0 a1 … a44", 169 characters, which take more than seven seconds at 45 ms each. As each
 * word is different, a lost or misplaced one can be told from the text.
 */
const wordsOf = (name: string) => Array.from({ length: 45 }, (_, at) => `${name}${at}`).join(" ");

test("two people type on while each other's words come in, and every letter is where it was meant", async () => {
  const { laptop, desktop } = computers;

  for (const [here, there] of [
    ["Live", "Live"],
    ["Source", "Source"],
    ["Live", "Source"],
  ] as const) {
    const title = `${here} and ${there}`;
    const body = noteWith(
      TASKS.map((task) => `- [ ] ${task}`),
      STOPS,
    );
    // evaluate passes on a single argument, hence the pair.
    await laptop.page.evaluate(
      ([title, body]) => assistant.notesCreate({ type: "note", title, body }, null),
      [title, body] as const,
    );
    // The desktop gets the note from the laptop. Before that, there is nothing to open there.
    await expect.poll(() => storedIn(desktop, title)).toBe(body);
    await openIn(laptop, title, here);
    await openIn(desktop, title, there);

    // Both add items to the numbered list and go on writing there, while the numbers below keep
    // changing.
    await goTo(laptop, "Bakery");
    await goTo(desktop, "Library");
    const [mine, theirs] = [wordsOf("a"), wordsOf("b")];
    const write = async ({ page }: OpenApplication, words: string) => {
      // The editor itself begins the new item and writes its number, so the typed words contain
      // none.
      await page.keyboard.press("Enter");
      await page.keyboard.type(words, { delay: 45 });
    };
    // Both type at the same time, so each one's letters arrive in the middle of the other's
    // typing.
    await Promise.all([write(laptop, mine), write(desktop, theirs)]);

    // Gives Bakery, mine, Market, Pharmacy, Library, theirs, Station. Mine becomes number 2, which
    // moves Library from 4 to 5 and makes theirs number 6.
    const stops = STOPS.flatMap((stop) => {
      if (stop === "Bakery") return [stop, mine];
      return stop === "Library" ? [stop, theirs] : [stop];
    });
    const expected = noteWith(
      TASKS.map((task) => `- [ ] ${task}`),
      stops,
    );
    for (const window of [laptop, desktop]) {
      await expect.poll(() => storedIn(window, title)).toBe(expected);
    }

    // Both go on typing wherever their cursors are now.
    await Promise.all([
      laptop.page.keyboard.type(" here", { delay: 45 }),
      desktop.page.keyboard.type(" there", { delay: 45 }),
    ]);
    // Holds only if each cursor has stayed at the end of its owner's words while the text around
    // it changed.
    const after = expected.replace(mine, `${mine} here`).replace(theirs, `${theirs} there`);
    for (const window of [laptop, desktop]) {
      await expect.poll(() => storedIn(window, title)).toBe(after);
    }
    await laptop.screenshot(`writing-together-${here}-${there}`);
  }
});

test("each takes back and brings back only their own words, and what a tool changed here", async () => {
  const { laptop, desktop } = computers;
  const windows = [laptop, desktop];

  for (const editor of ["Live", "Source"]) {
    const title = `Undo in ${editor}`;
    const body = noteWith(["Milk"], STOPS);
    await laptop.page.evaluate(
      ([title, body]) => assistant.notesCreate({ type: "note", title, body }, null),
      [title, body] as const,
    );
    await expect.poll(() => storedIn(desktop, title)).toBe(body);
    for (const window of windows) await openIn(window, title, editor);
    // Looks at the text on show in both windows. Runs of spaces count as one, but line breaks are
    // kept, so that "^" and "$" can hold the pattern to a single line. One space may be left at
    // its end.
    const shows = async (line: string) => {
      for (const { page } of windows) {
        const text = () => page.getByRole("textbox", { name: TEXT_BOX }).innerText();
        await expect
          .poll(async () => (await text()).replace(/[^\S\n]+/g, " "))
          .toMatch(new RegExp(`^${line} ?$`, "m"));
      }
    };

    await goTo(laptop, "Milk");
    await laptop.page.keyboard.type(" a1 a2", { delay: 30 });
    await shows("Milk a1 a2");
    await goTo(desktop, "Milk");
    // Three steps back from the end of "Milk a1 a2" lead to the place behind "a1", so the desktop
    // writes in the middle of the laptop's words.
    for (let step = 0; step < " a2".length; step++) await desktop.page.keyboard.press("ArrowLeft");
    await desktop.page.keyboard.type(" b1", { delay: 30 });
    await shows("Milk a1 b1 a2");

    for (const [{ page }, left] of [
      [laptop, "Milk b1"],
      [desktop, "Milk a1 a2"],
    ] as const) {
      // Three presses are enough for either person's words. Any press left over must not take back
      // the other's.
      for (let step = 0; step < 3; step++) await page.keyboard.press("Control+z");
      await shows(left);
      // The laptop's words have to return to both sides of "b1", not in one piece.
      for (let step = 0; step < 3; step++) await page.keyboard.press("Control+Shift+Z");
      await shows("Milk a1 b1 a2");
    }

    // Changes the note through the bridge, without the keyboard. The change is made on the laptop,
    // so the laptop's undo must cover it.
    await laptop.page.evaluate(async (title) => {
      const [note] = await assistant.docsList({ type: "note", title });
      await assistant.docsUpdate(note!.id, { body: note!.body.replace("Back by", "Home by") });
    }, title);
    await shows("Home by noon.");
    await laptop.page.keyboard.press("Control+z");
    await shows("Back by noon.");
    // The one undo may take back only the tool's change, and not the words typed before it.
    await shows("Milk a1 b1 a2");
  }
});

test("two who press Enter at one place and pause each write an item of their own", async () => {
  const { laptop, desktop } = computers;
  const windows = [laptop, desktop];

  for (const editor of ["Live", "Source"]) {
    const title = `Enter in ${editor}`;
    // Puts the items between Bakery and Market. With "" and "Bank" the list is Bakery, an empty
    // item, Bank, Market, numbered 1 to 4.
    const listWith = (...items: string[]) => noteWith(["Milk"], ["Bakery", ...items, "Market"]);
    const comesTo = async (body: string) => {
      // An empty item may be stored with or without the space behind its number. Cutting it from
      // both sides makes the two equal. The default covers a note that hasn't arrived yet.
      const trimmed = (text = "") => text.replace(/ +$/gm, "");
      for (const window of windows) {
        await expect.poll(async () => trimmed(await storedIn(window, title))).toBe(trimmed(body));
      }
    };
    await laptop.page.evaluate(
      ([title, body]) => assistant.notesCreate({ type: "note", title, body }, null),
      [title, listWith()] as const,
    );
    await comesTo(listWith());
    for (const window of windows) {
      await openIn(window, title, editor);
      await goTo(window, "Bakery");
    }

    await Promise.all(windows.map(({ page }) => page.keyboard.press("Enter")));
    // Two presses at one place show a single empty item at first. The second one appears when
    // somebody begins to write.
    await comesTo(listWith(""));
    await laptop.page.keyboard.type("Bank", { delay: 45 });
    // The laptop's word gets an item of its own, and the empty one in front stays for the desktop.
    await comesTo(listWith("", "Bank"));
    await desktop.page.keyboard.type("Florist", { delay: 45 });
    await comesTo(listWith("Florist", "Bank"));

    // Seven letters and the Enter are eight steps at most. The desktop's item disappears with
    // them, while the laptop's stays.
    for (let step = 0; step < 8; step++) await desktop.page.keyboard.press("Control+z");
    await comesTo(listWith("Bank"));
  }
});
