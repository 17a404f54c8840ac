// Several people on one account server, each in a window of their own.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import {
  eraseAccount,
  openApplication,
  pressTabUntil,
  type OpenApplication,
} from "./application.ts";
import { twoApplications } from "./one-application.ts";

/**
 * This object exists in the page, not in the test process, so it may be used only inside callbacks
 * given to evaluate. Those callbacks are sent over as source text and can't see the test's
 * variables; values such as a note's id have to be passed as an argument.
 */
declare const assistant: AssistantBridge;

const people = twoApplications({ ACCOUNT_SERVER_SIGN_IN_AS: "" });

/**
 * The exact match keeps "Share" from also finding "Share this workspace…". Playwright refuses to
 * click when a locator matches several elements.
 */
const button = ({ page }: OpenApplication, name: string) =>
  page.getByRole("button", { name, exact: true });
/**
 * Without "exact", a string matches any part of the label in any case, so "Join" also finds an
 * entry with more words in it.
 */
const menu = async ({ page }: OpenApplication, name: string | RegExp) => {
  await page.locator(".switcher").click();
  await page.locator(".switcher-menu").getByRole("button", { name }).click();
};
/** Presses a button, and the one of the same name in the question that comes. */
const confirm = async ({ page }: OpenApplication, name: string) => {
  // This first click searches the whole page, so the name must be unique until the question opens.
  // Afterwards two buttons may share it, and the last dialog in the document is the question.
  await page.getByRole("button", { name, exact: true }).click();
  await page.getByRole("dialog").last().getByRole("button", { name, exact: true }).click();
};
/**
 * Opens the menu, presses the entry and answers the question in one go. Where the question itself
 * has to be read first, the test uses menu() and presses the second button itself.
 */
const join = async (app: OpenApplication) => {
  await app.page.locator(".switcher").click();
  await confirm(app, "Join");
};
/**
 * Gives the title as it is at this moment and doesn't wait for a change, so callers wrap it in
 * expect.poll.
 */
const openName = ({ page }: OpenApplication) => page.locator(".switcher").getAttribute("title");

test("two people in one workspace see each other's words arrive, and part with a copy each", async () => {
  const { first: ada, second: ben } = people;
  await Promise.all([ada.signIn("ada@home.example"), ben.signIn("ben@home.example")]);

  await menu(ada, "New workspace");
  await ada.page.getByLabel("Name").fill("Trip");
  await button(ada, "Create & switch").click();
  await expect.poll(() => openName(ada)).toBe("Trip");
  // The menu is opened next, and a dialog still on its way out could cover the switcher.
  await ada.page.getByRole("dialog").waitFor({ state: "detached" });
  await menu(ada, "Members…");
  await ada.page.getByLabel("Email to invite").fill("ben@home.example");
  await button(ada, "Invite").click();
  await ada.page.getByText("Invited ben@home.example. They join once they accept.").waitFor();
  await ada.screenshot("members");
  await button(ada, "Done").click();

  await join(ben);
  // When the owner's application lets him in, the workspace moves from the invitations to the list.
  await ben.page.locator(".switcher-open", { hasText: "Trip" }).click();
  await expect.poll(() => openName(ben)).toBe("Trip");

  // Both change the same list, one after the other.
  for (const person of [ada, ben]) await button(person, "Lists").click();
  await ada.page.getByLabel("New list").fill("Packing");
  await ada.page.keyboard.press("Enter");
  // Ben has only opened the page for lists. The heading can appear in his window only because
  // Ada's new list has reached it.
  await ben.page.getByRole("heading", { name: "Packing" }).waitFor();
  const add = async ({ page }: OpenApplication, item: string) => {
    await page.getByLabel("Add item").fill(item);
    await page.keyboard.press("Enter");
  };
  await add(ada, "Tent");
  // Each side waits for the other's item before going on, so these changes follow one another.
  // Changes at the same moment are tried with the note below.
  await ben.page.locator(".list-items", { hasText: "Tent" }).waitFor();
  await add(ben, "Lamp");
  await ada.page.locator(".list-items", { hasText: "Lamp" }).waitFor();
  await button(ben, "Delete “Tent”").click();
  await ben.page.getByText("Deleted “Tent” for everyone who has it").waitFor();

  // Both write in the same note at the same time.
  for (const person of [ada, ben]) await button(person, "Notes").click();
  await button(ada, "+ New note").click();
  await ada.page.getByRole("textbox", { name: "Title" }).fill("Route");
  const text = ({ page }: OpenApplication) => page.locator(".note-body [contenteditable=true]");
  await text(ada).click();
  await ada.page.keyboard.type("Start in Lyon");
  await ada.page.keyboard.press("ControlOrMeta+s");
  await ben.page.getByRole("treeitem", { name: /Route/ }).click();
  // Ben has to hold Ada's first line before he writes, so that both start from the same text.
  await text(ben).getByText("Start in Lyon").waitFor();
  await text(ben).click();
  // Moves the cursor behind the last character. Otherwise the Enter in write() could split "Start
  // in Lyon" wherever the click had landed. Ada's cursor is already at the end, because she has
  // just typed there.
  await ben.page.keyboard.press("ControlOrMeta+End");
  const write = async (person: OpenApplication, line: string) => {
    await person.page.keyboard.press("Enter");
    await person.page.keyboard.type(line);
    await person.page.keyboard.press("ControlOrMeta+s");
  };
  // Running both at once makes the edits overlap, so neither person has seen the other's line when
  // starting to type.
  await Promise.all([write(ada, "Sleep in Arles"), write(ben, "Swim in Cassis")]);
  for (const person of [ada, ben]) {
    // Three lines in two windows make six checks. The order of the two later lines is left open,
    // since either may end up first.
    for (const line of ["Start in Lyon", "Sleep in Arles", "Swim in Cassis"]) {
      await text(person).getByText(line).waitFor();
    }
  }
  await ben.screenshot("shared-note");

  await menu(ben, "Members…");
  await button(ben, "Leave workspace").click();
  await ben.page.getByText("You keep a private copy of everything up to now.").waitFor();
  // The list of members is still open beneath the question and has a button of the same name, so
  // the search is limited to the last dialog.
  await ben.page
    .getByRole("dialog")
    .last()
    .getByRole("button", { name: "Leave workspace" })
    .click();
  // With first(), this waits until no dialog is left at all: while one of two remains, the locator
  // still finds it.
  await ben.page.getByRole("dialog").first().waitFor({ state: "detached" });
  // The menu offers sharing again, which shows that Ben's copy is private. Cancel leaves it that
  // way.
  await menu(ben, "Share this workspace…");
  await button(ben, "Cancel").click();
  // The copy has to contain what was written while the workspace was shared, Ben's own line
  // included.
  await text(ben).getByText("Swim in Cassis").waitFor();

  await menu(ada, "Members…");
  await button(ada, "Make private").click();
  await ada.page.getByText("You keep the workspace.").waitFor();
  await ada.page.getByRole("dialog").last().getByRole("button", { name: "Make private" }).click();
  await ada.page.getByRole("dialog").first().waitFor({ state: "detached" });
  // As with Ben above, the entry for sharing shows that the workspace is private again, this time
  // for its owner.
  await menu(ada, "Share this workspace…");
});

test("an owner who lost everything begins anew, and the other one reads what it means", async () => {
  const { server, first: ada, second: ben } = people;
  // A third application plays Ada's first computer, while "ada" is a second one on the same
  // account. It is closed halfway through, and "await using" also closes it if the test fails
  // before that.
  await using lost = await openApplication({ environment: server.settings });
  await Promise.all([lost.signIn("ada@home.example"), ben.signIn("ben@home.example")]);
  // Shares through the bridge instead of the screen, because the dialogs are covered by the first
  // test. It runs once for the lost computer and once for the new one, each time on the workspace
  // with the id "default".
  const share = ({ page }: OpenApplication) =>
    page.evaluate(async () => {
      await assistant.workspaceRename("default", "Trip");
      await assistant.sharedWorkspaceShare("default");
      await assistant.sharedWorkspaceInvite("default", "ben@home.example");
    });
  await share(lost);
  await join(ben);
  await ben.page.locator(".switcher-open", { hasText: "Trip" }).click();
  await expect.poll(() => openName(ben)).toBe("Trip");
  // From here on, no running application of Ada's holds the old workspace.
  await lost.close();

  // The sign-in isn't awaited yet, because it stops at a question that the next lines answer.
  // Awaiting it here would keep the test from ever reaching those clicks.
  const signedIn = ada.signIn("ada@home.example");
  await button(ada, "No other device and no backup? Start fresh").click();
  await ada.page.getByText("To share again, you need new invites.").waitFor();
  await ada.screenshot("start-fresh");
  await button(ada, "Start fresh anyway").click();
  await signedIn;

  await ben.page.getByText("You and ada@home.example no longer share “Trip”.").waitFor();
  await ben.screenshot("sharing-ended");
  await button(ben, "OK").click();
  // Gives Ben's private copy a note of its own, so that there is something to bring along when he
  // joins again.
  await ben.page.evaluate(() => assistant.docsCreate({ type: "note", title: "Mine" }));

  await share(ada);
  // Only opens the question, unlike join(), so that its text can be checked before it is answered.
  await menu(ben, "Join");
  await ben.page.getByText("The copy itself stays private.").waitFor();
  await ben.screenshot("join-with-copy");
  await ben.page
    .getByRole("dialog")
    .last()
    .getByRole("button", { name: "Join", exact: true })
    .click();
  // Ada's new start has no notes, and she creates none in this test. The single note that arrives
  // is therefore the one Ben made in his copy.
  await expect
    .poll(() => ada.page.evaluate(async () => (await assistant.docsList({ type: "note" })).length))
    .toBe(1);
});

test("a guest whose account was erased keeps the folder, and joins it again with both sides' words", async () => {
  const { server, first: ada, second: ben } = people;
  await Promise.all([ada.signIn("ada@home.example"), ben.signIn("ben@home.example")]);
  await ada.page.evaluate(async () => {
    const folder = { type: "folder", title: "Recipes", body: "" };
    // The folder's id is needed as the parent of the note, so the folder has to be created first.
    // A parent of null puts it at the top level.
    const { id } = await assistant.notesCreate(folder, null);
    await assistant.notesCreate({ type: "note", title: "Plum cake", body: "500 g plums" }, id);
  });
  const text = ({ page }: OpenApplication) => page.locator(".note-body [contenteditable=true]");
  // Opens the page and the note anew each time, so it works from whatever screen the person is on.
  // End and Enter put the text on a line of its own after what is already there.
  const write = async (person: OpenApplication, line: string) => {
    await button(person, "Notes").click();
    await person.page.getByRole("treeitem", { name: /Plum cake/ }).click();
    await text(person).click();
    await person.page.keyboard.press("ControlOrMeta+End");
    await person.page.keyboard.press("Enter");
    await person.page.keyboard.type(line);
    await person.page.keyboard.press("ControlOrMeta+s");
  };
  // Runs twice, before and after the erasure, and therefore starts by opening the right page in
  // each window.
  const inviteAndAccept = async () => {
    await button(ada, "Notes").click();
    await ada.page.getByLabel("Options for Recipes").click();
    await ada.page.getByRole("menuitem", { name: /Share folder/ }).click();
    await ada.page.getByLabel("Recipient email address").fill("ben@home.example");
    await button(ada, "Invite").click();
    await ada.page.getByText("Invited", { exact: true }).waitFor();
    await button(ada, "Done").click();
    await button(ben, "Account").click();
    await confirm(ben, "Accept");
  };
  await inviteAndAccept();
  await write(ben, "200 g butter");
  await ada.page.getByRole("treeitem", { name: /Plum cake/ }).click();
  // Both sides must have the butter before the account goes, so that it belongs to their common
  // text and only the later lines differ.
  await text(ada).getByText("200 g butter").waitFor();

  await eraseAccount(server.url, "ben@home.example");
  // Ben's application has to notice the erasure first. What he writes next is then written without
  // an account.
  await ben.page.getByText("You are no longer signed in on this computer.").waitFor();
  // The two versions now part: "a pinch of salt" is only in Ben's, "3 eggs" only in Ada's.
  await write(ben, "a pinch of salt");
  await write(ada, "3 eggs");
  await button(ben, "Sign in again").click();
  await button(ben, "Continue").waitFor();
  await ben.signIn("ben@home.example");
  await button(ben, "Notes").click();
  await ben.page.getByRole("treeitem", { name: /Recipes/ }).waitFor();
  // The mark has to disappear on both sides before the second invitation, which would otherwise
  // meet a folder that still counts as shared.
  await ben.page.getByLabel("Shared folder").waitFor({ state: "detached" });
  await ada.page.getByLabel("Shared folder").waitFor({ state: "detached" });

  await inviteAndAccept();
  await button(ben, "Notes").click();
  await ben.page.getByRole("treeitem", { name: /Plum cake/ }).click();
  // Both windows must show all three lines: the common one and the one each side added while
  // apart. A join that kept just one version would lose the salt or the eggs.
  for (const person of [ada, ben]) {
    for (const line of ["200 g butter", "a pinch of salt", "3 eggs"]) {
      await text(person).getByText(line).waitFor();
    }
  }
});

test("whoever may only read is told so, sees changes arrive, and can make none", async () => {
  const { first: ada, second: ben } = people;
  await Promise.all([ada.signIn("ada@home.example"), ben.signIn("ben@home.example")]);
  // The id is handed back to the test because the note is changed later, in a separate call into
  // the page.
  const noteId = await ada.page.evaluate(async () => {
    const { id } = await assistant.notesCreate(
      { type: "folder", title: "Recipes", body: "" },
      null,
    );
    const note = { type: "note", title: "Plum cake", body: "500 g plums" };
    return (await assistant.notesCreate(note, id)).id;
  });

  await button(ada, "Notes").click();
  await ada.page.getByLabel("Options for Recipes").click();
  await ada.page.getByRole("menuitem", { name: /Share folder/ }).click();
  await ada.page.getByLabel("Recipient email address").fill("Ben@home.example");
  await ada.page.getByLabel("Role for new recipient").selectOption("viewer");
  await button(ada, "Invite").click();
  await ada.page.getByText("ben@home.example", { exact: true }).waitFor();
  await ada.screenshot("share-folder");
  await button(ada, "Done").click();
  await ada.page.getByLabel("Shared folder").waitFor();

  await button(ben, "Account").click();
  await ben.page.getByText("ada@home.example shared content with you").waitFor();
  await ben.screenshot("shared-with-you");
  await confirm(ben, "Accept");
  await button(ben, "Notes").click();
  await ben.page.getByRole("treeitem", { name: /Plum cake/ }).click();
  await ben.page.getByText("View only").waitFor();
  await ben.page.getByText("500 g plums").waitFor();
  await ben.screenshot("view-only");
  await ben.page.getByRole("treeitem", { name: /Recipes/ }).click();
  const title = ben.page.getByRole("textbox", { name: "Title" });
  // This and the count below read the state at once, without waiting for it to change. That works
  // because the wait for "View only" came first.
  expect(await title.isEditable()).toBe(false);
  expect(await ben.page.locator("[contenteditable=true]").count()).toBe(0);
  // The plus sign is the full-width character, unlike the one in "+ New note" above. An exact
  // match fails if the two are mixed up.
  await expect.poll(() => button(ben, "＋ Note").isDisabled()).toBe(true);

  // The change bypasses Ada's editor, and Ben doesn't reload anything; the new text has to arrive
  // while he has the folder open.
  await ada.page.evaluate((id) => assistant.docsUpdate(id, { body: "600 g plums" }), noteId);
  await ben.page.getByText("600 g plums").waitFor();

  // The same is tested for the to-dos of a tag.
  await ada.page.evaluate(async () => {
    const todo = { type: "todo", title: "Pick plums", data: { status: "open" }, tags: ["garden"] };
    await assistant.docsCreate(todo);
    await assistant.shareTag("garden", [{ email: "ben@home.example", role: "viewer" }]);
  });
  await button(ben, "Account").click();
  await confirm(ben, "Accept");
  // More than one button on the page can have this name, so the first is taken.
  await button(ben, "To-dos").first().click();
  await button(ben, "Pick plums").waitFor();
  await ben.page.getByLabel("Shared with you as view-only").waitFor();
  await expect.poll(() => ben.page.getByLabel("Pick plums: mark done").isDisabled()).toBe(true);
  await button(ben, "Pick plums").click();
  await ben.page.getByText("you can read this to-do but not change it").waitFor();
  expect(await ben.page.getByRole("textbox", { name: "Title" }).isDisabled()).toBe(true);
  await ben.screenshot("view-only-todo");

  // Somebody who may edit a folder still can't add to it, and is told so.
  await ada.page.evaluate(async () => {
    // The tag "garden" is shared as well by now, so the folder has to be picked out by its kind.
    const share = (await assistant.sharesList()).find(({ kind }) => kind === "folder")!;
    await assistant.shareChangeRole(share.collectionId, "ben@home.example", "editor");
  });
  await button(ben, "Notes").click();
  await ben.page.getByRole("treeitem", { name: /Recipes/ }).click();
  // This button was disabled while Ben was a viewer. The click waits until it is enabled, and so
  // also for the new role to arrive.
  await button(ben, "＋ Note").click();
  await ben.page.getByText("Only you can see this note.").waitFor();
  await ben.screenshot("note-in-a-received-folder");
  await ben.page.getByRole("treeitem", { name: /Plum cake/ }).click();
  // The sentence belongs to the note Ben has just added. On a note that Ada shared it has to go
  // away.
  await ben.page.getByText("Only you can see this note.").waitFor({ state: "detached" });
  // A note of Ben's own, outside the received folder, to serve as the target of the drag.
  const diary = { type: "note", title: "Diary", body: "" };
  await ben.page.evaluate((note) => assistant.notesCreate(note, null), diary);
  const row = (name: RegExp) => ben.page.getByRole("treeitem", { name });
  // Dragging is the other way to take a note out of the folder. It is refused with an explanation,
  // and the note stays where it is.
  await row(/Plum cake/).dragTo(row(/Diary/));
  await ben.page.getByText("so it stays in their folder").waitFor();

  // Both shares are given back, one from its own screen and one from the list in the account.
  await button(ben, "Notes").click();
  await ben.page.getByRole("treeitem", { name: /Recipes/ }).click({ button: "right" });
  await ben.screenshot("leave-shared-folder-menu");
  await ben.page.getByText("Leave shared folder…").click();
  await ben.screenshot("leave-shared-folder");
  await ben.page.getByRole("button", { name: "Leave", exact: true }).click();
  await ben.page.getByRole("treeitem", { name: /Plum cake/ }).waitFor({ state: "detached" });
  await button(ben, "Account").click();
  await ben.page.getByText("To-dos with a tag").waitFor();
  await ben.screenshot("received-shares");
  // This button names the tag, while the one in the question is just "Leave". The exact match
  // there keeps the two apart.
  await ben.page.getByRole("button", { name: "Leave garden" }).click();
  await ben.page.getByRole("button", { name: "Leave", exact: true }).click();
  await ben.page.getByText("To-dos with a tag").waitFor({ state: "detached" });
  // Ben giving back his shares must not take anything from Ada, who still has her note.
  await button(ada, "Notes").click();
  await ada.page.getByRole("treeitem", { name: /Plum cake/ }).waitFor();
});

test("the keyboard alone protects, locks, unlocks, shares and leaves a workspace", async () => {
  const { first: ada, second: ben } = people;
  await Promise.all([ada.signIn("ada@home.example"), ben.signIn("ben@home.example")]);

  /** Presses Tab until this element is reached, like a user without a pointer. */
  const reach = async ({ page }: OpenApplication, name: string) => {
    // Gives the name of the focused element: its label, else its visible text, else its
    // placeholder. An input has no inner text, so without a label it is known by its placeholder.
    // Anything but a button or an input gives "", which matches no name looked for here.
    const focused = () =>
      page.evaluate(() => {
        const at = document.activeElement as HTMLInputElement;
        if (!at.matches("button, input")) return "";
        return at.getAttribute("aria-label") ?? (at.innerText.trim() || at.placeholder || "");
      });
    // Part of the name is enough, so "Members" also stops at "Members…". Upper and lower case do
    // count, and the first match on the way wins.
    await pressTabUntil(page, async () => (await focused()).includes(name));
  };
  const choose = async (app: OpenApplication, name: string) => {
    await reach(app, name);
    await app.page.keyboard.press("Enter");
  };
  const type = async (app: OpenApplication, field: string, text: string) => {
    await reach(app, field);
    await app.page.keyboard.type(text);
  };
  const openMenu = async ({ page }: OpenApplication) => {
    // The switcher gets the focus directly, which gives each walk with Tab a known starting point.
    // Everything after it goes through keys.
    await page.locator(".switcher").focus();
    await page.keyboard.press("Enter");
    await page.locator(".switcher-menu").waitFor();
  };
  const closed = ({ page }: OpenApplication) =>
    page.getByRole("dialog").waitFor({ state: "detached" });

  // This note is how Ben's window later shows that it has really opened Ada's workspace.
  await ada.page.evaluate(() => assistant.docsCreate({ type: "note", title: "Ada's plan" }));
  await openMenu(ada);
  await choose(ada, "Set password");
  await type(ada, "New password", "plum");
  await type(ada, "Confirm password", "plum");
  await ada.page.keyboard.press("Enter");
  await closed(ada);
  await openMenu(ada);
  await choose(ada, "Lock now");
  // The lock screen has to be there before Tab is pressed, or the keys would go to the screen that
  // is just closing.
  await ada.page.getByPlaceholder("Password").waitFor();
  await type(ada, "Password", "plum");
  await ada.page.keyboard.press("Enter");
  await ada.page.getByText("Recent notes").waitFor();

  await openMenu(ada);
  await choose(ada, "Share this workspace");
  await ada.page.getByText("Everyone you add will see and edit everything in it").waitFor();
  await choose(ada, "Share");
  await type(ada, "Email to invite", "ben@home.example");
  await ada.page.keyboard.press("Enter");
  await ada.page.getByText("Invited ben@home.example.").waitFor();

  await openMenu(ben);
  await choose(ben, "Join");
  // The entry in the menu and the button in the question are both found by "Join". Waiting for the
  // question's text keeps the second walk from starting too early.
  await ben.page.getByText("Everybody in this workspace").waitFor();
  await choose(ben, "Join");
  // Lists one word per workspace in the order the bridge returns them. One without sharing counts
  // as "private", so Ben's own and the joined one give ["private", "active"].
  const sharing = () =>
    ben.page.evaluate(async () =>
      (await assistant.workspacesList()).map(({ shared }) => shared?.status ?? "private"),
    );
  await expect.poll(sharing).toEqual(["private", "active"]);

  // The new list is below Ben's own ones.
  await ben.page.keyboard.press("Escape");
  await openMenu(ben);
  // Both entries must be in the menu before the arrow key is pressed. With two of them, a single
  // ArrowDown leads from Ben's own to Ada's.
  await expect.poll(() => ben.page.locator(".switcher-open").count()).toBe(2);
  await ben.page.keyboard.press("ArrowDown");
  await ben.page.keyboard.press("Enter");
  await ben.page.getByText("Ada's plan").first().waitFor();
  await openMenu(ben);
  await choose(ben, "Members");
  // The first press only brings up the question; the second, after its text has appeared, leaves.
  await choose(ben, "Leave workspace");
  await ben.page.getByText("You keep a private copy of everything up to now.").waitFor();
  await choose(ben, "Leave workspace");
  // Ben may keep his copy in the list, so this checks that no workspace is actively shared any
  // more, not how many there are.
  await expect.poll(sharing).not.toContain("active");
});
