import { useEffect, useRef, useState } from "react";
import { wayBack } from "../lib/keep-focus.ts";
import { useStore } from "../lib/store.ts";
import { useUndoKey, type UndoStack } from "../lib/undo-store.ts";
import { Button } from "./Button.tsx";

const SHOWN_MS = 8_000;

interface UndoMessageProps {
  stack: UndoStack;
  onError: (failure: unknown) => void;
}

/** Names the last thing that was done, for a while, and takes it back; so does the undo key. */
export function UndoMessage({ stack, onError }: UndoMessageProps) {
  const last = useStore(stack).at(-1);
  // What was done before this screen was opened needs no saying now.
  const [hidden, setHidden] = useState(last?.id);
  const undo = () => stack.undo(onError);
  useUndoKey(undo);

  const id = last?.id;
  const goBack = useRef(() => {});
  useEffect(() => {
    goBack.current = wayBack();
    const timer = setTimeout(() => setHidden(id), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [id]);

  return (
    <div className="undo-message" role="status">
      {last && last.id !== hidden && (
        <div>
          <span className="ellipsis">{last.label}</span>
          <Button
            small
            look="quiet"
            onClick={() => {
              undo();
              goBack.current();
            }}
          >
            Undo
          </Button>
        </div>
      )}
    </div>
  );
}
