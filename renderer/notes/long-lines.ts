/*
 * Marks the stretches that portionEnds finds in lines longer than PORTION_LENGTH. The set is built
 * again when the text or the viewport changes; other updates keep the old one.
 */
import { Prec, RangeSetBuilder } from "@codemirror/state";
import { Decoration, ViewPlugin, type DecorationSet, type EditorView } from "@codemirror/view";
import { PORTION_LENGTH, portionEnds } from "./portions.ts";

const PORTION = Decoration.mark({ class: "portion" });

/** Splits long lines of the source into portions for the layout, see portions.ts. */
export const longLines = Prec.highest(
  ViewPlugin.define(
    (view) => ({
      portions: portionsIn(view),
      update({ docChanged, viewportChanged, view }) {
        if (docChanged || viewportChanged) this.portions = portionsIn(view);
      },
    }),
    { decorations: ({ portions }) => portions },
  ),
);

function portionsIn({ state: { doc }, viewport }: EditorView): DecorationSet {
  const portions = new RangeSetBuilder<Decoration>();
  for (let at = viewport.from; at <= viewport.to;) {
    const line = doc.lineAt(at);
    if (line.length > PORTION_LENGTH) {
      let start = line.from;
      // The ends are offsets within the line, and the line's own length closes the last stretch.
      for (const end of [...portionEnds(line.text), line.length]) {
        portions.add(start, line.from + end, PORTION);
        start = line.from + end;
      }
    }
    // Goes past the line break, so an empty line can't stop the loop.
    at = line.to + 1;
  }
  return portions.finish();
}
