/*
 * Chooses what a signed-in computer without a key shows, going by the gate's probe state. Nothing
 * is decided here: the buttons call the gate without awaiting it, the gate writes the outcome into
 * its store, and useStore draws the screen again. The tests in VaultScreen run from special to
 * general, so their order matters, and what they leave over goes to AddThisDevice. There the
 * request for the key, the setup link, the backup and the fresh start are offered together. The
 * only state kept outside the stores is whether the user has turned to the setup link.
 */
import { useState } from "react";
import { useStore } from "../../lib/store.ts";
import type { AccountGate } from "./account-gate.ts";
import { AuthButton, AuthError, AuthScreen, KeyMark, AuthText, AuthTitle } from "./auth-kit.tsx";
import { ConfirmationCode } from "../devices/CodeDialog.tsx";
import { isJoining } from "../devices/device-link.ts";
import { ImportBackupButton } from "../ImportBackupButton.tsx";
import { LinkDeviceCard } from "../devices/LinkDeviceCard.tsx";
import { SignOutButton } from "./SignOutButton.tsx";

interface VaultScreenProps {
  gate: AccountGate;
}

/** The screen of a computer that is signed in but doesn't have the account's key yet. */
export function VaultScreen({ gate }: VaultScreenProps) {
  const { status, probe, busy, failure } = useStore(gate);
  const findKey = () => void gate.findKey();
  const signOut = () => void gate.signOut();

  // The question gives way as soon as it is answered: startFresh sets busy, so the same "empty"
  // probe falls through to the spinner below. If that fails, busy turns false again and the
  // question comes back with the failure under it.
  if (probe.state === "empty" && !busy) {
    return (
      <AuthScreen sign={<KeyMark />}>
        <AuthTitle>Is this your only computer with Velmora?</AuthTitle>
        <AuthText>If you have notes on another one, their key has to come from there.</AuthText>
        <AuthButton title="Yes, begin here" onClick={() => void gate.startFresh()} />
        <AuthButton
          title="No, I have another one"
          kind="secondary"
          onClick={() => void gate.askForKey()}
        />
        <AuthError failure={failure} />
        <SignOutButton gate={gate} />
      </AuthScreen>
    );
  }

  // "empty" gets this far only while busy. Without it in this test, a fresh start in progress
  // would fall through to AddThisDevice.
  if (probe.state === "probing" || probe.state === "empty") {
    return (
      <AuthScreen sign={<span className="spinner" />}>
        <AuthTitle>Setting up encryption</AuthTitle>
        <AuthText>Locking this computer's copy of your data. One moment.</AuthText>
        <AuthError failure={failure} onRetry={findKey} />
        <SignOutButton gate={gate} isLate />
      </AuthScreen>
    );
  }

  // Has to come before the plain "unknown" test, which would match as well and offer a retry. The
  // button signs out, which takes gateStep to "sign-in"; the next sign-in has a new device id, and
  // that starts the search for the key again.
  if (probe.state === "unknown" && status?.sessionEnded) {
    return (
      <AuthScreen sign={<KeyMark />}>
        <AuthTitle>Sign in again</AuthTitle>
        <AuthText>
          This computer's sign-in has expired, so it can't finish setting up encryption. Sign in
          again and it picks up where it left off — nothing here is lost.
        </AuthText>
        <AuthButton title="Sign in again" busy={busy} onClick={signOut} />
        <AuthError failure={failure} />
      </AuthScreen>
    );
  }

  if (probe.state === "unknown") {
    return (
      <AuthScreen sign={<KeyMark />}>
        <AuthTitle>Can't reach your account</AuthTitle>
        <AuthText>
          Setting up encryption needs one answer from the server: whether your account already has
          data on another device. Guessing either way could lose it, so this waits.
        </AuthText>
        <AuthText dim>{probe.message}</AuthText>
        <AuthButton title="Try again" busy={busy} onClick={findKey} />
        <SignOutButton gate={gate} />
        <AuthError failure={failure} />
      </AuthScreen>
    );
  }

  // Only "has-data" is left. askForKey sets it in one step with the code or the failure, so this
  // screen normally opens with one of the two.
  return <AddThisDevice gate={gate} />;
}

function AddThisDevice({ gate }: VaultScreenProps) {
  const { status, ask, busy, failure } = useStore(gate);
  // The link is a store of its own, so it needs its own subscription. Its value only seeds
  // usesLink: a join that is running at the first render opens the link screen, but later changes
  // of the link don't switch screens.
  const joining = isJoining(useStore(gate.link));
  const [usesLink, setUsesLink] = useState(joining);
  if (usesLink) {
    // The join is given up before the new request for the key begins. That request replaces any
    // earlier one, whose late end the gate then ignores.
    const goBack = () => {
      gate.link.giveUp();
      setUsesLink(false);
      void gate.askForKey();
    };
    return (
      <AuthScreen>
        <AuthTitle>Use a setup link</AuthTitle>
        <AuthText>
          Open <b>Account → Add a device</b> on a computer that is already signed in, and paste the
          link it gives you here.
        </AuthText>
        <LinkDeviceCard link={gate.link} progress={status?.pairing} />
        <AuthError failure={failure} />
        <AuthButton title="Back" kind="ghost" onClick={goBack} />
      </AuthScreen>
    );
  }

  // A plain function, not a component: a component defined in here would be a new type at each
  // render, and React would mount the button afresh and lose its state.
  const restore = (look: "plain" | "quiet") => (
    <ImportBackupButton
      className="auth-button"
      look={look}
      label="Restore from a backup"
      onImported={gate.restored}
    />
  );
  // keyClosed alone doesn't tell the two cases apart; encryptsAtRest does, so at most one of the
  // texts shows. With keyClosed set, findKey asks for the key without first asking the server.
  return (
    <AuthScreen sign={<KeyMark />}>
      <AuthTitle>Add this device</AuthTitle>
      {status?.keyClosed && !status.encryptsAtRest && (
        <AuthText>
          Your key may be on this computer, in a keychain that is locked. Unlock the keychain and
          start Velmora again, before you do anything else here.
        </AuthText>
      )}
      {status?.keyClosed && status.encryptsAtRest && (
        <AuthText>
          Your notes are still on this computer, but its keychain was reset, and your key was in it.
        </AuthText>
      )}
      <KeyRequest gate={gate} />
      <AuthText dim>
        This account is already set up elsewhere, and the key that unlocks it lives only on your
        devices — never on our servers. One of them can send it over.
      </AuthText>
      {/* Always in the same place, so that a passphrase that the user is typing isn't lost when
          the request ends. */}
      {restore(ask.state === "unanswered" ? "plain" : "quiet")}
      <AuthError failure={failure} />
      <AuthButton title="Use a setup link instead" kind="ghost" onClick={() => setUsesLink(true)} />
      <SignOutButton gate={gate} />
      <AuthButton
        title="No other device and no backup? Start fresh"
        kind="ghost"
        disabled={busy}
        onClick={() => void gate.startFresh()}
      />
    </AuthScreen>
  );
}

/** The code stands alone: others could have written another one into an address or a name beside it. */
function KeyRequest({ gate }: VaultScreenProps) {
  const { status, ask, busy } = useStore(gate);
  const askForKey = () => void gate.askForKey();
  switch (ask.state) {
    // Seen once a request has succeeded, if the status read after it still has no key for this
    // device.
    case "idle":
      return <AuthButton title="Ask another device" busy={busy} onClick={askForKey} />;
    case "asking":
      return (
        <div className="card auth-asking" role="status">
          <p>On one of your other computers, press “Send the key” and type this code:</p>
          <ConfirmationCode code={ask.code} />
        </div>
      );
    // After an ended session the way on is a new sign-in, so "Ask again" is offered only while the
    // session holds.
    case "unanswered":
      return (
        <>
          <AuthText>{ask.message}</AuthText>
          {status?.email && (
            <AuthText>
              You are signed in as <b>{status.email}</b>.
            </AuthText>
          )}
          {status?.sessionEnded ? (
            <AuthButton title="Sign in again" busy={busy} onClick={() => void gate.signOut()} />
          ) : (
            <>
              <AuthText dim>
                If the other device is closed or offline, wake it and ask again. If there is no
                other device any more, a backup file is the way in.
              </AuthText>
              <AuthButton title="Ask again" busy={busy} onClick={askForKey} />
            </>
          )}
        </>
      );
  }
}
