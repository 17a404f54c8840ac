// Shows text between inline tags, such as <mark> and </mark>, as it looks on the formatted page.
// The tags themselves are separate nodes and aren't visible.

import type { Node } from "prosemirror-model";
import { Plugin, type Transaction } from "prosemirror-state";
import { Decoration, DecorationSet } from "prosemirror-view";
import { textAttr } from "../schema.ts";

/**
 * Group 1 is the slash of a closing tag and group 2 the name. The name must be followed by a space
 * or ">", so "<br>" isn't taken for "<b>".
 */
const TAG = /^<(\/?)(mark|sub|sup|kbd|u|ins|small|b|strong|i|em|s|del|var|samp|cite|q)(?=[\s>])/i;

export const inlineHtml: Plugin<DecorationSet> = new Plugin<DecorationSet>({
  state: {
    init: (_config, { doc }) =>
      DecorationSet.create(doc, wordsBetweenTags(doc, 0, doc.content.size)),
    apply: (tr, shown) => (tr.docChanged ? updateChangedBlocks(tr, shown) : shown),
  },
  props: {
    decorations: (state) => inlineHtml.getState(state),
  },
});

function updateChangedBlocks(tr: Transaction, before: DecorationSet): DecorationSet {
  let shown = before.map(tr.mapping, tr.doc);
  for (const [index, map] of tr.mapping.maps.entries()) {
    // A step reports positions in the document as it was right after that step. The later steps
    // have to be applied to them before they fit tr.doc.
    const later = tr.mapping.slice(index + 1);
    map.forEach((_oldStart, _oldEnd, start, end) => {
      const $from = tr.doc.resolve(later.map(start, -1));
      const $to = tr.doc.resolve(later.map(end, 1));
      // The range grows to whole text blocks, because a changed tag can pair with one far away in
      // the same block.
      const from = $from.parent.isTextblock ? $from.start() : $from.pos;
      const to = $to.parent.isTextblock ? $to.end() : $to.pos;
      // Old decorations go first, so two changes in one block don't leave doubles.
      shown = shown.remove(shown.find(from, to));
      const found = wordsBetweenTags(tr.doc, from, to);
      if (found.length) shown = shown.add(tr.doc, found);
    });
  }
  return shown;
}

function wordsBetweenTags(doc: Node, from: number, to: number): Decoration[] {
  const found: Decoration[] = [];
  doc.nodesBetween(from, to, (block, pos) => {
    if (!block.isTextblock) return true;
    // The list starts empty for each block, so tags never pair across paragraphs.
    const open: { name: string; end: number }[] = [];
    block.forEach((node, offset) => {
      const tag = node.type.name === "html_inline" && TAG.exec(textAttr(node, "value"));
      if (!tag) return;
      const name = tag[2]!.toLowerCase();
      const start = pos + 1 + offset;
      if (!tag[1]) return void open.push({ name, end: start + node.nodeSize });
      const index = open.findLastIndex((known) => known.name === name);
      if (index === -1) return;
      // This also drops tags opened after the matching one. In "<b><i>x</b>y</i>", the closing b
      // removes the open i as well, and the later closing i finds no partner.
      const [opening] = open.splice(index);
      if (opening!.end < start) {
        found.push(Decoration.inline(opening!.end, start, { nodeName: name }));
      }
    });
    return false;
  });
  return found;
}
