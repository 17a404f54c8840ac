import type { Ref } from "react";
import { useStore, type Store } from "../lib/store.ts";
import { Loading } from "../parts/Loading.tsx";

export interface TypedAhead {
  typed: Store<string>;
  /**
   * The note can't be edited, so nothing typed here is shown: it would disappear when the note
   * appears.
   */
  isReadOnly: boolean;
}

interface OpeningNoteProps extends TypedAhead {
  ref: Ref<HTMLTextAreaElement>;
}

/**
 * Takes the place of a note while it is being opened. A fast user can already click there and type.
 */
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
