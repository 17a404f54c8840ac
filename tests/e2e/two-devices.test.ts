// One account on two computers, each with a window of its own.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { openApplication, startServer, waitFor } from "./application.ts";

declare const assistant: AssistantBridge;

test("a second computer gets the key from the first, and shows what is written there", async () => {
  await using server = await startServer();
  const environment = server.settings;
  await using laptop = await openApplication({ environment });
  await laptop.signIn();
  await laptop.page.getByText("Recent notes").waitFor();

  await using desktop = await openApplication({ environment });
  await desktop.page.evaluate(() => assistant.accountSignInWithGoogle({ deviceName: "Desktop" }));
  // The new device asks for the key by itself.
  await waitFor(() =>
    laptop.page.evaluate(async () => {
      const [request] = await assistant.vaultRequestsList();
      return request && (await assistant.vaultRequestApprove(request.id)).ok ? true : undefined;
    }),
  );
  await desktop.page.getByText("Recent notes").waitFor();

  const write = (title: string) =>
    laptop.page.evaluate(
      (title) => assistant.notesCreate({ type: "note", title, body: "" }, null),
      title,
    );
  await write("Packing list");
  await desktop.page.getByText("Packing list").first().waitFor();
  await desktop.screenshot("second-device");
  const pending = await laptop.page.evaluate(() => assistant.syncNow());
  expect(pending.sync).toMatchObject({ pendingPush: 0, lastError: null });
});
