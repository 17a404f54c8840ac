/*
 * Takes the user through adding a device: showing an invite, checking the code, then sending the
 * key and perhaps a copy of the data. The invite store holds the stage, which decides what is
 * drawn, while the progress of the transfer arrives separately as a prop. During the code check
 * another dialog takes the place of this one. What closing does depends on how far the key has
 * got, so the stage and the progress must be read together.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { DeviceApproval, PairingInvite, PairingProgress } from "../../../shared/account.ts";
import { useStore } from "../../lib/store.ts";
import { AgreeButton, Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { CodeDialog } from "./CodeDialog.tsx";
import { createDeviceInvite, type DeviceInviteState } from "./device-invite.ts";
import { HandoverSteps } from "./HandoverSteps.tsx";
import {
  countdownLabel,
  formatBytes,
  KEY_SENT,
  keepOpenHint,
  phaseLabel,
  sentText,
} from "./pairing-texts.ts";
import { QrCode } from "./QrCode.tsx";
import "./pairing.css";

const COPIED_MS = 1_800;

interface AddDeviceDialogProps {
  progress: PairingProgress | undefined;
  onClose: () => void;
}

/** Adds a device: creates the invite, asks for its code, and sends the key. */
export function AddDeviceDialog({ progress, onClose }: AddDeviceDialogProps) {
  // The function itself is handed to useState, so it runs for the first render and the same invite
  // is kept. A new one on each render would restart the effect below and lose the stage.
  const [invite] = useState(createDeviceInvite);
  const state = useStore(invite);
  // What start returns becomes the cleanup of the effect, so it runs when the dialog is unmounted.
  useEffect(() => invite.start(), [invite]);

  const { stage } = state;
  // Progress of the receiving side is ignored, because this dialog is about the device that gives
  // the key.
  const ours = progress?.side === "old" ? progress : undefined;
  const isOver = stage === "done" || stage === "failed";
  // Approving without any progress yet also counts as sending, since undefined is not “serving”.
  // Once the phase is “serving” the key is out, and there is nothing left to call back.
  const isSendingKey = stage === "approving" && ours?.phase !== "serving";
  // While the key is being sent, closing must cancel the invite and not just hide the dialog. This
  // holds for the button and for the dialog's own way of closing.
  const close = isSendingKey ? invite.cancel : onClose;
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (stage === "confirm") {
    return <CodeDialog onTyped={(code) => void invite.approve(code)} onCancel={invite.deny} />;
  }
  const foot = isSendingKey ? (
    // A second click on "Send the key" would cancel it.
    <AgreeButton look="plain" onClick={close}>
      Cancel
    </AgreeButton>
  ) : (
    <Button look={isOver ? "primary" : "plain"} onClick={close}>
      {isOver ? "Close" : "Cancel"}
    </Button>
  );
  return (
    // A click outside would withdraw an invite that somebody may just be typing.
    <Dialog title="Add a device" foot={foot} onClose={close} staysOnPress={!isOver}>
      <div className="stack loose pairing-news" aria-live="polite">
        <News {...state} />
      </div>
      {stage === "waiting" && state.invite && (
        <Invitation invite={state.invite} nowMs={state.nowMs} />
      )}
      {stage === "approving" && <Handover progress={ours} />}
    </Dialog>
  );
}

/** The latest change as text, for screen readers. */
function News({ stage, device, approved, error }: DeviceInviteState): ReactNode {
  switch (stage) {
    case "starting":
      return <p>Creating a one-time invite…</p>;
    case "waiting":
      return (
        <p>
          On the new device, scan this code — or choose “Set up from another device” and paste the
          link, which you can mail to yourself. You’ll confirm a six-digit code here before anything
          is shared.
        </p>
      );
    case "confirm":
    case "approving":
      // Nothing to say here: the code check has a dialog of its own, and Handover reports the
      // sending in its own status line.
      return null;
    case "done":
      return approved && <Outcome name={device?.deviceName} approved={approved} />;
    case "failed":
      return <p className="account-bad">{error}</p>;
  }
}

function Invitation({ invite, nowMs }: { invite: PairingInvite; nowMs: number }) {
  const [copy, setCopy] = useState<"copied" | "failed" | null>(null);
  useEffect(() => {
    // Only the success label goes away by itself. A failure stays until the next attempt, because
    // it tells the user to copy by hand.
    if (copy !== "copied") return;
    const timer = setTimeout(() => setCopy(null), COPIED_MS);
    // Stops the timer when the label changes or the dialog closes. Copying again while “Copied” is
    // shown leaves the state as it is, so the time still runs from the first press.
    return () => clearTimeout(timer);
  }, [copy]);

  // Both outcomes are handled, so a refused clipboard becomes a message and not an unhandled
  // rejection.
  const copyLink = () =>
    navigator.clipboard.writeText(invite.inviteUrl).then(
      () => setCopy("copied"),
      () => setCopy("failed"),
    );
  return (
    <>
      <div className="pairing-qr">
        <QrCode value={invite.inviteUrl} size={220} label="Device pairing QR code" />
      </div>
      <div className="pairing-link">
        <input
          readOnly
          className="input"
          aria-label="Pairing link"
          value={invite.inviteUrl}
          onFocus={(event) => event.target.select()}
        />
        <Button onClick={() => void copyLink()}>
          {copy === "copied" ? "Copied" : "Copy link"}
        </Button>
      </div>
      {copy === "failed" && (
        <p className="account-bad" role="alert">
          Couldn’t copy the link — select it and copy manually.
        </p>
      )}
      <p className="field-hint">
        Expires in <span className="pairing-time">{countdownLabel(invite.expiresAt, nowMs)}</span> ·
        this invite works once
      </p>
    </>
  );
}

function Handover({ progress }: { progress: PairingProgress | undefined }) {
  const transfer = progress?.transfer;
  // Serving without a transfer means that the key has gone out but no data is moving yet. As soon
  // as a transfer is reported, the line goes back to the label of the phase.
  const isSent = progress?.phase === "serving" && !transfer;
  return (
    <>
      <p role="status">
        {isSent ? KEY_SENT : progress ? phaseLabel(progress.phase) : "Approving…"}
      </p>
      <HandoverSteps
        phase={progress?.phase}
        steps={[
          { phase: "approving", label: "Sending the encryption key" },
          {
            phase: "serving",
            label: "Sending your data",
            detail: transfer && (
              <>
                <small>
                  {formatBytes(transfer.bytes)} of {formatBytes(transfer.totalBytes)}
                </small>
                <progress
                  aria-label="Snapshot upload progress"
                  max={transfer.totalBytes}
                  value={transfer.bytes}
                />
              </>
            ),
          },
          { phase: "done", label: "Done" },
        ]}
      />
      <p className="field-hint">{keepOpenHint()}</p>
    </>
  );
}

function Outcome({ name, approved }: { name: string | undefined; approved: DeviceApproval }) {
  return (
    <>
      <p>✅ Device added. {name ? `“${name}”` : "It"} can now decrypt and sync your data.</p>
      <p className="field-hint">{copyOutcome(approved)}</p>
    </>
  );
}

/**
 * The key has arrived in all three cases; they differ in the first copy of the data. It was sent,
 * it failed with a reason, or it was not asked for, which is no error. A served copy is checked
 * first and hides any failure text.
 */
function copyOutcome(approved: DeviceApproval): string {
  if (approved.served) return sentText(approved);
  return approved.copyFailure
    ? `The first copy of your data did not reach it: ${approved.copyFailure}`
    : "The new device didn’t ask for a snapshot — it will catch up on its own next sync.";
}
