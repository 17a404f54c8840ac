// Measures how long 10,000 documents take to reach a second device, compared with the work of the
// CRDT library alone: encoding them here, and decoding and storing them there. Also measures the
// longest time for which either device blocks other work.

import * as Automerge from "@automerge/automerge";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Document } from "../shared/documents.ts";
import { DocumentStore } from "../main/documents/document-store.ts";
import { initCrdtDoc } from "../main/sync/merging/crdt-document.ts";
import { toSnapshot } from "../main/sync/merging/crdt-shape.ts";
import { SyncEngine } from "../main/sync/engine/sync-engine.ts";
import { LogServer, transportTo, VAULT_KEY } from "../tests/stand-ins/sync-devices.ts";
import { timed, type Measured } from "./measure.ts";

const DOCUMENTS = 10_000;
const LONGEST_WAIT_MS = 50;

export default async function measureSync(): Promise<Measured[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  const server = new LogServer();
  const device = (name: string) => {
    const store = new DocumentStore(join(folder, `${name}.db`));
    const engine = new SyncEngine({
      dbPath: join(folder, `${name}-sync.db`),
      store,
      transport: transportTo(server, name),
      vaultKey: VAULT_KEY,
    });
    return { store, engine };
  };
  const here = device("here");
  const there = device("there");
  try {
    fill(here.store);
    // Half of it is measured before and half after, so that other work on the machine affects both.
    const documents = here.store.list();
    const before = await timed(() => crdtWorkAlone(documents.slice(DOCUMENTS / 2)));

    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await aMoment();
    const ms = await timed(async () => {
      here.engine.start();
      await here.engine.syncNow();
      there.engine.start();
      await there.engine.syncNow();
    });
    await aMoment();
    delay.disable();
    const after = await timed(() => crdtWorkAlone(documents.slice(0, DOCUMENTS / 2)));
    const floorMs = before + after;
    const { lastError } = there.engine.status();
    if (lastError || there.store.list().length !== DOCUMENTS)
      throw new Error(`missing: ${lastError}`);
    return [
      { name: `${DOCUMENTS} documents to a second device`, floorMs, ms, aim: 2 },
      {
        name: "longest wait meanwhile, of 50 ms",
        floorMs: LONGEST_WAIT_MS,
        ms: delay.max / 1e6,
        aim: 1,
      },
    ];
  } finally {
    for (const { store, engine } of [here, there]) {
      engine.close();
      store.close();
    }
    rmSync(folder, { recursive: true });
  }
}

/** A wait is the time between two looks at the clock, so one look is needed on each side. */
function aMoment(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, 5));
}

function fill(store: DocumentStore): void {
  store.transaction(() => {
    for (let number = 0; number < DOCUMENTS; number++) {
      store.create({
        type: number % 3 ? "note" : "todo",
        title: `Document ${number}`,
        body: `Line ${number} about the garden and the kitchen.\n\n`.repeat(10),
        data: { parentId: `folder-${number % 50}`, sortKey: "a0" },
        tags: ["home"],
      });
    }
  });
}

function crdtWorkAlone(documents: Document[]): void {
  for (const document of documents) {
    const state = initCrdtDoc(toSnapshot(document));
    Automerge.save(state);
    const changes = Automerge.getAllChanges(state);
    const copy = Automerge.getBackend(Automerge.init());
    copy.applyChanges(changes);
    copy.materialize("/");
    copy.save();
    copy.free();
    Automerge.free(state);
  }
}
