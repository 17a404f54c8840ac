import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { CalendarHome } from "../../../shared/calendar.ts";
import { calendarProcess } from "../../../tests/stand-ins/calendar-process.ts";
import { startModelServer, type ModelServer } from "../../../tests/stand-ins/model-server.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";
import { DesktopBackend } from "./backend.ts";

/**
 * `serverId` must match the name given to `calendarProcess` below, or the events would go to a
 * server that isn't connected.
 */
const HOME: CalendarHome = { kind: "mcp", serverId: "home", calendarId: "primary" };
const DAY = { start: "2026-05-04", end: "2026-05-05" };

let folder: string;
let model: ModelServer;
let settings: SettingsStore;
let backend: DesktopBackend;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "calendar-"));
  model = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  const options = backendOptions(folder);
  settings = options.settings;
  settings.update({
    servers: [{ id: "own", name: "Own", url: model.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  backend = await DesktopBackend.create(options);
  await backend.connections.add({ config: calendarProcess("home") });
});

afterEach(async () => {
  // The backend goes first, because it still uses the model server and has databases open in the
  // folder.
  await backend.close();
  await model.close();
  rmSync(folder, { recursive: true });
});

const copies = () => backend.documents.list({ type: "calendar-event" });

/**
 * Queues two replies: the tool call, then a text that ends the run. A tool that refuses doesn't
 * throw here, but returns an object with `error`, which the tests below look for.
 */
async function called(name: string, args: Record<string, unknown>) {
  model.reply({ calls: [{ name, arguments: args }] }, { text: "Done." });
  const { id } = await backend.chat.send({ text: "Please" });
  const result = backend.chat.transcript(id).messages.findLast(({ role }) => role === "tool");
  return JSON.parse(result!.content!) as Record<string, unknown>;
}

test("a screen makes, changes and deletes an event on a connected calendar", async () => {
  const { calendar } = backend;
  expect(await calendar.targets()).toMatchObject([{ serverId: "home" }]);
  const made = await calendar.create({ ...HOME, title: "Dentist", ...DAY });
  expect(made).toMatchObject({ type: "calendar-event", title: "Dentist" });

  const ref = { ...HOME, eventId: "e1" };
  expect(await calendar.update({ ...ref, title: "Doctor" })).toMatchObject({ title: "Doctor" });
  // Still one copy: the update changed the existing document instead of adding a second.
  expect(copies()).toHaveLength(1);
  await calendar.delete(ref);
  expect(copies()).toEqual([]);
  await expect(calendar.delete({ ...ref, serverId: "gone" })).rejects.toThrow("not connected");
});

test("the assistant uses the default calendar, and the events go with their connection", async () => {
  // From here on, an event without a `calendar` goes to the connected one.
  settings.update({ defaultCalendarHome: HOME });
  const made = await called("event_create", { title: "Dentist", ...DAY, space: "", tags: [] });
  expect(made).toMatchObject({ source: "mcp", serverId: "home", title: "Dentist" });
  const own = await called("event_create", { title: "Choir", ...DAY, calendar: "local" });
  expect(own).toMatchObject({ source: "local" });
  const { events } = await called("event_list", { from: "2026-05-01" });
  expect(events).toMatchObject([{ title: "Choir" }, { title: "Dentist" }]);
  // From and to are both 2026-05-04, and both events are found, so the last day of the range
  // counts.
  const oneDay = await called("event_list", { from: DAY.start, to: DAY.start });
  expect(oneDay.events).toEqual(events);

  // One is written as the settings list it, the other is a name that could mean any calendar.
  const listed = { kind: "local", name: "Personal (local only)" };
  const secret = await called("event_create", { title: "Gift", ...DAY, calendar: listed });
  expect(secret).toMatchObject({ source: "local" });
  const unclear = await called("event_create", { title: "Gift", ...DAY, calendar: "Personal" });
  expect(unclear).toMatchObject({ error: expect.stringContaining('calendar must be "local"') });
  // This goes to the connected default calendar, as no other is named, and is refused because of
  // its notes.
  expect(await called("event_create", { title: "X", ...DAY, notes: "N" })).toMatchObject({
    error: expect.stringContaining("without notes"),
  });

  await backend.connections.remove("home");
  expect(copies()).toEqual([]);
  // Otherwise new events would still be sent to the removed server.
  expect(settings.get().defaultCalendarHome).toEqual({ kind: "local" });
});
