import type { PublicWorkspace } from "../../shared/workspaces.ts";
import { Button } from "../parts/Button.tsx";
import { WorkspaceName } from "./WorkspaceName.tsx";

interface OtherWorkspacesProps {
  /** The workspace that can't be shown, which is left out. */
  exceptId: string | null;
  workspaces: PublicWorkspace[];
  onSwitch: (id: string) => void;
}

/** Lets the user open another workspace when one can't be shown. */
export function OtherWorkspaces({ exceptId, workspaces, onSwitch }: OtherWorkspacesProps) {
  const others = workspaces.filter((workspace) => workspace.id !== exceptId);
  if (others.length === 0) return null;
  return (
    <section className="lock-others">
      <h2 className="group-title">Or open another workspace</h2>
      {others.map((workspace) => (
        <Button key={workspace.id} look="quiet" onClick={() => onSwitch(workspace.id)}>
          {workspace.icon} <WorkspaceName workspace={workspace} />
          {workspace.encrypted && " 🔒"}
        </Button>
      ))}
    </section>
  );
}
