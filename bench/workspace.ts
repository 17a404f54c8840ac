// Measures opening a workspace with 10,000 documents in its search index, compared with reading
// their rows once. Also measures the longest time for which opening blocks other work.

import { join } from "node:path";
import { DesktopBackend } from "../main/host/backend/backend.ts";
import { DocumentStore } from "../main/documents/document-store.ts";
import { openDatabase } from "../main/store/sqlite.ts";
import { backendOptions } from "../tests/stand-ins/workspace.ts";
import { compare, fill, longestWait, median, timed, wait, type Measured } from "./measure.ts";

const DOCUMENTS = 10_000;

export default async function measureWorkspace(folder: string): Promise<Measured[]> {
  const path = join(folder, "documents.db");
  const store = new DocumentStore(path);
  fill(store, DOCUMENTS);
  store.close();
  const open = () => DesktopBackend.create(backendOptions(folder));
  // Opens the workspace once before measuring, so that work done only at the first opening, such
  // as building the index, doesn't fall into a measured round.
  await (await open()).close();

  const waits: number[] = [];
  const opening = await compare(
    { name: `opening ${DOCUMENTS} indexed documents`, rounds: 5, aim: 5 },
    () => timed(() => readRows(path)),
    async () => {
      let backend: DesktopBackend | undefined;
      let ms = 0;
      // One opening gives two results: `ms`, which goes back to `compare`, and the longest wait,
      // which is collected in `waits`.
      waits.push(
        await longestWait(async () => (ms = await timed(async () => (backend = await open())))),
      );
      // Closed after the clock has stopped, and before the next round opens the same files.
      await backend?.close();
      return ms;
    },
  );
  return [opening, wait("meanwhile", median(waits))];
}

/**
 * Opening and closing the connection count too, and `all()` builds an object for every row.
 */
function readRows(path: string): void {
  const database = openDatabase(path);
  database.prepare("SELECT * FROM documents").all();
  database.close();
}
