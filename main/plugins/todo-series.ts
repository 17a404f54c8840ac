// Keeps one open instance of every repeating to-do, whoever completes it: a tool, a
// screen, a script or another device.
//
// Only the write that completes an instance brings back the next; an edit of history
// must not revive a series that has ended. Changes from other devices arrive one
// document at a time, so a series is judged when their round has ended and it is whole.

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

/** Brings back the next instance of a repeating to-do when one is completed. */
export function startRecurringTodos(
  store: SyncableStore,
  options: RecurringTodosOptions = {},
): () => void {
  const { remoteWrites, today = localDateKey, onError } = options;
  /** As they were last seen. */
  const openInstances = new Map(
    store
      .list({ type: TODO_TYPE })
      .filter((todo) => seriesIdOf(todo) !== undefined && isOpen(todo))
      .map((todo) => [todo.id, todo]),
  );
  const completedElsewhere = new Set<string>();
  /** Each with what it was, if it was open. */
  const deletedElsewhere = new Map<string, Document | undefined>();
  /** Open instances: only one device may carry its edits over, or they would come twice. */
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
      // Only now: after a failure the next write of this instance tries again.
      forget(id);
    }
  });

  /**
   * Whoever completes or skips an instance makes the next. It is owed only when it has not come
   * here, or was taken back: what somebody has deleted since, or made a plain to-do, stays so.
   */
  const isNextOwed = (todo: Document): boolean => {
    const doneMs = readMs(todo.data.completedAt);
    const day = doneMs === undefined ? today() : localDateKey(doneMs);
    const next = successorOf(todo, [], () => undefined, day);
    if (!next || store.get(next.id)) return false;
    const deleted = remoteWrites?.dataOfDeleted(next.id);
    return !deleted || Boolean(deleted.takenBack);
  };

  /** Two devices made it, as one document, and only one has taken its deed back. */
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
        // A mark on one that has outlived it says nothing of its next deletion.
        if (last && !last.data.takenBack && typeof data?.takenBack === "string") {
          takenBack.set(last, data.takenBack);
        }
        if (!data || !isLastInstance(data)) continue;
        ended.add(data.seriesId);
        dropFollowers(store, data);
      } catch (error) {
        onError?.(`todo-series:${id}`, error);
      }
    }
    for (const [made, beforeId] of takenBack) {
      try {
        if (!ended.has(made.data.seriesId)) keepIfOwed(made, beforeId);
      } catch (error) {
        onError?.(`todo-series:${made.id}`, error);
      }
    }
    for (const id of completedElsewhere) {
      completedElsewhere.delete(id);
      const todo = store.get(id);
      try {
        if (!todo || isOpen(todo)) continue;
        if (!ended.has(todo.data.seriesId)) {
          if (isNextOwed(todo)) ensureNextInstance(store, todo, today());
          if (editedHere.has(id)) followEdits(store, todo, today(), repeatChangedAt.get(id));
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

/**
 * The next instance of a to-do's series, created when it is missing. Undefined when
 * another instance is open already, or the series has ended.
 */
export function ensureNextInstance(
  store: DocumentWriter,
  todo: Document,
  today: DayKey = localDateKey(),
): Document | undefined {
  const seriesId = seriesIdOf(todo);
  if (seriesId === undefined) return undefined;
  const next = successorOf(todo, seriesOf(store, seriesId), (id) => store.get(id), today);
  return next && (store.get(next.id) ?? store.create(next));
}

/** The open instance of a to-do's series, other than itself. */
export function nextOpenOf(store: DocumentWriter, todo: Document): Document | undefined {
  const seriesId = seriesIdOf(todo);
  return seriesId === undefined ? undefined : openInstance(store, seriesId, todo.id);
}

function openInstance(
  store: DocumentWriter,
  seriesId: string,
  exceptId?: string,
): Document | undefined {
  return seriesOf(store, seriesId).find((todo) => todo.id !== exceptId && isOpen(todo));
}

/** Marks it done, or open again. A repeating one that is done brings the next. */
export function setDone(store: DocumentWriter, todo: Document, isDone: boolean): Document {
  const { completedAt: _, ...data } = todo.data;
  if (!isDone) return store.update(todo.id, { data: { ...data, status: "open" } });
  const completedAt = new Date().toISOString();
  const done = store.update(todo.id, { data: { ...data, status: "done", completedAt } });
  if (isOpen(todo)) ensureNextInstance(store, done);
  return done;
}

/**
 * Hands the new repeat of a done one on: what it brings now takes the place of what it brought
 * before. One that somebody has worked on, or a later one, stays on its day.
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

/** Deletes one instance; a repeating to-do comes back on its next date, which this answers. */
export function deleteInstance(store: DocumentWriter, todo: Document): Document | undefined {
  // Deleting a piece of history must not revive a series that has ended.
  const next = isOpen(todo) ? ensureNextInstance(store, todo) : undefined;
  // Should another device make the same next one and take it back, this says that it is wanted.
  if (next) store.update(todo.id, { data: { ...todo.data, skipped: true } });
  store.delete(todo.id);
  return next;
}

/**
 * Deletes what a deed made. An instance names the one that was to bring it: where another device
 * has completed or skipped that too, the series goes on.
 */
export function unmake(store: DocumentWriter, made: Document, before?: Document): void {
  if (before && seriesIdOf(made) !== undefined) {
    store.update(made.id, { data: { ...made.data, takenBack: before.id } });
  }
  store.delete(made.id);
}

/** Ends a series: open instances go, done ones stay as plain to-dos. */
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

/** A device that completes it before it hears of this learns that nothing should follow. */
function deleteLast(store: DocumentWriter, id: string): void {
  const todo = store.get(id);
  if (todo) store.update(id, { data: asLastInstance(todo.data) });
  store.delete(id);
}

/**
 * Two devices that complete one instance on different days, apart from each other, make
 * its successor twice. The copy that nobody has touched goes, and only while a later or
 * equal one is open: every device then drops the same copies, and never the last.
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

/**
 * While one device completed it, this one may have given it other words or another rule: the
 * next instance was made without them.
 */
function followEdits(
  store: DocumentWriter,
  done: Document,
  today: DayKey,
  repeatChangedAt = "",
): void {
  const next = nextOpenOf(store, done);
  if (!next || seriesIndexOf(next.data) <= seriesIndexOf(done.data)) return;
  const isAsMade = seriesIndexOf(next.data) === seriesIndexOf(done.data) + 1 && isUntouched(next);
  // Whoever edited one that is newer than this repeat may have known it, and chosen another.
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

/**
 * A series was deleted on one device while another, apart from it, completed its open
 * instance: what came after that one has no series any more.
 */
function dropFollowers(store: DocumentWriter, last: DocumentData): void {
  if (typeof last.seriesId !== "string") return;
  for (const todo of seriesOf(store, last.seriesId)) {
    const isLater = seriesIndexOf(todo.data) > seriesIndexOf(last);
    if (isLater && isOpen(todo) && isUntouched(todo)) deleteLast(store, todo.id);
  }
}

function hasSameRepeat(one: Document, other: Document): boolean {
  return isDeepStrictEqual(one.data.recur, other.data.recur);
}

/** Made by a completed one, and never edited. */
function isUntouched({ id, data, createdAt, updatedAt }: Document): boolean {
  return id !== data.seriesId && createdAt === updatedAt;
}

function seriesOf(store: DocumentWriter, seriesId: string): Document[] {
  return store.list({ type: TODO_TYPE }).filter((todo) => seriesIdOf(todo) === seriesId);
}

/** Undefined for a to-do that does not repeat. */
function seriesIdOf(todo: Document): string | undefined {
  const { seriesId } = todo.data;
  const repeats = todo.type === TODO_TYPE && recurOf(todo.data) !== undefined;
  return repeats && typeof seriesId === "string" && seriesId !== "" ? seriesId : undefined;
}
