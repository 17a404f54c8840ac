// Decides what stands between the user and the application: a sign-in, or the account's
// key. A key is made here only after the server has said that there is none elsewhere,
// and never on the word of an answer that belongs to an earlier question.

import type { AccountStatus, VaultKeyRequestHandle } from "../../shared/account.ts";
import { onBridgeEvent } from "../lib/bridge.ts";
import { latestOnly } from "../lib/latest-only.ts";
import { createStore, type Store } from "../lib/store.ts";
import { isConsentCancellation, signInFailure, type SignInFailure } from "./failures.ts";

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
  | { state: "idle" }
  | { state: "asking"; request: VaultKeyRequestHandle }
  | { state: "unanswered"; message: string };

export type GateStep = "checking" | "sign-in" | "vault" | "done";

export interface GateState {
  /** Null before the first answer, and after a failed read. */
  status: AccountStatus | null;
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
  /** Reads the account and follows its changes; gives the way to stop. */
  start(): () => void;
  /** Finds out where the key is, and takes, makes or asks for it. */
  settle(): Promise<void>;
  askForKey(): Promise<void>;
  signIn(): Promise<void>;
  /** Leaves at once, so that the user can sign in anew. */
  signOut(): Promise<void>;
  startFresh(): Promise<void>;
}

export function gateStep(status: AccountStatus | null): GateStep {
  if (!status) return "checking";
  if (!status.signedIn) return "sign-in";
  return status.vaultReady ? "done" : "vault";
}

export function createAccountGate(known: AccountStatus | null = null): AccountGate {
  const store = createStore<GateState>({
    status: known,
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

  async function read(): Promise<void> {
    const isLatest = reads.begin();
    const status = await assistant.accountStatus().catch(() => null);
    if (!isLatest()) return;
    set({ status, knownEmail: status?.email ?? store.getSnapshot().knownEmail });

    const before = keyless;
    keyless = gateStep(status) === "vault" ? (status?.deviceId ?? null) : null;
    if (keyless === before) return;
    settles.drop();
    asks.drop();
    set({ probe: { state: "probing" }, ask: { state: "idle" } });
    // Not awaited: it may wait for another device, and no button should wait with it.
    if (keyless) void settle();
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
      const request = await assistant.vaultRequestAsk();
      if (!isLatest()) return;
      set({ ask: { state: "asking", request } });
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
      if (!isConsentCancellation(error)) set({ failure: signInFailure(error) });
    } finally {
      set({ busy: false });
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    start() {
      const unsubscribe = onBridgeEvent(["account-changed"], () => void read());
      void read();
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
  };
}
