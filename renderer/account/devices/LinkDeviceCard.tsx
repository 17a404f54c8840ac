/*
 * Switches between a form and a progress view, depending on the stage in the link's store. The
 * form writes its texts into that store and starts the join from there; while joining, and after
 * it is done, the progress view takes over. The store supplies the code, but the phase comes from
 * the account's pairing progress, so the two are combined here. After a failure the form is back,
 * with the error from the store.
 */
import { useEffect } from "react";
import type { PairingProgress } from "../../../shared/account.ts";
import { useStore } from "../../lib/store.ts";
import { Field, TextField } from "../../parts/Field.tsx";
import { Notice } from "../../parts/Notice.tsx";
import { AuthButton } from "../sign-in/auth-kit.tsx";
import { ConfirmationCode } from "./CodeDialog.tsx";
import { isJoining, type DeviceLink } from "./device-link.ts";
import { HandoverSteps } from "./HandoverSteps.tsx";
import { looksLikePairInvite, phaseLabel } from "./pairing-texts.ts";

interface LinkDeviceCardProps {
  link: DeviceLink;
  progress: PairingProgress | undefined;
}

/** The new device's side: the user pastes the link, and then types the code on the other device. */
export function LinkDeviceCard({ link, progress }: LinkDeviceCardProps) {
  const state = useStore(link);
  return (
    <section className="card link-device">
      <h2>Link from another device</h2>
      {isJoining(state) || state.stage === "done" ? (
        <Joining code={state.code} progress={progress} />
      ) : (
        <LinkForm link={link} />
      )}
    </section>
  );
}

function LinkForm({ link }: { link: DeviceLink }) {
  const { invite, deviceName, error } = useStore(link);
  // Runs when the form appears, so also when it returns after a failed join. `void` drops the
  // result, because React would take a returned value for a cleanup function.
  useEffect(() => void link.suggestName(), [link]);
  return (
    <form
      className="stack loose link-form"
      onSubmit={(event) => {
        event.preventDefault();
        // Checked here as well as on the button: `requestSubmit` in the key handler sends the form
        // even while the button is disabled.
        if (looksLikePairInvite(invite)) void link.join();
      }}
    >
      <p className="dim">
        Already signed in somewhere else? On that device open Account → Devices → “Add a device”,
        then paste its link here.
      </p>
      <Field label="Pairing link">
        {(control) => (
          <textarea
            {...control}
            autoFocus
            className="input"
            rows={2}
            spellCheck={false}
            placeholder="velmora://pair#…"
            value={invite}
            onChange={(event) => link.fill({ invite: event.target.value })}
            onKeyDown={(event) => {
              // A link has only one line, so Enter submits it.
              if (event.key !== "Enter") return;
              // Keeps the line break out of the text.
              event.preventDefault();
              event.currentTarget.form?.requestSubmit();
            }}
          />
        )}
      </Field>
      <TextField
        label="Name for this device"
        value={deviceName}
        onChange={(event) => link.fill({ deviceName: event.target.value })}
      />
      {error && <Notice tone="bad" text={error} />}
      <AuthButton type="submit" title="Link this device" disabled={!looksLikePairInvite(invite)} />
    </form>
  );
}

function Joining({ code, progress }: { code: string; progress?: PairingProgress }) {
  // A phase counts only once there is a code and the progress belongs to the new side. Until then
  // the text says that the invite is being claimed, and all steps are pending. “done” isn't among
  // the steps below, so it marks all three as done.
  const phase = code && progress?.side === "new" ? progress.phase : undefined;
  return (
    <>
      <div className="stack loose pairing-news" aria-live="polite">
        <p className="dim">{phase ? phaseLabel(phase) : "Claiming the invite…"}</p>
        {phase === "awaiting-approval" && <ConfirmationCode code={code} />}
      </div>
      <HandoverSteps
        phase={phase}
        steps={[
          { phase: "awaiting-approval", label: "Waiting for approval" },
          { phase: "enrolling", label: "Setting up this device" },
          { phase: "bootstrapping", label: "Downloading your data" },
        ]}
      />
    </>
  );
}
