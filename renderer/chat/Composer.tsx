/*
 * Draws the draft, its pictures and the button that sends or stops. The text and the pictures live
 * in the session: typing, pasting, dropping and the file dialog all end in calls to it, and the
 * new state comes back through the props. Kept here is only whether files are being dragged over
 * the box.
 */
import {
  useRef,
  useState,
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
} from "react";
import { Button, IconButton } from "../parts/Button.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { ACCEPT } from "./attachments.ts";
import type { ChatSession, ChatState } from "./chat-session.ts";
import { imageAddress } from "./RunTrail.tsx";

interface ComposerProps {
  session: ChatSession;
  state: ChatState;
  /**
   * Created by ChatView, which uses it to focus the text when the full chat opens or a click
   * starts a new conversation.
   */
  field: RefObject<HTMLTextAreaElement | null>;
}

/** The field for a message. Pictures can be chosen, pasted or dropped. */
export function Composer({ session, state, field }: ComposerProps) {
  const { draft, images, busy, following, stopping, activeId } = state;
  const [dropping, setDropping] = useState(false);
  // The file input is hidden, so the attach button opens its dialog through this.
  const picker = useRef<HTMLInputElement>(null);

  const onKeyDown = (event: KeyboardEvent) => {
    // With input methods such as that for Japanese, Enter completes a word.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    // Otherwise the textarea would also insert a line break.
    event.preventDefault();
    void session.send();
  };

  const onPaste = (event: ClipboardEvent) => {
    const files = [...event.clipboardData.files];
    // Without a picture the browser pastes as usual. With one, its own paste is cancelled and the
    // whole list is passed on, so a PNG and a PDF copied together both go to addImages.
    if (!files.some((file) => file.type.startsWith("image/"))) return;
    event.preventDefault();
    void session.addImages(files);
  };

  const onDragOver = (event: DragEvent) => {
    // Until the drop, the browser reveals only the types of what is dragged, not the files.
    // Dragged text has no "Files" entry and keeps its normal behaviour.
    if (!event.dataTransfer.types.includes("Files")) return;
    // An element accepts a drop only if it cancels this event.
    event.preventDefault();
    setDropping(true);
  };
  const onDragLeave = (event: DragEvent) => {
    // This event also fires when the pointer moves onto a child such as the textarea. The related
    // target is then still inside, and the highlight stays. If it is null, contains returns false
    // and the highlight goes.
    if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDropping(false);
  };
  const onDrop = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    // No dragleave follows a drop, so the highlight has to be cleared here too.
    setDropping(false);
    void session.addImages([...event.dataTransfer.files]);
  };

  return (
    <div
      className={dropping ? "composer dropping" : "composer"}
      onDragOver={onDragOver}
      onDragLeave={onDragLeave}
      onDrop={onDrop}
    >
      {images.length > 0 && (
        <div className="tray">
          {images.map((image, index) => (
            <div key={index} className="tray-item">
              <img src={imageAddress(image)} alt={image.name || "Attached image"} />
              <button
                type="button"
                title="Remove"
                aria-label={`Remove ${image.name || "this image"}`}
                onClick={() => session.removeImage(index)}
              >
                <Sign text="✕" size={12} />
              </button>
            </div>
          ))}
        </div>
      )}
      <textarea
        ref={field}
        rows={3}
        value={draft}
        placeholder={dropping ? "Drop images to attach…" : "Message the assistant…"}
        aria-label="Message the assistant"
        onChange={(event) => session.setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
      />
      <div className="composer-foot">
        <input
          ref={picker}
          type="file"
          accept={ACCEPT}
          multiple
          hidden
          onChange={(event) => {
            // The array is made before the reset below, which empties the input's selection.
            void session.addImages([...(event.target.files ?? [])]);
            // Otherwise the same file couldn't be chosen again.
            event.target.value = "";
          }}
        />
        <IconButton
          small
          label="Attach an image"
          title="Attach an image — or just paste or drop one"
          onClick={() => picker.current?.click()}
        >
          <Sign text="📎" size={17} />
        </IconButton>
        {busy || following ? (
          <Button
            key="stop"
            small
            title="Stop this run at its next step"
            disabled={activeId === null || stopping}
            // This was the "Send" button a moment ago, and a double click must not stop the answer.
            onClick={(event) => event.detail < 2 && void session.stop()}
          >
            {stopping ? "Stopping…" : "Stop"}
          </Button>
        ) : (
          <Button
            key="send"
            small
            look="primary"
            disabled={!draft.trim() && !images.length}
            onClick={() => void session.send()}
          >
            Send
          </Button>
        )}
      </div>
    </div>
  );
}
