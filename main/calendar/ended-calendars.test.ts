import { expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { clearCalendarSource, publishCalendarSource } from "./calendar-sources.ts";
import { EndedCalendars } from "./ended-calendars.ts";

test("says which calendar nobody is connected to any more, until somebody is again", () => {
  const store = new DocumentStore(":memory:");
  const connect = (sourceKey: string, name: string) =>
    publishCalendarSource(store, {
      sourceKey,
      calendars: [{ id: name, name, primary: true }],
      serverId: "google-calendar",
      accountId: "ann",
      deviceId: "laptop",
    });
  connect("work", "Work");
  let told = 0;
  const ended = new EndedCalendars(store, () => told++);
  connect("club", "Club");
  expect(ended.notice()).toBe("");

  clearCalendarSource(store, "work");
  expect(told).toBe(1);
  expect(ended.notice()).toContain("“Work” is not connected");
  // The same calendar under another key is not gone.
  connect("club again", "Club");
  clearCalendarSource(store, "club");
  expect(ended.notice()).not.toContain("Club");
  connect("work", "Work");
  expect(ended.notice()).toBe("");
  ended.stop();
  store.close();
});
