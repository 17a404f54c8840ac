// Deeds that can be taken back. One writes all it has to in one transaction and answers what
// it did to each document; taking it back spares what others have changed since.

import { isDeepStrictEqual } from "node:util";
import { fieldsWith } from "../../shared/document-types.ts";
import type {
  Document,
  DocumentPatch,
  DocumentStep,
  DocumentWriter,
  SyncableStore,
} from "../../shared/documents.ts";
import { withSameChange } from "../../shared/sets.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";

export type DeedStore = DocumentWriter & Pick<SyncableStore, "transaction">;

export function stepsOf(
  store: DeedStore,
  deed: (store: DocumentWriter) => unknown,
): DocumentStep[] {
  const before = new Map<string, Document | undefined>();
  const note = (id: string) => {
    if (!before.has(id)) before.set(id, store.get(id));
  };
  return store.transaction(() => {
    deed({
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
      return old || after ? [{ ...(old && { before: old }), ...(after && { after }) }] : [];
    });
  });
}

export function takeBack(
  store: DeedStore,
  steps: readonly DocumentStep[],
  unmake = (made: Document): void => void store.delete(made.id),
): void {
  store.transaction(() => {
    for (const { before, after } of steps.toReversed()) {
      const now = store.get((before ?? after)?.id ?? "");
      if (!after) {
        // Somebody else may have been quicker.
        if (before && !now) store.create(before);
      } else if (now && before) {
        const patch = patchBack(before, after, now);
        if (Object.keys(patch).length) store.update(now.id, patch);
      } else if (now && isAsMade(now, after)) {
        unmake(now);
      }
    }
  });
}

/** Whoever has worked on what a deed made keeps it. */
function isAsMade(now: Document, made: Document): boolean {
  const contentOf = ({ title, body, tags, data }: Document) => [title, body, tags, data];
  return isDeepStrictEqual(contentOf(now), contentOf(made));
}

/** Puts back what the deed wrote and nobody has changed since. */
function patchBack(before: Document, after: Document, now: Document): DocumentPatch {
  const data = { ...now.data };
  const isAsWritten = (key: string) => isDeepStrictEqual(now.data[key], after.data[key]);
  for (const key of Object.keys({ ...before.data, ...after.data })) {
    const [old, made] = [before.data[key], after.data[key]];
    if (isDeepStrictEqual(old, made)) continue;
    // Half of what somebody has set since, with half of what was there before, is what nobody meant.
    const group = fieldsWith(now.type, key);
    const value = group.every(isAsWritten) ? old : numbersBack(old, made, data[key]);
    if (value === undefined) delete data[key];
    else data[key] = value;
  }
  return {
    ...(!isDeepStrictEqual(data, now.data) && { data }),
    ...(before.title !== after.title && now.title === after.title && { title: before.title }),
    ...(before.body !== after.body && {
      body: mergeKeepingAll(after.body, before.body, now.body),
    }),
    ...(!isDeepStrictEqual(before.tags, after.tags) && {
      tags: withSameChange(now.tags, after.tags, before.tags),
    }),
  };
}

/** Of numbers, such as those of deleted occurrences, the deed takes back only its own. */
function numbersBack(old: unknown, made: unknown, now: unknown): unknown {
  const lists = [old, made, now].map((value = []) => value);
  const isNumbers = (list: unknown): list is number[] =>
    Array.isArray(list) && list.every((one) => typeof one === "number");
  if (!lists.every(isNumbers)) return now;
  const [before, after, current] = lists as [number[], number[], number[]];
  const left = withSameChange(current, after, before);
  return left.length ? left.sort((a, b) => a - b) : undefined;
}
