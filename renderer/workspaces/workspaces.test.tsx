/*
 * Tests the workspace menu and its dialogs through the whole App, and the items for copying a
 * document on their own. A fake bridge supplies the answers and records the calls; the tests act
 * by clicks and keys, then look at the page and at the recorded arguments. Answers are functions,
 * so a test can change what they return and push an event to imitate another device.
 */
import { expect, test } from "vitest";
import type { PublicWorkspace } from "../../shared/workspaces.ts";
import { createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { App } from "../shell/App.tsx";
import { CopyToWorkspaceItems } from "./CopyToWorkspaceItems.tsx";

/**
 * The name equals the id unless fields replaces it, which is why a button is called "Delete Trip"
 * for the id "Trip". The fields are spread last, so they win over the defaults.
 */
function aWorkspace(id: string, fields: Partial<PublicWorkspace> = {}): PublicWorkspace {
  return {
    id,
    name: id,
    icon: "🌱",
    encrypted: false,
    createdAt: 0,
    rememberOnDevice: false,
    pendingSetup: false,
    ...fields,
  };
}

const HOME = aWorkspace("home");
/**
 * Gives the fields for aWorkspace. There is no ownerEmail in them, so whoseWorkspace says
 * "somebody else" for a member.
 */
const sharing = (status: "active" | "pending", role: "owner" | "member" = "member") => ({
  shared: { status, role, owner: "o" },
});

/**
 * The answers are spread after the defaults and may replace even workspacesList. Tests whose list
 * changes on the way do that, and pass an empty array for workspaces.
 */
async function openMenu(workspaces: PublicWorkspace[], answers = {}) {
  const bridge = createFakeBridge([], {
    workspacesList: () => workspaces,
    sharedWorkspaceInvites: () => [],
    ...answers,
  });
  const page = await mountPage(<App />, bridge);
  await page.settle(() => document.querySelector<HTMLElement>(".switcher")!.click());
  // Gives one array of arguments for each matching call, so a single rename is [["home",
  // "Garden"]] and no call is []. The calls are filtered anew each time it is used.
  const asked = (...keys: string[]) =>
    bridge.calls.filter(({ key }) => keys.includes(key)).map(({ args }) => args);
  return { page, bridge, asked };
}

const menuText = () => document.querySelector(".switcher-menu")?.textContent;
/**
 * The key goes to whatever has the focus, and must bubble because React listens further up in the
 * document.
 */
const press = (key: string) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));

const theirs = { ...sharing("active").shared, ownerEmail: "ben@home.example" };
test.each([
  { name: "alone", fields: {}, whose: undefined },
  { name: "with others", fields: sharing("active", "owner"), whose: "Shared by you" },
  { name: "as Ben's guest", fields: { shared: theirs }, whose: "ben@home.example" },
])("whoever writes $name sees it at the name of the workspace", async ({ fields, whose }) => {
  await openMenu([aWorkspace("home", fields)]);
  const shown = document.querySelector(".switcher .workspace-name")!.children;
  // filter(Boolean) takes out the undefined of a workspace that isn't shared, so there the name
  // must be the only line.
  expect([...shown].map((line) => line.textContent)).toEqual(["home", whose].filter(Boolean));
});

test("a name is written once, trimmed, and only when it is another one", async () => {
  const { page, asked } = await openMenu([HOME], { workspaceRename: () => [HOME] });
  const rename = async (name: string, key: string) => {
    await page.click("Edit home");
    await page.type(".switcher-edit input", name);
    await page.settle(() => press(key));
  };
  // A blank name, the same name with spaces around it, and Escape: none of the three may reach the
  // bridge.
  await rename("  ", "Enter");
  await rename(" home ", "Enter");
  await rename("Elsewhere", "Escape");
  expect(asked("workspaceRename")).toEqual([]);
  await rename(" Garden ", "Enter");
  expect(asked("workspaceRename")).toEqual([["home", "Garden"]]);
});

test("a join waits among the invitations, and saying no to one is asked about", async () => {
  const invite = { id: "i", name: "Choir", icon: "🎨", expiresAt: "2026-03-02T08:00:00.000Z" };
  const trip = aWorkspace("Trip", sharing("pending"));
  const { page, asked } = await openMenu([HOME, trip], {
    sharedWorkspaceInvites: () => [invite],
    sharedWorkspaceAccept: () => {
      throw new Error("That invite has expired.");
    },
    sharedWorkspaceDecline: () => {},
  });
  // textContent joins neighbouring elements without a space, hence "ChoirSomeone".
  expect(menuText()).toContain("ChoirSomeone");
  expect(menuText()).toContain("TripWaiting for the owner to let you in✕");
  // It is the only workspace, so it can't be deleted.
  expect(() => page.button("Delete home")).toThrow();

  // Join only opens a question. Nothing is sent before the main button of that dialog is clicked.
  await page.click("Join");
  expect(asked("sharedWorkspaceAccept")).toEqual([]);
  await page.settle(() => new Promise((done) => setTimeout(done, 1100)));
  await page.settle(() => document.querySelector<HTMLElement>(".dialog .primary")!.click());
  expect(menuText()).toContain("That invite has expired.");
  // The first click only asks, and the second one sends the answer.
  await page.click("Decline");
  expect(asked("sharedWorkspaceDecline")).toEqual([]);
  await page.click("Decline");
  expect(asked("sharedWorkspaceDecline")).toEqual([["i"]]);
  // The fake bridge goes on listing the invitation, so its row can't have vanished through a new
  // read.
  expect(menuText()).not.toContain("Choir");
});

test("a workspace that could not be shared is there, and the reason is told", async () => {
  const notShared = "You are offline.";
  const { page, asked } = await openMenu([HOME], {
    workspaceCreate: () => ({ status: "open", activeId: "new", notShared }),
  });
  await page.click("＋ New workspace");
  await page.type(".dialog input", "Trip ");
  await page.click("Create & switch");
  // The space typed after "Trip" is gone, and the icon is the first of WORKSPACE_ICONS, since none
  // was chosen.
  expect(asked("workspaceCreate")).toEqual([
    [{ name: "Trip", icon: "🗂️", copySettings: true, shared: true }],
  ]);
  expect(page.text()).toContain("It was created, but not shared: You are offline.");
});

test("one thing at a time with members, and the dialog goes when the sharing has ended", async () => {
  const members = [
    { account: "o", email: "mira@example.com", role: "owner" as const },
    { account: "m", email: null, role: "member" as const },
  ];
  let left = members;
  // The test settles this promise itself, so it can look at the dialog while the removal is still
  // under way.
  const removal = held<typeof members>();
  let workspaces = [aWorkspace("home", sharing("active", "owner"))];
  const { page, bridge, asked } = await openMenu([], {
    workspacesList: () => workspaces,
    sharedWorkspaceMembers: () => left,
    sharedWorkspaceInvited: () => [{ email: "li@example.org", status: "invited" }],
    sharedWorkspaceRemove: () => removal.promise,
  });
  await page.click("Members…");
  await page.click("Remove m");
  expect(page.text()).toContain('Remove this person from "home"?');
  // The question comes after the list of members in the document, so the last of these buttons is
  // the one that confirms.
  await page.settle(() =>
    [...document.querySelectorAll<HTMLElement>(".dialog .danger")].at(-1)!.click(),
  );
  await page.type(".dialog input", "lee@example.org");
  // An address has been typed, so it is the unfinished removal that keeps the button disabled.
  expect(page.button("Invite").disabled).toBe(true);
  left = members.slice(0, 1);
  await page.settle(() => removal.resolve(left));
  expect(asked("sharedWorkspaceRemove")).toEqual([["home", "m"]]);
  expect(page.text()).not.toContain("Unknown");

  await page.click("Remove li@example.org…");
  expect(page.text()).toContain("Take back the invite to li@example.org?");

  // The next read finds the workspace no longer shared, and useWorkspaceActions then closes the
  // members dialog.
  workspaces = [HOME];
  await page.settle(() => bridge.push({ type: "account-changed" }));
  expect(document.querySelector(".dialog")).toBeNull();
});

test("a copy goes only where this device can write, and says what came along", async () => {
  const bridge = createFakeBridge([], {
    workspacesList: () => [
      HOME,
      aWorkspace("Diary", { encrypted: true }),
      aWorkspace("Choir", sharing("active")),
      aWorkspace("Trip", sharing("pending")),
    ],
    // Only Choir can be written to. Diary is still listed, with the reason why it is locked, while
    // Trip and the open workspace don't appear at all.
    docsCopyTargets: () => ["Choir"],
    docsCopyToWorkspace: () => ({ copied: 3 }),
  });
  const page = await mountPage(<CopyToWorkspaceItems docId="f" title="Recipes" />, bridge);
  await page.click("Copy to workspace…");
  expect(page.text()).toBe(
    "Copy “Recipes” to…🌱 Diary · Locked — unlock it with “Remember on this device”🌱 Choir · shared",
  );
  expect(document.activeElement!.textContent).toBe("Copy “Recipes” to…");
  await page.click("🌱 Choir · shared");
  await page.click("Copy “Recipes” there");
  // The count includes the document itself: 3 copied are "Recipes" and 2 items in it.
  expect(page.text()).toBe("✓ Copied “Recipes” and the 2 items in it to Choir.");
});

test("a new password asks for the one that another device has set meanwhile, and keeps what was typed", async () => {
  const { page, bridge, asked } = await openMenu([HOME], { workspaceSetPassword: () => {} });
  const field = (label: string) => `input[aria-label="${label} password"]`;
  await page.click("Set password…");
  await page.type(field("New"), "plum");
  // The password appears only after "plum" was typed, so the open form has to turn from setting
  // into changing without being mounted anew. Otherwise the text and the focus would be lost.
  bridge.answer({ workspacesList: () => [{ ...HOME, encrypted: true }] });
  await page.settle(() => bridge.push({ type: "account-changed" }));
  expect(document.activeElement!.matches(field("New"))).toBe(true);

  await page.type(field("Confirm"), "plum");
  // Both new entries match here; what is missing is the current password.
  expect(page.button("Save").disabled).toBe(true);
  await page.type(field("Current"), "pear");
  await page.click("Save");
  expect(asked("workspaceSetPassword")).toEqual([
    [{ currentPassword: "pear", newPassword: "plum", remember: true }],
  ]);
});

test.each([
  { name: "is deleted", isGone: false, deletions: [["Trip"]] },
  {
    name: "that another computer has deleted meanwhile is no failure",
    isGone: true,
    deletions: [],
  },
])("a workspace $name", async ({ isGone, deletions }) => {
  let workspaces = [HOME, aWorkspace("Trip")];
  const { page, asked } = await openMenu([], {
    workspacesList: () => workspaces,
    workspaceDelete: () => {
      // Reached only if onDelete doesn't look at the list first. The page would then say that the
      // workspace wasn't deleted.
      if (isGone) throw new Error("unknown workspace: Trip");
      return [HOME];
    },
  });
  await page.click("Delete Trip");
  // The list changes while the question is open, and no event is pushed, so the page still shows
  // Trip when the deletion is confirmed.
  if (isGone) workspaces = [HOME];
  await page.click("Delete");
  expect(page.text()).not.toContain("wasn't deleted");
  expect(asked("workspaceDelete")).toEqual(deletions);
});
