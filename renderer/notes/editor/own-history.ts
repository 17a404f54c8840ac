// What undo takes back, and redo brings back: what was done in this window, and nothing that
// others have written meanwhile, not even between the letters typed here.
//
// Every change leaves a map, through which the steps below it find their place again. Others'
// changes leave only that. What is taken back is cut in pieces where others have written.

import type { Node } from "prosemirror-model";
import {
  Plugin,
  PluginKey,
  Selection,
  type Command,
  type EditorState,
  type SelectionBookmark,
  type Transaction,
} from "prosemirror-state";
import { Mapping, replaceStep, ReplaceStep, type Step, type StepMap } from "prosemirror-transform";

const MAX_EVENTS = 100;
/** What is typed after a longer pause is taken back by itself. */
const PAUSE_MS = 500;

interface Item {
  map: StepMap;
  /** Takes the change back. Others' changes have none. */
  step?: Step;
  /** Where the caret was before an event, on its first item. */
  selection?: SelectionBookmark | undefined;
  /** How many items before this one stands the one that it takes back. */
  mirror?: number | undefined;
}

type Side = "done" | "undone";

interface Range {
  from: number;
  to: number;
}

interface History extends Record<Side, readonly Item[]> {
  /** The event that may go on. */
  last?: { places: readonly Range[]; time: number; composition: unknown } | undefined;
  hasCaretMoved: boolean;
}

/** What undo or redo leave, and the side that can take them back. */
interface Outcome {
  history: History;
  side: Side;
}

const key = new PluginKey<History>("own-history");
const CLOSE = "close-history";

/** What comes next is taken back by itself, and so is this transaction. */
export const closeHistory = (tr: Transaction): Transaction => tr.setMeta(CLOSE, true);

export const undo: Command = (state, dispatch) => takeBack(state, "done", dispatch);
export const redo: Command = (state, dispatch) => takeBack(state, "undone", dispatch);

export const canUndo = (state: EditorState): boolean => hasEvent(key.getState(state)!.done);
export const canRedo = (state: EditorState): boolean => hasEvent(key.getState(state)!.undone);

const hasEvent = (items: readonly Item[]): boolean => items.some(({ selection }) => selection);

export const history = (): Plugin =>
  new Plugin<History>({
    key,
    state: {
      init: () => ({ done: [], undone: [], hasCaretMoved: false }),
      apply: remember,
    },
    props: {
      handleDOMEvents: {
        // From the browser's menu. Its own undo knows nothing of the document.
        beforeinput(view, event) {
          const { inputType } = event;
          if (inputType !== "historyUndo" && inputType !== "historyRedo") return false;
          event.preventDefault();
          return (inputType === "historyUndo" ? undo : redo)(view.state, view.dispatch);
        },
      },
    },
  });

function remember(tr: Transaction, before: History, state: EditorState): History {
  const outcome = tr.getMeta(key) as Outcome | undefined;
  if (outcome) return outcome.history;
  const was = tr.getMeta(CLOSE) ? { ...before, last: undefined } : before;
  if (!tr.docChanged) return tr.selectionSet ? { ...was, hasCaretMoved: true } : was;

  const { maps } = tr.mapping;
  const cause = tr.getMeta("appendedTransaction") as Transaction | undefined;
  const takenBack = cause?.getMeta(key) as Outcome | undefined;
  if (takenBack) {
    const { side } = takenBack;
    return { ...was, [side]: withSteps(was[side], tr) };
  }

  const { last } = was;
  if ([tr, cause].some((one) => one?.getMeta("addToHistory") === false)) {
    const places = last?.places.map(({ from, to }) => ({
      from: tr.mapping.map(from, 1),
      to: tr.mapping.map(to, -1),
    }));
    const add = (items: readonly Item[]) =>
      hasEvent(items) ? [...items, ...maps.map((map) => ({ map }))] : [];
    return {
      ...was,
      done: add(was.done),
      undone: add(was.undone),
      last: last && { ...last, places: places! },
    };
  }

  const composition: unknown = tr.getMeta("composition");
  const goesOn =
    last &&
    (cause ||
      (composition !== undefined && composition === last.composition) ||
      (tr.time - last.time < PAUSE_MS && isBeside(maps[0]!, last.places)));
  const selection = goesOn ? undefined : state.selection.getBookmark();
  return {
    done: withSteps(was.done, tr, selection),
    undone: [],
    last: {
      places: placesOf(maps),
      time: tr.time,
      composition: composition ?? last?.composition,
    },
    hasCaretMoved: false,
  };
}

function isBeside(map: StepMap, places: readonly Range[]): boolean {
  return rangesOf(map).some(({ start, end }) =>
    places.some(({ from, to }) => start <= to && end >= from),
  );
}

/** Where the last of these changes has left something. */
function placesOf(maps: readonly StepMap[]): Range[] {
  const last = maps.findLast((map) => rangesOf(map).length);
  return last ? rangesOf(last).map(({ newStart, newEnd }) => ({ from: newStart, to: newEnd })) : [];
}

/** The steps begin an event when there is a selection. */
function withSteps(
  before: readonly Item[],
  tr: Transaction,
  selection?: SelectionBookmark,
): Item[] {
  const items = [...before];
  for (const [index, done] of tr.steps.entries()) {
    const step = done.invert(tr.docs[index]!);
    const last = index || !selection ? items.at(-1) : undefined;
    const both = last?.step && step.merge(last.step);
    // A word typed letter by letter is one step.
    if (both) items[items.length - 1] = { ...last, step: both, map: both.getMap().invert() };
    else items.push({ step, map: tr.mapping.maps[index]!, ...(!index && { selection }) });
  }
  const events = items.flatMap((item, index) => (item.selection ? [index] : []));
  return events.length > MAX_EVENTS ? items.slice(events.at(-MAX_EVENTS)) : items;
}

function takeBack(state: EditorState, side: Side, dispatch?: (tr: Transaction) => void): boolean {
  const was = key.getState(state);
  if (!was || !hasEvent(was[side])) return false;
  if (!dispatch) return true;

  const tr = state.tr;
  let items = was[side];
  let selection: SelectionBookmark | undefined;
  // Of some events others have left nothing.
  while (!tr.docChanged && hasEvent(items)) ({ items, selection } = takeEventBack(items, tr));

  const other = side === "done" ? "undone" : "done";
  const caret = was.hasCaretMoved ? placeOfChange(tr) : state.selection;
  const history: History = {
    ...was,
    [side]: items,
    [other]: tr.docChanged ? withSteps(was[other], tr, caret.getBookmark()) : was[other],
    last: undefined,
    hasCaretMoved: true,
  };
  if (tr.docChanged) tr.setSelection(selection!.resolve(tr.doc)).scrollIntoView();
  dispatch(tr.setMeta(key, { history, side: other } satisfies Outcome));
  return true;
}

/** Where the caret would be, had it not gone elsewhere. */
function placeOfChange({ mapping, before }: Transaction): Selection {
  const first = mapping.maps.flatMap(rangesOf)[0];
  return Selection.near(before.resolve(first?.end ?? 0));
}

/** Gives the items before the event, with what those need to find their place. */
function takeEventBack(
  all: readonly Item[],
  tr: Transaction,
): { items: readonly Item[]; selection: SelectionBookmark } {
  const start = all.findLastIndex(({ selection }) => selection);
  const event = all.slice(start);
  const mapping = new Mapping();
  for (const [at, { map, mirror }] of event.entries()) {
    mapping.appendMap(map, mirror && mirror <= at ? at - mirror : undefined);
  }
  const isAlone = event.every(({ step }) => step);
  const taken: Item[] = [];
  for (const [at, { step }] of [...event.entries()].toReversed()) {
    if (!step) continue;
    const pieces = isAlone ? [step] : piecesOf(step, mapping.slice(at + 1), tr.doc);
    for (const piece of pieces) {
      if (!isTaken(tr, piece)) continue;
      const map = tr.mapping.maps.at(-1)!;
      // What was deleted stands again, and so does what was written in it.
      const isMirror = !(piece instanceof ReplaceStep) || piece.slice.size > 0;
      mapping.appendMap(map, isMirror ? at : undefined);
      taken.push({ map, mirror: isMirror ? event.length + taken.length - at : undefined });
    }
  }
  const before = all.slice(0, start);
  const left = isAlone ? [] : [...event.map(({ map, mirror }) => ({ map, mirror })), ...taken];
  return {
    items: hasEvent(before) ? [...before, ...left] : [],
    selection: event[0]!.selection!.map(mapping),
  };
}

function isTaken(tr: Transaction, step: Step): boolean {
  try {
    return !tr.maybeStep(step).failed;
  } catch {
    // What others have made of the place does not go with it.
    return false;
  }
}

/** What is left of a step, from the end: each piece leaves the places before it as they are. */
function piecesOf(step: Step, mapping: Mapping, doc: Node): Step[] {
  const ranges = step instanceof ReplaceStep ? standing(step, mapping) : [];
  if (!(step instanceof ReplaceStep) || !ranges.length) {
    const moved = step.map(mapping);
    return moved ? [moved] : [];
  }
  const pieces = ranges.map((range, index) => {
    const { from, to } = ranges.length > 1 ? withoutGap(range, doc) : range;
    return index || !step.slice.size
      ? replaceStep(doc, from, to)
      : new ReplaceStep(from, to, step.slice);
  });
  return pieces.filter((piece) => !!piece).toReversed();
}

/** With a blank less, or one more, so that one is left between the words around. */
function withoutGap({ from, to }: Range, doc: Node): Range {
  const letters = (start: number, end: number) => doc.textBetween(start, end, "\n", "\n");
  const around = letters(from - 1, from) + letters(to, to + 1);
  if (around === "  ") return { from, to: to + 1 };
  if (!/^\S\S$/.test(around)) return { from, to };
  if (letters(from, from + 1) === " ") return { from: from + 1, to };
  return { from, to: letters(to - 1, to) === " " ? to - 1 : to };
}

/** The parts of a range that are still there, without what others have written between them. */
function standing({ from, to }: Range, mapping: Mapping): Range[] {
  const found: Range[] = [];
  const open = [{ from, to, at: mapping.from }];
  for (let part = open.pop(); part; part = open.pop()) {
    const { to, at } = part;
    if (at === mapping.to) {
      found.push(part);
      continue;
    }
    const mirror = mapping.getMirror(at);
    let { from } = part;
    let growth = 0;
    const keepUpTo = (end: number) => {
      if (from < end) open.push({ from: from + growth, to: end + growth, at: at + 1 });
    };
    for (const [index, range] of rangesOf(mapping.maps[at]!).entries()) {
      if (range.start >= to) break;
      keepUpTo(range.start);
      from = Math.max(from, range.start);
      const end = Math.min(to, range.end);
      if (from < end && mirror !== undefined && mirror > at && mirror < mapping.to) {
        // Deleted, and brought back since.
        const moved = rangesOf(mapping.maps[mirror]!)[index]!.newStart - range.start;
        open.push({ from: from + moved, to: end + moved, at: mirror + 1 });
      }
      from = Math.max(from, range.end);
      growth = range.newEnd - range.end;
    }
    keepUpTo(to);
  }
  const ranges: Range[] = [];
  for (const { from, to } of found.sort((a, b) => a.from - b.from)) {
    const last = ranges.at(-1);
    if (last?.to === from) last.to = to;
    else ranges.push({ from, to });
  }
  return ranges;
}

function rangesOf(map: StepMap) {
  const ranges: { start: number; end: number; newStart: number; newEnd: number }[] = [];
  map.forEach((start, end, newStart, newEnd) => ranges.push({ start, end, newStart, newEnd }));
  return ranges;
}
