/*
 * Puts an empty marker span at each end that portionEnds finds in a long paragraph. The markers
 * are widget decorations, so the note itself stays unchanged. They are computed anew for the whole
 * note whenever it changes, and kept otherwise.
 */
import type { Node } from "prosemirror-model";
import { Plugin } from "prosemirror-state";
import { Decoration, DecorationSet } from "prosemirror-view";
import { PORTION_LENGTH, portionEnds } from "../../portions.ts";

/** Splits long paragraphs into portions for the layout, see portions.ts. */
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
    // A node this short can't contain a long paragraph, so its children are skipped too.
    if (node.nodeSize <= PORTION_LENGTH || node.type.spec.code) return false;
    if (!node.isTextblock) return true;
    const text = node.textBetween(0, node.content.size, "", ({ type }) =>
      type.name === "hard_break" ? "\n" : "\ufffc",
    );
    for (const end of portionEnds(text)) {
      portions.push(Decoration.widget(pos + 1 + end, lineEnd, { key: "end" }));
    }
    return false;
  });
  return DecorationSet.create(doc, portions);
}

function lineEnd(): HTMLElement {
  const end = document.createElement("span");
  end.className = "portion-end";
  return end;
}
