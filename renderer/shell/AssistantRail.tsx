/*
 * Draws the assistant column, either at an adjustable width or collapsed to a single button. A
 * hook owns the width: it reads the stored value once, and its key and pointer handlers, spread
 * onto the handle, both pass through one clamped update before the result is stored. Whether the
 * column is open belongs to the parent, so the buttons here only ask for a change through a
 * callback.
 */
import { useRef, useState, type KeyboardEvent, type PointerEvent } from "react";
import { flushSync } from "react-dom";
import { PairingProgressBar } from "../account/devices/PairingProgressBar.tsx";
import type { ChatSession } from "../chat/chat-session.ts";
import { ChatView } from "../chat/ChatView.tsx";
import { readStored, writeStored } from "../lib/stored.ts";
import { zoom } from "../lib/zoom.ts";
import { IconButton } from "../parts/Button.tsx";
import { Glyph, Sign } from "../parts/Glyph.tsx";
import { AssistantModelMenu } from "./AssistantModelMenu.tsx";

const WIDTH_KEY = "assistant-rail-width";
const MIN_WIDTH = 300;
const MAX_WIDTH = 720;
const DEFAULT_WIDTH = 380;
const KEY_STEP = 24;

/**
 * 200 becomes 300 and 900 becomes 720, but NaN passes through unchanged, so callers must rule it
 * out first.
 */
const clampWidth = (width: number) => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width));

/** The user drags the edge or uses the arrow keys. The width is stored on this device. */
function useRailWidth() {
  // A missing or unreadable entry parses to NaN, which falls back to 380 before clamping. A stored
  // "900" opens at 720.
  const [width, setWidth] = useState(() =>
    clampWidth(Number.parseFloat(readStored(WIDTH_KEY) ?? "") || DEFAULT_WIDTH),
  );
  // The window listeners of a drag outlive the render that made them and would see an old width.
  // The ref gives them, and quick key presses, the current one.
  const latest = useRef(width);

  const resize = (next: number) => {
    latest.current = clampWidth(next);
    setWidth(latest.current);
  };
  // Called after each arrow key but only once per drag, on release, so moving the pointer doesn't
  // write to storage.
  const keep = () => writeStored(WIDTH_KEY, String(latest.current));

  return {
    width,
    onKeyDown: (event: KeyboardEvent) => {
      // The column ends at the right side of the window, so moving its edge left widens it: from
      // 380, ArrowLeft gives 404. Other keys yield undefined and keep their normal effect.
      const direction = { ArrowLeft: 1, ArrowRight: -1 }[event.key];
      if (!direction) return;
      event.preventDefault();
      resize(latest.current + direction * KEY_STEP);
      keep();
    },
    onPointerDown: (event: PointerEvent) => {
      event.preventDefault();
      const { style } = document.body;
      style.cursor = "col-resize";
      style.userSelect = "none";

      // The width is the distance from the pointer to the right side of the window, with the zoom
      // divided out: (1200 - 700) / 1.25 gives 400.
      const onMove = (move: globalThis.PointerEvent) =>
        resize((window.innerWidth - move.clientX) / zoom());
      // Also runs when the drag is cancelled, which keeps the width reached so far. Without the
      // removals, the column would go on following the pointer.
      const onRelease = () => {
        window.removeEventListener("pointermove", onMove);
        window.removeEventListener("pointerup", onRelease);
        window.removeEventListener("pointercancel", onRelease);
        style.cursor = "";
        style.userSelect = "";
        keep();
      };
      // On the window, because the pointer soon leaves the narrow handle.
      window.addEventListener("pointermove", onMove);
      window.addEventListener("pointerup", onRelease);
      window.addEventListener("pointercancel", onRelease);
    },
  };
}

interface AssistantRailProps {
  chat: ChatSession;
  open: boolean;
  /** Whether the open column covers the screen, as in a small window. */
  over: boolean;
  /** Hidden while the full chat is on the screen. */
  hidden: boolean;
  onToggle: () => void;
  onOpenSettings: () => void;
}

/** The chat stays mounted, so an answer continues while the column is hidden. */
export function AssistantRail(props: AssistantRailProps) {
  const { chat, open, over, hidden, onToggle, onOpenSettings } = props;
  const { width, ...handlers } = useRailWidth();
  const rail = useRef<HTMLElement>(null);
  const openToWrite = () => {
    // The open state must be in the page before the next line, since a text field inside a hidden
    // element can't take the focus.
    flushSync(onToggle);
    rail.current?.querySelector("textarea")?.focus();
  };

  return (
    <aside
      ref={rail}
      className={!open ? "rail collapsed" : over ? "rail over" : "rail"}
      style={open ? { width } : undefined}
      hidden={hidden}
      aria-label="Assistant"
    >
      {open ? (
        <>
          <div
            className="rail-handle"
            role="separator"
            aria-orientation="vertical"
            aria-label="Width of the assistant"
            aria-valuenow={width}
            aria-valuemin={MIN_WIDTH}
            aria-valuemax={MAX_WIDTH}
            title="Drag to resize"
            tabIndex={0}
            {...handlers}
          />
          <header className="rail-head">
            <h2>
              <Sign text="💬" size={18} /> Assistant
            </h2>
            <AssistantModelMenu onOpenFullSettings={onOpenSettings} />
            <IconButton small label="Collapse assistant" onClick={onToggle}>
              <Sign text="⟩⟩" />
            </IconButton>
          </header>
          <PairingProgressBar />
        </>
      ) : (
        <button
          type="button"
          className="row dim rail-open"
          title="Open assistant"
          // A key may have been meant for a text, which Enter would then send.
          onClick={({ detail }) => (detail > 0 ? openToWrite() : onToggle())}
        >
          <Glyph name="chat" size={20} />
          <span>Assistant</span>
        </button>
      )}
      <div className="rail-chat" hidden={!open}>
        <ChatView session={chat} compact />
      </div>
    </aside>
  );
}
