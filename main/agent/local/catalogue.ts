// The models that can run on this computer, and whether their files are there. The application
// downloads nothing; the user puts the files into the model folder.

import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { ModelInfo } from "../../../shared/agent.ts";
import type { LocalModelRow } from "../../../shared/settings.ts";

/**
 * Holds a fixed table of model files and works out where they lie and whether they can be used.
 * Settings give an id, resolveLocalSpec turns it into a spec, and modelPath turns the spec into a
 * path that the chat client loads. For the settings page, listLocalModels checks the files on disk
 * and adds the folder and the ready flag, the two fields this type leaves out. Nothing is cached,
 * so a file put in place shows up at the next call.
 */
export type LocalModelSpec = Omit<LocalModelRow, "folder" | "ready">;

/**
 * Serves both as the first entry of the picker and as the fallback of resolveLocalSpec. Its
 * sizeBytes, like that of the other specs, must be the exact length of the file, or the model is
 * listed as not ready.
 */
const DEFAULT_CHAT_MODEL: LocalModelSpec = {
  id: "qwen3.5-0.8b-q4_k_m",
  label: "Qwen 3.5 0.8B (Q4_K_M)",
  file: "Qwen3.5-0.8B-Q4_K_M.gguf",
  sizeBytes: 532_517_120,
  contextSize: 8192,
  quant: "Q4_K_M",
};

const PICKER_MODELS: readonly LocalModelSpec[] = [
  DEFAULT_CHAT_MODEL,
  {
    id: "gemma-4-e2b-q4_k_m",
    label: "Gemma 4 E2B (Q4_K_M)",
    file: "gemma-4-E2B-it-Q4_K_M.gguf",
    sizeBytes: 3_106_736_256,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "qwen3.5-2b-q4_k_m",
    label: "Qwen 3.5 2B (Q4_K_M)",
    file: "Qwen3.5-2B-Q4_K_M.gguf",
    sizeBytes: 1_280_835_840,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "qwen3.5-4b-q4_k_m",
    label: "Qwen 3.5 4B (Q4_K_M)",
    file: "Qwen3.5-4B-Q4_K_M.gguf",
    sizeBytes: 2_740_937_888,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "llama3.2-3b-q4_k_m",
    label: "Llama 3.2 3B Instruct (Q4_K_M)",
    file: "Llama-3.2-3B-Instruct-Q4_K_M.gguf",
    sizeBytes: 2_019_377_600,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "phi4-mini-q4_k_m",
    label: "Phi-4-mini 3.8B (Q4_K_M)",
    file: "Phi-4-mini-instruct-Q4_K_M.gguf",
    sizeBytes: 2_491_874_272,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "smollm3-3b-q4_k_m",
    label: "SmolLM3 3B (Q4_K_M)",
    file: "SmolLM3-3B-Q4_K_M.gguf",
    sizeBytes: 1_915_306_528,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
];

/** Other builds of a model above. Settings may name them, but the menu doesn't offer them. */
const GEMMA_ALT_BUILDS: readonly LocalModelSpec[] = [
  {
    id: "gemma-4-e2b-tremarly-q4_k_m",
    label: "Gemma 4 E2B (tremarly Q4_K_M)",
    file: "google_gemma-4-E2B-it-Q4_K_M.gguf",
    sizeBytes: 3_462_678_272,
    contextSize: 8192,
    quant: "Q4_K_M",
  },
  {
    id: "gemma-4-e2b-qat-q4_0",
    label: "Gemma 4 E2B (Google QAT q4_0)",
    file: "gemma-4-E2B_q4_0-it.gguf",
    sizeBytes: 3_349_514_112,
    contextSize: 8192,
    quant: "q4_0 (QAT)",
  },
];

export function resolveLocalSpec(id: string | null | undefined): LocalModelSpec {
  // Null, undefined and an id that is in neither list all end at the default model, so the caller
  // can't tell from the result that a saved id was unknown.
  const known = [...PICKER_MODELS, ...GEMMA_ALT_BUILDS].find((spec) => spec.id === id);
  return known ?? DEFAULT_CHAT_MODEL;
}

export function modelDir(): string {
  // With || an empty variable counts as unset too, and the folder is then .assistant/models in the
  // home directory.
  return process.env.ASSISTANT_MODEL_DIR || join(homedir(), ".assistant", "models");
}

export function modelPath({ file }: Pick<LocalModelSpec, "file">): string {
  return join(modelDir(), file);
}

/** Checks the size too, so that a file that is still being copied doesn't count. */
async function isModelDownloaded(spec: LocalModelSpec): Promise<boolean> {
  try {
    // A partial copy of 500,000,000 bytes of a 532,517,120 byte model gives false. The contents
    // aren't checked.
    return (await stat(modelPath(spec))).size === spec.sizeBytes;
  } catch {
    // Any failure of stat, be it a missing file or a folder that can't be read, means not ready,
    // so one bad path can't make the whole list fail.
    return false;
  }
}

export function listLocalModels(): Promise<LocalModelRow[]> {
  // The checks run side by side, yet the rows keep the order of PICKER_MODELS.
  return Promise.all(
    PICKER_MODELS.map(async (spec) => {
      const { id, label, file, quant, sizeBytes, contextSize } = spec;
      const ready = await isModelDownloaded(spec);
      return { id, label, file, folder: modelDir(), quant, sizeBytes, contextSize, ready };
    }),
  );
}

export function localModelInfo(spec: LocalModelSpec): ModelInfo {
  return {
    id: spec.id,
    ownedBy: "local",
    kind: "chat",
    contextWindow: spec.contextSize,
    maxOutputTokens: null,
    cacheTtlSeconds: null,
    pricing: null,
  };
}
