// What timers and alarms have in common: the sound, and who hears it.

import { flagProp, listProp, textProp } from "../tools/value-schemas.ts";

export const ringProps = {
  sound: textProp(
    "The tone it rings with, an id from the chime catalogue; absent uses each device's last-used tone",
  ),
  ringFor: listProp(
    textProp(),
    "Account ids that hear sound; everyone else gets a notification only. A `ringFor:<accountId>` boolean beside it is that person's own choice and overrides the list for them",
  ),
};

export const silentProp = flagProp("Only a notification");

export interface RingPluginOptions {
  /** Asked at every call. Without an account, new timers and alarms ring for everyone. */
  currentAccount?: () => string | null;
  now?: () => number;
}
