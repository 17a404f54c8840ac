/*
 * Opens the notebook for the tests and hands them locators that look their element up at each use,
 * while notes are added and read over the bridge, past the screen.
 */
import type { AssistantBridge } from "../../bridge/api.ts";
import type { OpenApplication } from "./application.ts";

declare const assistant: AssistantBridge;

export async function openNotes(app: OpenApplication) {
  await app.page.getByRole("button", { name: "Notes", exact: true }).click();
  const notes = app.page.getByRole("main", { name: "Notes" });
  return {
    notes,
    // Finds a part of the text too: "Short 1" also matches "Short 10", and the caller has to
    // choose.
    row: (name: string) => notes.getByRole("treeitem").filter({ hasText: name }),
    title: notes.getByRole("textbox", { name: "Title" }),
    text: notes.getByRole("textbox", { name: "Note text" }),
    source: notes.getByRole("textbox", { name: "Note source" }),
    mode: (name: string) => notes.getByRole("radio", { name }).click(),
  };
}

export const addNote = (app: OpenApplication, title: string, body: string) =>
  app.page.evaluate(([title, body]) => assistant.notesCreate({ type: "note", title, body }, null), [
    title,
    body,
  ] as const);

/**
 * Gives undefined while there is no such note, so that a poll can go on.
 */
export const storedBody = (app: OpenApplication, title: string) =>
  app.page.evaluate(
    async (title) => (await assistant.docsList({ type: "note", title }))[0]?.body,
    title,
  );
