// A second computer joins the account in its own window: with six digits, a key request or a backup.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import {
  chooseNext,
  expectNoBarriers,
  exportBackup,
  inviteDevice,
  openAccount,
  press,
  signInWithNotes,
  takeUp,
} from "./account.ts";
import { continueAs, handKeyOver, typeCode } from "./application.ts";
import { twoApplications } from "./one-application.ts";

/**
 * Only the page has this bridge; the declaration is for the type checker. What a test passes to
 * `page.evaluate` runs over there, so values such as the device id below travel as arguments.
 */
declare const assistant: AssistantBridge;

/**
 * The tests of this file get their two windows from here, and each signs in `first` with a note
 * before `second` tries to join. Seeing "Packing list" on `second` is the proof that it can read
 * the account's data, not just that it is signed in.
 */
const computers = twoApplications();

test("a second computer joins by six digits, with nothing but two keyboards", async () => {
  const { first, second } = computers;
  await signInWithNotes(first);
  await openAccount(first);
  await expectNoBarriers(first.page);
  const invite = await inviteDevice(first);
  await expectNoBarriers(first.page);

  await takeUp(second, invite);
  const code = second.page.getByLabel("Confirmation code");
  // Shown in two groups, such as "123 456". `typeCode` passes on this text with its space, so the
  // field has to accept it.
  expect(await code.textContent()).toMatch(/^\d{3} \d{3}$/);
  await expectNoBarriers(second.page);
  // As long as a real code but with only five digits, so the button must stay disabled. `typeCode`
  // replaces the whole text afterwards.
  await first.page.getByLabel("Six-digit code").fill("123 45x");
  await expectNoBarriers(first.page);
  expect(await first.page.getByRole("button", { name: "Send the key" }).isDisabled()).toBe(true);

  await typeCode(first.page, second.page);
  await first.page.getByText("can now decrypt and sync your data").waitFor();
  await second.page.getByText("Packing list").first().waitFor();
  await second.page.getByText("✅ This device is linked").waitFor();
  await expectNoBarriers(second.page);
  // The copy was sent when the device was added, so nobody is asked for it again.
  expect(await first.page.getByText("Another device needs your data").count()).toBe(0);
  await press(first.page, "Close");
  await first.page.getByRole("dialog").waitFor({ state: "detached" });
  // Both computers are in the list now, each with its own button. The count is polled, as the list
  // may need a moment to catch up.
  await expect.poll(() => first.page.getByRole("button", { name: /^Remove .*…$/ }).count()).toBe(2);
});

test("an invite that was closed, denied or has expired lets nobody in, and a new one does", async () => {
  const { first } = computers;
  // Declared apart from `first` because this window is killed below and replaced by a new one.
  let { second } = computers;
  await signInWithNotes(first);
  await openAccount(first);
  const closed = await inviteDevice(first);
  // Cancelled before anybody has used the link, so the second computer meets an invite that no
  // longer exists.
  await press(first.page, "Cancel");

  await takeUp(second, closed);
  await second.page.getByRole("alert").waitFor();

  const denied = await inviteDevice(first);
  // The second computer is still on the screen for the link, so `takeUp`, which starts one screen
  // earlier, isn't used again.
  await second.page.getByLabel("Pairing link").fill(denied);
  await press(second.page, "Link this device");
  // The field for the code appears once the other computer has taken up the link. Cancelling after
  // that denies a device; cancelling earlier would only close the invite, as in the first case.
  await first.page.getByLabel("Six-digit code").waitFor();
  await press(first.page, "Cancel");
  await first.page.getByText("You denied this device.").waitFor();
  await press(first.page, "Close");
  await second.page.getByText("The other device denied this pairing").waitFor();
  await expectNoBarriers(second.page);

  const late = await inviteDevice(first);
  // Moves the clock of this page alone, 11 minutes ahead: an invite made at 12:00 is looked at as
  // if it were 12:11. The server and the second computer keep their time.
  await first.page.clock.setFixedTime(Date.now() + 11 * 60_000);
  await first.page.getByText("This invite expired. Start a new one.").waitFor();
  // Back to the present, or the invites that follow would look expired as well. The page's time
  // stands still at this moment from now on, while its timers go on.
  await first.page.clock.setFixedTime(Date.now());
  await press(first.page, "Close");
  await second.page.getByLabel("Pairing link").fill(late);
  await press(second.page, "Link this device");
  await second.page.getByRole("alert").waitFor();

  // This device was closed while it showed its code, so it never got the key.
  const lost = await inviteDevice(first);
  await second.page.getByLabel("Pairing link").fill(lost);
  await press(second.page, "Link this device");
  await second.page.getByLabel("Confirmation code").waitFor();
  // Ends the process while its code is on the screen. The first computer is left with a question
  // that nobody waits for, and cancelling it must leave the way free for the next invite.
  second.process.kill("SIGTERM");
  await first.page.getByLabel("Six-digit code").waitFor();
  await press(first.page, "Cancel");
  await press(first.page, "Close");

  // The earlier window belongs to the ended process, so the rest of the test needs the one
  // returned here.
  second = await computers.reopenSecond();
  await takeUp(second, await inviteDevice(first));
  await typeCode(first.page, second.page);
  await second.page.getByText("Packing list").first().waitFor();
});

test("who refuses a key request keeps their data, and a backup opens it without a second device", async () => {
  const { first, second } = computers;
  await signInWithNotes(first);
  // Signing in alone gives this computer no key. It asks the first one for it, which then shows
  // the request.
  await continueAs(second.page, "ada@example.org");
  await second.page.locator(".auth-asking").waitFor();
  // The server could write another code there.
  expect(await second.page.locator("body").innerText()).not.toContain("@");
  await first.page.getByRole("button", { name: "Not me" }).waitFor();
  await expectNoBarriers(first.page);
  await press(first.page, "Not me");
  await second.page.getByText("Your other device declined to send the key").waitFor();
  await second.page.getByText("You are signed in as ada@example.org.").waitFor();
  await expectNoBarriers(second.page);

  await openAccount(first);
  // Made after "Packing list" was written, so restoring it can bring the note to the second
  // computer.
  const path = await exportBackup(first, "four small words");

  // As long as the question is open, nothing has changed.
  await press(second.page, "No other device and no backup? Start fresh");
  await second.page.getByText("your account begins empty here").waitFor();
  // The question is opened twice to try both ways out of it, the button and the Escape key.
  await press(second.page, "Cancel");
  await press(second.page, "No other device and no backup? Start fresh");
  await second.page.getByRole("dialog").press("Escape");
  await second.page.getByRole("dialog").waitFor({ state: "detached" });

  // Prepared before the button is pressed, because a dialog that is open already would not be
  // caught.
  const { isChosen } = await chooseNext(second.page, path);
  await press(second.page, "Restore from a backup");
  await isChosen;
  await second.page.getByLabel("Passphrase").waitFor();
  await second.page.keyboard.type("a wrong one");
  await second.page.keyboard.press("Enter");
  await second.page.getByText("Wrong passphrase for this backup").waitFor();
  await expectNoBarriers(second.page);
  // A wrong passphrase must not leave a half-opened vault behind.
  expect(await second.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    vaultReady: false,
  });
  // `fill` replaces the wrong passphrase that is still in the field; typing would add to it.
  await second.page.getByLabel("Passphrase").fill("four small words");
  await second.page.keyboard.press("Enter");
  await second.page.getByText("Have you started fresh since this backup?").waitFor();
  await second.screenshot("earlier-key");
  await second.page.getByText("No, restore it").click();
  await second.page.getByText("Packing list").first().waitFor();
});

test("a lost device is signed out from afar, and finds its way back once it is found", async () => {
  const { first, second: phone } = computers;
  await signInWithNotes(first);
  await continueAs(phone.page, "ada@example.org");
  await handKeyOver(first, phone);
  await phone.page.getByText("Packing list").first().waitFor();

  await openAccount(first);
  const { deviceId } = await phone.page.evaluate(() => assistant.accountStatus());
  // Gives the device a known name, since the button to remove it is found by that name. The id
  // comes from the phone itself, so the right entry is renamed.
  await first.page.evaluate((id) => assistant.devicesRename(id!, "Phone"), deviceId);
  await press(first.page, "Remove Phone…");
  await expectNoBarriers(first.page);
  await press(first.page, "Remove device");
  // Waits until the phone has left the list before the phone contacts the server again.
  await first.page.getByRole("button", { name: "Remove Phone…" }).waitFor({ state: "detached" });

  // The phone learns that it was signed out when it talks to the server, and this makes it do so
  // at once.
  await phone.page.evaluate(() => assistant.syncNow());
  await press(phone.page, "Sign in again");
  await continueAs(phone.page, "ada@example.org");
  // No key is handed over this time: signing in is enough for the phone to show its notes again.
  await phone.page.getByText("Packing list").first().waitFor();
});
