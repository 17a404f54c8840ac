// The live editor by itself, with any text: run `npx vite tests/preview` and open /editor.html.
// Tests and the benchmark control it through `noteEditor`.

import { baseKeymap } from "prosemirror-commands";
import { keymap } from "prosemirror-keymap";
import { EditorState } from "prosemirror-state";
import { EditorView } from "prosemirror-view";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { MarkdownToolbar } from "../../renderer/notes/editor/MarkdownToolbar.tsx";
import { mdToDoc } from "../../renderer/notes/editor/from-markdown.ts";
import { PMEditor, type PMEditorHandle } from "../../renderer/notes/editor/PMEditor.tsx";
import { sampleNote } from "./sample-note.ts";
import "../../renderer/styles/index.css";

/**
 * Holds null until the editor mounts and again after it unmounts, hence the optional calls in the
 * toolbar's handlers.
 */
let editor: PMEditorHandle | null = null;
/**
 * Kept outside the component, so the tallies go on across calls of open; compare values before and
 * after an action instead of expecting zero.
 */
const heard = { changes: 0, saves: 0, wikiLinks: [] as string[], links: [] as string[] };

function Page({ value }: { value: string }) {
  // The updater below returns the known object when both flags are unchanged, which lets React
  // skip rendering the toolbar again.
  const [history, setHistory] = useState({ canUndo: false, canRedo: false });
  return (
    <div style={{ display: "grid", gridTemplateRows: "auto minmax(0, 1fr)", height: "100%" }}>
      <MarkdownToolbar
        {...history}
        onAction={(action) => editor?.applyAction(action)}
        onUndo={() => editor?.undo()}
        onRedo={() => editor?.redo()}
      />
      <PMEditor
        ref={attach}
        docId="preview"
        value={value}
        onDocChanged={() => heard.changes++}
        onHistory={(canUndo, canRedo) =>
          setHistory((known) =>
            known.canUndo === canUndo && known.canRedo === canRedo ? known : { canUndo, canRedo },
          )
        }
        onSave={() => heard.saves++}
        onOpenWikiLink={(target) => heard.wikiLinks.push(target)}
        onFailed={() => {}}
        onOpenLink={(address) => heard.links.push(address)}
      />
    </div>
  );
}

/**
 * React calls this with the handle on mount and with null on unmount. Spreading null adds nothing,
 * so open and openBare stay reachable in between. As a module function it keeps its identity; an
 * inline one would be detached and attached again at each render.
 */
function attach(handle: PMEditorHandle | null): void {
  editor = handle;
  Object.assign(window, { noteEditor: { ...handle, heard, open, openBare } });
}

/** Opens only the editor library, for comparison in measurements. */
function openBare(value: string): void {
  // A React root cannot render after it is unmounted, so open works again only once the page is
  // reloaded.
  root.unmount();
  const host = document.body.appendChild(document.createElement("div"));
  host.style.cssText = "height: 100%; overflow: auto";
  const state = EditorState.create({ doc: mdToDoc(value), plugins: [keymap(baseKeymap)] });
  new EditorView(host, { state });
}

/**
 * A new key makes React build a new editor for each text, though docId stays the same, so no state
 * of the previous page carries over.
 */
let pages = 0;
const root = createRoot(document.getElementById("root")!);
function open(value: string): void {
  root.render(<Page key={++pages} value={value} />);
}

document.documentElement.dataset["theme"] = "paper";
open(sampleNote);
