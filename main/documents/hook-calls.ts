// The calls of plugin hooks that are still to be made. Each call is stored in the same transaction
// as its change, so a crash can't separate the two.

import type { DocumentChange } from "../../shared/documents.ts";
import type { SqlDriver } from "../store/sqlite.ts";

// AUTOINCREMENT never uses a number twice. A hook may still write after its call was deleted.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS hook_calls (
    place INTEGER PRIMARY KEY AUTOINCREMENT,
    plugin_id TEXT NOT NULL,
    impl TEXT NOT NULL,
    params_json TEXT NOT NULL
  );
`;

export interface ChangeHookParams {
  id: string;
  kind: DocumentChange["kind"];
  type?: string;
  title?: string;
}

interface HookCallRow {
  place: number;
  plugin_id: string;
  impl: string;
  params_json: string;
}

export class HookCalls {
  readonly #database: SqlDriver;

  constructor(database: SqlDriver) {
    this.#database = database;
    database.exec(SCHEMA);
  }

  add(pluginId: string, impl: string, params: ChangeHookParams): void {
    this.#database.run`INSERT INTO hook_calls (plugin_id, impl, params_json)
      VALUES (${pluginId}, ${impl}, ${JSON.stringify(params)})`;
  }

  first() {
    const row = this.#database.get<HookCallRow>("SELECT * FROM hook_calls ORDER BY place LIMIT 1");
    if (!row) return undefined;
    const { place, plugin_id: pluginId, impl, params_json: json } = row;
    return { place, pluginId, impl, params: JSON.parse(json) as ChangeHookParams };
  }

  remove(place: number): void {
    this.#database.run`DELETE FROM hook_calls WHERE place = ${place}`;
  }
}
