// Opens the databases that a workspace needs. If a file is missing, the workspace would look as if
// somebody had emptied it, so the user is told. If one file is damaged, the others still open.

import { join } from "node:path";
import { SqliteTaskStore } from "../../agent/task-store.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { errorText } from "../../lib/errors.ts";
import { readJson, writeJson } from "../../lib/files.ts";
import { isDamage, openStore, setDatabaseAside } from "../../store/sqlite.ts";

export const DOCUMENTS_LOST =
  "The notes and other documents of this workspace were missing, so it opened empty. A copy of documents.db can be put back while Velmora is closed.";
export const TASKS_SET_ASIDE =
  "The conversations of this workspace could not be read. Their damaged file was set aside; everything else is here.";
export const SETTINGS_SET_ASIDE =
  "The settings of this workspace could not be read, so they are as in a new one. Their damaged file was set aside. Enter your model servers again under Settings → Model.";

/** Contains the id of the document store that was here last time. */
const NOTE_FILE = "store.json";

export function openDocuments(folder: string, key?: Uint8Array) {
  const path = join(folder, "documents.db");
  const store = explained(folder, () =>
    openStore(path, key, (database) => new DocumentStore(database)),
  );
  const noteFile = join(folder, NOTE_FILE);
  const known = (readJson(noteFile) as { documents?: string } | undefined)?.documents;
  const id = store.storeId();
  if (known !== id) writeJson(noteFile, { documents: id });
  const isLost = known !== undefined && known !== id && store.list({ limit: 1 }).length === 0;
  return { store, isLost };
}

/** Call this after the documents have opened, because that shows that the key is right. */
export function openTasks(folder: string, key?: Uint8Array) {
  const path = join(folder, "tasks.db");
  const open = () =>
    openStore(path, key, (database) => {
      const tasks = new SqliteTaskStore(database);
      // This reads all conversations, to notice a damaged one.
      database.prepare("SELECT count(*) FROM tasks WHERE status = 'running'").get();
      return tasks;
    });
  try {
    return { tasks: open(), isDamaged: false };
  } catch (error) {
    if (!isDamage(error)) throw error;
    console.error(`[backend] conversations set aside: ${errorText(error)}`);
    setDatabaseAside(path);
    return { tasks: open(), isDamaged: true };
  }
}

/** Adds to SQLite's message which file is damaged and what the user can do. */
function explained<T>(folder: string, open: () => T): T {
  try {
    return open();
  } catch (error) {
    if (!isDamage(error)) throw error;
    throw new Error(
      `The file documents.db is damaged (${errorText(error)}). Put a copy of it in its place, or move it away to begin anew, then try again. It lies in ${folder}`,
      { cause: error },
    );
  }
}
