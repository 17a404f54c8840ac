/*
 * Checks which document counts as open as views change, and which registered saver runs. This
 * state belongs to the module, so it is cleared before each test.
 */
import { beforeEach, expect, test } from "vitest";
import {
  clearOpenDoc,
  currentOpenDoc,
  publishSelection,
  registerDraftSaver,
  saveOpenDraft,
  setActiveView,
} from "./open-doc.ts";

beforeEach(clearOpenDoc);

const cases = [
  { name: "the note on screen", views: ["notes"], open: { kind: "note", id: "n" } },
  {
    name: "the note behind the chat",
    views: ["notes", "chat", "chat"],
    open: { kind: "note", id: "n" },
  },
  { name: "nothing behind another panel", views: ["notes", "home", "chat"], open: null },
  { name: "nothing without a selected list", views: ["lists"], open: null },
];
for (const { name, views, open } of cases) {
  test(`the assistant is told of ${name}`, () => {
    publishSelection("notes", "n");
    publishSelection("lists", null);
    views.forEach(setActiveView);
    expect(currentOpenDoc()).toEqual(open);
  });
}

test("the screen that registered last saves the draft, and a failed save stops no message", async () => {
  const saved: string[] = [];
  const first = registerDraftSaver(async () => saved.push("first"));
  const second = registerDraftSaver(async () => {
    saved.push("second");
    throw new Error("disk full");
  });
  // The older screen unregisters after the newer one has registered, and must not remove the newer
  // saver.
  first();
  await saveOpenDraft();
  second();
  // No saver is left now, so "second" stays in the list just once.
  await saveOpenDraft();
  expect(saved).toEqual(["second"]);
});
