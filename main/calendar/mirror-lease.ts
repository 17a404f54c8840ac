// Decides which device deletes events that are gone from a calendar. If all did, one with an
// outdated list would delete what another has just added. The lease is a document and no strict
// lock: devices that haven't synced may both have one for a while.

import type { SyncableStore } from "../../shared/documents.ts";
import { timeMs } from "../../shared/time.ts";
import { stableDocId } from "../lib/stable-ids.ts";

export const MIRROR_LEASE_TYPE = "mirror-lease";
const TTL_MS = 15 * 60_000;
/** A lease is renewed after this part of its time. */
const RENEW_AFTER_FRACTION = 0.5;

export type MirrorLeaseData = { sourceKey: string; deviceId: string; expiresAt: string };

export interface LeaseRequest {
  sourceKey: string;
  /** Empty while signed out; then there is no other device. */
  deviceId: string;
  now?: number;
}

/** Whether this device may delete events that are gone from the source. */
export function acquireMirrorLease(store: SyncableStore, request: LeaseRequest): boolean {
  const { sourceKey, deviceId, now = Date.now() } = request;
  if (!deviceId) return true;

  const id = mirrorLeaseId(sourceKey);
  const stored = store.get(id);
  const lease = stored?.data as Partial<MirrorLeaseData> | undefined;
  const leftMs = typeof lease?.expiresAt === "string" ? timeMs(lease.expiresAt) - now : 0;
  // A longer lease comes from a wrong clock, and would keep everybody from deleting until then.
  const isReal = leftMs < 2 * TTL_MS;
  if (isReal && leftMs > 0 && lease?.deviceId !== deviceId) return false;
  if (isReal && leftMs > TTL_MS * (1 - RENEW_AFTER_FRACTION)) return true;

  const title = `Mirror lease · ${sourceKey}`;
  const expiresAt = new Date(now + TTL_MS).toISOString();
  const data: MirrorLeaseData = { sourceKey, deviceId, expiresAt };
  if (stored) store.update(id, { title, data });
  else store.create({ id, type: MIRROR_LEASE_TYPE, title, data });
  return true;
}

export function releaseMirrorLease(
  store: SyncableStore,
  sourceKey: string,
  deviceId: string,
): void {
  const lease = store.get(mirrorLeaseId(sourceKey));
  if (lease && lease.data.deviceId === deviceId) store.delete(lease.id);
}

export function mirrorLeaseId(sourceKey: string): string {
  return stableDocId(MIRROR_LEASE_TYPE, sourceKey);
}
