// Adds a new device to the account, from this one. An invite is withdrawn when the dialog closes,
// so that a forgotten link doesn't open the account later.

import type { DeviceApproval, PairingInvite, PairingPollState } from "../../../shared/account.ts";
import { errorText, isCancellation } from "../../lib/error-text.ts";
import { latestOnly } from "../../lib/latest-only.ts";
import { createStore } from "../../lib/store.ts";
import { isExpired } from "./pairing-texts.ts";

const POLL_MS = 2_000;
const CLOCK_MS = 1_000;
const EXPIRED = "This invite expired. Start a new one.";
/** Messages for an invite that can't be used any more, by the server's status. */
const ENDINGS: Readonly<Record<string, string>> = {
  expired: EXPIRED,
  cancelled: "This pairing was cancelled.",
};

export interface DeviceInviteState {
  stage: "starting" | "waiting" | "confirm" | "approving" | "done" | "failed";
  invite: PairingInvite | null;
  /** The device that has used the invite, as far as it is known. */
  device: PairingPollState | null;
  approved: DeviceApproval | null;
  error: string | null;
  nowMs: number;
}

const START: DeviceInviteState = {
  stage: "starting",
  invite: null,
  device: null,
  approved: null,
  error: null,
  nowMs: 0,
};

export type DeviceInvite = ReturnType<typeof createDeviceInvite>;

export function createDeviceInvite() {
  const store = createStore(START);
  const set = (part: Partial<DeviceInviteState>) => store.set((state) => ({ ...state, ...part }));
  const runs = latestOnly();
  let pollTimer: ReturnType<typeof setTimeout> | undefined;
  let clock: ReturnType<typeof setInterval> | undefined;

  const stopTimers = () => {
    clearTimeout(pollTimer);
    clearInterval(clock);
  };
  const takeBack = (invite: PairingInvite | null) => {
    // If the server can't be reached, the invite expires by itself.
    if (invite) assistant.pairingCancel(invite.pairingId).catch(() => {});
  };
  const end = (error: string) => {
    stopTimers();
    set({ stage: "failed", error });
  };
  const fail = (error: string) => {
    end(error);
    takeBack(store.getSnapshot().invite);
  };

  async function begin(isOpen: () => boolean): Promise<void> {
    try {
      const invite = await assistant.pairingStart();
      if (!isOpen()) return takeBack(invite);
      set({ stage: "waiting", invite, nowMs: Date.now() });
      clock = setInterval(() => {
        set({ nowMs: Date.now() });
        if (isExpired(invite.expiresAt, Date.now())) fail(EXPIRED);
      }, CLOCK_MS);
      pollLater(invite, isOpen);
    } catch (error) {
      if (isOpen()) fail(errorText(error));
    }
  }

  function pollLater(invite: PairingInvite, isOpen: () => boolean): void {
    const isWaiting = () => isOpen() && store.getSnapshot().stage === "waiting";
    const poll = async () => {
      try {
        const device = await assistant.pairingPoll(invite.pairingId);
        if (!isWaiting()) return;
        set({ device });
        const ending = ENDINGS[device.status];
        // This doesn't withdraw the invite: the other device would be told that it was refused.
        if (ending) end(ending);
        else if (device.status === "redeemed") set({ stage: "confirm" });
        else pollLater(invite, isOpen);
      } catch (error) {
        if (isWaiting()) fail(errorText(error));
      }
    };
    pollTimer = setTimeout(() => void poll(), POLL_MS);
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    /** Creates the invite and follows its state. Returns the function that stops this. */
    start() {
      const isOpen = runs.begin();
      store.set(START);
      void begin(isOpen);
      return () => {
        if (!isOpen()) return;
        runs.drop();
        stopTimers();
        const { stage, invite } = store.getSnapshot();
        if (["waiting", "confirm", "approving"].includes(stage)) takeBack(invite);
      };
    },
    /** While the key is being sent, the dialog stays: it may be too late, and the user must hear so. */
    cancel: () => takeBack(store.getSnapshot().invite),
    /** Sends the key, sealed with the code that the new device shows. */
    async approve(code: string) {
      const { stage, invite } = store.getSnapshot();
      if (stage !== "confirm" || !invite) return;
      stopTimers();
      set({ stage: "approving", error: null });
      try {
        set({ approved: await assistant.pairingApprove(invite.pairingId, code), stage: "done" });
      } catch (error) {
        const text = errorText(error);
        // The invite may have expired meanwhile. The server's clock decides that.
        const [, status = ""] = /^Pairing is (\w+);/.exec(text) ?? [];
        const ending = ENDINGS[status];
        if (ending) end(ending);
        else fail(isCancellation(error) ? "This device was not added." : text);
      }
    },
    deny: () => {
      if (store.getSnapshot().stage === "confirm") fail("You denied this device.");
    },
  };
}
