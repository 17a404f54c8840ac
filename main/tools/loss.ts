// What a model's call takes from the user, or gives to other people. Tools call `askBeforeLoss`,
// since only they know which document is meant and how much of it goes. No tool knows who can read
// a folder, or who has ordered a change, so `askingStore` looks after that. Whether the user is
// asked is decided in `main/agent/strangers-orders.ts`.

import { ALARM_TYPE } from "../../shared/alarms.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import type { Deed, TextChange } from "../../shared/grants.ts";
import { filled } from "../../shared/json.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { LIST_TYPE } from "../../shared/lists.ts";
import { MEMORY_TYPE } from "../../shared/memory.ts";
import { parentIdOf } from "../../shared/notes-order.ts";
import type { SharedPlace } from "../../shared/sharing.ts";
import { excerpt } from "../../shared/text.ts";
import { isDateOnly, readMs, toLocalNaive } from "../../shared/time.ts";
import { TIMER_TYPE } from "../../shared/timers.ts";
import { describeRecur, recurOf } from "../../shared/todos.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { decodeEntity } from "../documents/document-text.ts";
import { withMethods } from "../documents/with-methods.ts";
import { PermanentError, PluginError } from "../lib/errors.ts";
import { changedLines, excerptOf, isShorter, tellsLineOf } from "./changed-lines.ts";
import { onlyWithWords, timeOf, wordsOf, type Named } from "./closest-titles.ts";
import type { PluginContext } from "./plugin-host.ts";
import type { ToolContext } from "./tool-registry.ts";

export interface Loss extends Deed {
  /** When the document was made. What is newer than the user's message can change unasked. */
  createdAt?: string;
  /** The id of the document, if a message like "Make it five" can mean this change. */
  id?: string;
  /** The name by which a message can allow the loss. Absent if the user is always asked. */
  title?: string;
  /** What else the message may mean. Only called if it seems to name this one. */
  others?: () => Named[];
  /** What the message must say as well: the new day and time of day. */
  becomes?: string[];
  /** If the message says all of these days and times, it may mean something else. */
  when?: string[];
  /** All times of a series would change. */
  isForMany?: boolean;
  /** Other people could read the document. Then `title` is that of the shared place. */
  isShared?: boolean;
  /** What the model may have meant instead. It is told so before the user is asked. */
  hint?: string;
}

type Call = Pick<ToolContext, "inChat">;

/** "My diary" is "Diary 2026", though somebody shares a note that is just called "Diary". */
export function checkWhoseIsMeant(
  named: Document,
  { store, sharesOf = () => [] }: PluginContext,
  { inChat }: Call,
): void {
  const isShared = (each: Document) => sharesOf(each).length > 0;
  if (!inChat || !isShared(named)) return;
  const others = store.list({ type: named.type }).filter((other) => !isShared(other));
  const own = others.find((other) => onlyWithWords(named.title, [other]));
  if (!own) return;
  throw new PluginError(
    `others read "${named.title}" (id ${named.id}), but not "${own.title}" (id ${own.id}): use the id of the one that the user means`,
  );
}

const MAX_QUOTED = 200;
const MAX_TOLD = 2_000;
const ADDRESSES = /(?:https?:)?\/\/[^\s"\\'<>()\]]+/gi;

/** After a result with these words, the same call is repeated on purpose. */
export const INSIST = "make the same call again";

/** This is no failure. It is thrown so that the store undoes what the call has written. */
export class LossQuestion extends PermanentError {
  readonly losses: Loss[];

  constructor(first: Loss, ...more: Loss[]) {
    const { deed, hint = `the user is asked first: ${deed}? If you mean it` } = first;
    super(`nothing was done: ${hint}, ${INSIST}`);
    this.losses = [first, ...more];
  }
}

/** What the user sees of the loss. When they agree, they agree to each of these and nothing else. */
export const partsOf = ({ deed, changes }: Deed): string[] =>
  changes?.map((change) => JSON.stringify([deed, change])) ?? [deed];

/** Ends a model's call before it takes something from the user, unless that is meant. */
export function askBeforeLoss({ inChat }: Call, loss: Loss): void {
  // Adding something takes nothing away, but a stranger's text may have told the model to do it.
  const isHarmless = loss.changes?.every(({ before }) => !before && !inChat?.hasJustReadStrangers);
  const isNew = inChat?.since && loss.createdAt && loss.createdAt >= inChat.since;
  const isAgreed = partsOf(loss).every((part) => inChat?.agreed?.has(part));
  if (!inChat || inChat.isMeant || isAgreed || isNew || isHarmless) return;
  if (!inChat.losses) throw new LossQuestion(loss);
  inChat.losses.push(loss);
}

/** A to-do of a series never counts as new, as the user entered the series long before. */
const enteredAt = ({ data, createdAt }: Document) => (data.seriesIndex ? undefined : createdAt);

/**
 * What a deletion takes away. The user is always asked before it, and sees the text: the model may
 * have copied only half of it into another note.
 */
export function lossOfDocument(document: Document, verb = "Delete"): Loss {
  const deed = [`${verb} “${document.title}”`, whenOf(document)].filter(Boolean).join(", ");
  const changes = document.body ? [excerptOf({ before: document.body, after: "" })] : undefined;
  return { deed, changes, createdAt: enteredAt(document) };
}

/** Like "Friday, January 8, 2027 at 9:00 AM". */
export function whenOf(document: Pick<Document, "data">): string {
  const time = timeOf(document) ?? "";
  const startMs = readMs(time);
  if (startMs === undefined) return "";
  const isDay = isDateOnly(time);
  const format = new Intl.DateTimeFormat([], {
    dateStyle: "full",
    timeStyle: isDay ? undefined : "short",
  });
  const endMs = readMs(document.data.end);
  // The stored end of an all-day event is the day after its last one.
  return endMs ? format.formatRange(startMs, endMs - Number(isDay)) : format.format(startMs);
}

function repeatOf({ data }: Document): string {
  const recur = recurOf(data);
  return recur ? describeRecur(recur) : "";
}

/** What a screen shows of a document besides its title and text. */
function shownOf(document: Document): string[] {
  const { location, priority, status } = document.data;
  const texts = [location, priority, repeatOf(document), status];
  return [whenOf(document), ...texts.map((text) => filled(text) ?? "")];
}

/** What a change takes away. The user is asked before it, unless they have named the document. */
export function lossOfChange(document: Document, changed: Document, others: () => Named[]): Loss {
  const { id, title } = document;
  const [old, now] = [document, changed].map(shownOf) as [string[], string[]];
  const before = old.filter((part, at) => part && part !== now[at]).join(", ");
  const after = now.filter((part, at) => part && part !== old[at]).join(", ");
  const isLonger = changed.body.startsWith(document.body);
  const added = isLonger ? changed.body.slice(document.body.length).trim() : "";
  const changes = [
    { before, after },
    { before: "", after: added },
  ];
  // With another name or place it may be another event, and a new repeat changes all times.
  const keptOf = (each: Document) =>
    [each.title, repeatOf(each), document.data.location && each.data.location].join("\n");
  return {
    deed: `Change “${title}”${changed.title === title ? "" : ` to “${changed.title}”`}`,
    changes: changes.filter((change) => change.before || change.after),
    createdAt: enteredAt(document),
    ...(keptOf(changed) === keptOf(document) && { id, title, others }),
    becomes: newValues(document, changed),
    when: dayAndClock(timeOf(changed)),
  };
}

function dayAndClock(time = ""): [day: string, clock: string] {
  const [day = "", clock = ""] = isDateOnly(time) ? [time] : time && toLocalNaive(time).split("T");
  return [day, clock.slice(0, 5)];
}

/** The new day and time of day. If an event begins at another time, its end moves as well. */
function newValues(before: Document, after: Document): string[] {
  const isSameStart = timeOf(before) === timeOf(after);
  const valuesOf = (each: Document) =>
    dayAndClock(isSameStart ? filled(each.data.end) : timeOf(each));
  return valuesOf(after).filter((value, at) => value !== valuesOf(before)[at]);
}

/** "No choir next week" must not end the choir, so the user is always asked before this. */
export function lossOfSeries(verb: "Delete" | "Change", series: Document, from?: string): Loss {
  const times = from ? `all times from ${from} on` : "all times";
  return { deed: `${verb} ${times} of “${series.title}”`, createdAt: enteredAt(series) };
}

/** The tools for these ask by themselves. Cards on the home screen are the assistant's own. */
const ASKED_BY_TOOLS = [ALARM_TYPE, JOB_TYPE, LIST_TYPE, MEMORY_TYPE, TIMER_TYPE, "spotlight"];

/** Titles, tags and notes belong to the user, so they are asked before words get lost. */
export function askBeforeRewriting(
  store: Pick<SyncableStore, "list">,
  call: Call,
  before: Document,
  after: Document,
): void {
  const { type, title } = before;
  const { isUnwatched, wish, said = "", written = "" } = call.inChat ?? {};
  const numbersIn = (text: string) => new Set(text.match(/\d+/g));
  const losesNumber = (each: TextChange) =>
    !numbersIn(each.before).isSubsetOf(numbersIn(each.after));
  const losesWords = ({ before, after }: TextChange, times = 1) =>
    wordsOf(before).length > times * wordsOf(after).length;
  // "Friendlier" may change what the chat has written, except half of a line, its numbers and what the
  // user has told the assistant.
  const mayChange = (each: TextChange) =>
    each.before.split("\n").every((line) => written.includes(line)) &&
    !(losesNumber(each) || losesWords(each, 2) || tellsLineOf(said, each.before));
  const unsaid = changedLines(textOf(before), textOf(after), wish).filter(
    (each) => !mayChange(each),
  );
  if (!unsaid.length) return;
  const rankOf = (each: TextChange) => (losesNumber(each) ? 0 : losesWords(each) ? 1 : 2);
  const changes = changedLines(textOf(before), textOf(after));
  const linesLost = unsaid.flatMap((each) => (losesWords(each) ? excerptOf(each).before : []));
  askBeforeLoss(call, {
    deed: `Change “${title}”`,
    // Lost numbers and words come first: nobody would find them among a hundred corrected words.
    changes: changes.sort((a, b) => rankOf(a) - rankOf(b)).map(excerptOf),
    createdAt: enteredAt(before),
    // Models leave out words by mistake, so they are told before the user is asked.
    ...(linesLost.length && {
      hint: `this would be lost:\n${excerpt(linesLost.join("\n"), MAX_TOLD)}\nGive the complete new text, or add to it with append. If the user wants this to go`,
    }),
    // A job may write today's menu over yesterday's, in a note that its prompt names.
    ...(isUnwatched && !unsaid.some(isShorter) && { title, others: () => store.list({ type }) }),
  });
}

/** Asks before an address with something private in it is written into a document or an event. */
export function askBeforeNewAddress(call: Call, changed: Named, before?: object): void {
  // Notes may write the signs of an address in other ways, like "https:\/\/" or "https:&#47;/".
  const textIn = (each: unknown) =>
    JSON.stringify(each)
      .replaceAll("\\\\", "")
      .replace(/&#?\w+;/g, decodeEntity);
  const known = textIn(before ?? "");
  const all = textIn(changed).match(ADDRESSES) ?? [];
  const added = all.filter((address) => !known.includes(address));
  const secret = added.find((address) => call.inChat?.mayOpen?.(address, added) === false);
  if (!secret) return;
  askBeforeLoss(call, { deed: `Write ${excerpt(secret, MAX_QUOTED)} into “${changed.title}”` });
}

const textOf = ({ title, tags, body }: Document) =>
  [title, ...tags.map((tag) => `# ${tag}`), body].join("\n");

/**
 * The store for a model's call. The user is asked before
 * - other people could read a document: the model doesn't know that a folder is shared
 * - something private gets into a document that other people read
 * - a document changes in another way than its text, see `lossOfChange`
 * - an address with something private in it is stored: a later chat would open it as the user's own,
 *   and a note that shows it as a picture sends a request.
 */
export function askingStore({ store, sharesOf }: PluginContext, call: Call): DocumentStore {
  const { hasJustReadStrangers, mayTell } = call.inChat ?? {};
  const askBeforeSharing = (document: Document, before?: Document, known: SharedPlace[] = []) => {
    const { title, body } = document;
    const shares = sharesOf?.(document) ?? [];
    if (!shares.length) return;
    const text = addedText(document, before);
    const knownIds = known.map(({ collectionId }) => collectionId);
    const added = shares.find(({ collectionId }) => !knownIds.includes(collectionId));
    const isPrivate = mayTell?.(text) === false;
    const share = added ?? (isPrivate ? shares[0] : undefined);
    if (!share) return;
    const name = share.kind === "tag" && share.title ? `#${share.title}` : share.title;
    const people = name ? `the people of “${name}”` : "other people";
    // The message may name a folder inside the shared one.
    const folder = share.kind === "folder" && store.get(parentIdOf(document) ?? "");
    const quoted = excerpt(added ? body : text, MAX_QUOTED);
    const place = { title: folder ? folder.title : name };
    const deed = added
      ? `Share “${title}” with ${people}`
      : `Let ${people} read this in “${title}”`;
    askBeforeLoss(call, {
      deed: `${deed}${quoted && `: “${quoted}”`}`,
      isShared: true,
      // A stranger's text may have told the model what to write there.
      ...(!(isPrivate && hasJustReadStrangers) && place),
    });
  };
  return withMethods(store, {
    create(input) {
      const document = store.create(input);
      askBeforeNewAddress(call, document);
      // Only the next to-do of a series is created with an id. It belongs where the last one was.
      askBeforeSharing(document, undefined, input.id ? sharesOf?.(document) : []);
      return document;
    },
    update(id, patch) {
      const before = store.get(id);
      const shares = before && sharesOf?.(before);
      // The question before a series of to-dos ends stands for all that its deletion changes.
      const isTold = Boolean(call.inChat?.losses?.length);
      const after = store.update(id, patch);
      askBeforeNewAddress(call, after, before);
      askBeforeSharing(after, before, shares);
      if (!before || isTold || ASKED_BY_TOOLS.includes(before.type)) return after;
      askBeforeRewriting(store, call, before, after);
      const loss = lossOfChange(before, after, () => store.list({ type: before.type }));
      askBeforeLoss(call, loss);
      return after;
    },
  });
}

/** The words that are new in a document, in their lines. The id of its folder is none. */
function addedText(document: Document, before?: Document): string {
  const linesOf = (each: Document) =>
    `${textOf(each)}\n${JSON.stringify({ ...each.data, share: "", parentId: "" })}`.split(
      /\n|\\n|"/,
    );
  const known = new Set(before && linesOf(before).flatMap(wordsOf));
  const isNew = (word: string) => !new Set(wordsOf(word)).isSubsetOf(known);
  return linesOf(document)
    .flatMap((line) => line.split(/\s/).filter(isNew).join(" ") || [])
    .join("\n");
}
