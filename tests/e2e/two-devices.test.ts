// One account on two computers, each with a window of its own.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { handKeyOver, signInBoth, waitFor, type OpenApplication } from "./application.ts";
import { twoApplications } from "./one-application.ts";

declare const assistant: AssistantBridge;

const computers = twoApplications();

test("a second computer gets the key from the first, and shows what is written there", async () => {
  const { first: laptop, second: desktop } = computers;
  await signInBoth(laptop, desktop);

  // The title is handed over as an argument, because the inner function runs in the page and can't
  // see the variables around it.
  const write = (title: string) =>
    laptop.page.evaluate(
      (title) => assistant.notesCreate({ type: "note", title, body: "" }, null),
      title,
    );
  await write("Packing list");
  await desktop.page.getByText("Packing list").first().waitFor();
  await desktop.screenshot("second-device");
  // Nothing may be left waiting to be sent, and the last attempt must have been without an error.
  const pending = await laptop.page.evaluate(() => assistant.syncNow());
  expect(pending.sync).toMatchObject({ pendingPush: 0, lastError: null });
});

test("two computers with different keys say so, and do what they say to have everything again", async () => {
  const { first: laptop, second: desktop } = computers;
  await laptop.signIn();
  await laptop.page.getByText("Recent notes").waitFor();
  // The sync at the end sends the notes off before the next step relies on the other computer
  // noticing them.
  const write = ({ page }: OpenApplication, titles: string[]) =>
    page.evaluate(async (titles) => {
      for (const title of titles) await assistant.docsCreate({ type: "note", title });
      await assistant.syncNow();
    }, titles);
  // This note is written before the second computer signs in. It is the third one counted for
  // "Family (before)" below.
  await write(laptop, ["Old"]);

  const signIn = () =>
    desktop.page.evaluate(() => assistant.accountSignInWithGoogle({ deviceName: "Desktop" }));
  await signIn();
  // The desktop doesn't wait for the laptop's key but begins with one of its own, which has to be
  // confirmed. From here on the two keys differ.
  await desktop.page.getByText("Start fresh").click();
  await desktop.page.getByText("Start fresh anyway").click();
  await desktop.page.getByText("Recent notes").waitFor();
  await write(desktop, ["Desktop one", "Desktop two"]);
  // Each computer is expected to notice the other key after the other one has written something,
  // so the desktop writes first and the laptop answers.
  await laptop.page.getByText("This computer and another one don’t receive").waitFor();
  await write(laptop, ["Laptop one", "Laptop two"]);
  await desktop.page.getByText("This computer and another one don’t receive").waitFor();
  await laptop.screenshot("other-key-home");

  await desktop.page.getByText("press that button on the other computer instead").waitFor();
  await laptop.page.getByRole("button", { name: "Account", exact: true }).click();
  await laptop.page.getByRole("button", { name: "Take the other computer’s key" }).click();
  await laptop.page.getByText("Press “Send the key” there").waitFor();
  await laptop.screenshot("other-key-account");
  // The desktop gives its key and the laptop takes it, so the desktop's workspace remains "Family"
  // and the laptop's becomes "Family (before)".
  await handKeyOver(desktop, laptop);
  await laptop.page.getByText("stays private, in “Family (before)”").waitFor();
  await laptop.screenshot("other-key-taken");
  for (const { page } of [laptop, desktop]) {
    // "Family" has the two notes of the desktop. "Family (before)" has "Old" and the two notes of
    // the laptop. Both computers must end up with both workspaces.
    const counts: Record<string, number> = { Family: 2, "Family (before)": 3 };
    // Waiting goes on as long as the function gives undefined. A call that fails counts as an
    // empty list. Such a list passes the check of the names, so the check for two entries is what
    // rejects it.
    await waitFor(async () => {
      const listed = await page.evaluate(() => assistant.workspacesList()).catch(() => []);
      return listed.every(({ name }) => name in counts) && listed.length === 2 ? listed : undefined;
    });
    for (const name of Object.keys(counts)) {
      await page.evaluate(async (name) => {
        const listed = await assistant.workspacesList();
        await assistant.workspaceSwitch(listed.find((workspace) => workspace.name === name)!.id);
      }, name);
      // The notes may arrive some time after the switch. A failed call gives 0 notes, which is
      // neither 2 nor 3, so it is tried again.
      await waitFor(async () => {
        const notes = await page
          .evaluate(() => assistant.docsList({ type: "note" }))
          .catch(() => []);
        return notes.length === counts[name] || undefined;
      });
    }
    await page.getByText("don’t receive").waitFor({ state: "detached" });
  }
});
