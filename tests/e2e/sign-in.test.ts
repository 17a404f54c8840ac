// A new user signs in through the real window, and does so again after signing out.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { continueAs, openApplication, startServer } from "./application.ts";

/**
 * This name exists only in the page. Functions given to evaluate run there, so they can use it,
 * but they can't see the variables of the test.
 */
declare const assistant: AssistantBridge;

test("sign in, stay signed in, sign out, and find everything again", async () => {
  await using server = await startServer({ ACCOUNT_SERVER_SIGN_IN_AS: "" });
  const environment = server.settings;
  const app = await openApplication({ environment });
  await app.page.getByText("Family life, on autopilot.").waitFor();
  await app.screenshot("sign-in");
  await continueAs(app.page, "ada@home.example");
  await app.page.getByText("Is this your only computer with Velmora?").waitFor();
  await app.screenshot("only-computer");
  await app.page.getByRole("button", { name: "Yes, begin here" }).click();
  await app.page.getByText("Recent notes").waitFor();
  await app.page.evaluate(() =>
    assistant.notesCreate({ type: "note", title: "Packing list", body: "" }, null),
  );
  await app.close();

  // The same profile is opened without signing in again, so finding the note shows that both the
  // session and the note outlived the first window.
  const again = await openApplication({ profile: app.profile, environment });
  await again.page.getByText("Packing list").first().waitFor();
  await again.page.evaluate(() => assistant.accountSignOut());
  await again.page.getByText("Welcome back").waitFor();
  await again.screenshot("welcome-back");

  // The same address must lead back to the same notes after the sign-out.
  await continueAs(again.page, "ada@home.example");
  await again.page.getByText("Packing list").first().waitFor();
  await again.close();
});

test("an account server out of reach is named on screen, and the way in stays open", async () => {
  const gone = await startServer();
  // The server is started only to get settings with a real address, and then closed. Nobody
  // listens there any more, so the connection is refused at once instead of running into a
  // timeout.
  await gone.close();
  const environment = gone.settings;
  await using app = await openApplication({ environment });
  await continueAs(app.page, "ada@home.example");
  const { host } = new URL(gone.url);
  await app.page.getByText(`Cannot reach ${host}: ECONNREFUSED`).waitFor();
  await app.page.getByRole("button", { name: "Continue" }).waitFor();
  // The failed attempt must not leave the application half signed in.
  expect(await app.page.evaluate(() => assistant.accountStatus())).toMatchObject({
    signedIn: false,
  });
});
