/*
 * Checks that typed notes survive when the form is opened again over newer stored notes. A small
 * store holds the saved notes, and the text handed to `onSubmit` must contain both edits.
 */
import { expect, test, vi } from "vitest";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { createStore, useStore } from "../../lib/store.ts";
import type { EventSubmit } from "./event-changes.ts";
import { EventFormPanel } from "./EventFormPanel.tsx";

test("notes that waited as a draft keep what others have written into them since", async () => {
  const notes = createStore("Room 4");
  const onSubmit = vi.fn(async (_: EventSubmit) => {});
  // The click on Save meets this rejection, but the mock still records the argument checked at the
  // end.
  onSubmit.mockRejectedValueOnce(new Error("offline"));
  const ignore = () => {};
  function OpenedAnew() {
    // The notes are also the key, so a changed store mounts a new panel and the typed text has to
    // come back from the draft.
    const body = useStore(notes);
    return (
      <EventFormPanel
        key={body}
        editing={aDocument({
          type: "event",
          id: "a",
          title: "Party",
          body,
          data: { start: "2026-03-02" },
        })}
        scope="series"
        createTargets={[]}
        readOnlyCalendars={[]}
        defaultTarget=""
        defaultDay="2026-03-02"
        calendar={null}
        onClose={ignore}
        onDelete={ignore}
        onSubmit={onSubmit}
        onError={ignore}
      />
    );
  }
  const { type, settle, click } = await mountPage(<OpenedAnew />);
  await type("textarea", "Room 4\nBring cake");
  await settle(() => notes.set("Ann comes later\nRoom 4"));
  await click("Save");
  expect(onSubmit.mock.lastCall?.[0].payload.notes).toBe("Ann comes later\nRoom 4\nBring cake");
});
