import { expect, test } from "vitest";
import type { PublicWorkspace } from "../../shared/workspaces.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import {
  workspacePlugin,
  type SharedWorkspacesService,
  type WorkspaceInvitation,
  type WorkspaceToolsHost,
} from "./workspaces.ts";

/**
 * The owner id has to agree with the role: "me" is also the account id that `status` gives when
 * signed in, while "ann" stands for somebody else.
 */
const shared = (
  role: "owner" | "member",
  status: "active" | "pending" | "unshared" = "active",
) => ({
  shared: { role, status, owner: role === "owner" ? "me" : "ann" },
});

/** Workspaces named "Home" (open), "Team" (the user's own, shared) and "Club" (someone else's). */
async function opened({ signedIn = true } = {}) {
  const workspaces: PublicWorkspace[] = [];
  const add = (id: string, name: string, more: Partial<PublicWorkspace> = {}) => {
    const rest = { icon: "🗂️", encrypted: false, createdAt: 0, rememberOnDevice: false };
    // `more` is spread last so that it can override the defaults, as the "Choir" workspace does
    // with `pendingSetup` and `encrypted`.
    workspaces.push({ id, name, ...rest, pendingSetup: false, ...more });
    return id;
  };
  add("w1", "Home");
  add("w2", "Team", shared("owner"));
  add("w3", "Club", shared("member"));

  const log: string[] = [];
  // Maps an exact log line, such as "share new", to the message its call should fail with. The key
  // "invites" is special: it makes `incomingInvites` fail, which writes no log line.
  const failing = new Map<string, string>();
  const did = async (line: string) => {
    // The line is logged before the failure is thrown, so a failed call shows in the log too. The
    // test of a failing `unshare w2` relies on that.
    log.push(line);
    const failure = failing.get(line);
    if (failure) throw new Error(failure);
  };
  const invites: WorkspaceInvitation[] = [];
  const service: SharedWorkspacesService = {
    incomingInvites: async () => {
      if (failing.has("invites")) throw new Error(failing.get("invites"));
      return invites;
    },
    share: (id) => did(`share ${id}`),
    invite: (id, email) => did(`invite ${email} to ${id}`),
    pendingInvites: async () => [{ email: "cy@example.org", sentAt: "2024-01-01T00:00:00.000Z" }],
    cancelInvite: (id, email) => did(`cancel ${email} to ${id}`),
    members: async () => [
      { account: "me", email: "me@example.org", role: "owner" },
      { account: "bo", email: "Bo@example.org", role: "member" },
    ],
    remove: (id, account) => did(`remove ${account} from ${id}`),
    unshare: (id) => did(`unshare ${id}`),
    // The returned id differs from the invite's id, so a test can tell which of the two the tool
    // passes on.
    accept: async (id) => {
      await did(`accept ${id}`);
      return "w9";
    },
    leave: (id) => did(`leave ${id}`),
  };
  const host = {
    activeId: "w1" as string | undefined,
    account: () => ({
      sharedWorkspaces: () => (signedIn ? service : undefined),
      status: () => ({ accountId: signedIn ? "me" : null }),
      declineInvite: (id: string) => did(`decline ${id}`),
    }),
  };
  const asked: string[] = [];
  // An object rather than a plain boolean, because the plugin's callback reads it at each question
  // and a test changes it after `opened` has returned.
  const answer = { approved: true };
  const tools: WorkspaceToolsHost = {
    account: host.account,
    list: () => workspaces,
    activeId: () => host.activeId,
    // Without the condition, an `icon` of undefined would be spread over the default icon.
    create: ({ name, icon }) => add("new", name, icon ? { icon } : {}),
    // Goes to the same log as the service calls, which lets a test check that the host is told
    // after a change and not before it.
    changed: () => log.push("changed"),
  };
  const plugin = workspacePlugin(tools, async ({ title, text }) => {
    asked.push(`${title} ${text}`);
    return answer.approved;
  });
  return {
    ...(await openTools([plugin])),
    add,
    log,
    asked,
    answer,
    failing,
    invites,
    host,
    workspaces,
  };
}

test("workspaces are listed with their sharing and the waiting invites", async () => {
  const { call, invites, failing, add } = await opened();
  add("w4", "Choir", { ...shared("member", "pending"), encrypted: true, pendingSetup: true });
  const list = await call("workspace_list");
  expect(list.workspaces.map((row: { sharing: string }) => row.sharing)).toEqual([
    "private",
    "shared-by-you",
    "shared-with-you",
    "joining",
  ]);
  // `toEqual` on the whole row also shows that flags which don't apply are left out: "Home" has no
  // `passwordProtected` key, not one set to false.
  expect(list.workspaces[0]).toEqual({
    id: "w1",
    name: "Home",
    icon: "🗂️",
    sharing: "private",
    current: true,
  });
  expect(list.workspaces[3]).toMatchObject({
    passwordProtected: true,
    notYetOpenedOnThisDevice: true,
  });
  expect(list).not.toHaveProperty("invites");

  invites.push({ id: "i1", name: "Band", expiresAt: "soon" });
  expect((await call("workspace_list")).invites).toEqual([
    { id: "i1", workspace: "Band", from: null, expiresAt: "soon" },
  ]);
  // The invites can't be fetched, yet the call still succeeds and carries the reason next to the
  // workspaces.
  failing.set("invites", "offline");
  expect(await call("workspace_list")).toMatchObject({ invitesUnavailable: "offline" });
});

test("nobody is let in, removed, joined or left without the user's word", async () => {
  const { call, refusal, log, asked, answer, invites } = await opened();
  answer.approved = false;
  const declined = "The user declined. Nothing was changed.";
  const invite = ["eve@example.org"];
  expect(await refusal("workspace_share", { invite })).toBe(declined);
  expect(await refusal("workspace_create", { name: "Trap", invite })).toBe(declined);
  const workspace = "w2";
  const person = "bo@example.org";
  expect(await refusal("workspace_remove_member", { workspace, person })).toBe(declined);
  expect(await refusal("workspace_unshare", { workspace })).toBe(declined);
  expect(await refusal("workspace_leave", { workspace: "w3" })).toBe(declined);
  invites.push({ id: "i1", name: "Home", fromEmail: "eve@example.org", expiresAt: "" });
  expect(await refusal("workspace_join", { invite: "Home" })).toBe(declined);
  // An empty log covers the creation as well: "Trap" wasn't made, or there would be a "changed"
  // line.
  expect(log).toEqual([]);
  expect(asked).toHaveLength(6);
  expect(asked[0]).toMatch(/^Share “Home”\? .*eve@example.org/);
  // The earlier no to sharing "Home" counts here although this call names nobody to invite, since
  // the question has the same title. The user isn't asked again and the count stays at six.
  // Reading the members needs no question either.
  expect(await refusal("workspace_share", {})).toBe(declined);
  await call("workspace_members", { workspace });
  expect(asked).toHaveLength(6);
});

test("a workspace is found by id, then by its only name, and is the open one when unnamed", async () => {
  const { call, refusal, add, host } = await opened();
  const members = (workspace?: string) => call("workspace_members", { workspace });
  expect(await members()).toEqual({ workspace: "Home", sharing: "private", people: [] });
  // The new workspace has the id "Home", which is also the name of w1. Looking up "Home" must now
  // give "Garden", because an id wins over a name.
  add("Home", "Garden");
  expect(await members("Home")).toMatchObject({ workspace: "Garden" });
  expect(await members(" garden ")).toMatchObject({ workspace: "Garden" });

  add("f1", "Family");
  // The trailing space and the small letter make this a different string, but for the lookup it is
  // the same name as "Family", so "FAMILY" matches both and neither is picked.
  add("f2", "family ");
  expect(await refusal("workspace_members", { workspace: "FAMILY" })).toBe(
    'More than one workspace is called "FAMILY" — use its id: f1, f2.',
  );
  expect(await refusal("workspace_members", { workspace: "Work" })).toMatch(
    /^No workspace called "Work"\. The user has: Home, Team, /,
  );
  // The other way to name no workspace: with none open there is nothing to fall back on, so the
  // tool refuses.
  host.activeId = undefined;
  expect(await refusal("workspace_share")).toBe("No workspace is open here — name the workspace.");
});

test("a new workspace with people to invite is shared, and stays when that fails", async () => {
  const { call, refusal, log, failing, workspaces } = await opened();
  // Four entries that come down to two addresses: the second equals the first once trimmed, and
  // the empty one is dropped.
  const invite = ["a@example.org", " a@example.org", "", "b@example.org"];
  expect(await refusal("workspace_create", { name: "Trip", invite: ["a@b", "c d@e.f"] })).toBe(
    "Not an email address: a@b, c d@e.f.",
  );
  // Still the three workspaces of `opened`, so a bad address stops the call before anything is
  // created.
  expect(workspaces).toHaveLength(3);

  failing.set("invite a@example.org to new", "blocked");
  expect(await call("workspace_create", { name: " Trip ", invite })).toMatchObject({
    id: "new",
    name: "Trip",
    sharing: "shared-by-you",
    invited: ["b@example.org"],
    notInvited: [{ email: "a@example.org", reason: "blocked" }],
  });
  // The host is told once for the new workspace and once for sharing it, and the invites follow
  // without a notice of their own. The blocked address comes first here, which shows that the next
  // one is still tried.
  expect(log).toEqual([
    "changed",
    "share new",
    "changed",
    "invite a@example.org to new",
    "invite b@example.org to new",
  ]);

  failing.set("share new", "no server");
  expect(await call("workspace_create", { name: "Trip", share: true })).toMatchObject({
    sharing: "private",
    shareFailed: "no server",
  });
  // Signed out, the workspace is made all the same, and the result says why it wasn't shared.
  const signedOut = await opened({ signedIn: false });
  expect(await signedOut.call("workspace_create", { name: "Trip", share: true })).toMatchObject({
    shareFailed: "Sign in to share workspaces.",
  });
});

test("the owner shares, removes people, withdraws invites and ends the sharing", async () => {
  const { call, refusal, log, failing } = await opened();
  const team = { workspace: "Team" };
  expect(await call("workspace_share", { invite: [] })).toMatchObject({ newlyShared: true });
  expect(await call("workspace_share", team)).not.toHaveProperty("newlyShared");
  expect(await call("workspace_members", team)).toMatchObject({
    people: [
      { email: "me@example.org", role: "owner", you: true },
      { email: "Bo@example.org", role: "member" },
    ],
    invited: [{ email: "cy@example.org" }],
  });

  const remove = (person: string) => call("workspace_remove_member", { ...team, person });
  // The address is matched without regard to case, and the result gives it as the service spells
  // it.
  expect(await remove("bo@example.org")).toMatchObject({ removed: "Bo@example.org" });
  // Nobody among the members has this address, so the tool goes on to the unanswered invites and
  // withdraws the one it finds there.
  expect(await remove("CY@example.org")).toMatchObject({ inviteWithdrawn: "cy@example.org" });
  const refused = (person: string) => refusal("workspace_remove_member", { ...team, person });
  expect(await refused("me@example.org")).toMatch(/^That's the user — they own "Team"\./);
  expect(await refused("di@example.org")).toBe(
    'di@example.org isn\'t in "Team" and has no invite waiting.',
  );

  failing.set("unshare w2", "This device can't sync just now, so nobody was removed. Try again.");
  expect(await refusal("workspace_unshare", team)).toMatch(/^This device can't sync/);
  // "changed" follows although `unshare` failed, since part of the work may have been done by
  // then.
  expect(log.slice(-2)).toEqual(["unshare w2", "changed"]);
  expect(await refusal("workspace_unshare", { workspace: "Home" })).toBe(
    '"Home" is private — nobody else is in it.',
  );
  expect(await refusal("workspace_share", { workspace: "Club" })).toBe(
    '"Club" is someone else\'s. Only its owner can share it or add people.',
  );
});

test("a member leaves, and a waiting join is withdrawn", async () => {
  const { call, refusal, add } = await opened();
  add("w4", "Choir", shared("member", "pending"));
  expect(await call("workspace_leave", { workspace: "Club" })).toMatchObject({ left: true });
  // The exact match also rules out the `left` flag and the note about a private copy, which belong
  // to leaving a workspace the user was already in.
  expect(await call("workspace_leave", { workspace: "Choir" })).toEqual({
    workspace: "Choir",
    joinWithdrawn: true,
  });
  expect(await refusal("workspace_leave", { workspace: "Team" })).toBe(
    'The user owns "Team". To stop sharing it, use workspace_unshare.',
  );
  expect(await refusal("workspace_leave")).toBe(
    "\"Home\" isn't someone else's shared workspace, so there is nothing to leave.",
  );
});

test("an invite is taken up by id, workspace name or inviter", async () => {
  const { call, refusal, log, invites } = await opened();
  expect(await refusal("workspace_join", { invite: "Band" })).toBe(
    "No workspace invites are waiting for the user.",
  );
  // The second invite is named "i1", like the id of the first, to check that the id is tried
  // first. Both come from the same person, which makes her address ambiguous.
  invites.push(
    { id: "i1", name: "Band", fromEmail: "ann@example.org", expiresAt: "" },
    { id: "i2", name: "i1", fromEmail: "ann@example.org", expiresAt: "" },
    { id: "i3", name: "Book club", expiresAt: "" },
  );
  expect(await refusal("workspace_join", { invite: "Ann@example.org" })).toBe(
    'More than one invite matches "Ann@example.org" — use its id: i1, i2.',
  );
  expect(await refusal("workspace_join", { invite: "Chess" })).toBe(
    'No invite matches "Chess". Waiting: Band from ann@example.org (id i1); i1 from ann@example.org (id i2); Book club from someone (id i3).',
  );
  expect(await call("workspace_join", { invite: "i1" })).toMatchObject({
    workspace: "Band",
    id: "w9",
    sharing: "joining",
  });
  // The switch arrives as the text "true" and must still count as a yes.
  expect(await call("workspace_join", { invite: "book club", decline: "true" })).toEqual({
    workspace: "Book club",
    declined: true,
  });
  // Declining leaves no "changed" line, because no workspace was added or altered by it.
  expect(log).toEqual(["accept i1", "changed", "decline i3"]);
});
