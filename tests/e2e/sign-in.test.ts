// A new user signs in through the real window and the consent page in their own browser, and does
// so again after signing out.

import { chromium } from "playwright-core";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { findBrowser } from "../../main/shell/browser/find-browser.ts";
import { openApplication, startServer, type OpenApplication } from "./application.ts";

declare const assistant: AssistantBridge;

/** Fills in the page that the application has opened in the user's browser. */
async function answerConsent(app: OpenApplication, answer: string): Promise<void> {
  const before = app.openedLinks().length;
  await app.page.getByRole("button", { name: /^Continue/ }).click();
  await expect.poll(() => app.openedLinks().length).toBe(before + 1);

  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    await page.goto(app.openedLinks().at(-1)!);
    const field = page.getByRole("textbox");
    if (answer !== "Cancel") await field.fill(answer);
    await page.getByRole("button", { name: answer === "Cancel" ? "Cancel" : "Continue" }).click();
    await page.getByText(answer === "Cancel" ? "Sign-in cancelled" : "You're signed in").waitFor();
  } finally {
    await browser.close();
  }
}

test("sign in, stay signed in, sign out, and find everything again", async () => {
  await using server = await startServer({ ACCOUNT_SERVER_SIGN_IN_AS: "" });
  const environment = server.settings;
  const app = await openApplication({ environment });
  const welcome = app.page.getByText("Family life, on autopilot.");

  await answerConsent(app, "Cancel");
  await app.page.getByRole("dialog").waitFor({ state: "detached" });
  await welcome.waitFor();
  expect(await app.page.getByRole("alert").count()).toBe(0);

  await answerConsent(app, "ada@home.example");
  await app.page.getByText("Recent notes").waitFor();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Packing list", body: "" }, null),
  );
  await app.close();

  const again = await openApplication({ profile: app.profile, environment });
  await again.page.getByText("Packing list").first().waitFor();
  await again.page.evaluate(() => assistant.accountSignOut());
  await again.page.getByText("Welcome back").waitFor();
  await again.screenshot("welcome-back");

  await answerConsent(again, "ada@home.example");
  await again.page.getByText("Packing list").first().waitFor();
  await again.close();
});

test("an account server out of reach is named on screen, and the way in stays open", async () => {
  await using provider = await startServer();
  const gone = await startServer();
  await gone.close();
  const environment = { ...provider.settings, ASSISTANT_SERVER_URL: gone.url };
  await using app = await openApplication({ environment });
  await app.page.getByRole("button", { name: "Continue with Google" }).click();
  const { host } = new URL(gone.url);
  await app.page.getByText(`Cannot reach ${host}: ECONNREFUSED`).waitFor();
  await app.page.getByRole("button", { name: "Try again" }).waitFor();
  expect(await app.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    signedIn: false,
  });
});
