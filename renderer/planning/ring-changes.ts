/*
 * Changes timers and alarms through the host and records what is needed to take the changes back
 * under "ring". Updates pass a function that works on the data it is given, and the resulting step
 * goes to the undo list. Creating records just the document after, deleting just the one before.
 * Steps are recorded after the host has answered, so a failed call leaves no undo entry.
 */
import { ringDismissal } from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import { withRingFor } from "../../shared/ring.ts";
import { changeData, changeDocument } from "../lib/document-changes.ts";
import { forEveryone } from "../lib/for-everyone.ts";
import { undoFor } from "../lib/undo.ts";

const ringUndo = undoFor("ring");

/** `verb` describes the change, for example "Paused". */
export const changeRing = ringUndo.action(
  async <Data extends object>(
    { id, title }: Pick<Document, "id" | "title">,
    verb: string,
    change: (data: Data) => Data | undefined,
  ): Promise<void> => {
    const made = await changeData<Data>(id, change);
    ringUndo.pushSteps(`${verb} “${title}”`, made ? [made.step] : []);
  },
);

export const setSoundFor = ringUndo.action(
  async ({ id, title }: Document, me: string, isOn: boolean): Promise<void> => {
    const change = await changeData(id, (data) => withRingFor(data, me, isOn));
    if (!change?.step.before) return;
    // The host never forgets somebody's choice, so undo has to make the opposite one.
    const data = withRingFor(change.step.before.data, me, !isOn);
    const step = { ...change.step, before: { ...change.step.before, data } };
    ringUndo.pushSteps(`Sound ${isOn ? "on" : "off"} for “${title}”`, [step]);
  },
);

/** Ends a timer or an alarm. If it has already rung, this can't be taken back. */
export async function endRing(doc: Document): Promise<void> {
  // Works on the data handed in, not on what `doc` held when it was drawn. Without a dismissal the
  // result is `undefined`, and nothing changes.
  const end = (data: object) => ringDismissal({ ...doc, data: { ...data } })?.data;
  if (doc.data.status !== "ringing") return changeRing(doc, "Stopped", end);
  await changeData(doc.id, end);
  // This entry has a label but neither steps nor `revert`.
  ringUndo.push({ label: `Dismissed “${doc.title}”` });
}

export const createRing = ringUndo.action(
  async (type: "timer" | "alarm", title: string, data: object): Promise<Document> => {
    const after = await assistant.docsCreate({ type, title, data: { ...data } });
    ringUndo.pushSteps(`Set “${title}”`, [{ after }]);
    return after;
  },
);

export const editRing = ringUndo.action(
  async (id: string, title: string, data: object): Promise<void> => {
    const step = await changeDocument(id, () => ({ title, data: { ...data } }));
    ringUndo.pushSteps(`Edited “${title}”`, step ? [step] : []);
  },
);

export const deleteRing = ringUndo.action(async (id: string): Promise<void> => {
  // The document has to be read before it is deleted, since the undo restores this copy.
  const [before] = await assistant.docsList({ ids: [id] });
  const whose = await forEveryone(id);
  await assistant.docsDelete(id);
  if (before) ringUndo.pushSteps(`Deleted “${before.title}”${whose}`, [{ before }]);
});
