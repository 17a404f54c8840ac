// What people do on the account's screens, with the keyboard alone.

import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import {
  openApplication,
  pressTabUntil,
  type OpenApplication,
  type OwnApplication,
} from "./application.ts";
import { barriers } from "./barriers.ts";

declare const assistant: AssistantBridge;

/** Checks that the screen can be used with a keyboard and a screen reader. */
export async function expectNoBarriers(page: Page): Promise<void> {
  expect(await barriers(page)).toEqual([]);
}

/** Goes to a button with the Tab key, as somebody without a mouse does, and presses it. */
export async function press(page: Page, name: string | RegExp): Promise<void> {
  const button = page.getByRole("button", { name, exact: true });
  await pressTabUntil(page, () => button.evaluate((element) => element.matches(":focus")));
  await page.keyboard.press("Enter");
}

/**
 * Chooses a file in the next file dialog. Playwright's own function would give the page a copy of
 * the file, but the host needs its path.
 */
export async function chooseNext(page: Page, path: string): Promise<{ isChosen: Promise<void> }> {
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

export async function openAccount(app: OpenApplication): Promise<void> {
  await press(app.page, "Account");
  await app.page.getByRole("heading", { name: "Devices" }).waitFor();
}

export async function inviteDevice({ page }: OpenApplication): Promise<string> {
  await press(page, "Add a device");
  const link = page.getByLabel("Pairing link", { exact: true });
  await link.waitFor();
  return link.inputValue();
}

export async function exportBackup({ page }: OpenApplication, passphrase: string): Promise<string> {
  await press(page, "Export backup");
  await page.keyboard.type(passphrase);
  await page.keyboard.press("Tab");
  await page.keyboard.type(passphrase);
  await page.keyboard.press("Enter");
  const saved = await page.getByText(/^Backup saved to/).textContent();
  return saved!.slice("Backup saved to ".length, -1);
}

export async function takeUp({ page }: OpenApplication, invite: string): Promise<void> {
  await press(page, "Set up from another device");
  await page.getByLabel("Pairing link").waitFor();
  await page.keyboard.insertText(invite);
  await page.keyboard.press("Enter");
}

export async function openWithNotes(environment: Record<string, string>): Promise<OwnApplication> {
  const app = await openApplication({ environment });
  await signInWithNotes(app);
  return app;
}

export async function signInWithNotes(app: OpenApplication): Promise<void> {
  await app.signIn();
  await app.page.getByText("Recent notes").waitFor();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Packing list", body: "" }, null),
  );
  await app.page.evaluate(() => assistant.syncNow());
}
