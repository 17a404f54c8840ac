import type { Ref } from "react";
import { useStore, type Store } from "../lib/store.ts";
import { Loading } from "../parts/Loading.tsx";

export interface TypedAhead {
  typed: Store<string>;
  /** Nothing can be typed for a note that can't be edited. */
  isReadOnly: boolean;
}

interface OpeningNoteProps extends TypedAhead {
  ref: Ref<HTMLTextAreaElement>;
}

/** Takes the place of a note while it is being opened, so that a fast user can already type. */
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
