// Shows a connected Google calendar in the window and changes it there. The changes have to arrive
// at Google.

import { expect, test } from "vitest";
import { connectGoogle, startGoogleCalendar } from "../stand-ins/google-calendar.ts";
import { openApplication, startServer } from "./application.ts";

const WORK = "team@group.calendar";

test("events are read, made, changed and deleted in the user's Google calendar", async () => {
  // `await using` closes things in reverse order at the end, even after a failure: the application
  // first, then the account server, then the calendar server.
  await using google = await startGoogleCalendar();
  await using server = await startServer();
  // Both openings get the same environment. `TZ` puts the application in New York, on which the
  // offsets expected below depend.
  const environment = {
    ...server.settings,
    TZ: "America/New_York",
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  };
  // This opening only signs in and leaves a profile behind. The profile is connected to Google
  // while no application is running on it, and the second opening starts with the connection in
  // place.
  const earlier = await openApplication({ environment });
  await earlier.signIn();
  await earlier.close();
  connectGoogle(earlier.profile);

  await using app = await openApplication({ environment, profile: earlier.profile });
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const form = page.getByRole("dialog", { name: /event/i });
  const fill = async (fields: Record<string, string>) => {
    for (const [label, value] of Object.entries(fields)) {
      await form.getByLabel(label, { exact: true }).fill(value);
    }
  };
  // Waiting for the form to go keeps the next click from landing on it. The first look at Google
  // after these saves is not repeated, so the events must have arrived by the time the form
  // closes.
  const save = async (name: string) => {
    await form.getByRole("button", { name }).click();
    await form.waitFor({ state: "detached" });
  };
  /** The events at Google, in the time zone of each. */
  const there = () =>
    google
      .shown("2027-03-01T00:00:00Z", "2027-04-01T00:00:00Z", WORK)
      .map(({ start, summary }) => `${start!.date ?? start!.dateTime} ${summary}`);
  const entries = page.locator(".calendar-body [title]");
  const here = () => entries.evaluateAll((all) => all.map((one) => one.getAttribute("title")));

  await button("Calendar").first().click();
  // No time is filled in, so the 09:00 expected below is what the form proposes. The 8th is a
  // Monday, and weekly repeats in March follow on the 15th, 22nd and 29th.
  const makeSeries = async () => {
    await button("+ New event").click();
    await fill({ Title: "Stand-up", "Start date": "2027-03-08" });
    await form.getByLabel("Repeat").selectOption("weekly");
    await form.getByRole("radio", { name: "Work" }).click();
    await save("Create");
  };
  // The series is made, undone and made again. Google must be empty in between, or the second
  // series would be counted together with what is left of the first.
  await makeSeries();
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(there).toEqual([]);
  await makeSeries();
  await button("+ New event").click();
  // No calendar is picked for the trip, yet it is expected in the same one as the series.
  await fill({ Title: "Trip" });
  await form.getByLabel("All day").check();
  await fill({ "Start date": "2027-03-13", "End date": "2027-03-15" });
  await save("Create");
  // The clocks in New York change on the 14th.
  const [trip, first, ...rest] = [
    "2027-03-13 Trip",
    "2027-03-08T09:00:00-05:00 Stand-up",
    "2027-03-15T09:00:00-04:00 Stand-up",
    "2027-03-22T09:00:00-04:00 Stand-up",
    "2027-03-29T09:00:00-04:00 Stand-up",
  ];
  expect(there().sort()).toEqual([trip, first, ...rest].sort());
  while (!(await page.getByRole("heading", { name: "March 2027" }).isVisible())) {
    await button("Next").click();
  }
  // Four weekly occurrences, but two entries for one trip: it lasts from Saturday the 13th to
  // Monday the 15th, so it crosses from one week's row into the next, whether weeks start on
  // Sunday or Monday.
  await expect
    .poll(async () => (await here()).sort())
    .toEqual(["Stand-up", "Stand-up", "Stand-up", "Stand-up", "Trip", "Trip"]);

  // One occurrence is moved. Somebody else renames the next one while its location is being typed
  // here.
  await entries.filter({ hasText: "Stand-up" }).first().click();
  await button("Edit").click();
  await fill({ Title: "Kick-off", "Start time": "18:30", "End time": "19:00" });
  await save("Save");
  // Only the 8th may differ. The other three keep their name and time, which shows that the change
  // was made to one occurrence and not to the series.
  await expect
    .poll(() => there().sort())
    .toEqual([trip, "2027-03-08T18:30:00-05:00 Kick-off", ...rest].sort());
  await entries.filter({ hasText: "Stand-up" }).first().click();
  await button("Edit").click();
  await fill({ Location: "Room 2" });
  // The window reaches from noon UTC on the 14th to midnight at the end of the 15th, so the only
  // occurrence in it is the one at 13:00 UTC on the 15th, which is open in the form.
  const next = google
    .shown("2027-03-14T12:00:00Z", "2027-03-16T00:00:00Z", WORK)
    .find(({ summary }) => summary === "Stand-up")!;
  // The form was opened before this and still holds "Stand-up" as its title. Saving must therefore
  // send the location alone, or it would undo the other person's new name.
  google.events.get(WORK)!.set(next.id!, { ...next, summary: "Review" });
  await save("Save");
  await expect.poll(here).toContain("Review");
  expect(google.events.get(WORK)!.get(next.id!)).toMatchObject({
    summary: "Review",
    location: "Room 2",
  });
  await app.screenshot("google-calendar");

  await entries.filter({ hasText: "Trip" }).first().click();
  await button("Delete").click();
  await expect.poll(there).not.toContain(trip);
  await expect.poll(here).not.toContain("Trip");
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(there).toContain(trip);
  await expect.poll(here).toContain("Trip");

  // One calendar no longer exists, and the new event is more than a year away.
  google.state.fault = (_method, path) => (path.includes("holidays") ? 404 : undefined);
  const ahead = new Date();
  // The day is set together with the month, because a late day could spill over. From 31 December
  // 2026, fourteen months on would be 31 February, which becomes 2 March 2028; with the 12th it is
  // 12 February.
  ahead.setMonth(ahead.getMonth() + 14, 12);
  // `toISOString` gives the day in UTC, which may be a day off. From the 12th that still stays
  // within the month whose heading is looked for below.
  const day = ahead.toISOString().slice(0, 10);
  await button("+ New event").click();
  await fill({ Title: "Wedding", "Start date": day, Notes: "Book the train" });
  await form.getByRole("radio", { name: "Work" }).click();
  await save("Create");
  const month = ahead.toLocaleDateString("en-US", { month: "long", year: "numeric" });
  while (!(await page.getByRole("heading", { name: month }).isVisible())) {
    await button("Next").click();
  }
  await entries.filter({ hasText: "Wedding" }).click();
  await button("Edit").click();
  // The notes are read from the reopened form, so they must have come back with an event this far
  // ahead.
  expect(await form.getByLabel("Notes").inputValue()).toBe("Book the train");
  await button("Cancel").click();
  await form.waitFor({ state: "detached" });
  await entries.filter({ hasText: "Wedding" }).click();
  await button("Delete").click();
  await expect.poll(here).toEqual([]);
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(here).toEqual(["Wedding"]);
  // A deleted event may remain at Google with the status "cancelled", so those are left out.
  // Matching against an array also checks its length: undoing must leave exactly one wedding, with
  // its notes.
  const weddings = [...google.events.get(WORK)!.values()].filter(
    ({ summary, status }) => summary === "Wedding" && status !== "cancelled",
  );
  expect(weddings).toMatchObject([{ description: "Book the train" }]);
  // The missing calendar is reported here, while the events of the other one could still be made,
  // deleted and restored above.
  await button("Connections").click();
  await page.getByText("The calendar “Holidays” can’t be read. It was deleted").waitFor();
  await app.screenshot("google-calendar-unread");
});
