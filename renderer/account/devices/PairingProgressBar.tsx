import { formatBytes } from "./pairing-texts.ts";
import { useAccountStatus } from "../use-account-status.ts";
import "./pairing.css";

/** Shows the progress while a new device gets the key and the data, whichever screen is open. */
export function PairingProgressBar() {
  const { status } = useAccountStatus();
  const progress = status?.pairing;
  if (progress?.side !== "old") return null;
  if (progress.phase !== "approving" && progress.phase !== "serving") return null;

  const { transfer } = progress;
  const sent = transfer && formatBytes(transfer.bytes);
  const total = transfer && formatBytes(transfer.totalBytes);
  // If the size isn't known, the bar moves all the time, so that it doesn't seem stuck.
  const share = transfer?.totalBytes ? Math.min(1, transfer.bytes / transfer.totalBytes) : null;
  const title = transfer ? `${sent} of ${total} sent` : "sealing the encryption key";
  return (
    <div className="rail-pairing" title={`Adding a device — ${title}`}>
      <div className="rail-pairing-head">
        <span>Adding a device</span>
        {transfer && (
          <span>
            {sent} / {total}
          </span>
        )}
      </div>
      <div
        className="bar rail-pairing-track"
        role="progressbar"
        aria-label="Device handover progress"
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={share === null ? undefined : Math.round(share * 100)}
      >
        <div
          data-sweeping={share === null || undefined}
          style={share === null ? undefined : { width: `${share * 100}%` }}
        />
      </div>
      <small>
        {progress.phase === "approving" ? "Sending the encryption key" : "Sending your data"}
      </small>
    </div>
  );
}
