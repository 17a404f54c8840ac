/*
 * Collects what a new workspace needs and hands it to onCreate as one object. canCreate both
 * disables the button and guards the submit handler, so the Enter key can't get past it. The
 * password comes from useNewPassword and counts only while protection is ticked. useAction tracks
 * the running call and its error; closing after success is left to the parent.
 */
import { useState } from "react";
import type { WorkspaceCreateInput } from "../../shared/workspaces.ts";
import { useAction } from "../lib/use-action.ts";
import { CancelOrSubmit } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { CheckField, TextField } from "../parts/Field.tsx";
import { Failure } from "../parts/Notice.tsx";
import { IconGrid, WORKSPACE_ICONS } from "./icons.tsx";
import { NewPassword, PASSWORDS_DIFFER, useNewPassword } from "./new-password.tsx";

interface WorkspaceCreateDialogProps {
  onCreate: (input: WorkspaceCreateInput) => Promise<void>;
  onClose: () => void;
}

export function WorkspaceCreateDialog({ onCreate, onClose }: WorkspaceCreateDialogProps) {
  const [name, setName] = useState("");
  const [icon, setIcon] = useState<string>(WORKSPACE_ICONS[0]);
  const [shared, setShared] = useState(true);
  const [copySettings, setCopySettings] = useState(true);
  const [isProtected, setProtected] = useState(false);
  const secret = useNewPassword();
  const { busy, error, run } = useAction();
  // A name of blanks alone doesn't count. The password has to be ready only if protection is
  // ticked, so a half-typed one doesn't block an unprotected workspace.
  const canCreate = !busy && name.trim() !== "" && (!isProtected || secret.isReady);

  const create = () => {
    if (!canCreate) return;
    const { password, remember } = secret;
    const input = { name: name.trim(), icon, copySettings, shared };
    // Spreading false adds nothing, so without protection the input has no password or remember
    // key at all, even if a password was typed before the tick was taken away.
    void run(() => onCreate({ ...input, ...(isProtected && { password, remember }) }));
  };

  // A failed call comes before the hint that the passwords differ, and the hint goes when
  // protection is unticked.
  const message = error ?? (isProtected && secret.differs ? PASSWORDS_DIFFER : null);
  return (
    <Dialog
      title="New workspace"
      busy={busy}
      onClose={onClose}
      onSubmit={create}
      foot={
        <CancelOrSubmit busy={busy} disabled={!canCreate} onCancel={onClose}>
          {busy ? "Creating…" : "Create & switch"}
        </CancelOrSubmit>
      }
    >
      <p className="dim">A separate environment — its own notes, to-dos, chats, and settings.</p>
      <TextField
        label="Name"
        placeholder="e.g. Work"
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <div className="field">
        <span className="field-label">Icon</span>
        <IconGrid chosen={icon} onChoose={setIcon} />
      </div>
      <div className="field">
        <CheckField
          label="Share with others — everyone you add sees and edits everything here"
          checked={shared}
          onChange={(event) => setShared(event.target.checked)}
        />
        <CheckField
          label="Copy current model settings & API keys"
          checked={copySettings}
          onChange={(event) => setCopySettings(event.target.checked)}
        />
        <CheckField
          label="Password-protect (encrypt this workspace at rest)"
          checked={isProtected}
          onChange={(event) => setProtected(event.target.checked)}
        />
      </div>
      {isProtected && (
        <div className="protect">
          <NewPassword secret={secret} label="Password" />
          <p className="protect-warning">There is no recovery if you forget this password.</p>
        </div>
      )}
      <Failure text={message} />
    </Dialog>
  );
}
