// Turns texts into vectors with a model on this computer, for search by meaning. All vectors have
// length 1, so their distance alone says how similar two texts are.

import { access } from "node:fs/promises";
import { basename } from "node:path";
import type { Llama, LlamaEmbeddingContext, LlamaModel, Token } from "node-llama-cpp";
import { errorText } from "../../lib/errors.ts";
import { modelPath } from "./catalogue.ts";
import { sharedRuntime } from "./runtime.ts";

/** In its training the model got this text before questions, but not before passages. */
const BGE_QUERY_PREFIX = "Represent this sentence for searching relevant passages: ";

const MODEL = {
  id: "bge-small-en-v1.5-q8_0",
  file: "bge-small-en-v1.5-q8_0.gguf",
  contextSize: 512,
  /** How many numbers a vector has. */
  dims: 384,
};
/** The runtime adds one token at the start and one at the end. */
const ADDED_TOKENS = 2;

export interface LocalEmbeddingsOptions {
  modelPath?: string;
  queryPrefix?: string;
  /** A runtime to share; when absent, the one of the process. */
  llama?: Llama;
}

export class LocalEmbeddingsError extends Error {
  override readonly name = "LocalEmbeddingsError";
  /** If false, trying again later won't help. */
  readonly retryable: boolean;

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
  readonly modelId = MODEL.id;
  readonly #options: LocalEmbeddingsOptions;
  readonly #modelPath: string;
  #loaded: LoadedModel | undefined;
  #loading: Promise<LoadedModel> | undefined;

  constructor(options: LocalEmbeddingsOptions = {}) {
    this.#options = options;
    this.#modelPath = options.modelPath ?? modelPath(MODEL);
  }

  /** One vector for each text, in order. A blank text gives zeros without any work. */
  async embed(texts: string[]): Promise<number[][]> {
    const vectors: number[][] = [];
    for (const text of texts) vectors.push(await this.#embedOne(text));
    return vectors;
  }

  embedQuery(query: string): Promise<number[]> {
    const { queryPrefix = BGE_QUERY_PREFIX } = this.#options;
    return this.#embedOne(query.trim() && queryPrefix + query);
  }

  async #embedOne(text: string): Promise<number[]> {
    const { model, context } = await this.#ready();
    if (!text.trim()) return new Array<number>(MODEL.dims).fill(0);
    let vector: readonly number[];
    try {
      ({ vector } = await context.getEmbeddingFor(this.#fitted(model, text)));
    } catch (error) {
      throw new LocalEmbeddingsError(`local embedding failed: ${errorText(error)}`);
    }
    if (vector.length !== MODEL.dims) {
      throw new LocalEmbeddingsError(
        `local embedding returned ${vector.length} dims, expected ${MODEL.dims}`,
        false,
      );
    }
    return l2Normalize([...vector]);
  }

  /** Cuts long texts: the beginning says most, and one text must not fail the whole batch. */
  #fitted(model: LlamaModel, text: string): string | Token[] {
    const budget = Math.max(1, MODEL.contextSize - ADDED_TOKENS);
    const tokens = model.tokenize(text);
    return tokens.length <= budget ? text : tokens.slice(0, budget);
  }

  #ready(): Promise<LoadedModel> {
    if (this.#loaded) return Promise.resolve(this.#loaded);
    this.#loading ??= this.#load().finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  async #load(): Promise<LoadedModel> {
    let model: LlamaModel | undefined;
    let loaded: LoadedModel;
    try {
      // Checked first, because loading the runtime blocks the process for a third of a second.
      await access(this.#modelPath);
      const runtime = this.#options.llama ?? (await sharedRuntime());
      model = await runtime.loadModel({ modelPath: this.#modelPath, gpuLayers: "max" });
      const context = await model.createEmbeddingContext({
        // The runtime keeps one place free, so this asks for one more.
        contextSize: MODEL.contextSize + 1,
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
    if (width && width !== MODEL.dims) {
      throw new LocalEmbeddingsError(
        `local embedding model dims mismatch: catalog says ${MODEL.dims}, model reports ${width}`,
        false,
      );
    }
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
