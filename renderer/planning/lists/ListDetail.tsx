/*
 * Shows one list with its heading, menu, items and a field for adding more. Clicks in the rows
 * become an `ItemChange`, an edit function with a label, and go to `onChangeItems`; nothing here
 * alters `items` directly. Rows are recognised by the ids from `useRowIds`, while edits get the
 * item and its index as shown and look for it again in the stored items. The parent mounts this
 * anew for each list id, so renaming, editing and dragging end when another list is selected. Text
 * in the add field outlasts that, because it is kept as a draft.
 */
import { useRef, useState, type CSSProperties, type RefObject } from "react";
import { itemsOf, type ListItem } from "../../../shared/lists.ts";
import type { SharePerson } from "../../../shared/sharing.ts";
import { inlineCollectionId } from "../../account/people/shared-items.ts";
import { LeaveShareDialog } from "../../account/people/LeaveShareDialog.tsx";
import { ShareDialog } from "../../account/people/ShareDialog.tsx";
import { putDraft, useFormDraft } from "../../lib/form-drafts.ts";
import { useFlip } from "../../lib/use-flip.ts";
import { useWorkspaceShared } from "../../lib/workspace-shared.ts";
import { Button } from "../../parts/Button.tsx";
import { Sign, WidePlus } from "../../parts/Glyph.tsx";
import { Menu, MenuItem, MenuLine } from "../../parts/Menu.tsx";
import { RowsInSight } from "../../parts/RowsInSight.tsx";
import { CopyToWorkspaceItems } from "../../workspaces/CopyToWorkspaceItems.tsx";
import { clearChecked, deleteItem, editItem, moveItem, setDone } from "./item-edits.ts";
import { dropArea } from "../todos/use-drag-draft.ts";
import { ItemRow } from "./ItemRow.tsx";
import { Lines, LinesField } from "./LinesField.tsx";
import { adding, deleteList, duplicateList, renameList, type ItemChange } from "./list-changes.ts";
import { ProgressBar } from "./ListRow.tsx";
import {
  itemLines,
  listColor,
  listIcon,
  named,
  progressOf,
  sameRows,
  type ListDoc,
} from "./lists.ts";

interface ListDetailProps {
  list: ListDoc;
  lists: readonly ListDoc[];
  /** The list was just created, so the focus goes to the field for its first item. */
  isBegun: boolean;
  isReadOnly: boolean;
  /** The share's id if the list is shared by somebody else. */
  receivedAs: string | null;
  people: readonly SharePerson[];
  onChangeItems: (change: ItemChange) => void;
  onCreated: (list: ListDoc) => void;
  onShared: () => void;
  onError: (failure: unknown) => void;
  scroller: RefObject<HTMLElement | null>;
}

export function ListDetail(props: ListDetailProps) {
  const {
    list,
    lists,
    isBegun,
    isReadOnly,
    receivedAs,
    people,
    onChangeItems,
    onCreated,
    onShared,
    onError,
    scroller,
  } = props;
  // Null means that the title isn't being renamed. An empty string is a title that was emptied
  // while typing, so the checks compare with null.
  const [renaming, setRenaming] = useState<string | null>(null);
  // A copy of the row from the moment editing began. Its old text and index are needed later to
  // find the item among the stored ones.
  const [editing, setEditing] = useState<Row | null>(null);
  const [sharing, setSharing] = useState(false);
  const [leaving, setLeaving] = useState(false);
  const isWorkspaceShared = useWorkspaceShared();
  /** Identified by row ids, because others may add or delete items during the drag. */
  const [drag, setDrag] = useState<{ id: string; overId: string | null } | null>(null);
  const items = itemsOf(list.data);
  const { done, total, pct, allDone } = progressOf(list);
  const ids = useRowIds(items.map(({ text }) => text));
  // `index` is the position in `items`, not in `rows`. If a kept row is put in at 1 below, the
  // item that was at 1 is drawn third but still has index 1, which is what the edits need.
  const rows: Row[] = items.map((item, index) => ({ id: ids[index]!, item, index }));
  // If others delete an item that is being edited, its row stays, and so do the typed words.
  if (editing && !ids.includes(editing.id)) rows.splice(editing.index, 0, editing);
  // Undefined when nothing is dragged, and also when the dragged item was deleted meanwhile. A
  // drop then does nothing.
  const dragged = rows.find(({ id }) => id === drag?.id);
  // The joined ids change when rows are added, removed or reordered, but not when an item is
  // ticked.
  const container = useFlip(rows.map(({ id }) => id).join("\n"));

  const clear = () =>
    onChangeItems({
      edit: clearChecked,
      // Counts in the items it is given instead of using `done` from the screen, which may be
      // older. One ticked item gives “Cleared 1 checked item”, three give “Cleared 3 checked
      // items”.
      label: (before) => {
        const count = before.filter((item) => item.done).length;
        return `Cleared ${count} checked item${count === 1 ? "" : "s"}`;
      },
      deletes: "them",
    });
  // Both are positions in `items`. With A, B, C a move from 0 to 2 gives B, C, A, and one from 2
  // to 0 gives C, A, B.
  const move = (from: number, to: number) =>
    onChangeItems({ edit: moveItem(items, from, to), label: () => "Reordered items" });
  // Runs for Enter and for leaving the field. `LinesField` skips the leave that follows Enter, so
  // the title isn't sent twice. The field closes without waiting for the storing, and a failure
  // goes to `onError`.
  const rename = () => {
    if (renaming !== null) renameList(list, renaming).catch(onError);
    setRenaming(null);
  };
  const remove = () => {
    // The half-typed item is dropped only once the list is deleted. If that fails, the list stays
    // and so does the text.
    deleteList(list).then(() => putDraft(itemDraftName(list.id), undefined), onError);
  };

  return (
    <div className="list-detail" style={{ "--list": listColor(list) } as CSSProperties}>
      <header className="list-head">
        <span className="list-icon">{listIcon(list)}</span>
        <div className="list-heading">
          {renaming === null ? (
            <h2
              title="Double-click to rename"
              onDoubleClick={() => !isReadOnly && setRenaming(list.title)}
            >
              <Lines text={list.title} />
            </h2>
          ) : (
            <LinesField
              label="Name of the list"
              value={renaming}
              onChange={setRenaming}
              onCommit={rename}
              onLeave={rename}
              onCancel={() => setRenaming(null)}
              autoFocus
              selectAll
            />
          )}
          <div className="list-count">
            <ProgressBar pct={pct} />
            {total ? `${done} of ${total} done` : "No items yet"}
          </div>
        </div>
        <Menu label="List options" button="⋯">
          {!isReadOnly && (
            <MenuItem onClick={() => setRenaming(list.title)}>
              <Sign text="✏️" /> Rename list
            </MenuItem>
          )}
          <MenuItem onClick={() => void duplicateList(lists, list).then(onCreated, onError)}>
            <Sign text="📄" /> Duplicate
          </MenuItem>
          <CopyToWorkspaceItems docId={list.id} title={itemLines(list.title).head} />
          {!isReadOnly && (
            <>
              <MenuItem disabled={!done} onClick={clear}>
                <Sign text="✓" /> Clear checked{done > 0 && ` (${done})`}
              </MenuItem>
              {!isWorkspaceShared && !receivedAs && (
                <>
                  <MenuLine />
                  <MenuItem onClick={() => setSharing(true)}>
                    <Sign text="🔗" /> Share list…
                  </MenuItem>
                </>
              )}
            </>
          )}
          <MenuLine />
          {receivedAs ? (
            <MenuItem danger onClick={() => setLeaving(true)}>
              Leave shared list…
            </MenuItem>
          ) : (
            <MenuItem danger onClick={remove}>
              <Sign text="🗑" /> Delete list
            </MenuItem>
          )}
        </Menu>
      </header>
      {isReadOnly && (
        <p className="list-note">
          <Sign text="👁" size={14} /> Shared with you as view-only — you can read this list but not
          change it.
        </p>
      )}
      {allDone && (
        <p className="list-note done">
          <span>
            <b>All done</b> — nice work
          </span>
          {!isReadOnly && (
            <Button small onClick={clear}>
              Clear list
            </Button>
          )}
        </p>
      )}
      <div
        ref={container}
        className="list-items"
        data-reordering={dragged ? true : undefined}
        {...dropArea(dragged?.id, (row, isDropped) => {
          // Looked up by id at each step, because the rows may have changed since the drag began.
          // Over something that isn't a row, the last target stays marked.
          const target = rows.find(({ id }) => id === row?.id);
          if (!dragged || !target) return;
          // Dropping a row on itself gives two equal positions, for which `moveItem` changes
          // nothing.
          if (isDropped) move(dragged.index, target.index);
          setDrag(isDropped ? null : { id: dragged.id, overId: target.id });
        })}
      >
        <RowsInSight rows={rows} keyOf={({ id }) => id} scroller={scroller} rowHeight={39} varying>
          {({ id, item, index }) => (
            <ItemRow
              id={id}
              item={item}
              isReadOnly={isReadOnly}
              isEditing={editing?.id === id}
              onEdit={() => setEditing({ id, item, index })}
              onEdited={(text) => {
                // This closes the field at the next render. `editing` keeps its value within this
                // call, so the lines below can still read it.
                setEditing(null);
                if (text === null || !editing) return;
                // Uses the copy in `editing`, not `item`, which may already carry somebody else's
                // text. Say “Milk” at 1 became “Oat milk” elsewhere while “Soy milk” was typed
                // here: “Milk” isn't found, so “Soy milk” is put in at 1 as an item of its own.
                onChangeItems({
                  edit: editItem(editing.item, editing.index, text),
                  label: () => `Edited ${named(editing.item.text)}`,
                });
              }}
              onToggle={() =>
                onChangeItems({
                  edit: setDone(item, index, !item.done),
                  // `item.done` is the state before the click, so a ticked item gives “Unchecked”.
                  label: () => `${item.done ? "Unchecked" : "Checked"} ${named(item.text)}`,
                })
              }
              onDelete={() =>
                onChangeItems({
                  edit: deleteItem(item, index),
                  label: () => `Deleted ${named(item.text)}`,
                  deletes: "it",
                })
              }
              drag={{
                isDragged: drag?.id === id,
                isOver: drag?.overId === id && drag.id !== id,
                // `overId` stays null until the drag reaches a row, so no row is marked as the
                // target at first.
                onStart: () => setDrag({ id, overId: null }),
                // Also covers a drag that ends without a drop, which would otherwise leave the row
                // marked as dragged.
                onEnd: () => setDrag(null),
                // A step beyond either end is harmless: from 0 by -1 the target would be at -1,
                // where there is no item, and `moveItem` returns undefined.
                onStep: (by) => move(index, index + by),
              }}
            />
          )}
        </RowsInSight>
      </div>
      {!isReadOnly && (
        <AddRow
          listId={list.id}
          autoFocus={isBegun}
          onAdd={(text) => onChangeItems(adding(text))}
        />
      )}
      {leaving && receivedAs && (
        <LeaveShareDialog
          share={{ collectionId: receivedAs, kind: "list", title: itemLines(list.title).head }}
          onError={onError}
          onClose={() => setLeaving(false)}
        />
      )}
      {sharing && (
        <ShareDialog
          target={{ kind: "list", docId: list.id }}
          label={itemLines(list.title).head}
          collectionId={inlineCollectionId(list)}
          people={people}
          onChanged={onShared}
          onClose={() => setSharing(false)}
        />
      )}
    </div>
  );
}

/**
 * `AddRow` writes the draft under this name and `remove` deletes it, so both must build it here.
 * The list's id keeps the drafts of different lists apart.
 */
const itemDraftName = (listId: string) => `list item ${listId}`;

interface AddRowProps {
  listId: string;
  autoFocus: boolean;
  onAdd: (text: string) => void;
}

function AddRow({ listId, autoFocus, onAdd }: AddRowProps) {
  // Kept outside the component, because choosing another list unmounts this row. There is no
  // `onLeave` below, so leaving the field adds nothing and the text waits in the draft.
  const { draft, change } = useFormDraft(itemDraftName(listId), { text: "" });
  const { text } = draft;
  const setText = (text: string) => change({ text });
  const row = useRef<HTMLLabelElement>(null);
  return (
    <label ref={row} className="list-add">
      <span className="list-plus">
        <WidePlus />
      </span>
      <LinesField
        label="Add item"
        placeholder="Add item…"
        autoFocus={autoFocus}
        value={text}
        onChange={setText}
        onCommit={() => {
          // `text` is the value of this render, so emptying the field afterwards doesn't affect
          // what is added.
          onAdd(text);
          setText("");
          // Scrolls down, so that the field for the next item stays visible.
          requestAnimationFrame(() => row.current?.scrollIntoView({ block: "nearest" }));
        }}
        onCancel={() => setText("")}
      />
    </label>
  );
}

interface Row {
  id: string;
  item: ListItem;
  /**
   * Position in the list's items. For a row kept during editing it is the position at which
   * editing began.
   */
  index: number;
}

/** An id for each item's row. It stays the same when the item is moved or renamed. */
function useRowIds(texts: readonly string[]): readonly string[] {
  const [rows, setRows] = useState(() => sameRows({ texts: [], ids: [], made: 0 }, texts));
  // Compares by content, because the caller builds a new array for each render. Ticking an item
  // changes no text and so keeps the same ids.
  if (rows.texts.length === texts.length && texts.every((text, at) => text === rows.texts[at])) {
    return rows.ids;
  }
  const next = sameRows(rows, texts);
  // Setting state while rendering makes React render this component again at once. The comparison
  // above ends that as soon as the remembered texts equal the present ones.
  setRows(next);
  return next.ids;
}
