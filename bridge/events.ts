// Everything the host pushes to the page on its one event channel.

import type { HarnessEvent } from "../shared/agent.ts";
import type { PendingConsent, SyncNotice } from "../shared/account.ts";
import type { UpdateStatus } from "../shared/app.ts";
import type { ChangedDocuments } from "../shared/documents.ts";
import type { UserQuestion } from "../shared/grants.ts";

export type BackendEvent =
  /** Without `changed`, any document may have changed. */
  | { type: "docs-changed"; changed?: ChangedDocuments }
  /** The document was deleted, but somebody had written in it meanwhile, so it came back. */
  | { type: "document-returned"; title: string }
  | { type: "settings-changed" }
  | { type: "mcp-changed" }
  | { type: "account-changed" }
  | { type: "sync-notice"; notice: SyncNotice }
  | { type: "sync-socket"; connected: boolean }
  /** With `reset`, the text replaces what the page has so far; otherwise it is added to it. */
  | { type: "chat-delta"; taskId: string; delta: string; reset: boolean }
  | { type: "chat-reasoning"; taskId: string; delta: string; reset: boolean }
  | { type: "harness"; event: HarnessEvent }
  | { type: "grant-request"; id: string; request: UserQuestion }
  | { type: "grant-withdrawn"; id: string }
  | { type: "update-status"; status: UpdateStatus }
  | { type: "consent-pending"; pending: PendingConsent | null }
  | { type: "pair-link"; url: string }
  | { type: "workspace-switched"; activeId: string }
  | { type: "workspace-locked"; id: string }
  /** The user comes back after a long absence. */
  | { type: "new-chat-suggested" }
  /** 0 brings back the default size. */
  | { type: "text-size-step"; delta: 1 | -1 | 0 };

export type BackendEventType = BackendEvent["type"];
export type BackendEventOf<Type extends BackendEventType> = Extract<BackendEvent, { type: Type }>;
