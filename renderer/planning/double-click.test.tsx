/*
 * Mounts views over a fake bridge and sends them clicks in quick succession, to check what the
 * second click of a double-click may do. The danger is that the first click changes the page, so
 * that the second meets a different button. Results are read from the bridge's documents, its
 * recorded calls or the page's text.
 */
import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { mountPage, type Page } from "../../tests/stand-ins/page.tsx";
import { ListsView } from "./lists/ListsView.tsx";
import { AlarmTimerView } from "./ringing/AlarmTimerView.tsx";
import { RingingBar } from "./RingingBar.tsx";
import { TodosView } from "./todos/TodosView.tsx";

/** Clicks these buttons quickly one after another, as if each appeared in the place of the last. */
async function presses({ settle, button, bridge }: Page, ...names: string[]) {
  // `detail` is 1 for the first name and 2 for the second, as in a browser's double-click. Each
  // button is looked up only when its turn comes, after the page has settled, so a name may belong
  // to a button that the previous press brought up. Every call starts again at 1.
  for (const [at, name] of names.entries()) {
    const press = new MouseEvent("click", { bubbles: true, detail: at + 1 });
    await settle(() => button(name).dispatchEvent(press));
    await settle(() => bridge.push({ type: "docs-changed" }));
  }
}

test("a double-click deletes one item of a list", async () => {
  const items = [{ text: "Milk" }, { text: "Eggs" }];
  const shop = aDocument({ type: "list", id: "shop", data: { items } });
  const page = await mountPage(<ListsView />, createFakeBridge([shop]));
  await presses(page, "Delete “Milk”", "Delete “Eggs”");
  // `toMatchObject` also compares the length of an array, so this fails if both items are gone or
  // both are left.
  expect(page.bridge.docs.get("shop")!.data.items).toMatchObject([{ text: "Eggs" }]);
});

test("a double-click restarts a timer without pausing it, and each press of “+1 min” counts", async () => {
  const data = { status: "done", durationMs: 60_000, startedAt: "2024-01-08T09:00:00.000Z" };
  const tea = aDocument({ type: "timer", id: "tea", data });
  const page = await mountPage(<AlarmTimerView />, createFakeBridge([tea]));
  await page.settle(() => document.querySelector<HTMLElement>(".ring-row button")!.click());
  await presses(page, "Restart", "Pause");
  // Here the second press must count although its `detail` is 2: one minute plus two presses makes
  // 180,000 ms. The status shows that the earlier press on “Pause” had no effect.
  await presses(page, "+1 min", "+1 min");
  const stored = page.bridge.docs.get("tea")!.data;
  expect(stored).toMatchObject({ status: "running", durationMs: 180_000 });
});

test("a double-click on the dashboard completes one of the overdue to-dos", async () => {
  const todos = ["2020-01-01", "2020-01-02"].map((due) =>
    aDocument({ type: "todo", id: due, data: { status: "open", due } }),
  );
  const page = await mountPage(<TodosView />, createFakeBridge(todos, { todoSetDone: () => [] }));
  await page.click("Dashboard");
  await presses(page, "Mark done →", "Mark done →");
  // Both buttons have the same name, so the number of calls tells whether the second press
  // completed another to-do.
  expect(page.bridge.calls.filter(({ key }) => key === "todoSetDone")).toHaveLength(1);
});

test("a double-click does not answer how much of a repeating to-do is to be deleted", async () => {
  const data = { status: "open", recur: { freq: "daily" }, seriesId: "Bins" };
  const bins = aDocument({ type: "todo", id: "Bins", data });
  const page = await mountPage(<TodosView />, createFakeBridge([bins]));
  await presses(
    page,
    "Delete “Bins”",
    "Delete this to-doJust this one. It comes back on its next date.",
  );
  // The question is still on the page, so the second press chose none of its answers.
  expect(page.text()).toContain("This to-do repeats");
});

test("a double-click on a to-do leaves its form open, and the keyboard in its title", async () => {
  const bins = aDocument({ type: "todo", id: "Bins", data: { status: "open" } });
  const page = await mountPage(<TodosView />, createFakeBridge([bins]));
  /** Returns false if the browser's default action was prevented, such as moving the focus. */
  const send = (type: string, detail: number) =>
    document
      .querySelector(".side-panel-scrim")!
      .dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
  await presses(page, "Bins");
  // `dispatchEvent` returns false when a handler called `preventDefault`, which here keeps the
  // focus from leaving the title.
  expect(send("mousedown", 2)).toBe(false);
  await page.settle(() => send("click", 2));
  expect(page.text()).toContain("Edit to-do");
  // A single click on the same element does close the form, which proves that the click before was
  // ignored because of its `detail`.
  await page.settle(() => send("click", 1));
  expect(page.text()).not.toContain("Edit to-do");
});

test("a double-click dismisses one of two that ring", async () => {
  const data = { status: "ringing", durationMs: 60_000, startedAt: "2024-01-08T09:00:00.000Z" };
  const timers = ["Tea", "Pills"].map((id) => aDocument({ type: "timer", id, data }));
  const page = await mountPage(<RingingBar />, createFakeBridge(timers));
  await presses(page, "Dismiss", "Dismiss");
  // Both timers ring at the start, so this text remains only if one of them wasn't dismissed.
  expect(page.text()).toContain("is ringing");
});
