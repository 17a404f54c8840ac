// A server that names no changes of a workspace since the device has last read them.

import { vi } from "vitest";
import { SyncTransport } from "../../main/sync/client/transport.ts";

export function holdChangesBack(workspace: string) {
  const { listChanges } = SyncTransport.prototype;
  return vi.spyOn(SyncTransport.prototype, "listChanges").mockImplementation(async function (
    this: SyncTransport,
    since,
    ...of
  ) {
    const page = await listChanges.call(this, since, ...of);
    return of[2] === workspace ? { ...page, changes: [], latest: since } : page;
  });
}
