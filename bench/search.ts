// Measures searching 100,000 passages by words and meaning, and updating the index for 10,000
// documents when a workspace opens.
// npm run bench -- search

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import * as sqliteVec from "sqlite-vec";
import { DocumentStore } from "../main/documents/document-store.ts";
import { ChunkIndex } from "../main/search/chunk-index.ts";
import { chunkDocument } from "../main/search/chunker.ts";
import { documentStoreDatasource } from "../main/search/datasources.ts";
import { SearchService } from "../main/search/search-service.ts";
import { openDatabase } from "../main/store/sqlite.ts";
import { type Measured, median, timed } from "./measure.ts";

const PASSAGES = 100_000;
const DOCUMENTS = 10_000;
const WIDTH = 384;
const WORDS =
  "garden basil water morning letter train ticket window kitchen bread coffee meeting report friday river summer paper music winter market".split(
    " ",
  );

export default async function measureSearch(): Promise<Measured[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  try {
    return [await measureHybrid(join(folder, "a.db")), ...(await measureOpening(folder))];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function measureHybrid(path: string): Promise<Measured> {
  fillIndex(path);
  const byHand = openDatabase(path);
  byHand.loadExtension?.(sqliteVec.getLoadablePath());
  const keyword = byHand.prepare(
    `SELECT rowid, snippet(chunks_fts, 1, '', '', ' … ', 16) FROM chunks_fts
     WHERE chunks_fts MATCH ? ORDER BY rank LIMIT 64`,
  );
  const near = byHand.prepare(
    "SELECT rowid, distance FROM chunks_vec WHERE embedding MATCH ? AND k = 64",
  );

  const embed = (texts: string[]) => Promise.resolve(texts.map((text) => aVector(text.length)));
  const service = new SearchService({ indexPath: path, embeddings: { embed } });
  const floor: number[] = [];
  const measured: number[] = [];
  for (let round = 0; round < 20; round++) {
    const query = `${aWord(round)} number${round * 977}`;
    const match = query.replace(" ", " OR ");
    const vector = new Uint8Array(aVector(query.length).buffer);
    floor.push(await timed(() => [keyword.all(match), near.all(vector)]));
    measured.push(await timed(() => service.search({ query })));
  }
  service.close();
  byHand.close();
  return {
    name: "hybrid search of 100,000 passages",
    floorMs: median(floor),
    ms: median(measured),
    aim: 1.5,
  };
}

function fillIndex(path: string): void {
  const database = openDatabase(path);
  const index = new ChunkIndex({ db: database });
  index.ensureVectorTable(WIDTH);
  for (let from = 0; from < PASSAGES; from += 5000) {
    database.transaction(() => {
      for (let number = from; number < from + 5000; number++) {
        const document = { docId: String(number), title: `Note ${number}`, text: aText(number) };
        index.upsertDoc("docs", document, chunkDocument(document));
      }
      const pending = index.pendingEmbedding(5000);
      index.storeEmbeddings(
        pending.map(({ id, contentHash }) => ({ id, contentHash, vector: aVector(id) })),
      );
    });
  }
  index.close();
}

async function measureOpening(folder: string): Promise<Measured[]> {
  const documentsPath = join(folder, "documents.db");
  const store = new DocumentStore(documentsPath);
  store.transaction(() => {
    for (let number = 0; number < DOCUMENTS; number++) {
      store.create({ type: "note", title: `Note ${number}`, body: aText(number) });
    }
  });

  const open = async () => {
    const service = new SearchService({ indexPath: join(folder, "search.db") });
    await service.addDatasource(documentStoreDatasource(store));
    service.close();
  };
  const filling = await longestBlock(open);
  const opening: number[] = [];
  const reading: number[] = [];
  for (let round = 0; round < 5; round++) {
    opening.push(await timed(open));
    const database = openDatabase(documentsPath);
    reading.push(await timed(() => database.prepare("SELECT * FROM documents").all()));
    database.close();
  }
  store.close();
  return [
    {
      name: "opening with 10,000 indexed documents",
      floorMs: median(reading),
      ms: median(opening),
      aim: 5,
    },
    { name: "longest block while indexing them, of 50 ms", floorMs: 50, ms: filling, aim: 1 },
  ];
}

/** The longest time that other work had to wait. */
async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let running = true;
  const beat = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (running) setImmediate(beat);
  };
  beat();
  await work();
  running = false;
  return longest;
}

function aWord(number: number): string {
  return WORDS[number % WORDS.length] ?? "";
}

function aText(number: number): string {
  const words = Array.from({ length: 80 }, (_, at) => aWord(number * 13 + at * at));
  return `${words.join(" ")} number${number}`;
}

function aVector(seed: number): Float32Array {
  const vector = Float32Array.from({ length: WIDTH }, (_, at) => Math.sin(seed * 12.9 + at * 78.2));
  const length = Math.hypot(...vector);
  return vector.map((value) => value / length);
}
