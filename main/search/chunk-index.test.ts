/*
 * Runs the passage index against an in-memory SQLite database and checks word search, vector
 * search, filters, expiry and the keyword floor. Texts pass through the chunker into the index and
 * come back as document ids, so splitting, indexing and ranking are tested together. Vectors are
 * written by hand, and they are stored only after ensureVectorTable has made a table for their
 * width. Database and index are new for each test, but a test may open a second index over the
 * same data.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { cpuTimeMs } from "../../tests/stand-ins/cpu-time.ts";
import { openDatabase, type SqlDriver } from "../store/sqlite.ts";
import { chunkDocument } from "./chunker.ts";
import { ChunkIndex, type ChunkIndexOptions } from "./chunk-index.ts";
import type { SourceDocument } from "./types.ts";

let database: SqlDriver;
let index: ChunkIndex;
/**
 * The expiry test moves this on by ten minutes and nothing sets it back, so the tests after it
 * start at 00:10.
 */
let time = Date.parse("2024-01-01T00:00:00Z");

/**
 * Closing does nothing here, because several indexes may share the database and afterEach closes
 * it.
 */
const open = (options: ChunkIndexOptions = {}) =>
  new ChunkIndex({ db: { ...database, close: () => {} }, now: () => time, ...options });

beforeEach(() => {
  database = openDatabase(":memory:");
  index = open();
});
afterEach(() => {
  database.close();
  vi.restoreAllMocks();
});

/**
 * Passages are small and don't overlap, so TWO_PARTS becomes two of them and an edit in one leaves
 * the other's hash alone.
 */
const put = (docId: string, text: string, rest: Partial<SourceDocument> = {}, expiresAt?: string) =>
  index.upsertDoc(
    "docs",
    { docId, title: docId, ...rest },
    chunkDocument({ title: docId, text }, { maxTokens: 20, minTokens: 4, overlapTokens: 0 }),
    { expiresAt },
  );
/**
 * Returns how many vectors were stored, at most 100 per call and 0 once nothing is pending.
 */
const embedAll = (vector = [1, 0]) =>
  index.storeEmbeddings(
    index.pendingEmbedding(100).map(({ id, contentHash }) => ({ id, contentHash, vector })),
  );
/**
 * Gives one id per passage, best first, so a document with two matching passages appears twice.
 */
const found = (query: string, filter = {}) =>
  index.keywordSearch(query, filter, 10).map(({ id }) => index.chunkById(id)?.docId);

const TWO_PARTS = `${"first part here ".repeat(4)}\n\n${"second part there ".repeat(4)}`;

test("words are found in any of their forms, and never read as operators", () => {
  put("a", "walking the dogs");
  put("b", "quiet evening");
  expect(found("dog walks")).toEqual(["a"]);
  expect(found('"evening" OR NEAR(')).toEqual(["b"]);
  expect(found("  ")).toEqual([]);
});

test("a word finds what begins with it too, and a small one doesn't", () => {
  put("a", "Klavierstunde");
  put("b", "Mia übt heute Klavier");
  put("c", "Derby");
  put("d", "Handyvertrag");
  // "der" is too short to find "Derby".
  expect(found("der Klavier")).toEqual(["b", "a"]);
  expect(found("Handy?")).toEqual(["d"]);
  put("e", "치과에 가기");
  put("f", "東京旅行");
  expect([found("치과"), found("東京")]).toEqual([["e"], ["f"]]);
});

test("a name with an apostrophe finds whom it names", () => {
  put("a", "Ben is allergic to penicillin");
  put("b", "Inscrire Lea : école primaire");
  expect([found("Ben's"), found("Ben’s allergies"), found("l'école")]).toEqual([
    ["a"],
    ["a"],
    ["b"],
  ]);
});

test.each([
  { query: "牙医", docs: ["dentist"] },
  { query: "wifi密码", docs: ["network", "bank"] },
  { query: "歯医者の予約", docs: ["歯"] },
  { query: "หมอฟัน", docs: ["thai"] },
  { query: "旅行", docs: ["東京旅行"] },
  { query: "我的护照", docs: [] },
])("$query is looked for inside clauses that have no blanks", ({ query, docs }) => {
  put("dentist", "下周三要去看牙医");
  put("network", "家里的WiFi密码是abc");
  put("bank", "银行卡密码在抽屉里");
  put("歯", "水曜日に歯医者を予約した");
  put("thai", "วันพุธมีนัดหมอฟันตอนบ่าย");
  put("東京旅行", "Shinkansen");
  // A word found inside a clause scores its length: "wifi" 4 and "密码" 2, so network gets 6 and
  // bank 2. A lone "的" scores 1, below the 2 needed when the query has a longer word.
  expect(found(query)).toEqual(docs);
  expect(found(query, { types: ["memory"] })).toEqual([]);
});

test("a Latin word inside such a clause is found", () => {
  const text = "家里的WiFi密码是abc，电话5550123";
  put("network", text);
  put("サーバーIP", "メモ");
  for (const query of ["wifi", "ABC", "5550123"]) expect(found(query)).toEqual(["network"]);
  // "fi" stands inside "WiFi" but begins no indexed word, and a purely Latin query isn't looked
  // for inside clauses.
  expect([found("ip"), found("fi")]).toEqual([["サーバーIP"], []]);
  expect(index.keywordSearch("wifi", {}, 1)[0]?.snippet).toContain(text);
});

test("a word found inside a long clause is shown with what stands around it", () => {
  const text = `${"天气很好".repeat(70)}周三看牙医${"天气很好".repeat(20)}`;
  index.upsertDoc("docs", { docId: "a", title: "" }, chunkDocument({ title: "", text }));
  // 60 characters are kept on each side of where "牙医" begins: 57 and "周三看" before it, the word
  // itself and 58 after it.
  expect(index.keywordSearch("牙医", {}, 1)[0]?.snippet).toMatch(/^… .{57}周三看牙医.{58} …$/);
});

test("a whole letter as a query holds nothing up", () => {
  for (let n = 0; n < 500; n++) put(`${n}`, "dear friend of mine");
  const start = cpuTimeMs();
  // Beyond 64 words the repeated ones are dropped, which leaves "dear" and "friend". Both are in
  // over 50 passages, so longer words beginning with them aren't searched.
  expect(found("dear friend ".repeat(5000))).toHaveLength(10);
  expect(cpuTimeMs() - start).toBeLessThan(2000);
});

test("nor does a pasted export without blanks that has the word in each row", () => {
  put("a", `${'{"name":1},'.repeat(20_000)}{"Zebra":2}`);
  const start = cpuTimeMs();
  expect(found("name")).toEqual(["a"]);
  expect(cpuTimeMs() - start).toBeLessThan(2000);
  expect(index.keywordSearch("zebra", {}, 1)[0]?.snippet).toContain("Zebra");
});

test("an edit costs only the passages it changed", () => {
  expect(index.ensureVectorTable(2, "m")).toBe(true);
  put("a", TWO_PARTS);
  expect(embedAll()).toBe(2);
  expect(put("a", TWO_PARTS)).toBe(false);

  // New tags rewrite both passages but keep their ids and vectors, so nothing is pending.
  expect(put("a", TWO_PARTS, { tags: ["home"] })).toBe(true);
  expect(index.pendingEmbedding(9)).toEqual([]);
  expect(found("home")).toEqual(["a", "a"]);

  put("a", TWO_PARTS.replace("second", "changed"));
  expect(index.pendingEmbedding(9)).toMatchObject([{ seq: 1 }]);
  put("a", "short");
  expect(index.stats()).toEqual({ chunks: 1, embedded: 0, sources: ["docs"] });
  expect(index.vectorSearch([1, 0], {}, 10)).toEqual([]);
});

test("a vector that comes after its text changed is not stored", () => {
  index.ensureVectorTable(2);
  put("a", "old");
  const [late] = index.pendingEmbedding(1);
  put("a", "new");
  // The passage kept its id when its text changed, so only the content hash shows that this vector
  // is late.
  expect(index.storeEmbeddings([{ ...late!, vector: [1, 0] }])).toBe(0);
  expect(index.pendingEmbedding(1)).toHaveLength(1);
});

test("vectors of another model or width are never compared", () => {
  index.ensureVectorTable(2, "m");
  put("a", "text");
  embedAll();
  // A new index reads width and model from the database, so the stored vectors stay usable.
  index = open();
  expect(index.ensureVectorTable(2, "m")).toBe(true);
  expect(index.vectorSearch([1, 0], {}, 1)).toMatchObject([{ distance: 0 }]);

  index.ensureVectorTable(2, "other");
  expect(index.pendingEmbedding(9)).toHaveLength(1);
  embedAll();
  index.ensureVectorTable(3, "other");
  expect(index.vectorSearch([1, 0, 0], {}, 1)).toEqual([]);
});

describe("filters", () => {
  // An empty list admits nothing, while an absent one admits everything. Different fields must all
  // match, but one shared tag is enough.
  const cases = [
    { filter: {}, docs: ["bare", "note"] },
    { filter: { sources: [] }, docs: [] },
    { filter: { types: ["note"], spaces: ["work"] }, docs: ["note"] },
    { filter: { tags: ["home", "x"] }, docs: ["note"] },
    { filter: { tags: ["x"] }, docs: [] },
  ];
  for (const { filter, docs } of cases) {
    test(JSON.stringify(filter), () => {
      put("note", "text", { type: "note", space: "work", tags: ["home"] });
      put("bare", "text");
      expect(found("text", filter).sort()).toEqual(docs);
    });
  }
});

test("a filter finds what it admits, however much else is nearer", () => {
  index.ensureVectorTable(2);
  put("note", "Anna from the choir, who sings alto and lives by the mill", { type: "note" });
  embedAll([0, 1]);
  index.transaction(() => {
    for (let n = 0; n < 100; n++) put(`chat ${n}`, "Anna");
  });
  while (embedAll()) continue;
  const only = { types: ["note"] };
  expect(found("Anna", only)).toEqual(["note"]);
  // The 64 nearest are all chats, so the filter leaves none and a second search covers just the
  // admitted passages.
  const near = index.vectorSearch([1, 0], only, 8);
  expect(near.map(({ id }) => index.chunkById(id)?.docId)).toEqual(["note"]);
  expect(index.vectorSearch([1, 0], {}, 8)).toHaveLength(8);
});

test("what has expired is not found, and goes with the next clean-up", () => {
  put("a", "text", {}, "2024-01-01T00:10:00.000Z");
  put("b", "text");
  // This is the exact moment of expiry, which already counts as expired. Times are compared as
  // text, so they need the toISOString format.
  time += 10 * 60_000;
  expect(found("text")).toEqual(["b"]);
  index.purgeExpired();
  expect(index.listDocIds("docs")).toEqual(["b"]);
});

test("with a floor, a passage that shares only a common word is left out", () => {
  index = open({ keywordFloor: 0.4 });
  put("a", "the basil needs water");
  for (const name of ["b", "c", "d"]) put(name, "the other thing needs time");
  put("e", "nothing here");
  // Of 5 passages 1 has "basil", weight ln 5 = 1.61, and 4 have "needs", ln 1.25 = 0.22. The floor
  // is 0.4 × 1.83 = 0.73, which "needs" alone misses.
  expect(found("basil needs")).toEqual(["a"]);
});

test("with a floor, one telling word of a long question is enough", () => {
  index = open({ keywordFloor: 0.15 });
  for (let n = 0; n < 20; n++) put(`${n}`, n % 4 ? "quiet evening" : "the evening");
  for (const name of ["a", "b"]) put(name, "dentist");
  // Eight words occur nowhere and weigh ln 22 = 3.09 each. The four heaviest make 12.4, so the
  // floor is 1.85: "dentist" passes with ln 11 = 2.40, "the" fails with ln 4.4 = 1.48. Were all
  // ten words counted, "dentist" would fail too.
  expect(found("when is the next appointment of Lea at our dentist")).toEqual(["a", "b"]);
});

test("without the vector extension words still find things", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // The failed load is caught in the constructor, which warns and goes on without vectors.
  index = open({ vectorExtensionPath: "/no/such/library" });
  expect(warn.mock.lastCall?.[0]).toMatch(/^\[search\] sqlite-vec unavailable, keyword-only: /);
  put("a", "text");
  expect(index.ensureVectorTable(2)).toBe(false);
  expect(index.vectorSearch([1, 0], {}, 1)).toEqual([]);
  expect(found("text")).toEqual(["a"]);
});
