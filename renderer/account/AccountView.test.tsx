/*
 * Drives the account screens through a fake bridge and checks both what the page says and which
 * bridge calls went out. accountBridge supplies a complete set of answers, and a test replaces
 * single ones with bridge.answer before it mounts the page. Where the state between a request and
 * its answer matters, a promise from held keeps the call open until the test settles it. Counting
 * the calls with made shows that a click which only opens a question has not yet done anything.
 */
import { expect, test } from "vitest";
import type { AccountStatus, DeviceInfo, RelayRequest } from "../../shared/account.ts";
import { createFakeBridge, type FakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { AccountView } from "./AccountView.tsx";
import { DeviceRequestBar } from "./devices/DeviceRequests.tsx";
import { CatchingUp, SyncBootstrapBar } from "./full-copy.tsx";
import { VaultKeyRequests } from "./devices/VaultKeyRequests.tsx";

/**
 * The given fields are spread last and win over the defaults, so device({ isCurrent: true }) is
 * still the Laptop with id "device-1".
 */
const device = (fields: Partial<DeviceInfo>): DeviceInfo => ({
  id: "device-1",
  name: "Laptop",
  isCurrent: false,
  lastSeenAt: null,
  enrolledAt: "2026-03-01T08:00:00Z",
  expiresAt: "2026-04-01T08:00:00Z",
  ...fields,
});

/**
 * Lays the given status over the fake bridge's own answer, so a test names only the fields it is
 * about.
 */
async function accountBridge(status: Partial<AccountStatus> = {}): Promise<FakeBridge> {
  const bridge = createFakeBridge();
  const known = await bridge.api.accountStatus();
  // Both status calls share this function because AccountView asks for accountRefresh as soon as
  // it is mounted; a different answer there would replace the status under test.
  const accountStatus = () => ({ ...known, ...status });
  bridge.answer({
    accountStatus,
    accountRefresh: accountStatus,
    accountGoogleAvailable: () => true,
    accountAsksAddress: () => false,
    accountIdentities: () => ({ googleEmail: "mira@example.com", phone: null }),
    accountForgetKeyPreview: () => ({ keyHolders: ["Phone"] }),
    // The Laptop is this computer and the Phone another one, which lets the removal test take both
    // paths from one list.
    devicesList: () => [device({ isCurrent: true }), device({ id: "device-2", name: "Phone" })],
    devicesRename: () => {},
    devicesRemove: () => {},
    syncRelayList: () => [],
    sharesIncoming: () => [],
    sharesReceived: () => [],
    sharesBlocked: () => [],
    syncSocketConnected: () => true,
  });
  return bridge;
}

/**
 * Gives one argument list per call, in call order: a single call with one argument reads [["open
 * sesame"]], and no call reads [].
 */
const made = (bridge: FakeBridge, key: string) =>
  bridge.calls.filter((call) => call.key === key).map(({ args }) => args);

// Goes through both ways of leaving in one page. The first is cancelled at the second question, so
// the calls of the other can be told apart afterwards.
test("a sign-out that was held back is forced only after a second yes, and forgets no more than asked", async () => {
  const bridge = await accountBridge();
  bridge.answer({
    // Only force decides the outcome: without it two changes are still pending and the sign-out is
    // refused, with it the sign-out succeeds.
    accountSignOut: (options) =>
      options?.force
        ? { ok: true }
        : { ok: false, reason: "sync-pending", pending: 2, message: "Still syncing." },
  });
  const page = await mountPage(<AccountView />, bridge);
  await page.click("Sign out");
  expect(page.text()).toContain("Still syncing.");
  await page.click("Sign out anyway");
  // Still the one unforced call, since "Sign out anyway" has only opened a question.
  expect(made(bridge, "accountSignOut")).toHaveLength(1);
  expect(page.text()).toContain("They stay here and go up");
  await page.click("Cancel");

  await page.click("Sign out and forget key");
  // Forgetting the key asks before its first attempt too, so the count has not moved.
  expect(made(bridge, "accountSignOut")).toHaveLength(1);
  // Looks the button up anew at each call, because the two confirmations belong to different
  // dialogs.
  const confirm = () =>
    page.settle(() => document.querySelector<HTMLElement>(".dialog .danger")!.click());
  await confirm();
  await page.click("Sign out anyway");
  expect(page.text()).toContain("no other device has them");
  await confirm();
  // slice(1) drops the plain sign-out from the first half. In the two calls left, force changes
  // from false to true while forgetKey stays true, so the forced attempt keeps what the user
  // chose.
  expect(made(bridge, "accountSignOut").slice(1)).toEqual([
    [{ force: false, forgetKey: true }],
    [{ force: true, forgetKey: true }],
  ]);
});

test("this computer leaves by forgetting its key, another one by being removed", async () => {
  const bridge = await accountBridge();
  const page = await mountPage(<AccountView />, bridge);
  // Removing the current device leads to the question about leaving, not to devicesRemove.
  await page.click("Remove Laptop…");
  expect(page.text()).toContain("Delete everything of this account from this computer?");
  await page.click("Cancel");
  await page.click("Remove Phone…");
  // Up to here one removal was cancelled and the other only asked about, so nothing may have been
  // sent.
  expect(made(bridge, "devicesRemove")).toEqual([]);
  await page.click("Remove device");
  expect(made(bridge, "devicesRemove")).toEqual([["device-2"]]);
});

test("a new name is sent once and trimmed; an unchanged, empty or abandoned one is not", async () => {
  const bridge = await accountBridge();
  const page = await mountPage(<AccountView />, bridge);
  // A click on the name opens the field. The key goes to the focused element, so this also relies
  // on the field taking focus, and the event must bubble to reach React's listener at the root.
  const rename = async (name: string, key: string) => {
    await page.click("Phone");
    await page.type('[aria-label="Rename Phone"]', name);
    await page.settle(() =>
      document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })),
    );
  };
  // Three ways to send nothing: blanks that trim to an empty name, a name that trims to the
  // present one, and a real change given up with Escape.
  await rename("  ", "Enter");
  await rename(" Phone ", "Enter");
  await rename("Tablet", "Escape");
  expect(made(bridge, "devicesRename")).toEqual([]);
  await rename(" Tablet ", "Enter");
  expect(made(bridge, "devicesRename")).toEqual([["device-2", "Tablet"]]);
});

test("a backup is written in the clear only by the button that says so", async () => {
  const bridge = await accountBridge();
  // Nothing gets saved here, which later shows that the form keeps its contents unless a file was
  // written.
  bridge.answer({ syncExportBackup: () => ({ saved: false }) });
  const page = await mountPage(<AccountView />, bridge);
  await page.click("Export backup");
  // Submits as the Enter key would, without a click on a button, so that an empty form is shown to
  // write no backup that way.
  const submit = () =>
    page.settle(() => document.querySelector<HTMLFormElement>(".passphrase-form")!.requestSubmit());
  await submit();
  expect(made(bridge, "syncExportBackup")).toEqual([]);

  // Both fields match, so only the length of 9 characters can keep the button off; the 11 of "open
  // sesame" are enough further down.
  await page.type('[aria-label="Passphrase"]', "too short");
  await page.type('[aria-label="Confirm passphrase"]', "too short");
  expect(page.button("Export").disabled).toBe(true);
  // Now the first field is long enough but differs from the second, which blocks the export as
  // well.
  await page.type('[aria-label="Passphrase"]', "open sesame");
  expect(page.button("Export").disabled).toBe(true);
  // The message comes only after the second field was filled in, not while the user types the first
  // one.
  expect(page.text()).not.toContain("Those don't match.");
  await page.type('[aria-label="Confirm passphrase"]', "x");
  const again = document.querySelector<HTMLElement>('[aria-label="Confirm passphrase"]')!;
  // The complaint waits until the second field is left, so the field is focused and blurred
  // explicitly.
  await page.settle(() => (again.focus(), again.blur()));
  expect(page.text()).toContain("Those don't match.");
  await page.type('[aria-label="Confirm passphrase"]', "open sesame");
  await page.click("Export");
  expect(made(bridge, "syncExportBackup")).toEqual([["open sesame"]]);
  // The user cancelled the file dialog, so what they typed is still there.
  expect(page.button("Export").disabled).toBe(false);
  await page.type('[aria-label="Passphrase"]', "");
  await page.click("Export unencrypted");
  expect(made(bridge, "syncExportBackup")).toEqual([["open sesame"], [""]]);
});

test("a deletion that was booked can be called off", async () => {
  // The answers below read this variable at each call, so clearing it changes what the next status
  // says. Noon in UTC keeps the date at April 5 in nearly all time zones.
  let deletionScheduledAt: string | null = "2026-04-05T12:00:00Z";
  const bridge = await accountBridge();
  const known = await bridge.api.accountStatus();
  const accountStatus = () => ({ ...known, deletionScheduledAt });
  bridge.answer({
    accountStatus,
    accountRefresh: accountStatus,
    // Stands for the server's side of the change: the banner goes only because the status fetched
    // afterwards no longer has a date. void makes the answer undefined instead of null.
    accountKeep: () => void (deletionScheduledAt = null),
  });
  const page = await mountPage(<AccountView />, bridge);
  expect(page.text()).toContain("scheduled for deletion on April 5, 2026");
  await page.click("Keep my account");
  expect(page.text()).toContain("Your account will not be deleted.");
  expect(page.text()).not.toContain("scheduled for deletion");
});

test("a key request that another device settled says so, and its buttons do nothing more", async () => {
  const bridge = await accountBridge();
  // Shared by both requests; the second overrides the name, so "Tablet" identifies it on the page.
  const request = { deviceName: "Desk" };
  bridge.answer({
    vaultRequestsList: () => [
      { id: "a", ...request },
      { id: "b", ...request, deviceName: "Tablet" },
    ],
    // Approving fails as if another device had been faster, while denying works, so one page shows
    // both outcomes.
    vaultRequestApprove: () => ({ ok: false, message: "That request is no longer waiting." }),
    vaultRequestDeny: () => ({ ok: true }),
  });
  const page = await mountPage(<VaultKeyRequests />, bridge);
  await page.click("Send the key");
  await page.type(".dialog input", "123 456");
  await page.settle(() => document.querySelector<HTMLFormElement>(".dialog form")!.requestSubmit());
  expect(page.text()).toContain("That request is no longer waiting.");
  // The settled request stays visible with its message, but can't be sent a second time.
  expect(page.button("Send the key").disabled).toBe(true);

  await page.click("Dismiss");
  expect(page.text()).not.toContain("no longer waiting");

  // The first request was dismissed, so the first "Not me" left belongs to the Tablet.
  const deny = [...document.querySelectorAll("button")].filter((b) => b.textContent === "Not me");
  await page.settle(() => deny[0]!.click());
  expect(page.text()).not.toContain("Tablet");
});

test("requests for data come one at a time, and the one just served says so at the end", async () => {
  const bridge = await accountBridge();
  const request = (id: string): RelayRequest => ({
    id,
    requesterDeviceId: `${id}-0123456789`,
    createdAt: "2026-03-02T08:00:00Z",
    expiresAt: "2026-03-02T08:15:00Z",
  });
  // The list is computed from this variable at each call, so the test decides when a request is
  // gone.
  let waiting = ["first", "other"];
  // Keeps the transfer open long enough to see the "Sending…" state.
  const sending = held<{ chunks: number; bytes: number }>();
  bridge.answer({
    syncRelayList: () => waiting.map(request),
    syncRelayServe: () => sending.promise,
  });
  const page = await mountPage(<DeviceRequestBar />, bridge);
  expect(page.text()).toContain("It asked for a full copy of this workspace. This expires");
  await page.click("Send my data");
  expect(page.button("Sending…").disabled).toBe(true);
  // Must change before the transfer resolves, so that a list fetched after it no longer has the
  // served request.
  waiting = ["other"];
  await page.settle(() => sending.resolve({ chunks: 1, bytes: 300 }));
  expect(page.text()).toContain("Send my data");
  // With the second request hidden none is left to ask about, and only now does the result of the
  // first appear. Its 300 bytes are shown as 1 KB.
  await page.click("Hide this");
  expect(page.text()).toContain("Sent 1 KB in 1 chunk. It will finish importing");
  await page.click("Dismiss");
  expect(page.text()).toBe("");
});

test("a device that syncing cannot catch up says what came of a copy, and only that while one comes", async () => {
  // The device needs a full copy and none is on its way; the first page below overrides
  // bootstrapPending to show the other state.
  const sync = {
    pendingPush: 0,
    lastSyncAt: null,
    lastError: null,
    bootstrapRequired: true,
    bootstrapPending: false,
  };
  const behind = (
    <CatchingUp>
      <SyncBootstrapBar />
    </CatchingUp>
  );
  const waiting = await mountPage(
    behind,
    await accountBridge({ sync: { ...sync, bootstrapPending: true } }),
  );
  // Compares the whole text, so no request button or other message may stand beside it.
  expect(waiting.text()).toBe("Downloading your data…");

  const bridge = await accountBridge({ sync });
  const failing = new Error("Timed out waiting for another device to serve the transfer");
  const copy = held<{ docs: number; upToSeq: number }>();
  bridge.answer({
    syncRelayRequest: () => ({ id: "transfer-1", expiresAt: "2026-03-02T08:15:00Z" }),
    syncRelayAwait: () => copy.promise,
  });
  const page = await mountPage(behind, bridge);
  await page.click("Request from another device");
  expect(page.text()).toContain("Waiting for another device to respond… (expires");
  // Rejecting the held copy takes the failure path: the reason is shown and the button works again
  // for another try.
  await page.settle(() => copy.reject(failing));
  expect(page.text()).toContain(failing.message);
  expect(page.button("Request from another device").disabled).toBe(false);
});

test("while the server is away nobody is told that Google isn't linked", async () => {
  const bridge = await accountBridge({ signedIn: true });
  bridge.answer({
    // A lookup that fails is different from one that answers null: the link state is unknown, so
    // the page may neither deny a link nor offer to make one.
    accountIdentities: () => {
      throw new Error("Cannot reach the server");
    },
  });
  const page = await mountPage(<AccountView />, bridge);
  expect(page.text()).toContain("out of reach");
  expect(page.text()).not.toMatch(/Not linked|Link Google/);
});
