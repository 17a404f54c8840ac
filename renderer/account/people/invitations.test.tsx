/*
 * Runs the invitation list and the list of blocked senders against a fake bridge and checks what
 * the user reads as well as what is asked of the host. A test hands the bridge its canned answers,
 * mounts one component, works it through clicks and typing, and compares the recorded requests in
 * order. Answers can be replaced halfway, which is how a failure is followed by a success, or an
 * empty list by a full one.
 */
import { expect, test } from "vitest";
import type { IncomingInvite } from "../../../shared/sharing.ts";
import { createFakeBridge, type FakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { BlockedSenders } from "./BlockedSenders.tsx";
import { SharedWithYou } from "./SharedWithYou.tsx";

/**
 * `fields` is spread last, so it wins over the defaults, even with null: `fromEmail: null` gives
 * an invitation without a sender.
 */
function anInvite(fields: Partial<IncomingInvite> = {}): IncomingInvite {
  const createdAt = "2026-03-02T08:00:00.000Z";
  return {
    id: "i1",
    fromEmail: "jo@example.org",
    payload: { role: "viewer" },
    createdAt,
    ...fields,
  };
}

/** All requests except those that read the lists. */
const asked = (bridge: FakeBridge) =>
  bridge.calls.filter(({ key }) => /^share[A-Z]/.test(key)).map(({ key, args }) => [key, ...args]);

test("a sender is blocked only after a question, and a failed block declines nothing", async () => {
  const bridge = createFakeBridge([], {
    // The second invitation has neither a sender nor a role, which brings out the wording
    // "Someone" and "Shared collection" checked below.
    sharesIncoming: () => [anInvite(), anInvite({ id: "i2", fromEmail: null, payload: {} })],
    shareBlockSender: () => {
      throw new Error("Too many requests");
    },
    shareDeclineInvite: () => {},
  });
  const page = await mountPage(<SharedWithYou />, bridge);
  expect(page.text()).toContain("View only · invited");
  expect(page.text()).toContain("Someone shared content with youShared collection");

  // A function, because the dialog isn't on the page yet. It searches by class inside the dialog,
  // since the button that opens it is called "Block" as well.
  const block = () => [...document.querySelectorAll<HTMLElement>(".dialog .danger")][0]!;
  await page.click("Block");
  // The first click only opens the question, so nothing has been asked of the host by now.
  expect(asked(bridge)).toEqual([]);
  await page.settle(() => block().click());
  expect(asked(bridge)).toEqual([["shareBlockSender", "jo@example.org"]]);
  expect(page.text()).toContain("Too many requests");

  bridge.answer({ shareBlockSender: () => {} });
  await page.click("Block");
  await page.settle(() => block().click());
  // `slice(1)` drops the failed attempt. What remains shows the order: the invitation is declined
  // only after the block has gone through.
  expect(asked(bridge).slice(1)).toEqual([
    ["shareBlockSender", "jo@example.org"],
    ["shareDeclineInvite", "i1"],
  ]);
  // It disappears at once, although the host still lists it.
  expect(page.text()).not.toContain("jo@example.org");
});

test("who accepts is told what it still takes until something appears", async () => {
  const bridge = createFakeBridge([], {
    sharesIncoming: () => [anInvite()],
    shareAcceptInvite: () => {},
    sharedWithMe: () => [],
  });
  const page = await mountPage(<SharedWithYou />, bridge);
  await page.click("Accept");
  expect(asked(bridge)).toEqual([]);
  // This waits in real time, so the test takes over a second. The dialog's main button is clicked
  // only after that.
  await page.settle(() => new Promise((done) => setTimeout(done, 1100)));
  await page.settle(() => document.querySelector<HTMLElement>(".dialog .primary")!.click());
  expect(page.text()).toContain("as soon as jo@example.org opens the workspace");
  expect(page.text()).not.toContain("shared content");
});

test("an invitation that comes while the account is looked at can be answered at once", async () => {
  const bridge = createFakeBridge([], { sharesIncoming: () => [] });
  const page = await mountPage(<SharedWithYou />, bridge);
  // The list was empty when the page was mounted. The new answer shows up only if the pushed
  // notice makes the page ask again.
  bridge.answer({ sharesIncoming: () => [anInvite()] });
  const notice = { type: "share", change: "invited" } as const;
  await page.settle(() => bridge.push({ type: "sync-notice", notice }));
  expect(page.text()).toContain("jo@example.org shared content with you");
});

test("a report carries the person, the reason and a trimmed note, and hides the invitation", async () => {
  const bridge = createFakeBridge([], {
    sharesIncoming: () => [anInvite()],
    shareReportSender: () => {},
  });
  const page = await mountPage(<SharedWithYou />, bridge);
  await page.click("Report");
  await page.type("textarea", "  again and again \n");
  await page.click("Report and block");
  // One request covers both the report and the block: no `shareBlockSender` goes out besides it.
  // The reason is "spam" although the test picks none.
  expect(asked(bridge)).toEqual([
    [
      "shareReportSender",
      { email: "jo@example.org", reason: "spam", note: "again and again", inviteId: "i1" },
    ],
  ]);
  // It was the only invitation, and without one the component shows no text at all.
  expect(page.text()).toBe("");
});

test("an address is checked before it is blocked, and sent in lower case", async () => {
  const bridge = createFakeBridge([], { sharesBlocked: () => [], shareBlockSender: () => {} });
  const page = await mountPage(<BlockedSenders />, bridge);
  expect(page.text()).toContain("You haven't blocked anyone.");
  await page.click("Block an address");
  // There is no dot after the @, a form that `looksLikeEmail` turns down too.
  await page.type("input", "jo@example");
  await page.click("Block");
  expect(page.text()).toContain("Enter a valid email address, e.g. name@example.com.");
  expect(asked(bridge)).toEqual([]);

  await page.type("input", " Jo@Example.org ");
  await page.click("Block");
  expect(asked(bridge)).toEqual([["shareBlockSender", "jo@example.org"]]);
  page.button("Block an address");
});
