// Joins several lists of results into one ranking. Their scores can't be compared, so only the
// places count.

import type { MatchedBy } from "./types.ts";

/** The higher this is, the less a first place counts compared with a later one. */
const RRF_K = 60;

interface RankedLists {
  keyword: { id: number; snippet: string }[];
  semantic: { id: number; distance: number }[];
  live: { id: number }[];
}

export interface FusedHit {
  id: number;
  score: number;
  matched: MatchedBy[];
  snippet?: string;
  semanticSimilarity?: number;
}

export function fuseHits(lists: RankedLists, limit: number): FusedHit[] {
  const fused = new Map<number, FusedHit>();
  const count = (id: number, position: number, list: MatchedBy): FusedHit => {
    const hit = fused.get(id) ?? { id, score: 0, matched: [] };
    fused.set(id, hit);
    hit.score += 1 / (RRF_K + position + 1);
    if (!hit.matched.includes(list)) hit.matched.push(list);
    return hit;
  };

  lists.keyword.forEach(({ id, snippet }, position) => {
    count(id, position, "keyword").snippet = snippet;
  });
  lists.semantic.forEach(({ id, distance }, position) => {
    // For vectors of length 1, this is the cosine of their angle.
    const similarity = Math.min(1, Math.max(-1, 1 - distance ** 2 / 2));
    count(id, position, "semantic").semanticSimilarity = similarity;
  });
  lists.live.forEach(({ id }, position) => void count(id, position, "live"));
  return [...fused.values()].sort((a, b) => b.score - a.score).slice(0, limit);
}
