// The account's screens for leaving, for what isn't possible, and for catching up after a long time.

import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { clientSettings } from "../../account-server/client-settings.ts";
import { startAccountServer } from "../../account-server/server.ts";
import { DAY_MS } from "../../account-server/routes.ts";
import {
  chooseNext,
  expectNoBarriers,
  exportBackup,
  inviteDevice,
  openAccount,
  openWithNotes,
  press,
  takeUp,
} from "./account.ts";
import {
  continueAs,
  handKeyOver,
  newProfile,
  openApplication,
  startServer,
} from "./application.ts";

/**
 * The bridge exists only inside the application's page, so this line gives the tests its types and
 * nothing more. A function handed to `page.evaluate` runs in the page and can't see the test's
 * variables; whatever it needs has to be passed as the argument, as `title` is in `missOneNote`.
 */
declare const assistant: AssistantBridge;

test("without a network nothing is lost by leaving, and the warning says what would be", async () => {
  // Not bound with `await using`, because the test itself closes this server halfway through.
  const server = await startServer();
  await using app = await openWithNotes(server.settings);
  await openAccount(app);
  await server.close();
  // The server is already gone, so this note stays unsent. "Packing list" was synced by
  // `openWithNotes` before, which is why the warning below counts exactly 1 change.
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
  // Both ways of signing out were called off, so the account and its key must be untouched.
  expect(await app.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    signedIn: true,
    vaultReady: true,
  });
  // Pairing needs the server too. The failure has to appear in the dialog that the user has just
  // opened.
  await press(app.page, "Add a device");
  await app.page
    .getByRole("dialog")
    .getByText(/^Cannot reach/)
    .waitFor();
});

test("a computer that is given away keeps nothing, in the browser's folder neither", async () => {
  await using server = await startServer();
  // Closed by hand further down, since the profile can be searched only after the application has
  // ended.
  const app = await openWithNotes(server.settings);
  await app.page.evaluate(() => {
    // The same marker goes to two places: the browser's own storage and a note. Finding it in any
    // file afterwards means that one of them was not deleted.
    localStorage.setItem("draft", "PIN-4711");
    return assistant.notesCreate({ type: "note", title: "PIN-4711", body: "" }, null);
  });
  await openAccount(app);
  await press(app.page, "Sign out and forget key");
  await app.page.getByText("are nowhere else").waitFor();
  await app.screenshot("forget-key");
  await press(app.page, "Delete and sign out");
  // This button belongs to the first screen, so waiting for it keeps the application from being
  // closed in the middle of the deletion.
  await app.page.getByRole("button", { name: "Continue" }).waitFor();
  await app.close();
  // Looks through every level of the profile. The files are compared as raw bytes, so databases
  // and other binary files are searched as well as text.
  const left = readdirSync(app.profile, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes("PIN-4711"));
  // Comparing the paths with an empty list, not just their number, lets a failing test name the
  // files.
  expect(left).toEqual([]);
});

/** A server in this process. The test can move its clock forward and delete old changes. */
async function startServerHere() {
  // How far the server's clock runs ahead of the real one. It grows with `pass` and is never set
  // back.
  let aheadMs = 0;
  const server = await startAccountServer({
    port: 0,
    dataDir: newProfile(),
    autoSignInAs: "ada@example.org",
    deletionDays: 14,
    // Worked out at each call, so a later `pass` reaches the server while it is running.
    now: () => Date.now() + aheadMs,
  });
  return {
    ...server,
    settings: clientSettings(server.url),
    // Adds to the days that have passed already: `pass(1)`, `pass(1)` and `pass(1000)` end 1002
    // days ahead. The clocks of the applications stay as they are.
    pass: (days: number) => void (aheadMs += days * DAY_MS),
    [Symbol.asyncDispose]: server.close,
  };
}

test("a device that missed what the server has forgotten catches up from another, and from a file", async () => {
  await using server = await startServerHere();
  const environment = server.settings;
  // `missOneNote` puts a new window in this variable each time. A `using` binding can't be
  // reassigned, so the test closes the last one itself.
  let laptop = await openWithNotes(environment);
  await using desk = await openApplication({ environment });
  await continueAs(desk.page, "ada@example.org");
  await handKeyOver(laptop, desk);
  await desk.page.getByText("Packing list").first().waitFor();
  await openAccount(desk);

  // The order matters: the laptop is closed first, so that it can't receive the note, and the desk
  // syncs before the log is pruned, so that the note is among what gets deleted. The laptop then
  // returns with its old profile, still signed in but with a gap.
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
    // Makes sure that the note is really missing. Otherwise its appearance later would prove
    // nothing about the recovery.
    expect(await laptop.page.getByText(title).count()).toBe(0);
  };

  await missOneNote("Train times");
  // The laptop asks for a copy by itself. This works on every screen, and the warning is shown only
  // once.
  await press(laptop.page, "Account");
  await laptop.page.getByText("behind the server’s retained history").waitFor();
  await laptop.page.getByText("Waiting for another device to respond").waitFor();
  await expect.poll(() => laptop.page.getByText("This device is behind").count()).toBe(1);
  await expectNoBarriers(laptop.page);
  // The first way back: the desk answers the laptop's request with a copy of its data.
  await press(desk.page, "Send my data");
  await laptop.page.getByText(/^Received \d+ documents from another device\.$/).waitFor();
  await press(laptop.page, "Home");
  await laptop.page.getByText("Train times").waitFor();

  // The second way back starts from a fresh gap. The backup is exported only after this, so it
  // contains the new note.
  await missOneNote("Hotel address");
  const path = await exportBackup(desk, "four small words");
  // Must come before the button is pressed, because the file dialog is intercepted only from here
  // on. `isChosen` resolves once the file has been handed over.
  const { isChosen } = await chooseNext(laptop.page, path);
  await press(laptop.page, "Import backup file");
  await isChosen;
  await laptop.page.getByLabel("Passphrase").waitFor();
  await laptop.page.keyboard.type("four small words");
  await laptop.page.keyboard.press("Enter");
  await laptop.page.getByText(/^The backup was imported\. If something newer/).waitFor();
  await laptop.page.getByText("Hotel address").waitFor();
  await laptop.close();
});

test("what has run out can be asked for again, and a booked deletion be called off", async () => {
  await using server = await startServerHere();
  const environment = server.settings;
  await using laptop = await openWithNotes(environment);

  const accounts = `${server.url}/account`;
  // Books the deletion on the server's web page, as a user would in a browser. The form carries a
  // `page` value that has to be sent back together with the typed address.
  const form = await (await fetch(accounts)).text();
  const page = /name="page" value="([^"]+)"/.exec(form)![1]!;
  const body = new URLSearchParams({ page, confirm: "ada@example.org" });
  await fetch(accounts, { method: "POST", body });
  await openAccount(laptop);
  await laptop.page.getByText("This account is scheduled for deletion on").waitFor();
  await expectNoBarriers(laptop.page);
  await press(laptop.page, "Keep my account");
  await laptop.page.getByText("Your account will not be deleted.").waitFor();
  // Asks the server's page as well, since the message on the laptop alone wouldn't show that the
  // booking is gone.
  expect(await (await fetch(accounts)).text()).not.toContain("will be deleted");

  const invite = await inviteDevice(laptop);
  await using desk = await openApplication({ environment });
  await takeUp(desk, invite);
  const code = await desk.page.getByLabel("Confirmation code").textContent();
  await laptop.page.getByLabel("Six-digit code").fill(code!);
  // The code is filled in but not sent yet, so the invite runs out between typing and pressing.
  // Both computers have to say so.
  server.pass(1);
  await press(laptop.page, "Send the key");
  await laptop.page.getByText("This invite expired. Start a new one.").waitFor();
  await press(laptop.page, "Close");
  await desk.page.getByText("This pairing invite expired").waitFor();

  await press(desk.page, /Back/);
  await continueAs(desk.page, "ada@example.org");
  await desk.page.locator(".auth-asking").waitFor();
  // The request must have reached the laptop before the clock moves on; only then is there an
  // earlier offer that could wrongly remain.
  await laptop.page.getByRole("button", { name: "Send the key" }).waitFor();
  server.pass(1);
  await desk.page.getByText("The request expired before your other device answered").waitFor();

  // After years without use, both devices have to sign in again. The laptop still has its key.
  server.pass(1000);
  await press(desk.page, "Ask again");
  await press(desk.page, "Sign in again");
  await continueAs(desk.page, "ada@example.org");
  await desk.page.locator(".auth-asking").waitFor();
  // Makes the laptop contact the server now, so that it finds out that it has to sign in again.
  await laptop.page.evaluate(() => assistant.syncNow());
  await press(laptop.page, "Sign in again");
  await continueAs(laptop.page, "ada@example.org");
  // The expired request isn't offered any more.
  const offers = laptop.page.getByRole("button", { name: "Send the key" });
  await expect.poll(() => offers.count()).toBe(1);
  // `handKeyOver` clicks the one button with this name, and Playwright refuses to click if two
  // match. The count above therefore has to settle at 1 first.
  await handKeyOver(laptop, desk);
  await desk.page.getByText("Packing list").first().waitFor();
});
