// The user's own events are documents; those of a connected calendar are changed on its server.

import type { RemoteEventRef } from "../../../shared/calendar.ts";
import type { Document, DocumentData } from "../../../shared/documents.ts";
import { masterEventId, withEventRule } from "../../../shared/event-rules.ts";
import {
  eachEntry,
  EVENT_TYPE,
  type EventChanges,
  type MirrorEventData,
} from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
import { isDateOnly } from "../../../shared/time.ts";
import { changeData } from "../../lib/document-changes.ts";
import { forEveryone } from "../../lib/for-everyone.ts";
import { undoFor } from "../../lib/undo.ts";
import { parseTargetKey } from "./calendars.ts";
import {
  changedFields,
  isSame,
  openedPayload,
  type EditScope,
  type EventPayload,
} from "./event-form.ts";

const calendarUndo = undoFor("event");

export interface EventSubmit {
  target: string;
  payload: EventPayload;
  /** The event when it was clicked. An occurrence has its series' data with its own time. */
  editing: Document | null;
  scope: EditScope;
  /** The id for the new event, so that saving again doesn't create a second one. */
  newId: string;
}

export const deleteEvent = calendarUndo.action(
  async (row: Document, scope: EditScope): Promise<void> => {
    if (row.type !== EVENT_TYPE) return deleteConnected(row);
    const whose = await forEveryone(masterEventId(row.id));
    const steps = await assistant.eventDelete(row.id, scope);
    calendarUndo.pushSteps(`Deleted “${row.title}”${whose}`, steps);
  },
);

/** The event with its notes, which lists don't contain. Undefined if it no longer exists. */
export async function wholeEvent(id: string): Promise<Document | undefined> {
  const [event] = await assistant.docsList({ ids: [id] });
  if (!event || event.type === EVENT_TYPE) return event;
  return { ...event, body: await assistant.calendarNotes(id) };
}

/** A restored event of a connected calendar gets a new id. This maps old ids to new ones. */
const newIds = new Map<string, string>();

function currentRef(ref: RemoteEventRef): RemoteEventRef {
  const eventId = newIds.get(ref.eventId);
  return eventId === undefined ? ref : currentRef({ ...ref, eventId });
}

async function deleteConnected(event: Document): Promise<void> {
  // A connected calendar can take long, and the next workspace may have one, too.
  const here = assistant.here();
  const ref = connectedRef(event);
  const whole = await wholeEvent(event.id);
  await assistant.calendarDelete(ref);
  const { start, end, ...data } = event.data as MirrorEventData;
  const entries = eachEntry((field) => data[field]);
  const fields = { title: event.title, start, end, ...entries, notes: whole?.body };
  const deleted = { serverId: ref.serverId, calendarId: ref.calendarId, ...fields };
  calendarUndo.push({
    label: `Deleted “${event.title}”`,
    async revert() {
      const made = await here.calendarCreate(deleted);
      if (made) newIds.set(ref.eventId, connectedRef(made).eventId);
    },
  });
}

export const submitEvent = calendarUndo.action(async (submit: EventSubmit): Promise<void> => {
  const { target, payload, editing, scope, newId } = submit;
  const { title, notes = "" } = payload;
  if (editing && editing.type !== EVENT_TYPE) return changeConnected(payload, editing);
  const home = parseTargetKey(target);
  if (!editing && home.kind === "mcp") return createConnected(payload, home);

  // Saving an unchanged occurrence would separate it from its series.
  const opened = editing && openedPayload(editing, scope);
  if (isSame(payload, opened)) return;
  if (!editing) {
    const after = await writeNew(newId, title, notes, withPayload({}, payload));
    calendarUndo.pushSteps(`Created “${title}”`, [{ after }]);
    return;
  }
  // The event as it was opened goes through the form too. Otherwise a field that the form only
  // writes in another way would count as changed.
  const withFields = (fields: EventPayload) => {
    const data = withPayload(editing.data, fields);
    return { ...editing, title: fields.title, body: fields.notes ?? "", data };
  };
  const change = { before: opened ? withFields(opened) : editing, after: withFields(payload) };
  calendarUndo.pushSteps(`Edited “${title}”`, await assistant.eventChange(editing, change, scope));
});

async function createConnected(
  { rule, ...fields }: EventPayload,
  { serverId, calendarId }: Omit<RemoteEventRef, "eventId">,
): Promise<void> {
  const here = assistant.here();
  const repeat = { recur: rule?.recur, recurInterval: rule?.interval, recurUntil: rule?.until };
  const made = await here.calendarCreate({ serverId, calendarId, ...fields, ...repeat });
  if (!made) return;
  // Once the user has deleted and restored a series' first event, it no longer belongs to it.
  const first = connectedRef(made);
  const revert = async () => {
    const now = currentRef(first);
    if (rule) await here.calendarDelete({ ...first, reach: "series" });
    if (!rule || now.eventId !== first.eventId) await here.calendarDelete(now);
  };
  calendarUndo.push({ label: `Created “${fields.title}”`, revert });
}

async function changeConnected(payload: EventPayload, editing: Document): Promise<void> {
  // Other fields may have changed on the server since the form was opened.
  const changed = changedFields(payload, editing);
  if (changed.length === 0) return;
  const ref = connectedRef(editing);
  const here = assistant.here();
  const write = (title: string, { start, end, ...entries }: EventChanges) => {
    // Empty entries are sent too, so that they are deleted on the server.
    const fields = { title, start, end, ...eachEntry((field) => entries[field] ?? "") };
    const toSend = Object.entries(fields).filter(([field]) => changed.includes(field));
    return here.calendarUpdate({ ...currentRef(ref), ...Object.fromEntries(toSend) });
  };
  await write(payload.title, payload);
  const revert = () => write(editing.title, editing.data);
  calendarUndo.push({ label: `Edited “${payload.title}”`, revert });
}

export const toggleConfirmed = calendarUndo.action(
  async ({ id, title }: Document): Promise<void> => {
    const change = await changeData(id, (data) => ({
      ...data,
      confirmed: data.confirmed !== true,
    }));
    const outcome = change?.doc.data.confirmed ? "Confirmed" : "No longer confirmed:";
    calendarUndo.pushSteps(`${outcome} “${title}”`, change ? [change.step] : []);
  },
);

/** Creates the event, or overwrites it if the same form is saved again. */
async function writeNew(id: string, title: string, body: string, data: DocumentData) {
  const [made] = await assistant.docsList({ ids: [id], withoutBody: true });
  if (made) return assistant.docsUpdate(id, { title, body, data });
  return assistant.docsCreate({ id, type: EVENT_TYPE, title, body, data });
}

/** Adds the form's fields to the data. Undefined fields are removed from it. */
function withPayload(data: DocumentData, payload: EventPayload): DocumentData {
  const { title: _, notes: _notes, rule, ...entries } = payload;
  const allDay = isDateOnly(payload.start) || undefined;
  return withEventRule({ ...data, ...entries, allDay }, rule);
}

function connectedRef({ data }: Document) {
  return {
    serverId: textOf(data.serverId),
    calendarId: textOf(data.calendarId) || "primary",
    eventId: textOf(data.uid),
  };
}
