// Which devices of the account hold another key than this one, so that neither receives what
// the other writes. Only those that are still signed in count: nothing more comes from the rest.

import type { AccountStatus } from "../../shared/account.ts";
import type { AccountContext } from "./context.ts";
import type { PartitionEngines } from "./engines.ts";
import { backfillSharingKey } from "./vault.ts";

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
