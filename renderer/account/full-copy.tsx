// Gets a full copy of the data from another device. The user may want one, and this device needs
// one if the server no longer has all the changes that it missed.

import {
  createContext,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
  type ReactNode,
} from "react";
import type { CopyResult, RelayTransfer } from "../../shared/account.ts";
import { dismissInterrupt, useVisibleInterrupts } from "../lib/interrupts.ts";
import { timeOfDay } from "../lib/time-labels.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { BannerDismiss } from "../parts/InterruptButtons.tsx";
import { Failure, Notice } from "../parts/Notice.tsx";
import { AccountBar } from "./AccountBar.tsx";
import { ImportBackupButton } from "./ImportBackupButton.tsx";
import { documentCount, phaseLabel } from "./devices/pairing-texts.ts";
import { isStranded, useAccountStatus } from "./use-account-status.ts";

/** Requests a copy of the open workspace, or of all of them, and waits for it. */
function useRelayRequest(onDone: () => void, everything = false) {
  const { busy, error, run } = useAction();
  const [waiting, setWaiting] = useState<RelayTransfer | null>(null);
  const [doneText, setDoneText] = useState<string | null>(null);

  const request = async () => {
    setDoneText(null);
    await run(async () => {
      const transfer = await assistant.syncRelayRequest(everything);
      setWaiting(transfer);
      const { docs, workspaces } = await assistant.syncRelayAwait(transfer.id);
      const received = `Received ${documentCount(docs)} from another device.`;
      setDoneText(workspaces ? `${received} ${fullCopySummary(workspaces)}` : received);
      onDone();
    });
    setWaiting(null);
  };
  return { busy, error, waiting, doneText, setDoneText, request };
}

function fullCopySummary({ copied, notCopied }: NonNullable<CopyResult["workspaces"]>): string {
  const filled = copied.length ? `Copied ${copied.join(", ")}.` : "No workspace could be copied.";
  if (notCopied.length === 0) return filled;
  const them = notCopied.length === 1 ? "it" : "them";
  return `${filled} Not copied: ${notCopied.join(", ")} — the device that answered hasn't opened ${them}, or has ${them} locked.`;
}

/** On the account screen, for users who miss some data. */
export function FullSyncRequest({ onDone }: { onDone: () => void }) {
  const { busy, error, waiting, doneText, request } = useRelayRequest(onDone, true);
  return (
    <div className="full-sync">
      <Button small disabled={busy} onClick={() => void request()}>
        {busy ? "Waiting for another device…" : "Request full sync from other devices"}
      </Button>
      <p className="field-hint">
        {waiting
          ? `Open Velmora on one of your other devices and press Send my data. This request expires at ${timeOfDay(Date.parse(waiting.expiresAt))}.`
          : "Asks your other devices for a full copy of every workspace and merges it in. Nothing here is replaced."}
      </p>
      <Outcome doneText={doneText} error={error} />
    </div>
  );
}

function Outcome({ doneText, error }: { doneText: string | null; error: string | null }) {
  return (
    <>
      {doneText && <p role="status">{doneText}</p>}
      <Failure text={error} />
    </>
  );
}

const ASK_DELAY_MS = 3_000;
const ASK_AGAIN_MS = 60_000;

const CatchingUpContext = createContext<ReturnType<typeof useCatchingUp> | null>(null);

function useCatchingUp() {
  const { status, refresh } = useAccountStatus(["account-changed", "docs-changed", "sync-notice"]);
  const request = useRelayRequest(refresh);
  const [isOnAccountScreen, setOnAccountScreen] = useState(false);
  const needsCopy = isStranded(status);
  const isArriving = status?.sync?.bootstrapPending === true;
  const { busy, error } = request;
  const ask = useEffectEvent(() => void request.request());
  // Asks automatically. The other devices show the request as soon as one of them is on.
  useEffect(() => {
    if (!needsCopy || busy) return;
    const timer = setTimeout(() => ask(), error ? ASK_AGAIN_MS : ASK_DELAY_MS);
    return () => clearTimeout(timer);
  }, [needsCopy, busy, error]);
  return { ...request, needsCopy, isArriving, refresh, isOnAccountScreen, setOnAccountScreen };
}

/**
 * Wraps the application and knows whether a copy is being loaded. The warnings below share this,
 * and may disappear when the copy arrives.
 */
export function CatchingUp({ children }: { children: ReactNode }) {
  return <CatchingUpContext value={useCatchingUp()}>{children}</CatchingUpContext>;
}

/** The account screen calls this, because it shows the warnings itself. */
export function useOnAccountScreen(): void {
  const setOnAccountScreen = useContext(CatchingUpContext)?.setOnAccountScreen;
  useLayoutEffect(() => {
    setOnAccountScreen?.(true);
    return () => setOnAccountScreen?.(false);
  }, [setOnAccountScreen]);
}

export function useIsOnAccountScreen(): boolean {
  return useContext(CatchingUpContext)?.isOnAccountScreen === true;
}

function SyncBootstrapActions() {
  const { busy, error, waiting, doneText, setDoneText, request, refresh } =
    useContext(CatchingUpContext)!;
  return (
    <>
      <Outcome doneText={doneText} error={error} />
      {waiting && (
        <p role="status">
          Waiting for another device to respond… (expires {timeOfDay(Date.parse(waiting.expiresAt))}
          ) Open Velmora on one of your other devices and press “Send my data”.
        </p>
      )}
      <div className="buttons">
        {!waiting && (
          <Button small look="primary" disabled={busy} onClick={() => void request()}>
            {busy ? "Requesting…" : "Request from another device"}
          </Button>
        )}
        <ImportBackupButton
          small
          label="Import backup file"
          onImported={() => {
            // After a backup was imported the warning disappears, however old the file is.
            setDoneText(
              "The backup was imported. If something newer is missing, open Account and press “Request full sync from other devices”.",
            );
            refresh();
          }}
        />
      </div>
    </>
  );
}

/** The warning on the account screen, which can't be dismissed. */
export function BootstrapBanner() {
  if (!useContext(CatchingUpContext)?.needsCopy) return null;
  return (
    <AccountBar tone="warn" title="This device is behind the server’s retained history">
      <p>
        The server no longer holds every change this device needs, so syncing alone can’t recover
        your data. Restore it from another device — import a backup file, or request it from one of
        your other devices that’s online.
      </p>
      <SyncBootstrapActions />
    </AccountBar>
  );
}

const NEEDS_COPY = [{ id: "device", label: "This device is behind" }];

/** The warning above the application, and then the result. The account screen has its own. */
export function SyncBootstrapBar() {
  const { needsCopy, isArriving, isOnAccountScreen, doneText, setDoneText } =
    useContext(CatchingUpContext)!;
  const shown = useVisibleInterrupts(
    "sync-bootstrap",
    needsCopy ? NEEDS_COPY : [],
    (entry) => entry,
  );
  // Without this message, the screens of a new device would just say that there is nothing.
  if (isArriving) return <Notice text={phaseLabel("bootstrapping")} />;
  if (!needsCopy && doneText) {
    return <Notice tone="ok" text={doneText} onDismiss={() => setDoneText(null)} />;
  }
  if (shown.length === 0 || isOnAccountScreen) return null;
  return (
    <AccountBar
      tone="warn"
      title="This device is behind and is not receiving your changes"
      actions={<BannerDismiss onDismiss={() => dismissInterrupt("sync-bootstrap", "device")} />}
    >
      <p>
        The server no longer holds every change this device needs, so syncing alone cannot catch it
        up. Restore from a device that has your data, or from a backup file. Anything you write here
        is still saved and still uploads.
      </p>
      <SyncBootstrapActions />
    </AccountBar>
  );
}
