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
  await first.page.evaluate(() => assistant.syncNow());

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
  const { pairingId } = await second.page.evaluate(
    (invite) => assistant.pairingRedeem({ invite, deviceName: "Desk" }),
    inviteUrl,
  );
  const joined = second.page.evaluate((id) => assistant.pairingAwait(id), pairingId);
  const { codes } = await first.page.evaluate((id) => assistant.pairingPoll(id), pairingId);
  const field = second.page.getByLabel(/^(Code for the new computer|Then type here)/);
  await field.fill(codes!.shown);
  await second.page.getByRole("button", { name: "Yes, it is mine" }).click();
  const answer = second.page.getByLabel("Confirmation code");
  expect((await answer.textContent())!.replace(" ", "")).toBe(codes!.expected);
  const approved = first.page.evaluate((id) => assistant.pairingApprove(id), pairingId);
  await second.page.getByRole("button", { name: "Yes, open my notes" }).click();
  expect((await approved).served).toBe(true);
  expect((await joined).docs).toBeGreaterThan(0);
  const notes = await second.page.evaluate(() => assistant.docsList({ type: "note" }));
  expect(notes.map(({ title }) => title)).toContain("Shopping");
});
