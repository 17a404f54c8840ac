// Decides what the user sees before the application: the sign-in, or the search for the account's
// key. A new key is created only if the user says so: the server could hide that another computer has one.
// This one would then show no code, and the server could show one of its own instead.

import type { AccountStatus } from "../../../shared/account.ts";
import { onBridgeEvent } from "../../lib/bridge.ts";
import { isCancellation } from "../../lib/error-text.ts";
import { latestOnly } from "../../lib/latest-only.ts";
import { createStore } from "../../lib/store.ts";
import { closeTour } from "../../lib/tour.ts";
import { createDeviceLink, isJoining } from "../devices/device-link.ts";
import { signInFailure, type SignInFailure } from "../failures.ts";

/** Where the account's key is. */
export type VaultProbe =
  | { state: "probing" }
  /** Another device has the key, so it has to be asked. */
  | { state: "has-data" }
  /** The server knows no other device with a key, and the user is asked whether there is one. */
  | { state: "empty" }
  /** The host couldn't find out, so nothing was decided. */
  | { state: "unknown"; message: string };

/** The state of this device's request for the key. */
export type VaultAsk =
  | { state: "idle" }
  /** The code is for the user to type on another device. */
  | { state: "asking"; code: string }
  | { state: "unanswered"; message: string };

/** "pairing" if the user has chosen to be added by another device. */
export type GateIntent = "idle" | "pairing";

export type GateStep = "checking" | "sign-in" | "pairing" | "vault" | "done";

export interface GateState {
  /** Null before the first answer, and if the status couldn't be read. */
  status: AccountStatus | null;
  intent: GateIntent;
  /** A link that arrived when it wasn't needed. It may be useful after the next sign-out. */
  strayLink: string | null;
  probe: VaultProbe;
  ask: VaultAsk;
  /** Signing in, signing out or starting fresh is in progress. */
  busy: boolean;
  failure: SignInFailure | null;
  googleAvailable: boolean;
  /** The account server believes every address, so the window asks for it. */
  asksAddress: boolean;
  /** The address that was last signed in since the start. */
  knownEmail: string | null;
}

export function gateStep(status: AccountStatus | null, intent: GateIntent): GateStep {
  if (!status) return "checking";
  if (status.signedIn && status.vaultReady) return "done";
  if (intent === "pairing") return "pairing";
  return status.signedIn ? "vault" : "sign-in";
}

export type AccountGate = ReturnType<typeof createAccountGate>;

export function createAccountGate(known: AccountStatus | null = null) {
  const store = createStore<GateState>({
    status: known,
    intent: "idle",
    strayLink: null,
    probe: { state: "probing" },
    ask: { state: "idle" },
    busy: false,
    failure: null,
    googleAvailable: false,
    asksAddress: false,
    knownEmail: known?.email ?? null,
  });
  const set = (part: Partial<GateState>) => store.set((state) => ({ ...state, ...part }));
  const reads = latestOnly();
  const searches = latestOnly();
  const asks = latestOnly();
  /** The device id of the present sign-in while it has no key. It is a new one for each sign-in. */
  let keyless: string | null = null;
  /** The attempt to join with another device's link. */
  const link = createDeviceLink(() => void read());

  async function read(): Promise<void> {
    const isLatest = reads.begin();
    const status = await assistant.accountStatus().catch(() => null);
    if (!isLatest()) return;
    const { status: previous, knownEmail } = store.getSnapshot();
    set({ status, knownEmail: status?.forgotten ? null : (status?.email ?? knownEmail) });
    // Nothing that this page remembers may get to the next person.
    if (status?.forgotten && previous && !previous.forgotten) location.reload();
    updatePairing(previous, status);

    const before = keyless;
    keyless = status?.signedIn && !status.vaultReady ? status.deviceId : null;
    if (keyless === before) return;
    searches.drop();
    asks.drop();
    set({ probe: { state: "probing" }, ask: { state: "idle" } });
    // Not awaited: it may wait for another device, and the buttons would stay disabled.
    if (keyless) void findKey();
  }

  /** Signed in, the user no longer wants to be added. After a sign-out, the old link is dropped. */
  function updatePairing(previous: AccountStatus | null, status: AccountStatus | null): void {
    if (!status) return;
    const isIn = gateStep(status, "idle") === "done";
    const wasIn = previous && gateStep(previous, "idle") === "done";
    if (isIn) set({ intent: "idle" });
    else if (wasIn) link.reset();
    // Whoever has used the program on another device doesn't need its tips here.
    const hasData = store.getSnapshot().probe.state === "has-data" || isJoining(link.getSnapshot());
    if (isIn && !wasIn && hasData) closeTour();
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
    const pending = await assistant.pairingPendingLink().catch(() => null);
    if (!pending) return;
    set({ strayLink: pending });
    spendPairLink();
  }

  /** Finds out where the key is, and then adopts it, creates it or asks another device for it. */
  async function findKey(): Promise<void> {
    const isLatest = searches.begin();
    set({ probe: { state: "probing" }, failure: null });
    const isAdopted = await assistant.accountAdoptKeptKey().catch(() => false);
    if (!isLatest()) return;
    if (isAdopted) return read();
    try {
      // A key that can't be read just now isn't replaced without the user's word.
      const isClosed = store.getSnapshot().status?.keyClosed === true;
      const isElsewhere = isClosed || (await assistant.accountHasVaultElsewhere());
      if (!isLatest()) return;
      if (isElsewhere) return await askForKey();
      set({ probe: { state: "empty" } });
    } catch (error) {
      if (isLatest()) set({ probe: { state: "unknown", message: signInFailure(error).message } });
    }
  }

  async function askForKey(): Promise<void> {
    const isLatest = asks.begin();
    const show = (ask: VaultAsk) => isLatest() && set({ probe: { state: "has-data" }, ask });
    set({ failure: null });
    try {
      const { code } = await assistant.vaultRequestAsk();
      show({ state: "asking", code });
      await assistant.vaultRequestAwait();
      if (!isLatest()) return;
      set({ ask: { state: "idle" } });
      await read();
    } catch (error) {
      show({ state: "unanswered", message: signInFailure(error).message });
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
    /** Reads the account's status and follows its changes. Returns the function that stops this. */
    start() {
      const unsubscribe = onBridgeEvent(["account-changed", "pair-link"], ({ type }) => {
        void (type === "pair-link" ? takePairLink() : read());
      });
      void read();
      void takePairLink();
      Promise.all([assistant.accountGoogleAvailable(), assistant.accountAsksAddress()]).then(
        ([googleAvailable, asksAddress]) => set({ googleAvailable, asksAddress }),
        // If the host doesn't answer, the Google button isn't shown.
        () => {},
      );
      return () => {
        unsubscribe();
        for (const work of [reads, searches, asks]) work.drop();
        keyless = null;
      };
    },
    findKey,
    askForKey,
    signIn: (email?: string) =>
      act(async () => {
        const deviceName = await assistant.accountDeviceName();
        await assistant.accountSignInWithGoogle({ deviceName, ...(email && { email }) });
      }),
    /** Signs out at once, so that the user can sign in again. */
    signOut: () => act(() => assistant.accountSignOut({ force: true })),
    deleteNotesHere: () => act(() => assistant.accountDeleteNotesHere()),
    startFresh: () => act(() => assistant.accountSetupVault()),
    /** Call this after a backup has restored the key and its data. */
    restored: () => void read(),
    choosePairing: () => set({ intent: "pairing", failure: null }),
    goBack: () => {
      link.giveUp();
      set({ intent: "idle", failure: null });
    },
    forgetLink: () => set({ strayLink: null }),
  };
}
