import { useEffect, useLayoutEffect, useRef } from "react";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useStore } from "../lib/store.ts";
import {
  hideUndoNews,
  undo,
  undoInTurn,
  undoNews,
  useUndoKey,
  type ActionKind,
  type FormChanges,
  type Shows,
} from "../lib/undo.ts";
import { Button } from "./Button.tsx";

const SHOWN_MS = 8_000;

interface UndoMessageProps {
  /** The kinds of things that the undo key applies to. */
  of: readonly ActionKind[];
  /** Set if the screen doesn't show all of them. */
  shows?: Shows;
  /** The form that the screen shows at the moment. */
  form?: FormChanges | undefined;
}

export function UndoMessage({ of, shows, form }: UndoMessageProps) {
  const news = useStore(undoNews);
  // On the next screen, nothing from this one is shown.
  useLayoutEffect(() => hideUndoNews, []);
  useUndoKey((isHeld) => {
    if (form) undoInTurn(of, form, isHeld);
    else if (!isHeld) void undo(of, shows);
  });

  const restoreFocus = useRef(() => {});
  useEffect(() => {
    restoreFocus.current = rememberFocus();
    const timer = setTimeout(hideUndoNews, SHOWN_MS);
    return () => clearTimeout(timer);
  }, [news]);

  return (
    <div className="undo-message" role="status">
      {news && of.includes(news.kind) && (
        <div>
          <span className="ellipsis">{news.text}</span>
          {news.action && (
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
