import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { NoteEditor, type NoteEditorHandle } from "./NoteEditor.tsx";

test("a change from elsewhere joins the text, and undo takes it back alone", async () => {
  let editor!: NoteEditorHandle;
  let text = "";
  const page = await mountPage(
    <NoteEditor
      ref={(handle) => {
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
  expect(editor.applyExternal("one\r\ntwo three", "one\r\ntwo")).toBe(true);
  expect(text).toBe("**bold text**one\ntwo three");
  editor.undo();
  expect(text).toBe("**bold text**one\ntwo");
  editor.undo();
  expect(text).toBe("one\ntwo");
  expect(editor.applyExternal("four", "one\ntwo")).toBe(false);
  expect(text).toBe("four");
  await page.unmount();
});
