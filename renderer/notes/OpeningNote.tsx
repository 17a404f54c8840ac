import type { Ref } from "react";
import { useStore, type Store } from "../lib/store.ts";
import { Loading } from "../parts/Loading.tsx";

export interface TypedAhead {
  typed: Store<string>;
  /** Words that were shown here would vanish when the note comes. */
  isReadOnly: boolean;
}

interface OpeningNoteProps extends TypedAhead {
  ref: Ref<HTMLTextAreaElement>;
}

/** Stands where a note is about to be. A quick hand clicks there and writes before it has come. */
export function OpeningNote({ typed, isReadOnly, ref }: OpeningNoteProps) {
  return (
    <div className="note-opening">
      <Loading text="Loading note…" />
      <textarea
        ref={ref}
        aria-label="Words to add"
        readOnly={isReadOnly}
        value={useStore(typed)}
        onChange={(event) => typed.set(event.target.value)}
      />
    </div>
  );
}
