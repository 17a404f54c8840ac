// Everything in a note that isn't just text has a view of its own, which draws it.

import type { Node } from "prosemirror-model";
import type { NodeView, NodeViewConstructor, ViewMutationRecord } from "prosemirror-view";
import { createElement } from "react";
import type { LongAddresses } from "../../../../shared/long-addresses.ts";
import { NoteAddresses } from "../../addresses.ts";
import { ReducedMotionImage } from "../../render/ReducedMotionImage.tsx";
import { sanitizeHtml } from "../../render/sanitize.ts";
import { textAttr } from "../schema.ts";
import { CodeFenceView, MermaidView } from "./code-views.ts";
import { MathBlockView, MathInlineView } from "./math-views.ts";
import { element } from "./panel-view.ts";
import { ReactIsland } from "./react-island.ts";

export function buildNodeViews(addresses: LongAddresses): Record<string, NodeViewConstructor> {
  return {
    code_block: (node, view, getPos) =>
      node.attrs["lang"] === "mermaid"
        ? new MermaidView(node, view, getPos)
        : new CodeFenceView(node, view, getPos),
    math_block: (node, view, getPos) => new MathBlockView(node, view, getPos),
    math_inline: (node, view, getPos) => new MathInlineView(node, view, getPos),
    image: (node) => new ImageView(node, addresses),
    html_block: (node) => new HtmlView(node, element("div", "zuravu-pm-html"), addresses),
    html_inline: (node) => new HtmlView(node, element("span", "zuravu-pm-html-inline"), addresses),
    list_item: (node) => new ListItemView(node),
  };
}

class ImageView implements NodeView {
  readonly dom = element("span", "zuravu-pm-image");
  readonly #type: Node["type"];
  readonly #island = new ReactIsland(this.dom);
  readonly #addresses: LongAddresses;

  constructor(node: Node, addresses: LongAddresses) {
    this.#type = node.type;
    this.#addresses = addresses;
    this.update(node);
  }

  update(node: Node): boolean {
    if (node.type !== this.#type) return false;
    const { src, alt, title } = node.attrs as { src: string; alt: string; title: string | null };
    this.#island.render(
      createElement(
        NoteAddresses,
        { value: this.#addresses },
        createElement(ReducedMotionImage, {
          src: src || undefined,
          alt,
          ...(title ? { title } : {}),
        }),
      ),
    );
    return true;
  }

  ignoreMutation(): boolean {
    return true;
  }

  destroy(): void {
    this.#island.remove();
  }
}

/** Raw HTML. Only the harmless part is shown, but the note keeps all of it. */
class HtmlView implements NodeView {
  readonly dom: HTMLElement;
  readonly #type: Node["type"];
  readonly #addresses: LongAddresses;

  constructor(node: Node, dom: HTMLElement, addresses: LongAddresses) {
    this.dom = dom;
    this.#addresses = addresses;
    this.#type = node.type;
    this.update(node);
  }

  update(node: Node): boolean {
    if (node.type !== this.#type) return false;
    this.dom.innerHTML = sanitizeHtml(this.#addresses.restore(textAttr(node, "value")));
    return true;
  }

  ignoreMutation(): boolean {
    return true;
  }
}

export const TASK_CHECK = "zuravu-pm-task-check";

class ListItemView implements NodeView {
  readonly dom = document.createElement("li");
  readonly contentDOM: HTMLElement;
  readonly #box: HTMLInputElement | undefined;
  readonly #type: Node["type"];

  constructor(node: Node) {
    this.#type = node.type;
    if (node.attrs["checked"] === null) {
      this.contentDOM = this.dom;
      return;
    }
    this.dom.className = "task-list-item";
    this.#box = document.createElement("input");
    this.#box.type = "checkbox";
    this.#box.className = TASK_CHECK;
    this.#box.contentEditable = "false";
    this.#box.ariaLabel = "Done";
    this.contentDOM = element("div", "zuravu-pm-task-body");
    this.dom.append(this.#box, this.contentDOM);
    this.update(node);
  }

  update(node: Node): boolean {
    const checked = node.attrs["checked"] as boolean | null;
    if (node.type !== this.#type || (checked !== null) !== (this.#box !== undefined)) return false;
    if (this.#box && checked !== null) {
      this.#box.checked = checked;
      this.#box.dataset["checked"] = this.dom.dataset["checked"] = String(checked);
    }
    return true;
  }

  /** Clicking the checkbox must not move the cursor. */
  stopEvent(event: Event): boolean {
    return event.type === "mousedown" && event.target === this.#box;
  }

  ignoreMutation(mutation: ViewMutationRecord): boolean {
    return mutation.type !== "selection" && !this.contentDOM.contains(mutation.target);
  }
}
