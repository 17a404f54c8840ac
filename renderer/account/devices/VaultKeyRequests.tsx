import { useEffect, useState } from "react";
import type { VaultKeyAnswer, VaultKeyRequest } from "../../../shared/account.ts";
import { useBridgeEvent } from "../../lib/bridge.ts";
import { dismissInterrupt, useVisibleInterrupts } from "../../lib/interrupts.ts";
import { useAction } from "../../lib/use-action.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button } from "../../parts/Button.tsx";
import { Notice } from "../../parts/Notice.tsx";
import { BannerDismiss } from "../../parts/InterruptButtons.tsx";
import { AccountBar } from "../AccountBar.tsx";
import { CodeDialog } from "./CodeDialog.tsx";
import { KEY_SENT } from "./pairing-texts.ts";
import { useNoticedList } from "../use-noticed-list.ts";

/** Without the connection for notices, new requests are only noticed by asking. */
const POLL_MS = 8_000;

/**
 * Devices that have signed in to the account and ask for the key to its data. Their names aren't shown:
 * somebody else could have called theirs like a code, for which the user is looking here.
 */
export function VaultKeyRequests() {
  const { items, refresh } = useNoticedList(
    () => assistant.vaultRequestsList(),
    "vault-key-request",
  );
  const isConnected = useSyncSocketConnected();
  useEffect(() => {
    refresh();
    if (isConnected) return;
    const timer = setInterval(refresh, POLL_MS);
    return () => clearInterval(timer);
  }, [isConnected, refresh]);

  const [answered, setAnswered] = useState<readonly string[]>([]);
  /** The message for each request that another device has already answered. */
  const [outcomes, setOutcomes] = useState<Readonly<Record<string, string>>>({});
  /** The request being answered. It may leave the list before the result is known. */
  const [answering, setAnswering] = useState<VaultKeyRequest | null>(null);
  const { busy, error, run } = useAction();
  const [isSent, setSent] = useState(false);
  /** The request whose code the user is typing. */
  const [confirming, setConfirming] = useState<VaultKeyRequest>();

  const others = items.filter(({ id }) => id !== answering?.id);
  const waiting = [...(answering ? [answering] : []), ...others].filter(
    ({ id }) => !answered.includes(id),
  );
  const shown = useVisibleInterrupts("vault-key-request", waiting, ({ id }) => ({
    id,
    label: "A computer is asking for the key",
  }));

  /** The request was answered, so Home must not offer it again. */
  const forget = (id: string) => setAnswered((known) => [...known, id]);
  const answer = (
    request: VaultKeyRequest,
    send: (id: string) => Promise<VaultKeyAnswer>,
    onDone?: () => void,
  ) => {
    const { id } = request;
    setAnswering(request);
    void run(async () => {
      const outcome = await send(id);
      if (!outcome.ok) return setOutcomes((known) => ({ ...known, [id]: outcome.message }));
      forget(id);
      onDone?.();
    });
  };
  const bars = shown.map((request) => {
    const { id } = request;
    const outcome = outcomes[id];
    const isBlocked = busy || outcome !== undefined;
    return (
      <AccountBar
        key={id}
        error={error}
        actions={
          <>
            <Button
              small
              disabled={isBlocked}
              onClick={() => answer(request, assistant.vaultRequestDeny)}
            >
              Not me
            </Button>
            <Button
              small
              look="primary"
              disabled={isBlocked}
              onClick={() => setConfirming(request)}
            >
              {busy && answering?.id === id ? "One moment…" : "Send the key"}
            </Button>
            {outcome ? (
              <Button small look="quiet" onClick={() => forget(id)}>
                Dismiss
              </Button>
            ) : (
              <BannerDismiss
                label="Hide until later"
                onDismiss={() => dismissInterrupt("vault-key-request", id)}
              />
            )}
          </>
        }
      >
        <p>
          A computer has signed in to your account and asks for the key to everything you wrote.
          Only send it if that is you, and if you see your own notes here.
        </p>
        {outcome && <p role="status">{outcome}</p>}
      </AccountBar>
    );
  });
  return (
    <>
      {bars.length > 0 && <div className="key-requests">{bars}</div>}
      {confirming && (
        <CodeDialog
          onCancel={() => setConfirming(undefined)}
          onTyped={(code) => {
            setConfirming(undefined);
            // If the other window was loaded anew meanwhile, its code belongs to a newer request.
            const request = items.find(({ id }) => id === confirming.id) ?? items[0] ?? confirming;
            const send = (id: string) => assistant.vaultRequestApprove(id, code);
            answer(request, send, () => setSent(true));
          }}
        />
      )}
      {isSent && <Notice tone="ok" text={KEY_SENT} onDismiss={() => setSent(false)} />}
    </>
  );
}

/** Whether the server can report news at once. */
function useSyncSocketConnected(): boolean {
  const { answer: isConnected, show } = useHostAnswer(() => assistant.syncSocketConnected(), []);
  useBridgeEvent(["sync-socket"], (event) => show(event.connected));
  return isConnected === true;
}
