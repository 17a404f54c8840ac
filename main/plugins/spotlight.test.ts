/*
 * Runs the card tools with the clock held at one instant, so that expiry can be checked to the
 * millisecond. Cards are made and dismissed through tool calls and then mostly read back from the
 * store, which shows what was written and not just what the tool answered.
 */
import { expect, test } from "vitest";
import { spotlightExpired } from "../../shared/spotlight.ts";
import { startTimer } from "../../shared/timers.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { spotlightPlugin } from "./spotlight.ts";

const NOW = Date.parse("2024-01-01T12:00:00.000Z");
const opened = () => openTools([spotlightPlugin({ now: () => NOW })]);

test("suggesting again with a key replaces the card and keeps its text", async () => {
  const { call, store } = await opened();
  const weather = { key: "weather", title: "Rain", detail: "Take a coat", accent: "blue" };
  const first = await call("spotlight_suggest", { ...weather, expires_in_minutes: 30 });
  expect(first.expiresAt && Date.parse(first.expiresAt)).toBe(NOW + 30 * 60_000);
  // A card is still valid a millisecond before its 30 minutes are over and counts as expired from
  // the exact end.
  expect(spotlightExpired(store.get(first.id)!, NOW + 30 * 60_000 - 1)).toBe(false);
  expect(spotlightExpired(store.get(first.id)!, NOW + 30 * 60_000)).toBe(true);

  const second = await call("spotlight_suggest", { key: "weather", title: "Sun", priority: 5 });
  expect(second.id).toBe(first.id);
  // The second call gave no detail, yet the first one's text stays.
  expect(store.get(first.id)).toMatchObject({
    title: "Sun",
    body: "Take a coat",
    data: { key: "weather", priority: 5 },
  });
  // An accent that the second call leaves out is gone, unlike the body.
  expect(store.get(first.id)?.data).not.toHaveProperty("accent");

  await call("spotlight_suggest", { title: "Low" });
  await call("spotlight_suggest", { title: "High", priority: 9 });
  const { cards } = await call("spotlight_list");
  // Highest first: 9, then the 5 that the update gave the weather card, then the card without a
  // priority, which counts as 0.
  expect(cards.map((card: { title: string }) => card.title)).toEqual(["High", "Sun", "Low"]);
});

test("a card has one action: a timer before a view", async () => {
  const { call, refusal } = await opened();
  const suggest = async (args: object) =>
    (await call("spotlight_suggest", { title: "Focus", ...args })).action;
  expect(await suggest({ start_timer_minutes: 25, open_view: "todos" })).toEqual({
    type: "start-timer",
    minutes: 25,
    label: "Focus",
  });
  // Zero minutes make no timer, so the view gets its turn, with its id trimmed. Blanks alone,
  // below, make no action.
  expect(await suggest({ start_timer_minutes: 0, open_view: " todos " })).toEqual({
    type: "open-view",
    viewId: "todos",
  });
  expect(await suggest({ open_view: "  " })).toBeUndefined();
  expect(await refusal("spotlight_suggest", { title: "Focus", accent: "orange" })).toBe(
    "accent must be one of neutral|blue|green|amber|red|purple|teal",
  );
});

test("dismissing a card ends the timer it is about", async () => {
  const { call, store } = await opened();
  const timer = store.create({ type: "timer", title: "Tea", data: startTimer(60_000, NOW) });
  const note = store.create({ type: "note", title: "Tea" });
  await call("spotlight_suggest", { title: "Tea is ready", about_id: timer.id });
  await call("spotlight_suggest", { title: "Read", about_id: note.id });

  expect(await call("spotlight_dismiss", { title: "tea is ready" })).toMatchObject({
    alsoDismissed: { id: timer.id, type: "timer", title: "Tea" },
  });
  // The timer is ended but kept, while the card itself is deleted.
  expect(store.get(timer.id)?.data.status).toBe("done");
  // A note can't ring, so the card never took it as its subject and nothing else is dismissed with
  // it.
  expect(await call("spotlight_dismiss", { title: "Read" })).not.toHaveProperty("alsoDismissed");
  expect(store.list({ type: "spotlight" })).toEqual([]);
});
