/*
 * Exercises the document store against real SQLite databases, in memory except for the last test,
 * which needs a file that outlives a killed process. Each test gets a new store whose clock moves
 * by itself, and writes mostly through the note helper. The checks go through the store's own
 * reads and its change listeners. Where another program or an older file has to be imitated, the
 * tests write SQL past the store to the same database.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { DocumentChange } from "../../shared/documents.ts";
import { openDatabase, type SqlDriver } from "../store/sqlite.ts";
import { DocumentStore } from "./document-store.ts";

let database: SqlDriver;
let store: DocumentStore;
let time: number;

beforeEach(() => {
  time = Date.parse("2024-05-01T08:00:00Z");
  database = openDatabase(":memory:");
  // Each reading of the clock is a second later than the one before, so two writes never share a
  // time and the order by latest edit is certain.
  store = new DocumentStore(database, { now: () => (time += 1000) });
});
afterEach(() => store.close());

const note = (title: string, rest = {}) => store.create({ type: "note", title, ...rest });

test("a new document has the defaults, its tags tidied and its times in UTC", () => {
  const created = note("Plan", {
    tags: [" Work", "work", "HOME"],
    createdAt: "2024-05-01T10:00:00+02:00",
    updatedAt: "some day",
  });
  // Trimming and lower case make the first two tags equal, and the second is then ignored as a
  // duplicate. Tags are read back in alphabetical order.
  expect(created).toMatchObject({ space: "personal", body: "", data: {}, tags: ["home", "work"] });
  expect(created.createdAt).toBe("2024-05-01T08:00:00.000Z");
  // A time that can't be parsed gives way to the clock. The last digit is left open because
  // opening the store reads the clock too.
  expect(created.updatedAt).toMatch(/^2024-05-01T08:00:0\d.000Z$/);
  expect(store.get(created.id)).toEqual(created);
  note("Elsewhere", { space: "work" });
  expect(store.listSpaces()).toEqual(["personal", "work"]);
});

test("every write gives a document another version, whoever wrote and whatever the times say", () => {
  const { id, updatedAt } = note("Plan", { tags: ["a"] });
  const seen = new Set([store.contentVersion(id)]);
  // The old updatedAt is handed back, so the time stays the same and only the stamp can tell the
  // versions apart.
  store.update(id, { body: "new", updatedAt });
  seen.add(store.contentVersion(id));
  store.update(id, { tags: ["b"], updatedAt });
  seen.add(store.contentVersion(id));
  // This write goes past the store. A trigger in the database still gives the document a new
  // stamp.
  database.exec('UPDATE documents SET data_json = \'{"by":"another program"}\'');
  seen.add(store.contentVersion(id));
  expect(seen.size).toBe(4);

  note("Second");
  const listed = [...store.contentVersions()].flat();
  expect(listed).toHaveLength(2);
  expect(listed).toContainEqual({ id, version: store.contentVersion(id) });
  store.delete(id);
  expect([...store.contentVersions()].flat()).toHaveLength(1);

  // This file is from before there were versions.
  database.exec("DELETE FROM document_stamps");
  // Opening a store fills in stamps only if the table has none. One document is left by now, so
  // there is one version.
  expect([...new DocumentStore(database).contentVersions()].flat()).toHaveLength(1);
});

test("a list says with whom it is shared also after a script has written its items", () => {
  const share = { collectionId: "c", people: [] };
  const { id } = store.create({ type: "list", title: "Shopping", data: { items: [], share } });
  const items = [{ text: "Eggs", done: false }];
  // An update replaces the data as a whole. For a list, share is carried over from the old data
  // when the patch doesn't name it.
  expect(store.update(id, { data: { items } }).data).toEqual({ items, share });
});

describe("who hears a timer", () => {
  const data = { ringFor: ["a"], "ringFor:b": true, label: "Tea" };
  // The patch replaces the data, so label is gone in the second case. A field that is named counts
  // even when its value is null, while "ringFor:b", which isn't named, is kept.
  const cases = [
    {
      name: "stays when an edit leaves it out",
      type: "timer",
      edit: { label: "Egg" },
      after: { ...data, label: "Egg" },
    },
    {
      name: "changes when an edit names it",
      type: "alarm",
      edit: { ringFor: null },
      after: { ringFor: null, "ringFor:b": true },
    },
    {
      name: "means nothing on a note",
      type: "note",
      edit: { label: "Egg" },
      after: { label: "Egg" },
    },
  ];
  for (const { name, type, edit, after } of cases) {
    test(name, () => {
      const { id } = store.create({ type, title: "T", data });
      expect(store.update(id, { data: edit }).data).toEqual(after);
    });
  }
});

test("a link finds its document when it comes, follows its renaming, and dangles without it", () => {
  const from = note("A", { body: "See [[Plan]]." });
  expect(store.links(from.id).outgoing).toEqual([{ title: "Plan" }]);

  const plan = note("plan");
  // Titles are compared without regard to case, so "Plan" in the text finds "plan". The answer
  // then shows the title of the document and not the words of the link.
  expect(store.links(from.id).outgoing).toEqual([{ title: "plan", id: plan.id, type: "note" }]);
  expect(store.links(plan.id).incoming).toEqual([{ id: from.id, title: "A", type: "note" }]);

  store.update(plan.id, { title: "Roadmap" });
  // The body of the first note still says Plan. The link holds the id since it was resolved, so it
  // shows the new title.
  expect(store.links(from.id).outgoing[0]?.title).toBe("Roadmap");
  store.delete(plan.id);
  // Deleting the target clears the id but keeps the link, which falls back to the title written in
  // the text.
  expect(store.links(from.id).outgoing).toEqual([{ title: "Plan" }]);
});

describe("search", () => {
  test("wants every word, in title, body or data, and reads no word as an operator", () => {
    const both = note("Shopping", { body: "**Milk** today", data: { items: [{ text: "bread" }] } });
    note("Other", { body: "milk" });
    // One word is in the body and the other in the data, and both count towards the same document.
    // The snippet comes from the body, without its Markdown signs.
    expect(store.search("milk bread")).toMatchObject([{ id: both.id, snippet: "[Milk] today" }]);
    // Both notes contain milk, so a hit here would mean that OR had been read as an operator and
    // not as a word to be found.
    expect(store.search('"milk OR')).toEqual([]);
    expect(store.search("  ")).toEqual([]);
  });

  test("takes the snippet from the data when there is no body", () => {
    note("List", { data: { items: ["oat milk"] } });
    expect(store.search("milk")[0]?.snippet).toBe("oat [milk]");
  });

  test("keeps to types and space, and forgets what was edited away or deleted", () => {
    const todo = store.create({ type: "todo", title: "milk", space: "work" });
    store.create({ type: "todo", title: "milk" });
    const other = note("milk", { space: "work" });
    // Of the three documents, one has the wrong space and one the wrong type, so each filter has
    // something to keep out.
    const found = () =>
      store.search("milk", { types: ["todo"], space: "work" }).map((hit) => hit.id);
    expect(found()).toEqual([todo.id]);
    store.update(todo.id, { title: "tea" });
    expect(found()).toEqual([]);
    store.delete(other.id);
    expect(store.search("milk")).toHaveLength(1);
  });

  test("works on a file whose full-text rows have numbers of their own", () => {
    const first = note("first");
    const second = note("second");
    // The documents have rowids 1 and 2, but their full-text rows now have 2 and 9. Row 2
    // therefore belongs to the other document.
    database.exec(`
      DELETE FROM documents_fts;
      INSERT INTO documents_fts (rowid, doc_id, title) VALUES (2, '${first.id}', 'first'), (9, '${second.id}', 'second');
    `);
    // No row has both rowid 2 and this id, so the old one is removed by id. Rowid 2 is taken by
    // the first note, and the new row gets another number.
    store.update(second.id, { title: "changed" });
    store.update(first.id, { title: "moved" });
    expect(store.search("first")).toEqual([]);
    expect(store.search("second")).toEqual([]);
    expect(store.search("changed")).toHaveLength(1);
    expect(store.search("moved")).toHaveLength(1);
  });
});

test("a list comes latest edit first and can be narrowed", () => {
  const old = note("Plan", { tags: ["Work"] });
  const recent = note("plan");
  expect(store.list({ type: "note" }).map(({ id }) => id)).toEqual([recent.id, old.id]);
  expect(store.list({ title: "PLAN", limit: 1 })).toHaveLength(1);
  expect(store.list({ tag: "work" })).toEqual([old]);
  // Tags are stored in lower case and the query isn't adjusted, so callers must ask in lower case.
  expect(store.list({ tag: "Work" })).toEqual([]);
});

test("asks whether others' data is there without reading it", () => {
  const add = (data: Record<string, unknown>) =>
    store.create({ type: "calendar-event", title: "", data });
  const others = () => store.hasDataOutside(["calendar-event"], "accountId", ["a"]);
  add({ accountId: "a" });
  // An empty account and a missing one both count as no data, so neither makes the answer true.
  add({ accountId: "" });
  add({});
  expect(others()).toBe(false);
  add({ accountId: "b" });
  expect(others()).toBe(true);

  // Callers then look for themselves.
  store.close();
  // Both stored accounts are in the list, so a working query would answer false. The true comes
  // from the caught error of the closed database.
  expect(store.hasDataOutside(["calendar-event"], "accountId", ["a", "b"])).toBe(true);
});

describe("the change feed", () => {
  let heard: DocumentChange[];
  beforeEach(() => {
    heard = [];
    // This listener is registered first and throws on each change, so the tests below also show
    // that the next one still hears of it.
    store.onChange(() => {
      throw new Error("a bad listener");
    });
    store.onChange((change) => heard.push(change));
  });

  test("tells of each write before it returns, whatever another listener does", () => {
    const { id } = note("A");
    // An empty patch is still a write and is announced.
    store.update(id, {});
    store.delete(id);
    expect(heard.map((change) => change.kind)).toEqual(["create", "update", "delete"]);
  });

  test("is silent when nothing was written", () => {
    expect(() => store.update("none", { title: "x" })).toThrow("document not found: none");
    expect(store.delete("none")).toBe(false);
    const { id } = note("A");
    // The id is taken, so the insert fails after the space was already created. The rollback
    // removes the space, and the change is never announced.
    expect(() => note("Again", { id, space: "new" })).toThrow();
    expect(store.listSpaces()).toEqual(["personal"]);
    expect(heard).toHaveLength(1);
  });

  test("tells of writes that belong together after all of them, or not at all", () => {
    store.transaction(() => {
      note("A");
      note("B");
      expect(heard).toEqual([]);
    });
    expect(heard).toHaveLength(2);
    const failing = () =>
      store.transaction(() => {
        note("C");
        throw new Error("no");
      });
    expect(failing).toThrow("no");
    // What failed does not come along with the next good write either.
    const { id } = note("D");
    // The first two changes are those of A and B. The change of C was dropped from the queue when
    // its transaction failed.
    expect(heard.slice(2)).toEqual([{ id, docType: "note", kind: "create", origin: "device" }]);
    expect(store.list()).toHaveLength(3);
  });

  test("tells what sync brings from what is done here, also in answer to it", () => {
    // The origin is set back before listeners are told, so what they write counts as done on this
    // device even when sync caused it.
    store.onChange(({ docType }) => {
      if (docType === "note") store.create({ type: "todo", title: "Read it" });
    });
    store.transaction(() => note("From elsewhere"), "sync");
    expect(heard.map(({ docType, origin }) => [docType, origin])).toEqual([
      ["note", "sync"],
      ["todo", "device"],
    ]);
  });

  test("lets a listener write", () => {
    store.onChange(({ kind }) => {
      // Answers only a delete. If it answered a create, its own note would call it again without
      // end.
      if (kind === "delete") note("Successor");
    });
    store.delete(note("A").id);
    expect(heard.map((change) => change.kind)).toEqual(["create", "delete", "create"]);
    expect(store.list()[0]?.title).toBe("Successor");
  });
});

test("a killed process leaves every finished write, and none by half", async () => {
  const folder = mkdtempSync(join(tmpdir(), "documents-"));
  try {
    const path = join(folder, "documents.db");
    const writer = `
      import { DocumentStore } from ${JSON.stringify(import.meta.resolve("./document-store.ts"))};
      const store = new DocumentStore(${JSON.stringify(path)});
      for (let n = 0; ; n++) {
        store.create({ type: "note", title: "n" + n, body: "word [[n1]]", tags: ["a", "b"] });
        process.stdout.write(n + "\\n");
      }`;
    // The writer needs a process of its own, since SIGKILL gives it no chance to finish or close
    // anything.
    const child = spawn(process.execPath, ["--no-warnings", "--input-type=module", "-e", writer]);
    let output = "";
    for await (const chunk of child.stdout) {
      output += String(chunk);
      // Every number takes its digits and a line break, so 2000 characters mean more than 500
      // finished writes.
      if (output.length > 2000) child.kill("SIGKILL");
    }
    // Counts only numbers whose line break has arrived: "0\n1\n2" gives 2.
    const finished = output.slice(0, output.lastIndexOf("\n")).split("\n").length;

    const left = new DocumentStore(path);
    const documents = left.list();
    // There may be more documents than numbers, because the process can die after a commit and
    // before its number is read.
    expect(documents.length).toBeGreaterThanOrEqual(finished);
    // The limit lifts the default of 20 hits, so that a document without its full-text row would
    // show up as a difference.
    expect(left.search("word", { limit: 1e6 })).toHaveLength(documents.length);
    for (const { id, tags } of documents) {
      expect(tags).toEqual(["a", "b"]);
      // This holds for the first two notes as well: n0 was written before n1 existed and n1 names
      // itself, but a link without a target is also listed.
      expect(left.links(id).outgoing).toHaveLength(1);
    }
    left.close();
  } finally {
    rmSync(folder, { recursive: true });
  }
});
