import { useEffect, useRef, useState } from "react";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useStore } from "../lib/store.ts";
import {
  undo,
  undoInTurn,
  undoNews,
  useUndoKey,
  type DeedKind,
  type FormChanges,
} from "../lib/undo.ts";
import { Button } from "./Button.tsx";

const SHOWN_MS = 8_000;

interface UndoMessageProps {
  /** The kinds of things that the undo key applies to. */
  of: readonly DeedKind[];
  /** The form that the screen shows at the moment. */
  form?: FormChanges | undefined;
}

/** Shows what was last done or taken back. */
export function UndoMessage({ of, form }: UndoMessageProps) {
  const news = useStore(undoNews);
  // Actions from before this screen was opened aren't shown.
  const [read, setRead] = useState(news);
  useUndoKey(() => void (form ? undoInTurn(of, form) : undo(of)));

  const restoreFocus = useRef(() => {});
  useEffect(() => {
    restoreFocus.current = rememberFocus();
    const timer = setTimeout(() => setRead(news), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [news]);

  return (
    <div className="undo-message" role="status">
      {news && news !== read && of.includes(news.kind) && (
        <div>
          <span className="ellipsis">{news.text}</span>
          {news.canUndo && (
            <Button
              small
              look="quiet"
              onClick={() => {
                void undo(of);
                restoreFocus.current();
              }}
            >
              Undo
            </Button>
          )}
        </div>
      )}
    </div>
  );
}
