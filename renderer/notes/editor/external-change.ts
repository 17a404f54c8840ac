// Brings a change made elsewhere into a document that is being edited: merge.ts for trees.
// Where the two sides do not overlap, both stay; where they do, the incoming document wins.

import { closeHistory } from "prosemirror-history";
import type { Node, Slice } from "prosemirror-model";
import type { EditorState, Transaction } from "prosemirror-state";
import { placeChange, type Placement, type Span } from "../../../shared/text-merge.ts";

/** Marks a transaction whose change was not made in this editor. */
export const EXTERNAL = "external";

/** In document positions; undefined when the two are equal. */
export function docSpan(a: Node, b: Node): Span | undefined {
  const start = a.content.findDiffStart(b.content);
  const end = a.content.findDiffEnd(b.content);
  if (start === null || !end) return undefined;
  // With repeated characters the equal head and tail overlap.
  const overlap = Math.max(0, start - Math.min(end.a, end.b));
  return { start, endA: end.a + overlap, endB: end.b + overlap };
}

/** The change that brings `incoming` in, or undefined when there is nothing to do. */
export function externalChange(
  state: EditorState,
  incoming: Node,
  base?: Node,
): Transaction | undefined {
  const current = state.doc;
  const theirs = docSpan(base ?? current, incoming);
  if (!theirs) return undefined;

  const mine = base && docSpan(base, current);
  const at = mine && placeChange(theirs, mine);
  const merged = at && replaced(state, at, incoming.slice(theirs.start, theirs.endB));
  if (merged) return asOwnStep(merged);

  const direct = docSpan(current, incoming);
  if (!direct) return undefined;
  const tr =
    replaced(
      state,
      { from: direct.start, to: direct.endA },
      incoming.slice(direct.start, direct.endB),
    ) ?? state.tr;
  if (!tr.doc.eq(incoming)) tr.replaceWith(0, tr.doc.content.size, incoming.content);
  return asOwnStep(tr);
}

/** Undefined when the piece does not fit there. */
function replaced(
  state: EditorState,
  { from, to }: Placement,
  slice: Slice,
): Transaction | undefined {
  try {
    const tr = state.tr.replace(from, to, slice);
    return tr.docChanged ? tr : undefined;
  } catch {
    return undefined;
  }
}

function asOwnStep(tr: Transaction): Transaction {
  return closeHistory(tr.setMeta(EXTERNAL, true));
}
