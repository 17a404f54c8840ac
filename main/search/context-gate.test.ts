/*
 * Checks which found passages gateContext lets through. The first group passes it made-up
 * similarities, so that each threshold can be tried with plain numbers. The second runs real
 * questions through a DocumentStore and a SearchService and hands the hits to the gate in the
 * shape it expects. Those tests share one index, which is filled and embedded once before they
 * run.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { wordEmbeddings } from "../../tests/stand-ins/embeddings.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { CONTEXT_SEARCH_LIMIT, gateContext } from "./context-gate.ts";
import { documentStoreDatasource } from "./datasources.ts";
import { SearchService } from "./search-service.ts";

const aCandidate = (
  similarity: number,
  docId = String(similarity),
  text = "a text of some length",
) => ({
  citation: `docs:${docId}`,
  source: "docs",
  docId,
  title: "T",
  kind: "note",
  text,
  similarity,
});

describe("what goes with a message", () => {
  // With fewer than three documents only the best one's own 0.68 counts, which is why 0.7 passes
  // and 0.67 doesn't. From three on, the lead over the average of the others decides: 0.8 against
  // 0.75, 0.74 and 0.73 leads by 0.06, less than the 0.1 needed. In the next case the others
  // average about 0.56, so 0.8 passes and takes 0.62 along, while 0.55 is below the floor of 0.6.
  const cases = [
    { name: "two near documents", given: [0.7, 0.65], taken: [0.7, 0.65] },
    { name: "nothing when the only one is not near enough", given: [0.67], taken: [] },
    { name: "nothing when none stands out", given: [0.8, 0.75, 0.74, 0.73], taken: [] },
    { name: "the best that stand out", given: [0.5, 0.8, 0.62, 0.55], taken: [0.8, 0.62] },
    { name: "three at most", given: [0.9, 0.8, 0.8, 0.8, 0.1, 0.1, 0.1], taken: [0.9, 0.8, 0.8] },
    { name: "nothing that only shares words", given: [Number.NaN], taken: [] },
  ];
  for (const { name, given, taken } of cases) {
    test(name, () => {
      // The position serves as the id, because equal similarities would otherwise give equal
      // citations and collapse into one document.
      const candidates = given.map((similarity, position) => aCandidate(similarity, `${position}`));
      const hits = gateContext("q", candidates)?.hits ?? [];
      expect(hits.map((hit) => hit.similarity)).toEqual(taken);
    });
  }

  test("one passage of each document, the nearest", () => {
    const context = gateContext("q", [
      aCandidate(0.7, "a", "worse"),
      aCandidate(0.9, "a", "short"),
    ]);
    // The margin is 0 because a single document has nothing to be compared with. Its text of five
    // characters is kept, since the minimum length applies only after the first hit.
    expect(context).toMatchObject({ hits: [{ text: "short" }], topSimilarity: 0.9, margin: 0 });
  });

  test("no more text than a conversation should carry", () => {
    const long = "word ".repeat(400);
    // The long text is cut to 600 characters. That leaves 1400 of the total, so "tiny" is dropped
    // for being shorter than 16 characters and not for lack of room.
    const hits = gateContext("q", [aCandidate(0.9, "a", long), aCandidate(0.8, "b", "tiny")])?.hits;
    expect(hits).toHaveLength(1);
    expect(hits?.[0]?.text).toMatch(/word…$/);
    expect(hits?.[0]?.text.length).toBeLessThanOrEqual(600);
  });
});

describe("questions about a small notebook", () => {
  const store = new DocumentStore(":memory:");
  // Questions and notes use different words of the same group, such as "mend" for a note that says
  // "repair" and "fix".
  const embeddings = wordEmbeddings([
    ["car", "automobile"],
    ["repair", "fix", "mend"],
    ["doctor", "physician"],
    ["wifi", "network", "internet"],
  ]);
  const service = new SearchService({ embeddings });
  const notes = {
    "Car repair": "Automobile garage: fix brakes, Monday.",
    "Wifi password": "Guest network password: sunflower.",
    "Physician appointment": "Doctor Lind, Friday.",
    "Bread recipe": "Flour, water, salt; bake forty minutes.",
    "Books to read": "Poetry, travel stories, history.",
    "Balcony plants": "Water basil and mint every morning.",
    "Holiday packing": "Passport, charger, sunscreen, tent.",
  };
  beforeAll(async () => {
    for (const [title, body] of Object.entries(notes)) store.create({ type: "note", title, body });
    await service.addDatasource(documentStoreDatasource(store));
    // A semantic search finds only passages that have a vector, so this must come before the first
    // question.
    await service.pumpEmbeddings();
  });
  afterAll(() => service.close());

  // The last question shares "salt" and "water" with two notes, yet neither is close enough to be
  // sent along.
  const questions = [
    { question: "mend automobile brakes, garage Monday", answer: "Car repair" },
    { question: "guest internet password", answer: "Wifi password" },
    { question: "appointment physician Lind", answer: "Physician appointment" },
    { question: "water balcony plants every morning", answer: "Balcony plants" },
    { question: "what is seven times eight", answer: undefined },
    { question: "write me a poem on the sea", answer: undefined },
    { question: "salt in the water", answer: undefined },
  ];
  for (const { question, answer } of questions) {
    test(`${question}: ${answer ?? "nothing"}`, async () => {
      const hits = await service.search({
        query: question,
        strategy: "semantic",
        filter: { sources: ["docs"] },
        limit: CONTEXT_SEARCH_LIMIT,
      });
      // A hit without a semantic similarity becomes NaN, which the gate leaves out.
      const context = gateContext(
        question,
        hits.map((hit) => ({
          ...hit,
          kind: hit.type,
          text: hit.excerpt,
          similarity: hit.semanticSimilarity ?? Number.NaN,
        })),
      );
      // When the gate returns null both sides are undefined. Otherwise the list must hold the
      // expected note and no other.
      expect(context?.hits.map((hit) => hit.title)).toEqual(answer && [answer]);
    });
  }
});
