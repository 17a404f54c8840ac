// Turns typed markdown into formatting at once. The first matching rule is used, so bold comes
// before italic.

import {
  InputRule,
  inputRules,
  textblockTypeInputRule,
  undoInputRule,
  wrappingInputRule,
} from "prosemirror-inputrules";
import type { Attrs, Node } from "prosemirror-model";
import {
  NodeSelection,
  TextSelection,
  type EditorState,
  type Transaction,
} from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import { CALLOUT_TYPES } from "../markdown-kit.ts";
import { dayAt } from "../../../shared/list-numbers.ts";
import { writeAsText } from "./as-text.ts";
import { findAround } from "./commands.ts";
import { noteSchema } from "./schema.ts";

const { nodes, marks } = noteSchema;

/**
 * A function, because several rules are constants further down and can't be read before they are
 * set. If a handler returns null, the next matching rule gets its turn, so secondMarker must
 * precede the wrapping rules, which would otherwise nest a new list.
 */
function buildInputRules(): InputRule[] {
  return [
    textblockTypeInputRule(/^(#{1,6})\s$/, nodes["heading"]!, (match) => ({
      level: match[1]!.length,
    })),
    codeMarker,
    rule,
    taskMarker,
    secondMarker,
    wrappingInputRule(/^\s*[-*]\s$/, nodes["bullet_list"]!),
    wrappingInputRule(
      /^(\d+)\.\s$/,
      nodes["ordered_list"]!,
      (match) => ({ start: Number(match[1]) }),
      (match, list) => list.childCount + (list.attrs["start"] as number) === Number(match[1]),
    ),
    wrappingInputRule(/^\s*>\s$/, nodes["blockquote"]!),
    calloutMarker,
    mathMarker,
    atomRule(/\[\[(?!\[)([^\]|\ufffc]+)(?:\|([^\]\ufffc]+))?\]\]$/, "wikilink", (match) => ({
      target: match[1],
      alias: match[2] ?? null,
    })),
    typedLink,
    // As in markdown, a space inside the signs makes them ordinary characters: "3 * 4 * 5".
    markRule(/\*\*(?!\s)([^*]+)(?<!\s)\*\*$/, "strong"),
    markRule(/(?<!\*)\*(?!\s)([^*]+)(?<!\s)\*$/, "em"),
    markRule(/~~(?!\s)([^~]+)(?<!\s)~~$/, "strikethrough"),
    markRule(/`([^`]+)`$/, "code"),
    atomRule(/\$(?!\s)([^$\ufffc]+)(?<!\s)\$$/, "math_inline", (match) => ({ src: match[1] })),
  ];
}

const rule = new InputRule(/^(?:---|\*\*\*|___)$/, (state, _match, start, end) => {
  const $start = state.doc.resolve(start);
  // Depth -1 is the block around the paragraph. The line is only made if that block accepts one at
  // this index.
  const parent = $start.node(-1);
  const index = $start.index(-1);
  const type = nodes["horizontal_rule"]!;
  if (!parent.canReplaceWith(index, index, type)) return null;
  // The emptied paragraph stays below, with the cursor in it.
  return state.tr.delete(start, end).insert($start.before(), type.create());
});

const taskMarker = new InputRule(/^\[([ xX])\]\s$/, (state, match, start, end) => {
  const item = findAround(state.doc.resolve(start), "list_item");
  if (!item) return null;
  // The item begins before the deleted text, so its position is still right after the deletion. "[
  // ] " gives false, "[x] " gives true.
  return state.tr.delete(start, end).setNodeAttribute(item.pos, "checked", match[1] !== " ");
});

/** Many people type the sign for each list item, although the editor has already added it. */
const secondMarker = new InputRule(/^(?:[-*]|\d+\.)\s$/, (state, [typed], start, end) => {
  const $start = state.doc.resolve(start);
  // Only the first block of an item counts, as a sign further down in the item may start a nested
  // list.
  const isInItem = $start.node(-1).type === nodes["list_item"] && $start.index(-1) === 0;
  const list = nodes[/\d/.test(typed) ? "ordered_list" : "bullet_list"];
  // The sign must also fit the list: "1. " in a list with bullets is left to the wrapping rules.
  if (!isInItem || $start.node(-2).type !== list) return null;
  const tr = state.tr.delete(start, end);
  // The text of the previous item is put after the typed number to test for a day. For "20. ",
  // parseInt stops at the full stop and stores 20.
  const above = $start.node(-2).maybeChild($start.index(-2) - 1)?.textContent;
  // Below "13. Mai", somebody who types "20." means that day.
  return dayAt(`${typed}${above}`, 0)
    ? tr.setNodeAttribute($start.before(-1), "day", parseInt(typed, 10))
    : tr;
});

const calloutMarker = new InputRule(/^>?\s?\[!(\w+)\]\s$/, (state, match, start, end) => {
  const type = match[1]!.toLowerCase();
  // An unknown word in the brackets stays as typed.
  if (!CALLOUT_TYPES.some((known) => known === type)) return null;
  const tr = state.tr.delete(start, end);
  // Resolved in the changed document, so that the block is taken over without the marker and
  // becomes the body of the callout.
  const $block = tr.doc.resolve(start);
  const index = $block.index(-1);
  if (!$block.node(-1).canReplaceWith(index, index + 1, nodes["callout"]!)) return null;
  const callout = noteSchema.node("callout", { calloutType: type }, [
    nodes["callout_title"]!.create(),
    $block.parent,
  ]);
  const before = $block.before();
  tr.replaceWith(before, $block.after(), callout);
  // One step leads into the callout and a second one into its empty title, where the cursor then
  // stands.
  return tr.setSelection(TextSelection.create(tr.doc, before + 2));
});

const codeMarker = new InputRule(/^```(\w*)\s$/, (state, match, start, end) => {
  const $start = state.doc.resolve(start);
  const index = $start.index(-1);
  const type = nodes["code_block"]!;
  // The block is to be exchanged, not added to, so the check covers the range from its index to
  // the next.
  if (!$start.node(-1).canReplaceWith(index, index + 1, type)) return null;
  const tr = state.tr.delete(start, end);
  writeAsText(tr, start, start);
  // After the deletion, start is a cursor position, and the empty range there changes the whole
  // block around it. "```ts " gives the language "ts".
  return tr.setBlockType(start, start, type, { lang: match[1]! });
});

/** The text that is already in the block becomes the formula. */
const mathMarker = new InputRule(/^\$\$\s$/, (state, _match, start, end) => {
  const $start = state.doc.resolve(start);
  const index = $start.index(-1);
  const type = nodes["math_block"]!;
  if (!$start.node(-1).canReplaceWith(index, index + 1, type)) return null;
  const before = $start.before();
  const tr = state.tr.delete(start, end);
  writeAsText(tr, start, start);
  // Read only after both changes, because the source and the size of the block must be those of
  // the tidied text.
  const { parent } = tr.doc.resolve(start);
  // Embedded nodes without text, such as line breaks, count as "\n" in the source.
  const src = parent.textBetween(0, parent.content.size, null, "\n");
  tr.replaceWith(before, before + parent.nodeSize, type.create({ src }));
  // The source is an attribute, not text for a cursor, so the formula is selected as a whole.
  return tr.setSelection(NodeSelection.create(tr.doc, before));
});

/** "[text](address)". The text may already be formatted. */
const typedLink = inlineRule(
  /(?<![!\\])\[([^[\]]+)\]\(([^\s()]+)\)$/,
  (state, match, start, end) => {
    const [, text, href] = match as unknown as [string, string, string];
    const type = marks["link"]!;
    // After the link, the formatting goes on as before it, whatever the link itself looks like.
    const around = state.doc.resolve(start).marks();
    // Deletes from the back, so that the positions in front stay valid. With "[ab](x)" from 10,
    // the part from 13 goes first, then the bracket at 10, and "ab" ends up from 10 to 12.
    return state.tr
      .delete(start + 1 + text.length, end)
      .delete(start, start + 1)
      .addMark(start, start + text.length, type.create({ href }))
      .setStoredMarks(around);
  },
);

type Change = (
  state: EditorState,
  match: RegExpMatchArray,
  start: number,
  end: number,
) => Transaction;

/** A rule that isn't applied inside an address, where these signs are ordinary characters. */
function inlineRule(pattern: RegExp, apply: Change): InputRule {
  return new InputRule(
    pattern,
    (state, match, start, end) => {
      const { parent, parentOffset } = state.doc.resolve(start);
      // An embedded node is read as a space and so ends an address before it.
      const before = parent.textBetween(0, parentOffset, null, " ");
      if (/(?:https?:\/\/|www\.)\S*$/i.test(before)) return null;
      return apply(state, match, start, end);
    },
    { inCodeMark: false },
  );
}

function markRule(pattern: RegExp, name: string): InputRule {
  return inlineRule(pattern, (state, match, start, end) => {
    // The last typed sign isn't in the document yet, so end lies before it. For "**ab**" from 10,
    // end is 15 and the delimiter 2: 14 to 15 is deleted, then 10 to 12, and "ab" from 10 to 12
    // gets the mark. What is typed next doesn't have it.
    const [all, inner] = match as unknown as [string, string];
    const delimiter = (all.length - inner.length) / 2;
    const from = start + delimiter;
    const to = from + inner.length;
    const type = marks[name]!;
    return state.tr
      .delete(to, end)
      .delete(start, from)
      .addMark(start, start + inner.length, type.create())
      .removeStoredMark(type);
  });
}

function atomRule(pattern: RegExp, name: string, attrs: (match: RegExpMatchArray) => Attrs) {
  return inlineRule(pattern, (state, match, start, end) => {
    const node: Node = noteSchema.node(name, attrs(match));
    return state.tr.replaceWith(start, end, node);
  });
}

/** "$5-$10" are two prices. The digit after the second "$" undoes the formula that it made. */
export function typeAfterFormula(view: EditorView, text: string): boolean {
  // Returns true if the text has been inserted here, and false if the editor should go on as
  // usual.
  const { $from, empty } = view.state.selection;
  if (!/^\d/.test(text) || !empty || $from.nodeBefore?.type !== nodes["math_inline"]) return false;
  // Works only directly after the rule was applied, so a digit typed behind an older formula
  // leaves it alone.
  if (!undoInputRule(view.state, view.dispatch)) return false;
  // The state has to be read again, since undoing has already changed it.
  view.dispatch(view.state.tr.insertText(text));
  return true;
}

/** There is only this instance, because its transactions are recognised by it. */
export const zuravuInputRules = inputRules({ rules: buildInputRules() });
