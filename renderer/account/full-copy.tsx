// Copies that this device asks the account's others for: by choice, or because the server no
// longer holds every change it needs.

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
import { Notice } from "../parts/Notice.tsx";
import { AccountBar } from "./AccountBar.tsx";
import { ImportBackupButton } from "./ImportBackupButton.tsx";
import { documentCount, phaseLabel } from "./devices/pairing-texts.ts";
import { isStranded, useAccountStatus } from "./use-account-status.ts";

/** Asks for the open workspace, or for every one, and waits until another device has answered. */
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

/** In the account screen, for whoever misses something. */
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
      {error && (
        <p className="field-error" role="alert">
          {error}
        </p>
      )}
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
  const isBehind = isStranded(status);
  const isArriving = status?.sync?.bootstrapPending === true;
  const { busy, error } = request;
  const ask = useEffectEvent(() => void request.request());
  // The other devices show the wish as soon as one of them is on.
  useEffect(() => {
    if (!isBehind || busy) return;
    const timer = setTimeout(() => ask(), error ? ASK_AGAIN_MS : ASK_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isBehind, busy, error]);
  return { ...request, isBehind, isArriving, refresh, isOnAccountScreen, setOnAccountScreen };
}

/**
 * Around the application. A copy is on its way whichever screen is open, and its arrival takes
 * away the warning it was asked for in: both warnings share what is known of it.
 */
export function CatchingUp({ children }: { children: ReactNode }) {
  return <CatchingUpContext value={useCatchingUp()}>{children}</CatchingUpContext>;
}

/** For the account screen, which has the warnings in a place of their own. */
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

/** The two ways out for a device that syncing alone cannot catch up. */
function SyncBootstrapActions() {
  const { busy, error, waiting, doneText, setDoneText, request, refresh } =
    useContext(CatchingUpContext)!;
  return (
    <>
      <Outcome doneText={doneText} error={error} />
      {waiting && (
        <p role="status">
          Waiting for another device to respond… (request {waiting.id.slice(0, 8)}, expires{" "}
          {timeOfDay(Date.parse(waiting.expiresAt))}) Open Velmora on one of your other devices and
          press “Send my data”.
        </p>
      )}
      <div className="account-buttons">
        {!waiting && (
          <Button small look="primary" disabled={busy} onClick={() => void request()}>
            {busy ? "Requesting…" : "Request from another device"}
          </Button>
        )}
        <ImportBackupButton
          small
          label="Import backup file"
          onImported={() => {
            // The file counts as everything there was, and the warning goes, however old it is.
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

/** In the account screen, where it cannot be put aside. */
export function BootstrapBanner() {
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

const BEHIND = [{ id: "device", label: "This device is behind" }];

/** Above the application, unless the account screen says the same; then what came of it. */
export function SyncBootstrapBar() {
  const { isBehind, isArriving, isOnAccountScreen, doneText, setDoneText } =
    useContext(CatchingUpContext)!;
  const shown = useVisibleInterrupts("sync-bootstrap", isBehind ? BEHIND : [], (entry) => entry);
  // Else the screens of a new device would say that there is nothing.
  if (isArriving) return <Notice text={phaseLabel("bootstrapping")} />;
  if (!isBehind && doneText) {
    const dismiss = (
      <Button small look="quiet" onClick={() => setDoneText(null)}>
        Dismiss
      </Button>
    );
    return <Notice tone="ok" text={doneText} actions={dismiss} />;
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
