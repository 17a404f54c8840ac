// Decides what stands between the user and the application: a sign-in, or the account's
// key. A key is made here only after the server has said that there is none elsewhere,
// and never on the word of an answer that belongs to an earlier question.

import type { AccountStatus } from "../../../shared/account.ts";
import { onBridgeEvent } from "../../lib/bridge.ts";
import { isCancellation } from "../../lib/error-text.ts";
import { latestOnly } from "../../lib/latest-only.ts";
import { createStore, type Store } from "../../lib/store.ts";
import { createDeviceLink, type DeviceLink } from "../devices/device-link.ts";
import { signInFailure, type SignInFailure } from "../failures.ts";

/** Where the account's key is. */
export type VaultProbe =
  | { state: "probing" }
  /** On another device: it has to be asked for. */
  | { state: "has-data" }
  /** Nowhere: a new one is being made. */
  | { state: "empty" }
  /** The host could not find out, and nothing was decided. */
  | { state: "unknown"; message: string };

/** This device's request for the key. */
export type VaultAsk =
  { state: "idle" } | { state: "asking" } | { state: "unanswered"; message: string };

/** What the user asked for beyond the default road. */
export type GateIntent = "idle" | "pairing";

export type GateStep = "checking" | "sign-in" | "pairing" | "vault" | "done";

export interface GateState {
  /** Null before the first answer, and after a failed read. */
  status: AccountStatus | null;
  intent: GateIntent;
  /** Came while this device had no use for it; the next sign-out may have. */
  strayLink: string | null;
  probe: VaultProbe;
  ask: VaultAsk;
  /** One of the three account actions is running. */
  busy: boolean;
  failure: SignInFailure | null;
  googleAvailable: boolean;
  /** The address last seen signed in during this run. */
  knownEmail: string | null;
}

export interface AccountGate extends Pick<Store<GateState>, "getSnapshot" | "subscribe"> {
  /** This device's way in by another device's link. */
  readonly link: DeviceLink;
  /** Reads the account and follows its changes; gives the way to stop. */
  start(): () => void;
  /** Finds out where the key is, and takes, makes or asks for it. */
  settle(): Promise<void>;
  askForKey(): Promise<void>;
  signIn(): Promise<void>;
  /** Leaves at once, so that the user can sign in anew. */
  signOut(): Promise<void>;
  startFresh(): Promise<void>;
  /** A backup brought the key, and its data. */
  restored: () => void;
  choosePairing: () => void;
  goBack: () => void;
  forgetLink: () => void;
}

export function gateStep(status: AccountStatus | null, intent: GateIntent): GateStep {
  if (!status) return "checking";
  if (status.signedIn && status.vaultReady) return "done";
  if (intent === "pairing") return "pairing";
  return status.signedIn ? "vault" : "sign-in";
}

export function createAccountGate(known: AccountStatus | null = null): AccountGate {
  const store = createStore<GateState>({
    status: known,
    intent: "idle",
    strayLink: null,
    probe: { state: "probing" },
    ask: { state: "idle" },
    busy: false,
    failure: null,
    googleAvailable: false,
    knownEmail: known?.email ?? null,
  });
  const set = (part: Partial<GateState>) => store.set((state) => ({ ...state, ...part }));
  const reads = latestOnly();
  const settles = latestOnly();
  const asks = latestOnly();
  /** The device id of the sign-in that still lacks its key; each sign-in has a new one. */
  let keyless: string | null = null;
  const link = createDeviceLink(() => void read());

  async function read(): Promise<void> {
    const isLatest = reads.begin();
    const status = await assistant.accountStatus().catch(() => null);
    if (!isLatest()) return;
    const { status: previous, knownEmail } = store.getSnapshot();
    set({ status, knownEmail: status?.forgotten ? null : (status?.email ?? knownEmail) });
    followIntent(previous, status);

    const before = keyless;
    keyless = status?.signedIn && !status.vaultReady ? status.deviceId : null;
    if (keyless === before) return;
    settles.drop();
    asks.drop();
    set({ probe: { state: "probing" }, ask: { state: "idle" } });
    // Not awaited: it may wait for another device, and no button should wait with it.
    if (keyless) void settle();
  }

  /** Whoever is in has no more use for the link that let them in, nor after the next sign-out. */
  function followIntent(previous: AccountStatus | null, status: AccountStatus | null): void {
    if (!status) return;
    const isIn = gateStep(status, "idle") === "done";
    const wasIn = previous && gateStep(previous, "idle") === "done";
    if (isIn) set({ intent: "idle" });
    else if (wasIn) link.reset();
    spendPairLink();
  }

  function spendPairLink(): void {
    const { status, strayLink } = store.getSnapshot();
    const step = gateStep(status, "idle");
    if (!strayLink || step === "checking" || step === "done") return;
    set({ intent: "pairing", strayLink: null });
    link.open(strayLink);
  }

  async function takePairLink(): Promise<void> {
    const taken = await assistant.pairingPendingLink().catch(() => null);
    if (!taken) return;
    set({ strayLink: taken });
    spendPairLink();
  }

  async function settle(): Promise<void> {
    const isLatest = settles.begin();
    set({ probe: { state: "probing" }, failure: null });
    const isAdopted = await assistant.accountAdoptKeptKey().catch(() => false);
    if (!isLatest()) return;
    if (isAdopted) return read();
    try {
      const isElsewhere = await assistant.accountHasVaultElsewhere();
      if (!isLatest()) return;
      if (isElsewhere) {
        set({ probe: { state: "has-data" } });
        return await askForKey();
      }
      set({ probe: { state: "empty" } });
      await assistant.accountSetupVault();
      await read();
    } catch (error) {
      if (isLatest()) set({ probe: { state: "unknown", message: signInFailure(error).message } });
    }
  }

  async function askForKey(): Promise<void> {
    const isLatest = asks.begin();
    set({ failure: null });
    try {
      await assistant.vaultRequestAsk();
      if (!isLatest()) return;
      set({ ask: { state: "asking" } });
      await assistant.vaultRequestAwait();
      if (!isLatest()) return;
      set({ ask: { state: "idle" } });
      await read();
    } catch (error) {
      if (isLatest()) set({ ask: { state: "unanswered", message: signInFailure(error).message } });
    }
  }

  async function act(work: () => Promise<unknown>): Promise<void> {
    set({ busy: true, failure: null });
    try {
      await work();
      await read();
    } catch (error) {
      if (!isCancellation(error)) set({ failure: signInFailure(error) });
    } finally {
      set({ busy: false });
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    link,
    start() {
      const unsubscribe = onBridgeEvent(["account-changed", "pair-link"], ({ type }) => {
        void (type === "pair-link" ? takePairLink() : read());
      });
      void read();
      void takePairLink();
      assistant.accountGoogleAvailable().then(
        (googleAvailable) => set({ googleAvailable }),
        // Without an answer there is no button to offer.
        () => {},
      );
      return () => {
        unsubscribe();
        for (const work of [reads, settles, asks]) work.drop();
        keyless = null;
      };
    },
    settle,
    askForKey,
    signIn: () =>
      act(async () => {
        const deviceName = await assistant.accountDeviceName();
        await assistant.accountSignInWithGoogle({ deviceName });
      }),
    signOut: () => act(() => assistant.accountSignOut({ force: true })),
    startFresh: () => act(() => assistant.accountSetupVault()),
    restored: () => void read(),
    choosePairing: () => set({ intent: "pairing", failure: null }),
    goBack: () => set({ intent: "idle", failure: null }),
    forgetLink: () => set({ strayLink: null }),
  };
}
