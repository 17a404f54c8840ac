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

interface Said {
  text: string;
  canUndo: boolean;
}

/**
 * Names the last thing that was done, for a while, and takes it back; so does the undo key. Then
 * it names what was taken back.
 */
export function UndoMessage({ stack, onError }: UndoMessageProps) {
  const entries = useStore(stack);
  const [known, setKnown] = useState(entries);
  const [said, setSaid] = useState<Said | null>(null);
  if (entries !== known) {
    setKnown(entries);
    const last = entries.at(-1);
    const undone = known.findLast((entry) => !entries.includes(entry));
    if (last && !known.includes(last)) setSaid({ text: last.label, canUndo: true });
    else setSaid(undone ? { text: `Taken back: ${undone.label}`, canUndo: false } : null);
  }
  const undo = () => stack.undo(onError);
  useUndoKey(undo);

  const goBack = useRef(() => {});
  useEffect(() => {
    goBack.current = wayBack();
    const timer = setTimeout(() => setSaid(null), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [said]);

  return (
    <div className="undo-message" role="status">
      {said && (
        <div>
          <span className="ellipsis">{said.text}</span>
          {said.canUndo && (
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
          )}
        </div>
      )}
    </div>
  );
}
