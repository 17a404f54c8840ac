/*
 * These tests run the memory tools as the assistant would, through `call`, or through `refusal`
 * where an error is expected, and then look into `store` to see what was really written. Edits on
 * screen don't go through the tools, so they are imitated with `withNewClaim` and
 * `withEditedClaim`, whose results are handed to the same store. Each test opens its own tools,
 * and within a test the steps build on each other: later expectations rely on the id, the date and
 * the claim left by earlier ones.
 */
import { expect, test } from "vitest";
import { withEditedClaim, withNewClaim } from "../../shared/memory.ts";
import { localDateKey, timeMs } from "../../shared/time.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { migrateMemoryDocs, normalizeMemoryDate } from "./memory.ts";

test("a memory is saved, sharpened, found and forgotten", async () => {
  const { call, store } = await openTools();
  // With 112 characters it fits the limit of 200 but is too long for a title. The line break
  // inside it must survive, while the spaces put around it below are trimmed.
  const claim = `${"Likes tea ".repeat(10)}\nand says so`;
  const saved = await call("memory_save", {
    content: ` ${claim} `,
    type: "gotcha",
    tags: ["Food"],
  });
  expect(saved).toMatchObject({ type: "gotcha", claim, trueAsOf: localDateKey(), tags: ["food"] });
  const { id } = saved;
  // No source was passed to `memory_save`, so it is made from the id of the running task.
  expect(store.get(id)).toMatchObject({ body: claim, data: { provenance: "task task-1" } });
  // The title is cut to 80 characters: 10 for the first words, 67 more and three dots.
  expect(store.get(id)?.title).toMatch(/^Likes tea .{67}\.\.\.$/);

  // An old date and an unknown field are planted here. Changing only the type must keep the date,
  // since the claim wasn't confirmed anew, and must drop the unknown field.
  store.update(id, { data: { ...store.get(id)?.data, trueAsOf: "2020-02-02", extra: 1 } });
  expect(await call("memory_update", { id, type: "user" })).toMatchObject({
    claim,
    trueAsOf: "2020-02-02",
  });
  expect(Object.keys(store.get(id)?.data ?? {})).toEqual([
    "claim",
    "type",
    "trueAsOf",
    "provenance",
  ]);
  // A new claim without a date counts as true from today, so the planted date has to go.
  const updated = await call("memory_update", { id, content: "Prefers coffee" });
  expect(updated).toMatchObject({ title: "Prefers coffee", trueAsOf: localDateKey() });

  const found = {
    id,
    content: "Prefers coffee",
    type: "user",
    trueAsOf: localDateKey(),
    tags: ["food"],
  };
  expect(await call("memory_search", { query: "coffee" })).toEqual({
    memories: [{ id, content: "Prefers coffee", tags: ["food"] }],
  });
  expect((await call("memory_list", { type: "user" })).memories).toMatchObject([found]);
  // The memory was saved as a gotcha, but its type has been changed since.
  expect((await call("memory_list", { type: "gotcha" })).memories).toEqual([]);
  const was = { claim: "Prefers coffee" };
  expect(await call("memory_forget", { id })).toMatchObject({ deleted: id, was });
});

test("a memory can't be reversed by a second one beside it", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("memory_save", { content: "Ben is allergic to nuts" });
  // All words of the first claim are in the second, which only adds "not". The refusal has to name
  // the id, so that the model can rewrite that memory instead.
  expect(await refusal("memory_save", { content: "Ben is not allergic to nuts." })).toContain(id);
  // Without words, it is no version of any other.
  store.create({ type: "memory", title: "👍" });
  // Four of five words are shared, but each claim has a word that the other lacks, so both may
  // stand.
  await call("memory_save", { content: "Ben is allergic to cats" });
});

test("memories of older versions are shown as they will be, then lifted once", async () => {
  const { call, store } = await openTools();
  // It has no data at all, so its claim must come from the body and its date from `updatedAt`.
  // Noon in local time gives the same day in every time zone.
  const old = store.create({
    type: "memory",
    title: "Old",
    body: "Has a dog",
    updatedAt: new Date(2021, 2, 4, 12).toISOString(),
  });
  // This one has a claim already and only carries a retired field.
  const retired = store.create({
    type: "memory",
    title: "T",
    body: "T",
    data: { claim: "T", hook: 1 },
  });
  expect(await call("memory_get", { id: old.id })).toEqual({
    memory: {
      id: old.id,
      claim: "Has a dog",
      type: "user",
      trueAsOf: "2021-03-04",
      provenance: "migrated",
      tags: [],
    },
  });
  // Reading showed the lifted form but must not have stored it.
  expect(store.get(old.id)).toEqual(old);

  expect(migrateMemoryDocs(store)).toBe(2);
  expect(store.get(old.id)).toMatchObject({
    title: "Has a dog",
    data: { claim: "Has a dog", trueAsOf: "2021-03-04" },
  });
  expect(store.get(retired.id)?.data).toEqual({ claim: "T" });
  // The second run finds nothing left to rewrite.
  expect(migrateMemoryDocs(store)).toBe(0);
});

test("what the user writes over a memory on screen is what the assistant reads", async () => {
  const { call, store } = await openTools();
  const { id } = await call("memory_save", { content: "Likes tea" });
  const edit = (patch: object) => {
    const memory = store.get(id);
    if (memory) store.update(id, withEditedClaim(memory, patch, "2030-01-01"));
    return store.get(id);
  };
  const claimed = (claim: string) => ({
    title: claim,
    body: claim,
    data: { claim, trueAsOf: "2030-01-01" },
  });
  // Whichever field differs from the stored memory holds the new claim: first the body, then the
  // title.
  expect(edit({ title: "Likes tea", body: "Likes coffee" })).toMatchObject(claimed("Likes coffee"));
  expect(edit({ title: "Likes water", body: "Likes coffee" })).toMatchObject(
    claimed("Likes water"),
  );
  expect(edit({ tags: ["drinks"] })).toMatchObject(claimed("Likes water"));
});

test("what the user writes down in either field of a new memory is kept, and found by both", async () => {
  const { call, store } = await openTools();
  const write = (title: string, body?: string) =>
    store.create(withNewClaim({ type: "memory", title, ...(body && { body }) }));
  expect(write("Likes tea")).toMatchObject({ title: "Likes tea", body: "Likes tea" });
  // The same text in both fields is one claim, not two lines.
  expect(write("Likes tea", "Likes tea")).toMatchObject({ data: { claim: "Likes tea" } });
  const { id } = write("Likes tea", "No sugar");
  expect((await call("memory_get", { id })).memory).toMatchObject({ claim: "Likes tea\nNo sugar" });

  // Both fields are changed at once: the title replaces the first line of the body, and the second
  // line stays.
  const both = { title: "Likes mint tea", body: "Likes tea\nHoney" };
  expect(store.update(id, withEditedClaim(store.get(id)!, both))).toMatchObject({
    title: "Likes mint tea",
    body: "Likes mint tea\nHoney",
  });
  // The title is edited, yet the change must reach the whole text of 117 characters without losing
  // its end.
  const long = write(`Likes tea ${"and more ".repeat(12)}`.trim());
  const edit = withEditedClaim(long, { title: long.title.replace("tea", "mint") });
  expect(edit.body).toBe(long.body.replace("tea", "mint"));

  // An emptied body falls back to the title. The second round starts with equal fields and must
  // end the same way.
  for (let time = 0; time < 2; time++) {
    const emptied = store.update(id, withEditedClaim(store.get(id)!, { body: "" }));
    expect(emptied).toMatchObject({ body: "Likes mint tea", data: { claim: "Likes mint tea" } });
  }
});

test("a memory needs a short claim, a known kind and a real date", async () => {
  const { call, refusal } = await openTools();
  // Exactly 200 characters are still accepted; the 201 below are not.
  const { id } = await call("memory_save", { content: "x".repeat(200) });
  const refusals: [string, object, string][] = [
    [
      "memory_save",
      { content: " " },
      "a memory needs a claim — the distilled fact to remember, in a sentence or two",
    ],
    [
      "memory_save",
      { content: "x".repeat(201) },
      "claim is 201 characters, over the 200-character limit — shorten it to the durable fact, or split it into separate memories",
    ],
    [
      "memory_save",
      { content: "a", type: "taste" },
      'type must be one of user|gotcha|project|reference, got "taste"',
    ],
    [
      "memory_update",
      { id, trueAsOf: "2024-02-30" },
      'trueAsOf must be an ISO-8601 date (YYYY-MM-DD), got "2024-02-30"',
    ],
    ["memory_get", {}, "memory_get requires an id"],
    ["memory_forget", { id: "gone" }, "no memory with id gone"],
  ];
  for (const [tool, args, message] of refusals)
    expect(await refusal(tool, args)).toContain(message);
  // East of Greenwich this can already be 2 June, so the expected day is computed and not written
  // out.
  const late = "2024-06-01T23:30:00Z";
  expect(normalizeMemoryDate(late)).toBe(localDateKey(timeMs(late)));
});
