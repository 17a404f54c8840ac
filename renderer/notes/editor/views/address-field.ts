// A field for the address of a link or picture, or for the title in a wiki link. At the bottom, it
// covers no text around the link. Enter and leaving the field save the address; Escape doesn't.

import type { Mark, Node } from "prosemirror-model";
import {
  AllSelection,
  NodeSelection,
  Plugin,
  TextSelection,
  type EditorState,
  type PluginView,
} from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import type { LongAddresses } from "../../../../shared/long-addresses.ts";
import { NEW_TARGET } from "../commands.ts";
import { isTakenBack } from "../own-history.ts";
import { noteSchema, textAttr } from "../schema.ts";
import { element } from "./panel-view.ts";

/** Addresses that new links and pictures have until the user enters a real one. */
const NOT_GIVEN = new Set(["", "url", NEW_TARGET]);
const ROOM_PX = 48;

export const addressField = (addresses: LongAddresses): Plugin =>
  new Plugin({ view: (view) => new AddressField(view, addresses) });

interface Addressed {
  address: string;
  from: number;
  to: number;
  /** The attribute in which a picture or wiki link stores its address. */
  attr?: "src" | "target";
  link?: Mark;
}

const linkOf = (node: Node | null | undefined) =>
  noteSchema.marks["link"]!.isInSet(node?.marks ?? []);

const addressedAt = (state: EditorState) => addressedAtStart(state) ?? linkOverSelection(state);

function addressedAtStart({ selection }: EditorState): Addressed | undefined {
  const { $from, from, to } = selection;
  const ofNode = (node: Node, start: number): Addressed | undefined => {
    const attr = ({ image: "src", wikilink: "target" } as const)[node.type.name];
    return attr && { address: textAttr(node, attr), attr, from: start, to: start + node.nodeSize };
  };
  if (selection instanceof NodeSelection) return ofNode(selection.node, from);
  if (!(selection instanceof TextSelection)) return undefined;
  const { nodeBefore, nodeAfter } = $from;
  if (selection.empty && nodeBefore?.type.name === "wikilink") {
    return ofNode(nodeBefore, from - nodeBefore.nodeSize);
  }
  if (selection.empty && nodeAfter?.type.name === "wikilink") return ofNode(nodeAfter, from);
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

/** One link for all selected words, even in several paragraphs. Spaces and code are left out. */
function linkOverSelection({ selection, doc }: EditorState): Addressed | undefined {
  if (!(selection instanceof TextSelection || selection instanceof AllSelection)) return undefined;
  const { from, to } = selection;
  let found: Addressed | undefined;
  let isOne = true;
  doc.nodesBetween(from, to, (node, pos) => {
    if (!isOne || !node.isInline) return isOne && !node.type.spec.code;
    const link = linkOf(node);
    if (link && (!found?.link || link.eq(found.link))) {
      const address = link.attrs["href"] as string;
      found = { address, link, from: found?.from ?? pos, to: pos + node.nodeSize };
    } else isOne = node.text?.slice(Math.max(0, from - pos), to - pos).trim() === "";
    return false;
  });
  return isOne ? found : undefined;
}

class AddressField implements PluginView {
  readonly #view: EditorView;
  readonly #addresses: LongAddresses;
  readonly #dom = element("label", "zuravu-pm-address");
  readonly #label = document.createElement("span");
  readonly #field = document.createElement("input");
  #isCancelled = false;

  constructor(view: EditorView, addresses: LongAddresses) {
    this.#view = view;
    this.#addresses = addresses;
    this.#field.type = "text";
    this.#field.spellcheck = false;
    this.#dom.append(this.#label, this.#field);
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
    const found = view.editable ? addressedAt(view.state) : undefined;
    // The address of a picture that is stored in the note has millions of letters.
    const isPicture = found && this.#addresses.restorePieces(found.address).length > 1;
    this.#dom.hidden = !found || !!isPicture;
    if (!found || isPicture) return;
    const isNote = found.attr === "target";
    this.#label.textContent = isNote ? "Note" : "Address";
    this.#field.placeholder = isNote ? "Title of the note" : "https://…";
    if (document.activeElement !== this.#field) this.#field.value = found.address;
    this.#place(found);
    const isNew =
      before && addressedAt(before)?.address !== found.address && !before.doc.eq(view.state.doc);
    // The link was created without a selection, and the user is still typing its text.
    const isTyped = noteSchema.marks["link"]!.isInSet(before?.storedMarks ?? []);
    if (
      isNew &&
      !isTyped &&
      !isTakenBack(view.state) &&
      NOT_GIVEN.has(found.address) &&
      view.hasFocus()
    )
      this.#edit();
  }

  destroy(): void {
    this.#isCancelled = true;
    this.#dom.remove();
  }

  /** Shows the field at the top if the link is at the bottom. */
  #place({ to }: Addressed): void {
    const page = this.#dom.parentElement?.getBoundingClientRect();
    const isLow = page && this.#view.coordsAtPos(to, -1).bottom > page.bottom - ROOM_PX;
    this.#dom.style.bottom = isLow ? `calc(100% - ${ROOM_PX}px)` : "";
  }

  #edit(): void {
    // After the action has given the focus back to the note, but before the next key.
    queueMicrotask(() => {
      if (this.#dom.hidden) return;
      this.#field.focus();
      this.#field.select();
    });
  }

  #keep(): void {
    const found = addressedAt(this.#view.state);
    if (!found) return;
    const typed = this.#addresses.shorten(this.#field.value.trim());
    // These characters would end a wiki link.
    const address = found.attr === "target" ? typed.replace(/[[\]|]+/g, " ").trim() : typed;
    if (address === found.address || (found.attr === "target" && !address)) return;
    const { tr } = this.#view.state;
    if (found.attr) tr.setNodeAttribute(found.from, found.attr, address);
    else if (found.link) {
      tr.removeMark(found.from, found.to, found.link);
      const link = found.link.type.create({ ...found.link.attrs, href: address });
      if (address) tr.addMark(found.from, found.to, link);
    }
    this.#view.dispatch(tr);
  }

  /** Gives the focus back to the note, with the cursor after the link. */
  #leave(): void {
    const end = addressedAt(this.#view.state)?.to;
    this.#view.focus();
    if (end === undefined) return;
    const { tr } = this.#view.state;
    this.#view.dispatch(tr.setSelection(TextSelection.create(tr.doc, end)).scrollIntoView());
  }
}
