// Notes which timers of plugins have had their first run on this device. The plugin's document
// lists them too, but anybody in the workspace could remove a run there, and the timer would run
// again with this user's rights.

import type { SqlDriver } from "../store/sqlite.ts";

// These rows stay for a deleted document, which may be restored and is still approved.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS timer_runs (
    document_id TEXT NOT NULL,
    run TEXT NOT NULL,
    PRIMARY KEY (document_id, run)
  );
`;

export class TimerRuns {
  readonly #database: SqlDriver;

  constructor(database: SqlDriver) {
    this.#database = database;
    database.exec(SCHEMA);
  }

  add(documentId: string, run: string): void {
    this.#database.run`INSERT OR IGNORE INTO timer_runs VALUES (${documentId}, ${run})`;
  }

  has(documentId: string, run: string): boolean {
    const row = this.#database.get`SELECT 1 FROM timer_runs
      WHERE document_id = ${documentId} AND run = ${run}`;
    return row !== undefined;
  }

  keepOnly(documentId: string, runs: string[]): void {
    this.#database.run`DELETE FROM timer_runs WHERE document_id = ${documentId}
      AND run NOT IN (SELECT value FROM json_each(${JSON.stringify(runs)}))`;
  }
}
