// What an invite is for. The server carries it unread, so whoever sent it may have written
// anything there.

import { recordOf } from "../../shared/json.ts";
import { isSafeId } from "../lib/files.ts";

export interface WorkspaceInvitePayload {
  kind: "workspace";
  workspace: string;
  name: string;
  icon: string;
}

export function workspacePayload(value: unknown): WorkspaceInvitePayload | undefined {
  const { kind, workspace, name, icon } = recordOf(value);
  // The id becomes part of addresses, and of a binding that other devices check.
  if (kind !== "workspace" || !isSafeId(workspace)) return undefined;
  return {
    kind,
    workspace,
    name: textOr(name, "Shared workspace"),
    icon: textOr(icon, "👥"),
  };
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value !== "" ? value : fallback;
}
