// What the calendar screen does to events, and how each deed is taken back. The user's own
// events are documents; those of a connected calendar are changed on its server.

import type { Document, DocumentData } from "../../../shared/documents.ts";
import {
  editedSeriesData,
  masterEventId,
  OCC_SEP,
  SERIES_FIELD,
  skippedOccurrences,
  withEventRule,
} from "../../../shared/event-rules.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { isDateOnly } from "../../../shared/time.ts";
import { changeData, changeDocument, deleteDocs, restoreDocs } from "../../lib/document-changes.ts";
import { errorText } from "../../lib/error-text.ts";
import { createUndoStack } from "../../lib/undo-store.ts";
import { parseTargetKey } from "./calendars.ts";
import {
  eventFormInit,
  eventPayload,
  payloadOnto,
  type EditScope,
  type EventPayload,
} from "./event-form.ts";
import { textOf } from "./layout.ts";

export const calendarUndo = createUndoStack();

export interface EventSubmit {
  target: string;
  payload: EventPayload;
  /** As it was clicked: an occurrence has the series' data at its own time. */
  editing: Document | null;
  scope: EditScope;
  /** For a document that this form makes: saving again must not make another one. */
  newId: string;
}

/** Which occurrence a row is; 0 is the series' own start. */
function occurrenceIndex(id: string): number {
  const index = Number(id.split(OCC_SEP)[1] ?? 0);
  return Number.isInteger(index) && index >= 0 ? index : 0;
}

function withOccurrenceSkipped(data: DocumentData, index: number): DocumentData {
  const skips = new Set([...skippedOccurrences(data), index]);
  return { ...data, recurSkip: [...skips].sort((a, b) => a - b) };
}

function withOccurrenceRestored(data: DocumentData, index: number): DocumentData {
  const left = skippedOccurrences(data).filter((skip) => skip !== index);
  const { recurSkip: _, ...rest } = data;
  return left.length ? { ...rest, recurSkip: left } : rest;
}

function skipOccurrence(id: string) {
  return changeData(masterEventId(id), (data) => withOccurrenceSkipped(data, occurrenceIndex(id)));
}

async function restoreOccurrence(id: string): Promise<void> {
  const seriesId = masterEventId(id);
  const [series] = await assistant.docsList({ ids: [seriesId], withoutBody: true });
  // The whole series may have gone since.
  if (!series) return;
  await changeData(seriesId, (data) => withOccurrenceRestored(data, occurrenceIndex(id)));
}

const labelOf = ({ title }: Document) => `Deleted “${title}”`;

export async function deleteEvent(
  row: Document,
  scope: EditScope,
  events: readonly Document[],
): Promise<void> {
  if (row.type !== EVENT_TYPE) return deleteConnected(row);
  if (scope === "occurrence") {
    await skipOccurrence(row.id);
    calendarUndo.push({ label: labelOf(row), revert: () => restoreOccurrence(row.id) });
    return;
  }
  const masterId = masterEventId(row.id);
  const members = events.filter(({ data }) => data[SERIES_FIELD] === masterId);
  const { deleted, failure } = await deleteDocs([masterId, ...members.map(({ id }) => id)]);
  if (deleted.length) {
    calendarUndo.push({ label: labelOf(row), revert: () => restoreDocs(deleted) });
  }
  if (failure) throw new Error(errorText(failure));
}

async function deleteConnected(event: Document): Promise<void> {
  const ref = connectedRef(event);
  await assistant.calendarDelete(ref);
  const { start, end, location } = event.data;
  const again = {
    serverId: ref.serverId,
    calendarId: ref.calendarId,
    title: event.title,
    start: textOf(start),
    ...(end ? { end: textOf(end) } : {}),
    ...(location ? { location: textOf(location) } : {}),
  };
  calendarUndo.push({ label: labelOf(event), revert: () => assistant.calendarCreate(again) });
}

export async function submitEvent(submit: EventSubmit): Promise<void> {
  const { target, payload, editing, scope, newId } = submit;
  const { title, start, end, location, notes, rule } = payload;
  const times = { title, start, ...(end && { end }) };

  if (editing && editing.type !== EVENT_TYPE) {
    const changes = changedFields(payload, editing);
    if (Object.keys(changes).length === 0) return;
    await assistant.calendarUpdate({ ...connectedRef(editing), ...changes });
    return;
  }
  const home = parseTargetKey(target);
  if (!editing && home.kind === "mcp") {
    await assistant.calendarCreate({
      serverId: home.serverId,
      calendarId: home.calendarId,
      ...times,
      ...(location && { location }),
      ...(notes && { notes }),
      ...(rule && { recur: rule.recur }),
      ...(rule && rule.interval > 1 && { recurInterval: rule.interval }),
      ...(rule?.until && { recurUntil: rule.until }),
    });
    return;
  }

  const own = (data: DocumentData) => withPayload(data, payload);
  if (!editing) {
    await writeNew(newId, title, notes ?? "", withEventRule(own({}), rule));
  } else if (scope === "occurrence") {
    const { recurSkip: _, ...single } = withEventRule(editing.data, undefined);
    const data = own({ ...single, [SERIES_FIELD]: masterEventId(editing.id) });
    await writeNew(newId, title, notes ?? "", data);
    await skipOccurrence(editing.id);
  } else {
    await changeDocument(editing.id, (stored) => {
      const merged = payloadOnto(payload, editing, stored);
      const data = withEventRule(withPayload(stored.data, merged), merged.rule);
      return {
        title: merged.title,
        body: merged.notes ?? "",
        data: editedSeriesData(stored.data, data),
      };
    });
  }
}

/**
 * What the user changed of a connected event. The rest may be different on its server by now,
 * and would be put back to what it was when the form was opened.
 */
function changedFields({ title, start, end, location = "" }: EventPayload, editing: Document) {
  const before = eventPayload(eventFormInit(editing, "", ""), "series");
  const known = typeof before === "object" ? before : undefined;
  const isMoved = start !== known?.start || end !== known.end;
  return {
    ...(title !== known?.title && { title }),
    ...(isMoved && { start, ...(end && { end }) }),
    // A place that was cleared is cleared on the server too.
    ...(location !== (known?.location ?? "") && { location }),
  };
}

export async function toggleConfirmed({ id }: Document): Promise<void> {
  await changeData(id, (data) => ({ ...data, confirmed: data.confirmed !== true }));
}

/** Once made, saving the same form again writes over it. */
async function writeNew(id: string, title: string, body: string, data: DocumentData) {
  const [made] = await assistant.docsList({ ids: [id], withoutBody: true });
  if (made) await assistant.docsUpdate(id, { title, body, data });
  else await assistant.docsCreate({ id, type: EVENT_TYPE, title, body, data });
}

function withPayload(data: DocumentData, { start, end, location }: EventPayload): DocumentData {
  const { allDay: _, end: _end, location: _location, ...rest } = data;
  return {
    ...rest,
    start,
    ...(isDateOnly(start) && { allDay: true }),
    ...(end && { end }),
    ...(location && { location }),
  };
}

function connectedRef({ data }: Document) {
  return {
    serverId: textOf(data.serverId),
    calendarId: textOf(data.calendarId) || "primary",
    eventId: textOf(data.uid),
  };
}
