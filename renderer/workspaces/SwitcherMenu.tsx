/*
 * Draws the popover that lists the workspaces, with entries that act on the active one. Picking an
 * entry closes the menu before its callback runs, while renaming and choosing an icon happen
 * inside it, in a form that takes the place of one row. When the form ends, it tells the menu
 * whether the focus should return to that row. The arrow keys walk through the elements marked
 * data-stop, so a new entry needs that mark to be reached by them.
 */
import { useRef, useState, type CSSProperties, type KeyboardEvent, type ReactNode } from "react";
import {
  isWorkspaceShared,
  type PublicWorkspace,
  type WorkspaceInvite,
} from "../../shared/workspaces.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { IconButton } from "../parts/Button.tsx";
import { MenuLine } from "../parts/Menu.tsx";
import { Sign, WidePlus } from "../parts/Glyph.tsx";
import { IconGrid } from "./icons.tsx";
import { Invitations } from "./Invitations.tsx";
import { WorkspaceName } from "./WorkspaceName.tsx";
import type { WorkspaceActions } from "./use-workspace-actions.tsx";

interface SwitcherMenuProps extends WorkspaceActions {
  workspaces: readonly PublicWorkspace[];
  active: PublicWorkspace | undefined;
  invites: readonly WorkspaceInvite[];
  readInvites: () => void;
  dropInvite: (id: string) => void;
  place: { top: number; left: number };
  onClose: () => void;
  onAskDelete: (workspace: PublicWorkspace) => void;
}

export function SwitcherMenu(props: SwitcherMenuProps) {
  const { workspaces, active, readInvites, place, onClose } = props;
  const [editingId, setEditingId] = useState<string | null>(null);
  /** The workspace whose row gets the focus when it appears. */
  const [focusId, setFocusId] = useState(active?.id ?? null);
  useBridgeEvent(["account-changed"], readInvites);

  // A workspace still waiting for its owner is shown with the invitations, not in the list. The
  // active one is the exception: it stays listed even while pending, so the user can see where
  // they are.
  const isJoining = (workspace: PublicWorkspace) =>
    workspace.shared?.status === "pending" && workspace !== active;
  // The Delete button depends on the length of this list, not of workspaces: with one listed and
  // one joining, the listed one can't be deleted.
  const listed = workspaces.filter((workspace) => !isJoining(workspace));
  // Makes a click handler; act runs only when it is clicked. Closing comes first, so a dialog that
  // act opens doesn't meet an open menu.
  const closeAnd = (act: () => void) => () => {
    onClose();
    act();
  };

  return (
    <div
      className="popover switcher-menu"
      role="dialog"
      aria-label="Workspaces"
      style={{ ...place, "--top": `${place.top}px` } as CSSProperties}
      onKeyDown={moveFocus}
    >
      <Invitations {...props} joining={workspaces.filter(isJoining)} />
      <div className="switcher-list">
        {listed.map((workspace) =>
          workspace.id === editingId ? (
            <EditRow
              key={workspace.id}
              workspace={workspace}
              onRename={(name) => props.onRename(workspace.id, name)}
              onSetIcon={(icon) => props.onSetIcon(workspace.id, icon)}
              onDone={(byKey) => {
                // The row is mounted anew after editing, and autoFocus acts only on mounting.
                // After a key the row takes the focus back; when the user has gone elsewhere, null
                // keeps it from stealing the focus.
                setFocusId(byKey ? workspace.id : null);
                // Clears only its own id, so a late end of row A can't close the form that has
                // just opened for row B.
                setEditingId((id) => (id === workspace.id ? null : id));
              }}
            />
          ) : (
            <div key={workspace.id} className="switcher-row">
              <button
                type="button"
                className="row-open switcher-open"
                autoFocus={workspace.id === focusId}
                data-stop
                aria-current={workspace === active || undefined}
                onClick={closeAnd(() => workspace !== active && props.onSwitch(workspace.id))}
              >
                <span aria-hidden="true">{workspace.icon}</span>
                <WorkspaceName workspace={workspace} />
                <Marks workspace={workspace} />
                {workspace === active && <Sign text="✓" size={14} />}
              </button>
              <IconButton
                small
                label={`Edit ${workspace.name}`}
                title="Rename & change icon"
                onClick={() => setEditingId(workspace.id)}
              >
                <Sign text="✏️" size={14} />
              </IconButton>
              {workspace !== active && listed.length > 1 ? (
                <IconButton
                  small
                  label={`Delete ${workspace.name}`}
                  title="Delete"
                  onClick={closeAnd(() => props.onAskDelete(workspace))}
                >
                  <Sign text="🗑" size={14} />
                </IconButton>
              ) : (
                listed.length > 1 && <span className="switcher-gap" />
              )}
            </div>
          ),
        )}
      </div>
      {listed.length > 0 && <MenuLine />}
      <Entry onClick={closeAnd(props.onNew)}>
        <WidePlus /> New workspace
      </Entry>
      {active &&
        (isWorkspaceShared(active) ? (
          <Entry onClick={closeAnd(() => props.onMembers(active.id))}>
            <Sign text="👥" /> Members…
          </Entry>
        ) : (
          <Entry onClick={closeAnd(() => props.onShareWorkspace(active.id))}>
            <Sign text="👥" /> Share this workspace…
          </Entry>
        ))}
      {active && !active.encrypted && (
        <Entry onClick={closeAnd(() => props.onManagePassword("set"))}>
          <Sign text="🔒" /> Set password…
        </Entry>
      )}
      {active?.encrypted && (
        <>
          <Entry onClick={closeAnd(() => props.onManagePassword("change"))}>
            <span className="sign-room" />
            Change password…
          </Entry>
          <Entry onClick={closeAnd(() => props.onManagePassword("remove"))}>
            <span className="sign-room" />
            Remove password…
          </Entry>
          <Entry onClick={closeAnd(props.onLock)}>
            <Sign text="🔒" /> Lock now
          </Entry>
        </>
      )}
    </div>
  );
}

function Entry({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" className="menu-item" data-stop onClick={onClick}>
      {children}
    </button>
  );
}

function Marks({ workspace }: { workspace: PublicWorkspace }) {
  const { encrypted, shared } = workspace;
  return (
    <span className="switcher-marks">
      {encrypted && (
        <span title="Password-protected">
          <Sign text="🔒" size={13} />
        </span>
      )}
      {shared?.status === "active" && (
        <span
          role="img"
          aria-label="Shared"
          title={shared.role === "owner" ? "Shared by you" : "Shared with you"}
        >
          <Sign text="👥" size={14} />
        </span>
      )}
      {shared?.status === "pending" && (
        <span role="img" aria-label="Joining" title="Waiting for the owner to let you in">
          <Sign text="⏳" size={13} />
        </span>
      )}
    </span>
  );
}

interface EditRowProps {
  workspace: PublicWorkspace;
  onRename: (name: string) => void;
  onSetIcon: (icon: string) => void;
  /**
   * True after Enter, Escape or the Done button, even when that is clicked; false when the focus
   * left the form. It decides where the focus goes, not whether the name was saved.
   */
  onDone: (byKey: boolean) => void;
}

/**
 * The name is a draft until end is called. An icon is saved as soon as it is chosen and the form
 * stays open, so Escape takes back the name alone.
 */
function EditRow({ workspace, onRename, onSetIcon, onDone }: EditRowProps) {
  const [name, setName] = useState(workspace.name);
  // Removing the field makes it lose the focus, which must not save the name again.
  const ended = useRef(false);

  // Takes effect once per form. Enter, Done and leaving save the trimmed name; Escape doesn't. A
  // blank or unchanged name is dropped: if the name is Work, typing a space after it renames
  // nothing. onDone is called in either case, or the form would stay open.
  const end = (keep: boolean, byKey: boolean) => {
    if (ended.current) return;
    ended.current = true;
    const next = name.trim();
    if (keep && next && next !== workspace.name) onRename(next);
    onDone(byKey);
  };

  return (
    <div
      className="switcher-edit"
      onBlur={(event) => {
        // The focus may go from the name to the icons.
        if (!event.currentTarget.contains(event.relatedTarget)) end(true, false);
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.stopPropagation();
        end(false, true);
      }}
    >
      <IconGrid
        chosen={workspace.icon}
        onChoose={(icon) => {
          if (icon !== workspace.icon) onSetIcon(icon);
        }}
      />
      <div className="switcher-name">
        <input
          autoFocus
          className="input"
          aria-label={`Rename ${workspace.name}`}
          value={name}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => {
            // While an input method is composing, Enter accepts the suggested characters and must
            // not end the editing.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) {
              // The focus is about to move to the row's button, which the same key press could
              // otherwise click.
              event.preventDefault();
              end(true, true);
            }
          }}
        />
        <IconButton
          label="Done editing"
          title="Done"
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => end(true, true)}
        >
          <Sign text="✓" />
        </IconButton>
      </div>
    </div>
  );
}

/** The arrow keys skip the small buttons beside the entries; the Tab key reaches them. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-stop]")];
  // A small button such as Edit counts as its row, so the arrows go on from there to the
  // neighbouring entry.
  const row = (event.target as HTMLElement).closest(".switcher-row, .switcher-waiting");
  const at = stops.findIndex((stop) => stop === event.target || row?.contains(stop));
  // Wraps at both ends. With five stops, down from 4 gives 5 % 5 = 0, the first; up from 0 gives
  // -1, which at reads as the last. Without any stop the index is NaN, at finds nothing and the
  // focus stays.
  stops.at((at + step) % stops.length)?.focus();
}
