/*
 * Shows the column of lists beside the selected one, and holds what both sides share: the choice,
 * the search, the drag and the error line. `useLists` supplies the lists, and item changes go back
 * through its `change`. A new list is shown before it is stored, so `made` stands in for it until
 * it arrives, and `storing` holds back its item changes until then. Clicks pass through
 * `keepToFirstButton` first, so the second half of a double click can't hit another button.
 */
import { useEffect, useRef, useState } from "react";
import {
  hasShareIndicator,
  isViewOnly,
  receivedAs,
  ownerSharePeople,
  useOwnEmail,
  useSharedWithMe,
} from "../../account/people/shared-items.ts";
import { errorText } from "../../lib/error-text.ts";
import { publishSelection } from "../../lib/open-doc.ts";
import { Button } from "../../parts/Button.tsx";
import { Empty } from "../../parts/Empty.tsx";
import { ScreenTitle, WidePlus } from "../../parts/Glyph.tsx";
import { Loading } from "../../parts/Loading.tsx";
import { ErrorLine } from "../../parts/Notice.tsx";
import { keepToFirstButton } from "../double-click.ts";
import { newList, reorderLists, storeNewList } from "./list-changes.ts";
import { dropArea } from "../todos/use-drag-draft.ts";
import { ListDetail } from "./ListDetail.tsx";
import { ListRow } from "./ListRow.tsx";
import { inColumnOrder, type ListDoc } from "./lists.ts";
import { LinesField } from "./LinesField.tsx";
import { useLists } from "./use-lists.ts";
import { UndoMessage } from "../../parts/UndoMessage.tsx";
import "./lists.css";

/**
 * One map for all renders, as the sharing functions expect folders and lists have none here. The
 * value type `never` keeps it empty.
 */
const NO_FOLDERS = new Map<string, never>();

export function ListsView() {
  const { lists, loaded, error: readError, refresh, change } = useLists();
  const sharedWithMe = useSharedWithMe();
  const ownEmail = useOwnEmail();
  // Stays null until a list is chosen or created; the first list of the column is shown meanwhile.
  const [chosenId, setChosen] = useState<string | null>(null);
  /** A list that was just created and isn't in the column yet. */
  const [made, setMade] = useState<ListDoc | null>(null);
  const [newTitle, setNewTitle] = useState("");
  /** The id of a list that was just created. The focus goes to the field for its first item. */
  const [begunId, setBegunId] = useState<string | null>(null);
  const [search, setSearch] = useState("");
  const [drag, setDrag] = useState<{ id: string; overId: string | null } | null>(null);
  const [error, setError] = useState<string | null>(null);
  const main = useRef<HTMLElement>(null);
  /** Resolves when the new list is stored. Its items can only be stored after that. */
  const storing = useRef<Promise<unknown>>(Promise.resolve());
  // Wraps the row for a new list, since its textarea belongs to `LinesField`. Both buttons for a
  // new list find the textarea through this element.
  const newField = useRef<HTMLDivElement>(null);
  const fail = (failure: unknown) => setError(errorText(failure));

  const ordered = inColumnOrder(lists);
  // An empty search is contained in every title, so all lists are shown. “ Sho ” becomes “sho” and
  // finds “Shop”.
  const sought = search.trim().toLowerCase();
  const shown = ordered.filter(({ title }) => title.toLowerCase().includes(sought));
  // Searched in `lists`, not in `shown`, so the selected list stays open when the search hides its
  // row.
  const chosen = lists.find(({ id }) => id === chosenId);
  if (made && chosen) setMade(null);
  const selected = chosen ?? made ?? ordered[0];

  const selectedId = selected?.id ?? null;
  // Depends on the id alone, so a reload that brings a new object for the same list doesn't
  // publish it again.
  useEffect(() => publishSelection("lists", selectedId), [selectedId]);

  const isReadOnly = (list: ListDoc) => isViewOnly(list, NO_FOLDERS, sharedWithMe);
  const show = (created: ListDoc | undefined) => {
    if (!created) return;
    // Both are needed: the id selects the list as soon as it is loaded, and the object is drawn
    // until then.
    setChosen(created.id);
    setMade(created);
  };
  // `goesOn` is true for Enter and false when the field was merely left. The list is created in
  // both cases, but only Enter moves the focus to its first item.
  const create = (goesOn: boolean) => {
    const list = newList(lists, newTitle);
    setNewTitle("");
    // `newList` may give no list for the title. The field has been emptied by then all the same.
    if (!list) return;
    // Shown at once, because the next thing the user types is its first item.
    if (goesOn) setBegunId(list.id);
    show(list);
    // The `catch` makes this promise resolve even after a failure. Item changes wait for it, and a
    // rejected one would block them until another list is created.
    storing.current = storeNewList(list).catch((failure) => {
      // Takes the list off the screen again, as it was never stored. The selection then falls back
      // to the first in the column.
      setMade(null);
      fail(failure);
    });
  };
  const endDrag = () => setDrag(null);

  return (
    <div className="lists" onClickCapture={keepToFirstButton}>
      <aside className="column lists-column" aria-label="Lists">
        <header className="column-head">
          <ScreenTitle id="lists">Lists</ScreenTitle>
          <Button small onClick={() => newField.current?.querySelector("textarea")?.focus()}>
            + New
          </Button>
        </header>
        <input
          type="search"
          className="input"
          aria-label="Search lists"
          placeholder="Search lists…"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        <div
          className="lists-rows"
          {...dropArea(drag?.id, (row, isDropped) => {
            // Positions in the full order, which `reorderLists` is given too. With no drag, or
            // over something that isn't a list, the position is -1 and the next check stops.
            const [from, over] = [drag, row].map((one) =>
              ordered.findIndex(({ id }) => id === one?.id),
            ) as [number, number];
            if (!drag || !row || from < 0 || over < 0) return;
            if (isDropped) reorderLists(ordered, from, over, isReadOnly).catch(fail);
            // Before the drop this only marks the row under the pointer; the order changes with
            // the drop.
            setDrag(isDropped ? null : { id: drag.id, overId: row.id });
          })}
        >
          {shown.map((list) => (
            <div key={list.id} role="presentation">
              <ListRow
                list={list}
                isSelected={list === selected}
                isShared={hasShareIndicator(list, NO_FOLDERS, sharedWithMe, ownEmail)}
                isOver={drag?.overId === list.id && drag.id !== list.id}
                onSelect={() => setChosen(list.id)}
                {...(!sought && {
                  drag: {
                    // Passed on only without a search. Among filtered rows the lists in between
                    // are hidden, so a place on the screen wouldn't show the place in the full
                    // order.
                    onStart: () => setDrag({ id: list.id, overId: null }),
                    onEnd: endDrag,
                  },
                })}
              />
            </div>
          ))}
          {loaded && sought && shown.length === 0 && <p className="field-hint">No matches</p>}
          <div ref={newField}>
            <NewListRow title={newTitle} onTitle={setNewTitle} onCreate={create} />
          </div>
        </div>
      </aside>
      <section ref={main} className="list-main" aria-label={selected ? "Selected list" : "No list"}>
        <ErrorLine message={error} onHide={() => setError(null)} />
        {readError && <p className="field-hint">{readError}</p>}
        {selected ? (
          <ListDetail
            key={selected.id}
            list={selected}
            lists={lists}
            isBegun={selected.id === begunId}
            isReadOnly={isReadOnly(selected)}
            receivedAs={receivedAs(selected, sharedWithMe)}
            people={ownerSharePeople(selected, ownEmail)}
            onChangeItems={(itemChange) =>
              void storing.current.then(() => change(selected, itemChange)).catch(fail)
            }
            onCreated={show}
            onShared={refresh}
            onError={fail}
            scroller={main}
          />
        ) : loaded ? (
          <Empty
            glyph="lists"
            text="No lists yet."
            action={
              <Button onClick={() => newField.current?.querySelector("textarea")?.focus()}>
                + New list
              </Button>
            }
          />
        ) : (
          <Loading />
        )}
      </section>
      <UndoMessage of={["list"]} shows={({ id }) => id === selectedId} />
    </div>
  );
}

interface NewListRowProps {
  title: string;
  onTitle: (title: string) => void;
  /** `goesOn` says whether the focus goes to the new list. */
  onCreate: (goesOn: boolean) => void;
}

/**
 * The title lives in the parent, which empties it after creating a list. Leaving the field creates
 * the list just as Enter does, so a typed title isn't lost; Escape discards it.
 */
function NewListRow({ title, onTitle, onCreate }: NewListRowProps) {
  return (
    <label className="list-new">
      <span className="list-plus">
        <WidePlus />
      </span>
      <LinesField
        label="New list"
        placeholder="New list…"
        value={title}
        onChange={onTitle}
        onCommit={() => onCreate(true)}
        onLeave={() => onCreate(false)}
        onCancel={() => onTitle("")}
      />
    </label>
  );
}
