// Finds the account's devices that have another key than this one. Neither side can read what the
// other writes. Devices that are signed out don't count, because they send nothing more.

import type { AccountStatus } from "../../shared/account.ts";
import { fromHex } from "../crypto/encodings.ts";
import type { PairingPayload } from "../crypto/pairing.ts";
import { forgetIfOtherKey, hasOtherKey } from "../sync/engine/engine-store.ts";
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
    const found = this.#account.engines.all().map(({ engine }) => engine.status());
    // After a device has taken this key, it may write nothing more in the workspace where it had another.
    const same = new Set(found.flatMap(({ sameKeyDevices }) => sameKeyDevices));
    return new Set(found.flatMap(({ otherKeyDevices }) => otherKeyDevices)).difference(same);
  }
}

/** What another device gets when this one sends the key of this session. */
export function keyToSend(
  { binding, engines }: AccountParts,
  { vaultKeyHex, keySince = 0, email }: AccountSession,
): Omit<PairingPayload, "v"> {
  const usedLast = binding?.workspaceId;
  const list = engines.list();
  return { vaultKeyHex: vaultKeyHex!, keySince, email: email ?? undefined, usedLast, list };
}

/**
 * Gives all workspaces of an earlier key ids of their own, so that two from different keys never come
 * together. The first one of every account has the same id, and others may read what has it now.
 */
export async function setApart(account: AccountContext, scope: AccountScope): Promise<void> {
  const { session, onError } = account;
  if (!session?.vaultKeyHex) return;
  const key = fromHex(session.vaultKeyHex);
  // If the computer was switched off before this was done, only the list here still tells.
  const isDue = !isKeyNew(account) && hasOtherKey(scope.registrySyncDb(), key);
  if (!session.isFromElsewhere && !isDue) return;
  if (forgetIfOtherKey(scope.registrySyncDb(), key)) scope.workspaceRegistry.setApart();
  delete session.isFromElsewhere;
  account.persistSession().catch((error: unknown) => onError("set apart", error));
}
