// Tells the user that sharing has ended, what happened to their documents, and what they can do.

import { syncFailureText, type AccountStatus } from "../../shared/account.ts";
import type { EndedShare } from "../../shared/sharing.ts";
import type { EndedSharing, PublicWorkspace } from "../../shared/workspaces.ts";
import { AccountBar } from "../account/AccountBar.tsx";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { useAction } from "../lib/use-action.ts";
import { AgreeButton, Button } from "../parts/Button.tsx";
import { Notice } from "../parts/Notice.tsx";

interface EndedSharingNoticesProps {
  workspaces: readonly PublicWorkspace[];
  account: AccountStatus | null;
  onChanged: () => Promise<void>;
  onMembers: (id: string) => void;
}

/**
 * Notices come from three places: ended shares that the host is asked for, workspaces whose ending
 * is still news, and a sync error about the workspace key. Shares are loaded here and refreshed
 * here, while workspaces belong to the parent, so their buttons call onChanged instead.
 */
export function EndedSharingNotices(props: EndedSharingNoticesProps) {
  const { workspaces, account, onChanged, onMembers } = props;
  const lastError = account?.sync?.lastError ?? "";
  const news = workspaces.filter(({ ended }) => ended?.isNews);
  // Asks again on these events, as the answer can differ after a switch to another workspace or a
  // change of account or documents.
  const { answer, refresh } = useHostAnswer(
    () => assistant.sharesEnded(),
    ["account-changed", "docs-changed", "workspace-switched"],
  );
  const shares = answer ?? [];
  const isClosed = lastError.startsWith("WorkspaceKeyError");
  if (news.length + shares.length === 0 && !isClosed) return null;
  return (
    <div className="shell-notices">
      {isClosed && <Notice tone="warn" text={syncFailureText(lastError)} />}
      {shares.map((share) => (
        <EndedNotice
          key={share.collectionId}
          text={endedShareText(share)}
          people={share.people?.map(({ email }) => email)}
          onShareAgain={() => shareAgain(share)}
          onRead={() => assistant.shareEndedRead(share.collectionId).finally(refresh)}
        />
      ))}
      {news.map(({ id, name, shared, ended }) => (
        <EndedNotice
          key={id}
          text={ended ? endedText(name, ended, shared?.status === "active") : ""}
          people={ended?.role === "owner" && shared?.status !== "active" ? ended.emails : undefined}
          onShareAgain={async () => {
            // The workspace has to be shared before anybody can be invited to it. Invites go out
            // one after another, and a failing one stops the rest and leaves the notice unread.
            await assistant.sharedWorkspaceShare(id);
            for (const email of ended?.emails ?? [])
              await assistant.sharedWorkspaceInvite(id, email);
            // After the account was deleted, nobody knows the people who could be invited again.
            await onChanged();
            onMembers(id);
          }}
          onRead={() => assistant.sharedWorkspaceEndedRead(id).then(onChanged)}
        />
      ))}
    </div>
  );
}

interface EndedNoticeProps {
  /**
   * Also decides the buttons: with a list, even an empty one, the user can keep it private or
   * share again. Without one there is just OK.
   */
  text: string;
  /** The people with whom it was shared, if it belongs to the user. */
  people?: readonly string[];
  onShareAgain: () => Promise<void>;
  onRead: () => Promise<void>;
}

function EndedNotice({ text, people, onShareAgain, onRead }: EndedNoticeProps) {
  const { busy, error, run } = useAction();
  // Both choices end by marking the notice as read. The optional work runs before that, so if
  // sharing again fails, onRead isn't reached and the notice isn't marked as dealt with.
  const close = (work?: () => Promise<void>) =>
    void run(async () => {
      await work?.();
      await onRead();
    });

  return (
    <AccountBar
      tone="warn"
      error={error}
      actions={
        people ? (
          <>
            <Button small disabled={busy} onClick={() => close()}>
              Keep it private
            </Button>
            <AgreeButton small disabled={busy} onClick={() => close(onShareAgain)}>
              {people.length ? "Share again and invite them" : "Share again"}
            </AgreeButton>
          </>
        ) : (
          <Button small disabled={busy} onClick={() => close()}>
            OK
          </Button>
        )
      }
    >
      {text}
    </AccountBar>
  );
}

/** Adding the first person creates a new share, and the others are added to that. */
async function shareAgain({ collectionId, people = [] }: EndedShare): Promise<void> {
  // Each call must use the id returned by the one before. With two people, the first is added to
  // the ended id and the second to the id that came back, so these calls can't run in parallel.
  let id = collectionId;
  for (const person of people) id = (await assistant.shareAddPerson(id, person)).collectionId;
}

/**
 * A people list means that the user was the owner, and this is checked first. For a receiver,
 * isOwnCopy picks the text about the copy. Otherwise the text offers copying to another workspace,
 * except for a tag.
 */
function endedShareText({ title, email, kind, people, isOwnCopy }: EndedShare): string {
  if (people) {
    const emails = people.map((person) => person.email);
    return ownEndedText(title, emails);
  }
  const news = receivedEndedText(title, email);
  if (isOwnCopy) return `${news} ${OWN_COPY}`;
  const copy = kind === "tag" ? "" : ", or copy it to another workspace";
  return `${news} You can still read it. To change it, ask to be invited again${copy}.`;
}

function ownEndedText(name: string, emails: readonly string[]): string {
  // An empty list formats to empty text, so "other people" takes its place.
  return `You shared “${name}” with ${listed(emails) || "other people"}. That has ended, because your account has another key now, or its server was put back from a backup.`;
}

/** Either side may have ended the sharing, so the text blames nobody. */
function receivedEndedText(name: string, owner = "its owner"): string {
  return `You and ${owner} no longer share “${name}”.`;
}

const OWN_COPY =
  "You keep a copy of your own: nobody else sees what you write in it. If you accept a new invite, it comes together with theirs.";

/**
 * If the workspace is still shared, only some members are gone, so the text names them: one email
 * or none takes "is", several take "are". Otherwise the role decides. For a member the first email
 * is shown as the owner, and if there is none, the default "its owner" steps in.
 */
function endedText(name: string, { role, emails }: EndedSharing, isShared: boolean): string {
  if (isShared) {
    const who = `${listed(emails) || "Somebody"} ${emails.length > 1 ? "are" : "is"}`;
    return `${who} no longer in “${name}”. To invite them again, open it and press “Members…” in the workspace menu.`;
  }
  return role === "owner"
    ? ownEndedText(name, emails)
    : `${receivedEndedText(name, emails[0])} ${OWN_COPY}`;
}

/**
 * Joins names the English way: "a and b", or "a, b, and c".
 */
function listed(names: readonly string[]): string {
  return new Intl.ListFormat("en", { type: "conjunction" }).format(names);
}
