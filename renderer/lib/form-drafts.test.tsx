/*
 * Checks that a form which outlives its workspace can't store its draft in the next one.
 */
import { expect, test } from "vitest";
import { mountPage } from "../../tests/stand-ins/page.tsx";
import { clearFormDrafts, draftOf, useFormDraft } from "./form-drafts.ts";

test("a form that could not be saved leaves its draft in its own workspace, not in the next", async () => {
  let keep = () => {};
  function Form() {
    const draft = useFormDraft("todo", { title: "" });
    keep = draft.keep;
    return <button onClick={() => draft.change({ title: "Milk" })}>Type</button>;
  }
  const page = await mountPage(<Form />);
  await page.click("Type");
  expect(draftOf("todo")).toEqual({ title: "Milk" });

  clearFormDrafts();
  // The form remembers the workspace number from its first render. clearFormDrafts has raised that
  // number, so this call stores nothing.
  keep();
  expect(draftOf("todo")).toBeUndefined();
});
