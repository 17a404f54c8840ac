/*
 * Asks for confirmation, then removes a device through the host. While the call runs, the dialog
 * and its buttons are marked as busy. A failure leaves the dialog open with the error, so the user
 * can try again or cancel; success is reported through `onRemoved`, and the parent has to close
 * the dialog.
 */
import type { DeviceInfo } from "../../../shared/account.ts";
import { useAction } from "../../lib/use-action.ts";
import { CancelOrSubmit } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { Failure } from "../../parts/Notice.tsx";

interface RemoveDeviceDialogProps {
  device: DeviceInfo;
  onClose: () => void;
  onRemoved: () => void;
}

export function RemoveDeviceDialog({ device, onClose, onRemoved }: RemoveDeviceDialogProps) {
  const { busy, error, run } = useAction();
  const remove = async () => {
    // `run` tells by its result whether the call succeeded and keeps a failure in `error`, so no
    // catch is needed here.
    if (await run(() => assistant.devicesRemove(device.id))) onRemoved();
  };
  const foot = (
    <CancelOrSubmit look="danger" busy={busy} onCancel={onClose}>
      {busy ? "Removing…" : "Remove device"}
    </CancelOrSubmit>
  );
  return (
    <Dialog
      title={`Remove “${device.name || "this device"}”?`}
      foot={foot}
      busy={busy}
      onClose={onClose}
      onSubmit={() => void remove()}
      staysOnPress
    >
      <p>
        It stops syncing immediately and is signed out of your account — it would need a new invite
        to come back.
      </p>
      <p>
        What this <em>can’t</em> do: your data is end-to-end encrypted, so the key lives on your
        devices and never on the server. Anything that device already downloaded — including its
        copy of the encryption key — stays on it. Removing it here cannot reach in and erase that.
      </p>
      <Failure text={error} />
    </Dialog>
  );
}
