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
import {
  Mapping,
  ReplaceAroundStep,
  replaceStep,
  ReplaceStep,
  type Step,
  type StepMap,
} from "prosemirror-transform";

const MAX_EVENTS = 100;
/** What others write all day must not pile up behind a step. */
const MAX_ITEMS = 5_000;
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
  /** The last change was undo or redo, and nothing new. */
  isTakenBack?: boolean;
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

export const isTakenBack = (state: EditorState): boolean => !!key.getState(state)?.isTakenBack;

const hasEvent = (items: readonly Item[]): boolean => items.some(({ selection }) => selection);

export const history = (): Plugin =>
  new Plugin<History>({
    key,
    state: {
      init: () => ({ done: [], undone: [] }),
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
  const cause = tr.getMeta("appendedTransaction") as Transaction | undefined;
  const was: History = { ...before, isTakenBack: !!before.isTakenBack && !!cause };
  if (tr.getMeta(CLOSE)) was.last = undefined;
  if (!tr.docChanged) return was;

  const { maps } = tr.mapping;
  const takenBack = cause?.getMeta(key) as Outcome | undefined;
  if (takenBack) {
    const { side } = takenBack;
    return { ...was, [side]: withSteps(was[side], tr) };
  }

  const { last } = was;
  if ([tr, cause].some((one) => one?.getMeta("addToHistory") === false)) {
    const add = (items: readonly Item[]) => latest([...items, ...maps.map((map) => ({ map }))]);
    return {
      ...was,
      done: add(was.done),
      undone: add(was.undone),
      last: last && { ...last, places: moved(last.places, tr.mapping) },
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
      // What a plugin adds may lie elsewhere, and the next letter still goes on with the last.
      places: goesOn && cause ? moved(last.places, tr.mapping) : placesOf(maps),
      time: tr.time,
      composition: composition ?? last?.composition,
    },
  };
}

const moved = (places: readonly Range[], mapping: Mapping): Range[] =>
  places.map(({ from, to }) => ({ from: mapping.map(from, 1), to: mapping.map(to, -1) }));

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
  return latest(items);
}

function latest(items: Item[]): Item[] {
  const events = items.flatMap((item, index) => (item.selection ? [index] : []));
  const first = events.slice(-MAX_EVENTS).find((start) => items.length - start <= MAX_ITEMS);
  return items.slice(first ?? items.length);
}

function takeBack(state: EditorState, side: Side, dispatch?: (tr: Transaction) => void): boolean {
  const was = key.getState(state);
  if (!was || !hasEvent(was[side])) return false;
  if (!dispatch) return true;

  let taken = takeEventBack(was[side], state);
  // Of some events others have left nothing, or nothing that can be taken back.
  while (!taken.tr.docChanged && hasEvent(taken.items)) taken = takeEventBack(taken.items, state);
  const { tr, items } = taken;

  const other = side === "done" ? "undone" : "done";
  const history: History = {
    ...was,
    [side]: items,
    [other]: tr.docChanged
      ? withSteps(was[other], tr, placeOfChange(tr, state.selection))
      : was[other],
    last: undefined,
    isTakenBack: true,
  };
  dispatch(tr.setMeta(key, { history, side: other } satisfies Outcome));
  return true;
}

/** Where the caret is, or would be, had it not gone elsewhere. */
function placeOfChange(tr: Transaction, caret: Selection): SelectionBookmark {
  const changed = tr.changedRange();
  // Where only marks have changed, every place is as it was.
  if (!changed) return tr.selection.getBookmark();
  const back = tr.mapping.invert();
  const [from, to] = [back.map(changed.from, -1), back.map(changed.to)];
  const isThere = caret.from <= to && caret.to >= from;
  return (isThere ? caret : Selection.near(tr.before.resolve(to), -1)).getBookmark();
}

interface Attempt {
  tr: Transaction;
  /** Those before the event, with what they need to find their place. */
  items: readonly Item[];
}

/** All of the last event, or nothing: a part of it might leave words twice. */
function takeEventBack(all: readonly Item[], state: EditorState): Attempt {
  const start = all.findLastIndex(({ selection }) => selection);
  const [before, event] = [all.slice(0, start), all.slice(start)];
  const { tr } = state;
  let taken: readonly Item[] = [];
  try {
    taken = takeStepsBack(event, tr);
    if (event.every(({ step }) => step)) return { tr, items: before };
  } catch {
    // Others have made something else of the place.
    return { tr: state.tr, items: hasEvent(before) ? [...before, ...mapsOf(event)] : [] };
  }
  return { tr, items: hasEvent(before) ? [...before, ...mapsOf(event), ...taken] : [] };
}

const mapsOf = (items: readonly Item[]): Item[] =>
  items.map(({ map, mirror }) => ({ map, mirror }));

function takeStepsBack(event: readonly Item[], tr: Transaction): Item[] {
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
      const map = tr.step(piece).mapping.maps.at(-1)!;
      // What was deleted stands again, and so does what was written in it.
      const isMirror = sizeOf(piece) > 0 && sizeOf(piece) === sizeOf(step);
      mapping.appendMap(map, isMirror ? at : undefined);
      taken.push({ map, mirror: isMirror ? event.length + taken.length - at : undefined });
    }
  }
  const selection = event[0]!.selection!.map(mapping).resolve(tr.doc);
  if (tr.docChanged) tr.setSelection(selection).scrollIntoView();
  return taken;
}

const sizeOf = (step: Step): number => (step instanceof ReplaceStep ? step.slice.size : Infinity);

/** What is left of a step, from the end: each piece leaves the places before it as they are. */
function piecesOf(step: Step, mapping: Mapping, doc: Node): Step[] {
  const moved = step.map(mapping);
  if (!(step instanceof ReplaceStep)) {
    if (edgeOf(step) !== edgeOf(moved)) throw new Error("others have written in what goes");
    return moved ? [moved] : [];
  }
  const { slice } = step;
  const ranges = standing(step, mapping);
  // Nothing is left that it would take away.
  if (!ranges.length) {
    const at = mapping.map(step.from);
    return slice.size ? [new ReplaceStep(at, at, slice)] : [];
  }
  if (ranges.length === 1) return [new ReplaceStep(ranges[0]!.from, ranges[0]!.to, slice)];
  const pieces = ranges.map((range, index) => {
    const { from, to } = withoutGap(range, doc);
    return replaceStep(doc, from, to, index ? undefined : slice);
  });
  return pieces.filter((piece) => !!piece).toReversed();
}

/** How much goes around what a step leaves in its place. */
function edgeOf(step: Step | null): number {
  if (!(step instanceof ReplaceAroundStep)) return 0;
  return step.to - step.from - (step.gapTo - step.gapFrom);
}

/** With a blank less, or one more, so that one is left between the words around. */
function withoutGap({ from, to }: Range, doc: Node): Range {
  const letters = (start: number, end: number) =>
    doc.textBetween(start, Math.min(end, doc.content.size), "\n", "\n");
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
