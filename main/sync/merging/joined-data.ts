// Merges the data of planning documents. If each field were merged alone, the result could be
// wrong. For example, two devices may have deleted different occurrences, and both must stay
// deleted. And the start from one device with the end from the other would be a time that nobody
// has chosen.

import { isDeepStrictEqual } from "node:util";
import { rulesOf, type JoinedType } from "../../../shared/document-types.ts";
import type { DocumentData } from "../../../shared/documents.ts";
import { movedSkips, skippedOccurrences } from "../../../shared/event-rules.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { recordOf } from "../../../shared/json.ts";
import { DAY_MS, HOUR_MS, timeMs } from "../../../shared/time.ts";
import { isOpen, TODO_TYPE } from "../../../shared/todos.ts";

export interface Sides {
  base: DocumentData;
  mine: DocumentData;
  theirs: DocumentData;
  /** When both sides have changed the same field, theirs counts. */
  theirsWin?: boolean;
}

const JOINS: Record<JoinedType, (merged: DocumentData, sides: Sides) => DocumentData> = {
  [EVENT_TYPE]: joinEvent,
  alarm: joinAlarm,
  timer: joinTimer,
  [TODO_TYPE]: joinTodo,
  script: (merged, sides) => withWhole("script", merged, sides),
  plugin: (merged, sides) => withWhole("plugin", merged, sides),
  workspace: joinWorkspace,
};

export function joinedData(type: string, merged: DocumentData, sides: Sides): DocumentData {
  return isJoined(type) ? JOINS[type](merged, sides) : merged;
}

const isJoined = (type: string): type is JoinedType => rulesOf(type).hasJoinedData;

function joinEvent(merged: DocumentData, sides: Sides): DocumentData {
  return joinSkips(withWhole(EVENT_TYPE, merged, sides), sides);
}

function joinAlarm(joined: DocumentData, sides: Sides): DocumentData {
  const { mine, theirs } = sides;
  const setAgain = setAgainBesideSpent(sides);
  if (setAgain) return withFieldsOf(joined, setAgain, ["status", "nextFireAt"]);

  const merged = withoutEndedRing(joined, sides, ["status", "nextFireAt"]);
  // Only a user switches off a repeating alarm. The other device has only let it ring.
  const isTurnedOff = repeats(merged) && !isOff(sides.base) && (isOff(mine) || isOff(theirs));
  const timed = withWhole("alarm", merged, sides);
  if (timed === merged && (!isTurnedOff || isOff(merged))) return merged;
  const alarm = isTurnedOff ? { ...timed, status: "disabled" } : timed;
  // The device that rings the alarm calculates the next time.
  return alarm.status === "ringing" ? alarm : withFieldsOf(alarm, {}, ["nextFireAt"]);
}

const isOff = ({ status }: DocumentData) => status === "disabled";
const repeats = ({ days }: DocumentData) => Array.isArray(days) && days.length > 0;

/** An alarm that was set again must ring, even if a device that didn't know has switched it off. */
function setAgainBesideSpent({ base, mine, theirs }: Sides): DocumentData | undefined {
  const [spent, other] = isOff(mine) ? [mine, theirs] : [theirs, mine];
  const keepsTime = (side: DocumentData) =>
    ["hour", "minute", "second", "days"].every((key) => isDeepStrictEqual(side[key], base[key]));
  if (repeats(base) || !isOff(spent) || !keepsTime(spent)) return undefined;
  // If the time has moved by less than a day, perhaps minus an hour, the user has only travelled.
  const isForLaterDay = timeMs(other.nextFireAt) - timeMs(base.nextFireAt) >= DAY_MS - HOUR_MS;
  return other.status === "enabled" && (isForLaterDay || !keepsTime(other)) ? other : undefined;
}

function joinTimer(merged: DocumentData, sides: Sides): DocumentData {
  const fields = ["status", "durationMs", "endsAt", "remainingMs", "completedAt", "quiet"];
  return withoutEndedRing(merged, sides, fields);
}

/** Ignores a ring that somebody had ended, if another device didn't know that and let it ring. */
function withoutEndedRing(
  merged: DocumentData,
  { base, mine, theirs }: Sides,
  fields: readonly string[],
): DocumentData {
  const [rung, other] = mine.status === "ringing" ? [mine, theirs] : [theirs, mine];
  const isAsBefore = ["status", "endsAt", "nextFireAt"].every((key) => other[key] === base[key]);
  if (rung.status !== "ringing" || other.status === "ringing" || isAsBefore) return merged;
  return withFieldsOf(merged, other, fields);
}

/** Both sides may create the next to-do of a series. If one is done, it must not come back. */
function joinTodo(merged: DocumentData, { base, mine, theirs }: Sides): DocumentData {
  const isNew = Object.keys(base).length === 0;
  const done = [mine, theirs].find((side) => !isOpen({ data: side }));
  return isNew && done && isOpen({ data: merged })
    ? withFieldsOf(merged, done, ["status", "completedAt"])
    : merged;
}

function joinWorkspace(merged: DocumentData, sides: Sides): DocumentData {
  return joinLock(joinMembers(merged, sides), sides);
}

/** Otherwise somebody who was removed could come back, or know the key that is used again. */
function joinMembers(merged: DocumentData, { base, mine, theirs }: Sides): DocumentData {
  const joined = { ...merged };
  for (const field of Object.keys(merged).filter((key) => key.startsWith(GUEST))) {
    const [one, other] = [mine, theirs].map((side) => side[field]);
    if (one === base[field] || other === base[field]) continue;
    if (typeof one !== "number" || typeof other !== "number") continue;
    joined[field] = joinedNote(field.slice(GUEST.length), one, other);
  }
  const { workspace, epoch = 0 } = recordOf(merged.shared);
  const isNewer = (one: DocumentData) =>
    one.workspace === workspace && Number(one.epoch) > Number(epoch);
  const newer = [mine, theirs].map(({ shared }) => recordOf(shared)).find(isNewer);
  return newer ? { ...joined, shared: newer } : joined;
}

/** In the list of workspaces, each entry of a guest list has a field of its own. */
export const GUEST = "guest ";

/** The time of an entry in a guest list that two devices have noted. What is over (0) stays over. */
export function joinedNote(note: string, one: number, other: number): number {
  // Of an owner's keys the first one counts, and of opposite entries the last.
  const isFirst = note.startsWith("owner ") || one === 0 || other === 0;
  return isFirst ? Math.min(one, other) : Math.max(one, other);
}

/**
 * If one side has set a workspace's password and the other has removed it, the workspace has one.
 * If both have set one, the user is told which one is valid.
 */
function joinLock(merged: DocumentData, sides: Sides): DocumentData {
  const { base, mine, theirs } = sides;
  const lockOf = (side: DocumentData) => LOCK.map((field) => side[field]);
  const hasChanged = (side: DocumentData) => !isDeepStrictEqual(lockOf(side), lockOf(base));
  if (!hasChanged(mine) || !hasChanged(theirs)) return merged;
  const [locked, ...others] = [mine, theirs].filter(({ encrypted }) => encrypted === true);
  if (!locked || others.length === 0) return locked ? withFieldsOf(merged, locked, LOCK) : merged;
  const joined = withWhole("workspace", merged, sides);
  const { kdf, verifier } = isDeepStrictEqual(lockOf(joined), lockOf(mine)) ? theirs : mine;
  return verifier === joined.verifier ? joined : { ...joined, rival: { kdf, verifier } };
}

const [LOCK = []] = rulesOf("workspace").together;

/** If both sides have changed fields that belong together, all of them are taken from one side. */
function withWhole(type: JoinedType, merged: DocumentData, sides: Sides): DocumentData {
  const { together } = rulesOf(type);
  return together.reduce((data, fields) => withFieldsWhole(fields, data, sides), merged);
}

function withFieldsWhole(
  fields: readonly string[],
  merged: DocumentData,
  { base, mine, theirs, theirsWin }: Sides,
): DocumentData {
  const isSame = (one: DocumentData, other: DocumentData, of = fields) =>
    of.every((field) => isDeepStrictEqual(one[field], other[field]));
  // Also if one has set the hour, and the other the minutes.
  const isDisputed = !isSame(mine, theirs) && !isSame(mine, base) && !isSame(theirs, base);
  if (!isDisputed || isSame(merged, mine) || isSame(merged, theirs)) return merged;
  if (theirsWin) return withFieldsOf(merged, theirs, fields);

  const textOfFields = (side: DocumentData) => JSON.stringify(fields.map((field) => side[field]));
  const [first, second] =
    textOfFields(mine) < textOfFields(theirs) ? [mine, theirs] : [theirs, mine];
  const winner = isSame(merged, second, fields.slice(0, 1)) ? second : first;
  return withFieldsOf(merged, winner, fields);
}

function withFieldsOf(
  data: DocumentData,
  source: DocumentData,
  fields: readonly string[],
): DocumentData {
  const next = { ...data };
  for (const field of fields) {
    if (source[field] === undefined) delete next[field];
    else next[field] = source[field];
  }
  return next;
}

/**
 * The occurrences that one of the sides has deleted or edited separately, except those that were
 * restored. If the series was changed, earlier numbers would hide other days.
 */
function joinSkips(merged: DocumentData, sides: Sides): DocumentData {
  const skipsOf = (data: DocumentData) => new Set(movedSkips(data, merged));
  const [base, mine, theirs] = [skipsOf(sides.base), skipsOf(sides.mine), skipsOf(sides.theirs)];
  const skips = mine
    .intersection(theirs)
    .union(mine.difference(base))
    .union(theirs.difference(base));
  const recurSkip = [...skips].sort((a, b) => a - b);
  if (isDeepStrictEqual(recurSkip, skippedOccurrences(merged))) return merged;
  return withFieldsOf(merged, recurSkip.length ? { recurSkip } : {}, ["recurSkip"]);
}
