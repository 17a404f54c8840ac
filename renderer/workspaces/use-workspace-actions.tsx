// The actions of the workspace menu. Their dialogs are outside the frame of the workspace, which is
// replaced when another one opens.

import { useState } from "react";
import { accountAndKey, type AccountStatus } from "../../shared/account.ts";
import {
  isWorkspaceShared,
  type PublicWorkspace,
  type WorkspaceCreateInput,
} from "../../shared/workspaces.ts";
import { errorText } from "../lib/error-text.ts";
import { saveBeforeLeaving } from "../lib/open-doc.ts";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { MessageDialog } from "../parts/MessageDialog.tsx";
import { SharedWorkspaceDialog } from "./SharedWorkspaceDialog.tsx";
import { WorkspaceCreateDialog } from "./WorkspaceCreateDialog.tsx";
import { WorkspacePasswordDialog, type PasswordMode } from "./WorkspacePasswordDialog.tsx";

interface WorkspaceActionsOptions {
  account: AccountStatus | null;
  workspaces: readonly PublicWorkspace[];
  activeId: string | null;
  refresh: () => Promise<void>;
  switchTo: (id: string) => Promise<void>;
}

type OpenDialog =
  | { kind: "create" }
  | { kind: "password"; mode: PasswordMode; id: string | null }
  | { kind: "share" | "members"; id: string }
  | { kind: "message"; title: string; text: string };

export type WorkspaceActions = ReturnType<typeof useWorkspaceActions>["actions"];

export function useWorkspaceActions(options: WorkspaceActionsOptions) {
  const { account, workspaces, activeId, refresh, switchTo } = options;
  const [open, setOpen] = useState<OpenDialog | null>(null);
  // Something that still waited for the server may fail only after a sign-out. And under another key,
  // the id in a dialog could mean another workspace.
  const owner = account && accountAndKey(account);
  const [known, setKnown] = useState(owner);
  if (known !== owner) {
    setKnown(owner);
    setOpen(null);
  }
  const shownMembers =
    open?.kind === "members" ? workspaces.find(({ id }) => id === open.id) : undefined;
  // Somebody else or another device may have ended the sharing.
  if (open?.kind === "members" && !(shownMembers && isWorkspaceShared(shownMembers))) setOpen(null);
  const isProtected = workspaces.some(({ id, encrypted }) => id === activeId && encrypted);
  if (open?.kind === "password" && activeId) {
    // Another device may have deleted the workspace, and another one was opened instead.
    const isGone = activeId !== open.id;
    if (isGone || (open.mode === "remove" && !isProtected)) setOpen(null);
  }
  const nameOf = (id: string | null) =>
    workspaces.find((workspace) => workspace.id === id)?.name ?? "this workspace";

  const attempt = (title: string, work: () => Promise<unknown>) => {
    work().catch((failure: unknown) =>
      setOpen({ kind: "message", title, text: errorText(failure) }),
    );
  };
  const change = (title: string, work: () => Promise<unknown>) =>
    attempt(title, async () => {
      await work();
      await refresh();
    });
  /** Another dialog may have been opened in the meantime. */
  const close = () => setOpen((now) => (now === open ? null : now));

  const actions = {
    onSwitch: (id: string) => attempt(`“${nameOf(id)}” didn't open`, () => switchTo(id)),
    onNew: () => setOpen({ kind: "create" }),
    onRename: (id: string, name: string) =>
      change("The name wasn't changed", () => assistant.workspaceRename(id, name)),
    onSetIcon: (id: string, icon: string) =>
      change("The icon wasn't changed", () => assistant.workspaceSetIcon(id, icon)),
    onDelete: (id: string) =>
      change(`“${nameOf(id)}” wasn't deleted`, async () => {
        // Another device may have deleted the workspace while the question was open.
        const listed = await assistant.workspacesList();
        if (listed.some((workspace) => workspace.id === id)) await assistant.workspaceDelete(id);
      }),
    onLock: () =>
      change("The workspace wasn't locked", async () => {
        await saveBeforeLeaving();
        await assistant.workspaceLock();
      }),
    onManagePassword: (mode: PasswordMode) => setOpen({ kind: "password", mode, id: activeId }),
    onMembers: (id: string) => setOpen({ kind: "members", id }),
    onShareWorkspace: (id: string) => setOpen({ kind: "share", id }),
    /** Called when an invitation was accepted, or the user no longer wants to join. */
    onInvitesChanged: () => void refresh(),
  };

  const create = async (input: WorkspaceCreateInput) => {
    await saveBeforeLeaving();
    const result = await assistant.workspaceCreate(input);
    const reason = result.status === "open" ? result.notShared : undefined;
    if (!reason) return close();
    const title = `“${input.name}” is private for now`;
    setOpen({ kind: "message", title, text: `It was created, but not shared: ${reason}` });
  };
  const share = (id: string) =>
    attempt("The workspace stays private", async () => {
      await assistant.sharedWorkspaceShare(id);
      await refresh();
      setOpen({ kind: "members", id });
    });

  const draw = () => {
    switch (open?.kind) {
      case "create":
        return <WorkspaceCreateDialog onCreate={create} onClose={close} />;
      case "password":
        return (
          <WorkspacePasswordDialog
            // Another device may set or remove the password while the form is open.
            mode={open.mode === "remove" ? "remove" : isProtected ? "change" : "set"}
            workspaceName={nameOf(open.id)}
            beforeChange={saveBeforeLeaving}
            onDone={() => {
              close();
              void refresh();
            }}
            onClose={close}
          />
        );
      case "share":
        return (
          <ConfirmDialog
            title={`Share "${nameOf(open.id)}"?`}
            text="Everyone you add will see and edit everything in it — notes, to-dos, lists, calendar, timers and alarms — and can also find what you have erased from its notes. Folder, tag and list sharing are not used inside a shared workspace."
            action="Share"
            isHarmless
            onConfirm={() => share(open.id)}
            onClose={close}
          />
        );
      case "members":
        return (
          shownMembers && (
            <SharedWorkspaceDialog
              workspace={shownMembers}
              onChanged={() => void refresh()}
              onClose={close}
            />
          )
        );
      case "message":
        return <MessageDialog title={open.title} text={open.text} onClose={close} />;
      default:
        return null;
    }
  };
  return { actions, dialog: draw() };
}
