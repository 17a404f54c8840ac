// Who hears a timer or an alarm. Everybody else only gets a notification. Host and screens use the
// same rules, so the switch that a person sees says what their device will do.

import { rulesOf } from "./document-types.ts";
import type { DocumentData, DocumentInput } from "./documents.ts";

/** The accounts that hear it. When absent, everyone does; with an empty list, nobody. */
export const RING_FOR_KEY = "ringFor";
/** Followed by an account id: that person's own choice, which counts more than the list. */
export const RING_FOR_PERSON_PREFIX = "ringFor:";

export type RingAudience = {
  ringFor?: string[];
  [person: `ringFor:${string}`]: boolean;
};

type AccountId = string | null | undefined;

export const isAudienceKey = (key: string): boolean =>
  key === RING_FOR_KEY || key.startsWith(RING_FOR_PERSON_PREFIX);

function personKey(accountId: string): `ringFor:${string}` {
  return `${RING_FOR_PERSON_PREFIX}${accountId}`;
}

export function ringsFor(data: DocumentData, accountId: AccountId): boolean {
  if (!accountId) return true;
  const ownChoice = data[personKey(accountId)];
  if (typeof ownChoice === "boolean") return ownChoice;
  const list = data[RING_FOR_KEY];
  return !Array.isArray(list) || list.includes(accountId);
}

/** Whether somebody was chosen to hear it, but after everyone's own choice nobody is left. */
export function silentForEveryone(data: DocumentData): boolean {
  return hearersOf(data)?.size === 0;
}

/** The accounts that hear it after everyone's own choice; undefined when nobody was chosen. */
export function hearersOf(data: DocumentData): ReadonlySet<string> | undefined {
  const list = data[RING_FOR_KEY];
  if (!Array.isArray(list)) return undefined;

  const hearing = new Set(list.filter((one): one is string => typeof one === "string"));
  for (const [key, choice] of Object.entries(data)) {
    if (!key.startsWith(RING_FOR_PERSON_PREFIX) || typeof choice !== "boolean") continue;
    const accountId = key.slice(RING_FOR_PERSON_PREFIX.length);
    if (choice) hearing.add(accountId);
    else hearing.delete(accountId);
  }
  return hearing;
}

/** The audience of a new timer or alarm: its creator alone, or nobody when it is to be silent. */
export function initialRingFor(accountId: AccountId, silent: boolean): RingAudience {
  if (!accountId) return {};
  return { ringFor: silent ? [] : [accountId] };
}

/** If a new timer or alarm doesn't say who hears it, its creator does. */
export function stampRingFor(input: DocumentInput, accountId: AccountId): DocumentInput {
  if (!rulesOf(input.type).rings || !accountId) return input;
  if (input.data && RING_FOR_KEY in input.data) return input;
  return { ...input, data: { ...input.data, ...initialRingFor(accountId, false) } };
}

/** The data with one account's sound turned on or off, everybody else's left alone. */
export function withRingFor<Data extends DocumentData>(
  data: Data,
  accountId: string,
  ring: boolean,
): Data {
  return { ...data, [personKey(accountId)]: ring };
}
