// The source editor, which shows a note's markdown as text. It manages the text itself while it is
// open: a new `value` has no effect, and changes from elsewhere arrive through `applyExternal`.

import {
  defaultKeymap,
  indentWithTab,
  isolateHistory,
  redo,
  redoDepth,
  undo,
  undoDepth,
} from "@codemirror/commands";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { EditorState, Transaction, type ChangeSpec, type Extension } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import {
  useContext,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  type Ref,
} from "react";
import type { ChangeOrigin } from "../../shared/documents.ts";
import { firstWordLength, textSpan } from "../../shared/text-diff.ts";
import { mergeText } from "../../shared/text-merge.ts";
import { NoteAddresses } from "./addresses.ts";
import { isTooDeep } from "./nesting.ts";
import { longLines } from "./long-lines.ts";
import type { EditorHandle } from "./note-draft.ts";
import { editedAt, withOwnLine } from "./own-line.ts";
import { plainBreaks, type Place } from "./place.ts";
import { PORTION_LENGTH } from "./portions.ts";
import { sourceHistory } from "./source-history.ts";
import { applyAction, type FormatAction } from "./source-actions.ts";

interface NoteEditorProps {
  docId: string;
  value: string;
  onChange: (text: string) => void;
  /**
   * Called after every update of the view, even if neither value has changed.
   */
  onHistory: (canUndo: boolean, canRedo: boolean) => void;
  onSave: () => void;
  /**
   * Called when a transaction sets the selection, which also happens through the handle, as in
   * goTo.
   */
  onMoved?: () => void;
  ref?: Ref<EditorHandle>;
}

export function NoteEditor({ docId, value, ref, ...callbacks }: NoteEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  // Null before the editor exists and after it has gone. The methods of the handle then do
  // nothing.
  const view = useRef<EditorView>(null);
  const addresses = useContext(NoteAddresses);
  // The editor is built once per note, but its listeners must call the callbacks of the latest
  // drawing. They ask here each time instead of keeping the first ones.
  const latest = useEffectEvent(() => ({ value, addresses, ...callbacks }));

  // Each note gets a new editor, so that its undo history is its own.
  useEffect(() => {
    const { value: doc } = latest();
    const editor = new EditorView({
      parent: host.current!,
      doc,
      extensions: [
        keymap.of([
          actionKey("Mod-b", "bold"),
          actionKey("Mod-i", "italic"),
          actionKey("Mod-k", "link"),
          { key: "Mod-s", preventDefault: true, run: () => (latest().onSave(), true) },
        ]),
        EDITING,
        EditorView.clipboardInputFilter.of((text) => latest().addresses.shorten(text)),
        // What is too complicated for the formatted page is also too complicated for colours.
        isTooDeep(doc) ? [] : LANGUAGE,
        EditorView.updateListener.of(({ docChanged, selectionSet, state }) => {
          const { onChange, onMoved, onHistory } = latest();
          // Also runs for changes that came through applyExternal, so the owner always hears the
          // merged text. Line breaks arrive as "\n", whatever the value had.
          if (docChanged) onChange(state.doc.toString());
          if (selectionSet) onMoved?.();
          onHistory(undoDepth(state) > 0, redoDepth(state) > 0);
        }),
      ],
    });
    view.current = editor;
    return () => {
      // Cleared first, so that no call through the handle reaches a destroyed view.
      view.current = null;
      editor.destroy();
    };
  }, [docId]);

  useImperativeHandle(ref, () => ({
    focus: () => view.current?.focus(),
    applyAction: (action) => void (view.current && runOnView(view.current, action)),
    undo: () => void (view.current && undo(view.current)),
    redo: () => void (view.current && redo(view.current)),
    typeAtEnd: (words) => void (view.current && typeAtEnd(view.current, words)),
    // True means that the editor's text still has something the incoming version lacks. Without a
    // view nothing is taken in, and the result is false.
    applyExternal: (incoming, base, origin) =>
      view.current ? takeIn(view.current, plainBreaks(incoming), base, origin) : false,
    isComposing: () => view.current?.compositionStarted ?? false,
    place: () => (view.current ? placeIn(view.current) : undefined),
    goTo: (place, isWriting) => void (view.current && goTo(view.current, place, isWriting)),
  }));

  return <div ref={host} className="note-source" />;
}

/**
 * The action works on plain text and offsets. Its result goes back as one transaction, whose
 * selection counts in the new text, not in the old one.
 */
function runOnView(view: EditorView, action: FormatAction): void {
  const text = view.state.doc.toString();
  const { from, to } = view.state.selection.main;
  const result = applyAction(action, text, from, to);
  view.dispatch({
    changes: changeBetween(text, result.text),
    selection: { anchor: result.selStart, head: result.selEnd },
    scrollIntoView: true,
    userEvent: "input",
  });
  view.focus();
}

function typeAtEnd(view: EditorView, words: string): void {
  // Moves the cursor first, or the words would replace what is selected. The next line must read
  // the state again, because this dispatch has made a new one.
  view.dispatch({ selection: { anchor: view.state.doc.length } });
  view.dispatch(view.state.replaceSelection(words), { scrollIntoView: true, userEvent: "input" });
  view.focus();
}

/**
 * Gives the cursor if it is in sight, otherwise the start of the first visible line, with its
 * distance from the upper edge. If the cursor's top is at 340 and the editor's at 100, below is
 * 240.
 */
function placeIn(view: EditorView): Place {
  const edge = view.scrollDOM.getBoundingClientRect();
  // A position that isn't drawn has no coordinates. It then counts as far above the edge, so as
  // out of sight.
  const below = (at: number) => (view.coordsAtPos(at)?.top ?? -Infinity) - edge.top;
  const { head } = view.state.selection.main;
  if (below(head) >= 0 && below(head) < edge.height) return { at: head, below: below(head) };
  const { left } = view.contentDOM.getBoundingClientRect();
  // One pixel inside the edge, to hit the line that is visible there. With false, the nearest
  // position is returned instead of null.
  const at = view.posAtCoords({ x: left, y: edge.top + 1 }, false);
  return { at, below: below(at) };
}

/**
 * The counterpart of placeIn: puts the position back at the same distance from the upper edge. The
 * focus moves only for somebody who is writing.
 */
function goTo(view: EditorView, { at, below }: Place, isWriting: boolean): void {
  // The text may have become shorter since: place 120 in a text of 80 characters becomes 80, where
  // a position past the end would throw.
  const anchor = Math.min(at, view.state.doc.length);
  view.dispatch({
    selection: { anchor },
    effects: EditorView.scrollIntoView(anchor, { y: "start", yMargin: below }),
  });
  if (isWriting) view.focus();
}

/** Only the part that differs, so that the view doesn't jump. */
function changeBetween(before: string, after: string): ChangeSpec {
  // Both texts share the start, while endA counts in the old one and endB in the new one. With 4,
  // 7 and 11, characters 4 to 7 give way to the new text's 4 to 11. Equal texts give no span and
  // so no change.
  const span = textSpan(before, after);
  return span
    ? { from: span.start, to: span.endA, insert: after.slice(span.start, span.endB) }
    : [];
}

/**
 * Merges three versions: the base both sides started from, the editor's text and the incoming one.
 * Only the differences are dispatched, so the cursor, selection and undo history can be carried
 * along.
 */
function takeIn(
  view: EditorView,
  incoming: string,
  base: string | undefined,
  origin: ChangeOrigin,
): boolean {
  const current = view.state.doc.toString();
  // The editor's own text has plain breaks already. The base needs them too, or each "\r\n" would
  // look like an edit.
  const merged = mergeText(base === undefined ? undefined : plainBreaks(base), current, incoming);
  // There is nothing to apply, but the two texts may still differ.
  if (!merged) return current !== incoming;

  const changes = view.state.changes(merged.changes);
  // Keeps the cursor after the last typed letter, whatever others have added there.
  const { from, to, head, empty } = view.state.selection.main;
  const line = view.state.doc.lineAt(to);
  // With -1 the position stays before text inserted right there, with 1 it goes behind it. A
  // cursor at 8 after "Buy milk" stays at 8 when " today" is added, but at the start of a line it
  // moves along with its line.
  let end = changes.mapPos(to, to > line.from ? -1 : 1);
  // If others continue the word before the cursor, the cursor moves after it.
  if (empty && to === line.to && !view.state.field(editedAt)) {
    // For example, after "mil" others add "k now": the cursor goes from 3 to 4, behind "milk" and
    // not behind "now". The search ends with the line.
    const now = changes.apply(view.state.doc);
    end += firstWordLength(now.sliceString(end, now.lineAt(end).to));
  }
  // Text that others have added before the selected words must not become selected too.
  const start = Math.min(changes.mapPos(from, 1), end);
  // The start can't pass the end: for a cursor at 8 with " today" added, from maps to 14 but is
  // held at 8, so nothing becomes selected. The two ends are swapped if the selection was made
  // backwards.
  const change = {
    changes,
    selection: head === to ? { anchor: start, head: end } : { anchor: end, head: start },
  };
  // A result from withOwnLine replaces the plain change. It also makes the return value true, as
  // the text then differs from what came in.
  const own = origin === "device" ? undefined : withOwnLine(view.state.update(change));
  view.dispatch({
    ...(own ?? change),
    // The assistant's change can be undone as one step. Those of other people can't be undone.
    annotations:
      origin === "device" ? isolateHistory.of("full") : Transaction.addToHistory.of(false),
  });
  return !!own || merged.kept;
}

/**
 * True tells CodeMirror that the key is dealt with, so neither later bindings nor the browser act
 * on it. These keys stand before EDITING because the default keymap has its own use for Mod-i.
 */
function actionKey(key: string, action: FormatAction) {
  return { key, run: (view: EditorView) => (runOnView(view, action), true) };
}

/**
 * The colours are CSS variables, so a change of theme needs no new editor. Without LANGUAGE there
 * are no tags, and the text stays plain.
 */
const highlightStyle = HighlightStyle.define([
  { tag: tags.heading, color: "var(--accent-ink)", fontWeight: "bold" },
  { tag: tags.strong, color: "var(--text-strong)", fontWeight: "bold" },
  { tag: tags.emphasis, fontStyle: "italic" },
  { tag: tags.strikethrough, textDecoration: "line-through" },
  { tag: [tags.link, tags.url], color: "var(--tok-teal)" },
  { tag: tags.monospace, color: "var(--ok)" },
  { tag: [tags.quote, tags.meta], color: "var(--text-dim)" },
  // Colours only the marks of a list. `tags.list` would colour all of its text.
  { tag: tags.processingInstruction, color: "var(--tok-purple)" },
]);

/**
 * The wide space at the bottom lets the last lines be scrolled up from the edge.
 */
const editorTheme = EditorView.theme(
  {
    "&": { height: "100%", color: "var(--text)", backgroundColor: "var(--bg-deep)" },
    "&.cm-focused": { outline: "none" },
    ".cm-scroller": { fontFamily: "var(--mono)", fontSize: "13px", lineHeight: "1.7" },
    ".cm-content": { padding: "20px 24px 40vh", caretColor: "var(--accent)" },
    ".cm-line": { padding: "0" },
    ".cm-cursor": { borderLeftColor: "var(--accent)" },
    "&.cm-focused .cm-selectionBackground, .cm-selectionBackground, ::selection": {
      backgroundColor: "color-mix(in srgb, var(--accent) 32%, transparent)",
    },
  },
  { dark: true },
);

/**
 * LongText is tried before the built-in inline parsers. In a section longer than PORTION_LENGTH it
 * returns the end, so the whole section is passed over without inline marks. At exactly that
 * length it still returns -1, which leaves the text to the other parsers.
 */
const LANGUAGE = markdown({
  base: markdownLanguage,
  extensions: {
    parseInline: [
      {
        name: "LongText",
        before: "Escape",
        // A paragraph is parsed in one go, however long that takes.
        parse: ({ offset, end }) => (end - offset > PORTION_LENGTH ? end : -1),
      },
    ],
  },
});

/**
 * Built once for all editors. This is only configuration: each editor's state holds its own
 * history and fields. Where two extensions compete, the earlier one wins.
 */
const EDITING: Extension = [
  sourceHistory,
  editedAt,
  longLines,
  // As in the live editor, Tab indents list items. After Escape it leaves the text.
  keymap.of([...defaultKeymap, indentWithTab]),
  EditorView.lineWrapping,
  EditorView.contentAttributes.of({ "aria-label": "Note source", spellcheck: "true" }),
  EditorState.tabSize.of(4),
  syntaxHighlighting(highlightStyle),
  editorTheme,
];
