/*
 * Draws the button that names the active workspace and, while open, a menu in a portal on the
 * document body. The place of the menu is also its open state: null means closed. Invitations are
 * read on mount, when the pointer enters the button, when the menu opens and when a notice about
 * shared workspaces arrives, and one list feeds both the mark on the button and the menu. Asking
 * to delete in the menu only stores the workspace here; the deletion runs when the dialog is
 * confirmed.
 */
import { useCallback, useEffect, useRef, useState, type KeyboardEvent } from "react";
import { createPortal } from "react-dom";
import {
  isWorkspaceShared,
  type PublicWorkspace,
  type WorkspaceInvite,
} from "../../shared/workspaces.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { useUndoKey } from "../lib/undo.ts";
import { zoom } from "../lib/zoom.ts";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { keepFocusInside } from "../parts/Dialog.tsx";
import { Sign, Waiting } from "../parts/Glyph.tsx";
import { SwitcherMenu } from "./SwitcherMenu.tsx";
import { WorkspaceName } from "./WorkspaceName.tsx";
import type { WorkspaceActions } from "./use-workspace-actions.tsx";
import "./workspaces.css";

interface WorkspaceSwitcherProps extends WorkspaceActions {
  workspaces: readonly PublicWorkspace[];
  activeId: string | null;
}

export function WorkspaceSwitcher(props: WorkspaceSwitcherProps) {
  const { workspaces, activeId, ...actions } = props;
  const [place, setPlace] = useState<{ top: number; left: number } | null>(null);
  // The whole workspace is kept, not its id, so the question can still name it if the list changes
  // while it is open.
  const [deleting, setDeleting] = useState<PublicWorkspace | null>(null);
  const { invites, readInvites, dropInvite } = useInvites();
  const trigger = useRef<HTMLButtonElement>(null);
  const layer = useRef<HTMLDivElement>(null);
  // When an invitation is answered, its row disappears with the focus, so the menu gets it.
  useEffect(() => {
    // A browser moves the focus to the body when the focused element is removed. With the focus
    // anywhere else, the user is still at something and must not be pulled away. While the menu is
    // closed, layer.current is null and nothing happens.
    if (document.activeElement !== document.body) return;
    layer.current?.querySelector("button")?.focus();
  }, [invites, workspaces]);
  useUndoKey(() => {}, place !== null);
  // A null or unknown activeId falls back to the first workspace. With an empty list this is
  // undefined, and the button says "Workspace".
  const active = workspaces.find(({ id }) => id === activeId) ?? workspaces[0];

  const open = () => {
    const { bottom, left } = trigger.current!.getBoundingClientRect();
    // The measured edges are divided by the zoom, and the gap of 6 is added after that: a bottom
    // of 90 at a zoom of 1.5 gives 90 / 1.5 + 6 = 66.
    setPlace({ top: bottom / zoom() + 6, left: left / zoom() });
    readInvites();
  };
  const close = () => {
    setPlace(null);
    // The focus was usually inside the menu and would be lost with it.
    trigger.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // React passes events from a portal on to the parents of this component, as if the menu were
    // inside them. Without this, their key handlers would also get what is typed in the menu.
    event.stopPropagation();
    if (event.key === "Escape") close();
    if (event.key === "Tab") keepFocusInside(event, event.currentTarget);
  };

  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="row switcher"
        title={active?.name ?? "Workspace"}
        aria-haspopup="menu"
        aria-expanded={place !== null}
        // If invitations appeared later, the list would move away from under the pointer.
        onPointerEnter={readInvites}
        onClick={() => (place ? close() : open())}
      >
        {active ? (
          <>
            <span className="switcher-icon" aria-hidden="true">
              {active.icon}
            </span>
            <WorkspaceName workspace={active} />
          </>
        ) : (
          "Workspace"
        )}
        {invites.length > 0 && <Waiting label="An invite waits here" />}
        <Sign text="▾" size={14} />
      </button>
      {place &&
        createPortal(
          <div ref={layer} className="switcher-layer" onKeyDown={onKeyDown}>
            {/* The keyboard closes the menu with Escape. */}
            <div className="switcher-backdrop" onClick={close} />
            <SwitcherMenu
              {...actions}
              workspaces={workspaces}
              active={active}
              invites={invites}
              readInvites={readInvites}
              dropInvite={dropInvite}
              place={place}
              onClose={close}
              onAskDelete={setDeleting}
            />
          </div>,
          document.body,
        )}
      {deleting && (
        <ConfirmDialog
          title={`Delete workspace "${deleting.name}" and all its data?`}
          text={whatIsLost(deleting)}
          action="Delete"
          onConfirm={() => actions.onDelete(deleting.id)}
          onClose={() => setDeleting(null)}
        />
      )}
    </>
  );
}

function whatIsLost(workspace: PublicWorkspace): string {
  const text =
    "Its notes, to-dos, lists, events, timers, alarms and chats are deleted from all your devices. This cannot be undone.";
  return isWorkspaceShared(workspace)
    ? `${text} The other people in it keep what they have.`
    : text;
}

function useInvites() {
  const [invites, setInvites] = useState<WorkspaceInvite[]>([]);
  const guard = useLatestOnly();
  const readInvites = useCallback(() => {
    // Reads can overlap, for example when the pointer enters and then clicks. The check runs when
    // an answer arrives, so an outdated one changes nothing, whether it succeeded or failed.
    const isLatest = guard.begin();
    assistant.sharedWorkspaceInvites().then(
      (next) => isLatest() && setInvites(next),
      // Without a connection the menu works without invitations.
      () => isLatest() && setInvites([]),
    );
  }, [guard]);
  // readInvites returns nothing, so it can be the effect itself; if it returned its promise, React
  // would take that for a cleanup function.
  useEffect(readInvites, [readInvites]);
  useBridgeEvent(["sync-notice"], ({ notice }) => {
    if (notice.type === "shared-workspace") readInvites();
  });
  const dropInvite = (id: string) => {
    // A list that was requested before the answer would still contain the invitation.
    guard.drop();
    setInvites((known) => known.filter((invite) => invite.id !== id));
  };
  return { invites, readInvites, dropInvite };
}
