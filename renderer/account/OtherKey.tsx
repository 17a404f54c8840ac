// Two devices with different keys skip each other's changes. A key is taken from another device
// only by one that has none, so one of the two has to sign out and join again.

import { dismissInterrupt, useVisibleInterrupts } from "../lib/interrupts.ts";
import { BannerDismiss } from "../parts/InterruptButtons.tsx";
import { AccountBar } from "./AccountBar.tsx";
import { quotedNames } from "./account-texts.ts";
import { useIsOnAccountScreen } from "./full-copy.tsx";
import { useAccountStatus } from "./use-account-status.ts";

interface OtherKeyBannerProps {
  /** Names of the devices with another key. */
  devices: string[];
  /** Puts it aside; absent where it stays. */
  onDismiss?: () => void;
}

export function OtherKeyBanner({ devices, onDismiss }: OtherKeyBannerProps) {
  return (
    <AccountBar
      tone="warn"
      title={`This computer and ${quotedNames(devices, "and")} don’t receive each other’s changes`}
      actions={onDismiss && <BannerDismiss onDismiss={onDismiss} />}
    >
      <p>
        They have different keys. On the one you set up last, choose “Sign out and forget key” on
        the Account screen, sign in again, and press “Send the key” on the other: nothing is lost,
        and both then have everything.
      </p>
    </AccountBar>
  );
}

/** Above the application, unless the account screen says the same. */
export function OtherKeyBar() {
  const devices = useAccountStatus().status?.otherKeyDevices ?? [];
  const isOnAccountScreen = useIsOnAccountScreen();
  const notices = devices.length > 0 ? [devices] : [];
  const shown = useVisibleInterrupts("other-key", notices, () => ({
    id: "device",
    label: "Two devices have different keys",
  }));
  if (shown.length === 0 || isOnAccountScreen) return null;
  return (
    <OtherKeyBanner devices={devices} onDismiss={() => dismissInterrupt("other-key", "device")} />
  );
}
