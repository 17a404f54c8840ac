/*
 * Draws what a signed-in user sees while the account's key is not on this computer. The state of
 * the probe picks one of three screens, and on the last of them the state of the request for the
 * key picks the text and button. The account's state comes in through props and each action goes
 * out through a callback. The only state held here is whether the question about starting fresh is
 * open.
 */
import { useState } from "react";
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
import type { SignInFailure } from "./failures.ts";

interface VaultScreenProps {
  probe: VaultProbe;
  ask: VaultAsk;
  busy: boolean;
  failure: SignInFailure | null;
  onAsk: () => void;
  onRetryProbe: () => void;
  onSignInAgain: () => void;
  onStartFresh: () => void;
}

/** What a computer shows that is signed in and does not hold the account's key yet. */
export function VaultScreen(props: VaultScreenProps) {
  // The request and its callbacks are not taken out here, because the last screen gets all the
  // props passed on whole.
  const { probe, busy, failure, onRetryProbe, onSignInAgain } = props;

  // Finding out where the key is and making a new one look the same to the user. Neither needs a
  // decision, so the only action offered is the retry handed to AuthError.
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

  // Nothing has been decided in this state, so starting fresh is not offered: a new key could
  // leave existing data locked. The user can only ask again or sign out.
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
        <AuthButton title="Try again" disabled={busy} onClick={onRetryProbe} />
        <AuthButton title="Sign out" kind="ghost" busy={busy} onClick={onSignInAgain} />
        <AuthError failure={failure} />
      </AuthScreen>
    );
  }

  // Only “has-data” is left here, so asking another device and starting fresh are reached only
  // once the key is known to be elsewhere. A new probe state would also land here unless it is
  // handled above.
  return <AddThisDevice {...props} />;
}

/**
 * While a request is out there is no button to ask again; it appears when the request was not
 * answered. Starting fresh is offered in all three states of the request.
 */
function AddThisDevice({ ask, busy, failure, onAsk, onStartFresh }: VaultScreenProps) {
  return (
    <AuthScreen>
      <AuthSign>
        <KeyMark />
      </AuthSign>
      <AuthTitle>Add this device</AuthTitle>
      <AuthText>
        This account is already set up elsewhere, and the key that unlocks it lives only on your
        devices — never on our servers. One of them can send it over.
      </AuthText>
      {ask.state === "asking" && (
        <div className="card auth-asking" role="status">
          <p>
            Asking your other devices. Approve this computer on one of them and it will finish by
            itself.
          </p>
          <p>
            <span className="auth-dim">This computer:</span> <code>{ask.request.fingerprint}</code>
          </p>
        </div>
      )}
      {ask.state === "unanswered" && (
        <>
          <AuthText>{ask.message}</AuthText>
          <AuthText dim>If the other device is closed or offline, wake it and ask again.</AuthText>
          <AuthButton title="Ask again" busy={busy} onClick={onAsk} />
        </>
      )}
      {ask.state === "idle" && (
        <AuthButton title="Ask another device" busy={busy} onClick={onAsk} />
      )}
      <AuthError failure={failure} />
      <StartFresh busy={busy} onStartFresh={onStartFresh} />
    </AuthScreen>
  );
}

function StartFresh({ busy, onStartFresh }: Pick<VaultScreenProps, "busy" | "onStartFresh">) {
  // Kept apart from the request, so an open question stays open when the request changes from
  // asking to unanswered. It is closed again after a new mount.
  const [isAsking, setIsAsking] = useState(false);
  // The first press only opens the question. onStartFresh is reached from the second button alone,
  // after the user has been told what is lost.
  if (!isAsking) {
    return (
      <AuthButton
        title="No other device and no backup? Start fresh"
        kind="ghost"
        onClick={() => setIsAsking(true)}
      />
    );
  }
  return (
    <>
      <AuthText dim>
        Starting fresh gives this computer a new key, and your existing data stays encrypted with
        the old one. Without a backup file, that data cannot be opened again: not here, and not by
        us.
      </AuthText>
      <div className="auth-row">
        <AuthButton
          title="Start fresh anyway"
          kind="secondary"
          busy={busy}
          onClick={onStartFresh}
        />
        <AuthButton
          title="Cancel"
          kind="ghost"
          disabled={busy}
          onClick={() => setIsAsking(false)}
        />
      </div>
    </>
  );
}
