/*
 * Drives a mounted editor through its handle and checks how changes from elsewhere meet the user's
 * text, undo history and selection.
 */
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import type { EditorHandle } from "./note-draft.ts";
import { NoteEditor } from "./NoteEditor.tsx";

test("undo takes back what the assistant changed alone, and nothing that others have typed", async () => {
  let editor!: EditorHandle;
  let text = "";
  const page = await mountPage(
    <NoteEditor
      ref={(handle) => {
        // React also calls this with null when the handle is replaced or removed.
        if (handle) editor = handle;
      }}
      docId="n"
      value={"one\r\ntwo"}
      onChange={(next) => (text = next)}
      onHistory={() => {}}
      onSave={() => {}}
    />,
  );

  editor.applyAction("bold");
  expect(text).toBe("**bold text**one\ntwo");
  // The result is true because the editor still holds the bold text, which the incoming version
  // lacks.
  expect(editor.applyExternal("one\r\ntwo three", "one\r\ntwo", "device")).toBe(true);
  expect(text).toBe("**bold text**one\ntwo three");
  editor.undo();
  expect(text).toBe("**bold text**one\ntwo");
  // This change stays out of the history, so the next undo removes the bold text and leaves "zero"
  // alone.
  expect(editor.applyExternal("zero one\ntwo", "one\ntwo", "sync")).toBe(true);
  editor.undo();
  expect(text).toBe("zero one\ntwo");
  editor.undo();
  expect(text).toBe("zero one\ntwo");
  // Nothing of the editor's own is left beyond the incoming text, hence false.
  expect(editor.applyExternal("four", "zero one\ntwo", "sync")).toBe(false);
  expect(text).toBe("four");
  await page.unmount();
});

test("what others write in front of selected words, or behind them, is not selected", async () => {
  let editor!: EditorHandle;
  const page = await mountPage(
    <NoteEditor
      ref={(handle) => {
        if (handle) editor = handle;
      }}
      docId="n"
      value="Buy milk"
      onChange={() => {}}
      onHistory={() => {}}
      onSave={() => {}}
    />,
  );
  const view = EditorView.findFromDOM(document.querySelector<HTMLElement>(".cm-editor")!)!;
  // Selects "milk" backwards. "fresh " adds 6 in front, so 8 and 4 become 14 and 10, and " today"
  // stays outside.
  view.dispatch({ selection: { anchor: 8, head: 4 } });
  editor.applyExternal("Buy fresh milk today", "Buy milk", "sync");
  expect(view.state.selection.main).toMatchObject({ anchor: 14, head: 10 });
  await page.unmount();
});
