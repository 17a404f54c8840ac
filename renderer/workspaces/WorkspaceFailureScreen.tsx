/*
 * Stands in for a workspace that failed to open, and offers to try again or to switch to another
 * one. Both go through one useAction, so a new error takes the place of the message that the
 * screen came with.
 */
import type { PublicWorkspace, WorkspaceFailure } from "../../shared/workspaces.ts";
import { useAction } from "../lib/use-action.ts";
import { Button } from "../parts/Button.tsx";
import { Failure } from "../parts/Notice.tsx";
import { OtherWorkspaces } from "./OtherWorkspaces.tsx";
import "./lock-screen.css";

interface WorkspaceFailureScreenProps {
  failure: WorkspaceFailure;
  workspaces: PublicWorkspace[];
  onRetry: () => Promise<void>;
  onSwitch: (id: string) => Promise<void>;
}

export function WorkspaceFailureScreen(props: WorkspaceFailureScreenProps) {
  const { failure, workspaces, onRetry, onSwitch } = props;
  const { busy, error, run } = useAction();
  // Finds nothing when the failure belongs to no listed workspace; the title then speaks of all
  // workspaces, and a general icon is shown.
  const workspace = workspaces.find(({ id }) => id === failure.id);

  return (
    <main className="lock-screen">
      <section className="card lock-card">
        <div className="lock-icon" aria-hidden="true">
          {workspace?.icon ?? "🗂️"}
        </div>
        <h1>{workspace ? `${workspace.name} didn't open` : "Your workspaces didn't open"}</h1>
        <p>Nothing was changed in it. This is what went wrong:</p>
        <Failure text={error ?? failure.message} />
        <Button look="primary" disabled={busy} onClick={() => void run(onRetry)}>
          {busy ? "Opening…" : "Try again"}
        </Button>
      </section>
      <OtherWorkspaces
        exceptId={failure.id}
        workspaces={workspaces}
        onSwitch={(id) => void run(() => onSwitch(id))}
      />
    </main>
  );
}
