/*
 * Mounts the share dialog on a fake bridge, types and clicks as a user would, and checks the page
 * text and the recorded host calls. The bridge's answers decide which people the dialog shows
 * next, so each test scripts them to reach a certain state. The last test calls shareErrorText
 * directly, without a page.
 */
import { expect, test } from "vitest";
import type { SharePerson } from "../../../shared/sharing.ts";
import { createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { ShareDialog, shareErrorText } from "./ShareDialog.tsx";

const lee: SharePerson = {
  email: "lee@example.org",
  role: "editor",
  inviteId: "1",
  status: "pending",
};

test("the first invitation begins the share, the next ones join it, and a removal is chosen twice", async () => {
  const view = { kind: "folder", docId: "f", collectionId: "c" } as const;
  const gone = { ...lee, status: "revoked" as const };
  const bridge = createFakeBridge([], {
    // Only the first address succeeds; any other throws, which makes the second invitation fail.
    shareFolder: (_id, [person]) => {
      if (person!.email !== lee.email) throw new Error("This device can't sync just now.");
      return { ...view, people: [lee] };
    },
    // The answer holds the same address twice, once revoked and once pending. Their invite ids "1"
    // and "2" tell the rows apart.
    shareRemovePerson: () => ({ ...view, people: [gone, { ...lee, inviteId: "2" }] }),
  });
  const page = await mountPage(
    <ShareDialog
      target={{ kind: "folder", docId: "f" }}
      label="Holidays"
      collectionId={null}
      people={[]}
      onClose={() => {}}
    />,
    bridge,
  );
  const field = () => document.querySelector<HTMLInputElement>("input")!;

  // This address fails the dialog's own check, so it must not appear among the calls compared at
  // the end.
  await page.type("input", "lee@example");
  await page.click("Invite");
  expect(page.text()).toContain("Enter a valid email address, e.g. name@example.com.");
  // The surrounding spaces must be gone in the recorded call, and the field is emptied after a
  // success.
  await page.type("input", " lee@example.org ");
  await page.click("Invite");
  expect(field().value).toBe("");

  await page.type("input", "jo@example.org");
  await page.click("Invite");
  expect(page.text()).toContain("This device can't sync just now.");
  // A failed invitation leaves the address in the field for another try.
  expect(field().value).toBe("jo@example.org");

  // The first click only opens the choice; the second makes the call, with the mode "stop".
  await page.click("Remove…");
  await page.click("Stop sharing");
  // This person was removed here, and has been invited again from another device.
  const rows = [...document.querySelectorAll("li")].map((row) => row.textContent);
  // The removed row has a plain role text and no controls, so it is compared whole. The invited
  // row also contains a select and buttons, so only its beginning is.
  expect(rows).toEqual([
    "lee@example.orgRemovedCan edit",
    expect.stringContaining("lee@example.orgInvited"),
  ]);
  // Both invitations name the document "f", although the collection is known after the first. The
  // removal uses "c", which can only have come from the first answer, as the prop was null.
  expect(bridge.calls.map(({ key, args }) => [key, ...args])).toEqual([
    ["shareFolder", "f", [{ email: "lee@example.org", role: "editor" }]],
    ["shareFolder", "f", [{ email: "jo@example.org", role: "editor" }]],
    ["shareRemovePerson", "c", "lee@example.org", "stop"],
  ]);
});

test("somebody whose sharing ended without the owner's doing can be invited again", async () => {
  const gone = { ...lee, status: "revoked", hasLeft: true } as const;
  const view = { kind: "folder", docId: "f", collectionId: "c" } as const;
  const bridge = createFakeBridge([], {
    // The old entry is still in the answer, ahead of the new one. The dialog has to hide it.
    shareFolder: () => ({ ...view, people: [gone, { ...lee, inviteId: "2" }] }),
  });
  const page = await mountPage(
    <ShareDialog
      target={{ kind: "folder", docId: "f" }}
      label="Holidays"
      collectionId="c"
      people={[gone]}
      onClose={() => {}}
    />,
    bridge,
  );
  expect(page.text()).toContain("lee@example.orgNo longer in it");
  await page.click("Invite lee@example.org again");
  expect(page.text()).not.toMatch(/No longer in it|Removed/);
  expect(page.text()).toContain("Invited");
});

// The first three messages are reworded and the last two come through unchanged. "generate"
// contains "rate", which must not be mistaken for a rate limit.
test.each([
  ["HTTP 429", "Too many invites for now — try again later."],
  ["Rate limit reached", "Too many invites for now — try again later."],
  ["invalid target", "Enter a valid email address, e.g. name@example.com."],
  ["That is your own address.", "That is your own address."],
  ["Could not generate a key", "Could not generate a key"],
])("a refusal that reads “%s” is told as “%s”", (message, told) => {
  expect(shareErrorText(new Error(message))).toBe(told);
});
