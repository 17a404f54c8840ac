/*
 * Sets, changes or removes the password of a workspace, with one form whose fields depend on the
 * mode. Saving first awaits beforeChange, then sends the request that fits the mode, and calls
 * onDone only if both succeeded. The parent may switch the mode while the dialog is open; the
 * local copy follows it as soon as nothing is running, so the title and fields don't change in the
 * middle of a save.
 */
import { useState } from "react";
import { useAction } from "../lib/use-action.ts";
import { CancelOrSubmit } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { PasswordInput } from "../parts/Field.tsx";
import { Failure } from "../parts/Notice.tsx";
import { NewPassword, PASSWORDS_DIFFER, useNewPassword } from "./new-password.tsx";

export type PasswordMode = "set" | "change" | "remove";

const TITLES: Record<PasswordMode, string> = {
  set: "Set a password",
  change: "Change password",
  remove: "Remove password",
};

interface WorkspacePasswordDialogProps {
  /** This may change while the dialog is open. */
  mode: PasswordMode;
  workspaceName: string;
  /** The workspace closes for a moment, so unsaved text has to be saved first. */
  beforeChange: () => Promise<void>;
  onDone: () => void;
  onClose: () => void;
}

export function WorkspacePasswordDialog(props: WorkspacePasswordDialogProps) {
  const { workspaceName, beforeChange, onDone, onClose } = props;
  // Has no setter, so it keeps the mode the dialog was opened with. The current password field
  // takes the focus only if it was there from the start.
  const [firstMode] = useState(props.mode);
  const [mode, setMode] = useState(props.mode);
  const [currentPassword, setCurrentPassword] = useState("");
  const secret = useNewPassword();
  const { busy, error, run } = useAction();
  // While the dialog itself changes the password, the mode may already be the next one.
  if (!busy && mode !== props.mode) setMode(props.mode);
  // Setting a first password has no current one to ask for, and removing one needs no new one.
  const hasCurrent = mode === "set" || currentPassword !== "";
  const canSave = !busy && hasCurrent && (mode === "remove" || secret.isReady);

  const change = () => {
    if (mode === "remove") return assistant.workspaceRemovePassword({ currentPassword });
    const { password: newPassword, remember } = secret;
    // Leaves the key out when a password is set for the first time, even if the field was filled
    // in under an earlier mode.
    const current = mode === "change" ? { currentPassword } : {};
    return assistant.workspaceSetPassword({ ...current, newPassword, remember });
  };
  const save = async () => {
    if (!canSave) return;
    // If beforeChange fails, change is not reached and the password stays as it is.
    const changed = await run(async () => {
      await beforeChange();
      await change();
    });
    if (changed) onDone();
  };

  const message = error ?? (secret.differs ? PASSWORDS_DIFFER : null);
  return (
    <Dialog
      title={TITLES[mode]}
      busy={busy}
      onClose={onClose}
      onSubmit={() => void save()}
      foot={
        <CancelOrSubmit busy={busy} disabled={!canSave} onCancel={onClose}>
          {busy ? "Working…" : mode === "remove" ? "Remove password" : "Save"}
        </CancelOrSubmit>
      }
    >
      <p className="dim">
        {mode === "remove"
          ? `“${workspaceName}” will be decrypted and stored unencrypted at rest.`
          : `Encrypts “${workspaceName}” at rest. There is no recovery if the password is lost.`}
      </p>
      {mode !== "set" && (
        <PasswordInput
          // The field may appear while the user is typing in another one.
          autoFocus={firstMode !== "set"}
          label="Current password"
          value={currentPassword}
          onChange={(event) => setCurrentPassword(event.target.value)}
          onKeyDown={(event) => {
            // Pressing Enter by accident must not remove the password.
            if (event.key === "Enter") event.preventDefault();
          }}
        />
      )}
      {mode !== "remove" && (
        <NewPassword secret={secret} label="New password" autoFocus={mode === "set"} />
      )}
      <Failure text={message} />
    </Dialog>
  );
}
