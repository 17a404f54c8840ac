// Code, diagrams and large formulas open a panel with a small code editor. Every change in it goes
// into the note at once, so leaving the panel keeps the changes, and undo takes them back.

import type { EditorView as CodeView, ViewUpdate } from "@codemirror/view";
import type { Node } from "prosemirror-model";
import { Plugin, Selection, TextSelection, type Transaction } from "prosemirror-state";
import type { Decoration, EditorView, NodeView, ViewMutationRecord } from "prosemirror-view";
import { textSpan } from "../../../../shared/text-diff.ts";
import { shortcut } from "../../../lib/shortcuts.ts";
import { EXTERNAL } from "../external-change.ts";
import { noteSchema } from "../schema.ts";
import { makeInnerCM } from "./inner-editor.ts";

/** Removes the line that was created on leaving a drawing, if nothing is written there. */
export const spareLine: Plugin<number | null> = new Plugin<number | null>({
  state: {
    init: () => null,
    apply(tr, pos) {
      const made = tr.getMeta(spareLine) as number | undefined;
      if (made !== undefined) return made;
      const { pos: now, deleted } = tr.mapping.mapResult(pos ?? 0);
      return pos === null || deleted ? null : now;
    },
  },
  appendTransaction(_transactions, _before, state) {
    const pos = spareLine.getState(state) ?? null;
    const line = pos === null ? null : state.doc.nodeAt(pos);
    if (pos === null || (line && state.selection.from === pos + 1)) return null;
    const { tr } = state;
    if (
      line?.type.name === "paragraph" &&
      !line.content.size &&
      state.doc.resolve(pos).parent.childCount > 1
    ) {
      tr.delete(pos, pos + line.nodeSize)
        .setMeta("addToHistory", false)
        .setMeta(EXTERNAL, true);
    }
    return tr.setMeta(spareLine, null);
  },
});

export type GetPos = () => number | undefined;

export abstract class PanelView implements NodeView {
  readonly dom = document.createElement("div");
  protected readonly shown = element("div", "zuravu-pm-shown");
  protected inner: CodeView | undefined;
  protected node: Node;
  protected readonly view: EditorView;
  protected readonly getPos: GetPos;

  #panel: HTMLElement | undefined;
  /** Set while a change from the note comes into the inner editor, so that it isn't sent back. */
  #isEcho = false;

  constructor(node: Node, view: EditorView, getPos: GetPos, className: string) {
    this.node = node;
    this.view = view;
    this.getPos = getPos;
    this.dom.className = className;
    this.shown.contentEditable = "false";
    this.dom.append(this.shown);
    this.dom.addEventListener("mousedown", this.#onPress);
    this.dom.addEventListener("focusout", this.#onFocusOut);
  }

  protected abstract readonly kind: string;
  protected abstract sourceOf(node: Node): string;
  /** Draws the node as readers see it. */
  protected abstract draw(): void;
  /** Adds the inner editor's change to the transaction. `start` is the position of the node. */
  protected abstract send(tr: Transaction, start: number, update: ViewUpdate): void;

  /** Called when the panel has been created. More elements can be added to `panel`. */
  protected opened(_head: HTMLElement, _panel: HTMLElement): void {}
  protected changedWhileOpen(): void {}
  protected closed(): void {}

  get isEditing(): boolean {
    return this.#panel !== undefined;
  }

  update(node: Node, _decorations?: readonly Decoration[]): boolean {
    if (node === this.node) return true;
    this.node = node;
    if (!this.inner) this.draw();
    else {
      this.#bringInLine(this.inner, this.sourceOf(node));
      this.changedWhileOpen();
    }
    return true;
  }

  stopEvent(event: Event): boolean {
    // The editor library would prevent the browser from resizing a diagram.
    if (event.type === "mousedown" && isResizing(event as MouseEvent)) return true;
    return this.#panel?.contains(event.target as HTMLElement) ?? false;
  }

  ignoreMutation(_mutation: ViewMutationRecord): boolean {
    return true;
  }

  destroy(): void {
    this.dom.removeEventListener("focusout", this.#onFocusOut);
    this.inner?.destroy();
    this.inner = undefined;
  }

  protected change(work: (tr: Transaction, start: number) => void): void {
    const start = this.getPos();
    if (start === undefined) return;
    const { tr } = this.view.state;
    work(tr, start);
    if (tr.docChanged) this.view.dispatch(tr);
  }

  protected close(): void {
    const inner = this.inner;
    if (!inner) return;
    this.inner = undefined;
    const panel = this.#panel;
    this.#panel = undefined;
    inner.destroy();
    panel?.remove();
    this.dom.classList.remove("editing");
    this.closed();
    this.draw();
  }

  /** Closes the panel after a key press, with the cursor below the node. */
  protected readonly exit = (): void => {
    this.close();
    const start = this.getPos();
    if (start !== undefined) {
      const { tr } = this.view.state;
      const end = start + this.node.nodeSize;
      const $end = tr.doc.resolve(end);
      const below = Selection.findFrom($end, 1);
      const paragraph = noteSchema.nodes["paragraph"]!;
      const isPlace = below instanceof TextSelection && !below.$from.parent.type.spec.code;
      if (!isPlace && $end.parent.canReplaceWith($end.index(), $end.index(), paragraph)) {
        tr.insert(end, paragraph.create()).setMeta("addToHistory", false).setMeta(spareLine, end);
      }
      this.view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(end), 1)));
    }
    this.view.focus();
  };

  readonly #onPress = (event: MouseEvent): void => {
    if (this.inner || event.button !== 0 || !this.view.editable) return;
    if (isResizing(event)) return;
    event.preventDefault();
    this.#open();
  };

  readonly #onFocusOut = (event: FocusEvent): void => {
    const next = event.relatedTarget;
    if (!(next instanceof Element && this.dom.contains(next))) this.close();
  };

  #open(): void {
    const panel = element("div", "zuravu-pm-panel");
    const head = element("div", "zuravu-pm-panel-head");
    head.append(
      element("span", "zuravu-pm-kind", this.kind),
      element("span", "zuravu-pm-hint", `${shortcut("↵")} done · esc cancel`),
    );
    panel.contentEditable = "false";
    panel.append(head);
    this.dom.append(panel);
    this.dom.classList.add("editing");
    this.#panel = panel;
    this.inner = makeInnerCM({
      text: this.sourceOf(this.node),
      parent: panel,
      view: this.view,
      onUpdate: (update) => this.#onInnerUpdate(update),
      onExit: this.exit,
    });
    this.opened(head, panel);
    this.inner.focus();
  }

  #onInnerUpdate(update: ViewUpdate): void {
    if (!update.docChanged || this.#isEcho || !update.view.hasFocus) return;
    this.change((tr, start) => this.send(tr, start, update));
  }

  #bringInLine(inner: CodeView, text: string): void {
    const span = textSpan(inner.state.doc.toString(), text);
    if (!span) return;
    this.#isEcho = true;
    const insert = text.slice(span.start, span.endB);
    inner.dispatch({ changes: { from: span.start, to: span.endA, insert } });
    this.#isEcho = false;
  }
}

/** Dragging the corner of a diagram changes its size and doesn't open the panel. */
function isResizing(event: MouseEvent): boolean {
  const box = (event.target as Element).closest(".mermaid")?.getBoundingClientRect();
  return !!box && box.right - event.clientX < 18 && box.bottom - event.clientY < 18;
}

export function element(tag: string, className: string, text = ""): HTMLElement {
  const created = document.createElement(tag);
  created.className = className;
  created.textContent = text;
  return created;
}
