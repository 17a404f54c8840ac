/*
 * Mounts the whole to-dos screen on a fake bridge that holds one or two documents, and works it by
 * the text on its buttons. The tests follow the focus through the form and its question, feed
 * values of a wrong type into stored fields, and check how a shared to-do is marked. Each builds
 * its own bridge and page.
 */
import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { TodosView } from "./TodosView.tsx";

test("the question that “Delete” in the form raises has the keyboard, and gives it back", async () => {
  const data = { status: "open", due: "2024-01-08", recur: { freq: "daily" }, seriesId: "Bins" };
  const bins = aDocument({ type: "todo", id: "Bins", data });
  const { button, click } = await mountPage(<TodosView />, createFakeBridge([bins]));
  // The focus can only come back to where it was, so the row has to hold it before the form opens.
  button("Bins").focus();
  await click("Bins");
  await click("Delete");
  expect(document.activeElement?.textContent).toContain("This to-do repeats");
  await click("Cancel");
  expect(document.activeElement).toBe(button("Bins"));
});

test.each(["weekdays", "monthDay", "until", "count", "anchor"])(
  "a to-do whose repeat has a forged %s is shown without one",
  async (field) => {
    const freq = field === "weekdays" ? "weekly" : "yearly";
    // The computed key stands last, so for "anchor" it replaces the valid date. Turning the forged
    // value into text throws, since its toString is not a function.
    const recur = { freq, anchor: "2024-01-08", [field]: [{ toString: 1 }] };
    const bins = aDocument({ type: "todo", id: "Bins", data: { status: "open", recur } });
    const { text } = await mountPage(<TodosView />, createFakeBridge([bins]));
    expect(text()).toContain("Bins");
  },
);

test("to-dos whose times are forged are shown, counted and opened without them", async () => {
  const forged = [{ toString: 1 }];
  const data = { status: "done", due: forged, completedAt: forged };
  const todos = ["Bins", "Rent"].map((id) => aDocument({ type: "todo", id, data }));
  const { click, text } = await mountPage(<TodosView />, createFakeBridge(todos));
  await click("Dashboard");
  await click("List");
  // The label and its count have no space between them, so two completed to-dos make "Done2".
  await click("Done2");
  await click("Bins");
  expect(text()).toContain("Edit to-do");
});

test("a to-do of somebody else has a sign among the user's own, and its form says whose it is", async () => {
  const todos = ["Pay the roofer", "Ring Ann"].map((id) => aDocument({ type: "todo", id }));
  const documents = { "Pay the roofer": "in" } as const;
  const share = {
    collectionId: "home",
    role: "editor",
    email: "ada@home.example",
    documents,
  } as const;
  const bridge = createFakeBridge(todos, { sharedWithMe: () => [share] });
  const { root, click, text } = await mountPage(<TodosView />, bridge);
  const signs = root.querySelectorAll('[aria-label="Shared with you by ada@home.example"]');
  const rows = [...signs].map((sign) => sign.closest("[data-flip]")?.textContent);
  // Comparing the whole list also proves that "Ring Ann", which is not in the share, has no sign.
  expect(rows).toEqual([expect.stringContaining("Pay the roofer")]);
  await click("Pay the roofer");
  expect(text()).toContain("Shared with you by ada@home.example. Everybody who has it reads");
});
