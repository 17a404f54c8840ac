import { useState } from "react";
import { useFlip } from "../../lib/use-flip.ts";
import type { TagCount } from "./TodoDashboard.tsx";
import { dragTarget, Grip, type DragActions } from "./TodoRow.tsx";
import { useDragDraft } from "./use-drag-draft.ts";

interface TagListProps {
  tags: readonly TagCount[];
  order: readonly string[];
  chosen: string | null;
  onChoose: (tag: string) => void;
  onOrder: (order: string[]) => Promise<void>;
}

/** The user's own order of tags: to-dos are sorted by it first. */
export function TagList({ tags, order, chosen, onChoose, onOrder }: TagListProps) {
  const draft = useDragDraft(order, (list) => list.join("\n"));
  const [hovered, setHovered] = useState("");
  const shown = draft.layout;
  const { container } = useFlip(shown.join("\n"), draft.draggedId);

  const moved = (list: readonly string[], tag: string, to: number) => {
    const next = list.filter((other) => other !== tag);
    next.splice(to, 0, tag);
    return next;
  };
  const dragOf = (tag: string): DragActions => ({
    isDragged: draft.draggedId === tag,
    onStart() {
      setHovered("");
      draft.start(tag);
    },
    onOver(y) {
      const { draggedId } = draft;
      if (!draggedId || tag === draggedId) return;
      const isBelow = shown.indexOf(tag) > shown.indexOf(draggedId);
      if (!draft.goesTowards(isBelow, y) && hovered === tag) return;
      setHovered(tag);
      draft.preview(moved(shown, draggedId, shown.indexOf(tag)));
    },
    onDrop() {
      const isMoved = shown.join("\n") !== order.join("\n");
      draft.drop(isMoved ? onOrder([...shown]) : undefined);
    },
    onEnd: draft.end,
    onStep(by) {
      const to = order.indexOf(tag) + by;
      if (to >= 0 && to < order.length) void onOrder(moved(order, tag, to));
    },
  });

  return (
    <section ref={container}>
      <h2>Tags</h2>
      {shown.map((tag) => {
        const drag = dragOf(tag);
        const known = tags.find((other) => other.tag === tag);
        return (
          <div
            key={tag}
            className="side-tag"
            data-flip={tag}
            data-dragged={drag.isDragged || undefined}
            title="Drag to reorder — to-dos sort by tag first, in this order"
            {...dragTarget(drag)}
          >
            <Grip drag={drag} title={tag} />
            <button
              type="button"
              className="side-choice"
              aria-pressed={tag === chosen}
              onClick={() => onChoose(tag)}
            >
              <i className="status-dot" style={{ background: known?.color }} />
              <span className="ellipsis">{tag}</span>
              <small>{known?.count}</small>
            </button>
          </div>
        );
      })}
    </section>
  );
}
