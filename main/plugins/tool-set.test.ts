/*
 * Checks how a tool finds the document that a call means and how it reads dates. The tests on
 * finding each open their own store in memory, so no document of one can be found by another. They
 * look at the wording of refusals as closely as at the hits, because a model reads that text to
 * correct its next call.
 */
import { expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { parseIsoDate, parseIsoInstant, resolveDoc, summarize } from "../tools/define-plugin.ts";

test("a document is found by id, else by its title, and the refusal says what would help", () => {
  const store = new DocumentStore(":memory:");
  // A list with the same title shows that only documents of the wanted type are found.
  const list = store.create({ type: "list", title: "Plan" });
  const first = store.create({ type: "note", title: "Plan", updatedAt: "2024-01-02" });
  const find = (reference: object) => resolveDoc(store, "note", reference, "note").id;

  expect(find({ id: first.id })).toBe(first.id);
  // The id belongs to a list, so the title decides, and its case does not matter.
  expect(find({ id: list.id, title: "plan" })).toBe(first.id);
  expect(() => find({ id: list.id })).toThrow(`no note with id ${list.id}`);
  expect(() => find({})).toThrow("provide id or title of the note");
  expect(() => find({ title: "x" })).toThrow('no note titled "x"');

  // This title differs only in case, so "Plan" now means two notes and neither is picked.
  const second = store.create({ type: "note", title: "plan", updatedAt: "2024-01-01" });
  expect(() => find({ title: "Plan" })).toThrow(
    `multiple notes titled "Plan" — use an id: "Plan" (id ${first.id}), "plan" (id ${second.id})`,
  );
  expect(summarize(first, { title: "T" })).toMatchObject({ id: first.id, title: "T" });
});

test("a title that is not quite right is answered with the closest ones, current ones first", () => {
  const store = new DocumentStore(":memory:");
  const add = (title: string, status = "open") =>
    store.create({ type: "todo", title, data: { status, due: "2026-12-30" } }).id;
  const isOpen = (todo: Document) => todo.data.status === "open";
  const find = (reference: object) => resolveDoc(store, "todo", reference, "todo", isOpen).id;
  expect(() => find({ title: "Bins" })).toThrow('no todo titled "Bins". There is none.');

  const call = add("Call Dr. Weber about the blood test results");
  const garden = add("Gartenstühle streichen");
  add("Call the plumber", "done");
  // The first title is cut short; the second has a word too many and lacks the umlaut. Both are
  // only suggested, not taken.
  const cases = [
    { title: "Call Dr. Weber", closest: `"Call Dr. Weber about the blood test results"`, id: call },
    { title: "die Gartenstuhle", closest: '"Gartenstühle streichen"', id: garden },
  ];
  for (const { title, closest, id } of cases) {
    expect(() => find({ title })).toThrow(
      `Closest: ${closest} (Wed 2026-12-30, id ${id}). Use its id`,
    );
  }
  expect(find({ title: "call weber", part: true })).toBe(call);
  expect(() => find({ title: "die Gartenstuhle", part: true })).toThrow("Closest");
  expect(find({ title: "Garten", part: true })).toBe(garden);
  expect(() => find({ title: "Str", part: true })).toThrow("Closest");
  // With a second open to-do that fits "Call Weber", the partial title no longer points to one
  // document.
  add("Call Weber's office");
  expect(() => find({ title: "Call Weber", part: true })).toThrow("Closest");
  expect(() => find({ title: "Taxes" })).toThrow(/There is: .*Gartenst/);
  expect(find({ id: `docs:${call}` })).toBe(call);
});

test("times of a call are kept as days or made instants", () => {
  expect(parseIsoDate("2024-05-01", "due")).toBe("2024-05-01");
  // The day starts at local midnight, which can still be 30 April in UTC, so the pattern leaves
  // month and day open.
  expect(parseIsoInstant("2024-05-01", "due")).toMatch(/^2024-0\d-\d\dT.*Z$/);
  expect(() => parseIsoDate("2024-02-30", "due")).toThrow(
    'due must be an ISO-8601 date/datetime, got "2024-02-30"',
  );
});
