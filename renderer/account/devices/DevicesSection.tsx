/*
 * Lists the account's devices and lets the user rename, remove or add one. The list comes from the
 * host and is never changed here: after a rename, a removal or a closed add dialog it is asked for
 * again, as it is when a notice says that devices changed. Removing another device opens a dialog
 * here, while removing this computer is handed to the parent.
 */
import { useRef, useState } from "react";
import type { DeviceInfo, PairingProgress } from "../../../shared/account.ts";
import { expiryLabel, lastActiveLabel } from "../../../shared/device-labels.ts";
import { useBridgeEvent } from "../../lib/bridge.ts";
import { errorText } from "../../lib/error-text.ts";
import { useMinuteTick } from "../../lib/time-labels.ts";
import { useHostAnswer } from "../../lib/use-host-answer.ts";
import { Button } from "../../parts/Button.tsx";
import { ErrorBanner } from "../../parts/Notice.tsx";
import { AccountSection } from "../AccountSection.tsx";
import { AddDeviceDialog } from "./AddDeviceDialog.tsx";
import { RemoveDeviceDialog } from "./RemoveDeviceDialog.tsx";

interface DevicesSectionProps {
  /**
   * Only passed on to the dialog for adding a device.
   */
  progress: PairingProgress | undefined;
  /** Removing this computer also deletes its key, so that needs its own warning. */
  onRemoveCurrentDevice: () => void;
}

export function DevicesSection({ progress, onRemoveCurrentDevice }: DevicesSectionProps) {
  // When the connection is back, a list that couldn't be read may be available.
  const list = useHostAnswer(() => assistant.devicesList(), ["account-changed", "sync-socket"]);
  const { answer: devices, refresh } = list;
  // Covers changes that weren't made in this section, such as a rename on another device. Other
  // sync notices don't touch the list.
  useBridgeEvent(["sync-notice"], ({ notice }) => {
    if (notice.type === "devices-changed") refresh();
  });
  const [renameError, setRenameError] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);
  // The device whose removal is being confirmed; null keeps the dialog closed.
  const [removing, setRemoving] = useState<DeviceInfo | null>(null);
  // Renders the section again as time passes, so that the labels for last activity and expiry
  // don't go stale while it stays open.
  const nowMs = useMinuteTick();

  // Until the refreshed list arrives, the row shows the old name, since nothing is changed in
  // advance. After a failure it simply keeps that name, and the error appears above the list.
  const rename = async (device: DeviceInfo, name: string) => {
    setRenameError(null);
    try {
      await assistant.devicesRename(device.id, name);
      refresh();
    } catch (failure) {
      setRenameError(errorText(failure));
    }
  };
  return (
    <AccountSection
      title="Devices"
      action={
        <Button small look="primary" onClick={() => setAdding(true)}>
          Add a device
        </Button>
      }
    >
      {list.error && <ErrorBanner message={list.error} onRetry={refresh} />}
      {renameError && <ErrorBanner message={renameError} onDismiss={() => setRenameError(null)} />}
      {devices?.length === 0 && (
        <p className="field-hint">No other devices yet — “Add a device” shows a code to scan.</p>
      )}
      {devices && devices.length > 0 && (
        <ul className="card card-rows">
          {devices.map((device) => (
            <li key={device.id}>
              <div className="row-text">
                <div className="device-name">
                  <DeviceName name={device.name} onRename={(name) => void rename(device, name)} />
                  {device.isCurrent && <span className="chip">This device</span>}
                </div>
                <small>
                  {lastActiveLabel(device, nowMs)} · {expiryLabel(device.expiresAt, nowMs)}
                </small>
              </div>
              <Button
                small
                aria-label={`Remove ${device.name || "Unnamed device"}…`}
                onClick={() => (device.isCurrent ? onRemoveCurrentDevice() : setRemoving(device))}
              >
                Remove…
              </Button>
            </li>
          ))}
        </ul>
      )}
      {removing && (
        <RemoveDeviceDialog
          device={removing}
          onClose={() => setRemoving(null)}
          onRemoved={() => {
            // Closes the dialog first, so that it isn't left open for a device that the refreshed
            // list no longer has.
            setRemoving(null);
            refresh();
          }}
        />
      )}
      {isAdding && (
        <AddDeviceDialog
          progress={progress}
          onClose={() => {
            setAdding(false);
            refresh();
          }}
        />
      )}
    </AccountSection>
  );
}

/** A device's name, which becomes a field when it is clicked. */
function DeviceName({ name, onRename }: { name: string; onRename: (name: string) => void }) {
  // Null while the name is shown as a button, otherwise the text in the field. An empty string is
  // a valid text: a device without a name opens an empty field, and clearing the field doesn't
  // close it.
  const [typed, setTyped] = useState<string | null>(null);
  /** Removing the field causes another blur event, which must not save the name again. */
  const isEditing = useRef(false);
  // Whether the button takes the focus when it comes back. After Enter or Escape the focused field
  // vanishes, so the button takes over. After a blur the user has already gone elsewhere, and the
  // focus must not be pulled back.
  const [takesFocus, setTakesFocus] = useState(false);

  // Closes the field, whichever way editing ended. The ref is cleared before the state, because it
  // changes at once: with Enter, the key calls this first, and the blur that follows returns in
  // the first line.
  const end = ({ keeps, byKey }: { keeps: boolean; byKey: boolean }) => {
    if (!isEditing.current) return;
    isEditing.current = false;
    setTyped(null);
    setTakesFocus(byKey);
    const next = typed?.trim();
    // Blank and unchanged names aren't sent. With the name “Laptop”, typing “ Laptop ” is trimmed
    // to the same text and asks for nothing, while “Laptop 2” calls `onRename`.
    if (keeps && next && next !== name) onRename(next);
  };

  if (typed === null) {
    return (
      <button
        type="button"
        className="row device-rename"
        title="Rename this device"
        autoFocus={takesFocus}
        onClick={() => {
          isEditing.current = true;
          setTyped(name);
        }}
      >
        {name || "Unnamed device"}
      </button>
    );
  }
  return (
    <input
      autoFocus
      className="input"
      aria-label={`Rename ${name}`}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={() => end({ keeps: true, byKey: false })}
      onKeyDown={(event) => {
        if (event.key !== "Enter" && event.key !== "Escape") return;
        // Otherwise the same key press would open the field again.
        event.preventDefault();
        end({ keeps: event.key === "Enter", byKey: true });
      }}
    />
  );
}
