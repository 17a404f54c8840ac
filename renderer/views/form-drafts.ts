// What is typed into the forms of declared views and not saved yet. It outlives the form:
// a look at another row, or another panel, costs nobody their words.

import { useState } from "react";
import { EMPTY_DRAFT, type FormDraft } from "./view-edits.ts";

const drafts = new Map<string, FormDraft>();

/** What was typed in one workspace must not turn up in the next. */
export function clearFormDrafts(): void {
  drafts.clear();
}

/** The draft of this name; a caller that shows another one is mounted anew. */
export function useFormDraft(name: string) {
  const [draft, setDraft] = useState(() => drafts.get(name) ?? EMPTY_DRAFT);
  const change = (next: FormDraft) => {
    drafts.set(name, next);
    setDraft(next);
  };
  return {
    draft,
    change,
    /** Once it is saved, unless the user has typed on meanwhile. */
    clear: (saved: FormDraft) => {
      if ((drafts.get(name) ?? EMPTY_DRAFT) !== saved) return;
      drafts.delete(name);
      setDraft(EMPTY_DRAFT);
    },
  };
}
