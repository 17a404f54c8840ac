// Keeps one open to-do, called an instance, of every repeating series. Only the write that
// completes an instance creates the next one: editing old ones must not revive a series that has
// ended. Changes from other devices arrive one by one, so a series is only looked at after the
// round.

import { isDeepStrictEqual } from "node:util";
import type {
  Document,
  DocumentData,
  DocumentWriter,
  RemoteWrites,
  SyncableStore,
} from "../../shared/documents.ts";
import { localDateKey, readMs, type DayKey } from "../../shared/time.ts";
import {
  asLastInstance,
  isLastInstance,
  isOpen,
  planSeriesDelete,
  recurOf,
  seriesIdOf,
  seriesIndexOf,
  successorOf,
  TODO_TYPE,
  withoutRecur,
} from "../../shared/todos.ts";
import type { OnError } from "../lib/errors.ts";

export interface RecurringTodosOptions {
  remoteWrites?: RemoteWrites;
  today?: () => DayKey;
  onError?: OnError;
}

export function startRecurringTodos(
  store: SyncableStore,
  options: RecurringTodosOptions = {},
): () => void {
  const { remoteWrites, today = localDateKey, onError } = options;
  /** All open instances, as they were at the last change. */
  const openInstances = new Map(
    store
      .list({ type: TODO_TYPE })
      .filter((todo) => seriesIdOf(todo) !== undefined && isOpen(todo))
      .map((todo) => [todo.id, todo]),
  );
  const completedElsewhere = new Set<string>();
  /** Deleted instances, each with its last content if it was open. */
  const deletedElsewhere = new Map<string, Document | undefined>();
  /** Open instances edited here. Only this device carries their edits over to the next one. */
  const editedHere = new Set<string>();
  const repeatChangedAt = new Map<string, string>();
  const touchedSeries = new Set<string>();

  const forget = (id: string) => {
    openInstances.delete(id);
    editedHere.delete(id);
    repeatChangedAt.delete(id);
  };

  const stopListening = store.onChange(({ id, kind, docType, origin }) => {
    if (docType !== TODO_TYPE) return;
    const isRemote = origin === "sync";
    if (kind === "delete" && isRemote) deletedElsewhere.set(id, openInstances.get(id));
    const todo = kind === "delete" ? undefined : store.get(id);
    const seriesId = todo && seriesIdOf(todo);
    if (!todo || seriesId === undefined) return forget(id);
    if (isRemote) touchedSeries.add(seriesId);
    if (isOpen(todo)) {
      const before = openInstances.get(id);
      openInstances.set(id, todo);
      if (isRemote || kind !== "update") return;
      editedHere.add(id);
      if (before && !hasSameRepeat(before, todo)) repeatChangedAt.set(id, todo.updatedAt);
    } else if (openInstances.has(id) && isRemote) {
      completedElsewhere.add(id);
    } else if (openInstances.has(id)) {
      ensureNextInstance(store, todo, today());
      // Only now: if something fails, the next write of this instance tries again.
      forget(id);
    }
  });

  /**
   * Whether this device has to create the next instance, which is normally done where the instance
   * was completed or skipped. It is missing if it never arrived or was taken back by an undo. If
   * somebody has deleted it since, or made it a plain to-do, it isn't missing.
   */
  const isNextOwed = (todo: Document): boolean => {
    // What somebody else repeats is made by their own computers. Here, it would look like the user's.
    if (remoteWrites?.isFromOthers(todo.id)) return false;
    const doneMs = readMs(todo.data.completedAt);
    const day = doneMs === undefined ? today() : localDateKey(doneMs);
    const next = successorOf(todo, [], () => undefined, day);
    if (!next || store.get(next.id)) return false;
    const deleted = remoteWrites?.dataOfDeleted(next.id);
    return !deleted || Boolean(deleted.takenBack);
  };

  /**
   * Makes the next instance after a change from elsewhere. Deleted ones count as done: under the id of
   * one, its history would come back, and whoever has caused that could read it.
   */
  const ensureNextAfter = (todo: Document) => {
    const whileDeleted = (id: string): Document | undefined => {
      const deleted = remoteWrites?.dataOfDeleted(id);
      const isTaken = deleted && deleted.takenBack !== todo.id;
      return isTaken ? { ...todo, id, data: { status: "done" } } : undefined;
    };
    ensureNextInstance(store, todo, today(), (id) => store.get(id) ?? whileDeleted(id));
  };

  /** Two devices made the same next instance, and only one of them has undone that. */
  const keepIfOwed = (made: Document, beforeId: string) => {
    const before = store.get(beforeId);
    const data = before?.data ?? remoteWrites?.dataOfDeleted(beforeId);
    const isOver = before ? !isOpen(before) : data?.skipped;
    if (!data || !isOver || nextOpenOf(store, made)) return;
    if (isNextOwed({ ...made, id: beforeId, data })) store.create(made);
  };

  const stopRounds = remoteWrites?.onRoundEnd(() => {
    const ended = new Set<unknown>();
    const takenBack = new Map<Document, string>();
    for (const [id, last] of deletedElsewhere) {
      deletedElsewhere.delete(id);
      try {
        const data = store.get(id) ? undefined : remoteWrites.dataOfDeleted(id);
        // A mark that was there before is from an earlier deletion that the instance survived.
        if (last && !last.data.takenBack && typeof data?.takenBack === "string") {
          takenBack.set(last, data.takenBack);
        }
        // If a guest has skipped it, only its owner can show the next one to the others.
        const isShared = data?.skipped && remoteWrites.collectionsOf(id).length > 0;
        if (last && isShared && isNextOwed({ ...last, data })) {
          ensureNextAfter({ ...last, data });
        }
        if (!data || !isLastInstance(data)) continue;
        ended.add(seriesIdOf({ id, data }));
        dropFollowers(store, id, data);
      } catch (error) {
        onError?.(`todo-series:${id}`, error);
      }
    }
    for (const [made, beforeId] of takenBack) {
      try {
        if (!ended.has(seriesIdOf(made))) keepIfOwed(made, beforeId);
      } catch (error) {
        onError?.(`todo-series:${made.id}`, error);
      }
    }
    for (const id of completedElsewhere) {
      completedElsewhere.delete(id);
      const todo = store.get(id);
      try {
        if (!todo || isOpen(todo)) continue;
        if (!ended.has(seriesIdOf(todo))) {
          if (isNextOwed(todo)) ensureNextAfter(todo);
          const next = editedHere.has(id) ? nextOpenOf(store, todo) : undefined;
          const readersOf = (one: Document) => remoteWrites.collectionsOf(one.id);
          // Somebody may have taken this one out of their share, and then shared the next one.
          if (next && isDeepStrictEqual(readersOf(next), readersOf(todo)))
            followEdits(store, todo, next, today(), repeatChangedAt.get(id));
        }
        forget(id);
      } catch (error) {
        onError?.(`todo-series:${id}`, error);
      }
    }
    if (touchedSeries.size) dropRepeatedInstances(store, touchedSeries);
    touchedSeries.clear();
  });

  return () => {
    stopListening();
    stopRounds?.();
  };
}

/** The next instance, created if missing. None if another is open or the series has ended. */
export function ensureNextInstance(
  store: DocumentWriter,
  todo: Document,
  today: DayKey = localDateKey(),
  documentOf = (id: string) => store.get(id),
): Document | undefined {
  const seriesId = seriesIdOf(todo);
  if (seriesId === undefined) return undefined;
  const next = successorOf(todo, seriesOf(store, seriesId), documentOf, today);
  return next && (store.get(next.id) ?? store.create(next));
}

export function nextOpenOf(store: DocumentWriter, todo: Document): Document | undefined {
  const seriesId = seriesIdOf(todo);
  if (seriesId === undefined) return undefined;
  return seriesOf(store, seriesId).find((other) => other.id !== todo.id && isOpen(other));
}

/** Marks a to-do as done or open. When a repeating one is done, the next one is created. */
export function setDone(store: DocumentWriter, todo: Document, isDone: boolean): Document {
  const status = isDone ? "done" : "open";
  const completedAt = isDone ? new Date().toISOString() : undefined;
  const changed = store.update(todo.id, { data: { ...todo.data, status, completedAt } });
  if (isDone && isOpen(todo)) ensureNextInstance(store, changed);
  return changed;
}

/**
 * Applies the changed repeat of a completed to-do to the next one, which is made anew. If somebody
 * has already edited the next one, or it is a later one, it keeps its day and only gets the new
 * repeat.
 */
export function renewNext(
  store: DocumentWriter,
  done: Document,
  next: Document | undefined,
  today?: DayKey,
): void {
  const recur = recurOf(done.data);
  const isLater = next && recur && seriesIndexOf(next.data) > seriesIndexOf(done.data) + 1;
  if (next && (isLater || !isUntouched(next))) {
    store.update(next.id, { data: recur ? { ...next.data, recur } : withoutRecur(next.data) });
    return;
  }
  if (next) store.delete(next.id);
  ensureNextInstance(store, done, today);
}

/** Reopening an instance for the user takes back what completing it has made. */
export function unmakeNext(store: DocumentWriter, reopened: Document): void {
  const next = nextOpenOf(store, reopened);
  if (next && isAsMadeAfter(reopened, next)) unmake(store, next, reopened);
}

/** Deletes one instance and returns the next one, if the to-do repeats. */
export function deleteInstance(store: DocumentWriter, todo: Document): Document | undefined {
  // Deleting an old instance must not revive a series that has ended.
  const next = isOpen(todo) ? ensureNextInstance(store, todo) : undefined;
  // Another device may take back the same next instance. The mark says it is still wanted.
  if (next) store.update(todo.id, { data: { ...todo.data, skipped: true } });
  store.delete(todo.id);
  return next;
}

/**
 * Deletes an instance that completing `before` has made. The mark lets the series go on if another
 * device has completed or skipped `before`, too.
 */
export function unmake(store: DocumentWriter, made: Document, before?: Document): void {
  if (before && seriesIdOf(made) !== undefined) {
    store.update(made.id, { data: { ...made.data, takenBack: before.id } });
  }
  store.delete(made.id);
}

/** Ends a series: open instances are deleted, and completed ones stay as plain to-dos. */
export function deleteSeries(
  store: DocumentWriter,
  seriesId: string,
): { deleted: number; kept: number } {
  const { remove, strip } = planSeriesDelete(store.list({ type: TODO_TYPE }), seriesId);
  for (const id of remove) deleteLast(store, id);
  for (const id of strip) {
    const todo = store.get(id);
    if (todo) store.update(id, { data: withoutRecur(todo.data) });
  }
  return { deleted: remove.length, kept: strip.length };
}

/** The mark tells a device that completes the instance meanwhile that nothing follows. */
function deleteLast(store: DocumentWriter, id: string): void {
  const todo = store.get(id);
  if (todo) store.update(id, { data: asLastInstance(todo.data) });
  store.delete(id);
}

/**
 * If two devices complete the same instance on different days while offline, two next instances are
 * created. The one that nobody has edited is deleted, but only while a later or equal one is open.
 * So every device deletes the same ones, and never the last.
 */
function dropRepeatedInstances(store: DocumentWriter, seriesIds: ReadonlySet<string>): void {
  const todos = store.list({ type: TODO_TYPE });
  for (const seriesId of seriesIds) {
    const instances = todos.filter((todo) => seriesIdOf(todo) === seriesId);
    const [, ...outranked] = instances
      .filter(isOpen)
      .sort((a, b) => seriesIndexOf(b.data) - seriesIndexOf(a.data) || (a.id < b.id ? -1 : 1));
    for (const todo of outranked) {
      const isRepeated = instances.some(
        (other) => other !== todo && seriesIndexOf(other.data) === seriesIndexOf(todo.data),
      );
      if (isRepeated && isUntouched(todo)) store.delete(todo.id);
    }
  }
}

/** Another device may have made the next instance before it knew of the edits here. */
function followEdits(
  store: DocumentWriter,
  done: Document,
  next: Document,
  today: DayKey,
  repeatChangedAt = "",
): void {
  if (seriesIndexOf(next.data) <= seriesIndexOf(done.data)) return;
  const isAsMade = isAsMadeAfter(done, next);
  // Whoever edited the next one later may have known this repeat and chosen another.
  if (!hasSameRepeat(next, done) && (isAsMade || repeatChangedAt > next.createdAt)) {
    return renewNext(store, done, next, today);
  }
  if (!isAsMade) return;

  const { title, body, tags } = done;
  const { priority: _, ...rest } = next.data;
  const { priority } = done.data;
  const edited = { title, body, tags, data: priority ? { ...rest, priority } : rest };
  if (!isDeepStrictEqual({ ...next, ...edited }, next)) store.update(next.id, edited);
}

/** A device that was offline may have continued a series that was deleted here. */
function dropFollowers(store: DocumentWriter, id: string, last: DocumentData): void {
  const seriesId = seriesIdOf({ id, data: last });
  if (seriesId === undefined) return;
  for (const todo of seriesOf(store, seriesId)) {
    const isLater = seriesIndexOf(todo.data) > seriesIndexOf(last);
    if (isLater && isOpen(todo) && isUntouched(todo)) deleteLast(store, todo.id);
  }
}

function hasSameRepeat(one: Document, other: Document): boolean {
  return isDeepStrictEqual(one.data.recur, other.data.recur);
}

/** Whether completing `done` has created this instance, and nobody has edited it. */
function isAsMadeAfter(done: Document, next: Document): boolean {
  return seriesIndexOf(next.data) === seriesIndexOf(done.data) + 1 && isUntouched(next);
}

/** Whether the instance was created automatically and never edited. */
function isUntouched({ id, data, createdAt, updatedAt }: Document): boolean {
  return id !== seriesIdOf({ id, data }) && createdAt === updatedAt;
}

function seriesOf(store: DocumentWriter, seriesId: string): Document[] {
  return store.list({ type: TODO_TYPE }).filter((todo) => seriesIdOf(todo) === seriesId);
}
