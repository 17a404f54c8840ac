// The toolbar above both editors. It doesn't change any text itself but passes each action to the
// open editor.

import type { KeyboardEvent, ReactNode } from "react";
import { shortcut } from "../../lib/shortcuts.ts";
import { isNoteIcon, NoteIcon } from "../NoteIcon.tsx";
import type { FormatAction } from "../source-actions.ts";
import "./toolbar.css";

/**
 * One button of the toolbar. Its `id` is the action passed to `onAction`, the name of the icon and
 * the React key, so it must be unique within its group. The first `id` of a group is also the key
 * of that group.
 */
interface ActionButton {
  id: FormatAction;
  /** An icon replaces it if there is one, because many fonts lack these signs. */
  label: ReactNode;
  /**
   * Shown as the tooltip, and read out as the button's name, alone or after the label.
   */
  title: string;
}

/** Two parts of similar length, because a narrow toolbar has two rows. */
const ROWS: readonly (readonly (readonly ActionButton[])[])[] = [
  [
    [
      { id: "bold", label: <b>B</b>, title: `Bold  ${shortcut("B")}` },
      { id: "italic", label: <i>I</i>, title: `Italic  ${shortcut("I")}` },
      { id: "strike", label: <s>S</s>, title: "Strikethrough" },
      { id: "code", label: "</>", title: "Inline code" },
    ],
    [
      { id: "h1", label: "H1", title: "Heading 1" },
      { id: "h2", label: "H2", title: "Heading 2" },
      { id: "h3", label: "H3", title: "Heading 3" },
    ],
    [
      { id: "ul", label: "•—", title: "Bullet list" },
      { id: "ol", label: "1.", title: "Numbered list" },
      { id: "task", label: "☑", title: "Task list" },
    ],
  ],
  [
    [
      { id: "quote", label: "❝", title: "Blockquote" },
      { id: "callout", label: "!", title: "Callout" },
      { id: "codeblock", label: "{ }", title: "Code block" },
      { id: "table", label: "▦", title: "Table" },
      { id: "hr", label: "―", title: "Divider" },
    ],
    [
      { id: "link", label: "🔗", title: `Link  ${shortcut("K")}` },
      { id: "image", label: "🖼", title: "Image" },
      { id: "wikilink", label: "[[ ]]", title: "Wiki link" },
      { id: "mathInline", label: "$", title: "Inline math" },
      { id: "mathBlock", label: "∑", title: "Math block" },
      { id: "mermaid", label: "◈", title: "Mermaid diagram" },
    ],
  ],
];

interface MarkdownToolbarProps {
  onAction: (id: FormatAction) => void;
  onUndo: () => void;
  onRedo: () => void;
  /**
   * While this is false, the button is disabled, and the arrow keys pass over it as well.
   */
  canUndo: boolean;
  canRedo: boolean;
}

/**
 * Undo and redo stand in front of the first row only. The other buttons share `onAction` and
 * differ by `id`. "Bold" has the one tab stop because it is never disabled; a stop on Undo would
 * shut the Tab key out of the toolbar while there is nothing to undo.
 */
export function MarkdownToolbar(props: MarkdownToolbarProps) {
  const { onAction, onUndo, onRedo, canUndo, canRedo } = props;
  return (
    // The editor keeps its focus and selection while a button is pressed.
    <div
      className="format-bar"
      role="toolbar"
      aria-label="Formatting"
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={moveFocus}
    >
      <div className="format-rows">
        {ROWS.map((groups, row) => (
          <div key={row} className="format-row">
            {row === 0 && (
              <div className="format-group">
                <BarButton
                  title={`Undo  ${shortcut("Z")}`}
                  name="Undo"
                  icon="undo"
                  disabled={!canUndo}
                  onClick={onUndo}
                >
                  ↶
                </BarButton>
                <BarButton
                  title={`Redo  ${shortcut("Z", { shift: true })}`}
                  name="Redo"
                  icon="redo"
                  disabled={!canRedo}
                  onClick={onRedo}
                >
                  ↷
                </BarButton>
              </div>
            )}
            {groups.map((group) => (
              <div key={group[0]!.id} className="format-group">
                {group.map(({ id, label, title }) => (
                  <BarButton
                    key={id}
                    title={title}
                    // With voice control, people say the text that is on the button.
                    name={
                      typeof label === "string" && !isNoteIcon(id) ? `${label}, ${title}` : title
                    }
                    icon={id}
                    isStop={id === "bold"}
                    onClick={() => onAction(id)}
                  >
                    {label}
                  </BarButton>
                ))}
              </div>
            ))}
          </div>
        ))}
      </div>
    </div>
  );
}

interface BarButtonProps {
  title: string;
  /**
   * Read out in place of the content. A text label without an icon comes first, as in "H1, Heading
   * 1"; a label made of elements, such as that of "Bold", leaves the title alone.
   */
  name: string;
  icon: string;
  /** The Tab key stops at this button. The arrow keys reach the others. */
  isStop?: boolean;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

/**
 * `title`, `disabled` and `onClick` reach the button through the rest props. A `tabIndex` of -1
 * takes a button out of the Tab order but still lets `moveFocus` focus it.
 */
function BarButton({ name, icon, isStop = false, children, ...button }: BarButtonProps) {
  return (
    <button
      type="button"
      className="format-button"
      aria-label={name}
      tabIndex={isStop ? 0 : -1}
      {...button}
    >
      {isNoteIcon(icon) ? (
        <>
          <NoteIcon name={icon} />
          <span className="sr-only">{children}</span>
        </>
      ) : (
        children
      )}
    </button>
  );
}

/**
 * Handles the keys for the whole toolbar, since they bubble up from the focused button. Keys other
 * than the left and right arrow keep their usual effect.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  if (!step) return;
  // In page order across both rows, so the right arrow leads from the end of the first row into
  // the second. Disabled buttons can't take the focus and are left out.
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>("button:enabled")];
  const index = buttons.indexOf(event.target as HTMLElement) + step;
  // Wraps at both ends. With 21 enabled buttons, right from the last gives 21 % 21 = 0, the first;
  // left from the first gives -1 % 21 = -1, which `at` takes as the last.
  buttons.at(index % buttons.length)?.focus();
  event.preventDefault();
}
