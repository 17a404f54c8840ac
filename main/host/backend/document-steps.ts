// Actions on documents that can be undone. Each runs in one transaction and returns how it has
// changed each document. Undoing it keeps what others have changed since.

import { isDeepStrictEqual } from "node:util";
import type {
  Document,
  DocumentPatch,
  DocumentStep,
  DocumentWriter,
  SyncableStore,
} from "../../../shared/documents.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { isAudienceKey } from "../../../shared/ring.ts";
import { toSnapshot } from "../../sync/merging/crdt-shape.ts";
import { mergeVersions } from "../../sync/merging/merged-versions.ts";

export type UndoableStore = DocumentWriter & Pick<SyncableStore, "transaction">;

export function stepsOf(
  store: UndoableStore,
  action: (store: DocumentWriter) => unknown,
): DocumentStep[] {
  const before = new Map<string, Document | undefined>();
  const note = (id: string) => {
    if (!before.has(id)) before.set(id, store.get(id));
  };
  return store.transaction(() => {
    action({
      list: (query) => store.list(query),
      get: (id) => store.get(id),
      create(input) {
        const made = store.create(input);
        if (!before.has(made.id)) before.set(made.id, undefined);
        return made;
      },
      update(id, patch) {
        note(id);
        return store.update(id, patch);
      },
      delete(id) {
        note(id);
        return store.delete(id);
      },
    });
    return [...before].flatMap(([id, old]): DocumentStep[] => {
      const after = store.get(id);
      return old || after ? [{ before: old, after }] : [];
    });
  });
}

export function takeBack(
  store: DocumentWriter,
  steps: readonly DocumentStep[],
  unmake = (made: Document): void => void store.delete(made.id),
): void {
  // If a repeating to-do is deleted after it was completed, only the next one is left of the series.
  const isGone = steps.some(({ before, after }) => before && after && !store.get(before.id));
  for (const { before, after } of steps.toReversed()) {
    const now = store.get((before ?? after)?.id ?? "");
    if (!after) {
      // Somebody else may have restored it already.
      if (before && !now) store.create(before);
    } else if (now && before) {
      const patch = patchBack(before, after, now);
      if (Object.keys(patch).length) store.update(now.id, patch);
    } else if (now && !isGone && isAsMade(now, after)) {
      unmake(now);
    } else if (now?.type === EVENT_TYPE) {
      // Others have changed the event, so it stays. With the old one, there would be two.
      return;
    }
  }
}

/** Applies a change to an earlier version of the document, and keeps what has changed since. */
export function withChange(now: Document, { before, after }: Required<DocumentStep>) {
  return mergeVersions({ base: shapeOf(before), one: shapeOf(now), other: shapeOf(after) });
}

const shapeOf = (document: Document) => ({ ...toSnapshot(document), deleted: false });

/** Somebody who has only silenced a new timer for themselves has not changed it. */
function isAsMade(now: Document, made: Document): boolean {
  const contentOf = ({ title, body, tags, data }: Document) => {
    const entries = Object.entries(data).filter(([key]) => !isAudienceKey(key));
    return [title, body, tags, Object.fromEntries(entries)];
  };
  return isDeepStrictEqual(contentOf(now), contentOf(made));
}

const FIELDS = ["title", "body", "data", "tags"] as const;

/** The patch that undoes the change, except where somebody has changed the same since. */
function patchBack(before: Document, after: Document, now: Document): DocumentPatch {
  const merged = mergeVersions({
    base: shapeOf(after),
    one: shapeOf(before),
    other: shapeOf(now),
  });
  const isToWrite = (field: (typeof FIELDS)[number]) =>
    !isDeepStrictEqual(before[field], after[field]) &&
    !isDeepStrictEqual(merged[field], now[field]);
  return Object.fromEntries(FIELDS.filter(isToWrite).map((field) => [field, merged[field]]));
}
