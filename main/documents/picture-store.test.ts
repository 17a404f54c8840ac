/*
 * Checks that pictures are stored apart from note bodies, by counting the letters that a store
 * passes to its write statements. The store under test works through a counting driver. A second
 * store opened on the plain `database` remembers no pictures, so it shows what the tables hold.
 * Opening it also deletes pictures that no note uses, so its place in a test matters.
 */
import { randomBytes } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openDatabase, queriesWith, type SqlDriver, type SqlValue } from "../store/sqlite.ts";
import { DocumentStore } from "./document-store.ts";

const LETTERS = "iVBORw0K".repeat(10_000);
const noteWith = (words: string, letters = LETTERS) =>
  `é ${words}\n\n![](data:image/png;base64,${letters}) 😀 ![](data:image/png;base64,${letters}=)`;

let database: SqlDriver;
let store: DocumentStore;
/** How many letters went into the database. */
let written: number;

beforeEach(() => {
  written = 0;
  const lengthOf = (value: SqlValue) => (typeof value === "string" ? value.length : 0);
  database = openDatabase(":memory:");
  const prepare: SqlDriver["prepare"] = (sql) => {
    const statement = database.prepare(sql);
    return {
      run(...values) {
        for (const value of values) written += lengthOf(value);
        return statement.run(...values);
      },
      get: (...values) => statement.get(...values),
      all: (...values) => statement.all(...values),
      iterate: (...values) => statement.iterate(...values),
    };
  };
  // The overrides go on a derived object, so `database` itself stays uncounted.
  const driver = Object.create(database) as SqlDriver;
  store = new DocumentStore(Object.assign(driver, queriesWith(prepare), { prepare }));
});
afterEach(() => database.close());

const kept = () => database.prepare("SELECT id FROM pictures").all().length;

test("a word typed beside pictures writes that word, and not the pictures again", () => {
  const { id } = store.create({ type: "note", title: "Trip", body: noteWith("a") });
  written = 0;
  expect(store.update(id, { body: noteWith("a b") }).body).toBe(noteWith("a b"));
  expect(store.update(id, { title: "Journey" }).body).toBe(noteWith("a b"));
  // One picture has 80,000 letters, so writing even one again would exceed this.
  expect(written).toBeLessThan(2000);
  expect(new DocumentStore(database).get(id)?.body).toBe(noteWith("a b"));
});

test("a large picture is written in parts, ahead of its note, and read whole", async () => {
  const body = noteWith("a", randomBytes(1_000_000).toString("base64").replace(/=+$/, ""));
  let turns = 0;
  const others = setInterval(() => turns++, 0);
  await store.keepPictures(body);
  clearInterval(others);
  // The timer can only fire if `keepPictures` gives way between parts.
  expect(turns).toBeGreaterThan(1);
  written = 0;
  const { id } = store.create({ type: "note", title: "Trip", body });
  expect(written).toBeLessThan(2000);
  expect(new DocumentStore(database).get(id)?.body).toBe(body);
});

test("a picture is kept for as long as a note has it", () => {
  const { id } = store.create({ type: "note", title: "Trip", body: noteWith("a") });
  const failing = () =>
    store.transaction(() => {
      // The rollback removes the new rows, but the store still remembers these pictures. It must
      // look in the table before it skips writing them.
      store.update(id, { body: noteWith("a", `${LETTERS}new`) });
      throw new Error("full");
    });
  expect(failing).toThrow("full");
  // The picture was known before, and is missing in the file all the same.
  store.update(id, { body: noteWith("b", `${LETTERS}new`) });
  expect(new DocumentStore(database).get(id)?.body).toBe(noteWith("b", `${LETTERS}new`));
  // Four were stored, and opening the second store removed the two that the note no longer has.
  expect(kept()).toBe(2);

  store.delete(id);
  // That cleanup also deleted the rows of these pictures while the first store still remembers
  // them, so they must be written anew.
  const again = store.create({ id, type: "note", title: "Trip", body: noteWith("back") });
  expect(new DocumentStore(database).get(id)).toEqual(again);
  store.delete(id);
  new DocumentStore(database);
  expect(kept()).toBe(0);
});
