/*
 * Tells the user how they sign in to the account and lets them link Google to it. The outer
 * component asks the host one question and mounts the section only on a definite no. The section
 * then loads two more answers independently, so the rows must cope with either one still being
 * absent. Linking puts its own result in place of the loaded identities, and the rows follow from
 * that.
 */
import { useState } from "react";
import { useAction } from "../lib/use-action.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { Button } from "../parts/Button.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { AccountSection } from "./AccountSection.tsx";
import { formatE164 } from "./account-texts.ts";
import { signInFailure } from "./failures.ts";

/** Where the account server believes every address, there is nothing to link. */
export function SignInMethods() {
  const { answer: asksAddress } = useHostAnswer(() => assistant.accountAsksAddress(), []);
  // Compared with false and not just negated: an answer that is not there yet is falsy too, and
  // would show the section too early.
  return asksAddress === false && <GoogleLink />;
}

function GoogleLink() {
  const { answer: isAvailable } = useHostAnswer(() => assistant.accountGoogleAvailable(), []);
  const identities = useHostAnswer(() => assistant.accountIdentities(), []);
  const [notice, setNotice] = useState<string | null>(null);
  const { busy, error, setError, run } = useAction();

  const linkGoogle = () =>
    run(async () => {
      setNotice(null);
      // If this call throws, the two steps after it are skipped, so the list keeps its earlier
      // answer and no success is announced.
      const linked = await assistant.accountLinkGoogle();
      identities.show(linked);
      const who = linked.googleEmail ?? "Your Google account";
      setNotice(`${who} can now sign in to this account.`);
    });

  const unknown = identities.error
    ? "Can’t be shown while the account server is out of reach"
    : "…";
  // Without an answer both values are null, so the phone row is left out and the Google row falls
  // back to the text above.
  const { googleEmail = null, phone = null } = identities.answer ?? {};
  return (
    <AccountSection title="How you sign in">
      <p className="field-hint">
        Google is the only way in. Linking is a convenience, not a backup — a new device still gets
        its key from a device you already have.
      </p>
      {error && (
        <ErrorBanner message={signInFailure(error).message} onDismiss={() => setError(null)} />
      )}
      {notice && <p role="status">{notice}</p>}
      <ul className="card card-rows">
        <li>
          <div className="row-text">
            <span>Google</span>
            <small>{googleEmail ?? (identities.answer ? "Not linked" : unknown)}</small>
          </div>
          {googleEmail && <span className="chip">Linked</span>}
          {identities.answer && !googleEmail && (
            <Button
              small
              disabled={busy || !isAvailable}
              title={isAvailable ? undefined : "Not configured in this build"}
              onClick={() => void linkGoogle()}
            >
              {busy ? "Waiting…" : "Link Google"}
            </Button>
          )}
        </li>
        {phone && (
          <li>
            <div className="row-text">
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
