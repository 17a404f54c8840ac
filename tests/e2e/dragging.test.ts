/*
 * Drags rows, cards and tree items with a real pointer on a virtual display, and compares the
 * order on the screen with the one computed beforehand. `dragAround` reorders a list at random for
 * several rounds, and `throwInto` drops one thing onto another. Both wait for the rows to rest,
 * measure their places and let `pickUp` begin the drag, in this order, because a place measured
 * while rows slide would be wrong. To-dos and the note tree are also checked in the store.
 */
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { openVirtualDisplay } from "../stand-ins/display.ts";
import { openPointer } from "../stand-ins/pointer.ts";
import { randomFrom } from "../stand-ins/random.ts";
import { openApplication, startServer, waitFor } from "./application.ts";

declare const assistant: AssistantBridge;

const ROUNDS = Number(process.env.DRAGS ?? 4);
const SEED = Number(process.env.SEED ?? 1);

// Uses the real pointer, because drags simulated with the browser's tools also work in places where
// a user's don't.
test.runIf(process.platform === "linux")("what a hand drags lands where it is let go", async () => {
  const display = await openVirtualDisplay();
  // The display is stopped after the test function has ended, when `using` has already closed the
  // application and the pointer that need it.
  onTestFinished(display.stop);
  using pointer = await openPointer(display.name);
  await using server = await startServer();
  await using app = await openApplication({
    environment: { ...server.settings, DISPLAY: display.name },
  });
  await app.signIn();
  const { page } = app;
  const random = randomFrom(SEED);
  const upTo = (limit: number) => Math.floor(random() * limit);
  await page.evaluate(async () => {
    const numbers = Array.from({ length: 7 }, (_, at) => String(at + 10));
    for (const title of numbers) {
      const data = { status: "open", priority: "medium" };
      const tags = [`tag-${title}`];
      await assistant.docsCreate({ type: "todo", title: `Card ${title}`, data });
      // Only 10, 11 and 12 pass, which makes three tags and three lists beside the seven cards.
      if (Number(title) < 13) {
        await assistant.docsCreate({ type: "todo", title: `Tagged ${title}`, data, tags });
        await assistant.docsCreate({ type: "list", title: `List ${title}`, data: { items: [] } });
      }
    }
    await assistant.notesCreate({ type: "folder", title: "Travel" }, null);
    await assistant.notesCreate({ type: "note", title: "Plan" }, null);
    const items = numbers.map((text) => ({ text }));
    await assistant.docsCreate({ type: "list", title: "A list", data: { items } });
  });

  const placeOf = async (locator: Locator) => {
    const box = (await locator.boundingBox())!;
    // A bounding box is measured from the page's corner, but the pointer needs places on the
    // screen. With `screenY` 50, an outer height of 830 and an inner one of 800, the page begins
    // at 80. The window's frame is taken to lie at the left and the top.
    const [left, top] = await page.evaluate(() => [
      screenX + outerWidth - innerWidth,
      screenY + outerHeight - innerHeight,
    ]);
    return { x: box.x + left + box.width / 2, y: box.y + top + box.height / 2 };
  };

  /** Waits until the rows have stopped. They move after each drag and while a screen opens. */
  const atRest = async (rows: Locator) => {
    const places = () =>
      rows.evaluateAll(async (all) => {
        // A busy browser may draw so late that sliding rows seem to stand still.
        const slides = all.flatMap((row) => row.getAnimations());
        // The `finished` promise of a cancelled animation rejects, and `allSettled` goes on even
        // then.
        await Promise.allSettled(slides.map(({ finished }) => finished));
        return all.map((row) => row.getBoundingClientRect().y).join();
      });
    // The old value is compared with the new one while it is replaced. The first comparison is
    // with undefined, so there are at least two readings, 250 ms apart, and the loop ends when two
    // in a row agree.
    for (let before; before !== (before = await places());) await page.waitForTimeout(250);
  };

  // Keeps only the name with its number, such as "Card 12", and leaves out whatever else the row
  // shows. Every row must contain a match.
  const textsOf = async (rows: Locator) =>
    (await rows.allTextContents()).map((text) => /\w+ ?\d+/.exec(text)![0]);

  type Place = Awaited<ReturnType<typeof placeOf>>;
  const pickUp = async (start: Place, target: Place) => {
    await pointer.move(start.x, start.y, 5);
    // The listener is in place before the button goes down, so the first `dragover` can't be
    // missed. The handle keeps the object in the page, where its flag can be read later.
    const drag = await page.evaluateHandle(() => {
      const seen = { isBegun: false };
      addEventListener("dragover", () => (seen.isBegun = true), { once: true, capture: true });
      return seen;
    });
    pointer.down();
    // Users continue only when they see that the row moves, and a busy browser begins the drag
    // late.
    const sway = Math.sign(target.y - start.y);
    // Each try moves the pointer 8 and then 6 pixels from the start towards the target, so it
    // keeps moving until the browser has begun the drag.
    await waitFor(async () => {
      for (const by of [8, 6]) await pointer.move(start.x, start.y + by * sway, 2);
      return drag.evaluate(({ isBegun }) => isBegun || undefined);
    });
  };

  /** Drags `rows` at random and checks the whole order after each drag. */
  const dragAround = async (
    name: string,
    rows: Locator,
    grip: (row: Locator) => Locator,
    beforeDrop = () => {},
  ) => {
    await rows.first().waitFor();
    const texts = () => textsOf(rows);
    for (let round = 0; round < ROUNDS; round++) {
      const before = await texts();
      const from = upTo(before.length);
      // The target always differs from the start. With 7 rows, from 5 and a draw of 3, it is (5 +
      // 1 + 3) % 7 = 2. The draw is at most 5, so the sum never comes round to the start.
      const to = (from + 1 + upTo(before.length - 1)) % before.length;
      await atRest(rows);
      const start = await placeOf(grip(rows.nth(from)));
      const target = await placeOf(rows.nth(to));
      await pickUp(start, target);
      // Only the height changes, in many small steps, so that the rows on the way notice the
      // pointer.
      await pointer.move(start.x, target.y, 30);
      // The pointer stays still or trembles a little.
      for (let rest = upTo(8); rest > 0; rest--) {
        await pointer.move(start.x + upTo(2), target.y + upTo(2), 4);
      }
      beforeDrop();
      pointer.up();
      const label = `${name}, seed ${SEED}, round ${round}: ${from} to ${to}`;
      // The row is taken out first and then put in at `to`, so it ends at that position in both
      // directions. A, B, C, D with 0 to 2 becomes B, C, A, D.
      const after = before.toSpliced(from, 1).toSpliced(to, 0, before[from]!);
      await expect.poll(texts, { message: label }).toEqual(after);
    }
  };

  /** A fast hand lets go as soon as the pointer is over the target. */
  const throwInto = async (thing: Locator, target: Locator) => {
    await atRest(thing);
    const [start, end] = [await placeOf(thing), await placeOf(target)];
    await pickUp(start, end);
    await pointer.move(end.x, end.y);
    pointer.up();
  };

  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("To-dos").first().click();
  const cards = page.locator(".todo-line", { hasText: "Card" });
  await cards.first().waitFor();
  // On a slow computer, a drag may begin before the last one is stored.
  const holdUpHost = () => {
    // The host stands still for three seconds from just before the drop, so the drop, and perhaps
    // the next drag, happens before it can answer.
    app.process.kill("SIGSTOP");
    setTimeout(() => app.process.kill("SIGCONT"), 3000);
  };
  await dragAround("list", cards, (row) => row.locator(".grip"), holdUpHost);
  // `dragAround` looks only at the screen. This reads the order that was stored, sorted by `order`
  // as a number, and leaves out the to-dos named "Tagged".
  const stored = () =>
    page.evaluate(async () => {
      const todos = await assistant.docsList({ type: "todo" });
      const placed = todos.filter(({ title }) => title.startsWith("Card"));
      placed.sort((a, b) => Number(a.data.order) - Number(b.data.order));
      return placed.map(({ title }) => title);
    });
  await expect.poll(stored).toEqual(await textsOf(cards));
  await dragAround("tags", page.locator(".side-tag"), (row) => row.locator(".grip"));
  await page.getByRole("radio", { name: "Board", exact: true }).click();
  // Makes room for all columns side by side, each as high as the window.
  await button("Collapse assistant").click();
  const boardCards = page.locator(".todo-card", { hasText: "Card" });
  // All these cards have medium priority, so they share one column and have a single order.
  await dragAround("board", boardCards, (row) => row.locator(".grip"));
  const high = page.getByRole("region", { name: "High" });
  await throwInto(boardCards.first().locator(".grip"), high);
  await high.getByText("Card").waitFor();
  await button("Lists").first().click();
  // "List 1" matches List 10 to List 12 but not "A list". These rows are dragged by themselves,
  // without a grip.
  await dragAround("lists", page.locator(".list-row", { hasText: "List 1" }), (row) => row);
  await page.locator(".list-row", { hasText: "A list" }).click();
  await dragAround("items", page.locator(".list-item"), (row) => row.locator(".grip"));
  await button("Notes").first().click();
  const inTree = (name: string) => page.getByRole("treeitem", { name });
  await throwInto(inTree("Plan"), inTree("Travel"));
  await expect
    .poll(() =>
      page.evaluate(async () => {
        const [[folder], [note]] = await Promise.all([
          assistant.docsList({ type: "folder" }),
          assistant.docsList({ type: "note" }),
        ]);
        // The note must have become a child of the folder. A new place beside it wouldn't be
        // enough.
        return note!.data.parentId === folder!.id;
      }),
    )
    .toBe(true);
});
