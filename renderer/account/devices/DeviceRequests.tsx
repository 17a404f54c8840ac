// Another device of the account lacks data and asks for a full copy.

import { useState } from "react";
import type { RelayRequest } from "../../../shared/account.ts";
import { errorText } from "../../lib/error-text.ts";
import { dismissInterrupt, useVisibleInterrupts } from "../../lib/interrupts.ts";
import { timeOfDay } from "../../lib/time-labels.ts";
import { Button } from "../../parts/Button.tsx";
import { BannerDismiss } from "../../parts/InterruptButtons.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { AccountBar } from "../AccountBar.tsx";
import { AccountSection } from "../AccountSection.tsx";
import { sentText } from "./pairing-texts.ts";
import { useNoticedList } from "../use-noticed-list.ts";

/**
 * One request that was answered with a copy, kept together with the sentence that confirms it. The
 * whole request is stored because the bar still needs its id after the list has dropped it.
 */
interface ServedRequest {
  request: RelayRequest;
  text: string;
}

/**
 * The bar and the panel each call this, and each call has its own state: what one of them has
 * sent, is sending or failed to send isn't known to the other. They have only the host's list in
 * common.
 */
function useDeviceRequests() {
  const { items, refresh } = useNoticedList(() => assistant.syncRelayList(), "relay-request");
  const [busyId, setBusyId] = useState<string | null>(null);
  const [served, setServed] = useState<readonly ServedRequest[]>([]);
  const [error, setError] = useState<string | null>(null);

  const serve = async (request: RelayRequest) => {
    setBusyId(request.id);
    setError(null);
    try {
      const sent = await assistant.syncRelayServe(request.id);
      // Recorded before the list is asked for again, so the request counts as served even while
      // the old list still holds it. The updater form is needed because this runs after an await,
      // when `served` from the closure may be out of date.
      setServed((known) => [...known, { request, text: sentText(sent) }]);
      refresh();
    } catch (failure) {
      setError(errorText(failure));
    }
    // Reached after success and failure alike, as the catch doesn't throw again. Otherwise the
    // button would stay at “Sending…”.
    setBusyId(null);
  };
  const textOf = (id: string) => served.find(({ request }) => request.id === id)?.text;
  return {
    requests: items,
    refresh,
    busyId,
    served,
    textOf,
    error,
    clearError: () => setError(null),
    serve,
  };
}

/** The bar above the application. It stays until the request is answered or dismissed. */
export function DeviceRequestBar() {
  const { requests, busyId, served, textOf, error, serve } = useDeviceRequests();
  // Ids of the served requests whose confirmation was closed. The requests themselves stay in
  // `served`, so that `textOf` keeps them out of `open`.
  const [acknowledged, setAcknowledged] = useState<readonly string[]>([]);
  const open = requests.filter(({ id }) => !textOf(id));
  // Called before the first return, because React needs the same hooks in every render. Only the
  // first visible request gets the bar; the next one follows when that one is served or dismissed.
  const [waiting] = useVisibleInterrupts("device-request", open, (request) => ({
    id: request.id,
    label: "Another device needs your data",
  }));

  if (waiting) {
    return (
      <AccountBar
        title="Another device needs your data"
        error={error}
        actions={
          <>
            <Button
              look="primary"
              small
              disabled={busyId !== null}
              onClick={() => void serve(waiting)}
            >
              {busyId === waiting.id ? "Sending…" : "Send my data"}
            </Button>
            <BannerDismiss onDismiss={() => dismissInterrupt("device-request", waiting.id)} />
          </>
        }
      >
        {wantedLabel(waiting)} This expires at {timeLabel(waiting.expiresAt)}.
      </AccountBar>
    );
  }

  // Confirmations come up only when no request is waiting visibly. `served` is in the order of
  // sending: after A and B were sent, the bar confirms A, and B once A's id is acknowledged.
  const sent = served.find(({ request }) => !acknowledged.includes(request.id));
  if (!sent) return null;
  return (
    <AccountBar
      title="Your other device has your data"
      error={error}
      actions={
        <Button small onClick={() => setAcknowledged([...acknowledged, sent.request.id])}>
          Dismiss
        </Button>
      }
    >
      {sent.text} It will finish importing on its own.
    </AccountBar>
  );
}

/** The list on the account screen. */
export function DeviceRequestsPanel() {
  // Reads the list itself and not the visible interrupts, so a request whose bar was dismissed can
  // still be served here.
  const { requests, refresh, busyId, textOf, error, clearError, serve } = useDeviceRequests();
  if (requests.length === 0) return null;
  return (
    <AccountSection
      title="Device requests"
      action={
        <Button small onClick={refresh}>
          Refresh
        </Button>
      }
    >
      {error && <ErrorBanner message={error} onDismiss={clearError} />}
      <ul className="card card-rows">
        {requests.map((request) => (
          <li key={request.id}>
            <div className="row-text">
              <span>{requesterLabel(request)} is requesting your data</span>
              <small>
                {textOf(request.id) ??
                  `${wantedLabel(request)} Requested ${timeLabel(request.createdAt)} · expires ${timeLabel(request.expiresAt)}`}
              </small>
            </div>
            <Button
              small
              disabled={busyId === request.id || textOf(request.id) !== undefined}
              onClick={() => void serve(request)}
            >
              {busyId === request.id ? "Sending…" : "Send data to this device"}
            </Button>
          </li>
        ))}
      </ul>
    </AccountSection>
  );
}

/**
 * An empty name counts as a missing one, so that no empty pair of quotes appears.
 */
const requesterLabel = ({ requesterName }: RelayRequest) =>
  requesterName ? `“${requesterName}”` : "Another device";

/**
 * The default applies to an undefined name only.
 */
function wantedLabel({ workspaceName = "this workspace" }: RelayRequest): string {
  return `It asked for a full copy of ${workspaceName}.`;
}

function timeLabel(iso: string): string {
  return timeOfDay(Date.parse(iso));
}
