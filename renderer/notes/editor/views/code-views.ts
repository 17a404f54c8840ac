// Code blocks and diagrams, which are edited in a panel. If the cursor is moved into the code with
// the keyboard, it is shown as plain text in the note, so that no typed letter is lost.

import type { ViewUpdate } from "@codemirror/view";
import type { Node } from "prosemirror-model";
import { Plugin, type Transaction } from "prosemirror-state";
import {
  Decoration,
  DecorationSet,
  type EditorView,
  type ViewMutationRecord,
} from "prosemirror-view";
import { createElement } from "react";
import { Mermaid } from "../../render/Mermaid.tsx";
import { noteSchema, textAttr } from "../schema.ts";
import { highlightInto } from "./highlight.ts";
import { element, PanelView, type GetPos } from "./panel-view.ts";
import { ReactIsland } from "./react-island.ts";
import { whenVisible } from "./when-visible.ts";

/**
 * Each further change starts this wait anew, see #drawSoon.
 */
const DIAGRAM_PAUSE_MS = 300;

/** Marks the code block that contains the cursor. */
export const caretInCode = new Plugin({
  props: {
    // Only the blocks that hold the two ends of the selection are marked. A code block that lies
    // wholly between them stays as it is.
    decorations({ doc, selection: { $from, $to } }) {
      const around = [$from, $to].filter(({ parent }) => parent.type.spec.code);
      if (!around.length) return null;
      return DecorationSet.create(
        doc,
        around.map(($pos) =>
          Decoration.node($pos.before(), $pos.after(), { class: "has-caret" }, CARET),
        ),
      );
    },
  },
});

/**
 * CodeView.update recognises the decoration by this very object, so an equal copy wouldn't be
 * found. Only the caret plugin may pass it.
 */
const CARET = { hasCaret: true };

/**
 * The name has to match exactly: "Mermaid" with a capital letter is an ordinary code block.
 */
export const isDiagram = (code: Node): boolean => code.attrs["lang"] === "mermaid";

/**
 * The shared part of both views. ProseMirror itself writes the code into contentDOM, while draw
 * fills the separate formatted version. Subclasses call draw at the end of their own constructors,
 * because their private fields don't exist yet while this constructor runs.
 */
abstract class CodeView extends PanelView {
  readonly contentDOM = document.createElement("code");
  #hasCaret = false;

  constructor(node: Node, view: EditorView, getPos: GetPos, className: string) {
    super(node, view, getPos, className);
    const source = element("pre", "zuravu-pm-source");
    source.spellcheck = false;
    source.append(this.contentDOM);
    this.dom.append(source);
  }

  /**
   * Returning false makes ProseMirror build a new view, which is needed when the language changes
   * to or from a diagram, as each has its own class. The flag is set before super.update, so that
   * drawing from there on sees the new state.
   */
  override update(node: Node, decorations: readonly Decoration[] = []): boolean {
    if (isDiagram(node) !== isDiagram(this.node)) return false;
    const hadCaret = this.#hasCaret;
    this.#hasCaret = decorations.some(({ spec }) => spec === CARET);
    super.update(node);
    // With the cursor inside, code is drawn without colours and diagrams are drawn late. When it
    // leaves, the final version has to be drawn once, even if the text is the same.
    if (hadCaret && !this.#hasCaret && !this.inner) this.draw();
    return true;
  }

  /**
   * Only changes inside contentDOM are read back as typed text. While the panel is being edited,
   * not even those are, since the text then comes through send.
   */
  override ignoreMutation(mutation: ViewMutationRecord): boolean {
    return this.isEditing || !this.contentDOM.contains(mutation.target);
  }

  protected get hasCaret(): boolean {
    return this.#hasCaret;
  }

  protected sourceOf(node: Node): string {
    return node.textContent;
  }

  /**
   * Copies the changes of the panel into the note. The offsets fromA and toA count in the old
   * text, so shift adds what earlier changes made longer or shorter. With start 10 and "abcdef",
   * turning "b" into "xyz" replaces 12 to 13, and shift grows from 11 to 13. Deleting "e", old
   * offset 4, then removes 17 to 18. ProseMirror allows no empty text node, hence the empty list.
   */
  protected send(tr: Transaction, start: number, update: ViewUpdate): void {
    let shift = start + 1;
    update.changes.iterChanges((fromA, toA, fromB, toB, inserted) => {
      tr.replaceWith(
        shift + fromA,
        shift + toA,
        inserted.length ? noteSchema.text(inserted.toString()) : [],
      );
      shift += toB - fromB - (toA - fromA);
    });
  }
}

export class CodeFenceView extends CodeView {
  protected readonly kind = "code";
  #language: HTMLInputElement | undefined;
  readonly #stopWaiting: () => void;
  #isVisible = false;

  constructor(node: Node, view: EditorView, getPos: GetPos) {
    super(node, view, getPos, "zuravu-pm-code");
    this.draw();
    // Recognising languages takes long, so this waits until the block is visible.
    this.#stopWaiting = whenVisible(this.dom, () => {
      this.#isVisible = true;
      // An open panel has its own editor, so the formatted version isn't redrawn under it.
      if (!this.inner) this.draw();
    });
  }

  override destroy(): void {
    this.#stopWaiting();
    super.destroy();
  }

  protected draw(): void {
    const lang = textAttr(this.node, "lang");
    const head = element("div", "code-h");
    head.append(element("span", "lang", lang || "text"));
    const code = document.createElement("code");
    const text = this.node.textContent;
    // Colouring would run again for each typed letter, so the block stays plain until the cursor
    // leaves; update then calls draw again.
    if (this.#isVisible && !this.hasCaret) highlightInto(code, text, lang);
    else code.textContent = text;
    const block = document.createElement("pre");
    block.append(code);
    this.shown.replaceChildren(head, block);
  }

  protected override opened(head: HTMLElement): void {
    const field = document.createElement("input");
    field.className = "zuravu-pm-lang";
    field.placeholder = "language";
    field.spellcheck = false;
    field.value = textAttr(this.node, "lang");
    field.addEventListener("input", () => {
      const lang = field.value.trim();
      if (lang === this.node.attrs["lang"]) return;
      // Once the name reads "mermaid", update refuses the node and a MermaidView takes the place
      // of this view.
      this.change((tr, start) => tr.setNodeAttribute(start, "lang", lang));
    });
    field.addEventListener("keydown", (event) => {
      if (event.key === "Escape") this.exit();
      if (event.key !== "Enter") return;
      event.preventDefault();
      this.inner?.focus();
    });
    head.firstElementChild!.after(field);
    this.#language = field;
  }

  protected override changedWhileOpen(): void {
    const field = this.#language;
    // The stored name is trimmed: " js" is kept as "js". Writing it back during typing would
    // remove the space and could move the cursor.
    if (field && field !== document.activeElement) field.value = textAttr(this.node, "lang");
  }

  protected override closed(): void {
    this.#language = undefined;
  }
}

/**
 * Has at most one React island at a time, either in the note or in the open panel.
 */
export class MermaidView extends CodeView {
  protected readonly kind = "mermaid";
  #island: ReactIsland | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(node: Node, view: EditorView, getPos: GetPos) {
    super(node, view, getPos, "zuravu-pm-mermaid");
    this.draw();
  }

  override destroy(): void {
    // The timer goes first, or it could still render into an island that has been removed.
    clearTimeout(this.#timer);
    this.#island?.remove();
    super.destroy();
  }

  protected draw(): void {
    // There is no island on the first draw and after the panel has closed, so a new one is put
    // into the note.
    if (!this.#island) this.#replaceIsland(this.shown, "zuravu-pm-mermaid-preview");
    else if (this.hasCaret) this.#drawSoon();
    else this.#render();
  }

  protected override opened(_head: HTMLElement, panel: HTMLElement): void {
    this.#replaceIsland(panel, "zuravu-pm-embed-preview");
  }

  protected override changedWhileOpen(): void {
    this.#drawSoon();
  }

  /**
   * Forgetting the island matters: the next draw would otherwise render into the removed one
   * instead of creating one in the note.
   */
  protected override closed(): void {
    clearTimeout(this.#timer);
    this.#island?.remove();
    this.#island = undefined;
  }

  /** Draws the diagram a little later, because that takes longer than typing a letter. */
  #drawSoon(): void {
    // Letters typed at 0, 100 and 200 ms lead to a single drawing, at 500 ms.
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#render(), DIAGRAM_PAUSE_MS);
  }

  #replaceIsland(parent: HTMLElement, className: string): void {
    this.#island?.remove();
    this.#island = new ReactIsland(element("div", className));
    parent.append(this.#island.dom);
    this.#render();
  }

  #render(): void {
    // The code is read only now, so a delayed drawing shows the newest text.
    this.#island?.render(createElement(Mermaid, { code: this.node.textContent }));
  }
}
