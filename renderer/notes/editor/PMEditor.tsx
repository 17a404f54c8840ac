// The live editor, a note as a formatted page. It creates markdown only on request, so typing is
// fast in a long note too. A new `value` has no effect; changes arrive through `applyExternal`.

import { baseKeymap } from "prosemirror-commands";
import { dropCursor } from "prosemirror-dropcursor";
import { gapCursor } from "prosemirror-gapcursor";
import { keymap } from "prosemirror-keymap";
import type { Node } from "prosemirror-model";
import {
  EditorState,
  NodeSelection,
  Selection,
  TextSelection,
  type Command,
} from "prosemirror-state";
import { columnResizing, tableEditing } from "prosemirror-tables";
import { EditorView } from "prosemirror-view";
import {
  useContext,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  type Ref,
} from "react";
import type { ChangeOrigin } from "../../../shared/documents.ts";
import type { LongAddresses } from "../../../shared/long-addresses.ts";
import { NoteAddresses, withAddressOfCopy } from "../addresses.ts";
import { isTooDeep } from "../nesting.ts";
import type { EditorHandle } from "../note-draft.ts";
import { keepInPlace, type Place } from "../place.ts";
import { isOpenable } from "../render/links.ts";
import type { FormatAction } from "../source-actions.ts";
import {
  asCopied,
  copyAsText,
  copySerializer,
  dropLines,
  pasteCopiedPicture,
  pasteText,
} from "./clipboard.ts";
import { applyPmAction, findAround } from "./commands.ts";
import { changeToText, editedAt, EXTERNAL } from "./external-change.ts";
import { tidyPastedHtml } from "./foreign-pages.ts";
import { docOf } from "./from-markdown.ts";
import { typeAfterFormula, zuravuInputRules } from "./input-rules.ts";
import { canRedo, canUndo, closeHistory, history, redo, undo } from "./own-history.ts";
import { withOwnItem } from "./own-item.ts";
import { afterSelected, deleteChosen, endOf } from "./key-commands.ts";
import { buildKeymap } from "./key-map.ts";
import { keepTypingLink, leaveLinkedCode } from "./link-typing.ts";
import { NoteText } from "./note-text.ts";
import type { Reading } from "./reading.ts";
import { noteSchema, textAttr } from "./schema.ts";
import { addressField } from "./views/address-field.ts";
import { caretInCode } from "./views/code-views.ts";
import { inlineHtml } from "./views/inline-html.ts";
import { buildNodeViews, TASK_CHECK } from "./views/node-views.ts";
import { longText } from "./views/long-text.ts";
import { spareLine } from "./views/panel-view.ts";
import { tableMenu } from "./views/table-menu.ts";
import "../note-page.css";
import "./editor.css";

export interface PMEditorHandle extends EditorHandle {
  getMarkdown(): string;
}

interface PMEditorProps {
  docId: string;
  /** Only read when the editor is created or another note is opened. */
  value: string;
  onDocChanged: () => void;
  onHistory: (canUndo: boolean, canRedo: boolean) => void;
  onSave: () => void;
  onOpenWikiLink: (target: string) => void;
  onOpenLink?: (address: string) => void;
  /** Called if the text can't be shown as a page. */
  onFailed: () => void;
  ref?: Ref<PMEditorHandle>;
}

export function PMEditor({ docId, value, ref, ...callbacks }: PMEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<LiveEditor>(null);
  const addresses = useContext(NoteAddresses);
  const latest = useEffectEvent(() => ({ value, addresses, ...callbacks }));

  useEffect(() => {
    try {
      const live = new LiveEditor(host.current!, () => latest());
      editor.current = live;
      return () => {
        editor.current = null;
        live.destroy();
      };
    } catch {
      latest().onFailed();
    }
  }, [docId]);

  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.current?.view.focus(),
      applyAction: (action) => editor.current?.applyAction(action),
      undo: () => editor.current?.run(undo),
      redo: () => editor.current?.run(redo),
      typeAtEnd: (words) => editor.current?.typeAtEnd(words),
      getMarkdown: () => editor.current?.getMarkdown() ?? value,
      applyExternal: (...change) => editor.current?.applyExternal(...change) ?? false,
      isComposing: () => editor.current?.view.composing ?? false,
      place: () => editor.current?.place(),
      goTo: (place, isWriting) => editor.current?.goTo(place, isWriting),
    }),
    [value],
  );

  return <div ref={host} className="note-editor" />;
}

/** A long note is read in steps that are short enough for typing in between. */
const FIRST_STEP_MS = 60;
const STEP_MS = 30;
const BLOCKS_AT_ONCE = 400;
const QUIET_MS = 300;
const LONG_NOTE_BLOCKS = 300;

interface LiveEditorOptions extends Omit<PMEditorProps, "docId" | "ref"> {
  /** The short names for the pictures in `value`. */
  addresses: LongAddresses;
}

class LiveEditor {
  readonly view: EditorView;
  readonly #host: HTMLElement;
  readonly #latest: () => LiveEditorOptions;
  readonly #text = new NoteText();
  #reading: Reading;
  #stopKeeping: (() => void) | undefined;
  #nextStep: ReturnType<typeof setTimeout> | undefined;
  #pressedAt = -Infinity;
  #wasEscape = false;

  constructor(host: HTMLElement, latest: () => LiveEditorOptions) {
    const { value, addresses } = latest();
    this.#host = host;
    this.#latest = latest;
    this.#reading = this.#text.startReading(value);
    const doc = docOf(this.#reading.take(FIRST_STEP_MS));
    const pastePicture = () => pasteCopiedPicture(this.view, addresses);
    this.view = new EditorView(host, {
      state: EditorState.create({
        doc,
        selection: startOfText(doc),
        plugins: [
          history(),
          editedAt,
          dropCursor({ color: "var(--accent)", width: 2 }),
          gapCursor(),
          keymap(buildKeymap({ onSave: () => latest().onSave() })),
          keymap({ "Mod-v": pastePicture, "Shift-Insert": pastePicture }),
          keymap(baseKeymap),
          zuravuInputRules,
          columnResizing(),
          tableEditing(),
          caretInCode,
          keepTypingLink,
          leaveLinkedCode,
          inlineHtml,
          longText,
          spareLine,
          tableMenu,
          addressField(addresses),
        ],
      }),
      nodeViews: buildNodeViews(addresses),
      attributes: ({ doc }) => ({
        class: `zuravu zuravu-pm${doc.childCount > LONG_NOTE_BLOCKS ? " long" : ""}`,
        role: "textbox",
        "aria-multiline": "true",
        "aria-label": "Note text",
      }),
      dispatchTransaction: (tr) => {
        // The editor library would delete a whole list without leaving a line in its place.
        if (tr.getMeta("uiEvent") === "cut") tr = deleteChosen(this.view.state).scrollIntoView();
        // Undo first takes back the formatting that was made from typed marks, and then the marks.
        // What was typed just before pasting stays.
        if (tr.getMeta(zuravuInputRules) || tr.getMeta("paste")) closeHistory(tr);
        const state = this.view.state.apply(tr);
        this.view.updateState(state);
        if (tr.docChanged && !tr.getMeta(EXTERNAL)) latest().onDocChanged();
        latest().onHistory(canUndo(state), canRedo(state));
      },
      handleTextInput: (view, _from, _to, text) =>
        this.#typeOnSelected(text) || typeAfterFormula(view, text),
      handleClickOn: (_view, _pos, node) => {
        if (node.type.name !== "wikilink") return false;
        latest().onOpenWikiLink(textAttr(node, "target"));
        return true;
      },
      handleClick: (_view, _pos, event) => this.#openLink(event),
      handleDOMEvents: {
        keydown: (_view, event) => this.#letTabLeave(event),
        click: (_view, event) => this.#onPageClick(event),
        auxclick: (_view, event) => this.#onPageClick(event),
        mousedown: (_view, event) => this.#onPressBelow(event),
      },
      handleKeyDown: (_view, { ctrlKey, metaKey, key }) => {
        // These keys go to the end of the note, so the rest of it has to be read first.
        if ((ctrlKey || metaKey) && /^(a|End|ArrowDown)$/i.test(key)) this.#readRest();
        return false;
      },
      handlePaste: (view, event, page) => pasteText(view, event, page, addresses),
      handleDrop: dropLines,
      transformPastedHTML: (html) => tidyPastedHtml(addresses.shorten(withAddressOfCopy(html))),
      transformPastedText: (text) => addresses.shorten(text),
      transformCopied: (copy, { state }) => asCopied(copy, state.selection),
      clipboardTextSerializer: copyAsText,
      clipboardSerializer: copySerializer,
    });
    const pressed = () => void (this.#pressedAt = performance.now());
    this.view.dom.addEventListener("keydown", pressed, true);
    this.view.dom.addEventListener("mousedown", pressed, true);
    this.#readOn();
  }

  destroy(): void {
    this.#stopKeeping?.();
    clearTimeout(this.#nextStep);
    this.view.destroy();
  }

  run(command: Command): void {
    // An address that is being typed in the field beside the text is completed first.
    this.view.focus();
    command(this.view.state, this.view.dispatch);
  }

  applyAction(action: FormatAction): void {
    this.run((state, dispatch) => applyPmAction(state, dispatch, action));
    this.view.focus();
  }

  typeAtEnd(words: string): void {
    this.#readRest();
    const { tr } = this.view.state;
    for (const [at, line] of words.split("\n").entries()) {
      if (at > 0 || tr.doc.lastChild?.type.name !== "paragraph") {
        tr.insert(tr.doc.content.size, noteSchema.node("paragraph"));
      }
      if (line) tr.insert(tr.doc.content.size - 1, noteSchema.text(line));
    }
    tr.setSelection(TextSelection.create(tr.doc, tr.doc.content.size - 1));
    this.view.focus();
    this.view.dispatch(tr.scrollIntoView());
  }

  getMarkdown(): string {
    return this.#text.write(this.view.state.doc);
  }

  applyExternal(markdown: string, base: string | undefined, origin: ChangeOrigin): boolean {
    if (isTooDeep(markdown)) throw new Error("no page can be made of it");
    this.#readRest();
    const tr = changeToText(this.view.state, this.#text, markdown, base);
    if (tr && origin === "device") {
      // A change by the assistant can be undone as one step.
      this.view.dispatch(closeHistory(tr));
      this.view.dispatch(closeHistory(this.view.state.tr));
    } else if (tr) {
      this.view.dispatch(withOwnItem(this.view.state, tr).setMeta("addToHistory", false));
    }
    // Markdown doesn't contain a space or an empty line that was just typed.
    return this.getMarkdown() !== markdown;
  }

  place(): Place {
    const { view } = this;
    const { top, height, left, width } = this.#host.getBoundingClientRect();
    let pos = view.state.selection.head;
    if (this.#belowEdge(pos) < 0 || this.#belowEdge(pos) > height) {
      pos = view.posAtCoords({ left: left + width / 2, top: top + 1 })?.pos ?? 0;
    }
    return { at: this.#text.offsetOf(view.state.doc, pos), below: this.#belowEdge(pos) };
  }

  #belowEdge(pos = this.view.state.selection.head): number {
    return this.view.coordsAtPos(pos).top - this.#host.getBoundingClientRect().top;
  }

  goTo({ at, below }: Place, isWriting: boolean): void {
    let found = this.#text.placeOf(at);
    for (; !found; found = this.#text.placeOf(at)) this.#append(this.#reading.take(FIRST_STEP_MS));
    const { tr } = this.view.state;
    const near = Selection.near(tr.doc.resolve(found.pos));
    // A typed letter would replace a divider, or become part of the text above.
    const isTaken = near instanceof NodeSelection && near.node.type.name !== "math_block";
    if (isWriting && (found.isEmptyLine || isTaken)) {
      tr.insert(found.pos, noteSchema.node("paragraph")).setMeta(spareLine, found.pos);
    }
    tr.setSelection(Selection.near(tr.doc.resolve(found.pos)));
    this.view.dispatch(tr.setMeta(EXTERNAL, true).setMeta("addToHistory", false));
    if (isWriting) this.view.focus();
    this.#stopKeeping = keepInPlace(this.view.dom, () => this.#belowEdge() - below);
  }

  #readOn(delayMs = 0): void {
    if (this.#reading.isTaken) return;
    this.#nextStep = setTimeout(() => {
      try {
        this.#readStep();
      } catch {
        this.#latest().onFailed();
      }
    }, delayMs);
  }

  #readStep(): void {
    const { ready, isRead } = this.#reading;
    if (ready < BLOCKS_AT_ONCE && !isRead) this.#reading.readFor(STEP_MS);
    // The user would notice a pause, and could lose the cursor or a letter that was just typed.
    else if (this.view.composing || performance.now() - this.#pressedAt < QUIET_MS) {
      return this.#readOn(QUIET_MS);
    } else this.#append(this.#reading.take(0));
    this.#readOn();
  }

  #readRest(): void {
    clearTimeout(this.#nextStep);
    this.#append(this.#reading.take());
  }

  #append(blocks: Node[]): void {
    if (!blocks.length) return;
    const { tr, doc } = this.view.state;
    tr.insert(doc.content.size, blocks).setMeta(EXTERNAL, true).setMeta("addToHistory", false);
    this.view.dispatch(tr);
  }

  /** Tab has its own functions in a note. After Escape, it leaves the text. */
  #letTabLeave({ key }: KeyboardEvent): boolean {
    const leaves = key === "Tab" && this.#wasEscape;
    if (key !== "Shift") this.#wasEscape = key === "Escape";
    return leaves;
  }

  // Text in several blocks is replaced, a selected equation gets the letters, and after a selected
  // link or picture they are added as text.
  #typeOnSelected(text: string): boolean {
    const { selection, tr } = this.view.state;
    if (!selection.$from.sameParent(selection.$to) && selection instanceof TextSelection) {
      this.view.dispatch(deleteChosen(this.view.state).insertText(text).scrollIntoView());
      return true;
    }
    if (!(selection instanceof NodeSelection)) return false;
    if (selection.node.isInline) {
      this.run(
        afterSelected((state, dispatch) => {
          dispatch?.(state.tr.insertText(text).scrollIntoView());
          return true;
        }),
      );
      return true;
    }
    if (selection.node.type.name !== "math_block") return false;
    const src = textAttr(selection.node, "src") + text;
    tr.setNodeAttribute(selection.from, "src", src);
    this.view.dispatch(tr.setSelection(NodeSelection.create(tr.doc, selection.from)));
    return true;
  }

  #openLink(event: MouseEvent): boolean {
    const address = linkAt(event)?.getAttribute("href")?.trim();
    if (!address || !isOpenable(address)) return false;
    this.#latest().onOpenLink?.(address);
    return true;
  }

  #onPageClick(event: MouseEvent): boolean {
    // If the browser followed the link, the application would be replaced by that page.
    if (linkAt(event)) event.preventDefault();
    const box = event.target;
    if (!(box instanceof HTMLInputElement) || !box.classList.contains(TASK_CHECK)) return false;
    const item = findAround(
      this.view.state.doc.resolve(this.view.posAtDOM(box.nextSibling!, 0)),
      "list_item",
    );
    if (!item) return false;
    const checked = !item.node.attrs["checked"];
    this.view.dispatch(this.view.state.tr.setNodeAttribute(item.pos, "checked", checked));
    return true;
  }

  /** A click below a table or drawing at the end of the note creates an empty line there. */
  #onPressBelow(event: MouseEvent): boolean {
    const { dom, state } = this.view;
    const last = dom.lastElementChild;
    if (event.target !== dom || !last || !this.view.editable) return false;
    if (event.clientY <= last.getBoundingClientRect().bottom) return false;
    if (state.doc.lastChild?.type.name === "paragraph") return false;
    event.preventDefault();
    const end = state.doc.content.size;
    const tr = state.tr.insert(end, noteSchema.nodes["paragraph"]!.create());
    tr.setMeta("addToHistory", false).setMeta(spareLine, end);
    this.view.dispatch(tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView());
    this.view.focus();
    return true;
  }
}

/**
 * Where the first words go. Code at the top would look as if somebody were writing in it, and the
 * first letter would replace a selected drawing.
 */
function startOfText(doc: Node): Selection {
  let start = 0;
  doc.descendants((node, pos) => {
    if (!start && node.isTextblock && !node.type.spec.code) start = pos + 1;
    return !start;
  });
  return start ? TextSelection.create(doc, start) : endOf(doc);
}

function linkAt(event: MouseEvent): Element | null {
  return event.target instanceof Element ? event.target.closest("a") : null;
}
