import { useState } from "react";
import type { PublicWorkspace, WorkspaceFailure } from "../../shared/workspaces.ts";
import { errorText } from "../lib/error-text.ts";
import { Button } from "../parts/Button.tsx";
import { OtherWorkspaces } from "./OtherWorkspaces.tsx";
import "./lock-screen.css";

interface WorkspaceFailureScreenProps {
  failure: WorkspaceFailure;
  workspaces: PublicWorkspace[];
  onRetry: () => Promise<void>;
  onSwitch: (id: string) => Promise<void>;
}

/** Shown when a workspace can't be opened. It explains the reason. */
export function WorkspaceFailureScreen(props: WorkspaceFailureScreenProps) {
  const { failure, workspaces, onRetry, onSwitch } = props;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const workspace = workspaces.find(({ id }) => id === failure.id);

  const act = async (work: Promise<void>) => {
    setBusy(true);
    setError(null);
    try {
      await work;
    } catch (reason) {
      setError(errorText(reason));
    }
    setBusy(false);
  };

  return (
    <main className="lock-screen">
      <section className="card lock-card">
        <div className="lock-icon" aria-hidden="true">
          {workspace?.icon ?? "🗂️"}
        </div>
        <h1>{workspace ? `${workspace.name} didn't open` : "Your workspaces didn't open"}</h1>
        <p>Nothing was changed in it. This is what went wrong:</p>
        <div className="field-error" role="alert">
          {error ?? failure.message}
        </div>
        <Button look="primary" disabled={busy} onClick={() => void act(onRetry())}>
          {busy ? "Opening…" : "Try again"}
        </Button>
      </section>
      <OtherWorkspaces
        exceptId={failure.id}
        workspaces={workspaces}
        onSwitch={(id) => void act(onSwitch(id))}
      />
    </main>
  );
}
