// Measures opening a workspace with 10,000 documents in its search index, compared with reading
// their rows once. Also measures the longest time for which opening blocks other work.

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { DesktopBackend } from "../main/host/backend/backend.ts";
import { DocumentStore } from "../main/documents/document-store.ts";
import { openDatabase } from "../main/store/sqlite.ts";
import { backendOptions } from "../tests/stand-ins/workspace.ts";
import { median, timed, type Measured } from "./measure.ts";

const DOCUMENTS = 10_000;
const ROUNDS = 5;
const LONGEST_WAIT_MS = 50;

export default async function measureWorkspace(): Promise<Measured[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  try {
    fill(folder);
    await (await openWorkspace(folder)).close();

    const floor: number[] = [];
    const opening: number[] = [];
    const waits: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      floor.push(await timed(() => readRows(folder)));
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      await aMoment();
      let backend: DesktopBackend | undefined;
      opening.push(await timed(async () => (backend = await openWorkspace(folder))));
      await aMoment();
      delay.disable();
      waits.push(delay.max / 1e6);
      await backend?.close();
    }
    return [
      {
        name: `opening ${DOCUMENTS} indexed documents`,
        floorMs: median(floor),
        ms: median(opening),
        aim: 5,
      },
      {
        name: "longest wait meanwhile, of 50 ms",
        floorMs: LONGEST_WAIT_MS,
        ms: median(waits),
        aim: 1,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** A wait is the time between two looks at the clock, so one look is needed on each side. */
function aMoment(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 5));
}

function fill(folder: string): void {
  const store = new DocumentStore(join(folder, "documents.db"));
  store.transaction(() => {
    for (let number = 0; number < DOCUMENTS; number++) {
      store.create({
        type: number % 3 ? "note" : "todo",
        title: `Document ${number}`,
        body: `Line ${number} about the garden and the kitchen.\n\n`.repeat(10),
        data: number % 3 ? {} : { status: "open" },
        tags: ["home"],
      });
    }
  });
  store.close();
}

function readRows(folder: string): void {
  const database = openDatabase(join(folder, "documents.db"));
  database.prepare("SELECT * FROM documents").all();
  database.close();
}

function openWorkspace(folder: string): Promise<DesktopBackend> {
  return DesktopBackend.create(backendOptions(folder));
}
