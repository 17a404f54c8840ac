// Stores everything that can be searched, cut into passages, with a full-text index and, if the
// vector extension loads, their embeddings. All of it can be made again from the sources.

import * as sqliteVec from "sqlite-vec";
import { type Clock, systemClock } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";
import {
  openDatabase,
  quoteFullText,
  type Sql,
  type SqlDriver,
  type SqlValue,
} from "../store/sqlite.ts";
import type { Chunk } from "./chunker.ts";
import type { SearchFilter, SourceDocument } from "./types.ts";

/** A passage found by words needs this share of the query's weight. 0 accepts all. */
const KEYWORD_FLOOR = 0;

const MAX_WORDS = 64;
/**
 * A word with four letters also finds longer ones that begin with it. Shorter words begin too many
 * others: "the", "con", "der". Two Korean or Chinese characters are enough: "치과".
 */
const TELLING_BEGINNING = /(\p{L}{4}|[\p{sc=Hangul}\p{sc=Han}]{2})[^\p{L}\p{N}]*$/u;
/** The full-text index takes a whole clause in these scripts for one word. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u;
/** Where a Latin word or a number begins or ends in such a clause: "的WiFi密码", "サーバーIP". */
const SCRIPT_BORDER = new RegExp(
  `(?<=${UNSPACED.source}|ー)(?=[\\p{sc=Latin}\\p{Nd}])|(?<=[\\p{sc=Latin}\\p{Nd}])(?=${UNSPACED.source})`,
  "gu",
);
/** Separates words for the full-text index. It isn't part of the text, as a space would be. */
const INVISIBLE_SEPARATOR = "\u2063";
const MAX_UNSPACED_WORDS = 8;
/** How many characters the excerpt shows on each side of a word. */
const SNIPPET_CHARS = 60;
/** Only text without spaces makes longer passages, and their excerpts take far too long. */
const SNIPPET_MAX_TOKENS = 1000;
/** Only the rarest words of a question count for its weight. */
const MAX_WEIGHED = 4;
const COMMON_WORD_PASSAGES = 50;
/** The vector table returns no more at once. */
const MAX_NEIGHBOURS = 4096;

export interface ChunkIndexOptions {
  /** The index is in memory when this is absent. */
  db?: SqlDriver;
  now?: Clock;
  keywordFloor?: number;
  vectorExtensionPath?: string;
}

export interface ChunkRecord extends Chunk {
  /** Never used again, so a leftover vector can't belong to another passage. */
  id: number;
  source: string;
  docId: string;
  title: string;
  space: string | null;
  type: string | null;
  tags: string[];
  uri: string | null;
  /** The hash of the text that the stored vector was made from. */
  embeddedHash: string | null;
  expiresAt: string | null;
}

export interface UpsertOptions {
  expiresAt?: string;
  /** Documents with the same fingerprint are skipped. */
  fingerprint?: string;
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS chunks (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    source TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    seq INTEGER NOT NULL,
    title TEXT NOT NULL DEFAULT '',
    text TEXT NOT NULL,
    space TEXT,
    type TEXT,
    tags TEXT NOT NULL DEFAULT '[]',
    uri TEXT,
    token_count INTEGER NOT NULL,
    content_hash TEXT NOT NULL,
    embedded_hash TEXT,
    expires_at TEXT,
    updated_at TEXT NOT NULL,
    UNIQUE (source, doc_id, seq)
  );
  CREATE INDEX IF NOT EXISTS chunks_by_doc ON chunks(source, doc_id);
  CREATE INDEX IF NOT EXISTS chunks_expiring ON chunks(expires_at) WHERE expires_at IS NOT NULL;
  CREATE INDEX IF NOT EXISTS chunks_to_embed ON chunks(id)
    WHERE embedded_hash IS NULL OR embedded_hash <> content_hash;
  CREATE VIRTUAL TABLE IF NOT EXISTS chunks_fts
    USING fts5(title, text, tags, tokenize = 'porter unicode61');
  CREATE TABLE IF NOT EXISTS search_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS indexed_docs (
    source TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    fingerprint TEXT NOT NULL,
    PRIMARY KEY (source, doc_id)
  ) WITHOUT ROWID;
`;

const RECORD = `id, source, doc_id AS docId, seq, title, text, space, type, tags, uri,
  token_count AS tokenCount, content_hash AS contentHash, embedded_hash AS embeddedHash,
  expires_at AS expiresAt`;

type StoredRecord = Omit<ChunkRecord, "tags"> & { tags: string };
type KeywordHit = { id: number; snippet: string };
type VectorHit = { id: number; distance: number };

export class ChunkIndex {
  readonly #database: SqlDriver;
  readonly #now: Clock;
  readonly #keywordFloor: number;
  readonly #hasVectors: boolean;
  #dimensions: number | null = null;

  constructor(options: ChunkIndexOptions = {}) {
    this.#now = options.now ?? systemClock;
    this.#keywordFloor = options.keywordFloor ?? KEYWORD_FLOOR;
    this.#database = options.db ?? openDatabase(":memory:");
    try {
      this.#database.exec(SCHEMA);
      this.#hasVectors = this.#loadVectorExtension(options.vectorExtensionPath);
      const width = Number(this.#meta("vec_dimensions"));
      if (this.#hasVectors && width > 0) {
        this.#createVectorTable(width);
        this.#dimensions = width;
      }
    } catch (error) {
      // The file has to be closed before a new one can replace it.
      this.#database.close();
      throw error;
    }
  }

  get canHoldVectors(): boolean {
    return this.#hasVectors;
  }

  get vectorReady(): boolean {
    return this.#hasVectors && this.#dimensions !== null;
  }

  get dimensions(): number | null {
    return this.#dimensions;
  }

  /** Each transaction takes as long as writing several documents. */
  transaction<T>(work: () => T): T {
    return this.#database.transaction(work);
  }

  /** Returns whether anything has changed. A passage with the same text keeps its vector. */
  upsertDoc(
    source: string,
    document: Omit<SourceDocument, "text">,
    chunks: Chunk[],
    options: UpsertOptions = {},
  ): boolean {
    const { docId, title, tags = [] } = document;
    const { fingerprint } = options;
    const described = {
      title,
      space: document.space ?? null,
      type: document.type ?? null,
      tags: JSON.stringify(tags),
      uri: document.uri ?? null,
      expiresAt: options.expiresAt ?? null,
    };
    const fields = Object.keys(described) as (keyof typeof described)[];

    return this.#database.transaction(() => {
      const old = new Map(this.#storedChunks(source, docId).map((record) => [record.seq, record]));
      const updatedAt = this.#stamp();
      let changed = false;
      for (const chunk of chunks) {
        const known = old.get(chunk.seq);
        old.delete(chunk.seq);
        const sameText = known?.contentHash === chunk.contentHash;
        if (sameText && fields.every((field) => known[field] === described[field])) continue;

        changed = true;
        if (known) this.#run`DELETE FROM chunks_fts WHERE rowid = ${known.id}`;
        if (known && !sameText) this.#removeVector(known.id);
        const { lastInsertRowid: id } = this.#run(
          `INSERT OR REPLACE INTO chunks (id, source, doc_id, seq, title, space, type, tags, uri,
             expires_at, text, token_count, content_hash, embedded_hash, updated_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
          known?.id ?? null,
          source,
          docId,
          chunk.seq,
          ...Object.values(described),
          chunk.text,
          chunk.tokenCount,
          chunk.contentHash,
          sameText ? known.embeddedHash : null,
          updatedAt,
        );
        this.#indexWords(id, title, chunk.text, tags.join(" "));
      }

      for (const { id } of old.values()) this.#removeChunk(id);
      if (fingerprint !== undefined) {
        this.#run`INSERT OR REPLACE INTO indexed_docs (source, doc_id, fingerprint)
          VALUES (${source}, ${docId}, ${fingerprint})`;
      }
      return changed || old.size > 0;
    });
  }

  removeDoc(source: string, docId: string): void {
    this.#database.transaction(() => {
      this.#removeWhere("source = ? AND doc_id = ?", source, docId);
      this.#run`DELETE FROM indexed_docs WHERE source = ${source} AND doc_id = ${docId}`;
    });
  }

  purgeExpired(): void {
    const now = this.#stamp();
    const isExpired = "SELECT 1 FROM chunks WHERE expires_at <= ? LIMIT 1";
    if (!this.#database.get(isExpired, now)) return;
    this.#database.transaction(() => this.#removeWhere("expires_at <= ?", now));
  }

  listDocIds(source: string): string[] {
    return this.#database.column`SELECT DISTINCT doc_id FROM chunks WHERE source = ${source}`;
  }

  fingerprints(source: string): Map<string, string> {
    const rows = this.#database.all<{ docId: string; fingerprint: string }>`
      SELECT doc_id AS docId, fingerprint FROM indexed_docs WHERE source = ${source}`;
    return new Map(rows.map((row) => [row.docId, row.fingerprint]));
  }

  pendingEmbedding(limit: number): ChunkRecord[] {
    const rows = this.#database.all<StoredRecord>(
      `SELECT ${RECORD} FROM chunks
       WHERE embedded_hash IS NULL OR embedded_hash <> content_hash ORDER BY id LIMIT ?`,
      limit,
    );
    return rows.map(recordOf);
  }

  /** Passages that have changed meanwhile are left out. */
  storeEmbeddings(
    entries: { id: number; contentHash: string; vector: ArrayLike<number> }[],
  ): number {
    if (!this.vectorReady) return 0;
    return this.#database.transaction(() => {
      let stored = 0;
      for (const { id, contentHash, vector } of entries) {
        const { changes } = this.#run`UPDATE chunks SET embedded_hash = content_hash
          WHERE id = ${id} AND content_hash = ${contentHash}`;
        if (changes === 0) continue;
        this.#removeVector(id);
        this.#run`INSERT INTO chunks_vec (rowid, embedding)
          VALUES (${BigInt(id)}, ${vectorBlob(vector)})`;
        stored++;
      }
      return stored;
    });
  }

  /** False if there can be none. Vectors of another width or model are deleted and made again. */
  ensureVectorTable(width: number, modelId?: string): boolean {
    if (!this.#hasVectors) return false;
    const modelChanged = modelId !== undefined && modelId !== this.#meta("embed_model");
    if (this.#dimensions === width && !modelChanged) return true;

    this.#database.transaction(() => {
      if (this.#dimensions !== null) {
        this.#database.exec("DROP TABLE IF EXISTS chunks_vec");
        this.#run("UPDATE chunks SET embedded_hash = NULL WHERE embedded_hash IS NOT NULL");
      }
      this.#createVectorTable(width);
      this.#setMeta("vec_dimensions", String(width));
      if (modelId !== undefined) this.#setMeta("embed_model", modelId);
    });
    this.#dimensions = width;
    return true;
  }

  keywordSearch(query: string, filter: SearchFilter, limit: number): KeywordHit[] {
    const match = wordsOf(query)
      .map((word) => this.#matchOf(word))
      .filter(Boolean)
      .join(" OR ");
    if (match === "") return [];

    const accepted = this.#filterSql(filter);
    const page = this.#database.all<{ id: number; snippet: string | null }>(
      `SELECT id, iif(token_count > ${SNIPPET_MAX_TOKENS}, NULL, snippet(chunks_fts, 1, '', '', ' … ', 16)) AS snippet
       FROM chunks_fts JOIN chunks ON id = chunks_fts.rowid
       WHERE chunks_fts MATCH ? AND ${accepted.condition}
       ORDER BY rank LIMIT ?`,
      match,
      ...accepted.values,
      pageSize(limit),
    );
    const passing = this.#aboveKeywordFloor(
      query,
      page.map((row) => row.id),
    );
    const hits = page
      .filter((row) => passing.has(row.id))
      .map(({ id, snippet }) => ({
        id,
        snippet:
          snippet?.replaceAll(INVISIBLE_SEPARATOR, "") ??
          textAround(this.chunkById(id)!.text, wordsOf(query)),
      }));
    const within = this.#searchUnspaced(query, filter, limit);
    const further = within.filter(({ id }) => !hits.some((hit) => hit.id === id));
    return [...hits, ...further].slice(0, limit);
  }

  /** Passages that contain words of the query inside a clause without spaces, the best first. */
  #searchUnspaced(query: string, filter: SearchFilter, limit: number): KeywordHit[] {
    const words = unspacedWordsOf(query);
    if (words.length === 0) return [];
    const accepted = this.#filterSql(filter);
    const matches = words.map((word) => `${word.length} * (title LIKE ? OR text LIKE ?)`);
    // Unless all words have one character, a single one says as little as "the".
    const least = words.some((word) => word.length > 1) ? 2 : 1;
    const patterns = words.flatMap((word) => [`%${word}%`, `%${word}%`]);
    const rows = this.#database.all<{ id: number; text: string }>(
      `SELECT id, text, ${matches.join(" + ")} AS score FROM chunks
       WHERE ${accepted.condition} AND score >= ${least} ORDER BY score DESC, id DESC LIMIT ?`,
      ...patterns,
      ...accepted.values,
      limit,
    );
    return rows.map(({ id, text }) => ({ id, snippet: textAround(text, words) }));
  }

  vectorSearch(vector: ArrayLike<number>, filter: SearchFilter, limit: number): VectorHit[] {
    if (!this.vectorReady) return [];
    const accepted = this.#filterSql(filter);
    const blob = vectorBlob(vector);
    const count = Math.min(pageSize(limit), MAX_NEIGHBOURS);
    const near = this.#database.all<VectorHit>`SELECT rowid AS id, distance FROM chunks_vec
      WHERE embedding MATCH ${blob} AND k = ${count} ORDER BY distance`;
    const passes = `SELECT 1 FROM chunks WHERE id = ? AND ${accepted.condition}`;
    const hits = near
      .filter(({ id }) => this.#database.get(passes, id, ...accepted.values))
      .slice(0, limit);
    if (hits.length === limit || near.length < count) return hits;

    // The filter left too few, so only the passages that it accepts are searched.
    return this.#database.all<VectorHit>(
      `SELECT rowid AS id, distance FROM chunks_vec
       WHERE embedding MATCH ? AND k = ?
         AND rowid IN (SELECT id FROM chunks WHERE embedded_hash IS NOT NULL AND ${accepted.condition})
       ORDER BY distance`,
      blob,
      Math.min(limit, MAX_NEIGHBOURS),
      ...accepted.values,
    );
  }

  chunkById(id: number): ChunkRecord | undefined {
    const row = this.#database.get<StoredRecord>(`SELECT ${RECORD} FROM chunks WHERE id = ?`, id);
    return row && recordOf(row);
  }

  docChunks(source: string, docId: string): ChunkRecord[] {
    return this.#storedChunks(source, docId).map(recordOf);
  }

  stats(): { chunks: number; embedded: number; sources: string[] } {
    const counts = this.#database.get<{ chunks: number; embedded: number }>(
      "SELECT count(*) AS chunks, total(embedded_hash = content_hash) AS embedded FROM chunks",
    )!;
    const sources = this.#database.column("SELECT DISTINCT source FROM chunks ORDER BY source");
    return { ...counts, sources };
  }

  close(): void {
    this.#database.close();
  }

  /** The filter in SQL. Applied only afterwards, it could leave no hits although there are more. */
  #filterSql(filter: SearchFilter): { condition: string; values: SqlValue[] } {
    const conditions = ["(expires_at IS NULL OR expires_at > ?)"];
    const values: SqlValue[] = [this.#stamp()];
    const given = "(SELECT value FROM json_each(?))";
    const require = (condition: string, list: string[] | undefined) => {
      if (!list) return;
      conditions.push(condition);
      values.push(JSON.stringify(list));
    };
    require(`source IN ${given}`, filter.sources);
    require(`space IN ${given}`, filter.spaces);
    require(`type IN ${given}`, filter.types);
    require(`EXISTS (SELECT 1 FROM json_each(chunks.tags) AS tag WHERE tag.value IN ${given})`, filter.tags);
    return { condition: conditions.join(" AND "), values };
  }

  /**
   * "Klavier" also finds "Klavierstunde", but itself comes first, since it matches twice. For
   * common words the longer ones aren't searched, because that would take long.
   */
  #matchOf(word: string): string {
    const quoted = quoteFullText([parted(word)]);
    const name = longestPart(word);
    if (name !== word) return `${quoted} OR ${this.#matchOf(name)}`;
    if (!TELLING_BEGINNING.test(word)) return quoted;
    // The index shortens words to a stem. That of "handy" is "handi", which doesn't begin
    // "Handyvertrag", but that of "handye" is "handy".
    const beginning = quoteFullText([parted(word).replace(/y(?=[^\p{L}\p{N}]*$)/iu, "ye")]);
    const { length: found } = this.#database.all`SELECT 1 FROM chunks_fts
      WHERE chunks_fts MATCH ${quoted} LIMIT ${COMMON_WORD_PASSAGES}`;
    return found < COMMON_WORD_PASSAGES ? `${quoted} OR ${beginning}*` : quoted;
  }

  // Leaves out passages that share only common words with the query.
  #aboveKeywordFloor(query: string, ids: number[]): Set<number> {
    const everything = new Set(ids);
    if (this.#keywordFloor <= 0 || ids.length === 0) return everything;
    const terms = new Map(
      query
        .split(/\s+/)
        .filter((word) => /[\p{L}\p{N}]/u.test(word))
        .map((word) => [word.toLowerCase(), this.#matchOf(word)]),
    );
    if (terms.size <= 1) return everything;

    const count = (sql: string, ...values: SqlValue[]) =>
      this.#database.column<number>(sql, ...values)[0]!;
    const corpus = count("SELECT count(*) FROM chunks");
    const weights = new Map(ids.map((id) => [id, 0]));
    const counted: number[] = [];
    for (const term of terms.values()) {
      const frequency = count("SELECT count(*) FROM chunks_fts WHERE chunks_fts MATCH ?", term);
      const weight = Math.log(corpus / Math.max(frequency, 1));
      if (weight <= 0) continue;
      counted.push(weight);
      if (frequency === 0) continue;
      const holding = this.#database.column<number>`SELECT rowid FROM chunks_fts
        WHERE chunks_fts MATCH ${term}
          AND rowid IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
      for (const id of holding) weights.set(id, (weights.get(id) ?? 0) + weight);
    }
    // With only the rarest words, one telling word is enough even in a long question.
    const total = counted
      .sort((a, b) => b - a)
      .slice(0, MAX_WEIGHED)
      .reduce((sum, weight) => sum + weight, 0);
    if (total <= 0) return everything;
    return new Set(ids.filter((id) => (weights.get(id) ?? 0) >= this.#keywordFloor * total));
  }

  #indexWords(id: number | bigint, title: string, text: string, tags: string): void {
    this.#run(
      "INSERT INTO chunks_fts (rowid, title, text, tags) VALUES (?, ?, ?, ?)",
      id,
      ...[title, text, tags].map(parted),
    );
  }

  #loadVectorExtension(path: string | undefined): boolean {
    try {
      if (!this.#database.loadExtension) throw new Error("database driver has no loadExtension");
      this.#database.loadExtension(path ?? sqliteVec.getLoadablePath());
      return true;
    } catch (error) {
      console.warn(`[search] sqlite-vec unavailable, keyword-only: ${errorText(error)}`);
      return false;
    }
  }

  #createVectorTable(width: number): void {
    if (!Number.isSafeInteger(width)) throw new Error(`not a vector width: ${width}`);
    this.#database.exec(
      `CREATE VIRTUAL TABLE IF NOT EXISTS chunks_vec USING vec0(embedding float[${width}])`,
    );
  }

  #storedChunks(source: string, docId: string): StoredRecord[] {
    return this.#database.all<StoredRecord>(
      `SELECT ${RECORD} FROM chunks WHERE source = ? AND doc_id = ? ORDER BY seq`,
      source,
      docId,
    );
  }

  #removeWhere(condition: string, ...values: SqlValue[]): void {
    const ids = this.#database.column<number>(
      `SELECT id FROM chunks WHERE ${condition}`,
      ...values,
    );
    for (const id of ids) this.#removeChunk(id);
  }

  #removeChunk(id: number): void {
    this.#run`DELETE FROM chunks WHERE id = ${id}`;
    this.#run`DELETE FROM chunks_fts WHERE rowid = ${id}`;
    this.#removeVector(id);
  }

  #removeVector(id: number): void {
    if (this.vectorReady) this.#run`DELETE FROM chunks_vec WHERE rowid = ${BigInt(id)}`;
  }

  #meta(key: string): string | null {
    return this.#database.column`SELECT value FROM search_meta WHERE key = ${key}`[0] ?? null;
  }

  #setMeta(key: string, value: string): void {
    this.#run`INSERT OR REPLACE INTO search_meta (key, value) VALUES (${key}, ${value})`;
  }

  #run(sql: Sql, ...values: SqlValue[]) {
    return this.#database.run(sql, ...values);
  }

  #stamp(): string {
    return new Date(this.#now()).toISOString();
  }
}

/** The index separates words at apostrophes. This is "Ben" in "Ben's", and "école" in "l'école". */
function longestPart(word: string): string {
  const [longest = word] = word.split(/['’ʼ]/).sort((a, b) => b.length - a.length);
  return /[\p{L}\p{N}]/u.test(longest) ? longest : word;
}

// A query as long as a letter would block everything.
function wordsOf(query: string): string[] {
  const words = query.split(/\s+/);
  return words.length <= MAX_WORDS ? words : [...new Set(words)].slice(0, MAX_WORDS);
}

function parted(text: string): string {
  return UNSPACED.test(text) ? text.replace(SCRIPT_BORDER, INVISIBLE_SEPARATOR) : text;
}

/** The longest first. Finding them means reading all passages, so other scripts are left out. */
function unspacedWordsOf(query: string): string[] {
  const clauses = wordsOf(query).filter((word) => UNSPACED.test(word));
  if (clauses.length === 0) return [];
  const segments = new Intl.Segmenter("en", { granularity: "word" }).segment(
    clauses.join(" ").slice(0, 200),
  );
  const words = [...segments].flatMap(({ segment, isWordLike }) => (isWordLike ? [segment] : []));
  return [...new Set(words)].sort((a, b) => b.length - a.length).slice(0, MAX_UNSPACED_WORDS);
}

function textAround(text: string, words: string[]): string {
  const lower = text.toLowerCase();
  const at =
    words.map((word) => lower.indexOf(word.toLowerCase())).find((place) => place >= 0) ?? 0;
  const before = [...text.slice(0, at)].slice(-SNIPPET_CHARS).join("");
  const after = [...text.slice(at)].slice(0, SNIPPET_CHARS).join("");
  const isEnd = at + after.length === text.length;
  return `${before.length < at ? "… " : ""}${before}${after}${isEnd ? "" : " …"}`;
}

// The filter and the minimum weight may remove some hits, so more are fetched.
function pageSize(limit: number): number {
  return Math.max(limit * 8, 64);
}

function recordOf(row: StoredRecord): ChunkRecord {
  return { ...row, tags: JSON.parse(row.tags) as string[] };
}

export function matchesFilter(
  filter: SearchFilter,
  chunk: { source: string; space?: string | null; type?: string | null; tags?: string[] },
): boolean {
  const admitsValue = (list: string[] | undefined, value: string | null | undefined) =>
    !list || (value != null && list.includes(value));
  return (
    admitsValue(filter.sources, chunk.source) &&
    admitsValue(filter.spaces, chunk.space) &&
    admitsValue(filter.types, chunk.type) &&
    (!filter.tags || filter.tags.some((tag) => chunk.tags?.includes(tag)))
  );
}

function vectorBlob(vector: ArrayLike<number>): Uint8Array {
  return new Uint8Array(Float32Array.from(vector).buffer);
}
