// The open note: its title, the toolbar, and its text in one of three editors.

import {
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
  type Ref,
} from "react";
import type { DocumentHead } from "../../shared/documents.ts";
import { allReadText, takenOutText, useIsTakenOut } from "../account/people/shared-items.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { forEveryone } from "../lib/for-everyone.ts";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useUndoKey } from "../lib/undo.ts";
import { useAction } from "../lib/use-action.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { useStore } from "../lib/store.ts";
import { Button } from "../parts/Button.tsx";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { ErrorBanner, Notice } from "../parts/Notice.tsx";
import { Segments } from "../parts/Segments.tsx";
import { useWholeCopies } from "./addresses.ts";
import { MarkdownToolbar } from "./editor/MarkdownToolbar.tsx";
import { PMEditor } from "./editor/PMEditor.tsx";
import { NoteEditor } from "./NoteEditor.tsx";
import { UNTITLED, type BodyEditor, type EditorHandle, type NoteDraft } from "./note-draft.ts";
import type { Place } from "./place.ts";
import { openLink } from "./render/links.ts";
import { NO_PAGE, NoteMarkdown } from "./render/NoteMarkdown.tsx";
import { goToPlace, placeAtEdge } from "./render/page-place.ts";

export type Mode = "split" | "live" | "source";

const MODES: readonly { value: Mode; label: string }[] = [
  { value: "split", label: "Split" },
  { value: "live", label: "Live" },
  { value: "source", label: "Source" },
];

const PREVIEW_DELAY_MS = 200;

interface NotePaneProps {
  draft: NoteDraft;
  /** The note as the list contains it. A new note may not be in the list yet. */
  note: DocumentHead | undefined;
  /** The note was just created, so its first words become its title. */
  isNew: boolean;
  isReadOnly: boolean;
  /** The note is in a folder that somebody else shares. */
  liesInReceived: boolean;
  /** Says who shares the note, if it is somebody else's and the user can write in it. */
  sharedBy: string | undefined;
  mode: Mode;
  onMode: (mode: Mode) => void;
  onDeleted: () => void;
  /** Called when somebody else has deleted the note. */
  onGone: () => void;
  onOpenWikiLink: (target: string) => void;
}

export function NotePane({
  draft,
  note,
  isNew,
  isReadOnly,
  liesInReceived,
  sharedBy,
  mode: wishedMode,
  onMode,
  onDeleted,
  onGone,
  onOpenWikiLink,
}: NotePaneProps) {
  const { title, body, onlySource, dirty, saving, error } = useStore(draft.state);
  const mode = onlySource ? "source" : wishedMode;
  const [history, setHistory] = useState({ canUndo: false, canRedo: false });
  const deletion = useAction();
  const [asking, setAsking] = useState(false);
  const [whose, setWhose] = useState("");
  const editor = useRef<EditorHandle>(null);
  const titleField = useRef<HTMLInputElement>(null);
  const textArea = useWholeCopies(draft.addresses);
  useKeepDraft(draft, onGone);
  useEffect(() => {
    if (!isNew) return;
    titleField.current?.focus();
    titleField.current?.select();
  }, [isNew]);

  const [moves, countMove] = useReducer((count: number) => count + 1, 0);
  const isOpen = useRef(false);
  useEffect(() => {
    // If the editor was chosen with the keyboard, the focus stays on the buttons.
    const isWriting = isOpen.current && !document.activeElement?.matches(":focus-visible");
    isOpen.current = true;
    draft.goBack(isWriting);
  }, [draft, mode]);

  // Outside of the text fields, the browser would undo the last change of the title.
  useUndoKey(() => {
    // The last change was to a folder, for example, and not to the note.
    if (document.activeElement?.matches(":not(body, .note-pane *)")) return;
    const restoreFocus = rememberFocus();
    editor.current?.undo();
    restoreFocus();
  });

  const attach = useCallback(
    (handle: EditorHandle | null) => {
      editor.current = handle;
      draft.attach(handle);
    },
    [draft],
  );
  const attachPage = useCallback((page: BodyEditor | null) => draft.attach(page), [draft]);
  const onHistory = (canUndo: boolean, canRedo: boolean) =>
    setHistory((known) =>
      known.canUndo === canUndo && known.canRedo === canRedo ? known : { canUndo, canRedo },
    );
  const save = () => void draft.save();
  const switchMode = (next: Mode) => {
    if (next === mode) return;
    // The next editor starts with the text from this one.
    draft.changeEditor();
    setHistory({ canUndo: false, canRedo: false });
    onMode(next);
  };
  const askToDelete = async () => {
    setWhose(await forEveryone(draft.id));
    setAsking(true);
  };
  const remove = async () => {
    if (await deletion.run(() => draft.delete())) onDeleted();
  };

  const message = deletion.error ?? error;
  const editorProps = { docId: draft.id, value: body, onHistory, onSave: save };
  return (
    <section className="note-pane" aria-label={title || UNTITLED}>
      <div className="note-head">
        <input
          ref={titleField}
          className="note-title"
          aria-label="Title"
          placeholder={UNTITLED}
          readOnly={isReadOnly}
          value={title}
          onChange={(event) => draft.setTitle(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
            event.preventDefault();
            editor.current?.focus();
          }}
        />
        {isReadOnly ? (
          <span className="chip" title="Shared with you as view-only">
            <Sign text="👁" size={14} /> View only
          </span>
        ) : (
          <div className="note-tools">
            <Segments label="Editor mode" value={mode} options={MODES} onChange={switchMode} />
            <Button small className="note-save" disabled={!dirty || saving} onClick={save}>
              {saving ? "Saving…" : dirty ? "Save" : "Saved"}
            </Button>
            <Button small look="quiet" onClick={() => void askToDelete()}>
              Delete
            </Button>
          </div>
        )}
      </div>
      {message && <ErrorBanner message={message} />}
      {sharedBy ? <Notice text={allReadText(sharedBy)} /> : <SharedWith docId={draft.id} />}
      {liesInReceived && !isReadOnly && <OnlyYours docId={draft.id} />}
      {useIsTakenOut(draft.id) && <p className="note-hint">{takenOutText(isReadOnly)}</p>}
      {isReadOnly ? (
        <div className="note-body" ref={textArea}>
          <ReadingPage ref={attachPage} text={body} onOpenWikiLink={onOpenWikiLink} />
        </div>
      ) : (
        <>
          <MarkdownToolbar
            {...history}
            onAction={(action) => editor.current?.applyAction(action)}
            onUndo={() => editor.current?.undo()}
            onRedo={() => editor.current?.redo()}
          />
          {onlySource && <Notice text={NO_PAGE} />}
          <div className={`note-body ${mode}`} ref={textArea}>
            {mode === "live" ? (
              <PMEditor
                {...editorProps}
                ref={attach}
                onDocChanged={() => draft.bodyChanged()}
                onOpenWikiLink={onOpenWikiLink}
                onOpenLink={openLink}
                onFailed={() => draft.showSource()}
              />
            ) : (
              <NoteEditor
                {...editorProps}
                ref={attach}
                onChange={(text) => draft.setBody(text)}
                onMoved={countMove}
              />
            )}
            {mode === "split" && (
              <Preview
                text={body}
                moves={moves}
                placeOf={() => editor.current?.place()}
                onOpenWikiLink={onOpenWikiLink}
              />
            )}
          </div>
        </>
      )}
      {asking && (
        <ConfirmDialog
          title="Delete note"
          text={`Delete "${note?.title ?? title}"${whose}?${dirty ? " Unsaved edits will also be deleted." : ""} This cannot be undone.`}
          action="Delete"
          onConfirm={() => void remove()}
          onClose={() => setAsking(false)}
        />
      )}
    </section>
  );
}

/** Merges what others write, and makes sure that no text stays unsaved. */
function useKeepDraft(draft: NoteDraft, onGone: () => void): void {
  const catchUp = async () => {
    if (!(await draft.catchUp())) onGone();
  };
  const catchUpFirst = useEffectEvent(catchUp);
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    if (draft.handleChanges(changed)) void catchUp();
  });

  // Among the effects of a screen that is closed, this one runs while its editor still exists.
  useLayoutEffect(() => () => void draft.leave(), [draft]);

  useEffect(() => {
    // The list from which the note was opened may be outdated.
    void catchUpFirst();
  }, [draft]);
}

/** Names the people with whom the user shares the note. */
function SharedWith({ docId }: { docId: string }) {
  const { answer: people } = useHostAnswer(() => assistant.shareReaders(docId), ["docs-changed"]);
  return people?.length ? <Notice text={allReadText(`Shared with ${people.join(", ")}`)} /> : null;
}

/** Tells the user that only the owner can add notes to this folder. */
function OnlyYours({ docId }: { docId: string }) {
  const { answer } = useHostAnswer(() => assistant.shareCovers(docId), ["docs-changed"]);
  if (answer !== false) return null;
  return (
    <p className="note-hint">
      Only you can see this note. New notes in a folder that somebody shares with you stay yours.
    </p>
  );
}

interface PageProps {
  text: string;
  onOpenWikiLink: (target: string) => void;
}

function ReadingPage({ ref, text, onOpenWikiLink }: PageProps & { ref: Ref<BodyEditor> }) {
  const page = useRef<HTMLDivElement>(null);
  useImperativeHandle(
    ref,
    () => ({
      applyExternal: () => false,
      place: () => placeAtEdge(page.current!),
      goTo: (place) => void goToPlace(page.current!.firstElementChild!, place, text.length),
    }),
    [text],
  );
  // It takes the focus if the user was writing. Otherwise the next key might press a button.
  return (
    <div ref={page} className="note-preview" role="document" aria-label="Note text" tabIndex={0}>
      <NoteMarkdown text={text} onOpenWikiLink={onOpenWikiLink} />
    </div>
  );
}

interface PreviewProps extends PageProps {
  /** Counts the movements of the cursor in the text beside the preview. */
  moves: number;
  placeOf: () => Place | undefined;
}

/** Follows the cursor with a delay, because drawing the page takes longer than typing. */
function Preview({ text, moves, placeOf, onOpenWikiLink }: PreviewProps) {
  const page = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState<{ text: string; place?: Place | undefined }>({ text });
  const follow = useEffectEvent(() => setShown({ text, place: placeOf() }));
  useEffect(() => {
    const timer = setTimeout(() => follow(), PREVIEW_DELAY_MS);
    return () => clearTimeout(timer);
  }, [text, moves]);
  useEffect(() => {
    if (shown.place)
      return goToPlace(page.current!.firstElementChild!, shown.place, shown.text.length);
  }, [shown]);
  return (
    <div ref={page} className="note-preview">
      <NoteMarkdown text={shown.text} onOpenWikiLink={onOpenWikiLink} />
    </div>
  );
}
