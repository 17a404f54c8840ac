// Undo and redo for what was done in this window, and never for what others have written, not even
// between letters typed here. Every change has a map of how it moved positions, so that older steps
// can still be applied. For changes by others there is only the map.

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
/** Limits how many changes by others are kept after a step. */
const MAX_ITEMS = 5_000;
/** After a pause of this length, typing begins a new step. */
const PAUSE_MS = 500;

interface Item {
  map: StepMap;
  /** Undoes the change. Absent for changes by others. */
  step?: Step;
  /** One undo takes back an event. Its first item stores where the cursor was before it. */
  selection?: SelectionBookmark | undefined;
  /** How many items before this one is the change that this one takes back. */
  mirror?: number | undefined;
}

type Side = "done" | "undone";

interface Range {
  from: number;
  to: number;
}

interface History extends Record<Side, readonly Item[]> {
  /** The last event, as long as further typing can still belong to it. */
  last?: { places: readonly Range[]; time: number; composition: unknown } | undefined;
  /** The last thing that happened was undo or redo. */
  isTakenBack?: boolean;
}

/** The new history after undo or redo, and the list that can reverse it. */
interface Outcome {
  history: History;
  side: Side;
}

const key = new PluginKey<History>("own-history");
const CLOSE = "close-history";

/** Begins a new step for undo with this transaction. */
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
        // Undo was chosen in the browser's menu. The browser's own undo doesn't know the document.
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
      // A plugin may add something elsewhere. The next letter still belongs to the same event.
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

function placesOf(maps: readonly StepMap[]): Range[] {
  const last = maps.findLast((map) => rangesOf(map).length);
  return last ? rangesOf(last).map(({ newStart, newEnd }) => ({ from: newStart, to: newEnd })) : [];
}

/** Adds the steps. With a selection, they begin a new event. */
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
    // Letters typed one after another are joined to one step.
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
  // If others have removed everything that an event did, the event before it is taken back.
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

/** The position of the cursor, or of the change if the cursor is somewhere else. */
function placeOfChange(tr: Transaction, caret: Selection): SelectionBookmark {
  const changed = tr.changedRange();
  // Only formatting has changed, so all positions are still valid.
  if (!changed) return tr.selection.getBookmark();
  const back = tr.mapping.invert();
  const [from, to] = [back.map(changed.from, -1), back.map(changed.to)];
  const isThere = caret.from <= to && caret.to >= from;
  return (isThere ? caret : Selection.near(tr.before.resolve(to), -1)).getBookmark();
}

interface Attempt {
  tr: Transaction;
  /** The items before the event, with the maps that they need to find their positions. */
  items: readonly Item[];
}

/** Takes back the whole last event or nothing, because a part of it might leave words twice. */
function takeEventBack(all: readonly Item[], state: EditorState): Attempt {
  const start = all.findLastIndex(({ selection }) => selection);
  const [before, event] = [all.slice(0, start), all.slice(start)];
  const { tr } = state;
  let taken: readonly Item[] = [];
  try {
    taken = takeStepsBack(event, tr);
    if (event.every(({ step }) => step)) return { tr, items: before };
  } catch {
    // Others have changed this place so much that the event can't be taken back.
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
      // The deleted text is there again, and so is what was written in it.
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

/** The parts of a step that can still be applied, from the end, so that positions stay valid. */
function piecesOf(step: Step, mapping: Mapping, doc: Node): Step[] {
  const moved = step.map(mapping);
  if (!(step instanceof ReplaceStep)) {
    if (edgeOf(step) !== edgeOf(moved)) throw new Error("others have written in what goes");
    return moved ? [moved] : [];
  }
  const { slice } = step;
  const ranges = remainingParts(step, mapping);
  // Everything that this step would delete is already gone.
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

/** How much a step adds around the content it leaves in place. */
function edgeOf(step: Step | null): number {
  if (!(step instanceof ReplaceAroundStep)) return 0;
  return step.to - step.from - (step.gapTo - step.gapFrom);
}

/** Changes the range so that exactly one space is left between the words around it. */
function withoutGap({ from, to }: Range, doc: Node): Range {
  const letters = (start: number, end: number) =>
    doc.textBetween(start, Math.min(end, doc.content.size), "\n", "\n");
  const around = letters(from - 1, from) + letters(to, to + 1);
  if (around === "  ") return { from, to: to + 1 };
  if (!/^\S\S$/.test(around)) return { from, to };
  if (letters(from, from + 1) === " ") return { from: from + 1, to };
  return { from, to: letters(to - 1, to) === " " ? to - 1 : to };
}

/** The parts of a range that still exist, without what others have written in between. */
function remainingParts({ from, to }: Range, mapping: Mapping): Range[] {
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
        // This part was deleted and has been restored since.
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
