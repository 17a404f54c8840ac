/*
 * Lets the user write a backup to a file and read one back in. One useAction is shared by
 * exporting and by bringing back deleted documents, so both use the same busy flag and error,
 * while the import button reports through its callback. An import can end in a second step: titles
 * that exist only in the backup are kept in state and offered in a notice until the user decides.
 * The export form replaces the two buttons while it is open and owns the typed passphrase.
 */
import { useState } from "react";
import { useAction } from "../lib/use-action.ts";
import { Button, CancelOrSubmit } from "../parts/Button.tsx";
import { PasswordInput } from "../parts/Field.tsx";
import { ErrorBanner, Notice } from "../parts/Notice.tsx";
import { AccountSection } from "./AccountSection.tsx";
import { ImportBackupButton, type ImportedBackup } from "./ImportBackupButton.tsx";
import { documentCount } from "./devices/pairing-texts.ts";

export function SyncBackup() {
  const { busy, error, setError, run } = useAction();
  const [isExporting, setExporting] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  // The whole import result is kept, not just its titles, because it carries the bringBack
  // function that the notice's button needs later.
  const [missing, setMissing] = useState<ImportedBackup | null>(null);
  // Inside this function the name bringBack means the one taken from the import result, so the
  // call below is not recursive.
  const bringBack = ({ bringBack }: ImportedBackup) =>
    run(async () => {
      const count = await bringBack();
      setMessage(`Brought back ${documentCount(count)}.`);
      // Cleared last, so that a failed attempt leaves the notice open and the user can press the
      // button again.
      setMissing(null);
    });

  const save = (passphrase: string) =>
    run(async () => {
      // An earlier message would otherwise stay beside the outcome of this attempt.
      setMessage(null);
      const answer = await assistant.syncExportBackup(passphrase);
      // If the user cancelled the file dialog, they may still want what they typed.
      if (!answer.saved) return;
      setMessage(`Backup saved to ${answer.path}.`);
      // Closing the form unmounts it, and the typed passphrase goes with its state. This is
      // reached only after a file was saved.
      setExporting(false);
    });
  return (
    <AccountSection title="Backup">
      <p className="field-hint">A copy of what syncs, protected however you choose.</p>
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      <p className="field-hint">
        A backup you give a passphrase to can be opened on <em>any</em> device that knows it — even
        one that has never held your key. It brings your key back too, so you stay in everything
        that is shared. Whoever has the file, its passphrase and your sign-in can read what you
        write later as well: choose a long passphrase, and keep it somewhere other than this
        computer.
      </p>
      {isExporting ? (
        <ExportForm
          busy={busy}
          onExport={(passphrase) => void save(passphrase)}
          onCancel={() => setExporting(false)}
        />
      ) : (
        <div className="buttons">
          <Button
            onClick={() => {
              // Opening the form starts clean: the result or error of an earlier action would
              // otherwise look as if it belonged to this export.
              setMessage(null);
              setError(null);
              setExporting(true);
            }}
          >
            Export backup
          </Button>
          <ImportBackupButton
            label="Import backup"
            onImported={(imported) => {
              setMessage(importedText(imported.docs));
              // An import with nothing missing stores null, which also removes a notice left by an
              // earlier import, whose titles no longer fit.
              setMissing(imported.missing.length > 0 ? imported : null);
            }}
          />
        </div>
      )}
      {message && <p role="status">{message}</p>}
      {missing && (
        <Notice
          text={missingText(missing.missing)}
          actions={
            <>
              <Button small disabled={busy} onClick={() => setMissing(null)}>
                Leave it
              </Button>
              <Button small look="primary" disabled={busy} onClick={() => void bringBack(missing)}>
                Bring back
              </Button>
            </>
          }
        />
      )}
      <p className="field-hint">
        One file has everything that syncs, of all your workspaces. Chats and scheduled jobs stay on
        this computer and are not in it. Use it as an offline archive, to bootstrap a device you
        have just paired, or — with a passphrase — to get back in with no devices left.
      </p>
    </AccountSection>
  );
}

function importedText(docs: number): string {
  // Zero is a normal result and not a failure, so it gets its own sentence instead of a count.
  if (docs === 0) return "Nothing in this backup is newer than what is here.";
  return `${documentCount(docs)} ${docs === 1 ? "is" : "are"} new or changed in your workspaces.`;
}

function missingText(titles: string[]): string {
  // At most three titles are named and the rest are counted: five titles give three names and “and
  // 2 more”. An empty title is shown as “Untitled”. The caller must not pass an empty list, or the
  // sentence would name nothing.
  const named = titles.slice(0, 3).map((title) => `“${title || "Untitled"}”`);
  const more = titles.length > 3 ? ` and ${titles.length - 3} more` : "";
  return `The backup also has what you have deleted or emptied since: ${named.join(", ")}${more}. Bring it back? In a shared workspace, its members can then read it.`;
}

/** The backup has the account's key, and whoever has the file can try as many as they like. */
const MIN_PASSPHRASE = 10;

interface ExportFormProps {
  busy: boolean;
  onExport: (passphrase: string) => void;
  onCancel: () => void;
}

function ExportForm({ busy, onExport, onCancel }: ExportFormProps) {
  const [passphrase, setPassphrase] = useState("");
  const [again, setAgain] = useState("");
  // A blank passphrase is the choice of a plain file, not an error. The text is not trimmed, so
  // spaces alone count as a passphrase.
  const isSealed = passphrase !== "";
  // Nine characters are too short and ten are enough. A blank field is not reported as short,
  // since that would block the plain export.
  const isShort = isSealed && passphrase.length < MIN_PASSPHRASE;
  // Stays false for a blank passphrase even if the confirmation still holds text. That state
  // outlives its hidden field, and would otherwise keep the plain export disabled.
  const differs = isSealed && again !== passphrase;
  /** The comparison is only shown after the user has finished typing. */
  const [isCompared, setIsCompared] = useState(false);
  return (
    <form
      className="passphrase-form"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew. With a
        // blank passphrase the button is not a submit button, so a plain export comes only from
        // its own click handler.
        event.preventDefault();
        // Pressing Enter in an empty field must not export everything unencrypted.
        if (isSealed && !isShort && !differs && !busy) onExport(passphrase);
      }}
    >
      <p>
        Choose a passphrase for this file. <b>Leave it blank</b> to write plain, readable JSON
        instead — no encryption, openable in any editor. Whoever has that file can also find what
        you have erased from your notes. Anybody could change it, so scripts and plugins don’t come
        back from it.
      </p>
      <PasswordInput
        autoFocus
        autoComplete="new-password"
        label="Passphrase"
        placeholder="Passphrase (blank = readable JSON)"
        value={passphrase}
        onChange={(event) => setPassphrase(event.target.value)}
      />
      {isSealed && (
        <PasswordInput
          autoComplete="new-password"
          label="Confirm passphrase"
          aria-invalid={(isCompared && differs) || undefined}
          value={again}
          onChange={(event) => setAgain(event.target.value)}
          onBlur={() => setIsCompared(again !== "")}
        />
      )}
      {isShort && <p className="field-hint">At least {MIN_PASSPHRASE} characters.</p>}
      {isCompared && differs && <p className="field-error">Those don't match.</p>}
      <div className="form-buttons">
        <CancelOrSubmit
          small
          busy={busy}
          disabled={isShort || differs}
          type={isSealed ? "submit" : "button"}
          onClick={isSealed ? undefined : () => onExport("")}
          onCancel={onCancel}
        >
          {busy ? "Exporting…" : isSealed ? "Export" : "Export unencrypted"}
        </CancelOrSubmit>
      </div>
    </form>
  );
}
