// The people in a shared workspace. Whoever leaves or is removed keeps a copy.

import { useEffect, useState } from "react";
import type { InvitedPerson, PublicWorkspace, WorkspaceMember } from "../../shared/workspaces.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { errorText } from "../lib/error-text.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { Dialog } from "../parts/Dialog.tsx";
import { Failure } from "../parts/Notice.tsx";
import "../account/people/people.css";

interface SharedWorkspaceDialogProps {
  /** The workspace as it is now. When it changes, the list of members is read again. */
  workspace: PublicWorkspace;
  /**
   * Called after the workspace was made private or left, just before onClose. Changes to the
   * members alone don't call it.
   */
  onChanged: () => void;
  onClose: () => void;
}

/**
 * A confirmation waiting for an answer. The ask functions only store one; nothing is sent until
 * the user confirms and act runs it, so busy state and failures are handled in one place.
 */
interface Question {
  title: string;
  text: string;
  action: string;
  run: () => Promise<unknown>;
}

/**
 * Shows the members and, to the owner, the invites, with at most one question open at a time. What
 * the user starts here goes through act, and its error lands in the same line as that of a failed
 * member list.
 */
export function SharedWorkspaceDialog(props: SharedWorkspaceDialogProps) {
  const { workspace, onChanged, onClose } = props;
  const { id, name, icon, shared } = workspace;
  const [email, setEmail] = useState("");
  const [notice, setNotice] = useState<string | null>(null);
  const [question, setQuestion] = useState<Question | null>(null);
  const action = useAction();
  const { members, invited, readMembers } = useMembers(workspace, action.setError);
  // Runs outside act, so a notice arriving in the middle of an action neither blocks the buttons
  // nor shows an error.
  useBridgeEvent(["sync-notice"], ({ notice }) => {
    if (notice.type !== "shared-workspace") return;
    // People who have accepted are let in first. If that fails, the list simply stays as it was.
    assistant
      .sharedWorkspaceReconcile()
      .then(readMembers)
      .catch(() => {});
  });
  const isOwner = shared?.role === "owner";
  const isPending = shared?.status === "pending";
  const address = email.trim();

  // Runs one change at a time and drops a call made while another is busy. The old notice goes
  // first, and done appears only when run reports success; after a failure the error line speaks
  // instead.
  const act = (work: () => Promise<unknown>, done?: string) => {
    if (action.busy) return;
    setNotice(null);
    void action.run(work).then((succeeded) => succeeded && done && setNotice(done));
  };
  // Serves both the form and the button that invites a person again. The list is read last, so it
  // shows what inviting and reconciling left behind.
  const invite = (to: string) =>
    act(async () => {
      await assistant.sharedWorkspaceInvite(id, to);
      await assistant.sharedWorkspaceReconcile();
      // Empties the field only if it still holds the address just sent. Inviting somebody again
      // from their row therefore keeps a different address that is half typed.
      setEmail((typed) => (typed.trim() === to ? "" : typed));
      await readMembers();
    }, `Invited ${to}. They join once they accept.`);
  const askTakeBack = ({ email: invitee }: InvitedPerson) =>
    setQuestion({
      title: `Take back the invite to ${invitee}?`,
      text: "They can't join with it any more.",
      action: "Take it back",
      run: async () => {
        await assistant.sharedWorkspaceUninvite(id, invitee);
        await readMembers();
      },
    });
  const askRemove = (member: WorkspaceMember) =>
    setQuestion({
      title: `Remove ${member.email || "this person"} from "${name}"?`,
      text: "They keep a private copy of everything up to now, and won't see anything added after this.",
      action: "Remove",
      // Members are removed by account, not by email, because the email may be empty.
      run: async () => {
        await assistant.sharedWorkspaceRemove(id, member.account);
        await readMembers();
      },
    });
  // Takes a call that has already begun. If it fails, the await throws and the dialog stays open
  // to show the error; otherwise the parent hears of the change before the dialog closes.
  const andClose = async (change: Promise<unknown>) => {
    await change;
    onChanged();
    onClose();
  };
  const askMakePrivate = () =>
    setQuestion({
      title: `Make "${name}" private?`,
      text: "Everyone else is removed and keeps a private copy of everything up to now. You keep the workspace.",
      action: "Make private",
      // The arrow function matters: evaluating the argument of andClose sends the request, so
      // without it merely asking would unshare the workspace.
      run: () => andClose(assistant.sharedWorkspaceUnshare(id)),
    });
  const askLeave = () =>
    setQuestion({
      title: `Leave "${name}"?`,
      text: "You keep a private copy of everything up to now. You won't see anything added after you leave.",
      action: "Leave workspace",
      run: () => andClose(assistant.sharedWorkspaceLeave(id)),
    });

  return (
    <Dialog
      title={
        <>
          <span className="sr-only">Members of </span>
          <span aria-hidden="true">{icon}</span> {name}
        </>
      }
      onClose={onClose}
      busy={action.busy}
      onSubmit={() => address && invite(address)}
      foot={
        <>
          <Button
            look="danger"
            className="foot-start"
            disabled={action.busy}
            onClick={isOwner ? askMakePrivate : askLeave}
          >
            {isOwner ? "Make private" : "Leave workspace"}
          </Button>
          <Button disabled={action.busy} onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <p className="dim">
        {isPending
          ? "You've joined. It fills in once the owner's app hands you the key — usually within a minute of them being online."
          : "Shared: everyone here sees and edits everything in this workspace."}
      </p>
      {!isPending && members.length > 0 && (
        <ul className="card card-rows" aria-label="Members">
          {members.map((member) => (
            <li key={member.account} className="person">
              <span className="row-text">{member.email || "Unknown"}</span>
              <span className="chip">{member.role === "owner" ? "Owner" : "Member"}</span>
              {isOwner && member.role === "member" && (
                <Button
                  small
                  disabled={action.busy}
                  aria-label={`Remove ${member.email || member.account}`}
                  onClick={() => askRemove(member)}
                >
                  Remove
                </Button>
              )}
            </li>
          ))}
          {invited.map((person) => (
            <li key={person.email} className="person">
              <span className="row-text">{person.email}</span>
              <span className="chip">{INVITED_LABEL[person.status]}</span>
              {person.status === "gone" ? (
                <Button
                  small
                  disabled={action.busy}
                  aria-label={`Invite ${person.email} again`}
                  onClick={() => invite(person.email)}
                >
                  Invite again
                </Button>
              ) : (
                <Button
                  small
                  disabled={action.busy}
                  aria-label={`Remove ${person.email}…`}
                  onClick={() => askTakeBack(person)}
                >
                  Remove…
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {isOwner && (
        <div className="buttons people-buttons">
          <input
            className="input"
            type="email"
            autoComplete="off"
            aria-label="Email to invite"
            placeholder="Add someone by email"
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
          <Button type="submit" look="primary" disabled={action.busy || !address}>
            Invite
          </Button>
        </div>
      )}
      {notice && (
        <p className="people-notice" role="status">
          {notice}
        </p>
      )}
      <Failure text={action.error} />
      {question && (
        <ConfirmDialog
          {...question}
          onConfirm={() => act(question.run)}
          onClose={() => setQuestion(null)}
        />
      )}
    </Dialog>
  );
}

const INVITED_LABEL = { invited: "Invited", joining: "Joining", gone: "No longer in it" };

interface People {
  members: WorkspaceMember[];
  invited: InvitedPerson[];
}

/**
 * Asks for both lists at once and gives a result only when both have come, so half a list is never
 * shown. Somebody who isn't the owner gets an empty invited list without the host being asked.
 */
async function readPeople(id: string, isOwner: boolean): Promise<People> {
  const [members, invited] = await Promise.all([
    assistant.sharedWorkspaceMembers(id),
    isOwner ? assistant.sharedWorkspaceInvited(id) : [],
  ]);
  return { members, invited };
}

/**
 * Keeps the two lists for the dialog. The effect reads them on opening and after a change of the
 * workspace, readMembers on demand. Both use the same guard and ask isLatest before storing, so a
 * slow older answer can't overwrite a newer one.
 */
function useMembers({ id, shared }: PublicWorkspace, onError: (message: string) => void) {
  const [people, setPeople] = useState<People>({ members: [], invited: [] });
  const guard = useLatestOnly();
  const isOwner = shared?.role === "owner";

  // A failure goes to the caller: act shows it, the sync notice ignores it.
  const readMembers = async () => {
    const isLatest = guard.begin();
    const next = await readPeople(id, isOwner);
    if (isLatest()) setPeople(next);
  };
  useEffect(() => {
    // While the workspace is pending the effect reads nothing, and the lists stay as they were,
    // empty at first. The move to active changes shared and so runs the effect again.
    if (shared?.status !== "active") return;
    const isLatest = guard.begin();
    readPeople(id, isOwner).then(
      (next) => isLatest() && setPeople(next),
      (failure: unknown) => isLatest() && onError(errorText(failure)),
    );
    // Disowns the read when the workspace changes or the dialog closes. guard and onError are
    // dependencies, so both have to keep their identity between renders; otherwise storing the
    // lists would start the next read, without end.
    return guard.drop;
  }, [id, shared, isOwner, guard, onError]);

  return { ...people, readMembers };
}
