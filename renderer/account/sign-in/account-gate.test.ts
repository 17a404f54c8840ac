/*
 * Runs the gate against a fake bridge and checks which step it reaches and which host calls it
 * makes. The tests change `account`, from which the status answers are computed, then push an
 * event or call the gate, and wait for its store to follow. The bridge has to be the global
 * `assistant` before the gate is used, and a test's own answers have to be in place before
 * start(), which reads the status at once. Promises that a test settles by hand, or that never
 * settle, bring about the late and overlapping answers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeBridge, type FakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { createAccountGate, gateStep, type AccountGate } from "./account-gate.ts";

let bridge: FakeBridge;
let gate: AccountGate;
let stop: () => void;
let account: { deviceId: string | null; vaultReady: boolean };

beforeEach(async () => {
  bridge = createFakeBridge();
  // Read before the answers are replaced, so that the status below keeps the bridge's other fields
  // and overrides only those that the tests steer.
  const known = await bridge.api.accountStatus();
  account = { deviceId: null, vaultReady: false };
  bridge.answer({
    // Computed at each call, so a test has to change `account` first and push "account-changed"
    // after. signedIn and email follow from deviceId: null gives signed out and a null email.
    accountStatus: () => ({
      ...known,
      ...account,
      signedIn: account.deviceId !== null,
      email: account.deviceId && "ada@home.example",
    }),
    accountGoogleAvailable: () => true,
    accountDeviceName: () => "Ada's laptop",
    // With this answer and the next, a search finds neither a kept key nor one elsewhere, and ends
    // in "empty".
    accountAdoptKeptKey: () => false,
    accountHasVaultElsewhere: () => false,
    // The assignment makes the read that follows in act() see a ready key; `void` keeps its value
    // out of the answer.
    accountSetupVault: () => void (account.vaultReady = true),
    accountSignInWithGoogle: () => {
      account = { deviceId: "device-1", vaultReady: false };
      return { accountId: "account-1" };
    },
  });
  globalThis.assistant = bridge.api;
  gate = createAccountGate();
});
// Each test has to call start(), itself or through openLink, or this would call the stop function
// of the test before.
afterEach(() => stop());

const start = () => (stop = gate.start());
const state = () => gate.getSnapshot();
/**
 * The step isn't stored in the gate, so it is worked out from status and intent at each poll, for
 * up to 60 seconds.
 */
const reaches = (step: string) =>
  vi.waitFor(() => expect(gateStep(state().status, state().intent)).toBe(step), 60_000);
const made = (key: string) => bridge.calls.filter((call) => call.key === key);

/** An answer that the test gives when it wants to. */
function later<Value>() {
  // The `!` holds because a promise runs its executor at once, so both functions are set before
  // later() returns.
  let answer!: (value: Value) => void;
  let fail!: (error: Error) => void;
  const promise = new Promise<Value>((yes, no) => ([answer, fail] = [yes, no]));
  return { promise, answer, fail };
}

test("a first sign-in ends in the application, with one new key", async () => {
  start();
  await reaches("sign-in");
  await gate.signIn();
  await vi.waitFor(() => expect(state().probe.state).toBe("empty"), 60_000);
  // The search is over and has found no key, yet none may be made before startFresh().
  expect(made("accountSetupVault")).toEqual([]);
  await gate.startFresh();
  await reaches("done");
  expect(made("accountSignInWithGoogle")[0]!.args).toEqual([{ deviceName: "Ada's laptop" }]);
  expect(made("accountSetupVault")).toHaveLength(1);

  account = { deviceId: null, vaultReady: false };
  bridge.push({ type: "account-changed" });
  await reaches("sign-in");
  // The signed-out status has a null email, so read() keeps the address that it knew.
  expect(state().knownEmail).toBe("ada@home.example");
});

test("a kept key spares every question", async () => {
  account.deviceId = "device-1";
  // The assignment is also the answer: it makes the key ready and returns true, so findKey reads
  // the status and returns before it asks the server.
  bridge.answer({ accountAdoptKeptKey: () => (account.vaultReady = true) });
  start();
  await reaches("done");
  expect(made("accountHasVaultElsewhere")).toEqual([]);
});

test("no answer is never read as a no: nothing is made until one comes", async () => {
  account.deviceId = "device-1";
  const ask = vi.fn((): boolean => {
    throw new Error("Cannot reach 127.0.0.1:8787: ECONNREFUSED");
  });
  bridge.answer({ accountHasVaultElsewhere: ask });
  start();
  await vi.waitFor(
    () =>
      expect(state().probe).toEqual({
        state: "unknown",
        message: "Cannot reach 127.0.0.1:8787: ECONNREFUSED",
      }),
    60_000,
  );
  expect(made("accountSetupVault")).toEqual([]);
  // The same question now gets a real no, and only this takes the probe from "unknown" to "empty".
  ask.mockImplementation(() => false);
  await gate.findKey();
  expect(state().probe.state).toBe("empty");
});

// The search for device-1 hangs on `first`. The change to device-2 drops it and starts a second
// search, which takes the answer true and goes on to ask for the key. The late false would have
// led to "empty" if findKey didn't check that it is still the latest search.
test("an answer about the account before does not make a key for the next", async () => {
  account.deviceId = "device-1";
  const first = later<boolean>();
  const answers = [first.promise, Promise.resolve(true)];
  bridge.answer({
    accountHasVaultElsewhere: () => answers.shift()!,
    vaultRequestAsk: () => ({ requestId: "r", code: "123456" }),
    vaultRequestAwait: () => new Promise(() => {}),
  });
  start();
  await vi.waitFor(() => expect(made("accountHasVaultElsewhere")).toHaveLength(1), 60_000);
  account.deviceId = "device-2";
  bridge.push({ type: "account-changed" });
  await vi.waitFor(() => expect(state().ask.state).toBe("asking"), 60_000);
  first.answer(false);
  // No change is expected, so there is nothing to wait for: the pause lets the late answer run
  // through before the checks.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(made("accountSetupVault")).toEqual([]);
  expect(state().probe.state).toBe("has-data");
});

test("a key elsewhere is asked for at once, and an old request's end changes nothing", async () => {
  account.deviceId = "device-1";
  const waits = [later<void>(), later<void>()];
  // A copy to take promises from, so that waits[0] and waits[1] keep their places.
  const pending = [...waits];
  bridge.answer({
    accountHasVaultElsewhere: () => true,
    vaultRequestAsk: () => ({ requestId: "r", code: "123456" }),
    vaultRequestAwait: () => pending.shift()!.promise,
  });
  start();
  await vi.waitFor(() => expect(made("vaultRequestAwait")).toHaveLength(1), 60_000);
  // Not awaited, since it ends only when waits[1] is settled further down.
  void gate.askForKey();
  await vi.waitFor(() => expect(made("vaultRequestAwait")).toHaveLength(2), 60_000);

  waits[0]!.fail(new Error("The request expired before your other device answered"));
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(state().ask.state).toBe("asking");
  // Has to precede the answer, because askForKey reads the status as soon as the wait ends.
  account.vaultReady = true;
  waits[1]!.answer();
  await reaches("done");
});

// The request for the key never settles here. If read() awaited findKey, signIn() wouldn't return
// and busy would stay true.
test("a sign-in is over once the account is known: no button waits for the other device", async () => {
  bridge.answer({
    accountHasVaultElsewhere: () => true,
    vaultRequestAsk: () => ({ requestId: "r", code: "123456" }),
    vaultRequestAwait: () => new Promise(() => {}),
  });
  start();
  await reaches("sign-in");
  await gate.signIn();
  await vi.waitFor(() => expect(state().ask.state).toBe("asking"), 60_000);
  expect(state().busy).toBe(false);
});

const OFFLINE = /^You're offline\./;
/**
 * `shown` is null where the error counts as a cancellation, which leaves failure null. Otherwise
 * it matches the message: the third error is shown as it is, the last two become the offline
 * sentence.
 */
const failures: { error: string; shown: string | RegExp | null }[] = [
  { error: "Google sign-in was cancelled.", shown: null },
  { error: "Nothing was changed.", shown: null },
  { error: "This address is not welcome.", shown: /^This address is not welcome\.$/ },
  { error: "a.example did not answer within 20s — blocked from this network.", shown: OFFLINE },
  { error: "Request Timeout", shown: OFFLINE },
];
for (const { error, shown } of failures) {
  test(`a sign-in that fails with "${error}" shows ${shown ? "a sentence" : "nothing"}`, async () => {
    bridge.answer({
      accountSignInWithGoogle: () => {
        throw new Error(error);
      },
    });
    start();
    await gate.signIn();
    expect(state().busy).toBe(false);
    if (shown) expect(state().failure?.message).toMatch(shown);
    else expect(state().failure).toBeNull();
  });
}

/** Starts with a link that was opened from outside. Returns the copy for which the join waits. */
async function openLink() {
  const copy = later<{ accountId: string; deviceId: string; docs: number; upToSeq: number }>();
  // Handed out once, then null, so a second request for a pending link finds nothing.
  const links = ["velmora://pair#abc"];
  bridge.answer({
    pairingPendingLink: () => links.shift() ?? null,
    pairingRedeem: () => ({ pairingId: "pairing-1", code: "123456" }),
    pairingAwait: () => copy.promise,
  });
  start();
  await reaches("pairing");
  await vi.waitFor(() => expect(gate.link.getSnapshot().stage).toBe("waiting"), 60_000);
  return copy;
}

test("a link opened from outside joins at once, and is spent whatever becomes of the copy", async () => {
  const copy = await openLink();
  // The key is ready while the copy is still on its way, and that is enough for "done". The join
  // is still running at that moment, which is why the tour is closed.
  account = { deviceId: "device-1", vaultReady: true };
  bridge.push({ type: "account-changed" });
  await reaches("done");
  expect(localStorage.getItem("assistant-tour-seen")).toBe("1");
  copy.fail(new Error("The copy did not arrive"));
  await vi.waitFor(() => expect(gate.link.getSnapshot().stage).toBe("failed"), 60_000);

  // Going from "done" to signed out resets the link, so the failed join leaves no trace and the
  // invite isn't redeemed again.
  account = { deviceId: null, vaultReady: false };
  bridge.push({ type: "account-changed" });
  await reaches("sign-in");
  expect(gate.link.getSnapshot()).toMatchObject({ stage: "input", invite: "", error: null });
  expect(made("pairingRedeem")).toHaveLength(1);
});

test("whoever goes back waits for no other device any more", async () => {
  await openLink();
  gate.goBack();
  expect(made("accountGiveUp")).toHaveLength(1);
  expect(gate.link.getSnapshot().stage).toBe("input");
});

test("a link that arrives while signed in waits for the next sign-out", async () => {
  account = { deviceId: "device-1", vaultReady: true };
  // Empty at first, so that the request for a link in start() finds none.
  const links: string[] = [];
  bridge.answer({
    pairingPendingLink: () => links.shift() ?? null,
    pairingRedeem: () => {
      throw new Error("This invite has expired");
    },
  });
  start();
  await reaches("done");
  // Has to be in the list before the event: the gate ignores the event's url and asks the host for
  // the link.
  links.push("velmora://pair#abc");
  bridge.push({ type: "pair-link", url: "velmora://pair#abc" });
  await vi.waitFor(() => expect(state().strayLink).toBe("velmora://pair#abc"), 60_000);
  expect(made("pairingRedeem")).toEqual([]);

  account = { deviceId: null, vaultReady: false };
  bridge.push({ type: "account-changed" });
  await reaches("pairing");
  // The error comes from pairingRedeem, so it proves that the kept link was tried after the
  // sign-out.
  await vi.waitFor(
    () => expect(gate.link.getSnapshot().error).toBe("This invite has expired"),
    60_000,
  );
  gate.goBack();
  await reaches("sign-in");
});
