/*
 * Offers the ways into an account and picks its wording from what the gate knows about this
 * computer: a locked keychain, data left here, or a first start. The gate holds all shared state
 * and carries out the actions, so the screen only reads it and calls back. Only the text typed
 * into the address form is kept locally, until it is submitted.
 */
import { useState } from "react";
import { useStore } from "../../lib/store.ts";
import { TextField } from "../../parts/Field.tsx";
import { LegalLink } from "../../parts/LegalLink.tsx";
import type { AccountGate } from "./account-gate.ts";
import { AuthButton, AuthError, AuthScreen, AuthText, AuthTitle, GoogleMark } from "./auth-kit.tsx";
import { BrandMark } from "./BrandMark.tsx";

/** The screen of a computer on which nobody is signed in. */
export function SignInScreen({ gate }: { gate: AccountGate }) {
  const { status, googleAvailable, asksAddress, knownEmail, busy, failure } = useStore(gate);
  // Until the status arrives, a working keychain is assumed, so that neither the text about a
  // locked one nor the one about a missing one appears too early.
  const { encryptsAtRest = true, keyClosed = false } = status ?? {};
  // Signs in without an address. It serves the Google button and the retry after a failure. Where
  // an address is asked for there is no retry, as the form has to pass one along.
  const signIn = () => void gate.signIn();
  // The order of the headings matters. A closed key without encryption means the locked keychain,
  // while a closed key with encryption falls through to "Welcome back", as do a known address and
  // notes on this computer. Further down, the address form takes precedence over Google, and
  // setting up from another device becomes the main button only if neither is offered.
  return (
    <AuthScreen welcome sign={<BrandMark />}>
      {keyClosed && !encryptsAtRest ? (
        <>
          <AuthTitle>Your keychain is locked</AuthTitle>
          <AuthText>
            The keychain is where this computer keeps passwords, and the key to your data is in it,
            too. Your data is still here. Unlock the keychain, then start Velmora again. Sign in
            below only if you can’t unlock it.
          </AuthText>
        </>
      ) : keyClosed || knownEmail || status?.hasNotesHere ? (
        <>
          <AuthTitle>Welcome back</AuthTitle>
          <AuthText>Your data is still here. Sign in to open it.</AuthText>
        </>
      ) : (
        <>
          <AuthTitle>Family life, on autopilot.</AuthTitle>
          <AuthText>
            Velmora keeps the calendar, the to-dos and the lists in step for everyone — encrypted on
            this computer before any of it leaves. Sign in to begin.
          </AuthText>
        </>
      )}
      <AuthError failure={failure} onRetry={asksAddress ? undefined : signIn} />
      {asksAddress ? (
        <AddressForm known={knownEmail} busy={busy} onSubmit={(email) => void gate.signIn(email)} />
      ) : googleAvailable ? (
        <AuthButton
          title={googleLabel(knownEmail)}
          icon={<GoogleMark />}
          busy={busy}
          onClick={signIn}
        />
      ) : (
        <AuthText dim>
          This build can't offer Google sign-in. Set it up from another device instead.
        </AuthText>
      )}
      <AuthButton
        title="Set up from another device"
        kind={googleAvailable || asksAddress ? "ghost" : "primary"}
        disabled={busy}
        onClick={gate.choosePairing}
      />
      {status?.hasNotesHere && (
        <AuthButton
          title="Delete the notes on this computer…"
          kind="ghost"
          disabled={busy}
          onClick={() => void gate.deleteNotesHere()}
        />
      )}
      {!encryptsAtRest && !keyClosed && (
        <AuthText dim>
          This computer has no keychain to keep your sign-in and your key in. They are in a file
          that only you can read.
        </AuthText>
      )}
      <p className="auth-legal">
        By continuing you agree to the <LegalLink page="terms">Terms</LegalLink>,{" "}
        <LegalLink page="privacy">Privacy Policy</LegalLink> and{" "}
        <LegalLink page="eula">Licence</LegalLink>.
      </p>
    </AuthScreen>
  );
}

/**
 * `known` is null if no earlier address is known. The field then starts empty and takes the focus.
 */
interface AddressFormProps {
  known: string | null;
  busy: boolean;
  onSubmit: (email: string) => void;
}

function AddressForm({ known, busy, onSubmit }: AddressFormProps) {
  // `known` only sets the first value. If it changes while the form is shown, the typed text
  // stays.
  const [email, setEmail] = useState(known ?? "");
  return (
    <form
      className="stack loose auth-address"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page anew. The
        // handler runs only after the browser's own checks for `required` and the email type have
        // passed.
        event.preventDefault();
        onSubmit(email.trim());
      }}
    >
      <TextField
        label="Your own e-mail address"
        hint="Any address will do: nothing is sent to it."
        // This screen can come while somebody is still typing in a note, and Enter would send that.
        autoFocus={!known}
        type="email"
        required
        autoComplete="email"
        placeholder="you@home.example"
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      <AuthButton title="Continue" type="submit" busy={busy} />
    </form>
  );
}

/**
 * Must stay in lower case, because it is compared with the address in lower case.
 */
const PRIVATE_RELAY = "@privaterelay.appleid.com";

/** People don't know their Apple relay address, so it isn't shown. */
function googleLabel(email: string | null): string {
  const isTelling = email !== null && !email.toLowerCase().endsWith(PRIVATE_RELAY);
  return isTelling ? `Continue as ${email}` : "Continue with Google";
}
