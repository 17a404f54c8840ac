// What agent-written scripts and data plugins may reach, and the question put to the
// user before they may.

export interface CapabilityGrant {
  tools: string[];
  docTypes: string[];
  /** Absent: every space. */
  spaces?: string[];
  /** Hosts, or "*." and a suffix. */
  network: string[];
  effects?: ("sound" | "system-notification")[];
}

export interface GrantRequest {
  scriptName: string;
  description: string;
  grant: CapabilityGrant;
  /** What is new against the grant approved before. */
  expansions: string[];
  /** It came with a shared workspace. Such requests arrive together and are asked together. */
  isFromOthers?: true;
  review?: {
    kind: "plugin";
    learned?: { from: string; summary: string };
    tools: { name: string; description: string }[];
    hooks: string[];
    views: string[];
    docTypes: string[];
  };
}

export const FROM_OTHERS_TEXT =
  "This came with the shared workspace and was not made on this device.";

/** Something that the user can't simply take back. */
export interface ActionRequest {
  title: string;
  /** An empty line begins a new paragraph. */
  text: string;
  /** Six digits that another computer shows as well, below the text. */
  code?: string;
  /** What the button says. */
  action: string;
  /** Something of theirs ends or goes with it. */
  isLoss?: true;
}

/** Answered by the user alone, in the window. */
export type UserQuestion = GrantRequest | ActionRequest;

export interface CapabilityToggle {
  id: string;
  kind: "tool" | "hook";
  name: string;
  disabled: boolean;
}

export interface PluginRow {
  id: string;
  name: string;
  description: string;
  version: number;
  enabled: boolean;
  learned: { from: string; summary: string } | null;
  grant: CapabilityGrant;
  unapproved: boolean;
  /** Came with a shared workspace, and this user has not allowed it. */
  fromOthers: boolean;
  tools: { name: string; detail: string; disabled: boolean }[];
  hooks: { name: string; detail: string; disabled: boolean }[];
  /** The computer that runs its timers; null when it is this one. */
  timersOn: string | null;
  views: string[];
  docTypes: string[];
  versions: { version: number; savedAt: string; note?: string }[];
}
