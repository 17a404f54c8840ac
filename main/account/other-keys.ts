// Finds the account's devices that have another key than this one. Neither side can read what the
// other writes. Devices that are signed out don't count, because they send nothing more.

import type { AccountStatus } from "../../shared/account.ts";
import { fromHex } from "../crypto/encodings.ts";
import type { PairingPayload } from "../crypto/pairing.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { wasEverShared } from "../sharing/guest-list.ts";
import type { SyncedWorkspace } from "../sharing/workspace-partitions.ts";
import { documentToWorkspace } from "../sharing/workspace-registry-store.ts";
import { REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import { isMemberWorkspaceId } from "../sync/client/workspace-keyring.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import { forgetIfOtherKey, hasOtherKey } from "../sync/engine/engine-store.ts";
import { SyncEngine } from "../sync/engine/sync-engine.ts";
import { entriesIn } from "./account-snapshot.ts";
import type { AccountContext } from "./context.ts";
import type { PartitionEngines } from "./engines.ts";
import type { AccountScope, AccountSession } from "./types.ts";
import { backfillSharingKey, isKeyNew } from "./vault.ts";

type OtherKeysStatus = Pick<AccountStatus, "otherKeyDevices">;

interface AccountParts extends AccountContext {
  readonly engines: PartitionEngines;
}

export class OtherKeys {
  readonly #account: AccountParts;
  #status: OtherKeysStatus = {};

  constructor(account: AccountParts) {
    this.#account = account;
  }

  get status(): OtherKeysStatus {
    return this.#status;
  }

  has(deviceId: string): boolean {
    return this.#deviceIds().has(deviceId);
  }

  async refresh(): Promise<void> {
    const { transport, onError } = this.#account;
    const status: OtherKeysStatus = {};
    try {
      if (transport && this.#deviceIds().size > 0) {
        const devices = await transport.listDevices();
        if (this.#account.transport !== transport) return;
        const ids = this.#deviceIds();
        const found = devices.filter(
          (device) => ids.has(device.id) && !device.current && device.refreshExpiresAt,
        );
        if (found.length) status.otherKeyDevices = found.map(({ name }) => name);
      }
    } catch (error) {
      // This is asked again after the next sync.
      return onError("devices with another key", error);
    }
    if (JSON.stringify(status) === JSON.stringify(this.#status)) return;
    this.#status = status;
    this.#account.changed();
    // The user may have chosen on the other device which of the two keys is now the account's.
    void backfillSharingKey(this.#account);
  }

  #deviceIds(): Set<string> {
    const running = this.#account.engines.all();
    return new Set(running.flatMap(({ engine }) => engine.status().otherKeyDevices));
  }
}

/** Whether others may read something there. True if it is locked, as that can't be checked. */
export function mayOthersRead({ engines }: AccountParts, { id, shared }: SyncedWorkspace): boolean {
  return shared !== undefined || engines.of(id)?.engine.sharesNothing() !== true;
}

/** What another device gets when this one sends the key of this session. */
export function keyToSend(
  account: AccountParts,
  { vaultKeyHex, keySince = 0, email }: AccountSession,
): Omit<PairingPayload, "v"> {
  const workspaces = account.registry()?.list() ?? [];
  const shared = workspaces.filter((one) => mayOthersRead(account, one)).map(({ id }) => id);
  const usedLast = account.binding?.workspaceId;
  const list = account.engines.list();
  return { vaultKeyHex: vaultKeyHex!, keySince, email: email ?? undefined, shared, usedLast, list };
}

/** Gives workspaces of an earlier key new ids, if others can read what has these ids now. */
export async function setApart(account: AccountContext, scope: AccountScope): Promise<void> {
  const { session, restoring, onError } = account;
  if (!session?.vaultKeyHex) return;
  const key = fromHex(session.vaultKeyHex);
  const { apart, listed = [], list } = session;
  // If the computer was switched off before this was done, only the list here still tells. Under a key
  // that was made here, nobody else reads anything yet.
  const isNew = isKeyNew(account);
  const isDue = !isNew && hasOtherKey(scope.registrySyncDb(), key);
  if (!apart && !isDue) return;
  const here = scope.workspaceRegistry.withFiles();
  // The sender of the key may not have heard of some, or has shared them since.
  const onServer =
    apart && !isNew ? await readList(key, account.requireTransport(), here) : undefined;
  const sealed = [...listed, ...entriesIn(list)];
  const there = [...sealed, ...(onServer ?? [])];
  // Two come together only if nobody else was ever in either. The first one of every account has the same
  // id, so others could otherwise read it, or have put their words into it.
  const isTaken = (own: SyncedWorkspace) =>
    there.some((one) => one.id === own.id && [own, one].some(wasEverShared));
  const taken = here.filter(isTaken).map(({ id }) => id);
  // The server could leave some out. So without a list that came with the key, all stay apart.
  const isKnown = apart && (sealed.length > 0 || !isDue);
  const ids = isKnown ? [...apart, ...taken] : here.map(({ id }) => id);
  // Otherwise the lists under the two keys would be merged, with their guests and passwords.
  const isOwn = (id: string) => !isMemberWorkspaceId(id);
  if (forgetIfOtherKey(scope.registrySyncDb(), key, ids, isOwn)) {
    for (const id of ids) scope.workspaceRegistry.setApart(id);
    scope.workspaceRegistry.forgetRemovals(isOwn);
  }
  delete session.apart;
  delete session.listed;
  // The key of a backup is only stored when everything has been restored.
  if (!restoring) account.persistSession().catch((error: unknown) => onError("set apart", error));
}

/** What the account's list on the server has under the ids of workspaces here. Undefined if that fails. */
async function readList(
  vaultKey: Uint8Array,
  transport: SyncTransport,
  here: SyncedWorkspace[],
): Promise<SyncedWorkspace[] | undefined> {
  const store = new DocumentStore(":memory:");
  const workspaceId = REGISTRY_WORKSPACE;
  const engine = new SyncEngine({ dbPath: ":memory:", store, workspaceId, vaultKey, transport });
  const isRead = (await engine.readToEnd()) === "read";
  const found = here.flatMap(({ id }) => {
    const data = store.get(id)?.data ?? engine.dataOfDeleted(id);
    return data ? documentToWorkspace({ id, title: "", data, createdAt: "" }) : [];
  });
  // Every account has at least one workspace.
  const isKnown = isRead && store.list().length > 0;
  engine.close();
  store.close();
  return isKnown ? found : undefined;
}
