/*
 * Draws one item of a list as a row with a grip, a tick box, the text and a delete cross. It
 * stores no change itself: clicks go to the callbacks, and the new item comes back through the
 * props. The typed text is the one local state. It lives in `EditField`, which exists while
 * `isEditing` is true and hands the text back on Enter or on leaving, or null on Escape.
 */
import { useState } from "react";
import type { ListItem } from "../../../shared/lists.ts";
import { CrossButton } from "../../parts/Button.tsx";
import { Grip, type DragActions } from "../todos/TodoRow.tsx";
import { Lines, LinesField } from "./LinesField.tsx";
import { itemLines } from "./lists.ts";

interface ItemRowProps {
  id: string;
  item: ListItem;
  isReadOnly: boolean;
  isEditing: boolean;
  onEdit: () => void;
  /** Called with null if nothing was changed. */
  onEdited: (text: string | null) => void;
  onToggle: () => void;
  onDelete: () => void;
  drag: DragActions & { isOver: boolean };
}

export function ItemRow(props: ItemRowProps) {
  const { id, item, isReadOnly, isEditing, onEdit, onEdited, onToggle, onDelete, drag } = props;
  const { text } = item;
  const { head } = itemLines(text);
  // Without `moves` an empty span takes the place of the grip, so a row can't be dragged while its
  // text is being typed or when the list is view-only.
  const moves = isReadOnly || isEditing ? undefined : drag;
  const mark = item.done ? "Mark not done" : "Mark done";
  return (
    <div
      className="list-item"
      data-flip={id}
      data-done={item.done || undefined}
      data-dragged={drag.isDragged || undefined}
      data-over={drag.isOver || undefined}
    >
      {moves ? <Grip drag={moves} title={head} /> : <span className="on-hover grip" />}
      <button
        type="button"
        role="checkbox"
        aria-checked={Boolean(item.done)}
        className="tick-box"
        title={isReadOnly ? "View only" : mark}
        aria-label={head}
        disabled={isReadOnly}
        onClick={onToggle}
      >
        {item.done && "✓"}
      </button>
      {isEditing ? (
        <EditField text={text} onEdited={onEdited} />
      ) : isReadOnly ? (
        <span className="list-text">
          <Lines text={text} />
        </span>
      ) : (
        <button type="button" className="list-text" title="Click to edit" onClick={onEdit}>
          <Lines text={text} />
        </button>
      )}
      {!isReadOnly && (
        <CrossButton
          className="on-hover list-delete"
          title="Delete item"
          label={`Delete “${head}”`}
          onClick={onDelete}
        />
      )}
    </div>
  );
}

function EditField({ text, onEdited }: { text: string; onEdited: (text: string | null) => void }) {
  // `text` is read on mounting only, so a change that arrives from elsewhere doesn't overwrite
  // what is being typed.
  const [value, setValue] = useState(text);
  return (
    <LinesField
      label="Item"
      value={value}
      onChange={setValue}
      onCommit={() => onEdited(value)}
      onLeave={() => onEdited(value)}
      onCancel={() => onEdited(null)}
      autoFocus
    />
  );
}
