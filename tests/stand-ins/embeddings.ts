// Embeddings that need no model: texts are as near as the share of words they have in
// common. Words of one group below mean the same.

import type { EmbeddingsProvider } from "../../main/search/types.ts";

const WIDTH = 256;

export interface WordEmbeddings extends EmbeddingsProvider {
  /** Thrown by the next calls while set. */
  failure: Error | undefined;
  /** Texts embedded so far, questions among them. */
  texts: string[];
  modelId: string;
}

export function wordEmbeddings(synonyms: string[][] = []): WordEmbeddings {
  const meaning = new Map(synonyms.flatMap((group) => group.map((word) => [word, group[0]!])));
  const vectorOf = (text: string) => {
    const vector = new Float32Array(WIDTH);
    for (const word of new Set(text.toLowerCase().match(/\p{L}{3,}/gu))) {
      vector[placeOf(meaning.get(word) ?? word)]! += 1;
    }
    const length = Math.hypot(...vector) || 1;
    return vector.map((value) => value / length);
  };

  const provider: WordEmbeddings = {
    failure: undefined,
    texts: [],
    modelId: "words",
    embed: (texts) => {
      if (provider.failure) return Promise.reject(provider.failure);
      provider.texts.push(...texts);
      return Promise.resolve(texts.map(vectorOf));
    },
  };
  return provider;
}

function placeOf(word: string): number {
  let place = 7;
  for (const character of word) place = (place * 31 + character.charCodeAt(0)) % 65_521;
  return place % WIDTH;
}
