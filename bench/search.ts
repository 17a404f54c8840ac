// Measures searching 100,000 passages by words and meaning, and how long other work has to wait
// while documents are indexed.
// npm run bench -- search

import { join } from "node:path";
import * as sqliteVec from "sqlite-vec";
import { DocumentStore } from "../main/documents/document-store.ts";
import { ChunkIndex } from "../main/search/chunk-index.ts";
import { chunkDocument } from "../main/search/chunker.ts";
import { documentStoreDatasource } from "../main/search/datasources.ts";
import { SearchService } from "../main/search/search-service.ts";
import { openDatabase } from "../main/store/sqlite.ts";
import { aText, aWord, compare, fill, longestWait, timed, wait, type Measured } from "./measure.ts";

const PASSAGES = 100_000;
/**
 * The vector table is created for this length, so `aVector` has to make vectors of exactly this
 * length, for passages and queries alike.
 */
const WIDTH = 384;

export default async function measureSearch(folder: string): Promise<Measured[]> {
  return [await measureHybrid(join(folder, "a.db")), await measureIndexing(folder)];
}

/**
 * The index is filled and closed first. Then two connections read the same file: one runs the two
 * plain queries, the other belongs to the search service.
 */
async function measureHybrid(path: string): Promise<Measured> {
  fillIndex(path);
  const byHand = openDatabase(path);
  // An extension is loaded per connection, and without it this one could not query `chunks_vec`.
  byHand.loadExtension?.(sqliteVec.getLoadablePath());
  const keyword = byHand.prepare(
    `SELECT rowid, snippet(chunks_fts, 1, '', '', ' … ', 16) FROM chunks_fts
     WHERE chunks_fts MATCH ? ORDER BY rank LIMIT 64`,
  );
  const near = byHand.prepare(
    "SELECT rowid, distance FROM chunks_vec WHERE embedding MATCH ? AND k = 64",
  );

  // The vector depends only on the length of the text. The plain query below uses
  // `aVector(query.length)` and so looks for the same neighbours as the service.
  const embed = (texts: string[]) => Promise.resolve(texts.map((text) => aVector(text.length)));
  const service = new SearchService({ indexPath: path, embeddings: { embed } });
  const aQuery = (round: number) => `${aWord(round)} number${round * 977}`;
  const measured = await compare(
    { name: "hybrid search of 100,000 passages", rounds: 20, aim: 1.5 },
    (round) => {
      const query = aQuery(round);
      // The extension takes a vector as the raw bytes of its 32-bit floats. It is made before the
      // clock starts, so the plain side is timed for its two queries alone.
      const vector = new Uint8Array(aVector(query.length).buffer);
      // Round 2 asks for a word and `number1954`. With OR between them, a passage that has either
      // one matches.
      return timed(() => [keyword.all(query.replace(" ", " OR ")), near.all(vector)]);
    },
    (round) => timed(() => service.search({ query: aQuery(round) })),
  );
  service.close();
  byHand.close();
  return measured;
}

function fillIndex(path: string): void {
  const database = openDatabase(path);
  const index = new ChunkIndex({ db: database });
  index.ensureVectorTable(WIDTH);
  // Takes 20 transactions of 5,000 documents. Each one stores the texts and then their vectors, so
  // both are committed together.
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

/**
 * This service gets no `embeddings`, unlike the one in `measureHybrid`, so no vectors are made by
 * this code while the documents are indexed.
 */
async function measureIndexing(folder: string): Promise<Measured> {
  const store = new DocumentStore(join(folder, "documents.db"));
  fill(store, 10_000);
  const service = new SearchService({ indexPath: join(folder, "search.db") });
  const ms = await longestWait(() => service.addDatasource(documentStoreDatasource(store)));
  service.close();
  store.close();
  return wait("while indexing documents", ms);
}

/**
 * The same seed gives the same vector, so runs can be compared. Dividing by the length, which is
 * roughly √192 ≈ 13.9 for 384 sine values, makes each vector one unit long.
 */
function aVector(seed: number): Float32Array {
  const vector = Float32Array.from({ length: WIDTH }, (_, at) => Math.sin(seed * 12.9 + at * 78.2));
  const length = Math.hypot(...vector);
  return vector.map((value) => value / length);
}
