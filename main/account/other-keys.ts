// Which devices of the account hold another key than this one, so that neither receives what
// the other writes. Only those that are still signed in count: nothing more comes from the rest.

import type { AccountStatus } from "../../shared/account.ts";
import type { AccountContext } from "./context.ts";
import type { PartitionEngines } from "./engines.ts";
import { backfillSharingKey } from "./vault.ts";

type Names = Pick<AccountStatus, "otherKeyDevices">;

interface Foundation extends AccountContext {
  readonly engines: PartitionEngines;
}

export class OtherKeys {
  readonly #account: Foundation;
  #names: Names = {};

  constructor(account: Foundation) {
    this.#account = account;
  }

  /** The names of these devices. Absent when there are none. */
  get names(): Names {
    return this.#names;
  }

  /** Whether the device seals what it writes under another key. */
  has(deviceId: string): boolean {
    return this.#deviceIds().has(deviceId);
  }

  /** Never fails. Called whenever an engine or the list of devices may have changed. */
  async refresh(): Promise<void> {
    const { transport, onError } = this.#account;
    const names: Names = {};
    try {
      if (transport && this.#deviceIds().size > 0) {
        const devices = await transport.listDevices();
        if (this.#account.transport !== transport) return;
        const ids = this.#deviceIds();
        const found = devices.filter(
          (device) => ids.has(device.id) && !device.current && device.refreshExpiresAt,
        );
        if (found.length) names.otherKeyDevices = found.map(({ name }) => name);
      }
    } catch (error) {
      // This is asked again after the next round.
      return onError("devices with another key", error);
    }
    if (JSON.stringify(names) === JSON.stringify(this.#names)) return;
    this.#names = names;
    this.#account.changed();
    // The other device may have decided which of the two keys the account goes by.
    void backfillSharingKey(this.#account);
  }

  #deviceIds(): Set<string> {
    const running = this.#account.engines.all();
    return new Set(running.flatMap(({ engine }) => engine.status().otherKeyDevices));
  }
}
