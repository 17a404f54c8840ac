// The content of an invite. The server doesn't check it, so the sender may have written anything.

import { recordOf } from "../../shared/json.ts";
import { plainName } from "../../shared/text.ts";
import { isSafeId } from "../lib/files.ts";

const EMOJI = new RegExp("^\\p{RGI_Emoji}$", "v");

export interface WorkspaceInvitePayload {
  kind: "workspace";
  workspace: string;
  name: string;
  icon: string;
}

export function workspacePayload(value: unknown): WorkspaceInvitePayload | undefined {
  const { kind, workspace, name, icon } = recordOf(value);
  // The id becomes part of addresses and is stored in the list of workspaces.
  if (kind !== "workspace" || !isSafeId(workspace)) return undefined;
  return {
    kind,
    workspace,
    name: plainName(textOr(name, "Shared workspace")),
    // Anything else could be taken for a part of the name, or push that away.
    icon: EMOJI.test(String(icon)) ? String(icon) : "👥",
  };
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === "string" && value !== "" ? value : fallback;
}
