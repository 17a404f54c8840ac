// The changes to to-dos and events that screens can make, with the same rules as the assistant's
// tools. Each is one transaction and returns what `docsTakeBack` needs to undo it.

import type { BridgeCalls } from "../../../bridge/channels.ts";
import type {
  Document,
  DocumentData,
  DocumentStep,
  DocumentWriter,
} from "../../../shared/documents.ts";
import { editedSeriesData, masterEventId, singleEventId } from "../../../shared/event-rules.ts";
import { isOpen, seriesIdOf } from "../../../shared/todos.ts";
import { stepsOf, takeBack, withChange, type UndoableStore } from "./document-steps.ts";
import {
  changeFrom,
  changesFrom,
  deleteEvent,
  partOccurrence,
  skipOccurrence,
} from "../../plugins/event-series.ts";
import {
  deleteInstance,
  deleteSeries,
  renewNext,
  setDone,
  unmake,
} from "../../plugins/todo-series.ts";

/**
 * Turns what a user does on a screen into steps that can be undone. The actions pass their writes
 * to `done`, which runs them in order in one transaction, collects the steps and reports a change
 * once, if there was one. The caller keeps the returned steps and hands them to `docsTakeBack` to
 * undo the action.
 */
export type PlanningActions = Pick<
  BridgeCalls,
  "docsTakeBack" | "todoSetDone" | "todoDelete" | "todoRenewNext" | "eventDelete" | "eventChange"
>;

export function planningActions(store: UndoableStore, onChanged: () => void): PlanningActions {
  const done = (...actions: ((store: DocumentWriter) => unknown)[]): DocumentStep[] => {
    const steps = store.transaction(() => actions.flatMap((action) => stepsOf(store, action)));
    // Comes after the transaction, so an action that throws reports nothing.
    if (steps.length) onChanged();
    return steps;
  };
  const stored = (id: string): Document => {
    const document = store.get(id);
    if (!document) throw new Error("It is no longer there: somebody has deleted it.");
    return document;
  };
  return {
    docsTakeBack(steps) {
      // The first earlier state among the steps. `unmake` gets it along with a document that the
      // action had made.
      const before = steps.find((step) => step.before)?.before;
      const changes = done((writer) =>
        takeBack(writer, steps, (made) => unmake(writer, made, before)),
      );
      return changes.length > 0;
    },
    // Only does what the checkbox has shown, so a second click before the answer changes nothing.
    todoSetDone(id, isDone) {
      const todo = stored(id);
      return isOpen(todo) === isDone ? done((writer) => setDone(writer, todo, isDone)) : [];
    },
    todoDelete(id, scope) {
      // Unlike `stored`, this accepts a missing to-do: what is already gone needs no deletion and
      // gives no steps.
      const todo = store.get(id);
      if (!todo) return [];
      const seriesId = seriesIdOf(todo);
      return done((writer) =>
        scope === "series" && seriesId !== undefined
          ? deleteSeries(writer, seriesId)
          : deleteInstance(writer, todo),
      );
    },
    todoRenewNext: (id, nextId) =>
      done((writer) => renewNext(writer, stored(id), nextId ? store.get(nextId) : undefined)),
    eventDelete: (rowId, scope) =>
      done((writer) =>
        scope === "series"
          ? deleteEvent(writer, masterEventId(rowId))
          : skipOccurrence(writer, rowId),
      ),
    eventChange(opened, change, scope) {
      const isSingle = scope === "occurrence";
      // Separated first, in its own step. If this is undone, others' changes to the occurrence
      // stay.
      const part = (writer: DocumentWriter) => isSingle && partOccurrence(writer, opened);
      return done(part, (writer) => {
        // Looked up only now, because `part` has to separate the occurrence before it can be found
        // under its own id.
        const event = stored(isSingle ? singleEventId(opened) : opened.id);
        const { title, body, data } = withChange(event, change);
        // A function, because the data to build on differs: the event's own for a plain update, or
        // what `changeFrom` passes in when the change starts at a certain day.
        const edit = (rest: DocumentData) => {
          return { title, body, data: editedSeriesData(rest, data) };
        };
        const day = changesFrom(event.data, data.start);
        if (day) changeFrom(writer, event, day, edit);
        else writer.update(event.id, edit(event.data));
      });
    },
  };
}
