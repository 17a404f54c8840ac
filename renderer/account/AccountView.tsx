/*
 * Shows the account screen: loading, an error or a short signed-out panel until the account is
 * signed in and its key is ready, then banners, a card for this computer and the sections for
 * sign-in, devices, sharing and backup. The status comes from useAccountStatus and goes down as
 * props. Changes come back through show when an action already returns a new status, and through
 * refresh when it doesn't. SignedIn owns the error, the notice and the leaving state, so the card
 * and the device list share one sign-out process and one question dialog.
 */
import { useEffect, useEffectEvent, useState } from "react";
import type { AccountStatus } from "../../shared/account.ts";
import { useAction } from "../lib/use-action.ts";
import { Boundary } from "../parts/Boundary.tsx";
import { Button } from "../parts/Button.tsx";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import { Loading } from "../parts/Loading.tsx";
import { ErrorBanner, Notice } from "../parts/Notice.tsx";
import { formatE164, syncLine } from "./account-texts.ts";
import { BlockedSenders } from "./people/BlockedSenders.tsx";
import { DeviceRequestsPanel } from "./devices/DeviceRequests.tsx";
import { DevicesSection } from "./devices/DevicesSection.tsx";
import { BootstrapBanner, FullSyncRequest, useOnAccountScreen } from "./full-copy.tsx";
import { hasOtherKey, OtherKeyBanner } from "./OtherKey.tsx";
import { phaseLabel } from "./devices/pairing-texts.ts";
import { ReceivedShares } from "./people/ReceivedShares.tsx";
import { ScheduledDeletionBanner } from "./ScheduledDeletionBanner.tsx";
import { SharedWithYou } from "./people/SharedWithYou.tsx";
import { SignInMethods } from "./SignInMethods.tsx";
import { SyncBackup } from "./SyncBackup.tsx";
import { isStranded, useAccountStatus, type FollowedStatus } from "./use-account-status.ts";
import { useLeaving } from "./use-leaving.ts";
import "./account.css";

/**
 * The sections need both a sign-in and a ready key; a status with only one of them gets the short
 * panel.
 */
export function AccountView() {
  const account = useAccountStatus();
  const { status, error } = account;
  // An error takes the whole screen only while no status is known. Later errors appear above the
  // content, which keeps the last status.
  if (!status) return error ? <ErrorBanner message={error} /> : <Loading />;
  return (
    <div className="panel account">
      <header className="panel-head">
        <ScreenTitle id="account">Account</ScreenTitle>
      </header>
      {status.signedIn && status.vaultReady ? (
        <SignedIn account={account} status={status} />
      ) : (
        <div className="panel-body">
          {error && <ErrorBanner message={error} />}
          <p>Signed out.</p>
        </div>
      )}
    </div>
  );
}

/**
 * Is unmounted as soon as the status loses the sign-in or the key, and its error, notice and open
 * question go with it.
 */
function SignedIn({ account, status }: { account: FollowedStatus; status: AccountStatus }) {
  const { refresh, show } = account;
  const [error, setError] = useState<string | null>(null);
  const [notice, setNotice] = useState<string | null>(null);
  const leaving = useLeaving({
    hasOtherKey: hasOtherKey(status),
    onError: setError,
    onTried: refresh,
  });
  // Lets the effect call the latest show without depending on it; as a dependency, a new function
  // would start another refresh.
  const showFresh = useEffectEvent(show);
  useOnAccountScreen();

  useEffect(() => {
    let isGone = false;
    // Another device may have scheduled the account's deletion.
    assistant.accountRefresh().then(
      (fresh) => {
        // The answer may come after the screen was closed and is then dropped. If the refresh
        // fails, the status already shown stays, without an error.
        if (!isGone) showFresh(fresh);
      },
      () => {},
    );
    return () => void (isGone = true);
  }, []);

  // The pairing line appears only where this computer is the new side and isn't done yet.
  // DevicesSection gets the same pairing in every phase.
  const { pairing, deletionScheduledAt } = status;
  // An error from an action here hides the one from following the account. Only the former can be
  // dismissed, because only it is held here; after that account.error shows again if there is one.
  const shownError = error ?? account.error;
  return (
    <div className="panel-body">
      {shownError && (
        <ErrorBanner message={shownError} onDismiss={error ? () => setError(null) : undefined} />
      )}
      <BootstrapBanner />
      {hasOtherKey(status) && <OtherKeyBanner status={status} />}
      {notice && <Notice tone="ok" text={notice} onDismiss={() => setNotice(null)} />}
      {deletionScheduledAt && (
        <ScheduledDeletionBanner
          when={deletionScheduledAt}
          onKept={() => {
            // Kept here and not in the banner, because the banner disappears once the refreshed
            // status has no deletion date.
            setNotice("Your account will not be deleted.");
            refresh();
          }}
        />
      )}
      <ThisComputer
        status={status}
        leaving={leaving}
        onError={setError}
        onSynced={show}
        onCopied={refresh}
      />
      {pairing?.side === "new" && pairing.phase !== "done" && (
        <p role="status">{phaseLabel(pairing.phase)}</p>
      )}
      {/* What the server sends for these must not take "Sign out" away. */}
      <Boundary>
        <SignInMethods />
        <DevicesSection
          progress={pairing}
          onRemoveCurrentDevice={() => leaving.forgetKey("remove")}
        />
        <DeviceRequestsPanel />
        <SharedWithYou />
        <ReceivedShares />
        <BlockedSenders />
        <SyncBackup />
      </Boundary>
      <p className="field-hint">
        End-to-end encrypted: the server relays ciphertext only. Nothing leaves this device readable
        — not even to us. A new device gets the key from one you already have, sealed on the way;
        nobody at Velmora can reissue it.
      </p>
      {status.accountUrl && (
        <p>
          <a href={status.accountUrl} target="_blank" rel="noreferrer">
            Delete account…
          </a>
        </p>
      )}
      {leaving.question && (
        <ConfirmDialog
          title={leaving.question.title}
          text={leaving.question.message}
          action={leaving.question.action}
          onConfirm={leaving.question.onConfirm}
          onClose={leaving.closeQuestion}
        />
      )}
    </div>
  );
}

interface ThisComputerProps {
  status: AccountStatus;
  /**
   * Comes from SignedIn because the device list starts the same process when the current device is
   * removed.
   */
  leaving: ReturnType<typeof useLeaving>;
  onError: (message: string | null) => void;
  /**
   * Gets the status that syncNow returned, so it can be shown without another request.
   */
  onSynced: (status: AccountStatus) => void;
  /**
   * Brings no status along, so the parent has to refresh.
   */
  onCopied: () => void;
}

function ThisComputer({ status, leaving, onError, onSynced, onCopied }: ThisComputerProps) {
  const { busy: isSyncing, run } = useAction(onError);
  // The phone number is preferred, then the email address; the account id is the fallback that
  // still names an account with neither.
  const { phone, email, accountId, sync } = status;
  // heldBack is the refused attempt. It goes back to leaveAnyway as it is, so a forced retry still
  // knows whether the key was to be forgotten too.
  const { work, heldBack } = leaving;
  // Syncing and leaving both turn off the two sign-out buttons, while "Sync now" waits only for
  // its own run: with work at "checking", it can still be pressed.
  const isBusy = isSyncing || work !== null;

  // If the sync fails, run passes the message to onError, and it appears in the banner at the top
  // of the panel.
  const syncNow = () => run(async () => onSynced(await assistant.syncNow()));
  return (
    <section className="card this-computer" aria-label="This computer">
      <dl>
        <dt>Signed in as</dt>
        <dd>{phone ? formatE164(phone) : (email ?? accountId)}</dd>
        <dt>Sync</dt>
        <dd>
          <p className={sync?.lastError ? "account-bad" : undefined}>{syncLine(sync)}</p>
          {!isStranded(status) && <FullSyncRequest onDone={onCopied} />}
        </dd>
      </dl>
      <div className="form-buttons">
        <Button disabled={isBusy} onClick={() => leaving.forgetKey("forget")}>
          {work === "checking" ? "Checking devices…" : "Sign out and forget key"}
        </Button>
        <Button disabled={isBusy} onClick={leaving.signOut}>
          {work === "signing-out" ? "Syncing…" : "Sign out"}
        </Button>
        <Button look="primary" disabled={isSyncing} onClick={() => void syncNow()}>
          {isSyncing ? "Syncing…" : "Sync now"}
        </Button>
      </div>
      <p className="field-hint">
        After “Sign out”, your data and your key stay on this computer. “Sign out and forget key” is
        for a computer that you give away: it deletes everything of this account here.
      </p>
      {heldBack && (
        <Notice
          tone="warn"
          text={`${heldBack.message} When you close the window, you are signed out, but what you wrote stays on this computer.`}
          actions={
            <Button
              small
              look="danger"
              disabled={work !== null}
              onClick={() => leaving.leaveAnyway(heldBack)}
            >
              Sign out anyway
            </Button>
          }
        />
      )}
    </section>
  );
}
