// Creates the objects for sharing. They have no state of their own, so each use gets new ones.

import { rulesOf } from "../../shared/document-types.ts";
import { isWorkspaceShared } from "../../shared/workspaces.ts";
import { fromHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, sharingPublicKey } from "../crypto/keys.ts";
import { GuestList } from "../sharing/guest-list.ts";
import { SharedWorkspaces } from "../sharing/shared-workspaces.ts";
import { CANNOT_SYNC, SharingManager } from "../sharing/sharing-manager.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";
import type { PartitionEngines, RunningEngine } from "./engines.ts";
import type { ParkedWorkspaces } from "./parked-workspaces.ts";
import { backfillSharingKey, publishedKeyOf } from "./vault.ts";

interface AccountParts extends AccountContext {
  readonly engines: PartitionEngines;
  readonly parked: ParkedWorkspaces;
}

/**
 * Works for the open workspace only, and throws where sharedWorkspacesOf would return undefined.
 * The binding, an open engine, the transport and the registry must all be there; the vault key is
 * not checked here.
 */
export function sharingOf(account: AccountParts): SharingManager {
  const { binding, engines, session, transport } = account;
  const running = engines.open;
  const registry = account.registry();
  if (!binding || !running || !transport || !registry) {
    throw new Error("sign in and unlock your vault to share");
  }
  const { workspaceId } = binding;
  const ownKey = session?.vaultKeyHex && publishedKeyOf(session.vaultKeyHex);
  return new SharingManager({
    store: running.store,
    engine: running.engine,
    transport,
    workspaceId,
    ownEmail: session?.email,
    // A function, so the registry is read at each call and not once when the manager is made. A
    // workspace that the registry doesn't list is judged as an empty entry.
    isWorkspaceShared: () => isWorkspaceShared(registry.get(workspaceId) ?? {}),
    queue: account.sharingQueue,
    guests: new GuestList(registry, workspaceId, ownKey),
    // With workspaces a, b and c in the registry and b open, this gives one guest list each for a
    // and c.
    otherGuests: () =>
      registry
        .list()
        .flatMap(({ id }) => (id === workspaceId ? [] : new GuestList(registry, id, ownKey))),
    async readList() {
      if (!(await engines.readList())) throw new Error(CANNOT_SYNC);
    },
    requireOwnKey: () => requireOwnKey(account),
  });
}

/** For sharing whole workspaces. Undefined without the account's key or its list of workspaces. */
export function sharedWorkspacesOf(account: AccountParts): SharedWorkspaces | undefined {
  const { session, transport, engines, parked, onError } = account;
  const registry = account.registry();
  const memos = engines.registry?.engine;
  if (!session?.vaultKeyHex || !transport || !registry || !memos) return undefined;

  const sharingPrivateKey = deriveSharingPrivateKey(fromHex(session.vaultKeyHex));
  const running = (id: string) => {
    // A workspace that was just created has no engine yet.
    if (!engines.of(id)) engines.refreshBackground();
    // Looked up again, because the refresh may have started the engine. It can still be undefined,
    // so each use below allows for that.
    return engines.of(id);
  };
  return new SharedWorkspaces({
    transport,
    accountId: session.accountId,
    ownEmail: session.email,
    sharingPrivateKey,
    sharingPublicKey: sharingPublicKey(sharingPrivateKey),
    registry,
    memos,
    hasReplacedKey: session.hasReplacedKey === true,
    underWay: account.sharingUnderWay,
    engineFor: (id) => running(id)?.engine,
    storeFor: (id) => running(id)?.store,
    readList: () => engines.readList(),
    requireOwnKey: () => requireOwnKey(account),
    refreshEngines: () => engines.refresh(),
    bringInto(joinedId, copyId) {
      const copy = running(copyId);
      // Only what was written in the copy is taken along. If the copy has no engine even after the
      // refresh, nothing is kept for the joined workspace.
      const body = copy && writtenIn(copy, session.accountId);
      if (body) parked.keep(joinedId, { body, isFile: true, isFromThisPartition: false });
    },
    onError,
  });
}

/** Whoever is invited takes what comes under the published key for this account's. */
async function requireOwnKey(account: AccountContext): Promise<void> {
  // Awaited before the flag is read, so a replacement noticed meanwhile still stops the sharing.
  await backfillSharingKey(account);
  if (!account.isKeyReplaced) return;
  throw new Error("Another computer has given this account another key. See the Account screen.");
}

/** What people have written in the workspace, without what others share with this account there. */
function writtenIn({ engine, store }: RunningEngine, accountId: string): SnapshotPayload {
  const isWritten = (id: string) => {
    const { type } = store.get(id) ?? {};
    // The type is checked before rulesOf needs it: a document that the snapshot has but the store
    // doesn't is left out, as are received ones and those of type "memory".
    if (type === undefined || type === "memory" || engine.isReceived(id)) return false;
    const { comesByItself, runs } = rulesOf(type);
    return !comesByItself && !runs;
  };
  // Takes the sharing part out and keeps the rest of the payload. Of three documents, one
  // received, one of type "memory" and one whose type neither comes by itself nor runs, only the
  // third stays.
  const { sharing: _, docs, ...payload } = engine.snapshotPayload(accountId);
  return { ...payload, docs: docs.filter(({ docId }) => isWritten(docId)) };
}
