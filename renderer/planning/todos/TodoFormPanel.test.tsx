/*
 * Mounts the to-do form over a fake bridge, drives it as a user would, and checks what ends up in
 * the stored documents, the undo list and the drafts. Tests of an existing to-do go through
 * openForm, which stores one under the id "call" and opens the form on it. Whatever a test then
 * puts straight into bridge.docs plays the part of somebody else's change, since the form goes on
 * working with the copy it was opened with. Some tests keep the panel's animation from ending, so
 * that they can act on a form that is already closing.
 */
import { beforeEach, expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../../tests/stand-ins/host-actions.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import type { Document } from "../../../shared/documents.ts";
import type { TodoData } from "../../../shared/todos.ts";
import { clearFormDrafts, draftOf } from "../../lib/form-drafts.ts";
import { sendUnsaved } from "../../lib/leaving.ts";
import { clearUndo, undo, undoable } from "../../lib/undo.ts";
import { TodoFormPanel } from "./TodoFormPanel.tsx";

const newTag = '[aria-label="New tag"]';

beforeEach(clearFormDrafts);

async function openForm(data: TodoData = { status: "open" }) {
  const todo = aDocument({ type: "todo", id: "call", title: "Call", data });
  const ignore = () => {};
  const page = await mountPage(
    <TodoFormPanel
      editing={todo as Document<TodoData>}
      knownTags={[]}
      onClose={ignore}
      onError={ignore}
      onDelete={ignore}
    />,
    createFakeBridge([todo]),
  );
  // This is a function because a changed document replaces its entry in the map. Tags read here
  // once would still be those from before the save.
  return { ...page, storedTags: () => page.bridge.docs.get("call")!.tags };
}

test("a tag that is still being typed when the window closes is kept with the rest", async () => {
  const { type, settle, storedTags } = await openForm();
  // The field is neither left nor confirmed with Enter, so "home" is still plain text here and not
  // yet one of the chosen tags.
  document.querySelector<HTMLInputElement>(newTag)!.focus();
  await type(newTag, "home");
  // Done at once, since a closing window doesn't draw again either.
  await settle(sendUnsaved);
  expect(storedTags()).toEqual(["home"]);
});

test("a tag that somebody else gave it while the form is open stays", async () => {
  const { type, settle, click, bridge, storedTags } = await openForm();
  // The form was opened with no tags and adds "home". That same change applied to the stored
  // ["theirs"] gives ["theirs", "home"], while writing the form's own list would have lost
  // "theirs".
  bridge.docs.set("call", { ...bridge.docs.get("call")!, tags: ["theirs"] });
  document.querySelector<HTMLInputElement>(newTag)!.focus();
  await type(newTag, "home");
  // Leaving the field is what turns the typed text into a chosen tag.
  await settle(() => document.querySelector<HTMLInputElement>(newTag)!.blur());
  await click("Save");
  expect(storedTags()).toEqual(["theirs", "home"]);
});

test("what was given up is not saved by whoever leaves while the form slides out", async () => {
  const { type, settle, click, unmount, storedTags } = await openForm();
  const panel = document.querySelector<HTMLElement>(".side-panel")!;
  // The promise never settles, so the panel stays in the middle of sliding out and the unmount
  // below happens before the form is gone.
  panel.getAnimations = () => [{ finished: new Promise(() => {}) } as unknown as Animation];
  document.querySelector<HTMLInputElement>(newTag)!.focus();
  await type(newTag, "home");
  await settle(() => document.querySelector<HTMLInputElement>(newTag)!.blur());
  await click("Cancel");
  await unmount();
  expect(storedTags()).toEqual([]);
});

test("a to-do saved as it was opened leaves nothing to undo", async () => {
  const { click } = await openForm();
  // The undo list is shared between forms, so it has to be empty first for the check below to say
  // anything about this save.
  clearUndo();
  await click("Save");
  expect(undoable("todo")).toEqual([]);
});

test.each([
  {
    name: "ticked elsewhere while its form is open: the next one is too",
    status: "open",
    next: "Call Ann",
  },
  { name: "as a piece of history: the next one is not", status: "done", next: "Call" },
] as const)("a repeating to-do is renamed, $name", async ({ status, next }) => {
  const recur = { freq: "daily", anchor: "2024-01-08" } as const;
  const data: TodoData = { status, due: "2024-01-08", priority: "low", recur, seriesId: "call" };
  const { type, click, bridge } = await openForm(data);
  // In both cases the stored to-do is done by the time of saving. What differs is the copy the
  // form was opened with: only if that one was still open does the new name go on to the next one.
  const first = bridge.docs.get("call")!;
  // It has the same seriesId, a higher seriesIndex and is open, which is how the form finds the
  // next one.
  const nextData = { ...data, status: "open", due: "2024-01-09", seriesIndex: 1 };
  bridge.docs.set("call", { ...first, data: { ...data, status: "done" } });
  bridge.docs.set("call:next", { ...first, id: "call:next", data: nextData });
  await type('[placeholder="e.g. Renew passport"]', "Call Ann");
  // The new time belongs to this to-do alone. The last check therefore expects the next one to
  // keep nextData as it was, with its due of 2024-01-09.
  await type('[type="time"]', "09:00");
  await click("Save");
  expect(bridge.docs.get("call")).toMatchObject({ title: "Call Ann", data: { status: "done" } });
  expect(bridge.docs.get("call:next")).toMatchObject({ title: next, data: nextData });
});

test("another repeat for a to-do that was ticked while its form was open renews the next", async () => {
  const data: TodoData = { status: "open", recur: { freq: "weekly" }, seriesId: "call" };
  const { click, bridge } = await openForm(data);
  const first = bridge.docs.get("call")!;
  bridge.docs.set("call", { ...first, data: { ...data, status: "done" } });
  bridge.docs.set("call:next", { ...first, id: "call:next", data: { ...data, seriesIndex: 1 } });
  // An empty answer is enough, as only the arguments of the call are checked.
  bridge.answer({ todoRenewNext: () => [] });
  await click("Daily");
  await click("Save");
  expect(bridge.calls.filter(({ key }) => key === "todoRenewNext")).toMatchObject([
    { args: ["call", "call:next"] },
  ]);
});

test("a next one that stays and takes the new repeat gets the new name too", async () => {
  const data: TodoData = { status: "open", recur: { freq: "weekly" }, seriesId: "call" };
  const { type, click, bridge } = await openForm(data);
  const first = bridge.docs.get("call")!;
  const next = { ...first, id: "call:next", data: { ...data, seriesIndex: 1 } };
  bridge.docs.set("call", { ...first, data: { ...data, status: "done" } });
  bridge.docs.set("call:next", next);
  // The step has the same createdAt on both sides, so it counts as a next one that was kept. Such
  // a one doesn't have the new title yet and must be written as well.
  bridge.answer({ todoRenewNext: () => [{ before: next, after: next }] });
  await type('[placeholder="e.g. Renew passport"]', "Call Ann");
  await click("Daily");
  await click("Save");
  expect(bridge.docs.get("call:next")?.title).toBe("Call Ann");
});

test("Enter pressed again while the saved form slides out saves nothing more", async () => {
  const { type, settle, bridge } = await openForm();
  const panel = document.querySelector<HTMLElement>(".side-panel")!;
  panel.getAnimations = () => [{ finished: new Promise(() => {}) } as unknown as Animation];
  await type('[placeholder="e.g. Renew passport"]', "Call Ann");
  const enter = () => settle(() => panel.querySelector("form")!.requestSubmit());
  await enter();
  await enter();
  expect(bridge.calls.filter(({ key }) => key === "docsUpdate")).toHaveLength(1);
});

test("a form that was given up takes no more keys while it slides out", async () => {
  const { click } = await openForm();
  const panel = document.querySelector<HTMLElement>(".side-panel")!;
  panel.getAnimations = () => [{ finished: new Promise(() => {}) } as unknown as Animation];
  // dispatchEvent returns false once a handler has called preventDefault, so false means that the
  // key was stopped before the field could take it.
  const isTaken = () =>
    panel
      .querySelector("input")!
      .dispatchEvent(new KeyboardEvent("keydown", { key: "z", bubbles: true, cancelable: true }));
  expect(isTaken()).toBe(true);
  await click("Cancel");
  expect(isTaken()).toBe(false);
});

test("a year of two digits is not taken for one of the first century", async () => {
  const { type, click, text, bridge } = await openForm();
  // A date field already reports a full date while the year is being typed: after "27" the year
  // reads 0027.
  await type('[type="date"]', "0027-01-15");
  await click("Save");
  expect(text()).toContain("only half typed");
  expect(bridge.docs.get("call")!.data.due).toBeUndefined();
});

test("renaming a to-do that was deleted meanwhile says so", async () => {
  const { type, click, text, bridge } = await openForm();
  bridge.docs.delete("call");
  await type('[placeholder="e.g. Renew passport"]', "Call Ann");
  await click("Save");
  expect(text()).toContain("somebody has deleted it");
});

test("a form that is left with half a year keeps it as a draft, and the to-do its day", async () => {
  const { type, unmount, bridge } = await openForm({ status: "open", due: "2027-01-08" });
  await type('[type="date"]', "0027-01-15");
  await unmount();
  expect(bridge.docs.get("call")!.data.due).toBe("2027-01-08");
  expect(draftOf("todo call")).toMatchObject({ dueDay: "0027-01-15" });
});

test.each(["date", "time"])(
  "a form that is left while its %s reads as empty keeps the to-do's due",
  async (field) => {
    // A date or time field also reads as empty while it is only partly filled in, so an empty
    // value on leaving is no proof that the due was cleared.
    const due = "2027-01-08T09:00:00.000Z";
    const { type, unmount, settle, bridge } = await openForm({ status: "open", due });
    await type(`[type="${field}"]`, "");
    await unmount();
    await settle();
    expect(bridge.docs.get("call")!.data.due).toBe(due);
    expect(draftOf("todo call")).toBeDefined();
  },
);

test.each([
  { name: "goes", body: undefined },
  { name: "stays once somebody else has written into it", body: "Ask for Friday" },
])("a new to-do that is taken back $name", async ({ body }) => {
  const ignore = () => {};
  const { type, click, settle, bridge } = await mountPage(
    <TodoFormPanel
      editing={null}
      knownTags={[]}
      onClose={ignore}
      onError={ignore}
      onDelete={ignore}
    />,
    createFakeBridge(),
  );
  answerActions(bridge);
  await type('[placeholder="e.g. Renew passport"]', "Call");
  await click("Create");
  expect(undoable("todo").at(-1)).toBe("Created “Call”");
  // The form picks a random id for a new to-do, so the test takes it from the only document there
  // is.
  const [id] = bridge.docs.keys();
  if (body) await settle(() => bridge.api.docsUpdate(id!, { body }));
  await settle(() => undo(["todo"]));
  // Without another writer the document is gone and its body reads as undefined. Once somebody has
  // written into it, taking back the creation must leave it with their text.
  expect(bridge.docs.get(id!)?.body).toBe(body);
});
