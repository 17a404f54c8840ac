import { useEffect, useRef, useState } from "react";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useStore } from "../lib/store.ts";
import { undo, undoNews, useUndoKey, type DeedKind } from "../lib/undo.ts";
import { Button } from "./Button.tsx";

const SHOWN_MS = 8_000;

/** Shows what was last done or taken back. The undo key applies to the kinds in `of`. */
export function UndoMessage({ of }: { of: readonly DeedKind[] }) {
  const news = useStore(undoNews);
  // Actions from before this screen was opened aren't shown.
  const [read, setRead] = useState(news);
  useUndoKey(() => void undo(of));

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
