import { useEffect, useState } from "react";
import type { AccountIdentities } from "../../shared/account.ts";
import { isCancellation } from "../lib/error-text.ts";
import { Button } from "../parts/Button.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { AccountSection } from "./AccountSection.tsx";
import { formatE164 } from "./account-texts.ts";
import { signInFailure } from "./failures.ts";

/** The ways to sign in to this account. */
export function SignInMethods() {
  const [identities, setIdentities] = useState<AccountIdentities | null>(null);
  const [unknown, setUnknown] = useState("…");
  const [isAvailable, setAvailable] = useState(false);
  const [isLinking, setLinking] = useState(false);
  const [notice, setNotice] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    let isGone = false;
    const show = <Answer,>(take: (answer: Answer) => void) => {
      return (answer: Answer) => {
        if (!isGone) take(answer);
      };
    };
    // If the host doesn't answer, there is nothing to offer.
    assistant.accountGoogleAvailable().then(show(setAvailable), () => {});
    assistant.accountIdentities().then(
      show(setIdentities),
      show(() => setUnknown("Can’t be shown while the account server is out of reach")),
    );
    return () => void (isGone = true);
  }, []);

  const linkGoogle = async () => {
    setError(null);
    setNotice(null);
    setLinking(true);
    try {
      const linked = await assistant.accountLinkGoogle();
      setIdentities(linked);
      const who = linked.googleEmail ?? "Your Google account";
      setNotice(`${who} can now sign in to this account.`);
    } catch (failure) {
      if (!isCancellation(failure)) setError(signInFailure(failure).message);
    }
    setLinking(false);
  };

  const { googleEmail = null, phone = null } = identities ?? {};
  return (
    <AccountSection title="How you sign in">
      <p className="field-hint">
        Google is the only way in. Linking is a convenience, not a backup — a new device still gets
        its key from a device you already have.
      </p>
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      {notice && <p role="status">{notice}</p>}
      <ul className="card card-rows">
        <li>
          <div className="card-row-text">
            <span>Google</span>
            <small>{googleEmail ?? (identities ? "Not linked" : unknown)}</small>
          </div>
          {googleEmail && <span className="chip">Linked</span>}
          {identities && !googleEmail && (
            <Button
              small
              disabled={isLinking || !isAvailable}
              title={isAvailable ? undefined : "Not configured in this build"}
              onClick={() => void linkGoogle()}
            >
              {isLinking ? "Waiting…" : "Link Google"}
            </Button>
          )}
        </li>
        {phone && (
          <li>
            <div className="card-row-text">
              <span>Phone number</span>
              <small>
                {formatE164(phone)} · signing in by text has been retired
                {!googleEmail && " — link Google above to keep this account reachable"}
              </small>
            </div>
          </li>
        )}
      </ul>
    </AccountSection>
  );
}
