// Joins an account with a link that another device shows. This outlives the sign-in screen: the
// application opens as soon as the key is here, while the data is still being loaded.

import { errorText } from "../../lib/error-text.ts";
import { latestOnly } from "../../lib/latest-only.ts";
import { createStore } from "../../lib/store.ts";

export interface DeviceLinkState {
  stage: "input" | "redeeming" | "waiting" | "done" | "failed";
  /** The link in the form. After a failure it stays, so that it can be corrected. */
  invite: string;
  deviceName: string;
  error: string | null;
  /** For the user to type on the other device, once the link is taken. */
  code: string;
  /** How many documents came with the first copy. */
  docs: number;
}

const START: DeviceLinkState = {
  stage: "input",
  invite: "",
  deviceName: "",
  error: null,
  code: "",
  docs: 0,
};

export function isJoining({ stage }: DeviceLinkState): boolean {
  return stage === "redeeming" || stage === "waiting";
}

export type DeviceLink = ReturnType<typeof createDeviceLink>;

export function createDeviceLink(onJoined: () => void) {
  const store = createStore(START);
  const set = (part: Partial<DeviceLinkState>) => store.set((state) => ({ ...state, ...part }));
  const joins = latestOnly();

  /** Joins with the link in the form. Only one attempt runs at a time. */
  async function join(): Promise<void> {
    const { invite, deviceName: typed } = store.getSnapshot();
    if (isJoining(store.getSnapshot())) return;
    const isLatest = joins.begin();
    set({ stage: "redeeming", error: null, code: "" });
    try {
      const deviceName = typed.trim() || (await assistant.accountDeviceName());
      const { pairingId, code } = await assistant.pairingRedeem({
        invite: invite.trim(),
        deviceName,
      });
      if (!isLatest()) return;
      set({ stage: "waiting", code });
      const { docs } = await assistant.pairingAwait(pairingId);
      if (!isLatest()) return;
      set({ stage: "done", docs });
      onJoined();
    } catch (error) {
      if (isLatest()) set({ stage: "failed", error: errorText(error) });
    }
  }

  const reset = () => {
    joins.drop();
    store.set(START);
  };

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    fill: set,
    join,
    /** Fills in this computer's name, unless the user has already typed one. */
    async suggestName() {
      const deviceName = await assistant.accountDeviceName().catch(() => "");
      if (!store.getSnapshot().deviceName) set({ deviceName });
    },
    /**
     * Joins with a link that was opened outside the application, unless an attempt is running. It isn't
     * shown: whoever made it could have written another code there.
     */
    open(invite: string) {
      set({ invite });
      void join();
      set({ invite: "" });
    },
    /** Forgets an attempt that has ended, or whose account no longer exists. */
    reset,
    /** Ends an attempt that the user no longer waits for. */
    giveUp() {
      if (isJoining(store.getSnapshot())) reset();
      void assistant.accountGiveUp();
    },
  };
}
