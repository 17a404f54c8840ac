// Connects a note's text with its document in an editor. Text that nobody has changed is written
// back exactly as it was. A change is merged into the old text, and the result is only used if it
// gives the same document as in the editor.

import { Fragment, type Node } from "prosemirror-model";
import { Transform } from "prosemirror-transform";
import { alignItems, matchItems, textSpan } from "../../../shared/text-diff.ts";
import { mergeKeepingAll } from "../../../shared/text-merge.ts";
import { placeAfter, plainBreaks } from "../place.ts";
import { docOf } from "./from-markdown.ts";
import { addressesIn, labelsIn, type Labels } from "./labels.ts";
import { cutPassages, type Passage } from "./passages.ts";
import { asLastIn, withLastBlank } from "./last-blank.ts";
import { PieceReader, type Piece } from "./pieces.ts";
import { Reading } from "./reading.ts";
import { noteSchema } from "./schema.ts";
import { withoutPadding, withPaddingOf } from "./cell-padding.ts";
import { docToMarkdown, docToPlainMarkdown } from "./to-markdown.ts";
import { drawsIn, follow, isBlank, isCodeBefore, untouchedPlaces } from "./untouched.ts";

/** Nobody types this character. Where it appears shows how places in text and document match. */
const LETTER = "\uE000";

/** The blocks before and after a changed part. */
interface Around {
  before: Node | undefined;
  after: Node | undefined;
}

export class NoteText {
  #reader = new PieceReader(new Map());
  #labels: Labels = new Map();
  /** The last text that was read or written: what is in the document, and what is still unread. */
  #pieces: readonly Piece[] = [];
  #rest: readonly Passage[] = [];
  #start = "";
  #end = "";
  #newline = "\n";

  read(markdown: string): Node {
    return docOf(this.startReading(markdown).take());
  }

  docOf(markdown: string): Node {
    const { passages } = cutPassages(markdown);
    const reader = new PieceReader(labelsIn(passages), this.#reader.parsed);
    return docOf(blocksOf(passages.flatMap(readerOf(reader, passages))));
  }

  startReading(markdown: string): Reading {
    const { start, passages } = cutPassages(markdown);
    this.#start = start;
    this.#end = passages.at(-1)?.gap ?? "\n";
    this.#newline = /\r\n|\r|\n/.exec(markdown)?.[0] ?? "\n";
    this.#pieces = [];
    this.#rest = passages;
    this.#labels = labelsIn(passages);
    const reader = new PieceReader(this.#labels, this.#reader.parsed);
    this.#reader = reader;
    return new Reading(passages, readerOf(reader, passages), (pieces, rest) => {
      this.#pieces = [...this.#pieces, ...pieces];
      this.#rest = rest;
    });
  }

  write(doc: Node): string {
    this.#pieces = this.#piecesFor(doc);
    return this.#written(this.#pieces, doc);
  }

  #written(pieces: readonly Piece[], doc: Node): string {
    const all = [...pieces, ...this.#rest];
    if (!all.length) return "";
    const text = joined(all);
    const isEnd = !this.#rest.length && pieces.at(-1)!.blocks.length > 0;
    return this.#start + (isEnd ? asLastIn(doc, text) : text) + this.#end;
  }

  /** The place in the text where a letter would appear that is typed at `pos`. */
  offsetOf(doc: Node, pos: number): number {
    const text = plainBreaks(this.write(doc));
    const $pos = doc.resolve(pos);
    const typed = new Transform(doc).insert(pos, noteSchema.text(LETTER, $pos.marks())).doc;
    const withLetter = plainBreaks(this.#written(this.#piecesFor(typed), typed));
    const at = withLetter.indexOf(LETTER);
    // If no letter can be typed there, as in an address: where the text begins to change.
    if (at < 0) return textSpan(text, withLetter)?.start ?? 0;
    const offset = placeAfter(at, withLetter.replace(LETTER, ""), text);
    const isEmptyLine = !$pos.parent.inlineContent || !$pos.parent.content.size;
    return isEmptyLine && text.slice(0, offset).endsWith("\n\n") ? offset - 1 : offset;
  }

  /** The place in the document for one in the text; undefined if that part is still unread. */
  placeOf(offset: number): { pos: number; isEmptyLine: boolean } | undefined {
    let from = plainBreaks(this.#start).length;
    let pos = 0;
    for (const piece of this.#pieces) {
      const { text, gap, blocks } = piece;
      const content = Fragment.from(blocks);
      const at = Math.max(0, offset - from);
      const isLast = piece === this.#pieces.at(-1) && !this.#rest.length;
      from += text.length + plainBreaks(gap).length;
      if (offset < from || isLast) {
        if (at > text.length) return { pos: pos + content.size, isEmptyLine: true };
        // The sign of a list item needs a space after it.
        const typed = [LETTER, ` ${LETTER}`].map((letter) =>
          Fragment.from(blocksOf(this.#read(text.slice(0, at) + letter + text.slice(at), []))),
        );
        const found = typed.find(({ size }) => size === content.size + 1) ?? typed[0]!;
        return { pos: pos + placeOfLetter(content, found), isEmptyLine: false };
      }
      pos += content.size;
    }
    return this.#rest.length ? undefined : { pos, isEmptyLine: false };
  }

  #piecesFor(doc: Node): Piece[] {
    const places = untouchedPlaces(this.#pieces, doc);
    const known = new Set(this.#pieces);
    const pieces = follow(this.#pieces, places, doc.children, (before, blocks, done, after) => {
      const around = { before: done.at(-1)?.blocks.at(-1), after };
      const pieces = this.#touched(before, blocks, around);
      if (!before.length && !pieces.length) return [];
      // Without an empty line between them, one part might be read as a continuation of the other.
      if (!isSameKind(before[0], pieces[0])) this.#setApart(done);
      if (!isSameKind(before.at(-1), pieces.at(-1))) this.#setApart(pieces);
      return pieces;
    });
    return pieces.map((piece, index) => {
      const next = pieces[index + 1];
      if (!next || (known.has(piece) && known.has(next)) || isApart(piece)) return piece;
      return this.#staysApart(piece, next) ? piece : { ...piece, gap: this.#newline.repeat(2) };
    });
  }

  /** Whether they stay separate without an empty line, unlike a text and an empty item below it. */
  #staysApart(piece: Piece, next: Piece): boolean {
    const both = [piece.items?.at(-1) ?? piece, next.items?.[0] ?? next];
    const text = both.map(({ text }) => text).join("\n");
    const kinds = (pieces: readonly Piece[]) =>
      blocksOf(pieces)
        .filter((block) => !isBlank(block))
        .map(
          ({ type, childCount }) => type.name + (type.isTextblock ? "" : Math.min(childCount, 1)),
        );
    const read = kinds(this.#read(text, []));
    return String(read) === String(kinds([piece, next]));
  }

  #setApart(pieces: Piece[]): void {
    const last = pieces.pop();
    if (!last) return;
    pieces.push(isApart(last) ? last : { ...last, gap: this.#newline.repeat(2) });
  }

  #touched(before: readonly Piece[], blocks: readonly Node[], around: Around): Piece[] {
    // Definitions of link addresses before and after the changed blocks stay as they are.
    const hasBlocks = (piece: Piece) => piece.blocks.length > 0;
    const first = before.findIndex(hasBlocks);
    if (first < 0) {
      const added = adopted(this.#read(markdownOf(blocks), []), blocks);
      if (before.length) this.#setApart(added);
      return [...added, ...before];
    }
    const end = before.findLastIndex(hasBlocks) + 1;
    const touched = before.slice(first, end);
    return [
      ...before.slice(0, first),
      ...(this.#changedItems(touched, blocks) ??
        this.#changedRows(touched, blocks, around) ??
        this.#changed(touched, blocks, around)),
      ...before.slice(end),
    ];
  }

  #changed(before: readonly Piece[], blocks: readonly Node[], around: Around): Piece[] {
    const text = plainBreaks(joined(before));
    const addresses = addressesIn(text);
    const now = docToPlainMarkdown(docOf(blocks));
    const changed = withChange(text, docOf(blocksOf(before)), now);
    const read = this.#read(changed, before);
    const isRight =
      (indentOf(changed) === indentOf(text) || !drawsIn(around.before, changed)) &&
      (isSameKind(before.at(-1), read.at(-1)) ||
        !isCodeBefore(read.at(-1)?.text ?? "", around.after)) &&
      addresses.every((address) => changed.includes(address)) &&
      docToPlainMarkdown(docOf(blocksOf(read))) === now;
    if (isRight) return adopted(read, blocks);
    // A word added after a space at the end would have that space twice, so it is left out.
    const last = before.at(-1)!;
    if (last.source.endsWith(" ")) {
      const source = last.source.trimEnd();
      return this.#changed(before.with(-1, { ...last, source }), blocks, around);
    }
    const written = [markdownOf(blocks), ...addresses].filter(Boolean).join("\n\n");
    return adopted(this.#read(written, before), blocks);
  }

  /** Writes only the header and the changed rows, as a pasted table may have thousands. */
  #changedRows(
    [piece, ...others]: readonly Piece[],
    [now, ...more]: readonly Node[],
    around: Around,
  ): Piece[] | undefined {
    const was = piece?.blocks[0];
    if (!piece || !now || others.length || more.length) return undefined;
    if (was?.type.name !== "table" || now.type !== was.type) return undefined;
    const lines = piece.source.split(this.#newline);
    // Below the header there is a line that separates it from the other rows.
    if (lines.length !== was.childCount + 1) return undefined;

    const least = Math.min(was.childCount, now.childCount);
    let above = 1;
    while (above < least && was.child(above) === now.child(above)) above++;
    let below = 0;
    const isSameBelow = () => was.children.at(-1 - below) === now.children.at(-1 - below);
    while (below < least - above && isSameBelow()) below++;
    if (above === 1 && !below) return undefined;

    const part = (table: Node) =>
      table.copy(
        Fragment.from([table.child(0), ...table.children.slice(above, table.childCount - below)]),
      );
    const concerned = [...lines.slice(0, 2), ...lines.slice(above + 1, lines.length - below)];
    const source = concerned.join(this.#newline);
    const small = { ...piece, source, text: plainBreaks(source), blocks: [part(was)] };
    const [written, another] = this.#changed([small], [part(now)], around);
    const rows = written?.source.split(this.#newline) ?? [];
    if (another || rows.length !== now.childCount - (above - 1) - below + 1) return undefined;
    const whole = [
      ...rows.slice(0, 2),
      ...lines.slice(2, above + 1),
      ...rows.slice(2),
      ...lines.slice(lines.length - below),
    ].join(this.#newline);
    return [{ ...piece, source: whole, text: plainBreaks(whole), blocks: [now] }];
  }

  /** Writes only the changed items of a list. Undefined if more has to be written. */
  #changedItems(before: readonly Piece[], blocks: readonly Node[]): Piece[] | undefined {
    const [piece] = before;
    const [was, now] = [piece?.blocks[0], blocks[0]];
    if (!piece?.items || !was || !now || before.length > 1 || blocks.length > 1) return undefined;
    const { items } = piece;
    const matches = matchItems(blocksOf(items), now.children);
    // If an item is added, deleted or moved, the numbers after it change too.
    const isRenumbered =
      was.type.name === "ordered_list" &&
      (was.childCount !== now.childCount || [...matches].some(([from, to]) => from !== to));
    if (isRenumbered || !now.hasMarkup(was.type, was.attrs)) return undefined;

    let isRight = true;
    const places = items.map((_, index) => matches.get(index));
    const changed = follow(items, places, now.children, (touched, added) => {
      const written = isRight ? this.#writtenItems(items[0]!, touched, now, added) : undefined;
      if (!written) isRight = false;
      return written ?? [];
    });
    if (!isRight || blocksOf(changed).length !== now.childCount) return undefined;
    const gap = this.#newline.repeat(now.attrs["tight"] === false ? 2 : 1);
    const parts = changed.map((item, index) =>
      index === changed.length - 1 || item.gap ? item : { ...item, gap },
    );
    const source = joined(parts);
    return [{ ...piece, text: plainBreaks(source), source, blocks, items: parts }];
  }

  #writtenItems(
    first: Piece,
    before: readonly Piece[],
    list: Node,
    added: readonly Node[],
  ): Piece[] | undefined {
    const text = plainBreaks(joined(before));
    if (addressesIn(text).length) return undefined;
    if (!added.length) return [];

    const listOf = (items: readonly Node[]) => docOf([list.copy(Fragment.from(items))]);
    const now = docToPlainMarkdown(listOf(added));
    const [, indent = "", bullet = "-"] = /^( *)(\S+)/.exec(first.text) ?? [];
    const changed = before.length
      ? withChange(text, listOf(blocksOf(before)), now)
      : now
          .trimEnd()
          .replace(/^-(?= |$)/gm, bullet)
          .replace(/^(?=.)/gm, indent);

    // Checks the text together with another item, because it has to be read as a part of the list.
    const [read, another] = this.#read(`${indent}${bullet} x\n${changed}`, before);
    const items = read?.items?.slice(1);
    if (!items || another || items.length !== added.length) return undefined;
    if (docToPlainMarkdown(listOf(blocksOf(items))) !== now) return undefined;
    return items.map((item, index) => ({
      ...item,
      gap: items[index + 1] ? item.gap : (before.at(-1)?.gap ?? ""),
      blocks: [added[index]!],
    }));
  }

  /** Reads new text that replaces these parts. It gets the same kind of line breaks. */
  #read(text: string, before: readonly Piece[]): Piece[] {
    const source = withBreaksOf(joined(before), text, this.#newline);
    const reader = new PieceReader(this.#labels, this.#reader.parsed);
    const pieces = cutPassages(source).passages.flatMap((passage) => reader.read(passage));
    const last = pieces.pop();
    return last ? [...pieces, { ...last, gap: before.at(-1)?.gap ?? "" }] : [];
  }
}

const readerOf = (reader: PieceReader, passages: readonly Passage[]) => (passage: Passage) => {
  const pieces = reader.read(passage);
  const isLast = passage === passages.at(-1) && pieces.length > 0;
  return isLast ? pieces.with(-1, withLastBlank(pieces.at(-1)!)) : pieces;
};

const markdownOf = (blocks: readonly Node[]): string =>
  docToMarkdown(docOf(blocks)).replace(/\n$/, "");

const blocksOf = (pieces: readonly Piece[]): Node[] => pieces.flatMap(({ blocks }) => blocks);

const joined = (pieces: readonly Passage[]): string =>
  pieces
    .map(({ source, gap }, index) => (index === pieces.length - 1 ? source : source + gap))
    .join("");

const isApart = ({ gap }: Piece): boolean => !!gap.match(LINE_ENDINGS)?.[1];

const indentOf = (text: string): string => /^\s*/.exec(text)![0];

const isSameKind = (a: Piece | undefined, b: Piece | undefined): boolean =>
  a === b || (!!a?.blocks[0] && a.blocks[0].type === b?.blocks[0]?.type);

/** The place of the inserted letter, or beside the change if inserting it has changed more. */
function placeOfLetter(before: Fragment, typed: Fragment): number {
  let found = -1;
  typed.descendants(({ text = "" }, pos) => {
    if (text.includes(LETTER)) found = pos + text.indexOf(LETTER);
  });
  if (typed.size === before.size + 1) return found;
  const end = before.findDiffEnd(typed)?.a ?? 0;
  return found >= end ? end : (before.findDiffStart(typed) ?? 0);
}

/** The old text with the changes made to its blocks, in its own style of markdown. */
function withChange(text: string, was: Node, now: string): string {
  const isTable = was.children.some(({ type }) => type.name === "table");
  const merged = mergeKeepingAll(
    docToPlainMarkdown(was),
    `${isTable ? withoutPadding(text) : text}\n`,
    now,
  ).replace(/\n$/, "");
  return isTable ? withPaddingOf(text, merged) : merged;
}

/** Connects text that was written for these blocks with the blocks themselves. */
function adopted(pieces: readonly Piece[], blocks: readonly Node[]): Piece[] {
  if (!pieces.length) return [];
  const written = blocks.filter((block) => !isBlank(block));
  const isOneToOne =
    pieces.every((piece) => piece.blocks.length < 2) && blocksOf(pieces).length === written.length;
  if (!isOneToOne) {
    const source = joined(pieces);
    return [{ text: plainBreaks(source), source, gap: pieces.at(-1)!.gap, blocks }];
  }
  return pieces.map(({ items, ...piece }) => {
    const block = piece.blocks.length ? written.shift() : undefined;
    if (!block) return piece;
    if (items?.length !== block.childCount) return { ...piece, blocks: [block] };
    const own = items.map((item, index) => ({ ...item, blocks: [block.child(index)] }));
    return { ...piece, blocks: [block], items: own };
  });
}

const LINE_ENDINGS = /\r\n|\r|\n/g;

/** Gives each line the kind of line break that it had in the original text. */
function withBreaksOf(original: string, text: string, newline: string): string {
  const endings = original.match(LINE_ENDINGS) ?? [];
  if (endings.every((ending) => ending === newline)) return text.replaceAll("\n", newline);
  const lines = text.split("\n");
  const endingOf = new Map(
    Array.from(alignItems(original.split(/\r\n|\r|\n/), lines), ([from, to]) => [
      to,
      endings[from],
    ]),
  );
  const isLast = (index: number) => index === lines.length - 1;
  return lines
    .map((line, index) => line + (isLast(index) ? "" : (endingOf.get(index) ?? newline)))
    .join("");
}
