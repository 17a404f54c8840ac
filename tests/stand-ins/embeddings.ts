// Simulates an embedding model. Texts are similar if they have words in common, and the words of
// each group below count as the same.

import type { EmbeddingsProvider } from "../../main/search/types.ts";

const WIDTH = 256;

export interface WordEmbeddings extends EmbeddingsProvider {
  /** While this is set, calls throw it. */
  failure: Error | undefined;
  /** All texts so far, including questions. */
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
