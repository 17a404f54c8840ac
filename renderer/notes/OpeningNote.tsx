import type { Ref } from "react";
import { useStore, type Store } from "../lib/store.ts";
import { Loading } from "../parts/Loading.tsx";

interface OpeningNoteProps {
  typed: Store<string>;
  ref: Ref<HTMLTextAreaElement>;
}

/** Stands where a note is about to be. A quick hand clicks there and writes before it has come. */
export function OpeningNote({ typed, ref }: OpeningNoteProps) {
  return (
    <div className="note-opening">
      <Loading text="Loading note…" />
      <textarea
        ref={ref}
        aria-label="Words to add"
        value={useStore(typed)}
        onChange={(event) => typed.set(event.target.value)}
      />
    </div>
  );
}
