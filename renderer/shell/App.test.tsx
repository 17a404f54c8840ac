/*
 * Mounts the whole App on a fake bridge and checks what the window shows as the host's answers and
 * messages change. A test first sets what the host will say with `bridge.answer`, and then sends
 * an event with `bridge.push` or clicks. That order matters, because a reading started by the
 * event gets the answer that is in place at that moment. Changes run inside `page.settle`, so that
 * the window has caught up before the next expectation. Where the order of answers is the point,
 * `held` gives a promise that the test settles by hand.
 */
import { beforeEach, expect, test } from "vitest";
import type { GrantRequest } from "../../shared/grants.ts";
import type { PublicWorkspace } from "../../shared/workspaces.ts";
import { aDocument, createFakeBridge, type FakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { undoable, undoFor } from "../lib/undo.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { App } from "./App.tsx";

/**
 * The id also serves as the name, so `workspace("Diary", true)` is found in the window as "🌿 Diary
 * 🔒", and an unencrypted "Home" as "🌿 Home".
 */
const workspace = (id: string, encrypted = false): PublicWorkspace => {
  const rest = { createdAt: 0, rememberOnDevice: false, pendingSetup: false };
  return { id, name: id, icon: "🌿", encrypted, ...rest };
};
/**
 * The state of an unlocked workspace. `place` equals the id unless a test gives another one;
 * passing `undefined` also falls back to the id, which the sign-out test uses. App takes `place`
 * as the key of its notices.
 */
const open = (activeId: string, place = activeId) => ({
  activeId,
  place,
  locked: false,
  lockedId: null,
});

let bridge: FakeBridge;
// Each test gets its own bridge and an empty localStorage, so neither answers, recorded calls nor
// stored values pass from one test to the next. Unless a test says otherwise, there are two
// workspaces: Home without a password and Diary with one.
beforeEach(() => {
  localStorage.clear();
  bridge = createFakeBridge([], {
    workspacesList: () => [workspace("Home"), workspace("Diary", true)],
  });
});

test("a locked workspace shows nothing but its lock, and offers the others", async () => {
  bridge.answer({ workspaceState: () => ({ activeId: "Diary", locked: true, lockedId: "Diary" }) });
  const page = await mountPage(<App />, bridge);
  expect(page.text()).toContain("This workspace is password-protected.");
  expect(page.text()).not.toContain("Today");

  // Both ways out of the lock screen fail here, and each must show the host's own message while
  // the screen stays. After the wrong password the field must also be empty again, so that the
  // next attempt doesn't continue the old text.
  bridge.answer({
    workspaceUnlock: () => {
      throw new Error("Incorrect password.");
    },
    workspaceSwitch: () => {
      throw new Error("You can open it once the owner lets you in.");
    },
  });
  await page.type("input[type=password]", "guess");
  await page.click("Unlock");
  expect(page.text()).toContain("Incorrect password.");
  expect(document.querySelector<HTMLInputElement>("input[type=password]")!.value).toBe("");
  await page.click("🌿 Home");
  expect(page.text()).toContain("You can open it once the owner lets you in.");

  // Both answers are in place before the click, so a reading that starts with the click and one
  // that starts with the event both find Home open.
  bridge.answer({
    workspaceSwitch: (id) => ({ status: "open", activeId: id }),
    workspaceState: () => open("Home"),
  });
  await page.click("🌿 Home");
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "Home" }));
  expect(page.text()).toContain("Today");
});

// In the first case Work is missing from the new list; in the second it is still there, but no
// longer encrypted. Either way the lock screen must drop the choice and go back to Diary, the
// workspace that the host reports as locked.
test.each([
  { name: "is deleted", left: [] },
  { name: "loses its password", left: [workspace("Work")] },
])("no password is asked for a workspace that $name elsewhere", async ({ left }) => {
  const others = [workspace("Home"), workspace("Diary", true)];
  bridge.answer({
    workspacesList: () => [...others, workspace("Work", true)],
    workspaceState: () => ({ activeId: null, locked: true, lockedId: "Diary" }),
    workspaceSwitch: (id) => ({ status: "needs-password", id }),
  });
  const page = await mountPage(<App />, bridge);
  // A function, because the heading must be read from the document anew at each expectation.
  const title = () => document.querySelector("h1")!.textContent;
  // Work needs a password, so the lock screen now asks for that one, although the host's state
  // still names Diary. The first account message, with an unchanged list, must leave this choice
  // alone; only the shorter or changed list ends it.
  await page.click("🌿 Work 🔒");
  await page.settle(() => bridge.push({ type: "account-changed" }));
  expect(title()).toBe("Work");

  bridge.answer({ workspacesList: () => [...others, ...left] });
  await page.settle(() => bridge.push({ type: "account-changed" }));
  expect(title()).toBe("Diary");
});

test("the bar of what rings is that of the open workspace", async () => {
  const ringing = (id: string) => aDocument({ id, type: "timer", data: { status: "ringing" } });
  // Documents and state are replaced before the event is sent, because the window reads them when
  // it hears of the switch. The call before `mountPage` just prepares what the first reading will
  // find.
  const switchTo = (activeId: string, timer: string) => {
    bridge.docs.clear();
    bridge.docs.set(timer, ringing(timer));
    bridge.answer({ workspaceState: () => open(activeId) });
    bridge.push({ type: "workspace-switched", activeId });
  };
  switchTo("Diary", "Pills");
  const page = await mountPage(<App />, bridge);
  // Gives undefined when there is no bar, and then `toContain` fails, so a missing bar can't pass
  // unnoticed.
  const bar = () => document.querySelector(".ringing")?.textContent;
  expect(bar()).toContain("Pills is ringing.");
  await page.settle(() => switchTo("Home", "Eggs"));
  expect(bar()).toContain("Eggs is ringing.");
});

test("from the click on another workspace, nobody writes in the one that is still shown", async () => {
  // The switch stays unanswered until the test resolves it, which holds open the short time
  // between the click and the new workspace.
  const opening = held<{ status: "open"; activeId: string }>();
  bridge.answer({ workspaceState: () => open("Home"), workspaceSwitch: () => opening.promise });
  const page = await mountPage(<App />, bridge);
  const isInert = () => document.querySelector(".shell")!.hasAttribute("inert");
  // The first click opens the menu of workspaces, the second chooses Diary. From then on App finds
  // the active id equal to the one being left, and AppShell makes its whole frame inert.
  await page.click("🌿Home");
  await page.click("🌿Diary");
  expect(isInert()).toBe(true);
  await page.settle(() => opening.resolve({ status: "open", activeId: "Diary" }));
  expect(isInert()).toBe(false);
});

test("a slow answer about the workspace left behind does not bring it back", async () => {
  const late = held<ReturnType<typeof open>>();
  const page = await mountPage(<App />, bridge);
  // Set only after mounting, so that the first reading isn't held up. The event for Home starts a
  // reading that hangs, the lock of Diary starts a second one that is answered at once, and then
  // the first comes in last. If answers were shown in order of arrival, Home would reappear over
  // the lock.
  bridge.answer({ workspaceState: () => late.promise });
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "Home" }));
  bridge.answer({ workspaceState: () => ({ activeId: "Diary", locked: true, lockedId: "Diary" }) });
  await page.settle(() => bridge.push({ type: "workspace-locked", id: "Diary" }));
  await page.settle(() => late.resolve(open("Home")));
  expect(page.text()).toContain("password-protected");
});

test("an unlocked workspace appears whichever of two readings comes through", async () => {
  const page = await mountPage(<App />, bridge);
  bridge.answer({
    workspaceSwitch: (id) => ({ status: "needs-password", id }),
    workspaceState: () => ({ activeId: "Diary", locked: true, lockedId: "Diary" }),
  });
  await page.settle(() => bridge.push({ type: "workspace-locked", id: "Diary" }));
  await page.click("🌿 Home");

  // The workspace is open, and at the same moment there is a message about the account.
  bridge.answer({
    workspaceUnlock: (input) => ({ status: "open", activeId: input.id }),
    workspaceState: () => open("Home"),
  });
  await page.type("input[type=password]", "right");
  // Both events are sent in one go, so the second reading can begin before the first is answered.
  // The lock screen has to go whichever of them is used.
  await page.settle(() => {
    bridge.push({ type: "workspace-switched", activeId: "Home" });
    bridge.push({ type: "account-changed" });
  });
  expect(page.text()).not.toContain("password-protected");
});

test("the screens of plugins are read again when a plugin changes, and not for every edit", async () => {
  bridge.answer({ workspaceState: () => open("Home") });
  const page = await mountPage(<App />, bridge);
  // Mounting already reads the views, so the test compares with the count at that point instead of
  // with a fixed number.
  const readings = () => bridge.calls.filter(({ key }) => key === "uiViews").length;
  const before = readings();
  const change = (type: string) =>
    page.settle(() =>
      bridge.push({ type: "docs-changed", changed: { types: [type], ids: ["a"] } }),
    );
  // AppShell reads the views again if the changed types include "plugin" or if there are no types
  // at all. A note is neither, so the count stays; the plugin adds exactly one.
  await change("note");
  expect(readings()).toBe(before);
  await change("plugin");
  expect(readings()).toBe(before + 1);
});

test("a workspace that did not open says why, and can be tried again or left", async () => {
  const failure = { id: "Home", message: "Its file documents.db is damaged." };
  bridge.answer({
    // Nothing is active and nothing is locked, so App passes by the lock screen and comes to the
    // failure. The other workspaces must remain open to a click, or one damaged file would shut
    // the user out of all of them.
    workspaceState: () => ({ activeId: null, locked: false, lockedId: null, failure }),
    workspaceRetry: () => {
      throw new Error("The disk is gone.");
    },
  });
  const page = await mountPage(<App />, bridge);
  expect(page.text()).toContain("Home didn't open");
  expect(page.text()).toContain("documents.db is damaged");
  expect(page.button("🌿 Diary 🔒").disabled).toBe(false);
  await page.click("Try again");
  expect(page.text()).toContain("The disk is gone.");

  // The retry and the state agree on Home, so the result holds even if the state is read again
  // after the retry.
  bridge.answer({ workspaceRetry: () => open("Home"), workspaceState: () => open("Home") });
  await page.click("Try again");
  expect(page.text()).toContain("Today");
});

test("a sign-in that ended elsewhere is said, and signing in again begins with one click", async () => {
  const status = await bridge.api.accountStatus();
  bridge.answer({
    accountStatus: () => ({ ...status, sessionEnded: true }),
    // Two notices are shown together. Dismissing the warning must not take away the one about the
    // sign-in, whose button is clicked next.
    workspaceState: () => ({ ...open("Home"), warning: "The conversations were set aside." }),
    accountSignOut: () => ({ ok: true }),
  });
  const page = await mountPage(<App />, bridge);
  expect(page.text()).toContain("You are no longer signed in on this computer.");
  await page.click("Dismiss");
  expect(page.text()).not.toContain("set aside");
  await page.click("Sign in again");
  // `args` is the list of arguments, so this expects one call argument, `{ force: true }`. The
  // last such call is taken, since only the click just made is of interest.
  expect(bridge.calls.findLast(({ key }) => key === "accountSignOut")?.args).toEqual([
    { force: true },
  ]);
});

test("what can be undone ends with its workspace", async () => {
  const page = await mountPage(<App />, bridge);
  const deed = { label: "Deleted “Milk”", revert: async () => {} };
  // The deed is kept outside the component tree, so a new key on AppShell alone would not remove
  // it. It goes because AppShell clears the undo list when it is unmounted, and a change of the
  // active id unmounts it.
  await page.settle(() => undoFor("todo").push(deed));
  bridge.answer({ workspaceState: () => open("Diary") });
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "Diary" }));
  expect(undoable("todo")).toEqual([]);
});

test("words typed to the assistant while a workspace closes wait there, and only there", async () => {
  const chat = "[aria-label='Message the assistant']";
  const words = () => document.querySelector<HTMLTextAreaElement>(chat)!.value;
  // The host answers with no drafts throughout, so the words that come back later can't have come
  // from that answer.
  bridge.answer({ workspaceState: () => open("Garden"), formDraftsGet: () => ({}) });
  const page = await mountPage(<App />, bridge);
  const switchTo = (activeId: string) => {
    bridge.answer({ workspaceState: () => open(activeId) });
    return page.settle(() => bridge.push({ type: "workspace-switched", activeId }));
  };
  await page.type(chat, "When do I sow");
  await switchTo("Work");
  expect(words()).toBe("");
  await switchTo("Garden");
  expect(words()).toBe("When do I sow");

  // An emptied field counts as a change too. The draft is then put as undefined, and the earlier
  // words must not return with the workspace.
  await page.type(chat, "");
  await switchTo("Work");
  await switchTo("Garden");
  expect(words()).toBe("");
});

test("words typed during a sign-out are not shown to the next account", async () => {
  const chat = "[aria-label='Message the assistant']";
  const words = () => document.querySelector<HTMLTextAreaElement>(chat)!.value;
  bridge.answer({ workspaceState: () => open("default"), formDraftsGet: () => ({}) });
  const page = await mountPage(<App />, bridge);
  const first = await assistant.accountStatus();
  // Both accounts have a workspace with the id "default", so the id can't tell them apart; `place`
  // does. For "another" the window first hears signed out with a null account id, then signed in
  // as "another", both with the place "another". Going back to the first account gives the place
  // "default" again.
  const changeTo = async (accountId: string | null) => {
    for (const signedIn of [false, true]) {
      const status = { ...first, signedIn, accountId: signedIn ? accountId : null };
      const place = accountId === first.accountId ? undefined : "another";
      bridge.answer({ accountStatus: () => status, workspaceState: () => open("default", place) });
      await page.settle(() => bridge.push({ type: "account-changed" }));
    }
  };
  await page.type(chat, "My PIN is 4711");
  await changeTo("another");
  expect(words()).toBe("");
  await changeTo(first.accountId);
  expect(words()).toBe("My PIN is 4711");
});

test("what fails after a sign-out is not told to the next account", async () => {
  const deletion = held<PublicWorkspace[]>();
  // The deletion hangs until the test rejects it, so that its failure arrives when nobody is
  // signed in any more.
  bridge.answer({ workspaceState: () => open("Home"), workspaceDelete: () => deletion.promise });
  const page = await mountPage(<App />, bridge);
  const first = await assistant.accountStatus();
  const changeTo = async (accountId: string | null) => {
    const status = { ...first, signedIn: accountId !== null, accountId };
    bridge.answer({ accountStatus: () => status });
    await page.settle(() => bridge.push({ type: "account-changed" }));
  };
  await page.settle(() => document.querySelector<HTMLElement>(".switcher")!.click());
  await page.click("Delete Diary");
  await page.click("Delete");
  await changeTo(null);
  await page.settle(() => deletion.reject(new Error("You have signed out.")));
  await changeTo("another");
  // Shows that the application is really there for the next account. Without this, the absence of
  // the message would prove nothing.
  expect(page.text()).toContain("Today");
  expect(page.text()).not.toContain("wasn't deleted");
});

test("a question of a script waits behind the lock screen of another workspace", async () => {
  const request: GrantRequest = {
    scriptName: "weather",
    description: "Reads the weather.",
    grant: { tools: [], docTypes: ["note"], network: [] },
    expansions: [],
  };
  // The request arrives while the lock screen covers everything. App keeps the requests above its
  // choice of screen, so this one is still there when Home opens.
  bridge.answer({ workspaceState: () => ({ activeId: null, locked: true, lockedId: "Diary" }) });
  const page = await mountPage(<App />, bridge);
  await page.settle(() => bridge.push({ type: "grant-request", id: "one", request }));
  expect(page.text()).not.toContain("weather");
  bridge.answer({ workspaceState: () => open("Home") });
  await page.settle(() => bridge.push({ type: "account-changed" }));
  expect(page.text()).toContain("Allow script “weather”?");
});

test("a question that the host takes back leaves the window", async () => {
  const request = { title: "Start fresh?", text: "All sharing ends.", action: "Start fresh" };
  const page = await mountPage(<App />, bridge);
  await page.settle(() => bridge.push({ type: "grant-request", id: "one", request }));
  expect(page.text()).toContain("Start fresh?");
  // The id ties the withdrawal to the question, so it has to be the one sent with the request.
  await page.settle(() => bridge.push({ type: "grant-withdrawn", id: "one" }));
  expect(page.text()).not.toContain("Start fresh?");
});

/**
 * Real time passes here, because the dialogs under test wait by the clock.
 */
const later = (ms: number) => new Promise((done) => setTimeout(done, ms));

test("capabilities are asked for one after the other, and a reopened workspace asks anew", async () => {
  const request = (scriptName: string): GrantRequest => ({
    scriptName,
    description: "Reads the weather.",
    grant: { tools: [], docTypes: ["note"], network: [] },
    expansions: ["documents of type note"],
  });
  // Keeps the first answer on its way, so that the test can look at the dialog between the click
  // and the host's reply.
  const answered = held<void>();
  bridge.answer({ grantRespond: () => answered.promise });
  const page = await mountPage(<App />, bridge);
  await page.settle(() => {
    for (const name of ["first", "second"])
      bridge.push({ type: "grant-request", id: name, request: request(name) });
  });
  expect(page.text()).toContain("Allow script “first”?");
  expect(page.text()).toContain("all spaces");
  expect(page.text()).not.toContain("second");

  // It may have come under a click that was meant for something else.
  expect(page.button("Allow").disabled).toBe(true);
  // Declining gives nothing away, so it needs no pause. Once Allow is clicked, Decline is disabled
  // as well, so one question can't get two answers.
  expect(page.button("Decline").disabled).toBe(false);
  await page.settle(() => later(1100));
  await page.click("Allow");
  expect(page.button("Decline").disabled).toBe(true);
  await page.settle(() => answered.resolve());
  expect(page.text()).toContain("Allow script “second”?");
  // The second question is still unanswered. A switch drops it, as the reopened workspace will ask
  // for itself.
  await page.settle(() => bridge.push({ type: "workspace-switched", activeId: "home" }));
  expect(page.text()).not.toContain("Allow script");
});

test("what came with a shared workspace is one question, each entry with its own answer", async () => {
  const ask = (id: string) =>
    bridge.push({
      type: "grant-request",
      id,
      request: {
        scriptName: `script ${id}`,
        description: "Counts.",
        grant: { tools: [], docTypes: [], network: [] },
        expansions: ["run on this device"],
        isFromOthers: true,
      },
    });
  const page = await mountPage(<App />, bridge);
  // Waits in two steps, so that what appears during the first is drawn before the second begins.
  const gathered = async () => {
    for (const ms of [900, 1100]) await page.settle(() => later(ms));
  };
  await page.settle(() => ask("a"));
  await page.settle(() => ["b", "c"].forEach(ask));
  await gathered();
  page.button("Allow all");
  // The dialog is already open. A late entry must not slip into a list that the user is reading,
  // so the count stays at 3 and this one is asked afterwards by itself.
  await page.settle(() => ask("late"));
  expect(page.text()).toContain("Allow 3 scripts and plugins?");
  expect(page.text()).not.toContain("script late");

  // Index 1 is "b". Clicking its box takes it out, so the button counts 2, and the host gets three
  // answers: a and c allowed, b declined rather than left waiting.
  await page.settle(() =>
    document.querySelectorAll<HTMLInputElement>(".grant-list input")[1]!.click(),
  );
  await page.click("Allow 2");
  const answers = bridge.calls.filter(({ key }) => key === "grantRespond").map(({ args }) => args);
  expect(answers).toEqual([
    ["a", true],
    ["b", false],
    ["c", true],
  ]);
  await gathered();
  expect(page.text()).toContain("Allow script “script late”?");
});

test("the screens of the application are there when plugins cannot tell of theirs", async () => {
  bridge.answer({
    // AppShell then keeps its empty list of plugin views and hands the message to the sidebar,
    // while the application's own panels are built as usual.
    uiViews: () => {
      throw new Error("no views");
    },
  });
  const page = await mountPage(<App />, bridge);
  expect(page.text()).toContain("Plugin UI failed to load: no views");
  for (const label of ["Home", "Chat", "Notes"]) expect(page.button(label).disabled).toBe(false);
});

test("a note that came back after it was deleted says why, until that is read", async () => {
  const page = await mountPage(<App />, bridge);
  await page.settle(() => bridge.push({ type: "document-returned", title: "Trip" }));
  expect(page.text()).toContain("“Trip” is back.");
  await page.click("Dismiss");
  expect(page.text()).not.toContain("“Trip” is back.");
});
