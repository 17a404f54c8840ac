// Draws everything in a note that isn't just text. A view without `update` is drawn anew each time.

import type { Node } from "prosemirror-model";
import type { NodeView, NodeViewConstructor } from "prosemirror-view";
import { createElement } from "react";
import type { LongAddresses } from "../../../../shared/long-addresses.ts";
import { NoteAddresses } from "../../addresses.ts";
import { ReducedMotionImage } from "../../render/ReducedMotionImage.tsx";
import { sanitizeHtml } from "../../render/sanitize.ts";
import { textAttr } from "../schema.ts";
import { CodeFenceView, isDiagram, MermaidView } from "./code-views.ts";
import { MathBlockView, MathInlineView } from "./math-views.ts";
import { element } from "./panel-view.ts";
import { ReactIsland } from "./react-island.ts";

export function buildNodeViews(addresses: LongAddresses): Record<string, NodeViewConstructor> {
  return {
    // The class is chosen only when a view is created. If the language later changes to or from a
    // diagram, CodeView.update returns false and ProseMirror comes back here.
    code_block: (node, view, getPos) =>
      isDiagram(node) ? new MermaidView(node, view, getPos) : new CodeFenceView(node, view, getPos),
    math_block: (node, view, getPos) => new MathBlockView(node, view, getPos),
    math_inline: (node, view, getPos) => new MathInlineView(node, view, getPos),
    image: (node) => imageView(node, addresses),
    html_block: (node) => htmlView(node, element("div", "zuravu-pm-html"), addresses),
    html_inline: (node) => htmlView(node, element("span", "zuravu-pm-html-inline"), addresses),
    list_item: (node) => listItemView(node),
  };
}

function imageView(node: Node, addresses: LongAddresses): NodeView {
  const { src, alt, title } = node.attrs as { src: string; alt: string; title: string | null };
  // An empty address becomes undefined, so that the picture gets no src at all, and an empty title
  // is left out.
  const props = { src: src || undefined, alt, ...(title && { title }) };
  const image = createElement(ReducedMotionImage, props);
  const island = new ReactIsland(element("span", "zuravu-pm-image"));
  island.render(createElement(NoteAddresses, { value: addresses }, image));
  // React changes the content on its own, and ProseMirror must not read that as an edit. The
  // island has to be removed together with the view.
  return { dom: island.dom, ignoreMutation: () => true, destroy: () => island.remove() };
}

/** Raw HTML. Only the harmless part is shown, but the note keeps all of it. */
function htmlView(node: Node, dom: HTMLElement, addresses: LongAddresses): NodeView {
  // The long addresses are put back before sanitizing, so the sanitizer sees exactly the text that
  // would be inserted.
  dom.innerHTML = sanitizeHtml(addresses.restore(textAttr(node, "value")));
  return { dom, ignoreMutation: () => true };
}

export const TASK_CHECK = "zuravu-pm-task-check";

function listItemView(item: Node): NodeView {
  const dom = document.createElement("li");
  const day = item.attrs["day"] as number | null;
  // Sets the number shown at the item, which also moves the count for the items after it.
  if (day) dom.value = day;
  // Ordinary items have no update function and need no box, so the content goes straight into the
  // li.
  if (item.attrs["checked"] === null) return { dom, contentDOM: dom };

  dom.className = "task-list-item";
  const box = document.createElement("input");
  box.type = "checkbox";
  box.className = TASK_CHECK;
  box.contentEditable = "false";
  box.ariaLabel = "Done";
  const contentDOM = element("div", "zuravu-pm-task-body");
  dom.append(box, contentDOM);
  const update = (node: Node) => {
    const checked = node.attrs["checked"] as boolean | null;
    // The number and the box were fixed when the view was created. If the day changes or the item
    // stops being a task, a new view is needed.
    if (checked === null || node.attrs["day"] !== day) return false;
    box.checked = checked;
    box.dataset["checked"] = dom.dataset["checked"] = String(checked);
    return true;
  };
  // The first state is set by the same function, so the box and both data attributes agree from
  // the start.
  update(item);
  return {
    dom,
    contentDOM,
    update,
    // Clicking the checkbox must not move the cursor.
    stopEvent: ({ type, target }) => type === "mousedown" && target === box,
    // Changes to the box and to the attributes of the li are made here and aren't edits. Text in
    // the body and selection changes still reach ProseMirror.
    ignoreMutation: ({ type, target }) => type !== "selection" && !contentDOM.contains(target),
  };
}
