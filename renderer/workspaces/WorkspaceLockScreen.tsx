/*
 * Asks for the password of a locked workspace and calls onUnlocked once the host has accepted it.
 * If the password was changed or removed on another device, earlierPassword is set: the text then
 * says which password fits, and a user who has forgotten it can fetch the workspace anew after
 * confirming what is lost. Unlocking and fetching run through useAction, which disables the
 * buttons of the form; switching to another workspace doesn't, but reports into the same error.
 */
import { useState } from "react";
import type { EarlierPassword, PublicWorkspace } from "../../shared/workspaces.ts";
import { errorText } from "../lib/error-text.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { ConfirmDialog } from "../parts/ConfirmDialog.tsx";
import { PasswordInput } from "../parts/Field.tsx";
import { Failure } from "../parts/Notice.tsx";
import { RememberField } from "./RememberField.tsx";
import { WorkspaceNews } from "./WorkspaceNews.tsx";
import { OtherWorkspaces } from "./OtherWorkspaces.tsx";
import "./lock-screen.css";

interface WorkspaceLockScreenProps {
  lockedId: string;
  workspaces: PublicWorkspace[];
  news: readonly string[] | undefined;
  onUnlocked: () => Promise<void>;
  onSwitch: (id: string) => Promise<void>;
}

export function WorkspaceLockScreen(props: WorkspaceLockScreenProps) {
  const { lockedId, workspaces, news, onUnlocked, onSwitch } = props;
  const [password, setPassword] = useState("");
  const [remember, setRemember] = useState(false);
  const { busy, error, setError, run } = useAction();
  const [isForgotten, setForgotten] = useState(false);
  // Undefined if the id isn't listed; the screen then uses a general name and icon, and unlocking
  // still goes by lockedId.
  const locked = workspaces.find((workspace) => workspace.id === lockedId);
  // When set, the form offers a way out: at once if the password was removed, but after a change
  // only once an error has appeared, so the user tries a password first.
  const earlierPassword = locked?.earlierPassword;

  const unlock = async () => {
    if (busy || !password) return;
    await run(async () => {
      await assistant.workspaceUnlock({ id: lockedId, password, remember });
      // The form stays disabled until the workspace replaces this screen.
      await onUnlocked();
    });
    // Reached after a failure too, as run doesn't throw, so a wrong password has to be typed
    // again.
    setPassword("");
  };

  // Fetches first and switches to the same id afterwards. If fetching fails, the switch is skipped
  // and the error appears in the form.
  const fetchAnew = () =>
    run(async () => {
      await assistant.workspaceFetchAnew(lockedId);
      // This opens the workspace, or asks for the password that it has now.
      await onSwitch(lockedId);
    });

  return (
    <main className="lock-screen">
      <WorkspaceNews news={news} />
      <form
        className="card lock-card"
        onSubmit={(event) => {
          event.preventDefault();
          void unlock();
        }}
      >
        <div className="lock-icon" aria-hidden="true">
          {locked?.icon ?? "🔒"}
        </div>
        <h1>{locked?.name ?? "Locked workspace"}</h1>
        <p>
          {earlierPassword ? whyEarlier(earlierPassword) : "This workspace is password-protected."}
        </p>
        <PasswordInput
          autoFocus
          label="Password"
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        <RememberField checked={remember} onChange={setRemember} />
        <Failure text={error} />
        <Button type="submit" look="primary" disabled={busy || !password}>
          {busy ? "Unlocking…" : "Unlock"}
        </Button>
        {earlierPassword && (earlierPassword.isRemoved || error) && (
          <Button look="quiet" disabled={busy} onClick={() => setForgotten(true)}>
            I don't know it any more
          </Button>
        )}
      </form>
      {earlierPassword && isForgotten && (
        <ConfirmDialog
          title={`Get “${locked?.name ?? "this workspace"}” anew?`}
          text={whatIsLost(earlierPassword)}
          action="Get it anew"
          onConfirm={() => void fetchAnew()}
          onClose={() => setForgotten(false)}
        />
      )}
      <OtherWorkspaces
        exceptId={lockedId}
        workspaces={workspaces}
        onSwitch={(id) => {
          // An old unlocking error has nothing to do with the switch, so it goes first.
          setError(null);
          onSwitch(id).catch((failure: unknown) => setError(errorText(failure)));
        }}
      />
    </main>
  );
}

function whyEarlier({ isRemoved }: EarlierPassword): string {
  return isRemoved
    ? "The password was removed on another device. Enter the one that this computer last used, once."
    : "The password was changed on another device. Enter the new one, or the one that this computer last used.";
}

/**
 * Builds the text of the confirmation. With unsent at 0 it ends after the first paragraph; 1 adds
 * “One change” and “It stays”, 3 adds “3 changes” and “They stay”.
 */
function whatIsLost({ isRemoved, unsent }: EarlierPassword): string {
  const opens = isRemoved ? "without a password" : "with the password that it has there";
  const fetched = `Your other devices have this workspace. It comes from there again, and opens ${opens}. Its chats, scheduled jobs and connections are kept only on this computer, so they don't come back.`;
  if (unsent === 0) return fetched;
  const changes = unsent === 1 ? "One change" : `${unsent} changes`;
  return `${fetched}\n\n${changes} made on this computer never reached them. ${unsent === 1 ? "It stays" : "They stay"} in the old files here, which open with the old password alone.`;
}
