// Accounts with more than one computer, each with its own window: adding a device with six digits,
// a key request or a backup, signing out, and the messages when something isn't possible.

import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { clientSettings } from "../../account-server/client-settings.ts";
import { startAccountServer } from "../../account-server/server.ts";
import { DAY_MS } from "../../account-server/routes.ts";
import {
  compareCodes,
  newProfile,
  openApplication,
  startServer,
  type OpenApplication,
} from "./application.ts";

declare const assistant: AssistantBridge;

/** Checks that the screen can be used with a keyboard and a screen reader. */
async function expectNoBarriers(page: Page): Promise<void> {
  await page.evaluate(axe.source);
  const barriers = await page.evaluate(async () => {
    const { violations } = await (
      globalThis as unknown as { axe: typeof import("axe-core") }
    ).axe.run();
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html).join(" ")}`);
  });
  expect(barriers).toEqual([]);
}

/** Goes to a button with the Tab key, as somebody without a mouse does, and presses it. */
async function press(page: Page, name: string | RegExp): Promise<void> {
  const button = page.getByRole("button", { name, exact: true });
  await button.waitFor();
  for (let step = 0; step < 60; step++) {
    if (await button.evaluate((element) => element === document.activeElement)) {
      return page.keyboard.press("Enter");
    }
    await page.keyboard.press("Tab");
  }
  throw new Error(`The Tab key does not lead to "${name}".`);
}

/**
 * Chooses a file in the next file dialog. Playwright's own function would give the page a copy of
 * the file, but the host needs its path.
 */
async function chooseNext(page: Page, path: string): Promise<{ isChosen: Promise<void> }> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Page.enable");
  await devTools.send("Page.setInterceptFileChooserDialog", { enabled: true });
  const isChosen = new Promise<void>((resolve) => {
    devTools.once("Page.fileChooserOpened", ({ backendNodeId }) => {
      void devTools
        .send("DOM.setFileInputFiles", { files: [path], backendNodeId })
        .then(() => resolve());
    });
  });
  return { isChosen };
}

async function openAccount(app: OpenApplication): Promise<void> {
  await press(app.page, "Account");
  await app.page.getByRole("heading", { name: "Devices" }).waitFor();
}

async function inviteDevice({ page }: OpenApplication): Promise<string> {
  await press(page, "Add a device");
  const link = page.getByLabel("Pairing link", { exact: true });
  await link.waitFor();
  return link.inputValue();
}

async function exportBackup({ page }: OpenApplication, passphrase: string): Promise<string> {
  await press(page, "Export backup");
  await page.keyboard.type(passphrase);
  await page.keyboard.press("Tab");
  await page.keyboard.type(passphrase);
  await page.keyboard.press("Enter");
  const saved = await page.getByText(/^Backup saved to/).textContent();
  return saved!.slice("Backup saved to ".length, -1);
}

async function takeUp({ page }: OpenApplication, invite: string): Promise<void> {
  await press(page, "Set up from another device");
  await page.getByLabel("Pairing link").waitFor();
  await page.keyboard.insertText(invite);
  await page.keyboard.press("Enter");
}

async function openWithNotes(environment: Record<string, string>): Promise<OpenApplication> {
  const app = await openApplication({ environment });
  await app.signIn();
  await app.page.getByText("Recent notes").waitFor();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Packing list", body: "" }, null),
  );
  await app.page.evaluate(() => assistant.syncNow());
  return app;
}

test("a second computer joins by six digits, with nothing but two keyboards", async () => {
  await using server = await startServer();
  await using first = await openWithNotes(server.settings);
  await openAccount(first);
  await expectNoBarriers(first.page);
  const invite = await inviteDevice(first);
  await expectNoBarriers(first.page);

  await using second = await openApplication({ environment: server.settings });
  await takeUp(second, invite);
  const code = await second.page.getByLabel("Confirmation code").textContent();
  expect(code).toMatch(/^\d{3} \d{3}$/);
  await expectNoBarriers(second.page);
  expect(await first.page.getByLabel("Confirmation code").textContent()).toBe(code);
  await expectNoBarriers(first.page);

  await press(first.page, "Approve");
  await first.page.getByText("can now decrypt and sync your data").waitFor();
  await second.page.getByText("Packing list").first().waitFor();
  await second.page.getByText("✅ This device is linked").waitFor();
  await expectNoBarriers(second.page);
  // The copy was sent when the device was added, so nobody is asked for it again.
  expect(await first.page.getByText("Another device needs your data").count()).toBe(0);
  await press(first.page, "Close");
  await first.page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await first.page.getByRole("button", { name: /^Remove .*…$/ }).count()).toBe(2);
});

test("an invite that was closed, denied or has expired lets nobody in, and a new one does", async () => {
  await using server = await startServer();
  await using first = await openWithNotes(server.settings);
  await openAccount(first);
  const closed = await inviteDevice(first);
  await press(first.page, "Cancel");

  let second = await openApplication({ environment: server.settings });
  await takeUp(second, closed);
  await second.page.getByRole("alert").waitFor();

  const denied = await inviteDevice(first);
  await second.page.getByLabel("Pairing link").fill(denied);
  await press(second.page, "Link this device");
  await press(first.page, "Deny");
  await first.page.getByText("You denied this device.").waitFor();
  await press(first.page, "Close");
  await second.page.getByText("The other device denied this pairing").waitFor();
  await expectNoBarriers(second.page);

  const late = await inviteDevice(first);
  await first.page.clock.setFixedTime(Date.now() + 11 * 60_000);
  await first.page.getByText("This invite expired. Start a new one.").waitFor();
  await first.page.clock.setFixedTime(Date.now());
  await press(first.page, "Close");
  await second.page.getByLabel("Pairing link").fill(late);
  await press(second.page, "Link this device");
  await second.page.getByRole("alert").waitFor();

  // This device was closed between comparing the code and the approval, so it never got the key.
  const lost = await inviteDevice(first);
  await second.page.getByLabel("Pairing link").fill(lost);
  await press(second.page, "Link this device");
  await second.page.getByLabel("Confirmation code").waitFor();
  await second.close();
  await press(first.page, "Deny");
  await press(first.page, "Close");

  second = await openApplication({ profile: second.profile, environment: server.settings });
  await takeUp(second, await inviteDevice(first));
  await press(first.page, "Approve");
  await second.page.getByText("Packing list").first().waitFor();
  await second.close();
});

test("who refuses a key request keeps their data, and a backup opens it without a second device", async () => {
  await using server = await startServer();
  await using first = await openWithNotes(server.settings);
  await using second = await openApplication({ environment: server.settings });
  await press(second.page, /^Continue/);
  await second.page.locator(".auth-asking").waitFor();
  await first.page.getByRole("button", { name: "Not me" }).waitFor();
  await expectNoBarriers(first.page);
  await press(first.page, "Not me");
  await second.page.getByText("Your other device declined to send the key").waitFor();
  await expectNoBarriers(second.page);

  await openAccount(first);
  const path = await exportBackup(first, "four small words");

  // As long as the question is open, nothing has changed.
  await press(second.page, "No other device and no backup? Start fresh");
  await second.page.getByText("your account begins empty here").waitFor();
  await press(second.page, "Cancel");
  await press(second.page, "No other device and no backup? Start fresh");
  await second.page.getByRole("dialog").press("Escape");
  await second.page.getByRole("dialog").waitFor({ state: "detached" });

  const { isChosen } = await chooseNext(second.page, path);
  await press(second.page, "Restore from a backup");
  await isChosen;
  await second.page.getByLabel("Passphrase").waitFor();
  await second.page.keyboard.type("a wrong one");
  await second.page.keyboard.press("Enter");
  await second.page.getByText("Wrong passphrase for this backup").waitFor();
  await expectNoBarriers(second.page);
  expect(await second.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    vaultReady: false,
  });
  await second.page.getByLabel("Passphrase").fill("four small words");
  await second.page.keyboard.press("Enter");
  await second.page.getByText("Packing list").first().waitFor();
});

test("a lost device is signed out from afar, and finds its way back once it is found", async () => {
  await using server = await startServer();
  await using first = await openWithNotes(server.settings);
  await using phone = await openApplication({ environment: server.settings });
  await press(phone.page, /^Continue/);
  await press(first.page, "Send the key");
  await compareCodes(first, phone);
  await phone.page.getByText("Packing list").first().waitFor();

  await openAccount(first);
  const { deviceId } = await phone.page.evaluate(() => assistant.accountStatus());
  await first.page.evaluate((id) => assistant.devicesRename(id!, "Phone"), deviceId);
  await press(first.page, "Remove Phone…");
  await expectNoBarriers(first.page);
  await press(first.page, "Remove device");
  await first.page.getByRole("button", { name: "Remove Phone…" }).waitFor({ state: "detached" });

  await phone.page.evaluate(() => assistant.syncNow());
  await press(phone.page, "Sign in again");
  await press(phone.page, /^Continue/);
  await phone.page.getByText("Packing list").first().waitFor();
});

test("without a network nothing is lost by leaving, and the warning says what would be", async () => {
  const server = await startServer();
  await using app = await openWithNotes(server.settings);
  await openAccount(app);
  await server.close();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Written offline", body: "" }, null),
  );
  await press(app.page, "Sign out");
  await app.page
    .getByText(/not reached the server yet. Last attempt failed: Cannot reach/)
    .waitFor();
  await press(app.page, "Sign out anyway");
  await app.page.getByText("1 change on this computer has not reached the server.").waitFor();
  await expectNoBarriers(app.page);
  await press(app.page, "Cancel");

  await press(app.page, "Sign out and forget key");
  await app.page.getByText("The server can’t be reached to see whether").waitFor();
  // The dialog itself has the focus at first, so pressing Enter again decides nothing.
  await app.page.keyboard.press("Enter");
  await app.page.keyboard.press("Escape");
  expect(await app.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    signedIn: true,
    vaultReady: true,
  });
  await press(app.page, "Add a device");
  await app.page
    .getByRole("dialog")
    .getByText(/^Cannot reach/)
    .waitFor();
});

test("a computer that is given away keeps nothing, in the browser's folder neither", async () => {
  await using server = await startServer();
  const app = await openWithNotes(server.settings);
  await app.page.evaluate(() => {
    localStorage.setItem("draft", "PIN-4711");
    return assistant.notesCreate({ type: "note", title: "PIN-4711", body: "" }, null);
  });
  await openAccount(app);
  await press(app.page, "Sign out and forget key");
  await app.page.getByText("are nowhere else").waitFor();
  await app.screenshot("forget-key");
  await press(app.page, "Delete and sign out");
  await app.page.getByRole("button", { name: "Continue with Google" }).waitFor();
  await app.close();
  const left = readdirSync(app.profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes("PIN-4711"));
  expect(left).toEqual([]);
});

/** A server in this process. The test can move its clock forward and delete old changes. */
async function startServerHere() {
  let aheadMs = 0;
  const server = await startAccountServer({
    port: 0,
    dataDir: newProfile(),
    autoSignInAs: "ada@example.org",
    deletionDays: 14,
    now: () => Date.now() + aheadMs,
  });
  return {
    ...server,
    settings: clientSettings(server.url),
    pass: (days: number) => void (aheadMs += days * DAY_MS),
    [Symbol.asyncDispose]: server.close,
  };
}

test("a device that missed what the server has forgotten catches up from another, and from a file", async () => {
  await using server = await startServerHere();
  const environment = server.settings;
  let laptop = await openWithNotes(environment);
  await using desk = await openApplication({ environment });
  await press(desk.page, /^Continue/);
  await press(laptop.page, "Send the key");
  await compareCodes(laptop, desk);
  await desk.page.getByText("Packing list").first().waitFor();
  await openAccount(desk);

  const missOneNote = async (title: string) => {
    await laptop.close();
    const account = await desk.page.evaluate(async (title) => {
      await assistant.notesCreate({ type: "note", title, body: "" }, null);
      await assistant.syncNow();
      return (await assistant.accountStatus()).accountId;
    }, title);
    server.pruneLog(account!, "default", 1e9);
    laptop = await openApplication({ profile: laptop.profile, environment });
    await laptop.page.getByText("This device is behind and is not receiving").waitFor();
    expect(await laptop.page.getByText(title).count()).toBe(0);
  };

  await missOneNote("Train times");
  // The laptop asks for a copy by itself. This works on every screen, and the warning is shown only
  // once.
  await press(laptop.page, "Account");
  await laptop.page.getByText("behind the server’s retained history").waitFor();
  await laptop.page.getByText("Waiting for another device to respond").waitFor();
  expect(await laptop.page.getByText("This device is behind").count()).toBe(1);
  await expectNoBarriers(laptop.page);
  await press(desk.page, "Send my data");
  await laptop.page.getByText(/^Received \d+ documents from another device\.$/).waitFor();
  await press(laptop.page, "Home");
  await laptop.page.getByText("Train times").waitFor();

  await missOneNote("Hotel address");
  const path = await exportBackup(desk, "four small words");
  const { isChosen } = await chooseNext(laptop.page, path);
  await press(laptop.page, "Import backup file");
  await isChosen;
  await laptop.page.getByLabel("Passphrase").waitFor();
  await laptop.page.keyboard.type("four small words");
  await laptop.page.keyboard.press("Enter");
  await laptop.page.getByText(/^The backup was imported\. If something newer/).waitFor();
  await laptop.page.getByText("Hotel address").waitFor();
  await laptop.close();
}, 120_000);

test("what has run out can be asked for again, and a booked deletion be called off", async () => {
  await using server = await startServerHere();
  const environment = server.settings;
  await using laptop = await openWithNotes(environment);

  const accounts = `${server.url}/account`;
  const form = await (await fetch(accounts)).text();
  const page = /name="page" value="([^"]+)"/.exec(form)![1]!;
  const body = new URLSearchParams({ page, confirm: "ada@example.org" });
  await fetch(accounts, { method: "POST", body });
  await openAccount(laptop);
  await laptop.page.getByText("This account is scheduled for deletion on").waitFor();
  await expectNoBarriers(laptop.page);
  await press(laptop.page, "Keep my account");
  await laptop.page.getByText("Your account will not be deleted.").waitFor();
  expect(await (await fetch(accounts)).text()).not.toContain("will be deleted");

  const invite = await inviteDevice(laptop);
  await using desk = await openApplication({ environment });
  await takeUp(desk, invite);
  await laptop.page.getByLabel("Confirmation code").waitFor();
  server.pass(1);
  await press(laptop.page, "Approve");
  await laptop.page.getByText("This invite expired. Start a new one.").waitFor();
  await press(laptop.page, "Close");
  await desk.page.getByText("This pairing invite expired").waitFor();

  await press(desk.page, /Back/);
  await press(desk.page, /^Continue/);
  await desk.page.locator(".auth-asking").waitFor();
  await laptop.page.getByRole("button", { name: "Send the key" }).waitFor();
  server.pass(1);
  await desk.page.getByText("The request expired before your other device answered").waitFor();

  // After years without use, both devices have to sign in again. The laptop still has its key.
  server.pass(1000);
  await press(desk.page, "Ask again");
  await press(desk.page, "Sign in again");
  await press(desk.page, /^Continue/);
  await desk.page.locator(".auth-asking").waitFor();
  await laptop.page.evaluate(() => assistant.syncNow());
  await press(laptop.page, "Sign in again");
  await press(laptop.page, /^Continue/);
  // The expired request isn't offered any more.
  const offers = laptop.page.getByRole("button", { name: "Send the key" });
  await expect.poll(() => offers.count()).toBe(1);
  await press(laptop.page, "Send the key");
  await compareCodes(laptop, desk);
  await desk.page.getByText("Packing list").first().waitFor();
}, 120_000);
