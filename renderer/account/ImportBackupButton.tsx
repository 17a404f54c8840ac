import { useState } from "react";
import { useAction } from "../lib/use-action.ts";
import { Button, CancelOrSubmit, type ButtonProps } from "../parts/Button.tsx";
import { PasswordInput } from "../parts/Field.tsx";
import { Failure } from "../parts/Notice.tsx";

interface ImportBackupButtonProps extends Pick<ButtonProps, "look" | "small" | "className"> {
  label: string;
  onImported: (imported: ImportedBackup) => void;
}

export interface ImportedBackup {
  /** How many documents were added or changed here. */
  docs: number;
  /** Titles of documents that are in the file but were deleted or emptied here since. */
  missing: string[];
  bringBack: () => Promise<number>;
}

/** Lets the user choose a backup file, asks for its passphrase if it has one, and imports it. */
export function ImportBackupButton({ label, onImported, ...button }: ImportBackupButtonProps) {
  const { busy, error, setError, run } = useAction();
  /** The chosen file while it waits for its passphrase. */
  const [sealedPath, setSealedPath] = useState<string | null>(null);
  const [passphrase, setPassphrase] = useState("");

  const close = () => {
    setSealedPath(null);
    setPassphrase("");
    setError(null);
  };
  const open = async (path: string, given?: string) => {
    const { docs, missing } = await assistant.syncImportBackup(path, given);
    close();
    onImported({ docs, missing, bringBack: () => assistant.syncBringBack(path, given) });
  };
  const pick = async () => {
    const file = await assistant.syncPickBackup();
    if (!file) return;
    if (file.protection === "unknown") {
      throw new Error("That file isn't a backup this app can read.");
    }
    if (file.protection === "passphrase") setSealedPath(file.path);
    else await open(file.path);
  };

  if (sealedPath === null) {
    return (
      <>
        <Button {...button} disabled={busy} onClick={() => void run(pick)}>
          {busy ? "Importing…" : label}
        </Button>
        <Failure text={error} />
      </>
    );
  }
  return (
    <form
      className="passphrase-form"
      onSubmit={(event) => {
        event.preventDefault();
        if (passphrase) void run(() => open(sealedPath, passphrase));
      }}
    >
      <p>That backup is protected with a passphrase.</p>
      <Failure text={error} />
      <PasswordInput
        autoFocus
        label="Passphrase"
        value={passphrase}
        onChange={(event) => setPassphrase(event.target.value)}
      />
      <div className="form-buttons">
        <CancelOrSubmit small busy={busy} disabled={!passphrase} onCancel={close}>
          {busy ? "Opening…" : "Open backup"}
        </CancelOrSubmit>
      </div>
    </form>
  );
}
