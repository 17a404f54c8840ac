/*
 * Draws one list as a button in the column, with its icon, title and progress. `progressOf`
 * supplies the numbers for the bar and for the count beside it. Choosing and dragging are only
 * reported to the parent, which holds both states.
 */
import type { CSSProperties } from "react";
import { Lines } from "./LinesField.tsx";
import { listColor, listIcon, progressOf, type ListDoc } from "./lists.ts";

interface ListRowProps {
  list: ListDoc;
  isSelected: boolean;
  isShared: boolean;
  /** Another list is being dragged over this one. */
  isOver: boolean;
  onSelect: () => void;
  /**
   * Left out when the row must not be dragged, as during a search; the button then isn't
   * draggable.
   */
  drag?: {
    onStart: () => void;
    onEnd: () => void;
  };
}

export function ListRow({ list, isSelected, isShared, isOver, onSelect, drag }: ListRowProps) {
  // With 2 of 5 items done the row ends in “2/5”; once `allDone` is true, “✓ done” replaces the
  // count.
  const { done, total, pct, allDone } = progressOf(list);
  return (
    <button
      type="button"
      className="row list-row"
      data-flip={list.id}
      aria-current={isSelected || undefined}
      data-done={allDone || undefined}
      data-over={isOver || undefined}
      style={{ "--list": listColor(list) } as CSSProperties}
      onClick={onSelect}
      draggable={!!drag}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = "move";
        drag?.onStart();
      }}
      onDragEnd={drag?.onEnd}
    >
      <span className="list-icon">{listIcon(list)}</span>
      <span className="row-text list-name">
        <Lines text={list.title} mark={isShared && <SharedMark />} />
        <ProgressBar pct={pct} />
      </span>
      <small>{allDone ? "✓ done" : `${done}/${total}`}</small>
    </button>
  );
}

/**
 * `pct` is used directly as a width in percent. The bar is hidden from screen readers, as both
 * places that show it also give the progress in words or numbers.
 */
export function ProgressBar({ pct }: { pct: number }) {
  return (
    <span className="bar list-progress" aria-hidden="true">
      <i style={{ width: `${pct}%` }} />
    </span>
  );
}

function SharedMark() {
  return (
    <span role="img" title="Shared list" aria-label="Shared list">
      {" 🔗"}
    </span>
  );
}
