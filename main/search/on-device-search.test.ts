/*
 * Runs the search with a tiny embedding model loaded through node-llama-cpp and an index file on
 * disk that is opened with a key. It covers the path from stored notes to vectors to a hit that
 * shares no word with the query, and then looks into the file itself.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getLlama, LlamaLogLevel } from "node-llama-cpp";
import { expect, test } from "vitest";
import { writeEmbeddingModel } from "../../tests/stand-ins/tiny-models.ts";
import { LocalEmbeddingsClient } from "../agent/local/embeddings.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { documentStoreDatasource } from "./datasources.ts";
import { SearchService } from "./search-service.ts";

test("a model on this machine finds other words for the same thing, in an encrypted index", async () => {
  const folder = mkdtempSync(join(tmpdir(), "search-"));
  const modelPath = join(folder, "embed.gguf");
  const indexPath = join(folder, "search.db");
  writeEmbeddingModel(modelPath);
  const logLevel = LlamaLogLevel.error;
  // Uses the processor alone with one thread, and fails rather than compiling the library when no
  // ready binary fits.
  const llama = await getLlama({ gpu: false, build: "never", maxThreads: 1, logLevel });
  const store = new DocumentStore(":memory:");
  const service = new SearchService({
    indexPath,
    key: Buffer.alloc(32, 7),
    embeddings: new LocalEmbeddingsClient({ modelPath, llama, queryPrefix: "" }),
  });
  try {
    store.create({ type: "note", title: "automobile", body: "red automobile" });
    store.create({ type: "note", title: "kitchen", body: "pots and pans" });
    await service.addDatasource(documentStoreDatasource(store));
    // Neither note contains "car", and there are no vectors yet.
    expect(await service.search({ query: "car" })).toEqual([]);

    expect(await service.pumpEmbeddings()).toBe(2);
    const [hit] = await service.search({ query: "car" });
    expect(hit).toMatchObject({ title: "automobile", matched: ["semantic"] });
    // The word has just been found through this index, so its absence from the bytes shows that
    // the text isn't stored in the clear.
    expect(readFileSync(indexPath).includes("automobile")).toBe(false);
  } finally {
    // The service is closed first, as it still uses the model and holds the index file in the
    // folder that is removed last.
    service.close();
    await llama.dispose();
    rmSync(folder, { recursive: true });
  }
});
