// What scripts written by the assistant and data plugins may reach, and the question that the user
// answers before they may.

export interface CapabilityGrant {
  tools: string[];
  docTypes: string[];
  /** When this is absent, the script may use every space. */
  spaces?: string[];
  /** Host names, or "*." and a domain for all its hosts. */
  network: string[];
  effects?: ("sound" | "system-notification")[];
}

export interface GrantRequest {
  scriptName: string;
  description: string;
  grant: CapabilityGrant;
  /** What this request asks for beyond the grant that was approved before. */
  expansions: string[];
  /** The script wasn't saved on this device. Several such scripts are asked about at once. */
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
  "This came from another device or a backup. Allow it only if you know it.";

/** One thing that an action does. */
export interface Deed {
  /** Like “Delete “Diary””. */
  deed: string;
  /** What it changes, before and after. If a part is only removed or added, the other text is "". */
  changes?: TextChange[];
}

export interface TextChange {
  before: string;
  after: string;
}

/** A question before something that the user can't simply undo. */
export interface ActionRequest {
  title: string;
  /** Shown as a list above the text. */
  deeds?: Deed[];
  /** An empty line begins a new paragraph. */
  text: string;
  /** The text of the button. */
  action: string;
  /** The user loses something by this action. */
  isLoss?: true;
}

/** Questions that only the user can answer, in the window. */
export type UserQuestion = GrantRequest | ActionRequest;
export type AskUser = (question: UserQuestion) => Promise<boolean>;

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
  /** It came from elsewhere, and this user has not allowed it on this device yet. */
  fromOthers: boolean;
  tools: { name: string; detail: string; disabled: boolean }[];
  hooks: { name: string; detail: string; disabled: boolean }[];
  /** The name of the computer that runs its timers; null when it is this one. */
  timersOn: string | null;
  views: string[];
  docTypes: string[];
  versions: { version: number; savedAt: string; note?: string }[];
}
