/*
 * Shows the tags as a list that filters by the chosen tag and can be reordered by dragging or in
 * steps from the grip. A drag works on a draft layout, and only the final order goes to onOrder.
 * Steps skip the draft and store at once.
 */
import { useFlip } from "../../lib/use-flip.ts";
import type { TagCount } from "./TodoDashboard.tsx";
import { Grip, type DragActions } from "./TodoRow.tsx";
import { movedTowards, useDragDraft } from "./use-drag-draft.ts";

interface TagListProps {
  tags: readonly TagCount[];
  order: readonly string[];
  chosen: string | null;
  onChoose: (tag: string) => void;
  onOrder: (order: string[]) => Promise<void>;
}

/** The order of the tags is also the first thing by which to-dos are sorted. */
export function TagList({ tags, order, chosen, onChoose, onOrder }: TagListProps) {
  // The joined text lets two orders be compared by content instead of by array identity.
  const draft = useDragDraft(order, (list) => list.join("\n"));
  const shown = draft.layout;
  const container = useFlip(shown.join("\n"), draft.draggedId);

  const area = draft.area({
    // A missing row gives index -1, which is left to movedTowards to handle.
    layoutAt: (row, tag) =>
      movedTowards(shown, shown.indexOf(tag), shown.indexOf(row?.id ?? ""), row?.givesWay),
    // Dropping a tag back where it started stores nothing. The copy is needed because the layout
    // is readonly and onOrder takes a plain array.
    store: (next) => (next.join("\n") === order.join("\n") ? undefined : onOrder([...next])),
  });
  const dragOf = (tag: string): DragActions => ({
    isDragged: draft.draggedId === tag,
    onStart: () => draft.start(tag),
    onEnd: draft.end,
    onStep(by) {
      const at = order.indexOf(tag);
      // At either end the neighbour is undefined, such as order[-1] for the first tag moved up, so
      // the step does nothing.
      if (order[at + by] !== undefined) void onOrder([...movedTowards(order, at, at + by)]);
    },
  });

  return (
    <section ref={container} className="side-tags" {...area}>
      <h2 className="group-title">Tags</h2>
      {shown.map((tag) => {
        const drag = dragOf(tag);
        // A tag can be in the order without being counted; it then shows no colour or number.
        const known = tags.find((other) => other.tag === tag);
        return (
          <div key={tag} role="presentation">
            <div
              className="side-tag"
              data-flip={tag}
              data-dragged={drag.isDragged || undefined}
              title="Drag to reorder — to-dos sort by tag first, in this order"
            >
              <Grip drag={drag} title={tag} />
              <button
                type="button"
                className="row side-choice"
                aria-pressed={tag === chosen}
                onClick={() => onChoose(tag)}
              >
                <i className="status-dot" style={{ background: known?.color }} />
                <span className="ellipsis">{tag}</span>
                <small>{known?.count}</small>
              </button>
            </div>
          </div>
        );
      })}
    </section>
  );
}
