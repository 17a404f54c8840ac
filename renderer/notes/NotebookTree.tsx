// The notebook beside the open note. Folders and notes can be opened, moved and sorted here.

import {
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
} from "react";
import type { DocumentHead } from "../../shared/documents.ts";
import { parentIdOf } from "../../shared/notes-order.ts";
import { inlineCollectionId } from "../account/people/shared-items.ts";
import { LeaveShareDialog } from "../account/people/LeaveShareDialog.tsx";
import { ShareDialog } from "../account/people/ShareDialog.tsx";
import { forEveryone } from "../lib/for-everyone.ts";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useStore } from "../lib/store.ts";
import { relative, useMinuteTick } from "../lib/time-labels.ts";
import { useWorkspaceShared } from "../lib/workspace-shared.ts";
import { Button } from "../parts/Button.tsx";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { Empty } from "../parts/Empty.tsx";
import { ScreenTitle, Sign, WidePlus } from "../parts/Glyph.tsx";
import { Loading } from "../parts/Loading.tsx";
import { Menu, MenuItem, MenuLine } from "../parts/Menu.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { RowsInSight } from "../parts/RowsInSight.tsx";
import { SharedMark } from "../parts/SharedMark.tsx";
import { CopyToWorkspaceItems } from "../workspaces/CopyToWorkspaceItems.tsx";
import { notStored, UNTITLED, type NoteDraft } from "./note-draft.ts";
import { NoteIcon } from "./NoteIcon.tsx";
import { buildNotesTree, parseDrag, treeLines, writeDrag, type TreeLine } from "./notes-tree.ts";
import type { Notebook } from "./use-notebook.ts";

/**
 * Shows folders and notes as one flat list of lines, and turns clicks, keys and drags on them into
 * calls to the notebook or to the callbacks given here. The notebook's data becomes a tree, the
 * tree becomes lines without what is collapsed, and RowsInSight calls draw for lines to be shown.
 * A line's position in that list is what scrolling and the arrow keys work with. Rows and the
 * surrounding tree share one drop target, and rows stop their drag events from reaching the tree,
 * whose own handler means the top level. Forms and dialogs are open while their state isn't null.
 */
interface NotebookTreeProps {
  notebook: Notebook;
  draft: NoteDraft | null;
  /** The folder for new notes; undefined means the top level. */
  activeFolder: string | undefined;
  onActivate: (folderId: string | undefined) => void;
  onOpen: (note: DocumentHead) => void;
  onCreate: (folderId: string | undefined) => void;
}

const ROW_HEIGHT = 30;

/**
 * For "into", the id is the folder that receives the item. For "before", it is the row that the
 * item lands in front of, which can be a note or a folder.
 */
type DropTarget = { at: "root" } | { at: "into" | "before"; id: string };

export function NotebookTree(props: NotebookTreeProps) {
  const { notebook, draft, activeFolder, onActivate, onOpen, onCreate } = props;
  const { notes, folders } = notebook;
  const [dropTarget, setDropTarget] = useState<DropTarget | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [leaving, setLeaving] = useState<ComponentProps<typeof LeaveShareDialog>["share"] | null>(
    null,
  );
  // The text in whose goes into the question right after the folder's title. It is fetched before
  // this state is set, so the dialog opens with its full text.
  const [deleting, setDeleting] = useState<{ folder: DocumentHead; whose: string } | null>(null);
  const [sharing, setSharing] = useState<DocumentHead | null>(null);
  const isWorkspaceShared = useWorkspaceShared();
  // The parent is wrapped in an object because two cases must stay apart: null means that the form
  // is closed, while an undefined parentId means a new folder at the top level.
  const [newFolder, setNewFolder] = useState<{ parentId: string | undefined } | null>(null);
  const nowMs = useMinuteTick();
  const tree = useMemo(() => buildNotesTree(notes, [...folders.values()]), [notes, folders]);
  const { collapsed } = notebook;
  // Kept apart from the tree, so that opening or closing a folder only makes the lines again and
  // doesn't rebuild the tree.
  const lines = useMemo(() => treeLines(tree, collapsed), [tree, collapsed]);
  const scroller = useRef<HTMLDivElement>(null);
  // A new note appears in the list a moment after it was opened.
  const openLine = lines.findIndex(({ kind, doc }) => kind === "note" && doc.id === draft?.id);
  // The effect below depends on whether the open note has a line, not on which line it is. It
  // scrolls when another note is opened or when the line appears, but not when sorting or a folder
  // above shifts the line while the user looks elsewhere.
  const isListed = openLine >= 0;
  const showOpen = useEffectEvent(() => showLine(scroller.current!, openLine));
  useEffect(() => {
    if (isListed) showOpen();
  }, [draft, isListed]);

  // Without stopPropagation, a drop on a row would also reach the tree's handler, which would move
  // the item to the top level. If parseDrag finds nothing usable in the dragged data, only the
  // mark is cleared. Without beforeId, the position inside the folder is left to notebook.move.
  const dropOn = (event: DragEvent, folderId: string | undefined, beforeId?: string) => {
    event.preventDefault();
    event.stopPropagation();
    setDropTarget(null);
    const payload = parseDrag(event.dataTransfer);
    if (payload) notebook.move(payload, folderId, beforeId);
  };
  // The browser allows a drop only where dragover is cancelled.
  const dragOver = (event: DragEvent, target: DropTarget) => {
    event.preventDefault();
    event.stopPropagation();
    // This event repeats while the pointer rests. Returning the known object for an equal target
    // lets React skip drawing the notebook again.
    setDropTarget((known) => (sameTarget(known, target) ? known : target));
  };
  const markOn = ({ id }: DocumentHead) =>
    dropTarget && dropTarget.at !== "root" && dropTarget.id === id ? dropTarget.at : undefined;
  // The browser also reports leaving when the pointer moves onto a child of the same element. The
  // mark is cleared only if the element entered lies outside, or if there is none, as when the
  // pointer leaves the window.
  const dragLeave = (event: DragEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDropTarget(null);
  };
  /** What lets a row be dragged, and others be dropped before it or into it. */
  const dragging = (kind: "note" | "folder", doc: DocumentHead) => {
    // A folder takes the item in on its lower three quarters and lets it land before itself on the
    // upper quarter. On a note, the item always lands before it. Both the mark and the drop ask
    // this function, so the item goes where the mark was shown.
    const isInto = (event: DragEvent) => kind === "folder" && !isInUpperQuarter(event);
    return {
      mark: markOn(doc),
      draggable: !notebook.isReadOnly(doc),
      onDragStart: (event: DragEvent) => writeDrag(event.dataTransfer, { kind, id: doc.id }),
      onDragOver: (event: DragEvent) =>
        dragOver(event, { at: isInto(event) ? "into" : "before", id: doc.id }),
      onDragLeave: dragLeave,
      // Dropping before a row also moves the item into that row's folder, so a drag can change
      // folder and position at once.
      onDrop: (event: DragEvent) =>
        isInto(event) ? dropOn(event, doc.id) : dropOn(event, parentIdOf(doc), doc.id),
    };
  };

  // The form closes only after success. If the folder couldn't be created, the form stays with the
  // typed name.
  const addFolder = async (title: string) => {
    if (await notebook.createFolder(title, newFolder?.parentId)) setNewFolder(null);
  };
  const askToDelete = async (folder: DocumentHead) =>
    setDeleting({ folder, whose: await forEveryone(folder.id) });
  // If the deleted folder was the place for new items, its parent takes over. Otherwise the next
  // new note would be meant for a folder that is gone.
  const deleteFolder = async (folder: DocumentHead) => {
    const deleted = await notebook.deleteFolder(folder.id);
    if (deleted && activeFolder === folder.id) onActivate(parentIdOf(folder));
  };

  // The open note's title comes from its draft, since the title in the list can lag behind what is
  // being typed.
  const drawNote = (doc: DocumentHead, level: number) => {
    const isOpen = draft?.id === doc.id;
    return (
      <Row
        {...dragging("note", doc)}
        level={level}
        aria-selected={isOpen}
        // The Tab key stops only here. The arrow keys reach the other rows.
        tabIndex={isOpen || doc.id === tree[0]?.doc.id ? 0 : -1}
        onClick={() => onOpen(doc)}
      >
        {isOpen ? (
          <DraftTitle draft={draft} />
        ) : (
          <span className="notebook-title ellipsis">{doc.title || UNTITLED}</span>
        )}
        {notebook.receivedAs(doc) && <SharedMark label="Shared with you" />}
        <span className="notebook-time">{relative(doc.updatedAt, nowMs)}</span>
      </Row>
    );
  };

  // While a folder is renamed, the field replaces its whole row, so the row can't be dragged or
  // clicked, and its menu is gone too.
  const drawFolder = ({ doc, noteCount, level }: TreeLine) => {
    if (renaming === doc.id) {
      return (
        <RenameField
          level={level}
          title={doc.title}
          onCancel={() => setRenaming(null)}
          onRename={async (title) => {
            // If renaming fails, the field stays open with the typed text.
            if (await notebook.renameFolder(doc.id, title)) setRenaming(null);
          }}
        />
      );
    }

    // The notebook records the closed folders, so a folder that it knows nothing about is shown
    // open.
    const isOpen = !notebook.collapsed.has(doc.id);
    const isReadOnly = notebook.isReadOnly(doc);
    // If this is set, the menu offers to leave the share and hides sharing and deleting. Renaming
    // and adding depend on isReadOnly alone.
    const collectionId = notebook.receivedAs(doc);
    const toggle = () => notebook.setOpen(doc.id, !isOpen);
    return (
      <Row
        {...dragging("folder", doc)}
        level={level}
        aria-expanded={isOpen}
        tabIndex={doc.id === tree[0]?.doc.id ? 0 : -1}
        data-active={activeFolder === doc.id || undefined}
        onClick={() => onActivate(doc.id)}
        onContextMenu={(event) => {
          onActivate(doc.id);
          openMenu(event);
        }}
        onKeyDown={(event) => {
          // Left closes an open folder and right opens a closed one; the opposite key does
          // nothing. The event still travels on to moveFocus, which ignores both keys.
          if (event.key === (isOpen ? "ArrowLeft" : "ArrowRight")) toggle();
        }}
      >
        <span
          className="caret"
          aria-hidden="true"
          onClick={(event) => {
            // Keeps a click on the caret from also making this folder the place for new items.
            event.stopPropagation();
            toggle();
          }}
        >
          <Sign text={isOpen ? "▾" : "▸"} size={14} />
        </span>
        <NoteIcon name={isOpen ? "openFolder" : "folder"} />
        <span
          className="notebook-title ellipsis"
          onDoubleClick={() => !isReadOnly && setRenaming(doc.id)}
        >
          {doc.title}
        </span>
        {isReadOnly ? (
          <SharedMark sign="👁" label="Shared with you as view-only" />
        ) : (
          notebook.isShared(doc) && <SharedMark label="Shared folder" />
        )}
        <span className="notebook-count" aria-label={`${noteCount} notes`}>
          {noteCount}
        </span>
        <span
          className="notebook-menu"
          onClick={(event) => event.stopPropagation()}
          onDoubleClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => event.stopPropagation()}
        >
          <Menu label={`Options for ${doc.title}`} button="⋯" buttonClass="btn quiet small icon">
            {!isReadOnly && (
              <>
                <MenuItem onClick={() => onCreate(doc.id)}>
                  <WidePlus /> New note
                </MenuItem>
                <MenuItem onClick={() => setNewFolder({ parentId: doc.id })}>
                  <WidePlus /> New subfolder
                </MenuItem>
                <MenuItem onClick={() => setRenaming(doc.id)}>
                  <Sign text="✏️" /> Rename
                </MenuItem>
              </>
            )}
            {!isReadOnly && !isWorkspaceShared && !collectionId && (
              <>
                <MenuLine />
                <MenuItem onClick={() => setSharing(doc)}>
                  <Sign text="🔗" /> Share folder…
                </MenuItem>
              </>
            )}
            <CopyToWorkspaceItems docId={doc.id} title={doc.title} />
            {collectionId && (
              <>
                <MenuLine />
                <MenuItem
                  danger
                  onClick={() => setLeaving({ collectionId, kind: "folder", title: doc.title })}
                >
                  Leave shared folder…
                </MenuItem>
              </>
            )}
            {!isReadOnly && !collectionId && (
              <>
                <MenuLine />
                <MenuItem danger onClick={() => void askToDelete(doc)}>
                  <Sign text="🗑" /> Delete folder…
                </MenuItem>
              </>
            )}
          </Menu>
        </span>
      </Row>
    );
  };

  // A line that is neither a note nor a folder stands for an empty folder, and its doc is that
  // folder. This is why a click creates the note in doc.id, and why the line needs its own
  // "-empty" key beside the folder's row.
  const draw = (line: TreeLine) => {
    const { kind, doc, level } = line;
    if (kind === "note") return drawNote(doc, level);
    if (kind === "folder") return drawFolder(line);
    const isReadOnly = notebook.isReadOnly(doc);
    return (
      <button
        type="button"
        role="treeitem"
        aria-level={level + 1}
        aria-disabled={isReadOnly || undefined}
        className="notebook-empty ellipsis"
        style={indent(level)}
        onClick={() => !isReadOnly && onCreate(doc.id)}
      >
        {isReadOnly ? "Empty folder" : "Empty folder · Add a note"}
      </button>
    );
  };

  const isFixed = notebook.isReadOnly(activeFolder ? folders.get(activeFolder) : undefined);
  const whyFixed = isFixed ? "This folder is shared with you as view-only" : undefined;
  const activeTitle = activeFolder && folders.get(activeFolder)?.title;
  // While the notebook loads or after an error, an empty tree doesn't prove that there are no
  // notes, so the invitation to create one is held back.
  const isEmpty = notebook.loaded && !notebook.error && tree.length === 0;
  return (
    <aside className="column notebook">
      <div className="notebook-head">
        <ScreenTitle id="notes">Notes</ScreenTitle>
        <button
          type="button"
          className="notebook-where ellipsis"
          title="New items are created in this location"
          onClick={() => onActivate(undefined)}
        >
          New items in: <b>{activeTitle ?? "Root"}</b>
        </button>
        <div className="notebook-new">
          <Button
            small
            disabled={isFixed}
            title={whyFixed ?? "New folder"}
            onClick={() => setNewFolder({ parentId: activeFolder })}
          >
            <WidePlus /> Folder
          </Button>
          <Button small disabled={isFixed} title={whyFixed} onClick={() => onCreate(activeFolder)}>
            <WidePlus /> Note
          </Button>
        </div>
      </div>
      {newFolder && (
        <NewFolderForm
          onCreate={(title) => void addFolder(title)}
          onCancel={() => setNewFolder(null)}
        />
      )}
      {notebook.error && <ErrorBanner message={notebook.error} />}
      {isEmpty && (
        <Empty
          text="No notes yet."
          action={<Button onClick={() => onCreate(undefined)}>+ New note</Button>}
        />
      )}
      <NotStored open={draft} />
      <div
        ref={scroller}
        className={dropTarget?.at === "root" ? "notebook-tree drop" : "notebook-tree"}
        role="tree"
        aria-label="Notebook folders and notes"
        onKeyDown={(event) => moveFocus(event, lines)}
        // For a moment, the browser only reports that the pointer has entered a row.
        onDragEnter={(event) => event.preventDefault()}
        onDragOver={(event) => dragOver(event, { at: "root" })}
        onDragLeave={dragLeave}
        onDragEnd={() => setDropTarget(null)}
        onDrop={(event) => dropOn(event, undefined)}
      >
        {!notebook.loaded && <Loading />}
        <RowsInSight
          rows={lines}
          keyOf={({ kind, doc }) => (kind === "empty" ? `${doc.id}-empty` : doc.id)}
          scroller={scroller}
          rowHeight={ROW_HEIGHT}
        >
          {draw}
        </RowsInSight>
      </div>
      {sharing && (
        <ShareDialog
          target={{ kind: "folder", docId: sharing.id }}
          label={sharing.title}
          collectionId={inlineCollectionId(sharing)}
          people={notebook.sharePeople(folders.get(sharing.id) ?? sharing)}
          onChanged={notebook.refresh}
          onClose={() => setSharing(null)}
        />
      )}
      {leaving && (
        <LeaveShareDialog
          share={leaving}
          onError={notebook.fail}
          onClose={() => setLeaving(null)}
        />
      )}
      {deleting && (
        <ConfirmDialog
          title="Delete folder"
          text={`Delete folder "${deleting.folder.title}"${deleting.whose}? Notes and subfolders inside will move up one level.`}
          action="Delete"
          onConfirm={() => void deleteFolder(deleting.folder)}
          onClose={() => setDeleting(null)}
        />
      )}
    </aside>
  );
}

interface RowProps extends ComponentProps<"div"> {
  level: number;
  mark: "before" | "into" | undefined;
}

/**
 * The caller's props are spread first, so the class, role, level and indentation set here win over
 * them. Levels count from 0 in the code but from 1 in aria-level.
 */
function Row({ level, mark, ...rest }: RowProps) {
  return (
    <div
      {...rest}
      className="row notebook-row"
      role="treeitem"
      aria-level={level + 1}
      data-drop={mark}
      style={indent(level)}
    />
  );
}

/** Names notes that couldn't be saved. The open note shows this itself. */
function NotStored({ open }: { open: NoteDraft | null }) {
  // Subscribes to the list of drafts. Their states are read as snapshots inside the loop, because
  // the number of drafts can change and React needs the same hooks in every render.
  const drafts = useStore(notStored);
  return drafts.map((draft) => {
    const { title, error } = draft.state.getSnapshot();
    if (draft === open || !error) return null;
    const message = `"${title || UNTITLED}" isn't saved yet: ${error} It is tried again every few seconds.`;
    return <ErrorBanner key={draft.id} message={message} />;
  });
}

/** The title in the open note's row, which changes while the user types. */
function DraftTitle({ draft }: { draft: NoteDraft }) {
  // Subscribing here and not in NotebookTree means that typing a title redraws this small part
  // instead of the whole notebook.
  const { title, dirty } = useStore(draft.state);
  return (
    <>
      <span className="notebook-title ellipsis">{title || UNTITLED}</span>
      {dirty && (
        <span className="status-dot notebook-dirty" role="img" aria-label="Unsaved changes" />
      )}
    </>
  );
}

interface RenameFieldProps {
  level: number;
  title: string;
  onRename: (title: string) => Promise<void>;
  onCancel: () => void;
}

function RenameField({ level, title, onRename, onCancel }: RenameFieldProps) {
  // As the initial function of the state, rememberFocus runs during the first render, before
  // autoFocus moves the focus into the field.
  const [restoreFocus] = useState(rememberFocus);
  useEffect(
    () => () => {
      // When a focused element is removed, the focus falls back to the body. If the user has
      // already clicked something else, the focus stays there.
      if (document.activeElement === document.body) restoreFocus();
    },
    [restoreFocus],
  );
  // Removing the field makes it lose the focus. After Escape, that must not save the name.
  const cancelled = useRef(false);
  // Sends only a name that differs after trimming. With the title "Work", neither " Work " nor
  // blanks reach onRename.
  const commit = (text: string) => {
    const next = text.trim();
    if (!cancelled.current && next && next !== title) void onRename(next);
  };
  return (
    <div className="row notebook-row" style={indent(level)}>
      <input
        autoFocus
        className="input"
        aria-label="Folder name"
        defaultValue={title}
        onFocus={(event) => event.target.select()}
        onBlur={(event) => commit(event.target.value)}
        onKeyDown={(event) => {
          event.stopPropagation();
          // Enter saves by leaving the field, so commit is called from onBlur alone and the name
          // isn't sent twice.
          if (event.key === "Enter") event.currentTarget.blur();
          if (event.key !== "Escape") return;
          // Must be set before onCancel, which removes the field. A ref is used because its new
          // value is visible to commit at once, without another render.
          cancelled.current = true;
          onCancel();
        }}
      />
    </div>
  );
}

interface NewFolderFormProps {
  onCreate: (title: string) => void;
  onCancel: () => void;
}

function NewFolderForm({ onCreate, onCancel }: NewFolderFormProps) {
  const [name, setName] = useState("");
  return (
    <form
      className="notebook-new-folder"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a page.
        event.preventDefault();
        if (name.trim()) onCreate(name.trim());
      }}
      onKeyDown={(event) => {
        if (event.key === "Escape") onCancel();
      }}
    >
      <label>
        <NoteIcon name="folder" />
        <input
          autoFocus
          className="input"
          placeholder="Folder name"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      <Button small look="quiet" onClick={onCancel}>
        Cancel
      </Button>
      <Button small look="primary" type="submit" disabled={!name.trim()}>
        Create
      </Button>
    </form>
  );
}

/**
 * Left padding in pixels: 8 at the top level, 36 at level 2. Rows, the rename field and the line
 * of an empty folder share it, so they line up.
 */
function indent(level: number) {
  return { paddingLeft: 8 + level * 14 };
}

/**
 * With a null first target, the comparison of at is already false, so the in operator never meets
 * null. The root has no id and counts as an empty one, which makes two root targets equal.
 */
function sameTarget(a: DropTarget | null, b: DropTarget): boolean {
  return a?.at === b.at && ("id" in a ? a.id : "") === ("id" in b ? b.id : "");
}

/**
 * For a row whose top is at 100 and whose height is 30, this is true down to just above 107.5.
 * Both values are measured from the window's edge, so the scroll position doesn't matter. It has
 * to be called while the event is handled, as currentTarget is the row only then.
 */
function isInUpperQuarter(event: DragEvent): boolean {
  const { top, height } = event.currentTarget.getBoundingClientRect();
  return event.clientY < top + height / 4;
}

/**
 * Replaces the browser's context menu with the row's own by clicking its button. The selector
 * matches only a closed menu, so a second right click doesn't click an open one shut. The click
 * stops at the menu's wrapper and doesn't count as a click on the row.
 */
function openMenu(event: MouseEvent): void {
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>('[aria-haspopup][aria-expanded="false"]')?.click();
}

/**
 * Handles keys only if the row itself has the focus. Keys pressed on a row's menu button or in the
 * rename field have another target and are left alone.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>, lines: readonly TreeLine[]): void {
  const row = event.target as HTMLElement;
  if (row.role !== "treeitem") return;
  if (event.key === "Enter" || event.key === " ") {
    // Keeps Space from scrolling the tree, and Enter from clicking a real button a second time.
    // Folder and note rows are plain div elements, which wouldn't react to these keys without the
    // click below.
    event.preventDefault();
    return row.click();
  }
  const at = Number(row.closest<HTMLElement>("[data-index]")?.dataset["index"]);
  const next = nextLine(event, lines, at);
  // Going up from the first line, down from the last, or typing a letter without a match gives a
  // position that has no line. The focus then stays, and the key keeps its normal effect in the
  // browser.
  if (next === undefined || !lines[next]) return;
  event.preventDefault();
  // Kept in a variable because currentTarget is no longer set when focus runs again in the next
  // frame.
  const tree = event.currentTarget;
  const focus = () => {
    const found = tree.querySelector<HTMLElement>(`[data-index="${next}"] [role="treeitem"]`);
    found?.focus();
    return !!found;
  };
  if (focus()) return;
  // Only visible rows are drawn, so the row may have to be scrolled into view first.
  showLine(tree, next);
  // Scrolling makes RowsInSight draw other rows, but not at once, so the row is looked for once
  // more in the next frame. If it still isn't there, the focus doesn't move.
  requestAnimationFrame(focus);
}

function showLine(tree: HTMLElement, line: number): void {
  const top = line * ROW_HEIGHT;
  const room = tree.clientHeight - ROW_HEIGHT;
  const isInSight = top >= tree.scrollTop && top <= tree.scrollTop + room;
  if (!isInSight) tree.scrollTop = top - room / 2;
}

/**
 * Returns the line that a key leads to, or undefined if the key isn't for moving. The result can
 * lie outside the list, as moveFocus checks that.
 */
function nextLine(event: KeyboardEvent, lines: readonly TreeLine[], at: number) {
  const { key, ctrlKey, metaKey, altKey } = event;
  // Combinations with these keys belong to shortcuts, so Ctrl+N must not jump to a title with N.
  if (ctrlKey || metaKey || altKey) return undefined;
  if (key === "ArrowDown") return at + 1;
  if (key === "ArrowUp") return at - 1;
  if (key === "Home") return 0;
  if (key === "End") return lines.length - 1;
  // Named keys such as "Tab" or "ArrowLeft" have more than one character. What remains is a typed
  // character to search for.
  if (key.length > 1) return undefined;
  // The line of an empty folder carries the folder's own doc, so without this check the same title
  // would be found twice.
  const begins = ({ kind, doc }: TreeLine) =>
    kind !== "empty" && doc.title.toLowerCase().startsWith(key.toLowerCase());
  const below = lines.findIndex((line, index) => index > at && begins(line));
  return below < 0 ? lines.findIndex(begins) : below;
}
