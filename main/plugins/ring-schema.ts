// What timers and alarms have in common: the sound, and who hears it.

export const ringProps = {
  sound: {
    type: "string",
    description:
      "The tone it rings with, an id from the chime catalogue; absent uses each device's last-used tone",
  },
  ringFor: {
    type: "array",
    items: { type: "string" },
    description:
      "Account ids that hear sound; everyone else gets a notification only. A `ringFor:<accountId>` boolean beside it is that person's own choice and overrides the list for them",
  },
};

export const silentProp = {
  type: "boolean",
  description: "Only a notification",
};

export interface RingPluginOptions {
  /** Asked at every call. Without an account, new timers and alarms ring for everyone. */
  currentAccount?: () => string | null;
  now?: () => number;
}
