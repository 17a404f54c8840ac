import { useState } from "react";
import type { PairingProgress } from "../../../shared/account.ts";
import { useStore } from "../../lib/store.ts";
import type { VaultAsk, VaultProbe } from "./account-gate.ts";
import {
  AuthButton,
  AuthError,
  AuthScreen,
  AuthSign,
  KeyMark,
  AuthText,
  AuthTitle,
} from "./auth-kit.tsx";
import { isJoining, type DeviceLink } from "../devices/device-link.ts";
import type { SignInFailure } from "../failures.ts";
import { ImportBackupButton } from "../ImportBackupButton.tsx";
import { LinkDeviceCard } from "../devices/LinkDeviceCard.tsx";

interface VaultScreenProps {
  probe: VaultProbe;
  ask: VaultAsk;
  /** The server no longer accepts this sign-in, so the user has to sign in again. */
  hasExpired: boolean;
  /** The account's address. After joining with a link it isn't known at once. */
  email: string | null;
  /** This device has a key but can't open it. Either the keychain is locked, or it was reset. */
  lostKey: "locked" | "reset" | null;
  link: DeviceLink;
  pairing: PairingProgress | undefined;
  busy: boolean;
  failure: SignInFailure | null;
  onAsk: () => void;
  onRetryProbe: () => void;
  onSignInAgain: () => void;
  onRestored: () => void;
  onStartFresh: () => void;
}

/** The screen of a computer that is signed in but doesn't have the account's key yet. */
export function VaultScreen(props: VaultScreenProps) {
  const { probe, hasExpired, busy, failure, onRetryProbe, onSignInAgain } = props;

  if (probe.state === "probing" || probe.state === "empty") {
    return (
      <AuthScreen>
        <AuthSign>
          <span className="spinner auth-spinner" />
        </AuthSign>
        <AuthTitle>Setting up encryption</AuthTitle>
        <AuthText>Locking this computer's copy of your data. One moment.</AuthText>
        <AuthError failure={failure} onRetry={onRetryProbe} />
      </AuthScreen>
    );
  }

  if (probe.state === "unknown" && hasExpired) {
    return (
      <AuthScreen>
        <AuthSign>
          <KeyMark />
        </AuthSign>
        <AuthTitle>Sign in again</AuthTitle>
        <AuthText>
          This computer's sign-in has expired, so it can't finish setting up encryption. Sign in
          again and it picks up where it left off — nothing here is lost.
        </AuthText>
        <AuthButton title="Sign in again" busy={busy} onClick={onSignInAgain} />
        <AuthError failure={failure} />
      </AuthScreen>
    );
  }

  if (probe.state === "unknown") {
    return (
      <AuthScreen>
        <AuthSign>
          <KeyMark />
        </AuthSign>
        <AuthTitle>Can't reach your account</AuthTitle>
        <AuthText>
          Setting up encryption needs one answer from the server: whether your account already has
          data on another device. Guessing either way could lose it, so this waits.
        </AuthText>
        <AuthText dim>{probe.message}</AuthText>
        <AuthButton title="Try again" busy={busy} onClick={onRetryProbe} />
        <AuthButton title="Sign out" kind="ghost" disabled={busy} onClick={onSignInAgain} />
        <AuthError failure={failure} />
      </AuthScreen>
    );
  }

  return <AddThisDevice {...props} />;
}

function AddThisDevice(props: VaultScreenProps) {
  const { ask, link, pairing, busy, failure, onRestored, onStartFresh } = props;
  const { email, lostKey, onSignInAgain } = props;
  const joining = isJoining(useStore(link));
  const [usesLink, setUsesLink] = useState(joining);
  if (usesLink) {
    return (
      <AuthScreen>
        <AuthTitle>Use a setup link</AuthTitle>
        <AuthText>
          Open <b>Account → Add a device</b> on a computer that is already signed in, and paste the
          link it gives you here.
        </AuthText>
        <LinkDeviceCard link={link} progress={pairing} />
        <AuthError failure={failure} />
        <AuthButton title="Back" kind="ghost" onClick={() => setUsesLink(false)} />
      </AuthScreen>
    );
  }

  const restore = (look: "plain" | "quiet") => (
    <ImportBackupButton
      className="auth-button"
      look={look}
      label="Restore from a backup"
      onImported={onRestored}
    />
  );
  return (
    <AuthScreen>
      <AuthSign>
        <KeyMark />
      </AuthSign>
      <AuthTitle>Add this device</AuthTitle>
      {email && (
        <AuthText>
          You are signed in as <b>{email}</b>.
        </AuthText>
      )}
      {lostKey === "locked" && (
        <AuthText>
          Your key may be on this computer, in a keychain that is locked. Unlock the keychain and
          start Velmora again, before you do anything else here.
        </AuthText>
      )}
      {lostKey === "reset" && (
        <AuthText>
          Your notes are still on this computer, but its keychain was reset, and your key was in it.
        </AuthText>
      )}
      <AuthText>
        This account is already set up elsewhere, and the key that unlocks it lives only on your
        devices — never on our servers. One of them can send it over.
      </AuthText>
      <KeyRequest {...props} />
      {/* Always in the same place, so that a passphrase that the user is typing isn't lost when
          the request ends. */}
      {restore(ask.state === "unanswered" ? "plain" : "quiet")}
      <AuthError failure={failure} />
      <AuthButton title="Use a setup link instead" kind="ghost" onClick={() => setUsesLink(true)} />
      <AuthButton title="Sign out" kind="ghost" disabled={busy} onClick={onSignInAgain} />
      <AuthButton
        title="No other device and no backup? Start fresh"
        kind="ghost"
        disabled={busy}
        onClick={onStartFresh}
      />
    </AuthScreen>
  );
}

function KeyRequest({ ask, hasExpired, busy, onAsk, onSignInAgain }: VaultScreenProps) {
  switch (ask.state) {
    case "idle":
      return <AuthButton title="Ask another device" busy={busy} onClick={onAsk} />;
    case "asking":
      return (
        <div className="card auth-asking" role="status">
          <p>
            Press “Send the key” on one of your other computers. Then say yes on both if they show
            the same code.
          </p>
        </div>
      );
    case "unanswered":
      return (
        <>
          <AuthText>{ask.message}</AuthText>
          {hasExpired ? (
            <AuthButton title="Sign in again" busy={busy} onClick={onSignInAgain} />
          ) : (
            <>
              <AuthText dim>
                If the other device is closed or offline, wake it and ask again. If there is no
                other device any more, a backup file is the way in.
              </AuthText>
              <AuthButton title="Ask again" busy={busy} onClick={onAsk} />
            </>
          )}
        </>
      );
  }
}
