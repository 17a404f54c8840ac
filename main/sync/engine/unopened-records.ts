// Notices devices of the account that use another key, for example because one was set up again
// while the other was offline. Each of the two can't read what the other writes.

import type { RemoteChange } from "../client/transport.ts";
import type { EngineContext } from "./context.ts";

/** A device has another key if this many records can't be decrypted. One may be damaged. */
const ENOUGH = 2;

/** For each device, the positions of its last records that could not be decrypted; none if it has this key. */
type Unopened = Record<string, number[]>;

export function noteUnopened(
  { database }: EngineContext,
  changes: readonly RemoteChange[],
  opened: ReadonlySet<RemoteChange>,
): void {
  // Records before this position may be older than the key.
  const since = database.getMeta("ownUntil");
  if (since === undefined) return;
  const before = database.getMeta("unopened");
  const unopened = new Map(Object.entries(JSON.parse(before ?? "{}") as Unopened));
  for (const change of changes) {
    const { seq, deviceId, keyEpoch } = change;
    // In a shared workspace, any member may write records that can't be decrypted.
    if (keyEpoch !== undefined) continue;
    if (opened.has(change)) unopened.set(deviceId, []);
    else if (seq > Number(since)) {
      const known = unopened.get(deviceId) ?? [];
      // A record may be read again after a failure, but only counts once.
      if (!known.includes(seq)) unopened.set(deviceId, [...known, seq].slice(-ENOUGH));
    }
  }
  const after = JSON.stringify(Object.fromEntries(unopened));
  if (after !== (before ?? "{}")) database.setMeta("unopened", after);
}

export function devicesByKey({ database }: EngineContext) {
  const devices = Object.entries(JSON.parse(database.getMeta("unopened") ?? "{}") as Unopened);
  const idsOf = (count: number) =>
    devices.flatMap(([deviceId, { length }]) => (length === count ? deviceId : []));
  return { sameKeyDevices: idsOf(0), otherKeyDevices: idsOf(ENOUGH) };
}
