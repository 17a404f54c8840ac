// Sharing can end far away: somebody is taken out, or begins anew with another key. Whoever it
// happened to reads it here, with what became of their words and what they can do.

import { syncFailureText, type AccountStatus } from "../../shared/account.ts";
import type { EndedSharing, PublicWorkspace } from "../../shared/workspaces.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { Notice } from "../parts/Notice.tsx";

interface EndedSharingNoticesProps {
  workspaces: readonly PublicWorkspace[];
  account: AccountStatus | null;
  onChanged: () => void;
}

export function EndedSharingNotices({ workspaces, account, onChanged }: EndedSharingNoticesProps) {
  const lastError = account?.sync?.lastError ?? "";
  const news = workspaces.filter(({ ended }) => ended?.isNews);
  const { answer: shares = [], refresh } = useHostAnswer(
    () => assistant.sharesEnded(),
    ["account-changed", "docs-changed"],
  );
  const isClosed = lastError.startsWith("WorkspaceKeyError");
  if (news.length + (shares?.length ?? 0) === 0 && !isClosed) return null;
  return (
    <div className="shell-notices">
      {isClosed && <Notice tone="warn" text={syncFailureText(lastError)} />}
      {shares?.map(({ collectionId, title, email }) => (
        <Notice
          key={collectionId}
          tone="warn"
          text={`${email ?? "Its owner"} no longer shares “${title}” with you. You keep what was in it, but can’t change it any more.`}
          actions={
            <Button
              small
              onClick={() => void assistant.shareEndedRead(collectionId).then(refresh, refresh)}
            >
              OK
            </Button>
          }
        />
      ))}
      {news.map((workspace) => (
        <EndedNotice key={workspace.id} workspace={workspace} onChanged={onChanged} />
      ))}
    </div>
  );
}

function EndedNotice(props: { workspace: PublicWorkspace; onChanged: () => void }) {
  const { id, name, ended } = props.workspace;
  const { busy, error, run } = useAction();
  const isOwner = ended?.role === "owner";

  const close = (work?: () => Promise<void>) =>
    void run(async () => {
      await work?.();
      await assistant.sharedWorkspaceEndedRead(id);
      props.onChanged();
    });
  const shareAgain = () =>
    close(async () => {
      await assistant.sharedWorkspaceShare(id);
      for (const email of ended?.emails ?? []) await assistant.sharedWorkspaceInvite(id, email);
    });

  return (
    <Notice
      tone="warn"
      text={
        <>
          {ended && endedText(name, ended)}
          {error && (
            <div className="field-error" role="alert">
              {error}
            </div>
          )}
        </>
      }
      actions={
        isOwner ? (
          <>
            <Button small disabled={busy} onClick={() => close()}>
              Keep it private
            </Button>
            <Button small look="primary" disabled={busy} onClick={shareAgain}>
              {ended?.emails.length ? "Share again and invite them" : "Share again"}
            </Button>
          </>
        ) : (
          <Button small disabled={busy} onClick={() => close()}>
            OK
          </Button>
        )
      }
    />
  );
}

function endedText(name: string, { role, emails }: EndedSharing): string {
  if (role === "owner") {
    return `You shared “${name}” with ${listed(emails) || "other people"}. That has ended, because your account was set up anew.`;
  }
  return `${emails[0] ?? "Its owner"} no longer shares “${name}” with you. You keep a copy of your own: nobody else sees what you write in it. If you are invited again, you can put it back together with theirs.`;
}

/** a, b and c. */
function listed(names: readonly string[]): string {
  return new Intl.ListFormat("en", { type: "conjunction" }).format(names);
}
