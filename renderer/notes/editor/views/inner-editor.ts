// The small code editor inside a note. It has no undo of its own: undo changes the note, and the
// text here is then updated.

import { defaultKeymap, indentWithTab } from "@codemirror/commands";
import { EditorView as CodeView, keymap, type ViewUpdate } from "@codemirror/view";
import { redo, undo } from "../own-history.ts";
import type { Command } from "prosemirror-state";
import type { EditorView } from "prosemirror-view";

/**
 * onUpdate is called for every update of the editor, also when only the selection has changed.
 */
interface InnerEditorOptions {
  text: string;
  parent: HTMLElement;
  view: EditorView;
  onUpdate: (update: ViewUpdate) => void;
  onExit: () => void;
}

export function makeInnerCM(options: InnerEditorOptions): CodeView {
  const { text, parent, view, onUpdate, onExit } = options;
  const exit = () => {
    onExit();
    return true;
  };
  // Runs a command on the note, with the state it has when the key is pressed. The key counts as
  // handled even if there was nothing to undo, so no other binding gets it.
  const inNote = (command: Command) => () => {
    command(view.state, view.dispatch);
    return true;
  };
  // The first binding that handles a key wins. The default keymap has its own actions for Escape
  // and Mod-Enter, so it must come last.
  return new CodeView({
    doc: text,
    parent,
    extensions: [
      keymap.of([
        { key: "Escape", run: exit },
        { key: "Mod-Enter", run: exit },
        { key: "Mod-z", run: inNote(undo) },
        { key: "Mod-y", run: inNote(redo) },
        { key: "Shift-Mod-z", run: inNote(redo) },
        indentWithTab,
        ...defaultKeymap,
      ]),
      CodeView.lineWrapping,
      CodeView.clipboardInputFilter.of((text) => {
        let pasted = text;
        // Pasted code passes through the same plugins as a paste into the note, each taking the
        // result of the one before. The callback returns undefined, because someProp stops at the
        // first other value.
        view.someProp("transformPastedText", (take) => void (pasted = take(pasted, true, view)));
        return pasted;
      }),
      CodeView.updateListener.of(onUpdate),
      innerTheme,
    ],
  });
}

const innerTheme = CodeView.theme(
  {
    "&": { color: "var(--text)", backgroundColor: "transparent", fontSize: "12.5px" },
    "&.cm-focused": { outline: "none" },
    ".cm-scroller": { fontFamily: "var(--mono)", lineHeight: "1.65" },
    ".cm-content": { padding: "12px 14px", caretColor: "var(--accent)" },
    ".cm-line": { padding: "0" },
    ".cm-cursor": { borderLeftColor: "var(--accent)" },
    "&.cm-focused .cm-selectionBackground, .cm-selectionBackground, ::selection": {
      backgroundColor: "color-mix(in srgb, var(--accent) 32%, transparent)",
    },
  },
  { dark: true },
);
