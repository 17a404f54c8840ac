// Turns texts into vectors with a model on this computer, for search by meaning. All vectors have
// length 1, so their distance alone says how similar two texts are.

import { access } from "node:fs/promises";
import { basename } from "node:path";
import type { Llama, LlamaEmbeddingContext, LlamaModel, Token } from "node-llama-cpp";
import { errorText } from "../../lib/errors.ts";
import { DEFAULT_EMBEDDING_MODEL, modelPath, type LocalModelSpec } from "./catalogue.ts";
import { sharedRuntime } from "./runtime.ts";

/** In its training the model got this text before questions, but not before passages. */
const BGE_QUERY_PREFIX = "Represent this sentence for searching relevant passages: ";

const DEFAULT_DIMS = 384;
/** The runtime adds one token at the start and one at the end. */
const ADDED_TOKENS = 2;

export type EmbeddingMode = "passage" | "query";

export interface EmbeddingStats {
  count: number;
  ms: number;
  textsPerSec: number;
  mode: EmbeddingMode;
}

export interface LocalEmbeddingsOptions {
  spec?: LocalModelSpec;
  modelPath?: string;
  contextSize?: number;
  gpuLayers?: number | "max";
  queryPrefix?: string;
  /** A runtime to share; when absent, the one of the process. */
  llama?: Llama;
  onStats?: (stats: EmbeddingStats) => void;
}

export class LocalEmbeddingsError extends Error {
  override readonly name = "LocalEmbeddingsError";
  /** If false, trying again later won't help. */
  readonly retryable: boolean;
  readonly status = null;

  constructor(message: string, retryable = true, cause?: unknown) {
    super(message, { cause });
    this.retryable = retryable;
  }
}

interface LoadedModel {
  model: LlamaModel;
  context: LlamaEmbeddingContext;
}

export class LocalEmbeddingsClient {
  readonly dims: number;
  readonly modelId: string;
  readonly #options: LocalEmbeddingsOptions;
  readonly #modelPath: string;
  readonly #contextSize: number;
  #loaded: LoadedModel | undefined;
  #loading: Promise<LoadedModel> | undefined;
  loadMs: number | undefined;

  constructor(options: LocalEmbeddingsOptions = {}) {
    const { spec = DEFAULT_EMBEDDING_MODEL } = options;
    this.#options = options;
    this.#modelPath = options.modelPath ?? modelPath(spec);
    this.#contextSize = options.contextSize ?? spec.contextSize;
    this.dims = spec.dims ?? DEFAULT_DIMS;
    this.modelId = spec.id;
  }

  get loaded(): boolean {
    return this.#loaded !== undefined;
  }

  async load(): Promise<void> {
    await this.#ready();
  }

  embed(texts: string[]): Promise<number[][]> {
    return this.embedTexts(texts, "passage");
  }

  embedPassages(texts: string[]): Promise<number[][]> {
    return this.embedTexts(texts, "passage");
  }

  embedQueries(queries: string[]): Promise<number[][]> {
    return this.embedTexts(queries, "query");
  }

  async embedQuery(query: string): Promise<number[]> {
    const [vector] = await this.embedQueries([query]);
    if (!vector) throw new LocalEmbeddingsError("local embedding returned no vector");
    return vector;
  }

  /** One vector for each text, in order. A blank text gives zeros without any work. */
  async embedTexts(texts: string[], mode: EmbeddingMode = "passage"): Promise<number[][]> {
    if (texts.length === 0) return [];
    const loaded = await this.#ready();
    const start = performance.now();
    const vectors: number[][] = [];
    for (const text of texts) vectors.push(await this.#embedOne(loaded, text, mode));

    const ms = performance.now() - start;
    const textsPerSec = ms > 0 ? (texts.length / ms) * 1000 : 0;
    this.#options.onStats?.({ count: texts.length, ms, textsPerSec, mode });
    return vectors;
  }

  async #embedOne(loaded: LoadedModel, text: string, mode: EmbeddingMode): Promise<number[]> {
    if (!text?.trim()) return new Array<number>(this.dims).fill(0);
    const { queryPrefix = BGE_QUERY_PREFIX } = this.#options;
    const input = mode === "query" ? queryPrefix + text : text;
    let vector: readonly number[];
    try {
      ({ vector } = await loaded.context.getEmbeddingFor(this.#fitted(loaded.model, input)));
    } catch (error) {
      throw new LocalEmbeddingsError(`local embedding failed: ${errorText(error)}`);
    }
    if (vector.length !== this.dims) {
      throw new LocalEmbeddingsError(
        `local embedding returned ${vector.length} dims, expected ${this.dims}`,
        false,
      );
    }
    return l2Normalize([...vector]);
  }

  /** Cuts long texts: the beginning says most, and one text must not fail the whole batch. */
  #fitted(model: LlamaModel, text: string): string | Token[] {
    const budget = Math.max(1, this.#contextSize - ADDED_TOKENS);
    const tokens = model.tokenize(text);
    return tokens.length <= budget ? text : tokens.slice(0, budget);
  }

  #ready(): Promise<LoadedModel> {
    if (this.#loaded) return Promise.resolve(this.#loaded);
    this.#loading ??= this.#load().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  async #load(): Promise<LoadedModel> {
    const { gpuLayers = "max", llama } = this.#options;
    const start = performance.now();
    let model: LlamaModel | undefined;
    let loaded: LoadedModel;
    try {
      // Checked first, because loading the runtime blocks the process for a third of a second.
      await access(this.#modelPath);
      const runtime = llama ?? (await sharedRuntime());
      model = await runtime.loadModel({ modelPath: this.#modelPath, gpuLayers });
      const context = await model.createEmbeddingContext({
        // The runtime keeps one place free, so this asks for one more.
        contextSize: this.#contextSize + 1,
        // Indexing happens while the user works, so it gets only half of the cores.
        threads: Math.max(1, Math.floor(runtime.cpuMathCores / 2)),
      });
      loaded = { model, context };
    } catch (error) {
      // The next call tries again, and then the model must not be in memory twice.
      await model?.dispose();
      throw new LocalEmbeddingsError(
        `local embedding model failed to load (${basename(this.#modelPath)}): ${errorText(error)}`,
        true,
        error,
      );
    }

    this.#loaded = loaded;
    const width = loaded.model.embeddingVectorSize;
    if (width && width !== this.dims) {
      throw new LocalEmbeddingsError(
        `local embedding model dims mismatch: catalog says ${this.dims}, model reports ${width}`,
        false,
      );
    }
    this.loadMs = performance.now() - start;
    return loaded;
  }
}

/** Scales a vector to length 1, in place. A vector of zeros stays as it is. */
function l2Normalize(vector: number[]): number[] {
  const norm = Math.hypot(...vector);
  if (norm === 0 || !Number.isFinite(norm)) return vector;
  for (let at = 0; at < vector.length; at++) vector[at]! /= norm;
  return vector;
}

let shared: LocalEmbeddingsClient | undefined;

export function localEmbeddings(): LocalEmbeddingsClient {
  return (shared ??= new LocalEmbeddingsClient());
}
