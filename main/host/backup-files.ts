// Saves backups of the account where the user wants them, and reads them again.

import { readFile } from "node:fs/promises";
import type { BackupProtection } from "../../shared/account.ts";
import { localDateKey } from "../../shared/time.ts";
import type { PublicWorkspace } from "../../shared/workspaces.ts";
import type { Snapshots } from "../account/snapshots.ts";
import type { DesktopShell, ShellWindow } from "../shell/types.ts";
import {
  snapshotBytes,
  SnapshotError,
  snapshotProtectionOf,
} from "../sync/copies/snapshot-file.ts";

/**
 * Connects the file dialogs of the shell with the account's snapshots, which the caller passes to
 * each method. Between calls it keeps no path, bytes or passphrase, so restore and bringBack each
 * read the file anew.
 */
export class BackupFiles {
  readonly #shell: Pick<DesktopShell, "dialogs" | "windows">;
  /**
   * A function, so that an error message shows the names as they are at that moment.
   */
  readonly #workspaces: () => PublicWorkspace[];

  constructor(
    shell: Pick<DesktopShell, "dialogs" | "windows">,
    workspaces: () => PublicWorkspace[],
  ) {
    this.#shell = shell;
    this.#workspaces = workspaces;
  }

  /** With an empty passphrase, anybody can read the file. */
  async save(
    snapshots: Pick<Snapshots, "exportSyncSnapshot">,
    passphrase?: string,
  ): Promise<{ saved: false } | { saved: true; path: string }> {
    // The bytes are made before the dialog opens, so a locked workspace is reported before the
    // user has chosen a place. Errors that name no workspaces pass through unchanged.
    const bytes = await snapshots.exportSyncSnapshot(passphrase).catch((error: unknown) => {
      throw error instanceof SnapshotError && error.workspaceIds ? this.#locked(error) : error;
    });
    // Only an empty string counts. A passphrase that was left out gives an encrypted "asnap" file,
    // just as a filled one does.
    const isReadable = passphrase === "";
    const extension = isReadable ? "json" : "asnap";
    const path = await this.#shell.dialogs.save(this.#window(), {
      title: `Export ${isReadable ? "readable" : "encrypted"} sync backup`,
      defaultName: `velmora-sync-backup-${localDateKey()}.${extension}`,
      filters: [{ name: isReadable ? "JSON" : "Velmora snapshot", extensions: [extension] }],
      bytes,
    });
    return path === null ? { saved: false } : { saved: true, path };
  }

  /**
   * Reads the file only to learn how it is protected, so the caller can ask for a passphrase
   * before restoring. Returns null if no file was chosen, and changes nothing in the account.
   */
  async pick(): Promise<{ path: string; protection: BackupProtection } | null> {
    const path = await this.#shell.dialogs.open(this.#window(), {
      title: "Import sync backup",
      filters: [
        { name: "Velmora backup", extensions: ["asnap", "json"] },
        { name: "All files", extensions: ["*"] },
      ],
    });
    if (path === null) return null;
    return { path, protection: snapshotProtectionOf(snapshotBytes(await readFile(path))) };
  }

  async restore(
    snapshots: Pick<Snapshots, "restoreFromBackup">,
    path: string,
    passphrase?: string,
  ): Promise<{ imported: true; docs: number; missing: string[] }> {
    const bytes = snapshotBytes(await readFile(path));
    // A snapshot result without a missing list is reported as an empty one, so callers needn't
    // check for undefined.
    const { docs, missing = [] } = await snapshots.restoreFromBackup(bytes, passphrase);
    return { imported: true, docs, missing };
  }

  /** Brings back what was deleted or emptied since the backup. Call it after `restore`. */
  async bringBack(
    snapshots: Pick<Snapshots, "bringBack">,
    path: string,
    passphrase?: string,
  ): Promise<number> {
    return snapshots.bringBack(snapshotBytes(await readFile(path)), passphrase);
  }

  #window(): ShellWindow {
    const windows = this.#shell.windows();
    // The dialog belongs to the focused window. If none has the focus, the first one takes it, and
    // without any window the call fails.
    const window = windows.find(({ focused }) => focused) ?? windows[0];
    if (!window) throw new Error("No window is open.");
    return window;
  }

  /**
   * Turns the ids in the error into a message the user can act on. If "w1" is named Home and "w2"
   * is unknown, it starts with "Unlock Home, w2 to export" and ends the sentence with "any"; with
   * a single id it says "one".
   */
  #locked({ workspaceIds = [] }: SnapshotError): Error {
    const names = new Map(this.#workspaces().map(({ id, name }) => [id, name]));
    const listed = workspaceIds.map((id) => names.get(id) ?? id).join(", ");
    const leftOut = workspaceIds.length === 1 ? "one" : "any";
    return new Error(
      `Unlock ${listed} to export — a backup covers every workspace, so it cannot leave ${leftOut} out. Tick “Remember on this device” as you unlock, or the workspace locks again when you open another.`,
    );
  }
}
