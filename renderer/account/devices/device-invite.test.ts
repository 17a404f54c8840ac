/*
 * Drives a device invite through its stages against a fake bridge, with fake timers in place of
 * real waiting. Each test begins with a started invite, and the answers of the bridge decide how
 * it goes on. Most checks count the cancel calls, since an invite must be withdrawn once if it
 * ends unused and not at all after the key was sent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeBridge, type FakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { createDeviceInvite, type DeviceInvite } from "./device-invite.ts";

let bridge: FakeBridge;
let invite: DeviceInvite;
let stop: () => void;

beforeEach(() => {
  // The clock starts ten minutes before the invite's expiresAt, so a wait of 10 * 60_000 lands
  // exactly on the expiry, which already counts as expired.
  vi.useFakeTimers({ now: Date.parse("2026-03-02T08:00:00Z") });
  bridge = createFakeBridge([], {
    pairingStart: () => ({
      pairingId: "pairing-1",
      inviteUrl: "velmora://pair#abc",
      expiresAt: "2026-03-02T08:10:00Z",
    }),
    pairingPoll: () => ({ status: "redeemed", deviceName: "Desk" }),
    pairingApprove: () => ({ served: true, chunks: 1, bytes: 300 }),
    pairingCancel: () => {},
  });
  globalThis.assistant = bridge.api;
  invite = createDeviceInvite();
  stop = invite.start();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const state = () => invite.getSnapshot();
const cancels = () => bridge.calls.filter(({ key }) => key === "pairingCancel").length;

test("the key goes out only with the code of the other device, and then nothing is taken back", async () => {
  // Does nothing yet, because approve only acts in the confirm stage, which the first poll after
  // two seconds brings.
  await invite.approve("123456");
  expect(state().stage).toBe("waiting");
  await wait(2_000);
  expect(state().stage).toBe("confirm");
  await invite.approve("123456");
  expect(state()).toMatchObject({ stage: "done", approved: { served: true } });
  stop();
  expect(cancels()).toBe(0);
});

const endings: { name: string; end: () => unknown; error: string | null }[] = [
  { name: "closed before it was used", end: () => stop(), error: null },
  {
    name: "left until it expired",
    end: async () => {
      bridge.answer({ pairingPoll: () => ({ status: "pending" }) });
      await wait(10 * 60_000);
    },
    error: "This invite expired. Start a new one.",
  },
  {
    name: "denied",
    end: async () => {
      await wait(2_000);
      invite.deny();
    },
    error: "You denied this device.",
  },
  {
    name: "not approved, because that failed",
    end: async () => {
      bridge.answer({
        pairingApprove: () => {
          throw new Error("Cannot reach example.org");
        },
      });
      await wait(2_000);
      await invite.approve("123456");
    },
    error: "Cannot reach example.org",
  },
];
for (const { name, end, error } of endings) {
  test(`an invite that was ${name} is taken back, once`, async () => {
    // Lets pairingStart answer first, so that each ending finds an invite to withdraw.
    await wait(0);
    await end();
    expect(state().error).toBe(error);
    // A second stop must add no cancel: the run is already dropped, or the stage is "failed".
    stop();
    await wait(60_000);
    expect(cancels()).toBe(1);
  });
}

test("an invite that comes after its dialog has gone is taken back too", async () => {
  // The invite isn't in the store yet, so stop can't withdraw it. begin does so when the answer
  // arrives.
  stop();
  await wait(0);
  expect(cancels()).toBe(1);
});

test("an invite that lapsed by the server's clock while the code was typed says so", async () => {
  bridge.answer({
    pairingApprove: () => {
      throw new Error("Pairing is expired; only a redeemed pairing can be approved");
    },
  });
  await wait(2_000);
  bridge.answer({ pairingPoll: () => ({ status: "expired" }) });
  await invite.approve("123456");
  expect(state().error).toBe("This invite expired. Start a new one.");
  // An invite that the server calls expired ends without a cancel.
  expect(cancels()).toBe(0);
});
