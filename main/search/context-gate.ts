// Decides whether something that was found for a message is sent along unasked. A wrong note
// misleads the model for the rest of the conversation, so most messages get nothing.

import type { ContextHit, RetrievedContext } from "../../shared/agent.ts";
import { excerpt } from "../../shared/text.ts";

/** Every document that is sent along is at least this similar. */
const CONTEXT_FLOOR = 0.6;
/** The best document must be this much better than the average of the others. */
const CONTEXT_MARGIN = 0.1;
/** With too few others to compare it with, the best document must be this similar. */
const CONTEXT_FLOOR_SOLO = 0.68;
const MARGIN_MIN_FIELD = 3;
const CONTEXT_MAX_HITS = 3;
const CONTEXT_HIT_CHAR_CAP = 600;
const CONTEXT_TOTAL_CHAR_CAP = 2000;
export const CONTEXT_SEARCH_LIMIT = 12;

const SHORTEST_USEFUL_TEXT = 16;

/** Null if nothing is good enough. Candidates that were found by words only don't count. */
export function gateContext(query: string, candidates: ContextHit[]): RetrievedContext | null {
  const documents = collapseToDocuments(candidates);
  const [best, ...others] = documents;
  if (!best) return null;

  const margin =
    documents.length >= MARGIN_MIN_FIELD ? best.similarity - meanSimilarity(others) : undefined;
  const isNear =
    margin === undefined
      ? best.similarity >= CONTEXT_FLOOR_SOLO
      : best.similarity >= CONTEXT_FLOOR && margin >= CONTEXT_MARGIN;
  if (!isNear) return null;

  const hits: ContextHit[] = [];
  let charsLeft = CONTEXT_TOTAL_CHAR_CAP;
  for (const document of documents) {
    if (hits.length === CONTEXT_MAX_HITS || document.similarity < CONTEXT_FLOOR || charsLeft <= 0)
      break;
    const text = truncate(document.text, Math.min(CONTEXT_HIT_CHAR_CAP, charsLeft));
    if (text.length < SHORTEST_USEFUL_TEXT && hits.length > 0) break;
    const { citation, source, docId, title, kind, similarity } = document;
    hits.push({ citation, source, docId, title, kind, text, similarity });
    charsLeft -= text.length;
  }
  return { query, hits, topSimilarity: best.similarity, margin: margin ?? 0 };
}

function collapseToDocuments(candidates: ContextHit[]): ContextHit[] {
  const best = new Map<string, ContextHit>();
  for (const candidate of candidates) {
    if (!Number.isFinite(candidate.similarity)) continue;
    const known = best.get(candidate.citation);
    if (!known || candidate.similarity > known.similarity) best.set(candidate.citation, candidate);
  }
  return [...best.values()].sort((a, b) => b.similarity - a.similarity);
}

function meanSimilarity(documents: ContextHit[]): number {
  return documents.reduce((sum, document) => sum + document.similarity, 0) / documents.length;
}

/** The ellipsis counts, too. */
function truncate(text: string, cap: number): string {
  const line = text.trim().replace(/\s+/g, " ");
  return line.length <= cap ? line : `${excerpt(line, cap, cap - 1, "").trimEnd()}…`;
}
