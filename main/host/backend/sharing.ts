// Other people may accept an invitation or leave at any time. This regularly updates everything
// that is shared in the open workspace.

import { SharingReconciler } from "../../sharing/sharing-reconciler.ts";
import type { SharingManager } from "../../sharing/sharing-manager.ts";
import type { SyncNotice } from "../../../shared/account.ts";
import type { BackendAccount } from "./types.ts";

export interface SharingRoundsOptions {
  account: BackendAccount;
  docsChanged: () => void;
  pollMs?: number;
}

export class SharingRounds {
  readonly #options: SharingRoundsOptions;
  readonly #reconciler: SharingReconciler;
  /** At the last update, the account's key was missing, so no shares could be read. */
  #wasBlind = false;

  constructor(options: SharingRoundsOptions) {
    const { account, pollMs } = options;
    this.#options = options;
    this.#reconciler = new SharingReconciler({
      round: () => this.#round(),
      connected: () => account.realtimeConnected(),
      ...(pollMs !== undefined && { pollMs }),
    });
  }

  start(): void {
    this.#reconciler.start();
  }

  stop(): void {
    this.#reconciler.stop();
  }

  handleSyncNotice(notice: SyncNotice): void {
    if (notice.type === "share" && notice.change !== "changes") this.#reconciler.kick();
  }

  handleRealtimeChange(connected: boolean): void {
    if (connected && this.#wasBlind) this.#reconciler.kick();
    else if (connected) this.#reconciler.catchUp();
    else this.#reconciler.reschedule();
  }

  async #round(): Promise<void> {
    const { account, docsChanged } = this.#options;
    const failures: unknown[] = [];
    await account.reconcileSharedWorkspaces().catch((error: unknown) => failures.push(error));
    const sharing = sharingOf(account);
    this.#wasBlind = sharing === undefined;
    if (sharing) {
      try {
        if (await updateShares(sharing)) {
          docsChanged();
          account.syncNow().catch(() => {
            // The failure is shown in the account's status.
          });
        }
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }
}

/** Returns whether somebody was let in, or others have changed what they share here. */
async function updateShares(sharing: SharingManager): Promise<boolean> {
  // If this account shares nothing, the server needn't be asked.
  const granted = sharing.hasOwnShares() ? (await sharing.reconcileShares()).grantsCreated : 0;
  const isChanged = await sharing.refreshShared();
  return granted > 0 || isChanged;
}

export function sharingOf(account: BackendAccount): SharingManager | undefined {
  try {
    return account.sharing();
  } catch {
    return undefined;
  }
}
