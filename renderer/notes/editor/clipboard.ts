// Decides where pasted content goes and how it joins the lines around it. Plain text is read as
// markdown. Content from web pages has already been tidied, see `foreign-pages.ts`.

import { GapCursor } from "prosemirror-gapcursor";
import { DOMSerializer, Fragment, Slice, type Node, type ResolvedPos } from "prosemirror-model";
import { NodeSelection, Selection, TextSelection, type Transaction } from "prosemirror-state";
import { CellSelection, handlePaste as pasteCells, isInTable } from "prosemirror-tables";
import type { EditorView } from "prosemirror-view";
import type { LongAddresses } from "../../../shared/long-addresses.ts";
import { COPIED_PICTURE_TYPE, readCopiedPicture } from "../../lib/copied-picture.ts";
import { isOnWeb } from "../../lib/web-pictures.ts";
import { addressOfFile, type PictureFile } from "../addresses.ts";
import { leafAsText } from "./as-text.ts";
import { findAround } from "./commands.ts";
import { copiedToDoc } from "./from-markdown.ts";
import { isList, noteSchema, OWN, TASK_SIGN } from "./schema.ts";
import { docToMarkdown, docToText } from "./to-markdown.ts";

/** Handles plain text, whole blocks and lines for a table, and returns false for anything else. */
export function pasteText(
  view: EditorView,
  event: ClipboardEvent,
  page: Slice,
  addresses: LongAddresses,
): boolean {
  goAfterSelectedInline(view);
  const html = event.clipboardData?.getData("text/html") ?? "";
  const copied = html ? "" : (event.clipboardData?.getData("text/plain") ?? "");
  const text = addresses.shorten(copied).replace(/\r\n?/g, "\n");
  if (!html && !text) return pastePictures(view, pictureFilesOf(event), addresses);
  const isPlain = !!text;
  // The editor library makes cells of paragraphs, so only the HTML shows whether it is a table.
  const isForCell = isInTable(view.state) && page.size > 0 && !/<t[dhr][\s>]/i.test(html);
  if (!isPlain && !isForCell && isInTable(view.state)) return pasteIntoCells(view, event, page);

  const { tr, selection } = view.state;
  const isOwn = html.includes(OWN);
  const slice = asBlocks(isPlain ? sliceOfText(text) : page, selection, isOwn);
  // Those of a note are there already, or wait until the user wants to see them.
  if (!isOwn) keepWebPictures(view, slice, addresses);
  const isTable = !isForCell && slice.content.lastChild?.type.name === "table";
  if (slice === page && !isForCell && !isTable) return false;
  const change =
    isPlain && selection.$from.parent.type.spec.code
      ? tr.insertText(text)
      : insertBlocks(tr, isForCell ? inOneParagraph(slice) : slice);
  const table = isTable && findAround(change.selection.$from, "table");
  // With the cursor in the last cell, the next pasted table would replace that cell's text.
  if (table) {
    change.setSelection(new GapCursor(change.doc.resolve(table.pos + table.node.nodeSize)));
  }
  view.dispatch(change.scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
  return true;
}

/** Puts pasted pictures from the web into the note, so that opening it asks no website for them. */
function keepWebPictures(view: EditorView, { content }: Slice, addresses: LongAddresses): void {
  content.descendants(({ type, attrs }) => {
    const { src } = attrs;
    if (type.name !== "image" || !isOnWeb(src as string)) return;
    const keep = (picture: string) => {
      if (view.isDestroyed) return;
      const { tr } = view.state;
      const kept = addresses.shorten(picture);
      tr.doc.descendants((node, pos) => {
        if (node.type === type && node.attrs["src"] === src) tr.setNodeAttribute(pos, "src", kept);
      });
      view.dispatch(tr.setMeta("addToHistory", false));
    };
    // Without a connection, the picture stays where it is.
    assistant.notesWebPicture(src as string).then(keep, () => {});
  });
}

/** Pastes a copied picture as soon as the keys are pressed, before the browser does. */
export function pasteCopiedPicture(view: EditorView, addresses: LongAddresses): boolean {
  const bytes = view.state.selection.$from.parent.type.spec.code ? undefined : readCopiedPicture();
  if (!bytes) return false;
  goAfterSelectedInline(view);
  return pastePictures(view, [{ type: COPIED_PICTURE_TYPE, bytes }], addresses);
}

/** The arrow keys select a picture that they pass. Pasted content is added after it. */
function goAfterSelectedInline({ state, dispatch }: EditorView): void {
  const { selection, doc, tr } = state;
  if (selection instanceof NodeSelection && selection.node.isInline) {
    dispatch(tr.setSelection(TextSelection.create(doc, selection.to)));
  }
}

function pictureFilesOf({ clipboardData }: ClipboardEvent): PictureFile[] {
  return [...(clipboardData?.files ?? [])]
    .filter(({ type }) => type.startsWith("image/"))
    .map((file) => ({ type: file.type, bytes: Promise.resolve(file) }));
}

/** The library takes seconds to insert a picture, and closing the note meanwhile would lose it. */
function pastePictures(view: EditorView, files: PictureFile[], addresses: LongAddresses): boolean {
  const { tr } = view.state;
  if (!files.length) return false;
  if (tr.selection.$from.parent.type.spec.code) return true;
  const pictures = files.map((file) =>
    noteSchema.node("image", { src: addressOfFile(file, addresses) }),
  );
  tr.replaceSelection(lineOf(pictures));
  view.dispatch(tr.scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
  return true;
}

/** Whole blocks stay blocks wherever they are pasted, and a part of a line joins the text there. */
export function asCopied(copy: Slice, selection: Selection): Slice {
  // A picture can be dragged without being selected.
  if (!(selection instanceof TextSelection) || !copy.eq(selection.content())) return copy;
  const { $from } = selection;
  const lineEnd = endOfLines(selection);
  const $to = lineEnd ?? selection.$to;
  const isToEnd = $to.parentOffset === $to.parent.content.size;
  if ($from.sameParent($to) && !lineEnd) {
    const isWhole = !$from.parentOffset && isToEnd;
    return isWhole || $from.parent.type.spec.code ? copy : inOneParagraph(copy);
  }
  let depth = Math.min($from.sharedDepth($to.pos), $from.depth - 1);
  // If the first item of a list was copied, the items below it belong to the same copy.
  if ($from.node(depth).type.name === "list_item" && $from.index(depth) === 0) depth--;
  const around = $from.node(depth);
  if (!isList(around) && !$from.node(depth + 1).type.isInGroup("block")) return copy;
  const blocks = around.cut($from.pos - $from.start(depth), $to.pos - $from.start(depth));
  const content = isList(around) ? Fragment.from(blocks) : blocks.content;
  const isFromBlock = $from.pos - $from.depth + depth === $from.before(depth + 1);
  const outer = isList(around) ? depth - 1 : depth;
  return new Slice(content, isFromBlock ? 0 : $from.depth - outer, isToEnd ? 0 : $to.depth - outer);
}

/** The end of the last whole line, if the selection reaches to the start of the next one. */
function endOfLines({ $from, $to }: Selection): ResolvedPos | undefined {
  if ($from.parentOffset || $to.parentOffset || $from.sameParent($to)) return undefined;
  const last = Selection.findFrom($to.doc.resolve($to.before()), -1, true);
  // A formula or a divider in between counts as a selected line, although it has no text.
  const isLast = last && !$to.doc.textBetween(last.to, $to.pos, "", "-");
  return isLast && last.to > $from.pos ? last.$to : undefined;
}

/**
 * A single line joins the line at its place. Of several blocks, only a first paragraph does: others
 * would lose their checkbox, number or indentation, or pass it on.
 */
export function asBlocks(
  page: Slice,
  { $from, $to }: Pick<Selection, "$from" | "$to">,
  isOwn = false,
): Slice {
  const { openStart, openEnd } = page;
  const hasBefore = $from.parentOffset > 0;
  const content = openStart ? page.content : asItems(page.content, $from);
  const first = content.firstChild;
  if ($from.parent.type.spec.code || !first?.isBlock) return page;
  const hasAfter = $to.parentOffset < $to.parent.content.size;
  if (openStart && isOneLine(content, isOwn)) {
    return hasBefore || hasAfter || isInItem($from) ? inOneParagraph(page) : page;
  }
  const isAlone = content.childCount === 1;
  const intoList = isAlone && isList(first) && isInItem($from);
  // Content that was cut from this note can be put back exactly as it was.
  const isCut = isOwn && (intoList || !isAlone || !(isList(first) || first.type.spec.code));
  const start = isCut || (hasBefore && first.type.name === "paragraph") ? openStart : 0;
  const end = isCut ? openEnd : 0;
  const top = start ? first : lifted(first);
  if (!intoList) return new Slice(content.replaceChild(0, top), start, end);

  const item = $from.node(-1);
  const isTask = !isOwn && item.attrs["checked"] !== null;
  const items = top.children.map((pasted) =>
    isTask && pasted.attrs["checked"] === null
      ? pasted.type.create({ checked: false }, pasted.content)
      : pasted,
  );
  const rest = (of: Node): Node => of.copy(Fragment.from(paragraphOf([])));
  const before = start ? [] : [rest(item)];
  const after = hasAfter && !end ? [rest(isInItem($to) ? $to.node(-1) : item)] : [];
  return Slice.maxOpen(Fragment.from(first.copy(Fragment.from([...before, ...items, ...after]))));
}

/** In a copy that began with a nested item, the nested items replace the missing one above. */
function lifted(list: Node): Node {
  const [item, ...items] = list.children;
  const inner = isList(list) && item!.firstChild;
  if (!inner || !isList(inner)) return list;
  const { children } = lifted(inner);
  const last = children.at(-1)!;
  const below = last.copy(last.content.append(item!.content.cut(inner.nodeSize)));
  return list.copy(Fragment.from([...children.slice(0, -1), below, ...items]));
}

/** Whole lines that are pasted between list items become items too. */
function asItems({ content: lines }: Fragment, $place: ResolvedPos): Fragment {
  const isLine = (line: Node) => line.type.name === "paragraph" || isList(line);
  if (!isInItem($place) || $place.index(-1) > 0 || !lines.length || !lines.every(isLine)) {
    return Fragment.from(lines);
  }
  const { type, attrs } = $place.node(-1);
  const checked = attrs["checked"] === null ? null : false;
  const items = lines.flatMap((line) =>
    isList(line) ? line.children : type.create({ checked }, line),
  );
  return Fragment.from($place.node(-2).copy(Fragment.from(items)));
}

/** Not a task, which keeps its checkbox, unless only its words were copied from a note. */
function isOneLine({ childCount, firstChild }: Fragment, isOwn: boolean): boolean {
  if (childCount !== 1) return false;
  const { type, attrs, textContent, content } = firstChild!;
  if (firstChild!.isTextblock) return !type.spec.code || !textContent.includes("\n");
  return (isOwn || typeof attrs["checked"] !== "boolean") && isOneLine(content, isOwn);
}

/** At the start of a line, blocks are placed above it, and no empty line stays between. */
export function insertBlocks(tr: Transaction, slice: Slice): Transaction {
  const { from, to } = tr.selection;
  if (slice.openStart > 1) {
    // Items keep the level of the item into which they are pasted.
    tr.replace(from, to, slice);
    tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(to)), -1));
  } else tr.replaceSelection(slice);

  removeEmptyLine(tr, from);
  const { $head } = tr.selection;
  if (!$head.parentOffset && $head.depth > 0) {
    // The cursor goes to the end of the pasted content and not to the next line.
    const end = Selection.findFrom(tr.doc.resolve($head.before()), -1, true);
    if (end && end.from >= from) tr.setSelection(end);
  }
  return tr;
}

function removeEmptyLine(tr: Transaction, pos: number): void {
  if (pos > tr.doc.content.size) return;
  const $line = tr.doc.resolve(pos);
  if (!$line.parent.isTextblock || $line.parent.content.size) return;
  const depth = $line.depth - (isInItem($line) && $line.node(-1).childCount === 1 ? 1 : 0);
  const index = $line.index(depth - 1);
  if ($line.node(depth - 1).canReplace(index, index + 1)) {
    tr.delete($line.before(depth), $line.after(depth));
  }
}

/** Selected lines that are dragged behave as if they were cut and pasted. */
export function dropLines(
  view: EditorView,
  event: DragEvent,
  page: Slice,
  isMoved: boolean,
): boolean {
  const { selection, tr } = view.state;
  const { $from, $to, from, to } = selection;
  const place = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos;
  if (place === undefined || $from.sameParent($to)) return false;
  if (!asCopied(selection.content(), selection).eq(page)) return false;
  if (place >= from && place <= to) return true;
  if (isMoved) {
    tr.deleteSelection();
    removeEmptyLine(tr, from);
  }
  tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(place))));
  insertBlocks(tr, asBlocks(page, tr.selection, true));
  view.focus();
  view.dispatch(tr.setMeta("paste", true).setMeta("uiEvent", "drop"));
  return true;
}

const isInItem = ($place: ResolvedPos): boolean =>
  $place.depth > 1 && $place.node(-1).type.name === "list_item";

/** The editor library leaves the cells selected, and the next letter would replace them all. */
function pasteIntoCells(view: EditorView, event: ClipboardEvent, page: Slice): boolean {
  if (!pasteCells(view, event, page)) return false;
  const { selection, tr } = view.state;
  if (selection instanceof CellSelection) {
    const end = selection.$headCell.pos + selection.$headCell.nodeAfter!.nodeSize;
    view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(end - 1), -1)));
  }
  return true;
}

/** A table cell can contain only one paragraph. More would push other cells out. */
export function inOneParagraph({ content }: Slice): Slice {
  const lines: Node[][] = [];
  const add = (node: Node): boolean => {
    if (node.isTextblock) lines.push(node.type.spec.code ? linesOfCode(node) : [...node.children]);
    else if (node.isLeaf) {
      const text = docToMarkdown(noteSchema.node("doc", null, node))
        .trim()
        .replaceAll("\n", " ");
      lines.push([noteSchema.text(text)]);
    }
    return !node.isTextblock;
  };
  if (content.firstChild?.isInline) lines.push([...content.content]);
  else content.descendants(add);
  const inline = lines.flatMap((line, index) =>
    index ? [noteSchema.node("hard_break"), ...line] : line,
  );
  return lineOf(inline);
}

const linesOfCode = ({ textContent }: Node): Node[] =>
  textContent
    .split("\n")
    .flatMap((line, index) => [
      ...(index ? [noteSchema.node("hard_break")] : []),
      ...(line ? [noteSchema.text(line)] : []),
    ]);

/** A line that begins a block in a program, followed by an indented line. */
const PROGRAM = /^(?:[^\s>].*\{|(?:def|class) \w+(?:\(.*)?:)\n+[ \t]+\S/m;
/** Markdown that contains code or formulas marks them itself. */
const FENCE = /^\s{0,8}(?:```|~~~|\$\$)/m;

export function sliceOfText(text: string): Slice {
  // Many code editors copy only text, which would lose its indentation and stars as markdown.
  if (PROGRAM.test(text) && !FENCE.test(text)) {
    const code = noteSchema.text(text.replace(/^\n+/, "").trimEnd());
    return new Slice(Fragment.from(noteSchema.node("code_block", null, code)), 0, 0);
  }
  // The spaces around a copied part of a sentence belong to it. Markdown would remove them.
  const isOneLine = !text.includes("\n");
  const doc = copiedToDoc(isOneLine ? text.trim() : text);
  const only = doc.childCount === 1 ? doc.child(0) : undefined;
  if (only?.type.name !== "paragraph") return new Slice(doc.content, 0, 0);
  if (!isOneLine) return new Slice(doc.content, 1, 1);

  const blank = (found: RegExpExecArray | null): Node[] =>
    found?.[0] ? [noteSchema.text(found[0])] : [];
  const content = text.trim()
    ? [...blank(/^\s*/.exec(text)), ...only.children, ...blank(/\s*$/.exec(text))]
    : [noteSchema.text(text)];
  return lineOf(content);
}

const paragraphOf = (content: Node[]): Node => noteSchema.node("paragraph", null, content);

const lineOf = (content: Node[]): Slice => new Slice(Fragment.from(paragraphOf(content)), 1, 1);

/** For programs that accept only text. Several blocks are written as markdown. */
export function copyAsText({ content, openStart }: Slice): string {
  let blocks = content;
  const isWrapper = ({ childCount, firstChild }: Fragment) =>
    childCount === 1 && firstChild!.isBlock && !firstChild!.isTextblock;
  while (openStart && isWrapper(blocks)) blocks = blocks.firstChild!.content;
  const only = blocks.childCount === 1 ? blocks.firstChild! : undefined;
  if (only?.isTextblock || blocks.firstChild?.isInline) {
    return blocks.textBetween(0, blocks.size, "\n", leafAsText);
  }
  const whole = noteSchema.topNodeType.createAndFill(null, content);
  return whole
    ? docToText(whole).trimEnd()
    : content.textBetween(0, content.size, "\n\n", leafAsText);
}

/** Other programs don't know the checkboxes of tasks, so a copy contains a sign for them. */
class CopySerializer extends DOMSerializer {
  override serializeFragment(
    ...[fragment, options, target]: Parameters<DOMSerializer["serializeFragment"]>
  ): HTMLElement | DocumentFragment {
    const page = super.serializeFragment(fragment, options, target);
    if (target) return page;
    page.querySelector("*")?.setAttribute(OWN, "");
    for (const item of page.querySelectorAll("li[data-checked]")) {
      const sign = document.createElement("span");
      sign.setAttribute(TASK_SIGN, "");
      sign.textContent = item.getAttribute("data-checked") === "true" ? "☑ " : "☐ ";
      item.querySelector("p")?.prepend(sign);
    }
    return page;
  }
}

const ofPage = DOMSerializer.fromSchema(noteSchema);
export const copySerializer = new CopySerializer(ofPage.nodes, ofPage.marks);
