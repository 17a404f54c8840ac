// The address of the link that the caret is in, or of the picture that is selected: to be seen
// and changed below it. Enter and leaving the field keep what was typed, Escape does not.

import type { Mark, Node } from "prosemirror-model";
import { NodeSelection, Plugin, TextSelection, type EditorState } from "prosemirror-state";
import type { PluginView } from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import { noteSchema, textAttr } from "../schema.ts";
import { element } from "./panel-view.ts";

/** What a new link or picture has until somebody names its place. */
const NOT_GIVEN = new Set(["", "url"]);
const GAP_PX = 4;
const EDGE_PX = 8;

export const addressField: Plugin = new Plugin({
  view: (view) => new AddressField(view),
});

interface Addressed {
  address: string;
  from: number;
  to: number;
  /** Undefined for a picture. */
  link?: Mark;
}

function addressedAt({ selection }: EditorState): Addressed | undefined {
  if (selection instanceof NodeSelection && selection.node.type.name === "image") {
    return { address: textAttr(selection.node, "src"), from: selection.from, to: selection.to };
  }
  const { $from, to } = selection;
  if (!(selection instanceof TextSelection)) return undefined;
  const linkOf = (node: Node | null | undefined) =>
    noteSchema.marks["link"]!.isInSet(node?.marks ?? []);
  const { parent } = $from;
  const before = parent.childBefore($from.parentOffset);
  const after = parent.childAfter($from.parentOffset);
  const link = linkOf(after.node) ?? linkOf(before.node);
  if (!link) return undefined;

  let first = linkOf(after.node) === link ? after.index : before.index;
  let last = first;
  while (first > 0 && link.isInSet(parent.child(first - 1).marks)) first--;
  while (last + 1 < parent.childCount && link.isInSet(parent.child(last + 1).marks)) last++;
  const start = $from.start();
  const sizeUpTo = (end: number) =>
    parent.children.slice(0, end).reduce((size, node) => size + node.nodeSize, 0);
  const range = { from: start + sizeUpTo(first), to: start + sizeUpTo(last + 1) };
  return to > range.to ? undefined : { address: link.attrs["href"] as string, link, ...range };
}

class AddressField implements PluginView {
  readonly #view: EditorView;
  readonly #dom = element("label", "zuravu-pm-address");
  readonly #field = document.createElement("input");
  #isCancelled = false;

  constructor(view: EditorView) {
    this.#view = view;
    this.#field.type = "text";
    this.#field.spellcheck = false;
    this.#field.placeholder = "https://…";
    this.#dom.append("Address", this.#field);
    this.#dom.hidden = true;
    this.#field.addEventListener("keydown", (event) => {
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      this.#isCancelled = event.key === "Escape";
      this.#leave();
    });
    this.#field.addEventListener("blur", () => {
      if (!this.#isCancelled) this.#keep();
      this.#isCancelled = false;
      this.update(view);
    });
    view.dom.parentElement?.append(this.#dom);
    this.update(view);
  }

  update(view: EditorView, before?: EditorState): void {
    const host = view.dom.parentElement;
    const found = host && view.editable ? addressedAt(view.state) : undefined;
    this.#dom.hidden = !found;
    if (!host || !found) return;
    if (document.activeElement !== this.#field) this.#field.value = found.address;
    this.#place(host, found);
    const isNew = before && !addressedAt(before) && !before.doc.eq(view.state.doc);
    // The words of a link made without a selection are still being typed.
    const isTyped = noteSchema.marks["link"]!.isInSet(before?.storedMarks ?? []);
    if (isNew && !isTyped && NOT_GIVEN.has(found.address) && view.hasFocus()) this.#edit();
  }

  destroy(): void {
    this.#isCancelled = true;
    this.#dom.remove();
  }

  #place(host: HTMLElement, { from, to }: Addressed): void {
    const hostBox = host.getBoundingClientRect();
    const [start, end] = [this.#view.coordsAtPos(from), this.#view.coordsAtPos(to, -1)];
    const left = end.top > start.top ? this.#view.dom.getBoundingClientRect().left : start.left;
    const most = host.clientWidth - this.#dom.offsetWidth - EDGE_PX;
    this.#dom.style.top = `${end.bottom - hostBox.top + host.scrollTop + GAP_PX}px`;
    this.#dom.style.left = `${Math.max(EDGE_PX, Math.min(left - hostBox.left, most))}px`;
  }

  #edit(): void {
    // After the action that made the link has given the focus back to the note, and before
    // the next key: it would go into the note.
    queueMicrotask(() => {
      if (this.#dom.hidden) return;
      this.#field.focus();
      this.#field.select();
    });
  }

  #keep(): void {
    const found = addressedAt(this.#view.state);
    const address = this.#field.value.trim();
    if (!found || address === found.address) return;
    const { tr } = this.#view.state;
    if (!found.link) tr.setNodeAttribute(found.from, "src", address);
    else {
      tr.removeMark(found.from, found.to, found.link);
      const link = found.link.type.create({ ...found.link.attrs, href: address });
      if (address) tr.addMark(found.from, found.to, link);
    }
    this.#view.dispatch(tr);
  }

  /** Back to the note, to go on behind what was named. */
  #leave(): void {
    const end = addressedAt(this.#view.state)?.to;
    this.#view.focus();
    if (end === undefined) return;
    const { tr } = this.#view.state;
    this.#view.dispatch(tr.setSelection(TextSelection.create(tr.doc, end)).scrollIntoView());
  }
}
