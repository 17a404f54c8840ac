/*
 * Shows the invites waiting for an answer and the workspaces the user is still waiting to enter,
 * or nothing if there are neither. Both use the same row, which asks again before refusing, while
 * joining is confirmed in a dialog. The lists belong to the parent: an action calls the host first
 * and, once that succeeds, tells the parent through callbacks. All rows share one error line,
 * which is cleared when the next action starts.
 */
import { useState, type ReactNode } from "react";
import type { PublicWorkspace, WorkspaceInvite } from "../../shared/workspaces.ts";
import { errorText } from "../lib/error-text.ts";
import { AgreeButton, Button, CrossButton } from "../parts/Button.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { MenuLine } from "../parts/Menu.tsx";
import { Failure } from "../parts/Notice.tsx";

interface InvitationsProps {
  invites: readonly WorkspaceInvite[];
  /** Workspaces that the user has joined but can't open yet. */
  joining: readonly PublicWorkspace[];
  /**
   * Takes one answered invite out of the parent's list. It is called only after the host has
   * accepted or declined it, so a failed answer leaves the row in place.
   */
  dropInvite: (id: string) => void;
  /**
   * Called after joining, and after leaving a workspace that was still being joined, since both
   * change more than the one invite.
   */
  onInvitesChanged: () => void;
}

export function Invitations({ invites, joining, dropInvite, onInvitesChanged }: InvitationsProps) {
  const [error, setError] = useState<string | null>(null);
  if (invites.length + joining.length === 0) return null;

  // The work has already begun when it is passed in. On failure the callback is skipped and the
  // error is shown under the rows.
  const attempt = (work: Promise<unknown>, then: () => void) => {
    setError(null);
    work.then(then, (failure: unknown) => setError(errorText(failure)));
  };
  // Passing the id of a former copy as sharedCopy brings its content into the workspace. Leaving
  // it undefined joins without it.
  const join = ({ id }: WorkspaceInvite, sharedCopy?: string) =>
    attempt(assistant.sharedWorkspaceAccept(id, sharedCopy), () => {
      dropInvite(id);
      onInvitesChanged();
    });

  return (
    <>
      <section className="switcher-invites" aria-label="Workspace invites">
        <h2 className="group-title">Invites</h2>
        {invites.map((invite) => (
          <WaitingRow
            key={invite.id}
            icon={invite.icon}
            name={invite.name}
            note={invite.fromEmail || "Someone"}
            refuse={{
              label: "Decline",
              question: "Decline for good? You'd need a new invite to join.",
              action: "Decline",
              run: () =>
                attempt(assistant.sharedWorkspaceDecline(invite.id), () => dropInvite(invite.id)),
            }}
          >
            <JoinButton invite={invite} onJoin={(sharedCopy) => join(invite, sharedCopy)} />
          </WaitingRow>
        ))}
        {joining.map(({ id, icon, name }) => (
          <WaitingRow
            key={id}
            icon={icon}
            name={name}
            note={"Waiting for the owner to let you in"}
            refuse={{
              label: `Stop joining ${name}`,
              title: "Stop joining",
              question: "Stop joining? You'd need a new invite to join.",
              action: "Stop joining",
              // There is no invite to drop at this point, so the parent is only told that things
              // have changed.
              run: () => attempt(assistant.sharedWorkspaceLeave(id), onInvitesChanged),
            }}
          />
        ))}
        <Failure text={error} />
      </section>
      <MenuLine />
    </>
  );
}

interface JoinButtonProps {
  invite: WorkspaceInvite;
  /**
   * Gets the copy's id only if the user agreed to share what is in it.
   */
  onJoin: (sharedCopy?: string) => void;
}

/** Asks first: when an invite arrives, the menu moves, and this can come under another click. */
function JoinButton({ invite, onJoin }: JoinButtonProps) {
  const [isAsking, setAsking] = useState(false);
  const { name, fromEmail, copyId, copyName } = invite;
  // Closes the dialog before joining, so a failure can be read in the menu and the user can press
  // Join again. Without a former copy, copyId is undefined and the main button simply joins.
  const answer = (sharedCopy?: string) => {
    setAsking(false);
    onJoin(sharedCopy);
  };
  return (
    <>
      <Button small look="primary" data-stop onClick={() => setAsking(true)}>
        Join
      </Button>
      {isAsking && (
        <Dialog
          title={`Join “${name}” of ${fromEmail || "somebody"}?`}
          onClose={() => setAsking(false)}
          foot={
            <>
              {copyId === undefined ? (
                <Button onClick={() => setAsking(false)}>Cancel</Button>
              ) : (
                <AgreeButton look="plain" onClick={() => answer()}>
                  Join without it
                </AgreeButton>
              )}
              <AgreeButton onClick={() => answer(copyId)}>Join</AgreeButton>
            </>
          }
        >
          <p>
            It belongs to somebody else. Everybody in this workspace sees and edits what you write
            there.
          </p>
          {/* Former members may have written in their copy since. */}
          {copyId !== undefined && (
            <p>
              Your workspace “{copyName}” is a copy from before. If you press “Join”, everybody gets
              what is in it. The copy itself stays private.
            </p>
          )}
        </Dialog>
      )}
    </>
  );
}

interface WaitingRowProps {
  icon: string;
  name: string;
  note: string;
  /**
   * The label names the cross button and title is its shorter hint, which falls back to the label.
   * The question replaces the note while the row asks, and action is the text on the button that
   * confirms.
   */
  refuse: { label: string; title?: string; question: string; action: string; run: () => void };
  children?: ReactNode;
}

/** A row with an invitation. Refusing can't be undone, so the row asks again. */
function WaitingRow({ icon, name, note, refuse, children }: WaitingRowProps) {
  // Kept in each row, so asking in one leaves the others as they are. While it is true, the
  // children, such as the Join button, are hidden, and the focus goes to "Keep", so that a stray
  // Enter refuses nothing.
  const [asking, setAsking] = useState(false);
  const { label, title = label, question, action, run } = refuse;
  return (
    <div className="switcher-waiting">
      <span aria-hidden="true">{icon}</span>
      <span className="row-text switcher-waiting-name">
        <b>{name}</b>
        <small>{asking ? question : note}</small>
      </span>
      {asking ? (
        <span className="switcher-sure">
          <Button small autoFocus onClick={() => setAsking(false)}>
            Keep
          </Button>
          <Button
            small
            look="danger"
            onClick={() => {
              // Puts the row back to normal before the work starts. If the host fails, the row is
              // still there with its usual buttons and can be tried again.
              setAsking(false);
              run();
            }}
          >
            {action}
          </Button>
        </span>
      ) : (
        <>
          {children}
          <CrossButton label={label} title={title} onClick={() => setAsking(true)} />
        </>
      )}
    </div>
  );
}
