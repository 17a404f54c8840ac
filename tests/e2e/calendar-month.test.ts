/*
 * Plays a random run of creates, moves, renames and deletes on the agenda, and records the stored
 * events after each deed that changed them. Then it undoes step by step and expects the recorded
 * states to come back in reverse order. Acting goes through the screen, checking through
 * `docsList` of the bridge. `SEED` picks the random draws and stands in the failure message, while
 * `DEEDS` sets how many changes are collected.
 */
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { addDaysKey } from "../../shared/day-keys.ts";
import { localDateKey } from "../../shared/time.ts";
import { randomFrom } from "../stand-ins/random.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

const DEEDS = Number(process.env.DEEDS ?? 12);
const SEED = Number(process.env.SEED ?? 1);

test("in a month planned by hand moved events keep their length, and each undo takes back the last deed", async () => {
  const { app } = shared;
  const { page } = app;
  const random = randomFrom(SEED);
  const upTo = (limit: number) => Math.floor(random() * limit);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const events = async () => {
    const all = await page.evaluate(() => assistant.docsList({ type: "event" }));
    const contents = all.map(({ id, title, body, data, tags }) => ({
      id,
      title,
      body,
      data,
      tags,
    }));
    // Sorting by id gives one fixed order, because the states are compared as JSON text, where a
    // mere change of order would count as a deed.
    return contents.sort((a, b) => (a.id < b.id ? -1 : 1));
  };
  const form = page.getByRole("dialog", { name: /event/i });
  // `upTo(28)` gives 0 to 27, so the day lies 1 to 28 days after today.
  const day = () => addDaysKey(localDateKey(), 1 + upTo(28));
  const hour = () => `${String(7 + upTo(12)).padStart(2, "0")}:00`;
  const save = async (name: string) => {
    await form.getByRole("button", { name, exact: true }).click();
    await form.waitFor({ state: "detached" });
  };

  let made = 0;
  const create = async (repeat = "") => {
    await button("+ New event").click();
    await form.getByLabel("Title").fill(`Event ${++made}`);
    await form.getByLabel("Start date").fill(day());
    await form.getByLabel("Start time").fill(hour());
    await form.getByLabel("Repeat").selectOption(repeat);
    await save("Create");
  };
  /** Opens an event and chooses to edit or delete it, or its whole series. */
  const choose = async (deed: "Edit" | "Delete") => {
    const rows = page.locator(".agenda-row");
    await rows.nth(upTo(await rows.count())).click();
    await button(deed).click();
    // `isVisible` answers at once instead of waiting, so when no such question is shown, nothing
    // is clicked here.
    const scope = button(upTo(2) ? "This event" : "All events");
    if (await scope.isVisible()) await scope.click();
  };
  const lengths = async () =>
    new Map(
      (await events()).map(({ id, data }) => [
        id,
        Date.parse(String(data.end)) - Date.parse(String(data.start)),
      ]),
    );
  const move = async (field: string, value: string) => {
    await choose("Edit");
    const before = await lengths();
    await form.getByLabel(field).fill(value);
    await save("Save");
    // An id that wasn't there before the save has no earlier length to compare, so one hour is
    // expected: 60 × 60 × 1000 = 3,600,000 ms.
    for (const [id, length] of await lengths())
      expect(length, id).toBe(before.get(id) ?? 3_600_000);
  };
  // These are functions, so that `hour()` and `day()` are drawn anew each time a deed runs.
  const deeds = [
    () => create(),
    () => create("weekly"),
    () => move("Start time", hour()),
    () => move("Start date", day()),
    async () => {
      await choose("Edit");
      await form.getByLabel("Title").fill(`Renamed ${++made}`);
      await save("Save");
    },
    () => choose("Delete"),
  ];

  await button("Calendar").first().click();
  await page.getByRole("radio", { name: "Agenda", exact: true }).click();
  await create("weekly");
  const states = [await events()];
  while (states.length <= DEEDS) {
    const hasRows = (await page.locator(".agenda-row").count()) > 0;
    // Without rows, only a create can work, since `choose` has to click one. Index 0 is the plain
    // create.
    const at = hasRows ? upTo(deeds.length) : 0;
    await deeds[at]!();
    const before = JSON.stringify(states.at(-1));
    // Moving an event to where it already was doesn't count as an action.
    const isDone = await expect
      .poll(async () => JSON.stringify(await events()), { timeout: 3000 })
      .not.toBe(before)
      .then(
        () => true,
        () => false,
      );
    if (isDone) states.push(await events());
    // The screen reads the events again after this time.
    await page.waitForTimeout(200);
  }
  // The last state is the present one, so it is dropped first and the one before it is what the
  // undo must bring back. With 12 deeds there are 13 states and 12 undos.
  while (states.length > 1) {
    states.pop();
    await page.keyboard.press("ControlOrMeta+z");
    await expect
      .poll(events, { message: `seed ${SEED}, ${states.length} left` })
      .toEqual(states.at(-1));
  }
});
