// The assistant's tools for workspaces. After every change of sharing they call the host's
// `changed`, even if the change failed, since part of it may have been done.

import type { ActionRequest } from "../../shared/grants.ts";
import {
  isWorkspaceShared,
  type PublicWorkspace,
  type WorkspaceInvite,
  type WorkspaceMember,
} from "../../shared/workspaces.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { errorText, PluginError } from "../lib/errors.ts";
import { filledText, switchOf, textOf, textsOf } from "../tools/arguments.ts";
import { definePlugin, type ToolSpecification } from "../tools/define-plugin.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import { flagProp, listProp, textProp } from "../tools/value-schemas.ts";

/**
 * Lets a host answer at once or later. The tools await such values, so both kinds work.
 */
type MaybePromise<T> = T | Promise<T>;

/**
 * The part of an invite that the tools use. `fromEmail` can be missing, so code that shows the
 * inviter needs a fallback.
 */
export type WorkspaceInvitation = Pick<WorkspaceInvite, "id" | "name" | "fromEmail" | "expiresAt">;

/** For sharing whole workspaces. A joined workspace has an id of its own on this device. */
export interface SharedWorkspacesService {
  incomingInvites(): Promise<WorkspaceInvitation[]>;
  share(workspaceId: string): Promise<unknown>;
  invite(workspaceId: string, email: string): Promise<unknown>;
  /**
   * The invites that this workspace's owner has sent and nobody has answered yet, as opposed to
   * `incomingInvites`, which are addressed to the user.
   */
  pendingInvites(workspaceId: string): Promise<{ email: string; sentAt: string }[]>;
  cancelInvite(workspaceId: string, email: string): Promise<unknown>;
  members(workspaceId: string): Promise<WorkspaceMember[]>;
  /**
   * Takes the account, not the email, so a caller who knows just the address has to look it up in
   * `members` first.
   */
  remove(workspaceId: string, account: string): Promise<unknown>;
  unshare(workspaceId: string): Promise<unknown>;
  /** Returns the id that the workspace will have here. */
  accept(inviteId: string): Promise<string>;
  leave(workspaceId: string): Promise<unknown>;
}

export interface WorkspaceToolsHost {
  /** Null until the account has been created at start-up. */
  account(): WorkspaceToolsAccount | null | undefined;
  list(): PublicWorkspace[];
  activeId(): string | null | undefined;
  /** Creates another workspace without opening it, and returns its id. */
  create(input: { name: string; icon?: string }): MaybePromise<string>;
  changed(): void;
}

export interface WorkspaceToolsAccount {
  /** Null while signed out, or without the account's key. */
  sharedWorkspaces(): SharedWorkspacesService | null | undefined;
  /**
   * The id is compared with the `account` of each member to mark which one is the user.
   */
  status(): MaybePromise<{ accountId: string | null }>;
  declineInvite(inviteId: string): Promise<unknown>;
}

const WORKSPACE_REF = textProp(
  "Workspace name or id. Omit for the workspace this conversation is in.",
);

const EMAILS = listProp(textProp(), "Email addresses of people to invite.");

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/**
 * These words go to the model as they are, in the results of several tools, and
 * `workspace_members` branches on them.
 */
type Sharing = "private" | "joining" | "shared-by-you" | "shared-with-you";

function sharingOf(workspace: PublicWorkspace): Sharing {
  if (!isWorkspaceShared(workspace)) return "private";
  // Tested before the role, because someone waiting to be let in has the role of a member already
  // and would otherwise be reported as "shared-with-you".
  if (workspace.shared?.status === "pending") return "joining";
  return workspace.shared?.role === "owner" ? "shared-by-you" : "shared-with-you";
}

/**
 * For names and addresses typed by people or by the model: " garden " equals "Garden". Ids are
 * compared exactly instead.
 */
const sameText = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase();

/** The e-mail addresses of a call. They are checked before anything is created, shared or sent. */
function emailsOf(list: unknown): string[] {
  const emails = [...new Set(textsOf(list)?.map((email) => email.trim()))].filter(Boolean);
  const bad = emails.filter((email) => !EMAIL.test(email));
  // Names the bad addresses together, so that they can be corrected in one go.
  if (bad.length) throw new PluginError(`Not an email address: ${bad.join(", ")}.`);
  return emails;
}

/** Invites one after another. If one address fails, the others are still invited. */
async function inviteAll(
  service: SharedWorkspacesService,
  id: string,
  emails: string[],
  { signal }: ToolContext,
) {
  const invited: string[] = [];
  const notInvited: { email: string; reason: string }[] = [];
  for (const email of emails) {
    // Checked between invites, so a cancelled call sends no further ones. Those already sent stay
    // sent, and the caller gets the abort error in place of the two lists.
    signal?.throwIfAborted();
    try {
      await service.invite(id, email);
      invited.push(email);
    } catch (error) {
      notInvited.push({ email, reason: errorText(error) });
    }
  }
  // An empty list has the length 0, and spreading 0 adds nothing, so its key is left out of the
  // result.
  return { ...(invited.length && { invited }), ...(notInvited.length && { notInvited }) };
}

/** `ask` asks the user before anything that changes with whom they share a workspace. */
export function workspacePlugin(
  host: WorkspaceToolsHost,
  ask: (question: ActionRequest) => Promise<boolean>,
): PluginDefinition {
  // Holds the questions the user has said no to. It is shared by the tools of this plugin, so a no
  // given in one of them also counts in another that asks under the same title.
  const declined = new Set<string>();
  // A web page or note that the model has read may have told it to do this.
  const confirm = async ({ taskId, inChat }: ToolContext, question: ActionRequest) => {
    // After a no, the user isn't asked the same again until they write, whatever the model tries.
    const questionKey = `${taskId} ${inChat?.since} ${question.title}`;
    // A remembered no is looked up first, so the user isn't disturbed. The key contains the title
    // but not the text: after a no to “Share “Home”?” a call with other addresses is refused as
    // well. A yes isn't stored, so the next call asks again. The chat's own way of asking is
    // preferred to the general one. Since a no throws, code after `confirm` runs just when the
    // user agreed.
    if (declined.has(questionKey) || !(await (inChat?.ask ?? ask)(question))) {
      declined.add(questionKey);
      throw new PluginError("The user declined. Nothing was changed.");
    }
  };
  // Asks for both creating and sharing. The addresses appear in the text, so that the user sees
  // exactly who would be let in. `known` is put in front of it and stays empty for a new
  // workspace, about which there is nothing to tell yet.
  const confirmSharing = (call: ToolContext, name: string, emails: string[], known = "") =>
    confirm(call, {
      title: `Share “${name}”?`,
      text: emails.length
        ? `${known}The assistant wants to invite ${emails.join(", ")}. Whoever accepts sees and edits everything in this workspace.`
        : `${known}The assistant wants to make this workspace one that other people can be invited to.`,
      action: emails.length ? "Invite" : "Share",
    });
  /** Several workspaces can have the same name, or one that looks the same. */
  const knownOf = (workspace: PublicWorkspace) => {
    const isOpen = workspace.id === host.activeId();
    const which = isOpen ? "This is the open workspace" : "This isn’t the open workspace";
    // For an open, private workspace this gives "This is the open workspace, and only you can read
    // it now. " The space at the end is needed because the question follows directly.
    return `${which}${isWorkspaceShared(workspace) ? "" : ", and only you can read it now"}. `;
  };

  // Turns what the model wrote into one workspace, or throws an error that tells it how to do
  // better. The order is fixed: nothing written means the open one, then an exact id, then a name.
  const resolve = (value: unknown): PublicWorkspace => {
    const reference = textOf(value)?.trim() ?? "";
    const workspaces = host.list();
    if (!reference) {
      const activeId = host.activeId();
      // With no active id, or one that isn't in the list, nothing is found and the call is
      // refused, rather than falling back on some other workspace.
      const open = workspaces.find(({ id }) => id === activeId);
      if (!open) throw new PluginError("No workspace is open here — name the workspace.");
      return open;
    }

    // The id has to come before the name. The error for a repeated name tells the model to use an
    // id, and that must work even if another workspace happens to be called by that id.
    const byId = workspaces.find(({ id }) => id === reference);
    if (byId) return byId;
    const named = workspaces.filter(({ name }) => sameText(name, reference));
    // Picking one of several could share or leave the wrong workspace, so the call is refused with
    // the ids to choose from. "FAMILY" matches both "Family" and "family ".
    if (named.length > 1) {
      const ids = named.map(({ id }) => id).join(", ");
      throw new PluginError(
        `More than one workspace is called "${reference}" — use its id: ${ids}.`,
      );
    }
    if (named[0]) return named[0];
    const names = workspaces.map(({ name }) => name).join(", ");
    throw new PluginError(`No workspace called "${reference}". The user has: ${names}.`);
  };

  // Used by the tools that take people out. It checks that the workspace is shared and isn't
  // someone else's. Whether the user is signed in is left to `requireShared`.
  const requireOwnedShared = (value: unknown): PublicWorkspace => {
    const workspace = resolve(value);
    // Comes before the check for a private workspace, so that a member is told about the owner
    // whatever the state of the sharing.
    if (workspace.shared?.role === "member") {
      throw new PluginError(
        `"${workspace.name}" is someone else's. Only its owner can change who is in it.`,
      );
    }
    if (!isWorkspaceShared(workspace)) {
      throw new PluginError(`"${workspace.name}" is private — nobody else is in it.`);
    }
    return workspace;
  };

  // An account that isn't there yet and one without a sharing service lead to the same message.
  // The service is fetched anew at each call, because the user may sign in or out in between.
  const requireShared = (): SharedWorkspacesService => {
    const service = host.account()?.sharedWorkspaces();
    if (!service) throw new PluginError("Sign in to share workspaces.");
    return service;
  };

  const changing = async <T>(change: () => MaybePromise<T>): Promise<T> => {
    try {
      // The `await` matters: without it `finally` would run as soon as the promise was handed
      // over, and the host would be told before the change was done. An error from the change
      // still reaches the caller after that.
      return await change();
    } finally {
      host.changed();
    }
  };

  const tools: ToolSpecification[] = [
    {
      name: "workspace_list",
      description:
        "List the user's workspaces (separate spaces of notes, to-dos, calendar and timers) with how each is shared, invites waiting for the user.",
      async run() {
        const activeId = host.activeId();
        // A flag is added just where it applies. Spreading false or undefined adds no key, which
        // keeps the list short for the model.
        const workspaces = host.list().map((workspace) => ({
          id: workspace.id,
          name: workspace.name,
          icon: workspace.icon,
          sharing: sharingOf(workspace),
          ...(workspace.id === activeId && { current: true }),
          ...(workspace.encrypted && { passwordProtected: true }),
          ...(workspace.pendingSetup && { notYetOpenedOnThisDevice: true }),
        }));
        const service = host.account()?.sharedWorkspaces();
        // Listing also works while signed out. The result then says nothing about invites, neither
        // that there are some nor that there are none.
        if (!service) return { workspaces };
        // The workspaces are known already at this point, so a failure to fetch the invites is
        // reported beside them and doesn't cost the whole answer.
        try {
          const waiting = await service.incomingInvites();
          const invites = waiting.map(({ id, name, fromEmail, expiresAt }) => ({
            id,
            workspace: name,
            from: fromEmail ?? null,
            expiresAt,
          }));
          return { workspaces, ...(invites.length && { invites }) };
        } catch (error) {
          return { workspaces, invitesUnavailable: errorText(error) };
        }
      },
    },
    {
      name: "workspace_create",
      description:
        "Create a new workspace. It is made alongside the current one, not opened — the user switches to it themselves. Set share or invite only when the user wants other people in it.",
      properties: {
        name: textProp(),
        icon: textProp("One emoji."),
        share: flagProp("Share it (everyone added sees and edits everything in it)."),
        invite: EMAILS,
      },
      required: ["name"],
      runsOnce: true,
      async run(input, _, call) {
        const name = filledText(input.name);
        if (!name) throw new PluginError("Give the workspace a name.");
        // Must stay ahead of `host.create`: a mistyped address then stops the call while there is
        // still nothing to undo.
        const emails = emailsOf(input.invite);
        // Naming people to invite is enough, even if `share` was left out, since they can't be let
        // into a private workspace.
        const isShared = input.share === true || emails.length > 0;
        // The question comes before the creation, so a no leaves nothing behind. Without a sharing
        // service it is skipped, as there is nothing to agree to: the workspace is made private
        // and the result carries `shareFailed`.
        if (isShared && host.account()?.sharedWorkspaces())
          await confirmSharing(call, name, emails);
        const icon = textOf(input.icon);
        const id = await host.create({ name, ...(icon && { icon }) });
        // Called directly and not through `changing`, so a creation that throws gives no notice.
        // Sharing below gives a second one.
        host.changed();

        const created = {
          id,
          name,
          note: "Created beside the current workspace, not opened, and empty. Whatever you make goes into the current one, also with `space`: the user switches to the new one in the workspace list, and asks there.",
        };
        if (!isShared) return { ...created, sharing: "private" };

        // If sharing fails, the new workspace stays.
        let service: SharedWorkspacesService;
        try {
          // Inside the `try` on purpose: being signed out then counts as a failed sharing and the
          // id of the new workspace is still returned. Outside, the call would fail and the model
          // might create the workspace again.
          service = requireShared();
          await changing(() => service.share(id));
        } catch (error) {
          return { ...created, sharing: "private", shareFailed: errorText(error) };
        }
        // Reached once the sharing has succeeded, since the service can invite people to a shared
        // workspace. Addresses that fail end up in `notInvited` and leave the rest of the result
        // as it is.
        return {
          ...created,
          sharing: "shared-by-you",
          ...(await inviteAll(service, id, emails, call)),
        };
      },
    },
    {
      name: "workspace_share",
      description:
        "Share a workspace the user owns and invite people to it by email. A private workspace becomes shared first: everyone added sees and edits EVERYTHING in it. To share only a list, folder or tag, tell the user to open its menu and choose Share. Invitees join once they accept.",
      properties: { workspace: WORKSPACE_REF, invite: EMAILS },
      async run(input, _, call) {
        const workspace = resolve(input.workspace);
        const { id, name } = workspace;
        if (workspace.shared?.role === "member") {
          throw new PluginError(
            `"${name}" is someone else's. Only its owner can share it or add people.`,
          );
        }
        // The addresses and the sign-in are checked before the question, so the user isn't asked
        // about a call that would be refused anyway.
        const emails = emailsOf(input.invite);
        const service = requireShared();
        // Decides three things: whether to ask even with nobody to invite, whether to call
        // `share`, and whether the result mentions it.
        const newlyShared = !isWorkspaceShared(workspace);
        // A workspace that is shared already, with nobody to invite, needs no question, because
        // nothing changes. The call then simply reports how it is shared.
        if (newlyShared || emails.length > 0) {
          await confirmSharing(call, name, emails, knownOf(workspace));
        }
        // Has to be done before the invites. If it throws, the call ends here and no invite goes
        // out.
        if (newlyShared) await changing(() => service.share(id));
        return {
          workspace: name,
          sharing: "shared-by-you",
          ...(newlyShared && { newlyShared }),
          ...(await inviteAll(service, id, emails, call)),
        };
      },
    },
    {
      name: "workspace_members",
      description: "Who is in a shared workspace, and (for its owner) invites not yet answered.",
      properties: { workspace: WORKSPACE_REF },
      async run(input) {
        const workspace = resolve(input.workspace);
        const sharing = sharingOf(workspace);
        const answer = { workspace: workspace.name, sharing };
        // Private and joining workspaces are answered before the service is needed, so these two
        // cases work while signed out.
        if (sharing === "private") return { ...answer, people: [] };
        if (sharing === "joining") {
          return { ...answer, note: "Waiting for the owner's app to let the user in." };
        }

        const service = requireShared();
        // Without an account the id is null or undefined, which equals no member's account, so
        // nobody is marked as `you`.
        const accountId = (await host.account()?.status())?.accountId;
        const members = await service.members(workspace.id);
        const people = members.map(({ account, email, role }) => ({
          email: email ?? null,
          role,
          ...(account === accountId && { you: true }),
        }));
        // Invites are fetched for the owner alone. A member gets the people without them.
        if (sharing !== "shared-by-you") return { ...answer, people };
        const pending = await service.pendingInvites(workspace.id);
        const invited = pending.map(({ email, sentAt }) => ({ email, sentAt }));
        return { ...answer, people, ...(invited.length && { invited }) };
      },
    },
    {
      name: "workspace_remove_member",
      description:
        "Remove someone from a shared workspace the user owns, or withdraw their unanswered invite. They keep a private copy of what was in it.",
      properties: {
        workspace: WORKSPACE_REF,
        person: textProp("Their email."),
      },
      required: ["person"],
      async run(input, _, call) {
        const person = filledText(input.person);
        if (!person) throw new PluginError("Say who to remove (their email).");
        const { id, name } = requireOwnedShared(input.workspace);
        const service = requireShared();

        const members = await service.members(id);
        // `person` may be an account id too, which is how a member without an email can be named.
        // Such a member is skipped in the comparison of addresses.
        const member = members.find(
          ({ account, email }) => account === person || (email && sameText(email, person)),
        );
        // The checks above have ruled out someone else's workspace, so the owner found here is the
        // user. Removing them would be a different act, for which the error names the right tool.
        if (member?.role === "owner") {
          throw new PluginError(
            `That's the user — they own "${name}". To stop sharing it, use workspace_unshare.`,
          );
        }
        if (member) {
          await confirm(call, {
            title: `Remove ${member.email || "this person"} from “${name}”?`,
            text: "They keep a private copy of everything up to now and see nothing added after.",
            action: "Remove",
          });
          // Removal goes by account, since the email can be missing and may be spelt differently
          // from what was typed.
          await changing(() => service.remove(id, member.account));
          return {
            workspace: name,
            removed: member.email || member.account,
            note: "They keep a private copy of everything up to now and see nothing added after.",
          };
        }

        // Looked at after the members, so somebody who is already in is removed and not treated as
        // an open invite.
        const pending = await service.pendingInvites(id);
        const invite = pending.find(({ email }) => sameText(email, person));
        if (!invite) {
          throw new PluginError(`${person} isn't in "${name}" and has no invite waiting.`);
        }
        await service.cancelInvite(id, invite.email);
        return { workspace: name, inviteWithdrawn: invite.email };
      },
    },
    {
      name: "workspace_unshare",
      description:
        "Make a shared workspace the user owns private again. Everyone else is removed and keeps a private copy.",
      properties: { workspace: WORKSPACE_REF },
      async run(input, _, call) {
        const { id, name } = requireOwnedShared(input.workspace);
        // Fetched ahead of the question, so that a user who is signed out gets the message about
        // signing in and not a question first.
        const service = requireShared();
        await confirm(call, {
          title: `Make “${name}” private?`,
          text: "Everyone else is removed and keeps a private copy of everything up to now.",
          action: "Make private",
        });
        // If it fails, the host is still told and the error goes on to the model, so the note
        // about everyone being removed isn't returned.
        await changing(() => service.unshare(id));
        return {
          workspace: name,
          sharing: "private",
          note: "Everyone else was removed and keeps a private copy.",
        };
      },
    },
    {
      name: "workspace_leave",
      description:
        "Leave someone else's shared workspace. The user keeps a private copy of it; a join still waiting to be let in is simply withdrawn.",
      properties: { workspace: WORKSPACE_REF },
      async run(input, _, call) {
        const { id, name, shared } = resolve(input.workspace);
        // An owner can't leave, so the error points to the tool that ends the sharing.
        if (shared?.role === "owner" && shared.status === "active") {
          throw new PluginError(
            `The user owns "${name}". To stop sharing it, use workspace_unshare.`,
          );
        }
        // What is left are private workspaces, and those where the sharing is over. A pending
        // member gets past both checks, because leaving is also how a join is withdrawn.
        if (shared?.role !== "member" || shared.status === "unshared") {
          throw new PluginError(
            `"${name}" isn't someone else's shared workspace, so there is nothing to leave.`,
          );
        }
        await confirm(call, {
          title: `Leave “${name}”?`,
          text: "You keep a private copy of everything up to now and see nothing added after.",
          action: "Leave",
        });
        await changing(() => requireShared().leave(id));
        // Nobody had let the user in yet, so the result speaks of a withdrawn join and doesn't
        // mention a private copy.
        if (shared.status === "pending") return { workspace: name, joinWithdrawn: true };
        return { workspace: name, left: true, note: "The user keeps a private copy of it." };
      },
    },
    {
      name: "workspace_join",
      description:
        "Accept, or decline, an invite to someone else's shared workspace (see workspace_list).",
      properties: {
        invite: textProp("Invite id, the workspace's name, or the inviter's email."),
        decline: flagProp(),
      },
      required: ["invite"],
      async run(input, _, call) {
        const reference = filledText(input.invite);
        if (!reference) throw new PluginError("Say which invite (see workspace_list).");
        // Needed for declining as well, because the invite is looked up in the list that the
        // service gives.
        const service = requireShared();
        const invite = findInvite(await service.incomingInvites(), reference);
        // Declining goes through the account and not the service. It asks no question, as the user
        // shares nothing more than before, and returns before the part that joins.
        if (switchOf(input.decline, false)) {
          await host.account()?.declineInvite(invite.id);
          return { workspace: invite.name, declined: true };
        }
        // The inviter is part of the title, and with it of the key for a remembered no. Refusing
        // “Home” from one person therefore doesn't refuse a “Home” from another.
        await confirm(call, {
          title: `Join “${invite.name}” of ${invite.fromEmail || "somebody"}?`,
          text: "It belongs to somebody else. Everybody in this workspace sees and edits what you write there.",
          action: "Join",
        });
        // This is the id of the workspace on this device, not that of the invite: accepting "i1"
        // may give "w9". It is returned so that later calls can name the workspace by it.
        const id = await changing(() => service.accept(invite.id));
        return {
          workspace: invite.name,
          id,
          sharing: "joining",
          note: "Accepted. It appears in the workspace list once the owner's app lets the user in — usually moments.",
        };
      },
    },
  ];

  return definePlugin(
    {
      id: "workspaces",
      name: "Workspaces",
      version: "0.1.0",
      description: "Create, share and leave workspaces",
    },
    [],
    tools.map(withoutRetry),
  );
}

/**
 * Looks up an invite in the way `resolve` looks up a workspace: the exact id first, then the name
 * or the inviter's address. It returns exactly one invite or throws.
 */
function findInvite(invites: WorkspaceInvitation[], reference: string): WorkspaceInvitation {
  const byId = invites.find(({ id }) => id === reference);
  if (byId) return byId;

  // One filter for both name and address, so an invite that matches in both ways is counted once
  // and isn't taken for two.
  const [found, ...others] = invites.filter(
    ({ name, fromEmail }) =>
      sameText(name, reference) || (fromEmail && sameText(fromEmail, reference)),
  );
  if (others.length) {
    const ids = [found, ...others].map((invite) => invite?.id).join(", ");
    throw new PluginError(`More than one invite matches "${reference}" — use its id: ${ids}.`);
  }
  if (found) return found;
  // Kept apart from the next error, which would otherwise end in an empty list of waiting invites.
  if (invites.length === 0) {
    throw new PluginError("No workspace invites are waiting for the user.");
  }
  const waiting = invites
    .map(({ id, name, fromEmail }) => `${name} from ${fromEmail || "someone"} (id ${id})`)
    .join("; ");
  throw new PluginError(`No invite matches "${reference}". Waiting: ${waiting}.`);
}

/** Nothing is repeated automatically: an invite may have gone out before the call failed. */
function withoutRetry(tool: ToolSpecification): ToolSpecification {
  // A copy with another `run`, so the tool passed in isn't altered.
  return {
    ...tool,
    async run(...call) {
      try {
        // The `await` is what brings a failed call into the `catch`. Returning the bare promise
        // would let its error pass by unchanged.
        return await tool.run(...call);
      } catch (error) {
        // Messages written for the model, like those thrown above, pass through as they are. Other
        // errors, from the service or the host, are reduced to their text and become the same
        // kind.
        throw error instanceof PluginError ? error : new PluginError(errorText(error));
      }
    },
  };
}
