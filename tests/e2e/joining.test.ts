/*
 * Lets a second computer into the first one's account in two ways and checks that a note gets
 * across. In the first test the second computer signs in and is handed the key; in the second it
 * only redeems an invitation. Both times one side waits while the other acts, so the waiting
 * promise is started first and awaited last.
 */
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { handKeyOver, waitFor } from "./application.ts";
import { twoApplications } from "./one-application.ts";

declare const assistant: AssistantBridge;

const computers = twoApplications();

test("a second computer asks for the key by itself, and has the notes once it is let in", async () => {
  const { first, second } = computers;
  await first.signIn();
  await first.page.evaluate(() => assistant.docsCreate({ type: "note", title: "Shopping" }));
  // Sends the note off before the second computer arrives, so that it is there to be fetched.
  await first.page.evaluate(() => assistant.syncNow());

  // Left pending on purpose: the key is handed over while this sign-in is under way.
  const signedIn = second.signIn();
  await handKeyOver(first, second);
  await signedIn;
  await waitFor(async () => {
    const notes = await second.page.evaluate(() => assistant.docsList({ type: "note" }));
    return notes.find(({ title }) => title === "Shopping");
  });
});

test("a computer that nobody signed in on joins by a link", async () => {
  const { first, second } = computers;
  await first.signIn();
  await first.page.evaluate(() => assistant.docsCreate({ type: "note", title: "Shopping" }));

  const { inviteUrl } = await first.page.evaluate(() => assistant.pairingStart());
  const { pairingId, code } = await second.page.evaluate(
    (invite) => assistant.pairingRedeem({ invite, deviceName: "Desk" }),
    inviteUrl,
  );
  // Awaiting this at once would block the test before the first computer could approve. `served`
  // is expected to be true with the second computer already waiting.
  const joined = second.page.evaluate((id) => assistant.pairingAwait(id), pairingId);
  const approved = await first.page.evaluate(
    ([id, typed]) => assistant.pairingApprove(id!, typed!),
    [pairingId, code],
  );
  expect(approved.served).toBe(true);
  expect((await joined).docs).toBeGreaterThan(0);
  const notes = await second.page.evaluate(() => assistant.docsList({ type: "note" }));
  expect(notes.map(({ title }) => title)).toContain("Shopping");
});
