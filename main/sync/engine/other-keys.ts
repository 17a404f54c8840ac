// Two devices of one account can end up with different keys, as when one was set up anew while the
// other was away. Each then skips what the other writes.

import type { RemoteChange } from "../client/transport.ts";
import type { EngineContext } from "./context.ts";

/** A device has another key when this many records don't open. A single one may be damaged. */
const ENOUGH = 2;

/** The places in the log of each device's last records that did not open. */
type Unopened = Record<string, number[]>;

/** A device whose records open again is forgotten here. */
export function noteUnopened(
  { database, shared }: EngineContext,
  changes: readonly RemoteChange[],
  opened: ReadonlySet<RemoteChange>,
): void {
  // Earlier records may be older than the key.
  const since = database.getMeta("ownUntil");
  // Members of a shared workspace may write what nobody can open.
  if (since === undefined || shared) return;
  const before = database.getMeta("unopened");
  const unopened = new Map(Object.entries(JSON.parse(before ?? "{}") as Unopened));
  for (const change of changes) {
    const { seq, deviceId } = change;
    if (opened.has(change)) unopened.delete(deviceId);
    else if (seq > Number(since)) {
      const known = unopened.get(deviceId) ?? [];
      // A record that is read again after a failure counts once.
      if (!known.includes(seq)) unopened.set(deviceId, [...known, seq].slice(-ENOUGH));
    }
  }
  const after = JSON.stringify(Object.fromEntries(unopened));
  if (after !== (before ?? "{}")) database.setMeta("unopened", after);
}

export function devicesWithOtherKey({ database }: EngineContext): string[] {
  const unopened = JSON.parse(database.getMeta("unopened") ?? "{}") as Unopened;
  return Object.keys(unopened).filter((deviceId) => unopened[deviceId]!.length >= ENOUGH);
}
