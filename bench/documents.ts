// Measures the document store with 100,000 documents, compared with hand-written prepared
// statements for the same rows in a separate file.
// npm run bench -- documents

import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { DocumentStore } from "../main/documents/document-store.ts";
import { openDatabase, type SqlDriver } from "../main/store/sqlite.ts";
import { aText, aWord, type Measured } from "./measure.ts";

/**
 * Fills two databases with the same documents and then runs each operation in turn with
 * hand-written statements and with the store. The order of the measurements matters: "create" adds
 * its rows to both databases first, so the later ones run on slightly more than 100,000 documents.
 * The ids used for reading come from the first filling alone. Everything here is synchronous,
 * which is why the file has its own compare.
 */
const DOCUMENTS = 100_000;

export default async function measureDocuments(folder: string): Promise<Measured[]> {
  const store = new DocumentStore(join(folder, "store.db"));
  const byHand = openByHand(join(folder, "by-hand.db"));
  try {
    const ids: string[] = [];
    // Both databases get the very same object, so an id collected here can be read from either.
    const fill = (from: number, to: number) => {
      for (let number = from; number < to; number++) {
        const document = aDocument(number);
        ids.push(document.id);
        store.create(document);
        byHand.create(document);
      }
    };
    // One commit for 1000 documents on each side. With synchronous = FULL, committing each
    // document alone would make the filling wait for the disk 100,000 times.
    for (let from = 0; from < DOCUMENTS; from += 1000) {
      store.transaction(() => byHand.database.transaction(() => fill(from, from + 1000)));
    }

    let next = DOCUMENTS;
    // Built ahead, so that making ids and texts isn't timed. The numbers go on from 100,000, so no
    // title occurs twice.
    const created = Array.from({ length: 6000 }, () => aDocument(next++));
    // Jumps through the ids instead of reading neighbours: rounds 0, 1 and 13 take positions 0,
    // 7919 and 2947. As 7919 and 100,000 share no factor, no id repeats within the 20,000 rounds.
    const anId = (round: number) => ids[(round * 7919) % ids.length] ?? "";
    const aQuery = (round: number) => `${aWord(round)} number${round * 31}`;
    // Each text ends with its own number, so round 3 looks for "number93", which stands in the
    // body of document 93 alone.
    const rare = (round: number) => `number${round * 31}`;
    return [
      compare("create", 3000, {
        floor: (round) => byHand.create(created[round]!),
        work: (round) => store.create(created[round]!),
      }),
      compare("read", 20_000, {
        floor: (round) => byHand.get(anId(round)),
        work: (round) => store.get(anId(round)),
      }),
      compare("list by title", 5000, {
        floor: (round) => byHand.listTitled(`Note ${round}`),
        work: (round) => store.list({ type: "note", title: `Note ${round}` }),
      }),
      compare("list one type's latest 100", 20, {
        floor: () => byHand.listLatest("note", 100),
        work: () => store.list({ type: "note", limit: 100 }),
      }),
      compare("search for a rare word", 2000, {
        // The double quotes make the word a string in the FTS5 query syntax.
        floor: (round) => byHand.search(`"${rare(round)}"`),
        work: (round) => store.search(rare(round)),
      }),
      compare("search for a common word too", 100, {
        // FTS5 joins two strings side by side with an implicit AND, so a row has to contain both.
        floor: (round) => byHand.search(`"${aWord(round)}" "number${round * 31}"`),
        work: (round) => store.search(aQuery(round)),
      }),
    ];
  } finally {
    store.close();
    byHand.database.close();
  }
}

/**
 * Returns means, not medians, so a few slow rounds count in the result. `between` ends the floor's
 * time and starts the work's. Nothing is awaited, so both functions must finish their work before
 * they return.
 */
function compare(
  name: string,
  rounds: number,
  { floor, work }: { floor: (round: number) => unknown; work: (round: number) => unknown },
): Measured {
  // Measured alternately, so that other work on the machine affects both.
  let floorMs = 0;
  let ms = 0;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    floor(round);
    const between = performance.now();
    work(round);
    floorMs += between - start;
    ms += performance.now() - between;
  }
  const per = `of ${DOCUMENTS.toLocaleString("en")} documents`;
  return { name: `${name}, ${per}`, floorMs: floorMs / rounds, ms: ms / rounds, aim: 1.5 };
}

/**
 * Documents 0, 100, 200 and so on are jobs, which leaves 99 of 100 as notes. The id is random, so
 * two calls with the same number give different documents.
 */
function aDocument(number: number) {
  return {
    id: randomUUID(),
    type: number % 100 === 0 ? "job" : "note",
    title: `Note ${number}`,
    // Every fourth document contains markup, so it has to be parsed.
    body: `${aText(number)}${number % 4 ? "" : " **and** [[Note 1]]"}`,
    data: { parentId: `folder-${number % 50}`, sortKey: "a0" },
    tags: [aWord(number), aWord(number + 1)],
  };
}

/**
 * Prepares each statement once and returns functions that only run them, with the parsing that a
 * caller needs to get data and tags as values.
 */
function openByHand(path: string) {
  const database: SqlDriver = openDatabase(path);
  database.exec(`
    -- A commit is to last as long as the store's.
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = FULL;
    CREATE TABLE documents (id TEXT PRIMARY KEY, space TEXT, type TEXT, title TEXT, body TEXT,
      data_json TEXT, created_at TEXT, updated_at TEXT);
    CREATE INDEX by_type ON documents(type, updated_at DESC, id);
    CREATE INDEX by_title ON documents(title COLLATE NOCASE);
    CREATE TABLE tags (document_id TEXT, tag TEXT, PRIMARY KEY (document_id, tag));
    CREATE INDEX by_tag ON tags(tag);
    CREATE VIRTUAL TABLE fts USING fts5(doc_id UNINDEXED, space UNINDEXED, type UNINDEXED, title, body_text, data_text);
  `);
  const insert = database.prepare("INSERT INTO documents VALUES (?, 'personal', ?, ?, ?, ?, ?, ?)");
  const insertTag = database.prepare("INSERT INTO tags VALUES (?, ?)");
  const insertText = database.prepare("INSERT INTO fts VALUES (?, 'personal', ?, ?, ?, ?)");
  // Fetches the tags as one JSON array within the same query. A document without tags gets "[]",
  // which withTags can still parse.
  const columns = `*, (SELECT json_group_array(tag ORDER BY tag) FROM tags WHERE document_id = id) AS tags`;
  const get = database.prepare(`SELECT ${columns} FROM documents WHERE id = ?`);
  const titled = database.prepare(
    `SELECT ${columns} FROM documents WHERE title = ? COLLATE NOCASE ORDER BY updated_at DESC, id`,
  );
  // The index by_type has the same order as this query, so SQLite can stop after the limit without
  // sorting all rows of the type.
  const latest = database.prepare(
    `SELECT ${columns} FROM documents WHERE type = ? ORDER BY updated_at DESC, id LIMIT ?`,
  );
  // Column 4, counted from 0, is body_text, so the excerpt comes from the body, with at most 12
  // tokens. Ordering by rank puts the best matches first.
  const search = database.prepare(
    `SELECT doc_id, space, type, title, snippet(fts, 4, '[', ']', ' … ', 12) FROM fts
     WHERE fts MATCH ? ORDER BY rank LIMIT 20`,
  );

  // Needs an existing row: get() with an unknown id would pass undefined and throw here.
  const withTags = (row: unknown) => {
    const document = row as { data_json: string; tags: string };
    return {
      ...document,
      data: JSON.parse(document.data_json) as unknown,
      tags: JSON.parse(document.tags) as string[],
    };
  };
  return {
    database,
    create({ id, type, title, body, data, tags }: ReturnType<typeof aDocument>) {
      const now = new Date().toISOString();
      // One transaction keeps the row, its tags and its search text together and costs a single
      // commit.
      database.transaction(() => {
        insert.run(id, type, title, body, JSON.stringify(data), now, now);
        for (const tag of tags) insertTag.run(id, tag);
        // Only the values become searchable, not their keys: "folder-7 a0" for document 7.
        insertText.run(id, type, title, body, Object.values(data).join(" "));
      });
    },
    get: (id: string) => withTags(get.get(id)),
    listTitled: (title: string) => titled.all(title).map(withTags),
    listLatest: (type: string, limit: number) => latest.all(type, limit).map(withTags),
    search: (match: string) => search.all(match),
  };
}
