// Uses the workspace menu, first with the mouse and then with the keyboard alone.

import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { newProfile, openApplication, startServer } from "./application.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

/**
 * The first and the last test share this application. Each deletes the workspace it has made, and
 * the first ends by checking that only the original one is left.
 */
const shared = oneApplication();

test("workspaces are made, protected, locked, opened and deleted, and no unsaved word is lost", async () => {
  const { app } = shared;
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // Opens the menu anew for each choice. "exact" counts for strings only, so a pattern such as
  // /Lock now/ also finds a button with more words in its name.
  const menu = async (name: string | RegExp) => {
    await page.locator(".switcher").click();
    await page.locator(".switcher-menu").getByRole("button", { name, exact: true }).click();
  };
  // Returns a promise, so that it can be read once or polled while a switch is still going on.
  const openName = () => page.locator(".switcher").getAttribute("title");
  const first = await openName();

  await menu(/New workspace/);
  // The spaces around the name must go: the title is expected to be "Diary" further down.
  await page.getByLabel("Name").fill("  Diary ");
  await button("Icon 🌱").click();
  await page.getByText("Share with others").click();
  await page.getByText("Password-protect").click();
  await page.getByPlaceholder("Password", { exact: true }).fill("plum");
  // Differs from the first entry on purpose, to see the message and the disabled button before the
  // two are made equal.
  await page.getByPlaceholder("Confirm password").fill("pear");
  await page.getByText("Passwords don't match.").waitFor();
  expect(await button("Create & switch").isDisabled()).toBe(true);
  await page.getByPlaceholder("Confirm password").fill("plum");
  await button("Create & switch").click();
  await expect.poll(openName).toBe("Diary");
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // This was typed a moment ago and isn't saved yet.
  await button("Notes").click();
  await button("+ New note").click();
  await page.getByRole("textbox", { name: "Title" }).fill("Dear diary");
  // Follows the typing without a pause, so locking itself has to see to it that the title is
  // stored.
  await menu(/Lock now/);
  await page.getByPlaceholder("Password").fill("pear");
  await button("Unlock").click();
  await page.getByText("Incorrect password.").waitFor();
  // The field is emptied after a wrong password. Filling it before that has happened could lose
  // the right one.
  await expect.poll(() => page.getByPlaceholder("Password").inputValue()).toBe("");
  await page.getByPlaceholder("Password").fill("plum");
  await button("Unlock").click();
  await page.getByText("Dear diary").first().waitFor();

  // The removal further down asks for the current password again. That it accepts "quince" shows
  // that the change took effect.
  await menu("Change password…");
  await page.getByPlaceholder("Current password").fill("plum");
  await page.getByPlaceholder("New password").fill("quince");
  await page.getByPlaceholder("Confirm password").fill("quince");
  await button("Save").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await menu("Remove password…");
  await page.getByPlaceholder("Current password").fill("quince");
  await button("Remove password").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The note has to be readable still, after its protection was changed and then taken away.
  await page.getByText("Dear diary").first().waitFor();

  await menu(first!);
  await expect.poll(openName).toBe(first);
  await menu("Delete Diary");
  await page.getByText('Delete workspace "Diary" and all its data?').waitFor();
  // Cancelling must leave the workspace alone. Otherwise the menu would have no "Delete Diary" for
  // the second try.
  await button("Cancel").click();
  await menu("Delete Diary");
  await button("Delete").click();
  // Asks the application for its list instead of reading the menu, so a workspace that is merely
  // hidden would be noticed.
  const names = () =>
    page.evaluate(async () => (await assistant.workspacesList()).map(({ name }) => name));
  await expect.poll(names).toEqual([first]);
});

// Has a server, a profile and an application of its own, because it closes the application and
// then searches the files left behind.
test("what a protected workspace shows in its fields is nowhere in the clear", async () => {
  await using server = await startServer();
  const profile = newProfile();
  // The cache is put inside the profile, so that the search below covers it as well.
  const app = await openApplication({
    profile,
    environment: { ...server.settings, XDG_CACHE_HOME: join(profile, "cache") },
  });
  await app.signIn();
  await app.page.evaluate(() => assistant.workspaceSetPassword({ newPassword: "plum" }));
  await app.page.getByRole("button", { name: "Chat", exact: true }).click();
  // The message is typed but not sent, so the word is nothing but the content of a field. It is
  // odd enough not to turn up in a file by chance.
  await app.page.getByRole("textbox", { name: "Message the assistant" }).fill("zebraquartz");
  // The browser needs this long to store the fields of a page.
  await new Promise((resolve) => setTimeout(resolve, 4000));
  // Closed before the search, so that the files are no longer being written while they are read.
  await app.close();

  // Text may be stored with one byte for each of these letters or with two, so both forms are
  // looked for.
  const secret = [Buffer.from("zebraquartz"), Buffer.from("zebraquartz", "utf16le")];
  // The names are relative to the profile and have to be joined to it. Folders are dropped, and so
  // is an entry that has vanished since the listing, for which statSync returns undefined here.
  const files = readdirSync(app.profile, { recursive: true, encoding: "utf8" })
    .map((name) => join(app.profile, name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  const telling = files.filter((path) => {
    const bytes = readFileSync(path);
    return secret.some((text) => bytes.includes(text));
  });
  // Comparing the list instead of its length makes a failure name the files.
  expect(telling).toEqual([]);
});

test("the keyboard alone makes, renames, switches and deletes workspaces", async () => {
  const { app } = shared;
  const { page } = app;
  // The keys go to whatever has the focus, one after the other. The sequences below therefore
  // depend on the order in which Tab and the arrows reach things.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Names the focused element by its label, or by its visible text if it has none.
  const focused = () =>
    page.evaluate(() => {
      const at = document.activeElement as HTMLElement;
      return at.getAttribute("aria-label") ?? at.innerText.trim();
    });
  const openName = () => page.locator(".switcher").getAttribute("title");
  // Waits for the menu, since keys pressed too early would still go to the switcher.
  const openMenu = async () => {
    await page.locator(".switcher").focus();
    await press("Enter");
    await page.locator(".switcher-menu").waitFor();
  };
  const first = await openName();

  await openMenu();
  await press("ArrowDown");
  await expect.poll(focused).toContain("New workspace");
  await press("Enter");
  await page.keyboard.type("Work");
  // Tab leads from the name to the icons, where ArrowRight and Enter choose the 💼 that is checked
  // below.
  await press("Tab", "ArrowRight", "Enter", "Tab", "Space");
  await press("Tab", "Tab", "Tab", "Tab", "Enter");
  await expect.poll(openName).toBe("Work");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The name is handed over as an argument because the inner function runs in the page and can't
  // see variables from here. The result is undefined if there is no such workspace.
  const find = (name: string) =>
    page.evaluate(
      async (name) => (await assistant.workspacesList()).find((known) => known.name === name),
      name,
    );
  expect(await find("Work")).toMatchObject({ icon: "💼" });

  await openMenu();
  await press("Tab", "Enter");
  await page.keyboard.type("Office");
  // Goes back to the icons and chooses the next one. The new name must not be lost.
  await press("Shift+Tab", "ArrowRight", "Enter", "Tab", "Enter");
  await expect.poll(openName).toBe("Office");
  await expect.poll(() => find("Office")).toMatchObject({ icon: "🏠" });
  await expect.poll(focused).toContain("Office");

  // The menu is still open with the focus on the renamed workspace, so one step up reaches the
  // first one.
  await press("ArrowUp", "Enter");
  await expect.poll(openName).toBe(first);
  await openMenu();
  await press("ArrowDown", "Tab", "Tab");
  await expect.poll(focused).toBe("Delete Office");
  await press("Enter");
  await page.getByText('Delete workspace "Office"').waitFor();
  // Escape has to keep the workspace and also bring the focus back, so that someone without a
  // mouse isn't left nowhere.
  await press("Escape");
  expect(await find("Office")).toBeDefined();
  await expect.poll(focused).toContain(first);
  await openMenu();
  await press("ArrowDown", "Tab", "Tab", "Enter");
  await page.getByText('Delete workspace "Office"').waitFor();
  // Here two Tabs and Enter confirm the deletion, where Escape called it off before.
  await press("Tab", "Tab", "Enter");
  await expect.poll(() => find("Office")).toBeUndefined();
});
