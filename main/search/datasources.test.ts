/*
 * Reads documents and conversations through their datasources and checks the text that the search
 * would index. Both tests write to a store in memory and read back by id, so they cover the way
 * from stored data to text, title and version.
 */
import { expect, test } from "vitest";
import { SqliteTaskStore } from "../agent/task-store.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { documentStoreDatasource, transcriptDatasource } from "./datasources.ts";

test("a document is read with the values of its data, or at least its title", async () => {
  const store = new DocumentStore(":memory:");
  const source = documentStoreDatasource(store);
  const read = async (input: object) =>
    source.readDoc(store.create({ type: "note", title: "T", ...input }).id);
  // Nested values are listed without their keys, and null leaves no trace.
  expect(await read({ body: "b", data: { a: [1, { b: true }], c: null } })).toMatchObject({
    text: "b\n\n1 true",
    type: "note",
    space: "personal",
  });
  // A blank body and data that only places the document in a list leave no text, so the title
  // stands in.
  expect((await read({ body: " ", data: { sortKey: "a0", parentId: "f" } }))?.text).toBe("T");
  const days = { start: "2026-12-28", end: "2026-12-31", allDay: true };
  // The stored end is the day after the last one, so the 31st is read as the 30th.
  expect((await read({ type: "event", data: days }))?.text).toBe("Mon 2026-12-28 2026-12-30");
  const recur = { freq: "weekly", weekdays: [6], anchor: "2026-12-26" };
  expect((await read({ type: "todo", data: { recur, seriesIndex: 0 } }))?.text).toBe(
    "Weekly on Sat",
  );
  expect(await source.readDoc("none")).toBeUndefined();
});

test("a conversation is read as its speakers' words, without the system prompt", async () => {
  const store = new SqliteTaskStore(":memory:");
  const source = transcriptDatasource(store);
  const changed: string[] = [];
  source.subscribe((change) => changed.push(change.docId));

  store.createTask("12345678-9", "{}");
  store.appendMessage("12345678-9", { role: "system", content: "be nice" });
  // A conversation with nothing but a system message has no text and counts as unreadable.
  expect(await source.readDoc("12345678-9")).toBeUndefined();

  const call = {
    id: "c",
    type: "function" as const,
    function: { name: "look", arguments: '{"a":1}' },
  };
  store.appendMessage("12345678-9", { role: "assistant", content: "Wait", tool_calls: [call] });
  // No user has spoken yet, so the title is made from the first eight characters of the id.
  expect((await source.readDoc("12345678-9"))?.title).toBe("Conversation 12345678");
  store.appendMessage("12345678-9", { role: "tool", content: "found", tool_call_id: "c" });
  store.appendMessage("12345678-9", { role: "user", content: `${"x ".repeat(40)}end` });
  const read = await source.readDoc("12345678-9");
  // The user's 83 characters exceed the 80 allowed for a title and are shortened. Neither the
  // tool's result nor the arguments of the call appear in the text.
  expect(read).toEqual({
    docId: "12345678-9",
    title: `${"x ".repeat(38)}x…`,
    text: `Assistant: Wait\n\nUser: ${"x ".repeat(40)}end`,
    type: "conversation",
    version: expect.any(String),
  });
  const versions = () => [...source.listVersions()].flat();
  // Listing and reading must give the same version for an unchanged conversation.
  expect(versions()).toEqual([{ docId: "12345678-9", version: read?.version }]);
  store.appendMessage("12345678-9", { role: "user", content: "more" });
  expect(versions()[0]?.version).not.toBe(read?.version);
  // Five messages were appended, and each is announced once.
  expect(changed).toHaveLength(5);
});
