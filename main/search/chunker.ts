// Cuts a document into passages of a few hundred tokens. Each begins with the title and the
// headings above it, so that it can be understood by itself. Only passages whose hash has changed
// get a new vector.

import { hash } from "node:crypto";

export interface Chunk {
  /**
   * Position in the document, counted from 0.
   */
  seq: number;
  /** Includes the title and headings. */
  text: string;
  tokenCount: number;
  /**
   * Taken over the whole text, so a renamed title or heading changes it as well.
   */
  contentHash: string;
}

export interface ChunkerOptions {
  /**
   * A goal for the body, not a hard limit: the header is not counted, and an overlap or one very
   * long word can exceed it.
   */
  maxTokens?: number;
  /**
   * Used in fractions: a body must reach half of this before it is closed, and a last passage
   * below a quarter of it is joined to the one before.
   */
  minTokens?: number;
  /** How much of a passage's end is repeated in the next one of the same section. */
  overlapTokens?: number;
}

const DEFAULTS: Required<ChunkerOptions> = {
  maxTokens: 400,
  minTokens: 200,
  overlapTokens: 40,
};

const CHARS_PER_TOKEN = 4;

/**
 * Rounds up, so one to four characters are 1 token and only an empty text is 0.
 */
export function estimateTokens(text: string): number {
  return Math.ceil(text.length / CHARS_PER_TOKEN);
}

export function chunkDocument(
  document: { title: string; text: string },
  options?: ChunkerOptions,
): Chunk[] {
  return chunkText(document.title, document.text, options).map((text, seq) => ({
    seq,
    text,
    tokenCount: estimateTokens(text),
    contentHash: hash("sha256", text, "hex"),
  }));
}

export function chunkText(title: string, markdown: string, options: ChunkerOptions = {}): string[] {
  const {
    maxTokens = DEFAULTS.maxTokens,
    minTokens = DEFAULTS.minTokens,
    overlapTokens = DEFAULTS.overlapTokens,
  } = options;

  // Each section is packed by itself, so a body doesn't mix text from under two headings. The
  // header is put on afterwards and therefore isn't part of the size that packSection checks.
  const chunks = sectionize(markdown).flatMap((section) => {
    const header = [title, ...section.path].filter((part) => part !== "").join(" › ");
    return packSection(section, { maxTokens, minTokens, overlapTokens }).map((body) =>
      header ? `${header}\n\n${body}` : body,
    );
  });

  // This looks at the whole document, so the two passages may come from different sections. The
  // joined one keeps both headers.
  const last = chunks.at(-1);
  const before = chunks.at(-2);
  if (
    last !== undefined &&
    before !== undefined &&
    estimateTokens(last) < minTokens / 4 &&
    estimateTokens(before) + estimateTokens(last) <= 1.25 * maxTokens
  ) {
    chunks.splice(-2, 2, `${before}\n\n${last}`);
  }
  if (chunks.length) return chunks;
  // A document with a title but no text can still be found by that title.
  return title ? [title] : [];
}

/**
 * Fills a body paragraph by paragraph and closes it when the next part would exceed maxTokens. The
 * end of a closed body opens the next one.
 */
function packSection(section: Section, options: Required<ChunkerOptions>): string[] {
  const { maxTokens, minTokens, overlapTokens } = options;
  const bodies: string[] = [];
  let body = "";
  let overlap = "";

  const flush = () => {
    const finished = body.trim();
    body = "";
    if (!finished) return;
    bodies.push(finished);
    overlap = overlapTail(finished, overlapTokens);
  };

  for (const paragraph of section.paragraphs) {
    const parts =
      estimateTokens(paragraph) > maxTokens ? splitOversized(paragraph, maxTokens) : [paragraph];
    for (const part of parts) {
      const pending = body ? `${body}\n\n${part}` : part;
      // A body that is still small takes the part even if the result is too long. By default, 99
      // tokens followed by a part of 400 become one body of about 500, rather than a scrap and a
      // full passage.
      if (estimateTokens(pending) > maxTokens && estimateTokens(body) >= minTokens / 2) {
        flush();
        body = overlap ? `${overlap}\n\n${part}` : part;
      } else {
        body = pending;
      }
    }
  }
  flush();
  return bodies;
}

interface Section {
  path: string[];
  paragraphs: string[];
}

function sectionize(markdown: string): Section[] {
  // The first section has no path and takes the text above the first heading.
  const sections: Section[] = [{ path: [], paragraphs: [] }];
  const trail: string[] = [];
  let inFence = false;

  for (const untrimmed of markdown.split(/(?:\r?\n){2,}/)) {
    const block = untrimmed.trim();
    if (block === "") continue;

    const lineEnd = block.indexOf("\n");
    // Trimming the end also removes the carriage return of a Windows line.
    const firstLine = (lineEnd < 0 ? block : block.slice(0, lineEnd)).trimEnd();
    const heading = inFence ? null : /^(#{1,6})\s+(.+)$/.exec(firstLine);
    if (heading) {
      const level = (heading[1] ?? "").length;
      // Drops headings of the same or a deeper level. After "# A" and "### C" the list has length
      // 3; "## B" cuts it to 1 and then fills index 1, which gives A, B.
      trail.length = Math.min(trail.length, level - 1);
      trail[level - 1] = (heading[2] ?? "").trim();
      const rest = lineEnd < 0 ? "" : block.slice(lineEnd).trim();
      // Skipped heading levels leave gaps in the list, which the filter removes.
      sections.push({ path: trail.filter(() => true), paragraphs: rest ? [rest] : [] });
    } else {
      sections.at(-1)?.paragraphs.push(block);
    }

    // A fence that opens and closes within one block has two marks and changes nothing. An odd
    // number means that the code goes on past a blank line, where "# two" must not be taken for a
    // heading.
    const fenceMarks = block.match(/(?:^|\n)```/g)?.length ?? 0;
    if (fenceMarks % 2 === 1) inFence = !inFence;
  }
  // A heading with no text of its own gives no passage, but it remains in the paths of the
  // headings below it.
  return sections.filter((section) => section.paragraphs.length > 0);
}

/**
 * Cuts at sentence ends and line breaks first, and between words only where one sentence is too
 * long. The second packing joins short pieces again, with spaces in place of line breaks.
 */
function splitOversized(paragraph: string, maxTokens: number): string[] {
  const sentences = paragraph.split(/(?<=[.!?])\s+|\n/).filter((piece) => piece !== "");
  const pieces = sentences.flatMap((sentence) =>
    estimateTokens(sentence) > maxTokens
      ? pack(sentence.split(/\s+/), (group, word) => estimateTokens(`${group} ${word}`), maxTokens)
      : [sentence],
  );
  return pack(pieces, (packed, piece) => estimateTokens(packed) + estimateTokens(piece), maxTokens);
}

/**
 * Joins neighbours in order for as long as they fit. A single piece above the limit becomes a
 * group of its own, since nothing is cut here.
 */
function pack(
  pieces: string[],
  sizeWith: (packed: string, piece: string) => number,
  maxTokens: number,
): string[] {
  const results: string[] = [];
  let packed = "";
  for (const piece of pieces) {
    if (packed && sizeWith(packed, piece) > maxTokens) {
      results.push(packed.trim());
      packed = "";
    }
    packed = packed ? `${packed} ${piece}` : piece;
  }
  if (packed.trim()) results.push(packed.trim());
  return results;
}

function overlapTail(text: string, overlapTokens: number): string {
  const length = overlapTokens * CHARS_PER_TOKEN;
  if (length <= 0) return "";
  if (text.length <= length) return text;
  // Begins after a space, so that the first word is whole.
  const tail = text.slice(-length);
  // Without a space indexOf gives -1, so the slice starts at 0 and the whole tail is kept.
  return tail.slice(tail.indexOf(" ") + 1);
}
