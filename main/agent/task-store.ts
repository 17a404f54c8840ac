// The stored conversations of a workspace. Messages are only added, each in a transaction of its
// own, so an interrupted run continues after the last one that reached the disk.

import type { TaskMessage, TaskRecord, TaskStatus } from "../../shared/agent.ts";
import { resolveDatabase, type SqlDriver, type SqlValue } from "../store/sqlite.ts";
import type { CallPlace } from "../tools/tool-registry.ts";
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

// A conversation's tables, in the order in which their rows are restored.
const OWNED = {
  messages: { table: "task_messages", order: "seq" },
  compactions: { table: "task_compactions", order: "gen" },
  usage: { table: "task_usage", order: "seq" },
  startedCalls: { table: "task_started_calls", order: "reply, call" },
} as const;

type Row = Record<string, SqlValue>;

export interface TaskSnapshot {
  task: Row;
  messages: Row[];
  compactions: Row[];
  usage: Row[];
  startedCalls: Row[];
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

export type TaskListener = (change: { taskId: string }) => void;

export class SqliteTaskStore {
  readonly #database: SqlDriver;
  readonly #listeners = new Set<TaskListener>();

  constructor(database: string | SqlDriver) {
    this.#database = resolveDatabase(database);
    this.#database.exec(SCHEMA);
  }

  createTask(id: string, configJson: string): TaskRecord {
    const at = now();
    this.#run(
      `INSERT INTO tasks (id, status, config_json, created_at, updated_at)
       VALUES (?, 'pending', ?, ?, ?)`,
      [id, configJson, at, at],
    );
    return this.#existing(id);
  }

  getTask(id: string): TaskRecord | undefined {
    const row = this.#database.prepare("SELECT * FROM tasks WHERE id = ?").get(id);
    return row ? taskOf(row as Row) : undefined;
  }

  listTasks(): TaskRecord[] {
    const rows = this.#database.prepare("SELECT * FROM tasks ORDER BY created_at, rowid").all();
    return (rows as Row[]).map(taskOf);
  }

  /** Without the configurations: they may hold images, and the list is read after every answer. */
  listPrompts(): (Omit<TaskRecord, "configJson"> & { prompt: unknown })[] {
    return this.#database
      .prepare(
        `SELECT id, status, model, result, error, created_at AS createdAt, updated_at AS updatedAt,
           CASE WHEN json_valid(config_json)
             THEN coalesce(json_extract(config_json, '$.title'), json_extract(config_json, '$.prompt'))
           END AS prompt
         FROM tasks ORDER BY created_at, rowid`,
      )
      .all() as (Omit<TaskRecord, "configJson"> & { prompt: unknown })[];
  }

  /** Changes the given fields; null clears a field. */
  updateTask(id: string, patch: TaskPatch): TaskRecord {
    const fields = (["status", "model", "result", "error"] as const).filter(
      (field) => patch[field] !== undefined,
    );
    const assignments = ["updated_at = ?", ...fields.map((field) => `${field} = ?`)];
    const values = fields.map((field) => patch[field] ?? null);
    this.#run(`UPDATE tasks SET ${assignments.join(", ")} WHERE id = ?`, [now(), ...values, id]);
    return this.#existing(id);
  }

  /** For a store that was just opened: nothing in it can still be running. */
  failUnfinished(error: string): void {
    this.#run(
      "UPDATE tasks SET status = 'failed', error = ? WHERE status IN ('pending', 'running')",
      [error],
    );
  }

  /** Returns the position of the message in the conversation, from 0. */
  appendMessage(id: string, message: TaskMessage): number {
    const seq = this.#database.transaction(() => {
      const at = now();
      const next = this.#nextSeq("task_messages", id);
      this.#run("INSERT INTO task_messages VALUES (?, ?, ?, ?)", [
        id,
        next,
        JSON.stringify(message),
        at,
      ]);
      this.#run("UPDATE tasks SET updated_at = ? WHERE id = ?", [at, id]);
      return next;
    });
    this.#announce(id);
    return seq;
  }

  getMessages(id: string): TaskMessage[] {
    const rows = this.#owned("messages", id);
    return rows.map((row) => JSON.parse(row.message_json as string) as TaskMessage);
  }

  getMessage(id: string, seq: number): TaskMessage | undefined {
    const row = this.#database
      .prepare("SELECT message_json FROM task_messages WHERE task_id = ? AND seq = ?")
      .get(id, seq) as { message_json: string } | undefined;
    return row && (JSON.parse(row.message_json) as TaskMessage);
  }

  /** The conversations, each with a text that changes whenever a message is added. */
  transcriptVersions(id?: string): { id: string; version: string }[] {
    const last = `SELECT task_id AS id, MAX(seq) AS last FROM task_messages
      ${id === undefined ? "" : "WHERE task_id = ?"} GROUP BY task_id`;
    return this.#database
      .prepare(
        `SELECT id, last || ' ' || (SELECT created_at FROM task_messages
           WHERE task_id = id AND seq = last) AS version FROM (${last})`,
      )
      .all(...(id === undefined ? [] : [id])) as { id: string; version: string }[];
  }

  lastMessageAt(id: string): string | null {
    const row = this.#database
      .prepare("SELECT MAX(created_at) AS at FROM task_messages WHERE task_id = ?")
      .get(id) as { at: string | null };
    return row.at;
  }

  /** The time of the latest message in any conversation; 0 if there is none. */
  lastChangeMs(): number {
    const row = this.#database.prepare("SELECT MAX(updated_at) AS at FROM tasks").get();
    return Date.parse((row as { at: string | null }).at ?? "") || 0;
  }

  /** If the process ends during the call, its start is there without a result. */
  noteStartedCall(id: string, { reply, index }: CallPlace): void {
    this.#run("INSERT OR IGNORE INTO task_started_calls VALUES (?, ?, ?)", [id, reply, index]);
  }

  hasStartedCall(id: string, { reply, index }: CallPlace): boolean {
    const row = this.#database
      .prepare("SELECT 1 FROM task_started_calls WHERE task_id = ? AND reply = ? AND call = ?")
      .get(id, reply, index);
    return row !== undefined;
  }

  appendCompaction(id: string, record: CompactionRecord): void {
    this.#run("INSERT INTO task_compactions VALUES (?, ?, ?, ?)", [
      id,
      record.gen,
      JSON.stringify(record),
      now(),
    ]);
  }

  getCompactions(id: string): CompactionRecord[] {
    const rows = this.#owned("compactions", id);
    return rows.map((row) => JSON.parse(row.record_json as string) as CompactionRecord);
  }

  recordUsage(id: string, usage: TaskUsage): void {
    const { promptTokens, completionTokens, cachedTokens, costUsd } = usage;
    this.#database.transaction(() => {
      const seq = this.#nextSeq("task_usage", id);
      this.#run("INSERT INTO task_usage VALUES (?, ?, ?, ?, ?, ?, ?)", [
        id,
        seq,
        promptTokens,
        completionTokens,
        cachedTokens,
        costUsd,
        now(),
      ]);
    });
  }

  getUsage(id: string): TaskUsage & { calls: number } {
    return this.#database
      .prepare(
        `SELECT COALESCE(SUM(prompt_tokens), 0) AS promptTokens,
                COALESCE(SUM(completion_tokens), 0) AS completionTokens,
                COALESCE(SUM(cached_tokens), 0) AS cachedTokens,
                COALESCE(SUM(cost_usd), 0) AS costUsd,
                COUNT(*) AS calls
         FROM task_usage WHERE task_id = ?`,
      )
      .get(id) as TaskUsage & { calls: number };
  }

  /** Deletes a conversation and returns what `attachTask` needs to restore it. */
  detachTask(id: string): TaskSnapshot | undefined {
    const snapshot = this.#database.transaction(() => {
      const task = this.#database.prepare("SELECT * FROM tasks WHERE id = ?").get(id);
      if (!task) return undefined;
      const rows: TaskSnapshot = {
        task: task as Row,
        messages: this.#owned("messages", id),
        compactions: this.#owned("compactions", id),
        usage: this.#owned("usage", id),
        startedCalls: this.#owned("startedCalls", id),
      };
      for (const { table } of Object.values(OWNED)) {
        this.#run(`DELETE FROM ${table} WHERE task_id = ?`, [id]);
      }
      this.#run("DELETE FROM tasks WHERE id = ?", [id]);
      return rows;
    });
    if (snapshot) this.#announce(id);
    return snapshot;
  }

  attachTask(snapshot: TaskSnapshot): void {
    this.#database.transaction(() => {
      this.#insert("tasks", snapshot.task);
      for (const [part, { table }] of Object.entries(OWNED)) {
        for (const row of snapshot[part as keyof typeof OWNED]) this.#insert(table, row);
      }
    });
    this.#announce(snapshot.task.id as string);
  }

  /** Calls the listener after each change to a conversation has been stored. */
  onChange(listener: TaskListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  close(): void {
    this.#database.close();
  }

  #existing(id: string): TaskRecord {
    const task = this.getTask(id);
    if (!task) throw new Error(`task not found: ${id}`);
    return task;
  }

  #owned(part: keyof typeof OWNED, id: string): Row[] {
    const { table, order } = OWNED[part];
    return this.#database
      .prepare(`SELECT * FROM ${table} WHERE task_id = ? ORDER BY ${order}`)
      .all(id) as Row[];
  }

  #nextSeq(table: "task_messages" | "task_usage", id: string): number {
    const row = this.#database
      .prepare(`SELECT COALESCE(MAX(seq) + 1, 0) AS seq FROM ${table} WHERE task_id = ?`)
      .get(id) as { seq: number };
    return row.seq;
  }

  /** Only for rows of this store, as their column names become part of the statement. */
  #insert(table: string, row: Row): void {
    const columns = Object.keys(row);
    const places = columns.map(() => "?").join(", ");
    this.#run(
      `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places})`,
      Object.values(row),
    );
  }

  #run(sql: string, values: SqlValue[]): void {
    this.#database.prepare(sql).run(...values);
  }

  #announce(taskId: string): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener({ taskId });
      } catch {
        // The change is stored, and an error in one listener is nothing to the others.
      }
    }
  }
}

function now(): string {
  return new Date().toISOString();
}

function taskOf(row: Row): TaskRecord {
  return {
    id: row.id as string,
    status: row.status as TaskStatus,
    model: row.model as string | null,
    configJson: row.config_json as string,
    result: row.result as string | null,
    error: row.error as string | null,
    createdAt: row.created_at as string,
    updatedAt: row.updated_at as string,
  };
}
