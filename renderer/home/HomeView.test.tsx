/*
 * Mounts the Home screen over a fake bridge seeded with documents, clicks real DOM elements, and
 * then checks the calls the bridge received, the documents it holds and the text on the page. The
 * `home` helper builds the usual page, and one test mounts its own to make reading fail.
 * Navigation is recorded in `opened`, which is shared by the whole module and isn't cleared
 * between tests, so the test that compares it in full needs the earlier ones not to navigate.
 */
import { expect, test } from "vitest";
import type { Document, DocumentData } from "../../shared/documents.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../tests/stand-ins/host-actions.ts";
import { held, mountPage, type Page } from "../../tests/stand-ins/page.tsx";
import { HomeView } from "./HomeView.tsx";

const opened: string[] = [];
function home(docs: Document[]): Promise<Page> {
  const view = (
    <HomeView
      openView={(id) => opened.push(id)}
      openNew={(id) => opened.push(`new ${id}`)}
      openNote={(id) => opened.push(`note ${id}`)}
      hasView={() => true}
      noteToOpen={null}
      startsNew={false}
    />
  );
  const bridge = createFakeBridge(docs);
  answerActions(bridge);
  return mountPage(view, bridge);
}
const doc = (type: string, id: string, data: DocumentData) =>
  aDocument({ type, id, title: id, data });
/**
 * Returns a function rather than a promise, so the wait begins when `settle` runs it.
 */
const pause = (ms: number) => () => new Promise((done) => setTimeout(done, ms));

test("a ticked to-do is written once, also when Home is left", async () => {
  const page = await home([doc("todo", "Water plants", { status: "open" })]);
  const box = document.querySelector<HTMLInputElement>("input[type=checkbox]")!;
  await page.settle(() => {
    box.click();
    // The second click must neither send another write nor turn the to-do back to open.
    box.click();
  });
  // Leaving at once shows that the write doesn't depend on the row still being mounted.
  await page.unmount();
  // A function, so that each poll filters the calls made up to then.
  const writes = () => page.bridge.calls.filter((call) => call.key === "todoSetDone");
  await expect.poll(writes).toHaveLength(1);
  expect(page.bridge.docs.get("Water plants")?.data.status).toBe("done");
});

test("a to-do ticked as the window closes is written before it is gone", async () => {
  const page = await home([doc("todo", "Water plants", { status: "open" })]);
  await page.settle(() => document.querySelector<HTMLElement>("input[type=checkbox]")!.click());
  window.dispatchEvent(new Event("pagehide"));
  // Checked without waiting: the call has to be made by the time the event has been dispatched.
  expect(page.bridge.calls.at(-1)?.key).toBe("todoSetDone");
});

test("a card's timer starts once; dismissing a card ends the timer it reports on", async () => {
  const startedAt = new Date().toISOString();
  // The end lies so far ahead that the timer can't run out during the test.
  const running = {
    status: "running",
    durationMs: 60_000,
    startedAt,
    endsAt: "2999-01-01T00:00:00Z",
  };
  const page = await home([
    doc("spotlight", "Break", {
      priority: 2,
      action: { type: "start-timer", minutes: 5, label: "Tea" },
    }),
    doc("spotlight", "Still cooking", { priority: 1, subjectId: "Eggs" }),
    doc("spotlight", "Old news", { priority: 9, expiresAt: "2020-01-01T00:00:00Z" }),
  ]);
  expect(page.bridge.docs.has("Old news")).toBe(false);

  const start = page.button("Start 5-min timer");
  await page.settle(() => {
    start.click();
    start.click();
  });
  // Counted before “Eggs” is added, so a second timer could only come from the second click. Five
  // minutes become 5 × 60,000 = 300,000 ms.
  const timers = [...page.bridge.docs.values()].filter((each) => each.type === "timer");
  expect(timers).toMatchObject([
    { title: "Tea", data: { status: "running", durationMs: 300_000 } },
  ]);
  expect(page.bridge.docs.has("Break")).toBe(false);

  // The id equals the `subjectId` of “Still cooking”, which is how dismissing that card finds this
  // timer.
  await page.settle(() =>
    page.bridge.api.docsCreate({ type: "timer", title: "Eggs", id: "Eggs", data: running }),
  );
  // The first card is still disappearing.
  await page.settle(pause(340));
  // The 340 ms outlast the panel's exit of 320 ms, so the slot of “Break”, with its own Dismiss
  // button, is gone.
  await page.click("Dismiss");
  expect(page.bridge.docs.get("Eggs")?.data.status).toBe("done");
  expect(page.bridge.docs.has("Still cooking")).toBe(false);
});

test("the cards lead to their screens", async () => {
  const page = await home([doc("note", "Garden", {})]);
  await page.settle(() => document.querySelector<HTMLElement>('[title="Open To-dos"]')!.click());
  // To-do rows carry `data-row` too, but they are labels, so `button` rules them out.
  await page.settle(() => document.querySelector<HTMLElement>("button[data-row]")!.click());
  expect(opened).toEqual(["todos", "note Garden"]);
});

test("what could not be read or written is said, not shown as nothing to do or as done", async () => {
  const page = await home([doc("todo", "Water plants", { status: "open" })]);
  const fail = () => {
    throw new Error("disk full");
  };
  // Held open so that the box can be looked at while the write is still under way.
  const write = held<never>();
  page.bridge.answer({ todoSetDone: () => write.promise });
  const box = document.querySelector<HTMLInputElement>("input[type=checkbox]")!;
  await page.settle(() => box.click());
  expect(box.checked).toBe(true);
  const isWritten = () => page.bridge.calls.some((call) => call.key === "todoSetDone");
  // The rejection has to wait for the call, or it wouldn't hit a write in progress.
  await page.settle(() => expect.poll(isWritten).toBe(true));
  await page.settle(() => write.reject(new Error("disk full")));
  expect(page.text()).toContain("disk full");
  expect(box.checked).toBe(false);

  await page.unmount();
  const bridge = createFakeBridge([], { docsList: fail });
  const view = (
    <HomeView
      {...{ openView() {}, openNew() {}, openNote() {}, hasView: () => true }}
      noteToOpen={null}
      startsNew={false}
    />
  );
  const unread = await mountPage(view, bridge);
  expect(unread.text()).toContain("disk full");
  // The empty text would claim that nothing is open, though the list was never read.
  expect(unread.text()).not.toContain("All clear");
});

test("a to-do whose due is forged is shown without one", async () => {
  // An array where text is expected must not keep the row from showing its title.
  const page = await home([doc("todo", "Bins", { status: "open", due: ["2024-01-08"] })]);
  expect(page.text()).toContain("Bins");
});
