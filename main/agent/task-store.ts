// The stored conversations of a workspace. Messages are only added, each in a transaction of its
// own, so an interrupted run continues after the last one that reached the disk.

import type { TaskMessage, TaskRecord, TaskStatus } from "../../shared/agent.ts";
import { Listeners } from "../../shared/listeners.ts";
import { resolveDatabase, type SqlDriver, type SqlValue } from "../store/sqlite.ts";
import type { CallInChat } from "../tools/tool-registry.ts";
import type { CompactionRecord } from "./types.ts";

const SCHEMA = `
CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY,
  status TEXT NOT NULL,
  model TEXT,
  config_json TEXT NOT NULL,
  result TEXT,
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS task_messages (
  task_id TEXT NOT NULL REFERENCES tasks(id),
  seq INTEGER NOT NULL,
  message_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (task_id, seq)
);
CREATE TABLE IF NOT EXISTS task_compactions (
  task_id TEXT NOT NULL REFERENCES tasks(id),
  gen INTEGER NOT NULL,
  record_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (task_id, gen)
);
CREATE TABLE IF NOT EXISTS task_usage (
  task_id TEXT NOT NULL REFERENCES tasks(id),
  seq INTEGER NOT NULL,
  prompt_tokens INTEGER NOT NULL,
  completion_tokens INTEGER NOT NULL,
  cached_tokens INTEGER NOT NULL,
  cost_usd REAL NOT NULL,
  created_at TEXT NOT NULL,
  PRIMARY KEY (task_id, seq)
);
CREATE TABLE IF NOT EXISTS task_started_calls (
  task_id TEXT NOT NULL REFERENCES tasks(id),
  reply INTEGER NOT NULL,
  call INTEGER NOT NULL,
  PRIMARY KEY (task_id, reply, call)
);`;

/** The columns of a conversation, with the names that they have in its record. */
const TASK = `id, status, model, config_json AS configJson, result, error,
  created_at AS createdAt, updated_at AS updatedAt`;

/** All tables with rows of a conversation, and the column with its id. The others refer to `tasks`. */
const TABLES = {
  task_messages: "task_id",
  task_compactions: "task_id",
  task_usage: "task_id",
  task_started_calls: "task_id",
  tasks: "id",
};

/** Everything that is stored of a conversation. */
export interface TaskSnapshot {
  id: string;
  rows: { table: string; row: Record<string, SqlValue> }[];
}

export interface TaskUsage {
  promptTokens: number;
  completionTokens: number;
  cachedTokens: number;
  costUsd: number;
}

export interface TaskPatch {
  status?: TaskStatus;
  model?: string | null;
  result?: string | null;
  error?: string | null;
}

export class SqliteTaskStore {
  readonly #database: SqlDriver;
  // A change is stored by then, so an error in a listener is nothing to whoever has made it.
  readonly #listeners = new Listeners<[change: { taskId: string }]>(() => {});
  /** Calls the listener after each change to a conversation has been stored. */
  readonly onChange = this.#listeners.add;

  constructor(database: string | SqlDriver) {
    this.#database = resolveDatabase(database);
    this.#database.exec(SCHEMA);
  }

  createTask(id: string, configJson: string): TaskRecord {
    const at = now();
    this.#database.run`INSERT INTO tasks (id, status, config_json, created_at, updated_at)
      VALUES (${id}, 'pending', ${configJson}, ${at}, ${at})`;
    return this.#existing(id);
  }

  getTask(id: string): TaskRecord | undefined {
    return this.#database.get(`SELECT ${TASK} FROM tasks WHERE id = ?`, id);
  }

  /** Without the configurations: they may hold images, and the list is read after every answer. */
  listPrompts(): (Omit<TaskRecord, "configJson"> & { prompt: unknown })[] {
    return this.#database.all(
      `SELECT id, status, model, result, error, created_at AS createdAt, updated_at AS updatedAt,
         CASE WHEN json_valid(config_json)
           THEN coalesce(json_extract(config_json, '$.title'), json_extract(config_json, '$.prompt'))
         END AS prompt
       FROM tasks ORDER BY created_at, rowid`,
    );
  }

  /** Changes the given fields; null clears a field. */
  updateTask(id: string, patch: TaskPatch): TaskRecord {
    const fields = (["status", "model", "result", "error"] as const).filter(
      (field) => patch[field] !== undefined,
    );
    const assignments = ["updated_at = ?", ...fields.map((field) => `${field} = ?`)];
    const values = fields.map((field) => patch[field] ?? null);
    const sql = `UPDATE tasks SET ${assignments.join(", ")} WHERE id = ?`;
    this.#database.run(sql, now(), ...values, id);
    return this.#existing(id);
  }

  /** For a store that was just opened: nothing in it can still be running. */
  failUnfinished(error: string): void {
    this.#database.run`UPDATE tasks SET status = 'failed', error = ${error}
      WHERE status IN ('pending', 'running')`;
  }

  /** Returns the position of the message in the conversation, from 0. */
  appendMessage(id: string, message: TaskMessage): number {
    const seq = this.#database.transaction(() => {
      const at = now();
      const next = this.#nextSeq("task_messages", id);
      this.#database.run`INSERT INTO task_messages
        VALUES (${id}, ${next}, ${JSON.stringify(message)}, ${at})`;
      this.#database.run`UPDATE tasks SET updated_at = ${at} WHERE id = ${id}`;
      return next;
    });
    this.#listeners.call({ taskId: id });
    return seq;
  }

  getMessages(id: string): TaskMessage[] {
    const messages = this.#database.column`SELECT message_json FROM task_messages
      WHERE task_id = ${id} ORDER BY seq`;
    return messages.map((json) => JSON.parse(json) as TaskMessage);
  }

  getMessage(id: string, seq: number): TaskMessage | undefined {
    const [json] = this.#database.column`SELECT message_json FROM task_messages
      WHERE task_id = ${id} AND seq = ${seq}`;
    return json === undefined ? undefined : (JSON.parse(json) as TaskMessage);
  }

  /** The conversations, each with a text that changes whenever a message is added. */
  transcriptVersions(id?: string): { id: string; version: string }[] {
    const last = `SELECT task_id AS id, MAX(seq) AS last FROM task_messages
      ${id === undefined ? "" : "WHERE task_id = ?"} GROUP BY task_id`;
    return this.#database.all(
      `SELECT id, last || ' ' || (SELECT created_at FROM task_messages
         WHERE task_id = id AND seq = last) AS version FROM (${last})`,
      ...(id === undefined ? [] : [id]),
    );
  }

  lastMessageAt(id: string): string | null {
    return this.#database.column<string | null>`SELECT MAX(created_at) FROM task_messages
      WHERE task_id = ${id}`[0]!;
  }

  /** The time of the latest message in any conversation; 0 if there is none. */
  lastChangeMs(): number {
    const [at] = this.#database.column<string | null>("SELECT MAX(updated_at) FROM tasks");
    return Date.parse(at ?? "") || 0;
  }

  /** If the process ends during the call, its start is there without a result. */
  noteStartedCall(id: string, { reply, index }: CallInChat): void {
    this.#database.run`INSERT OR IGNORE INTO task_started_calls VALUES (${id}, ${reply}, ${index})`;
  }

  hasStartedCall(id: string, { reply, index }: CallInChat): boolean {
    const row = this.#database.get`SELECT 1 FROM task_started_calls
      WHERE task_id = ${id} AND reply = ${reply} AND call = ${index}`;
    return row !== undefined;
  }

  appendCompaction(id: string, record: CompactionRecord): void {
    this.#database.run`INSERT INTO task_compactions
      VALUES (${id}, ${record.gen}, ${JSON.stringify(record)}, ${now()})`;
  }

  getCompactions(id: string): CompactionRecord[] {
    const records = this.#database.column`SELECT record_json FROM task_compactions
      WHERE task_id = ${id} ORDER BY gen`;
    return records.map((json) => JSON.parse(json) as CompactionRecord);
  }

  recordUsage(id: string, usage: TaskUsage): void {
    const { promptTokens, completionTokens, cachedTokens, costUsd } = usage;
    this.#database.transaction(() => {
      const seq = this.#nextSeq("task_usage", id);
      this.#database.run`INSERT INTO task_usage VALUES (${id}, ${seq},
        ${promptTokens}, ${completionTokens}, ${cachedTokens}, ${costUsd}, ${now()})`;
    });
  }

  getUsage(id: string): TaskUsage & { calls: number } {
    return this.#database.get<TaskUsage & { calls: number }>`
      SELECT COALESCE(SUM(prompt_tokens), 0) AS promptTokens,
             COALESCE(SUM(completion_tokens), 0) AS completionTokens,
             COALESCE(SUM(cached_tokens), 0) AS cachedTokens,
             COALESCE(SUM(cost_usd), 0) AS costUsd,
             COUNT(*) AS calls
      FROM task_usage WHERE task_id = ${id}`!;
  }

  /** Deletes a conversation and returns what `attachTask` needs to restore it. */
  detachTask(id: string): TaskSnapshot | undefined {
    if (!this.getTask(id)) return undefined;
    const rows = this.#database.transaction(() =>
      Object.entries(TABLES).flatMap(([table, column]) =>
        this.#database
          .all<Record<string, SqlValue>>(`DELETE FROM ${table} WHERE ${column} = ? RETURNING *`, id)
          .map((row) => ({ table, row })),
      ),
    );
    this.#listeners.call({ taskId: id });
    return { id, rows };
  }

  attachTask({ id, rows }: TaskSnapshot): void {
    this.#database.transaction(() => {
      for (const { table, row } of rows.toReversed()) {
        const columns = Object.keys(row);
        const places = columns.map(() => "?");
        this.#database.run(
          `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places.join(", ")})`,
          ...Object.values(row),
        );
      }
    });
    this.#listeners.call({ taskId: id });
  }

  close(): void {
    this.#database.close();
  }

  #existing(id: string): TaskRecord {
    const task = this.getTask(id);
    if (!task) throw new Error(`task not found: ${id}`);
    return task;
  }

  #nextSeq(table: "task_messages" | "task_usage", id: string): number {
    const sql = `SELECT COALESCE(MAX(seq) + 1, 0) FROM ${table} WHERE task_id = ?`;
    return this.#database.column<number>(sql, id)[0]!;
  }
}

function now(): string {
  return new Date().toISOString();
}
