/*
 * Presses Enter after "- Milk" in both editors and checks when a text from elsewhere makes them
 * begin another item. `Begin` hides the difference between CodeMirror and ProseMirror, so one
 * table of cases runs against both. The fake clock has to be in place before Enter is pressed,
 * because the time of that edit is later compared with `Date.now()`.
 */
import { EditorState as SourceState } from "@codemirror/state";
import { EditorState, Selection } from "prosemirror-state";
import { splitListItem } from "prosemirror-schema-list";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { mergeText } from "../../shared/text-merge.ts";
import { editedAt as editedInPage, externalChange } from "./editor/external-change.ts";
import { mdToDoc } from "./editor/from-markdown.ts";
import { withOwnItem } from "./editor/own-item.ts";
import { noteSchema } from "./editor/schema.ts";
import { editedAt, OWN_LINE_MS, withOwnLine } from "./own-line.ts";

/**
 * Presses Enter after "- Milk". The returned function merges a text from elsewhere and returns
 * whether that created another item.
 */
type Begin = (isCaretMoved: boolean) => (incoming: string) => boolean;

const inSource: Begin = (isCaretMoved) => {
  let state = SourceState.create({ doc: "- Milk", selection: { anchor: 6 }, extensions: editedAt });
  state = state.update(state.replaceSelection("\n- ")).state;
  // Goes to the start and back to 9, the end of "- Milk\n- ". The caret ends where it was, but a
  // move without an edit sets `editedAt` to 0, so the line no longer counts as begun here.
  for (const anchor of isCaretMoved ? [0, state.doc.length] : []) {
    state = state.update({ selection: { anchor } }).state;
  }
  return (incoming) => {
    const { changes } = mergeText(undefined, state.doc.toString(), incoming)!;
    return !!withOwnLine(state.update({ changes }));
  };
};

const inPage: Begin = (isCaretMoved) => {
  const doc = mdToDoc("- Milk");
  let state = EditorState.create({ doc, selection: Selection.atEnd(doc), plugins: [editedInPage] });
  splitListItem(noteSchema.nodes["list_item"]!)(state, (tr) => (state = state.apply(tr)));
  // The array is built before the first move, so its second entry is still the caret in the new
  // item. Both selections stay valid, as moving the caret doesn't change the document.
  for (const caret of isCaretMoved ? [Selection.atStart(state.doc), state.selection] : []) {
    state = state.apply(state.tr.setSelection(caret));
  }
  return (incoming) => {
    const change = externalChange(state, mdToDoc(incoming))!;
    return withOwnItem(state, change) !== change;
  };
};

describe.each([
  { name: "source", begin: inSource },
  { name: "live", begin: inPage },
])("the $name editor begins another item", ({ begin }) => {
  const filled = "- Milk\n- Bread";
  // The wait of `OWN_LINE_MS + 1` is the shortest that counts as left alone, since `withOwnLine`
  // still accepts exactly 60,000 ms.
  test.each([
    { name: "when others write in the one just begun", incoming: filled, does: true },
    { name: "not when they write beside it", incoming: "- Oat milk\n- \n- Tea" },
    { name: "not when they delete it", incoming: "- Milk" },
    { name: "not for a caret that was only put there", incoming: filled, isCaretMoved: true },
    { name: "not in a window that was left alone", incoming: filled, waitMs: OWN_LINE_MS + 1 },
  ])("$name", ({ incoming, does = false, isCaretMoved = false, waitMs = 0 }) => {
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    const takeIn = begin(isCaretMoved);
    vi.advanceTimersByTime(waitMs);
    expect(takeIn(incoming)).toBe(does);
  });
});
