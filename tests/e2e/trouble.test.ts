// What users see if something was damaged, lost or ended while the application was closed.

import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { eraseAccount, openApplication, startServer } from "./application.ts";

declare const assistant: AssistantBridge;

test("a damaged workspace says so and opens once its file is back; a lost one says that too", async () => {
  const server = await startServer();
  const environment = server.settings;
  let app = await openApplication({ environment });
  const { profile } = app;
  await app.signIn();
  await app.page.evaluate(() => assistant.docsCreate({ type: "note", title: "Precious" }));
  await app.close();

  // Only one account has signed in with this profile, so the first folder is the right one.
  const account = join(profile, "accounts", readdirSync(join(profile, "accounts"))[0]!);
  const documents = join(account, "workspaces/default/documents.db");
  const good = readFileSync(documents);
  // The application is closed at this point, so it can't write over the damaged content.
  writeFileSync(documents, "no database at all");
  app = await openApplication({ profile, environment });
  await app.page.getByText("Family didn't open").waitFor();
  await app.screenshot("workspace-failure");
  // The file comes back while the application is running, so "Try again" has to open it without a
  // restart.
  writeFileSync(documents, good);
  await app.page.getByRole("button", { name: "Try again" }).click();
  await app.page.getByText("Precious").first().waitFor();
  await app.close();

  // A missing file is treated differently from a damaged one: the workspace opens empty and says
  // so.
  rmSync(documents);
  app = await openApplication({ profile, environment });
  await app.page.getByText("so it opened empty").waitFor();
  await app.screenshot("workspace-lost");

  // The account disappears on the server while the window is open, so the application has to
  // notice it by itself.
  await eraseAccount(server.url, "ada@example.org");
  await app.page.getByText("You are no longer signed in on this computer.").waitFor();
  await app.screenshot("session-ended");
  await app.page.getByRole("button", { name: "Sign in again" }).click();
  await app.page.getByRole("button", { name: "Continue" }).waitFor();
  await app.close();
  await server.close();
  // The output is checked after the end, so it includes what was printed while closing.
  expect(app.output()).not.toContain("unheard failure");
});
