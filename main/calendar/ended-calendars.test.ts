/*
 * Connects and leaves calendars in an in-memory store and checks what EndedCalendars reports after
 * each step. The steps build on each other, so their order matters: "work" is connected before the
 * watcher exists and "club" after it.
 */
import { expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { leaveCalendarSources, publishCalendarSource } from "./calendar-sources.ts";
import { EndedCalendars } from "./ended-calendars.ts";

test("says which calendar nobody is connected to any more, until somebody is again", () => {
  const store = new DocumentStore(":memory:");
  const here = { accountId: "ann", deviceId: "laptop", installId: "laptop" };
  const connect = (sourceKey: string, name: string) => {
    const calendars = [{ id: name, name, primary: true }];
    publishCalendarSource(store, { ...here, serverId: sourceKey, sourceKey, calendars });
  };
  connect("work", "Work");
  let told = 0;
  const ended = new EndedCalendars(store, () => told++);
  connect("club", "Club");
  expect(ended.message()).toBe("");

  leaveCalendarSources(store, { ...here, serverId: "work" });
  // Connecting "club" after the watcher was created told nobody. Only the end of "work" did, and
  // just once.
  expect(told).toBe(1);
  expect(ended.message()).toContain("“Work” is not connected");
  // The same calendar is still connected under another key, so it isn't gone.
  connect("club again", "Club");
  leaveCalendarSources(store, { ...here, serverId: "club" });
  expect(ended.message()).not.toContain("Club");
  connect("work", "Work");
  expect(ended.message()).toBe("");
  ended.stop();
  store.close();
});
