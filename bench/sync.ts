// Measures how long 10,000 documents take to reach a second device, compared with the work of the
// CRDT library alone: encoding them here, and decoding and storing them there. Also measures the
// longest time for which either device blocks other work.

import * as Automerge from "@automerge/automerge";
import { join } from "node:path";
import type { Document } from "../shared/documents.ts";
import { DocumentStore } from "../main/documents/document-store.ts";
import { initCrdtDoc } from "../main/sync/merging/crdt-document.ts";
import { toSnapshot } from "../main/sync/merging/crdt-shape.ts";
import { SyncEngine } from "../main/sync/engine/sync-engine.ts";
import { LogServer, transportTo, VAULT_KEY } from "../tests/stand-ins/sync-devices.ts";
import { fill, longestWait, timed, wait, type Measured } from "./measure.ts";

const DOCUMENTS = 10_000;

export default async function measureSync(folder: string): Promise<Measured[]> {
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
    fill(here.store, DOCUMENTS);
    // Half of it is measured before and half after, so that other work on the machine affects both.
    const documents = here.store.list();
    const before = await timed(() => crdtWorkAlone(documents.slice(DOCUMENTS / 2)));

    const sync = async () => {
      here.engine.start();
      await here.engine.syncNow();
      there.engine.start();
      await there.engine.syncNow();
    };
    let ms = 0;
    const waitedMs = await longestWait(async () => (ms = await timed(sync)));
    const after = await timed(() => crdtWorkAlone(documents.slice(0, DOCUMENTS / 2)));
    const floorMs = before + after;
    const { lastError } = there.engine.status();
    if (lastError || there.store.list().length !== DOCUMENTS)
      throw new Error(`missing: ${lastError}`);
    return [
      { name: `${DOCUMENTS} documents to a second device`, floorMs, ms, aim: 2 },
      wait("meanwhile", waitedMs),
    ];
  } finally {
    for (const { store, engine } of [here, there]) {
      engine.close();
      store.close();
    }
  }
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
