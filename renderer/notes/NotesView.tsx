import {
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type MouseEvent,
} from "react";
import { flushSync } from "react-dom";
import type { DocumentHead } from "../../shared/documents.ts";
import { parentIdOf } from "../../shared/notes-order.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { publishSelection, registerDraftSaver } from "../lib/open-doc.ts";
import { createStore } from "../lib/store.ts";
import { Boundary } from "../parts/Boundary.tsx";
import { Empty } from "../parts/Empty.tsx";
import { Loading } from "../parts/Loading.tsx";
import { NoteAddresses } from "./addresses.ts";
import { newDraft, readDraft, saveDrafts, type NoteDraft } from "./note-draft.ts";
import { NotebookTree } from "./NotebookTree.tsx";
import { NotePane, type Mode } from "./NotePane.tsx";
import { OpeningNote, type TypedAhead } from "./OpeningNote.tsx";
import { useNotebook } from "./use-notebook.ts";
import "./notes.css";

interface NotesViewProps {
  /** The note to open first. When absent, it is the one that was edited last. */
  initialNoteId?: string | null;
  startsNew?: boolean;
}

export function NotesView({ initialNoteId, startsNew = false }: NotesViewProps) {
  const notebook = useNotebook();
  const { notes } = notebook;
  const [draft, setDraft] = useState<NoteDraft | null>(null);
  const [gone, setGone] = useState<NoteDraft | null>(null);
  const [newId, setNewId] = useState<string | null>(null);
  const [chosenFolder, setActiveFolder] = useState<string | undefined>();
  // The folder may have been deleted elsewhere.
  const activeFolder =
    chosenFolder && notebook.folders.has(chosenFolder) ? chosenFolder : undefined;
  const [mode, setMode] = useState<Mode>("live");
  const opening = useLatestOnly();
  /** Words typed while a note is being opened. They must not go into the one that was left. */
  const [typedAhead, setTypedAhead] = useState<TypedAhead | null>(null);
  const isOpening = typedAhead !== null;
  const aheadField = useRef<HTMLTextAreaElement>(null);

  const note = notes.find(({ id }) => id === draft?.id);
  // The open note may be missing in the list, if it is new or its next save will restore it.
  const open = draft === gone ? null : draft;

  const openId = open?.id ?? null;
  useEffect(() => publishSelection("notes", openId), [openId]);
  useEffect(() => registerDraftSaver(saveDrafts), []);
  useEffect(() => opening.drop, [opening]);

  /** Opens another note. The one before saves itself, however long that takes. */
  const goTo = async (head: DocumentHead, folderId: string | undefined) => {
    const isLatest = opening.begin();
    const typed = createStore("");
    setTypedAhead({ typed, isReadOnly: notebook.isReadOnly(head) });
    const next = await notebook.open(head.id);
    const words = typed.getSnapshot();
    const writable = notebook.isReadOnly(head) ? undefined : next;
    const isWriting = isLatest() && document.activeElement === aheadField.current;
    if (words && !isWriting) writable?.typeAtEnd(words);
    if (!isLatest()) return;
    // The editor has to be there before the user presses the next key.
    flushSync(() => {
      setTypedAhead(null);
      if (!next) return;
      setDraft(next);
      setNewId(null);
      setActiveFolder(folderId);
    });
    if (isWriting) writable?.typeAtEnd(words);
  };

  const openNote = async (note: DocumentHead) => {
    if (note.id === openId && !isOpening) return;
    await goTo(note, parentIdOf(note));
  };

  /** A double click creates only one note, and the focus stays in its title. */
  const hasJustCreated = useRef(false);
  const skipSecondClick = (event: MouseEvent) => {
    if (event.detail < 2) hasJustCreated.current = false;
    if (!hasJustCreated.current) return;
    event.preventDefault();
    event.stopPropagation();
  };

  /** The new note appears before the host has answered, because the user may already be typing. */
  const createNote = (folderId: string | undefined) => {
    const isLatest = opening.begin();
    const next = newDraft(async (input) => {
      const created = await notebook.createNote(input, folderId);
      if (created || !isLatest() || next.state.getSnapshot().dirty) return;
      setDraft(open);
      setActiveFolder(activeFolder);
    });
    hasJustCreated.current = true;
    setTypedAhead(null);
    setMode("live");
    setDraft(next);
    setNewId(next.id);
    setActiveFolder(folderId);
  };

  // Opens a first note without waiting for the list, and tries again when the list has one.
  const isEmpty = notes.length === 0;
  const openFirst = useEffectEvent(() => {
    if (draft) return;
    if (startsNew) return createNote(undefined);
    readDraft(initialNoteId).then(
      (found) => {
        if (found) setDraft((known) => known ?? found);
      },
      () => {
        // The list can't be read either, and shows the reason.
      },
    );
  });
  // eslint-disable-next-line react-hooks/set-state-in-effect -- a new note stands before the next key
  useLayoutEffect(() => openFirst(), [isEmpty]);

  const onDeleted = async () => {
    const next = notes.find(({ id }) => id !== openId);
    setGone(draft);
    if (next) await goTo(next, activeFolder);
  };

  // Always the same function, because a new one would draw every page again.
  const openByTitle = useRef<(title: string) => void>(() => {});
  useEffect(() => {
    openByTitle.current = (title) => {
      const wanted = title.trim().toLowerCase();
      const named = notes.filter((known) => known.title.toLowerCase() === wanted);
      // Others may give a note the title of an own one, and would read what is written there.
      const isOthers = notebook.isOthers(openId ?? "");
      const target = named.find(({ id }) => notebook.isOthers(id) === isOthers) ?? named[0];
      if (target) void openNote(target);
    };
  });
  const openWikiLink = useCallback((title: string) => openByTitle.current(title), []);

  return (
    <div className="notes" onMouseDownCapture={skipSecondClick} onClickCapture={skipSecondClick}>
      <NotebookTree
        notebook={notebook}
        draft={open}
        activeFolder={activeFolder}
        onActivate={setActiveFolder}
        onOpen={(next) => void openNote(next)}
        onCreate={createNote}
      />
      {typedAhead ? (
        <OpeningNote {...typedAhead} ref={aheadField} />
      ) : open ? (
        // If one note can't be shown, the others can still be opened.
        <Boundary key={open.id}>
          <NoteAddresses value={open.addresses}>
            <NotePane
              draft={open}
              note={note}
              isNew={open.id === newId}
              isReadOnly={notebook.isReadOnly(note)}
              liesInReceived={notebook.liesInReceived(note)}
              sharedBy={notebook.sharedBy(open.id)}
              mode={mode}
              onMode={setMode}
              onDeleted={() => void onDeleted()}
              onGone={() => setGone(open)}
              onOpenWikiLink={openWikiLink}
            />
          </NoteAddresses>
        </Boundary>
      ) : notebook.loaded ? (
        <Empty glyph="notes" text="Select a note, or create a new one." />
      ) : (
        <Loading text="Loading note…" />
      )}
    </div>
  );
}
