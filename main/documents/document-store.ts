// The one store of everything that a user keeps in a workspace. Each write is one transaction over
// the document, its tags, its links and its full-text row. Every listener hears of it before the
// writing call returns. Sync depends on that when it ignores its own writes.

import { randomUUID } from "node:crypto";
import { rulesOf } from "../../shared/document-types.ts";
import type {
  ChangeOrigin,
  Document,
  DocumentChange,
  DocumentData,
  DocumentInput,
  DocumentLinks,
  DocumentPatch,
  DocumentQuery,
  StoreSearchHit,
  SyncableStore,
} from "../../shared/documents.ts";
import { isAudienceKey } from "../../shared/ring.ts";
import { type Clock, systemClock } from "../lib/clock.ts";
import {
  quoteFullText,
  resolveDatabase,
  type Sql,
  type SqlDriver,
  type SqlValue,
} from "../store/sqlite.ts";
import { HookCalls } from "./hook-calls.ts";
import { PictureStore, type StoredBody } from "./picture-store.ts";
import type { Readings } from "./readings.ts";
import { TimerRuns } from "./timer-runs.ts";
import { dataText, type MarkdownText, readMarkdown } from "./document-text.ts";

export const DEFAULT_SPACE = "personal";

interface StoreSearchOptions {
  types?: string[];
  space?: string;
  limit?: number;
}

interface RepeatableCall {
  taskId: string;
  /** The call's position in its conversation. Absent for a call that is never repeated. */
  inChat?: { reply: number; index: number };
}

export interface BodyWrite {
  /** Absent for a new document. */
  id?: string;
  type: string;
  body: string;
  bodyBefore: () => string;
}

/** Returns the text to write. */
export type BodyCheck = (write: BodyWrite) => string;

export interface DocumentStoreOptions {
  now?: Clock;
}

// Every write gives the document a new random stamp. Whoever knows the stamp needn't read the
// document again. The stamps come from triggers, so no write can forget them.
const STAMPS = `
  CREATE TABLE IF NOT EXISTS document_stamps (
    document_id TEXT PRIMARY KEY,
    stamp TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE TRIGGER IF NOT EXISTS stamp_created AFTER INSERT ON documents BEGIN
    INSERT OR REPLACE INTO document_stamps VALUES (new.id, hex(randomblob(8)));
  END;
  CREATE TRIGGER IF NOT EXISTS stamp_updated AFTER UPDATE ON documents BEGIN
    INSERT OR REPLACE INTO document_stamps VALUES (new.id, hex(randomblob(8)));
  END;
  CREATE TRIGGER IF NOT EXISTS stamp_deleted AFTER DELETE ON documents BEGIN
    DELETE FROM document_stamps WHERE document_id = old.id;
  END;
  INSERT INTO document_stamps SELECT id, hex(randomblob(8)) FROM documents
    WHERE NOT EXISTS (SELECT 1 FROM document_stamps);
`;

// The documents that were deleted here. Sync deletes only these on other devices: any other missing
// document may have been lost because the file was restored from a backup.
const DELETIONS = `
  CREATE TABLE IF NOT EXISTS document_deletions (document_id TEXT PRIMARY KEY) WITHOUT ROWID;
  CREATE TRIGGER IF NOT EXISTS note_deleted AFTER DELETE ON documents BEGIN
    INSERT OR IGNORE INTO document_deletions VALUES (old.id);
  END;
  CREATE TRIGGER IF NOT EXISTS note_created AFTER INSERT ON documents BEGIN
    DELETE FROM document_deletions WHERE document_id = new.id;
  END;
`;

const COMMIT_MARKS = `CREATE TABLE IF NOT EXISTS commit_marks (mark TEXT PRIMARY KEY) WITHOUT ROWID;`;

// The answers of tool calls that have changed documents, for the last reply of each conversation.
const FINISHED_CALLS = `
  CREATE TABLE IF NOT EXISTS finished_calls (
    task_id TEXT NOT NULL,
    reply INTEGER NOT NULL,
    call INTEGER NOT NULL,
    result_json TEXT NOT NULL,
    PRIMARY KEY (task_id, reply, call)
  ) WITHOUT ROWID;
`;

// The notes as each conversation has read them. When the model writes a new text, perhaps days
// later, it is merged with the changes that were made since then.
const READ_BODIES = `
  CREATE TABLE IF NOT EXISTS read_bodies (
    place INTEGER PRIMARY KEY,
    task_id TEXT NOT NULL,
    document_id TEXT NOT NULL,
    body TEXT NOT NULL,
    UNIQUE (task_id, document_id)
  );
  CREATE TRIGGER IF NOT EXISTS forget_read AFTER DELETE ON documents BEGIN
    DELETE FROM read_bodies WHERE document_id = old.id;
  END;
`;
/** For all conversations together. A single search can add several. */
const MAX_READ_BODIES = 300;

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS spaces (
    name TEXT PRIMARY KEY,
    created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS store_identity (
    only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
    id TEXT NOT NULL
  );
  INSERT OR IGNORE INTO store_identity VALUES (1, lower(hex(randomblob(16))));
  CREATE TABLE IF NOT EXISTS documents (
    id TEXT PRIMARY KEY,
    space TEXT NOT NULL REFERENCES spaces(name),
    type TEXT NOT NULL,
    title TEXT NOT NULL,
    body TEXT NOT NULL DEFAULT '',
    data_json TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_documents_type ON documents(type);
  CREATE INDEX IF NOT EXISTS idx_documents_latest ON documents(type, updated_at DESC, id);
  CREATE INDEX IF NOT EXISTS idx_documents_title ON documents(title COLLATE NOCASE);
  CREATE TABLE IF NOT EXISTS document_tags (
    document_id TEXT NOT NULL REFERENCES documents(id) ON DELETE CASCADE,
    tag TEXT NOT NULL,
    PRIMARY KEY (document_id, tag)
  );
  CREATE INDEX IF NOT EXISTS idx_tags_tag ON document_tags(tag);
  CREATE TABLE IF NOT EXISTS document_links (
    from_id TEXT NOT NULL REFERENCES documents(id) ON DELETE CASCADE,
    target_title TEXT NOT NULL,
    to_id TEXT,
    PRIMARY KEY (from_id, target_title)
  );
  CREATE INDEX IF NOT EXISTS idx_links_to ON document_links(to_id);
  CREATE INDEX IF NOT EXISTS idx_links_dangling
    ON document_links(target_title COLLATE NOCASE) WHERE to_id IS NULL;
  CREATE VIRTUAL TABLE IF NOT EXISTS documents_fts USING fts5(
    doc_id UNINDEXED, space UNINDEXED, type UNINDEXED, title, body_text, data_text
  );
  ${STAMPS}
  ${FINISHED_CALLS}
  ${READ_BODIES}
  ${DELETIONS}
  ${COMMIT_MARKS}
`;

const columns = (
  bodyColumns: string,
) => `rowid, id, space, type, title, ${bodyColumns}, data_json, created_at, updated_at,
  (SELECT json_group_array(tag ORDER BY tag) FROM document_tags WHERE document_id = id) AS tags`;
const COLUMNS = columns(
  "body, (SELECT places FROM document_pictures WHERE document_id = id) AS places",
);
const COLUMNS_WITHOUT_BODY = columns("'' AS body, NULL AS places");

export interface ContentVersion {
  id: string;
  version: string;
}

interface Row extends StoredBody {
  rowid: number;
  id: string;
  space: string;
  type: string;
  title: string;
  data_json: string;
  created_at: string;
  updated_at: string;
  tags: string;
}

export class DocumentStore implements SyncableStore {
  readonly #database: SqlDriver;
  readonly #heldReads = new Map<string, Readings>();
  readonly #pictures: PictureStore;
  readonly #now: Clock;
  readonly hookCalls: HookCalls;
  readonly timerRuns: TimerRuns;
  readonly #listeners = new Set<(change: DocumentChange) => void>();
  readonly #commitListeners = new Set<(change: DocumentChange) => void>();
  #unannounced: DocumentChange[] = [];
  #origin: ChangeOrigin = "device";
  #checkBody: BodyCheck | undefined;

  constructor(database: string | SqlDriver, options: DocumentStoreOptions = {}) {
    this.#now = options.now ?? systemClock;
    this.#database = resolveDatabase(database);
    // Sync and search note in their own files which changes they have seen. After a power cut, this
    // file must still contain those changes.
    this.#database.exec("PRAGMA synchronous = FULL;");
    this.#database.exec("PRAGMA foreign_keys = ON;");
    this.#database.exec(SCHEMA);
    this.#pictures = new PictureStore(this.#database);
    this.hookCalls = new HookCalls(this.#database);
    this.timerRuns = new TimerRuns(this.#database);
    this.createSpace(DEFAULT_SPACE);
  }

  /** A listener may write to the store itself. */
  onChange(listener: (change: DocumentChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** What the listener writes to the store is committed together with the change, or not at all. */
  beforeCommit(listener: (change: DocumentChange) => void): void {
    this.#commitListeners.add(listener);
  }

  /** All writes in here are kept and announced, or none. */
  transaction<T>(work: () => T, origin = this.#origin): T {
    const announcedFrom = this.#unannounced.length;
    const originBefore = this.#origin;
    const isOutermost = !this.#database.inTransaction;
    let result: T;
    try {
      this.#origin = origin;
      result = this.#database.transaction(() => {
        const done = work();
        if (isOutermost) this.#tell(this.#commitListeners, this.#unannounced);
        return done;
      });
    } catch (error) {
      this.#unannounced.length = announcedFrom;
      throw error;
    } finally {
      this.#origin = originBefore;
    }
    if (isOutermost) {
      const changes = this.#unannounced;
      this.#unannounced = [];
      this.checkingBodies(undefined, () => this.#tell(this.#listeners, changes));
    }
    return result;
  }

  /** What listeners write meanwhile isn't checked, since it may be the text of other people. */
  checkingBodies<T>(check: BodyCheck | undefined, work: () => T): T {
    const checkBefore = this.#checkBody;
    this.#checkBody = check;
    try {
      return work();
    } finally {
      this.#checkBody = checkBefore;
    }
  }

  /**
   * A conversation that was cut off makes its last call again. If that had already changed
   * documents, it now only gets the same answer. Answers that come as a promise are not remembered.
   */
  oncePerCall<T>({ taskId, inChat }: RepeatableCall, work: () => T): T {
    if (!inChat) return work();
    const { reply, index } = inChat;
    return this.transaction(() => {
      const [finished] = this.#database.column`SELECT result_json FROM finished_calls
        WHERE task_id = ${taskId} AND reply = ${reply} AND call = ${index}`;
      if (finished) return JSON.parse(finished) as T;

      const changesBefore = this.#unannounced.length;
      const result = work();
      if (this.#unannounced.length > changesBefore && !(result instanceof Promise)) {
        this.#run`DELETE FROM finished_calls WHERE task_id = ${taskId} AND reply <> ${reply}`;
        const json = JSON.stringify(result ?? null);
        this.#run`INSERT INTO finished_calls VALUES (${taskId}, ${reply}, ${index}, ${json})`;
      }
      return result;
    });
  }

  /** A script may have read several versions. It gets the one on which `written` is based. */
  readBody(taskId: string, id: string, written?: string): string | undefined {
    const scriptReads = this.#heldReads.get(taskId);
    if (scriptReads) return scriptReads.sourceOf(id, written);
    const [body] = this.#database.column`SELECT body FROM read_bodies
      WHERE task_id = ${taskId} AND document_id = ${id}`;
    return body;
  }

  /** If the task has written the text itself, `source` is the earlier text on which it is based. */
  rememberRead(taskId: string, id: string, body: string, source?: string): void {
    const scriptReads = this.#heldReads.get(taskId);
    if (scriptReads) return scriptReads.remember(id, body, source);
    if (this.readBody(taskId, id) === body) return;
    this.transaction(() => {
      this.#run`INSERT OR REPLACE INTO read_bodies
        SELECT coalesce(max(place), 0) + 1, ${taskId}, ${id}, ${body} FROM read_bodies`;
      this.#run`DELETE FROM read_bodies
        WHERE place <= (SELECT max(place) FROM read_bodies) - ${MAX_READ_BODIES}`;
    });
  }

  /** A script may read thousands of texts, which would push out what conversations have read. */
  holdingReads<T>(taskId: string, readings: Readings, work: () => Promise<T>): Promise<T> {
    this.#heldReads.set(taskId, readings);
    return work().finally(() => this.#heldReads.delete(taskId));
  }

  forgetTasks(isGone: (taskId: string) => boolean): void {
    for (const table of ["read_bodies", "finished_calls"]) {
      for (const id of this.#database.column(`SELECT DISTINCT task_id FROM ${table}`)) {
        if (isGone(id)) this.#run(`DELETE FROM ${table} WHERE task_id = ?`, id);
      }
    }
  }

  storeId(): string {
    return this.#database.column("SELECT id FROM store_identity")[0]!;
  }

  /** Call this in a transaction. If the mark is there after a crash, the transaction was committed. */
  setMark(mark: string): void {
    this.#run`INSERT OR IGNORE INTO commit_marks VALUES (${mark})`;
  }

  hasMark(mark: string): boolean {
    return this.#database.get`SELECT 1 FROM commit_marks WHERE mark = ${mark}` !== undefined;
  }

  dropMarks(): void {
    this.#run("DELETE FROM commit_marks");
  }

  createSpace(name: string): void {
    this.#run`INSERT OR IGNORE INTO spaces (name, created_at) VALUES (${name}, ${this.#nowIso()})`;
  }

  listSpaces(): string[] {
    return this.#database.column("SELECT name FROM spaces ORDER BY name");
  }

  create(input: DocumentInput): Document {
    return this.transaction(() => {
      const { type, body: given = "" } = input;
      const body = this.#checkBody?.({ type, body: given, bodyBefore: () => "" }) ?? given;
      const id = input.id ?? randomUUID();
      const space = input.space ?? DEFAULT_SPACE;
      const now = this.#nowIso();
      this.createSpace(space);
      const stored = this.#pictures.takeOut(body);
      const { lastInsertRowid } = this.#database.run`
        INSERT INTO documents (id, space, type, title, body, data_json, created_at, updated_at)
        VALUES (${id}, ${space}, ${type}, ${input.title}, ${stored.body},
          ${JSON.stringify(input.data ?? {})},
          ${isoTimeOr(input.createdAt, now)}, ${isoTimeOr(input.updatedAt, now)})`;
      this.#pictures.notePlaces(id, stored);
      this.#addTags(id, input.tags ?? []);

      const document = this.#read(id);
      const text = readMarkdown(document.body);
      this.#addFullText(lastInsertRowid, document, text.text);
      this.#addLinks(id, text.linkTargets);
      this.#resolveDanglingLinks(document);
      this.#unannounced.push({ id, docType: document.type, kind: "create", origin: this.#origin });
      return document;
    });
  }

  get(id: string): Document | undefined {
    const row = this.#row(id);
    return row && this.#documentOf(row);
  }

  /** Stores large pictures before their text is written, in steps, so that nobody waits. */
  keepPictures(body: string): Promise<void> {
    return this.#pictures.keepAhead(body);
  }

  update(id: string, patch: DocumentPatch): Document {
    return this.transaction(() => {
      // Reading a long text takes time.
      const old = this.#row(id, patch.body === undefined ? COLUMNS : COLUMNS_WITHOUT_BODY);
      if (!old) throw new Error(`document not found: ${id}`);
      let { body } = patch;
      if (body !== undefined) {
        const bodyBefore = () => this.#read(id).body;
        body = this.#checkBody?.({ id, type: old.type, body, bodyBefore }) ?? body;
      }

      if (patch.space !== undefined) this.createSpace(patch.space);
      const stored = body === undefined ? old : this.#pictures.takeOut(body);
      const data = patch.data ? JSON.stringify(withAudienceKept(old, patch.data)) : old.data_json;
      this.#run`UPDATE documents
        SET space = ${patch.space ?? old.space}, title = ${patch.title ?? old.title},
          body = ${stored.body}, data_json = ${data},
          updated_at = ${isoTimeOr(patch.updatedAt, this.#nowIso())}
        WHERE id = ${id}`;
      this.#pictures.notePlaces(id, stored);
      if (patch.tags) {
        this.#run`DELETE FROM document_tags WHERE document_id = ${id}`;
        this.#addTags(id, patch.tags);
      }

      const document = this.#documentOf({
        ...this.#row(id, COLUMNS_WITHOUT_BODY)!,
        body: stored.body,
        places: stored.places,
      });
      const text = readMarkdown(document.body);
      this.#removeFullText(old.rowid, id);
      this.#addFullText(old.rowid, document, text.text);
      this.#run`DELETE FROM document_links WHERE from_id = ${id}`;
      this.#addLinks(id, text.linkTargets);
      if (document.title.toLowerCase() !== old.title.toLowerCase()) {
        this.#resolveDanglingLinks(document);
      }
      this.#unannounced.push({ id, docType: document.type, kind: "update", origin: this.#origin });
      return document;
    });
  }

  delete(id: string): boolean {
    return this.transaction(() => {
      const old = this.#row(id);
      if (!old) return false;
      const isUnannounced = this.#unannounced.some((change) => change.id === id);
      const last = isUnannounced && { last: this.#read(id) };
      this.#removeFullText(old.rowid, id);
      this.#run`DELETE FROM documents WHERE id = ${id}`;
      this.#run`UPDATE document_links SET to_id = NULL WHERE to_id = ${id}`;
      const { type: docType } = old;
      this.#unannounced.push({ id, docType, kind: "delete", origin: this.#origin, ...last });
      return true;
    });
  }

  /** False when the document never was in this file. */
  wasDeleted(id: string): boolean {
    const row = this.#database.get`SELECT 1 FROM document_deletions WHERE document_id = ${id}`;
    return row !== undefined;
  }

  /** For a document that was only removed from this device. Sync must not delete it elsewhere. */
  forgetDeletion(id: string): void {
    this.#run`DELETE FROM document_deletions WHERE document_id = ${id}`;
  }

  /** The latest edit comes first. */
  list(query: DocumentQuery = {}): Document[] {
    const conditions: string[] = [];
    const values: SqlValue[] = [];
    const where = (condition: string, value: string | undefined) => {
      if (value === undefined) return;
      conditions.push(condition);
      values.push(value);
    };
    // The index by type returns the rows in the right order. But title, tag and ids have faster
    // indexes, and the plus sign keeps the database from using the one by type.
    const isNarrow = [query.title, query.tag, query.ids].some((value) => value !== undefined);
    where(isNarrow ? "+type = ?" : "type = ?", query.type);
    where("space = ?", query.space);
    where("title = ? COLLATE NOCASE", query.title);
    where("id IN (SELECT document_id FROM document_tags WHERE tag = ?)", query.tag);
    where("id IN (SELECT value FROM json_each(?))", query.ids && JSON.stringify(query.ids));
    if (query.limit !== undefined) values.push(query.limit);

    const rows = this.#database.all<Row>(
      `SELECT ${query.withoutBody ? COLUMNS_WITHOUT_BODY : COLUMNS} FROM documents
       ${conditions.length ? `WHERE ${conditions.join(" AND ")}` : ""}
       ORDER BY updated_at DESC, id ${query.limit === undefined ? "" : "LIMIT ?"}`,
      ...values,
    );
    return rows.map((row) => this.#documentOf(row));
  }

  /** In pages, so that the caller can let other work run in between. */
  *contentVersions(): Generator<ContentVersion[], void> {
    const page = this.#database.prepare(
      `SELECT document_id AS id, stamp AS version FROM document_stamps
       WHERE document_id > ? ORDER BY document_id LIMIT 1000`,
    );
    for (let last = ""; ;) {
      const versions = page.all(last) as ContentVersion[];
      if (versions.length === 0) return;
      last = versions.at(-1)?.id ?? last;
      yield versions;
    }
  }

  contentVersion(id: string): string | undefined {
    return this.#database.column`SELECT stamp FROM document_stamps WHERE document_id = ${id}`[0];
  }

  /** Whether the field has other values than these. True if the query fails: callers then look. */
  hasDataOutside(types: string[], field: string, values: string[]): boolean {
    try {
      const found = this.#database.get`SELECT 1 FROM documents
        WHERE type IN (SELECT value FROM json_each(${JSON.stringify(types)}))
          AND data_json ->> ${field} <> ''
          AND data_json ->> ${field} NOT IN (SELECT value FROM json_each(${JSON.stringify(values)}))
        LIMIT 1`;
      return found !== undefined;
    } catch {
      return true;
    }
  }

  /** Documents that contain every word, the best first. */
  search(query: string, options: StoreSearchOptions = {}): StoreSearchHit[] {
    const { types = [], space, limit = 20 } = options;
    const match = quoteFullText(query.split(/\s+/));
    if (match === "") return [];

    const values: SqlValue[] = [match];
    if (types.length) values.push(JSON.stringify(types));
    if (space !== undefined) values.push(space);
    return this.#database.all<StoreSearchHit>(
      `SELECT doc_id AS id, space, type, title, coalesce(
         nullif(snippet(documents_fts, 4, '[', ']', ' … ', 12), ''),
         snippet(documents_fts, 5, '[', ']', ' … ', 12)) AS snippet
       FROM documents_fts WHERE documents_fts MATCH ?
       ${types.length ? "AND type IN (SELECT value FROM json_each(?))" : ""}
       ${space === undefined ? "" : "AND space = ?"}
       ORDER BY rank LIMIT ?`,
      ...values,
      limit,
    );
  }

  links(id: string): DocumentLinks {
    const outgoing = this.#database.all<{ title: string; id: string | null; type: string | null }>`
      SELECT coalesce(title, target_title) AS title, to_id AS id, type
      FROM document_links LEFT JOIN documents ON id = to_id
      WHERE from_id = ${id} ORDER BY target_title`;
    const incoming = this.#database.all<DocumentLinks["incoming"][number]>`
      SELECT id, title, type FROM document_links JOIN documents ON id = from_id
      WHERE to_id = ${id} ORDER BY title, id`;
    return {
      outgoing: outgoing.map((link) => ({
        title: link.title,
        ...(link.id === null ? {} : { id: link.id }),
        ...(link.type === null ? {} : { type: link.type }),
      })),
      incoming,
    };
  }

  close(): void {
    this.#database.close();
  }

  #tell(listeners: Set<(change: DocumentChange) => void>, changes: DocumentChange[]): void {
    for (const change of changes) {
      for (const listener of listeners) {
        try {
          listener(change);
        } catch {
          // The write stands, and the next listener needs to hear of it.
        }
      }
    }
  }

  #row(id: string, columns = COLUMNS): Row | undefined {
    return this.#database.get(`SELECT ${columns} FROM documents WHERE id = ?`, id);
  }

  #read(id: string): Document {
    return this.#documentOf(this.#row(id)!);
  }

  #documentOf(row: Row): Document {
    return {
      id: row.id,
      space: row.space,
      type: row.type,
      title: row.title,
      body: this.#pictures.putBack(row),
      data: JSON.parse(row.data_json) as DocumentData,
      tags: row.tags === "[]" ? [] : (JSON.parse(row.tags) as string[]),
      createdAt: row.created_at,
      updatedAt: row.updated_at,
    };
  }

  #addTags(id: string, tags: string[]): void {
    for (const tag of tags) {
      this.#run`INSERT OR IGNORE INTO document_tags (document_id, tag)
        VALUES (${id}, ${tag.trim().toLowerCase()})`;
    }
  }

  // A document and its full-text row have the same rowid, since finding the row by doc_id would
  // read the whole table. Older files may differ.
  #addFullText(rowid: number | bigint, document: Document, bodyText: string): void {
    const values = [
      document.id,
      document.space,
      document.type,
      document.title,
      bodyText,
      dataText(document.data),
    ];
    const columns = "doc_id, space, type, title, body_text, data_text";
    try {
      this.#run(
        `INSERT INTO documents_fts (rowid, ${columns}) VALUES (?, ?, ?, ?, ?, ?, ?)`,
        rowid,
        ...values,
      );
    } catch (error) {
      const taken = this.#database.get`SELECT 1 FROM documents_fts WHERE rowid = ${rowid}`;
      if (!taken) throw error;
      this.#run(`INSERT INTO documents_fts (${columns}) VALUES (?, ?, ?, ?, ?, ?)`, ...values);
    }
  }

  #removeFullText(rowid: number, id: string): void {
    const removed = this.#run`DELETE FROM documents_fts WHERE rowid = ${rowid} AND doc_id = ${id}`;
    if (removed === 0) this.#run`DELETE FROM documents_fts WHERE doc_id = ${id}`;
  }

  #addLinks(id: string, targets: MarkdownText["linkTargets"]): void {
    for (const target of targets) {
      this.#run`INSERT OR IGNORE INTO document_links (from_id, target_title, to_id)
        VALUES (${id}, ${target}, (
          SELECT id FROM documents WHERE title = ${target} COLLATE NOCASE AND id <> ${id} LIMIT 1))`;
    }
  }

  #resolveDanglingLinks({ id, title }: Document): void {
    this.#run`UPDATE document_links SET to_id = ${id}
      WHERE to_id IS NULL AND target_title = ${title} COLLATE NOCASE`;
  }

  #run(sql: Sql, ...values: SqlValue[]): number {
    return this.#database.run(sql, ...values).changes;
  }

  #nowIso(): string {
    return new Date(this.#now()).toISOString();
  }
}

/** Keeps the fields that say who hears or has something, because most writers don't know them. */
function withAudienceKept(old: Row, data: DocumentData): DocumentData {
  const { rings, isSharedSingly } = rulesOf(old.type);
  if (!rings && !isSharedSingly) return data;
  const kept = Object.entries(JSON.parse(old.data_json) as DocumentData).filter(
    ([key]) => (rings ? isAudienceKey(key) : key === "share") && !Object.hasOwn(data, key),
  );
  return { ...data, ...Object.fromEntries(kept) };
}

function isoTimeOr(value: string | undefined, fallback: string): string {
  const ms = value === undefined ? Number.NaN : Date.parse(value);
  return Number.isNaN(ms) ? fallback : new Date(ms).toISOString();
}
