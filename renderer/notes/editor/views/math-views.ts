/*
 * Shows formulas with KaTeX and lets the user edit their source, which is stored in the "src"
 * attribute of the node. Block formulas are edited in the panel, with a preview below that follows
 * the node. Inline formulas get a small text field instead, whose value reaches the note only when
 * the field closes.
 */
import type { ViewUpdate } from "@codemirror/view";
import type { Node } from "prosemirror-model";
import type { Transaction } from "prosemirror-state";
import type { EditorView, NodeView } from "prosemirror-view";
import { zoom } from "../../../lib/zoom.ts";
import { renderKatex } from "../../render/math.ts";
import { textAttr } from "../schema.ts";
import { element, PanelView, type GetPos } from "./panel-view.ts";
import "katex/dist/katex.min.css";

export class MathBlockView extends PanelView {
  protected readonly kind = "math";
  #preview: HTMLElement | undefined;

  constructor(node: Node, view: EditorView, getPos: GetPos) {
    super(node, view, getPos, "zuravu-pm-math-block");
    this.draw();
  }

  protected sourceOf(node: Node): string {
    return textAttr(node, "src");
  }

  protected draw(): void {
    this.shown.replaceChildren(typeset(this.sourceOf(this.node), true));
  }

  protected send(tr: Transaction, start: number, update: ViewUpdate): void {
    // The source is an attribute and not content, so the whole text is stored and no positions
    // have to be converted.
    tr.setNodeAttribute(start, "src", update.state.doc.toString());
  }

  protected override opened(_head: HTMLElement, panel: HTMLElement): void {
    this.#preview = element("div", "zuravu-pm-embed-preview");
    panel.append(this.#preview);
    this.changedWhileOpen();
  }

  protected override changedWhileOpen(): void {
    this.#preview?.replaceChildren(typeset(this.sourceOf(this.node), true));
  }

  protected override closed(): void {
    this.#preview = undefined;
  }
}

export class MathInlineView implements NodeView {
  readonly dom = element("span", "zuravu-pm-math-inline");
  readonly #view: EditorView;
  readonly #getPos: GetPos;
  #node: Node;
  /**
   * Set exactly while the formula is being edited. The other methods use it to decide whether they
   * may redraw.
   */
  #field: HTMLInputElement | undefined;

  constructor(node: Node, view: EditorView, getPos: GetPos) {
    this.#node = node;
    this.#view = view;
    this.#getPos = getPos;
    this.#draw();
    this.dom.addEventListener("mousedown", (event) => {
      if (this.#field || event.button !== 0 || !view.editable) return;
      // Otherwise the browser would go on to move the focus to the note, and the blur would close
      // the new field at once.
      event.preventDefault();
      this.#open();
    });
  }

  update(node: Node): boolean {
    this.#node = node;
    // Drawing replaces all children, so it would throw out the open field. #close draws the
    // formula later.
    if (!this.#field) this.#draw();
    return true;
  }

  stopEvent(event: Event): boolean {
    // Keys and clicks in the field belong to the field and must not reach the note's own handlers.
    return event.target === this.#field;
  }

  ignoreMutation(): boolean {
    return true;
  }

  destroy(): void {
    // Removing the field makes it lose the focus, which would change a node that no longer exists.
    this.#field = undefined;
  }

  #draw(): void {
    this.dom.replaceChildren(typeset(textAttr(this.#node, "src"), false));
  }

  #open(): void {
    const field = document.createElement("input");
    field.className = "zuravu-pm-math-input";
    field.spellcheck = false;
    field.value = textAttr(this.#node, "src");
    field.addEventListener("keydown", (event) => {
      if (event.key !== "Enter" && event.key !== "Escape") return;
      event.preventDefault();
      // Closing comes before the change of focus. The blur that follows would save the text even
      // after Escape, but it then finds no field and does nothing.
      this.#close({ keep: event.key === "Enter" });
      this.#view.focus();
    });
    field.addEventListener("blur", () => this.#close({ keep: true }));
    this.#field = field;
    this.dom.classList.add("editing");
    this.dom.append(field);
    // Whatever is outside the page isn't visible.
    const edge = this.#view.dom.getBoundingClientRect().right - 8;
    // The field can only be measured once it is in the page. If it sticks out by 30 px and zoom()
    // is 1.5, it moves 20 px to the left.
    const beyond = field.getBoundingClientRect().right - edge;
    if (beyond > 0) field.style.left = `${-beyond / zoom()}px`;
    field.focus();
    field.select();
  }

  #close({ keep }: { keep: boolean }): void {
    const field = this.#field;
    if (!field) return;
    // This has to happen before the dispatch and the redraw: both can remove the field, and its
    // blur calls this method again.
    this.#field = undefined;
    this.dom.classList.remove("editing");
    const pos = this.#getPos();
    // The position is undefined if the node has left the note. An unchanged formula causes no
    // transaction.
    if (keep && pos !== undefined && field.value !== this.#node.attrs["src"]) {
      this.#view.dispatch(this.#view.state.tr.setNodeAttribute(pos, "src", field.value));
    }
    // Needed after Escape too, as this is what takes the field out of the page.
    this.#draw();
  }
}

function typeset(source: string, display: boolean): HTMLElement {
  const box = element(display ? "div" : "span", "zuravu-pm-math-render");
  const formula = document.createElement("span");
  renderKatex(formula, source, display);
  box.append(formula);
  return box;
}
