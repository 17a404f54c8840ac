/*
 * Lets the user invite people to a folder, list or tag, change their role and take their access
 * away. The collection id and the people are held as state: they start from the props, and each
 * successful host call answers with a view that replaces both. A changed list in the props also
 * replaces the people shown. Local checks and failed calls write to one error state, which is put
 * into words for the user only when it is rendered.
 */
import { useEffect, useState } from "react";
import {
  normalizeEmail,
  type SharePerson,
  type ShareRole,
  type ShareView,
} from "../../../shared/sharing.ts";
import { errorText } from "../../lib/error-text.ts";
import { useAction } from "../../lib/use-action.ts";
import { Button } from "../../parts/Button.tsx";
import { Dialog } from "../../parts/Dialog.tsx";
import { Failure } from "../../parts/Notice.tsx";
import { EXAMPLE_EMAIL, looksLikeEmail } from "./email-address.ts";
import "./people.css";

/**
 * A folder or list is identified by its document, a tag by its text and a space. The kind decides
 * which host method startSharing calls.
 */
export type ShareTarget =
  | { kind: "folder"; docId: string }
  | { kind: "list"; docId: string }
  | { kind: "tag"; tag: string; space: string };

interface ShareDialogProps {
  target: ShareTarget;
  /** The name of the folder, list or tag. */
  label: string;
  /** Null until it is shared for the first time. */
  collectionId: string | null;
  /**
   * May hold the same address more than once, with different invite ids.
   */
  people: readonly SharePerson[];
  /**
   * Receives the new view after each successful change made here.
   */
  onChanged?: (view: ShareView) => void;
  onClose: () => void;
}

const ROLE_LABEL: Record<ShareRole, string> = { editor: "Can edit", viewer: "Can view" };
const STATUS_LABEL = { pending: "Invited", accepted: "Active", revoked: "Removed" };
/**
 * Takes the place of the status label for anyone with hasLeft set, whatever their status.
 */
const GONE_LABEL = "No longer in it";
/**
 * Used by the check before sending and by shareErrorText, so a bad address reads the same whoever
 * notices it.
 */
const INVALID_EMAIL = `Enter a valid email address, e.g. ${EXAMPLE_EMAIL}.`;

export function ShareDialog(props: ShareDialogProps) {
  const { target, label, onChanged, onClose } = props;
  // The prop only supplies the first value; after that the id comes from the host's answers. It is
  // null until the first invitation succeeds, and roles and removals need it.
  const [collectionId, setCollectionId] = useState(props.collectionId);
  const [people, setPeople] = useState(props.people);
  // Compared as text, because a parent may pass a new array with the same content at each render.
  // Comparing references would then overwrite the people from a fresher host answer.
  const given = JSON.stringify(props.people);
  const [known, setKnown] = useState(given);
  // The list of people has changed, because somebody has accepted or left.
  if (known !== given) {
    // React renders again at once when state is set during rendering. Storing the new text makes
    // the condition false on that next pass; without it the component would loop until React gives
    // up.
    setKnown(given);
    setPeople(props.people);
  }
  const [email, setEmail] = useState("");
  const [role, setRole] = useState<ShareRole>("editor");
  // Holds an invite id, not an address, since two rows can have the same address. Null means that
  // no removal choice is open.
  const [removing, setRemoving] = useState<string | null>(null);
  const { busy, error, setError, run } = useAction();
  const [notice, setNotice] = useState<string | null>(null);

  // Guests who may edit can also change the stored list. Only the server knows who has access.
  const wasShared = props.collectionId !== null;
  // Runs when the dialog opens on an existing share, and again if the prop turns from null into an
  // id. A failure is ignored, and the dialog carries on with the people it has.
  useEffect(() => {
    if (wasShared) assistant.sharesReconcile().catch(() => {});
  }, [wasShared]);

  // All host calls that change the share go through here. The old notice is cleared first, the
  // answer's id and people are stored, and then the parent is told. The result is truthy only on
  // success, which invite and remove rely on before they reset their inputs.
  const change = (work: () => Promise<ShareView>) =>
    run(async () => {
      setNotice(null);
      const view = await work();
      setCollectionId(view.collectionId);
      setPeople(view.people);
      onChanged?.(view);
    });

  const invite = async () => {
    const person = { email: email.trim(), role };
    if (!looksLikeEmail(person.email)) return setError(INVALID_EMAIL);
    // Others may have written the same collection into several documents, so it names none.
    const work = () => startSharing(target, [person]);
    // This is the list from before the call, so it tells a repeated invitation from a new one.
    // Revoked entries are skipped: inviting a removed person is a fresh start. The address is
    // normalized only for this comparison and is sent merely trimmed. The name hides the outer
    // known within this function.
    const known = people.find(
      (one) => one.status !== "revoked" && one.email === normalizeEmail(person.email),
    );
    // On failure the address stays in the field.
    if (!(await change(work))) return;
    setEmail("");
    // The person found still has the old role, which alreadyIn compares with the one just sent.
    if (known) setNotice(alreadyIn(known, role));
  };
  const changeRole = (person: SharePerson, next: ShareRole) => {
    // Choosing the present role again makes no call. The select keeps showing the old role until
    // the host has answered.
    if (!collectionId || next === person.role) return;
    void change(() => assistant.shareChangeRole(collectionId, person.email, next));
  };
  // The filter below keeps a person who has left only if theirs is the last entry for that
  // address, so it relies on newer entries coming later. With a departed "1" followed by a pending
  // "2", only "2" is shown; a departed "1" alone stays, with its button for inviting again. People
  // who were removed are kept in either case.
  const isGone = ({ hasLeft }: SharePerson) => hasLeft === true;
  // If somebody left and was invited again, only the new invitation is shown.
  const shown = people.filter(
    (person) =>
      !isGone(person) || people.findLast(({ email }) => email === person.email) === person,
  );
  // Uses the role the person had before, not the one chosen in the form, and leaves the form's
  // text alone.
  const inviteAgain = ({ email, role }: SharePerson) => {
    void change(() => startSharing(target, [{ email, role }]));
  };
  const remove = async (person: SharePerson, mode: "stop" | "full") => {
    if (!collectionId) return;
    const work = () => assistant.shareRemovePerson(collectionId, person.email, mode);
    // The choice closes only after a success, so a failed removal can be tried again or cancelled.
    if (await change(work)) setRemoving(null);
  };

  // The hint for an empty list also appears when everyone left in it was removed. It covers an
  // empty array too, because every is true for one. A person who has left does count as a row, as
  // their button is needed.
  return (
    <Dialog
      wide
      title={
        <>
          Share {target.kind}
          <span className="sr-only"> {label}</span>
        </>
      }
      busy={busy}
      onClose={onClose}
      onSubmit={() => void invite()}
      foot={
        <Button disabled={busy} onClick={onClose}>
          Done
        </Button>
      }
    >
      <p className="dim">
        “{label}” — recipients are invited by the email address they sign in with, and see it after
        they accept. Everything stays end-to-end encrypted.
      </p>
      <div className="buttons people-buttons">
        <input
          className="input"
          type="email"
          autoComplete="off"
          aria-label="Recipient email address"
          placeholder={EXAMPLE_EMAIL}
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <RoleChoice label="Role for new recipient" role={role} onChange={setRole} />
        <Button type="submit" look="primary" disabled={busy}>
          {busy ? "Working…" : "Invite"}
        </Button>
      </div>
      <Failure text={error && shareErrorText(error)} />
      {notice && (
        <p className="people-notice" role="status">
          {notice}
        </p>
      )}
      {shown.every((person) => person.status === "revoked" && !isGone(person)) ? (
        <p className="dim">No one yet — invite someone above.</p>
      ) : (
        <ul className="card card-rows" aria-label="People">
          {shown.map((person) => (
            // The same person can be in the list twice, if they were removed and invited again.
            <li
              key={`${person.email} ${person.inviteId}`}
              className="person"
              data-removed={person.status === "revoked" || undefined}
            >
              <span className="row-text">{person.email}</span>
              <span className={`chip ${person.status}`}>
                {isGone(person) ? GONE_LABEL : STATUS_LABEL[person.status]}
              </span>
              {isGone(person) ? (
                <Button
                  small
                  disabled={busy}
                  aria-label={`Invite ${person.email} again`}
                  onClick={() => inviteAgain(person)}
                >
                  Invite again
                </Button>
              ) : person.status === "revoked" ? (
                <span>{ROLE_LABEL[person.role]}</span>
              ) : (
                <>
                  <RoleChoice
                    label={`Role for ${person.email}`}
                    role={person.role}
                    disabled={busy}
                    onChange={(next) => changeRole(person, next)}
                  />
                  <Button
                    small
                    disabled={busy}
                    title="Remove this person from the share."
                    aria-expanded={removing === person.inviteId}
                    onClick={() => setRemoving(person.inviteId)}
                  >
                    Remove…
                  </Button>
                </>
              )}
              {removing === person.inviteId && person.status !== "revoked" && (
                <RemovalChoice
                  email={person.email}
                  busy={busy}
                  onRemove={(mode) => void remove(person, mode)}
                  onCancel={() => setRemoving(null)}
                />
              )}
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  );
}

function alreadyIn({ email, role, status }: SharePerson, next: ShareRole): string {
  if (role !== next) return `${email} ${next === "editor" ? "can edit now" : "can only view now"}.`;
  return status === "pending"
    ? `${email} is invited already, and has yet to accept.`
    : `${email} is already in.`;
}

/**
 * Serves the first invitation and later ones alike. The calls take a list of people, though the
 * dialog passes one at a time.
 */
function startSharing(target: ShareTarget, people: { email: string; role: ShareRole }[]) {
  if (target.kind === "folder") return assistant.shareFolder(target.docId, people);
  if (target.kind === "list") return assistant.shareList(target.docId, people);
  return assistant.shareTag(target.tag, people, target.space);
}

/** The server's own messages about limits and addresses aren't written for the user. */
export function shareErrorText(failure: unknown): string {
  const message = errorText(failure);
  // Tested before the address patterns, so a message that fits both is told as a limit. The word
  // boundaries matter: "Rate limit reached" matches, while "Could not generate a key" doesn't.
  if (/\b(429|rate)\b|too many/i.test(message))
    return "Too many invites for now — try again later.";
  // The dialog's own INVALID_EMAIL passes through here too. It contains "email", so it comes out
  // unchanged.
  if (/email|invalid target|not a valid/i.test(message)) return INVALID_EMAIL;
  return message;
}

interface RoleChoiceProps {
  label: string;
  role: ShareRole;
  disabled?: boolean;
  onChange: (role: ShareRole) => void;
}

/**
 * Shows the role it is given and keeps none of its own, so a choice becomes visible only once the
 * parent passes the new role. The cast holds because the two options are the only values.
 */
function RoleChoice({ label, role, disabled, onChange }: RoleChoiceProps) {
  return (
    <select
      className="input role-choice"
      aria-label={label}
      value={role}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value as ShareRole)}
    >
      <option value="editor">{ROLE_LABEL.editor}</option>
      <option value="viewer">{ROLE_LABEL.viewer}</option>
    </select>
  );
}

interface RemovalChoiceProps {
  email: string;
  busy: boolean;
  /**
   * Called with "stop" by the first button and "full" by the second. Both go straight to the host
   * call, with no further question.
   */
  onRemove: (mode: "stop" | "full") => void;
  onCancel: () => void;
}

/**
 * Focus moves to the milder option when this opens, so pressing Enter straight away doesn't pick
 * full removal.
 */
function RemovalChoice({ email, busy, onRemove, onCancel }: RemovalChoiceProps) {
  return (
    <div className="removal" role="group" aria-label={`Remove ${email}`}>
      <p>How should “{email}” lose access?</p>
      <dl className="stack">
        <div>
          <dt>
            <Button small autoFocus disabled={busy} onClick={() => onRemove("stop")}>
              Stop sharing
            </Button>
          </dt>
          <dd className="field-hint">
            Rotates keys so they can't read future updates. They keep whatever already synced to
            their device.
          </dd>
        </div>
        <div>
          <dt>
            <Button small look="danger" disabled={busy} onClick={() => onRemove("full")}>
              Remove all access
            </Button>
          </dt>
          <dd className="field-hint">
            Also re-encrypts everything already shared so their cached keys decrypt nothing. May
            take a while on large collections. Note: anything they already exported off their device
            cannot be recalled.
          </dd>
        </div>
      </dl>
      <Button small disabled={busy} onClick={onCancel}>
        Cancel
      </Button>
    </div>
  );
}
