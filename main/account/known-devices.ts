// The devices of the account. Some work is done by one device for all, and the others have to
// notice when that device has left.

import type { AccountDevices } from "../../shared/account.ts";
import { Listeners } from "../../shared/listeners.ts";
import { shareNextRun } from "../lib/async.ts";
import type { DeviceRow } from "../sync/client/transport.ts";
import type { AccountContext } from "./context.ts";
import { ownDeviceIds } from "./kept-keys.ts";

export class KnownDevices implements AccountDevices {
  readonly #account: AccountContext;
  readonly #listeners = new Listeners();
  readonly onChange = this.#listeners.add;
  readonly changed = this.#listeners.call;
  #devices: DeviceRow[] = [];
  #accountId: string | undefined;

  readonly refresh = shareNextRun(() => this.#read());

  constructor(account: AccountContext) {
    this.#account = account;
  }

  get own(): string | undefined {
    const { session, sessionEnded } = this.#account;
    return sessionEnded ? undefined : session?.deviceId;
  }

  nameOf(deviceId: string): string | undefined {
    return this.#listed().find(({ id }) => id === deviceId)?.name;
  }

  async gone(
    deviceIds: readonly string[],
    { withEarlierSelf = false } = {},
  ): Promise<ReadonlySet<string>> {
    const asksForSelf = withEarlierSelf && deviceIds.length > 0;
    const ownIds = asksForSelf ? await ownDeviceIds(this.#account.options.credentials) : [];
    const isEarlier = (id: string) => ownIds.includes(id) && id !== this.#account.session?.deviceId;
    const missing = () => {
      // A device that signed out comes back under another id.
      const signedIn = this.#listed().filter((row) => row.refreshExpiresAt && !isEarlier(row.id));
      return new Set(deviceIds).difference(new Set(signedIn.map(({ id }) => id)));
    };
    if (missing().size === 0) return missing();
    // A new device may already be mentioned elsewhere before it is in the list.
    const isKnown = await this.refresh();
    return isKnown ? missing() : new Set();
  }

  /** A sign-in while the keychain was locked has given this computer a second entry in the list. */
  async removeEarlierSelf(): Promise<void> {
    const { session, transport, options, onError } = this.#account;
    if (!session?.vaultKeyHex || !transport) return;
    try {
      const ownIds = await ownDeviceIds(options.credentials);
      const earlier = this.#listed().filter(({ id, current }) => !current && ownIds.includes(id));
      if (earlier.length === 0 || this.#account.session !== session) return;
      for (const { id } of earlier) await transport.removeDevice(id);
      await this.refresh();
      this.#account.changed();
    } catch (error) {
      onError("remove earlier device", error);
    }
  }

  #listed(): DeviceRow[] {
    return this.#accountId === this.#account.session?.accountId ? this.#devices : [];
  }

  async #read(): Promise<boolean> {
    const { transport, session, onError } = this.#account;
    if (!transport || !session) return false;
    try {
      const devices = await transport.listDevices();
      if (this.#account.transport !== transport) return false;
      const isNew = textOf(devices) !== textOf(this.#listed());
      this.#accountId = session.accountId;
      this.#devices = devices;
      if (isNew) this.changed();
      return true;
    } catch (error) {
      onError("devices", error);
      return false;
    }
  }
}

function textOf(devices: readonly DeviceRow[]): string {
  return devices.map(({ id, name, refreshExpiresAt }) => [id, name, !refreshExpiresAt]).join("\n");
}
