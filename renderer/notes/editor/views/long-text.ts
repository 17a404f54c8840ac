import type { Node } from "prosemirror-model";
import { Plugin } from "prosemirror-state";
import { Decoration, DecorationSet } from "prosemirror-view";
import { PORTION_LENGTH, portionEnds } from "../../portions.ts";

/** Lays out the long paragraphs of the page in portions. */
export const longText: Plugin<DecorationSet> = new Plugin<DecorationSet>({
  state: {
    init: (_config, { doc }) => portionsIn(doc),
    apply: (tr, portions) => (tr.docChanged ? portionsIn(tr.doc) : portions),
  },
  props: {
    decorations: (state) => longText.getState(state),
  },
});

function portionsIn(doc: Node): DecorationSet {
  const portions: Decoration[] = [];
  doc.descendants((node, pos) => {
    if (node.nodeSize <= PORTION_LENGTH || node.type.spec.code) return false;
    if (!node.isTextblock) return true;
    const text = node.textBetween(0, node.content.size, "", ({ type }) =>
      type.name === "hard_break" ? "\n" : "\ufffc",
    );
    let start = pos + 1;
    for (const end of [...portionEnds(text), text.length].map((end) => pos + 1 + end)) {
      // Words in bold or a link would each be a block.
      if (node.childCount === 1) portions.push(Decoration.inline(start, end, PORTION));
      else if (start > pos + 1) portions.push(Decoration.widget(start, lineEnd, { key: "end" }));
      start = end;
    }
    return false;
  });
  return DecorationSet.create(doc, portions);
}

const PORTION = { class: "portion" };

function lineEnd(): HTMLElement {
  const end = document.createElement("span");
  end.className = "portion-end";
  return end;
}
