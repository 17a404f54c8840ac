// Two devices with different keys can't read each other's changes. The user lets one of them take
// over the other's key, and what was written there is sent again with that key.

import type { AccountStatus } from "../../shared/account.ts";
import { errorText } from "../lib/error-text.ts";
import { dismissInterrupt, useVisibleInterrupts } from "../lib/interrupts.ts";
import { latestOnly } from "../lib/latest-only.ts";
import { createStore, useStore } from "../lib/store.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { BannerDismiss } from "../parts/InterruptButtons.tsx";
import { AccountBar } from "./AccountBar.tsx";
import { ConfirmationCode } from "./devices/CodeDialog.tsx";
import { useIsOnAccountScreen } from "./full-copy.tsx";
import { useAccountStatus } from "./use-account-status.ts";

/** The request for the other key, with the code to type on the other computer or why it has failed. */
interface Asking {
  /** Names the key that this computer has. */
  instead: string | undefined;
  code?: string;
  error?: string;
}
const asking = createStore<Asking | null>(null);
const asks = latestOnly();

async function askForOtherKey({ keyName: instead }: AccountStatus): Promise<void> {
  const isLatest = asks.begin();
  const show = (state: Asking | null) => isLatest() && asking.set(state);
  try {
    const { code } = await assistant.vaultRequestAsk(true);
    show({ instead, code });
    await assistant.vaultRequestAwait();
    show(null);
  } catch (error) {
    show({ instead, error: errorText(error) });
  }
}

/**
 * Covers everything at once, until the user closes it: a question of the assistant, for example, could
 * name another code.
 */
function OtherKeyCode({ keyName }: { keyName: string | undefined }) {
  const ask = useStore(asking);
  // Once the key is here, only the copy is still on its way.
  if (ask?.instead !== keyName || !ask) return null;
  const { code, error } = ask;
  const close = () => {
    asks.drop();
    asking.set(null);
    if (!error) void assistant.accountGiveUp();
  };
  return (
    <Dialog
      alone
      staysOnPress
      title={error ? "No key has come" : "Go to the other computer"}
      onClose={close}
      foot={<Button onClick={close}>{error ? "Close" : "Cancel"}</Button>}
    >
      {error && <p className="account-bad">{error}</p>}
      {code && (
        <>
          <p>Press “Send the key” there, and type this code:</p>
          <ConfirmationCode code={code} />
        </>
      )}
    </Dialog>
  );
}

interface OtherKeyBannerProps {
  status: AccountStatus;
  /** Hides the message; absent where it always stays. */
  onDismiss?: () => void;
}

export function OtherKeyBanner({ status, onDismiss }: OtherKeyBannerProps) {
  const { keyReplaced } = status;
  const use = useAction();
  return (
    <AccountBar
      tone="warn"
      title="This computer and another one don’t receive each other’s changes"
      error={use.error}
      actions={
        <>
          {keyReplaced && (
            <Button
              small
              disabled={use.busy}
              onClick={() => void use.run(assistant.accountUseThisKey)}
            >
              I no longer have the other computer
            </Button>
          )}
          <Button small look="primary" onClick={() => void askForOtherKey(status)}>
            Take the other computer’s key
          </Button>
          {onDismiss && <BannerDismiss onDismiss={onDismiss} />}
        </>
      }
    >
      <p>
        This account is also in use on another computer, with a different key. Not yours?{" "}
        {keyReplaced ? "Remove it under Account → Devices." : "Sign out."}
      </p>
      <p>
        If it is, take its key, and both have everything you wrote. What this computer has now stays
        in workspaces of its own.{" "}
        {!keyReplaced &&
          "If you share anything, press that button on the other computer instead: you then keep everything that is shared."}
      </p>
    </AccountBar>
  );
}

export function hasOtherKey(status: AccountStatus | null): boolean {
  return status?.otherKeyDevices !== undefined || status?.keyReplaced === true;
}

/** The message above the application. The account screen has its own. */
export function OtherKeyBar() {
  const { status } = useAccountStatus();
  const isOnAccountScreen = useIsOnAccountScreen();
  const notices = status && hasOtherKey(status) ? [status] : [];
  const shown = useVisibleInterrupts("other-key", notices, () => ({
    id: "device",
    label: "Two devices have different keys",
  }));
  return (
    <>
      {!isOnAccountScreen &&
        shown.map((status) => (
          <OtherKeyBanner
            key="device"
            status={status}
            onDismiss={() => dismissInterrupt("other-key", "device")}
          />
        ))}
      <OtherKeyCode keyName={status?.keyName} />
    </>
  );
}
