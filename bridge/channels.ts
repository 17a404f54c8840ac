// Every request that the page can send to the host, with its arguments, its answer and its channel.

import type {
  AccountIdentities,
  AccountStatus,
  BackupProtection,
  CopyResult,
  DeviceApproval,
  DeviceInfo,
  ForgetKeyPreview,
  PairingInvite,
  PairingPollState,
  PendingConsent,
  RelayRequest,
  RelayTransfer,
  SignOutOutcome,
  VaultKeyAnswer,
  VaultKeyRequest,
  VaultKeyRequestHandle,
} from "../shared/account.ts";
import type { ConversationSummary, ModelInfo } from "../shared/agent.ts";
import type { Appearance, UpdateStatus } from "../shared/app.ts";
import type {
  CalendarTarget,
  RemoteEventCreate,
  RemoteEventRef,
  RemoteEventUpdate,
} from "../shared/calendar.ts";
import type { ChatSendInput, Transcript } from "../shared/chat.ts";
import type {
  ConnectionInfo,
  McpCatalogEntry,
  McpServerConfig,
  PendingCalendar,
} from "../shared/connections.ts";
import type {
  Document,
  DocumentEdit,
  DocumentInput,
  DocumentPatch,
  DocumentQuery,
  DocumentStep,
  StoreSearchHit,
} from "../shared/documents.ts";
import type { CapabilityToggle, PluginRow } from "../shared/grants.ts";
import type { LocalModelRow, Settings } from "../shared/settings.ts";
import type {
  BlockedSender,
  EndedShare,
  IncomingInvite,
  SenderReport,
  ReceivedShare,
  SharedCollection,
  SharePersonInput,
  ShareRole,
  ShareView,
} from "../shared/sharing.ts";
import type { RepeatScope } from "../shared/todos.ts";
import type { HostedUiView } from "../shared/ui-views.ts";
import type {
  InvitedPerson,
  PublicWorkspace,
  WorkspaceCreateInput,
  WorkspaceInvite,
  WorkspaceMember,
  WorkspaceOpenResult,
  WorkspaceState,
} from "../shared/workspaces.ts";
import type { BackendEvent } from "./events.ts";

export interface BridgeCalls {
  settingsGet(): Settings;
  settingsUpdate(patch: Partial<Settings>): Settings;
  chimePreview(id: string): void;
  modelsList(): ModelInfo[];
  serverModelsRefresh(serverId: string): Settings;
  serverKeySet(input: { serverId: string; key: string }): void;
  /** The ids of the model servers that have a key; the keys themselves stay in the host. */
  serverKeysList(): string[];
  localModelsList(): LocalModelRow[];
  /** What was typed into the forms of the open workspace and isn't saved yet. */
  formDraftsGet(): Readonly<Record<string, unknown>>;
  formDraftsKeep(drafts: Readonly<Record<string, unknown>>): void;
  chatSend(input: ChatSendInput): ConversationSummary;
  chatRetry(conversationId: string): ConversationSummary;
  chatCancel(conversationId: string): boolean;
  /** Whether a link in an answer may open. The user may be asked first. */
  chatMayFollow(conversationId: string | null, address: string): boolean;
  conversationsList(): ConversationSummary[];
  conversationDelete(conversationId: string): void;
  conversationRestore(conversationId: string): ConversationSummary;
  transcriptGet(conversationId: string): Transcript;
  taskEvents(taskId: string): BackendEvent[];
  uiViews(): HostedUiView[];
  mcpList(): ConnectionInfo[];
  mcpCatalog(): McpCatalogEntry[];
  mcpAdd(input: { config: McpServerConfig; secret?: string }): ConnectionInfo[];
  mcpOAuthConnect(key: string): ConnectionInfo[];
  mcpConnect(id: string): ConnectionInfo[];
  mcpDisconnect(id: string): ConnectionInfo[];
  mcpRemove(id: string): ConnectionInfo[];
  mcpPendingCalendars(): PendingCalendar[];
  grantRespond(id: string, approved: boolean): void;
  pluginsList(): PluginRow[];
  pluginSetEnabled(id: string, enabled: boolean): PluginRow[];
  pluginSetCapability(input: CapabilityToggle): PluginRow[];
  pluginRollback(id: string, version: number): PluginRow[];
  pluginUninstall(id: string): PluginRow[];
  accountStatus(): AccountStatus;
  accountRefresh(): AccountStatus;
  accountSignInWithGoogle(params: { deviceName: string; email?: string }): {
    accountId: string;
  };
  /** Ends an attempt to sign in or to join that nobody waits for any more. */
  accountGiveUp(): void;
  accountDeviceName(): string;
  accountGoogleAvailable(): boolean;
  /** Whether the account server believes every address, so that this window asks for it. */
  accountAsksAddress(): boolean;
  accountSetupVault(): void;
  /** Makes this device's key the key of the account. Whatever was shared under another key ends. */
  accountUseThisKey(): void;
  accountHasVaultElsewhere(): boolean;
  accountLinkGoogle(): AccountIdentities;
  accountIdentities(): AccountIdentities;
  accountSignOut(options?: { force?: boolean; forgetKey?: boolean }): SignOutOutcome;
  /** Deletes what signed-out accounts have on this device, after a question. */
  accountDeleteNotesHere(): void;
  accountAdoptKeptKey(): boolean;
  accountForgetKeyPreview(): ForgetKeyPreview;
  accountKeep(): void;
  syncNow(): AccountStatus;
  syncExportBackup(passphrase: string): { saved: false } | { saved: true; path: string };
  syncPickBackup(): { path: string; protection: BackupProtection } | null;
  /**
   * Answers how many documents were changed, and the titles of those that were deleted or emptied
   * since the backup.
   */
  syncImportBackup(
    path: string,
    passphrase?: string,
  ): { imported: true; docs: number; missing: string[] };
  /**
   * Imports the backup and also brings back what was deleted or emptied since. Answers how many
   * documents.
   */
  syncBringBack(path: string, passphrase?: string): number;
  syncRelayList(): RelayRequest[];
  syncRelayRequest(everything?: boolean): RelayTransfer;
  syncRelayAwait(transferId: string): CopyResult;
  syncRelayServe(transferId: string): { chunks: number; bytes: number };
  pairingStart(): PairingInvite;
  pairingPoll(pairingId: string): PairingPollState;
  /** The code is the one that the new device shows. */
  pairingApprove(pairingId: string, code: string): DeviceApproval;
  pairingCancel(pairingId: string): void;
  pairingRedeem(input: { invite: string; deviceName: string }): {
    pairingId: string;
    /** For the user to type on the device that has shown the link. */
    code: string;
  };
  pairingAwait(pairingId: string): {
    accountId: string;
    deviceId: string;
    docs: number;
    upToSeq: number;
  };
  pairingPendingLink(): string | null;
  /**
   * With `replace`, the device asks even though it has a key, which the other device's key then
   * replaces.
   */
  vaultRequestAsk(replace?: boolean): VaultKeyRequestHandle;
  vaultRequestAwait(): void;
  vaultRequestsList(): VaultKeyRequest[];
  syncSocketConnected(): boolean;
  vaultRequestApprove(requestId: string, code: string): VaultKeyAnswer;
  vaultRequestDeny(requestId: string): VaultKeyAnswer;
  devicesList(): DeviceInfo[];
  devicesRename(deviceId: string, name: string): void;
  devicesRemove(deviceId: string): void;
  shareFolder(folderId: string, people: SharePersonInput[]): ShareView;
  shareList(listId: string, people: SharePersonInput[]): ShareView;
  shareTag(tag: string, people: SharePersonInput[], space?: string): ShareView;
  sharesList(): ShareView[];
  shareAddPerson(collectionId: string, person: SharePersonInput): ShareView;
  shareChangeRole(collectionId: string, email: string, role: ShareRole): ShareView;
  shareRemovePerson(collectionId: string, email: string, mode?: "stop" | "full"): ShareView;
  sharesReconcile(): { grantsCreated: number };
  sharesIncoming(): IncomingInvite[];
  shareAcceptInvite(id: string): void;
  shareDeclineInvite(id: string): void;
  sharedWithMe(): SharedCollection[];
  /** Shares of other people that have ended without the user having seen the notice. */
  sharesEnded(): EndedShare[];
  shareEndedRead(collectionId: string): void;
  /** Whether other people have this document too, so that changes reach them. */
  shareIsWithOthers(docId: string): boolean;
  /** Whether the document came with something that another person shares. */
  shareCovers(docId: string): boolean;
  /** The people with whom the user shares the document, or the folder that it is in. */
  shareReaders(docId: string): string[];
  sharesReceived(): ReceivedShare[];
  shareLeave(collectionId: string): void;
  sharesBlocked(): BlockedSender[];
  shareBlockSender(email: string): void;
  shareUnblockSender(email: string): void;
  shareReportSender(input: SenderReport): void;
  docsList(query: DocumentQuery): Document[];
  docsCreate(input: DocumentInput): Document;
  docsUpdate(id: string, patch: DocumentEdit): Document;
  /** Writes only if the fields still read as in `before`; else answers null. */
  docsChange(id: string, before: DocumentPatch, patch: DocumentPatch): Document | null;
  docsDelete(id: string): boolean;
  /**
   * Undoes the steps that one of the requests below answered, and keeps what others have changed
   * since. Answers whether anything was left to undo.
   */
  docsTakeBack(steps: readonly DocumentStep[]): boolean;
  todoSetDone(id: string, isDone: boolean): DocumentStep[];
  todoDelete(id: string, scope: RepeatScope): DocumentStep[];
  /**
   * For a to-do that is done and whose repeat was changed. This creates the next one again. If
   * somebody has already edited that, it stays and only gets the new repeat.
   */
  todoRenewNext(id: string, nextId: string | null): DocumentStep[];
  /** The id is that of a row on screen, which can be one occurrence of a series. */
  eventDelete(rowId: string, scope: RepeatScope): DocumentStep[];
  /**
   * Changing one occurrence makes it an event of its own, with the id that `singleEventId` gives.
   */
  eventChange(opened: Document, change: Required<DocumentStep>, scope: RepeatScope): DocumentStep[];
  docsSearch(query: string): StoreSearchHit[];
  docsCopyToWorkspace(ids: string[], workspaceId: string): { copied: number };
  docsCopyTargets(): string[];
  /** The picture at an address of the web, as an address that contains it. */
  notesWebPicture(address: string): string;
  notesCreate(input: DocumentInput, parentId: string | null): Document;
  notesMove(id: string, parentId: string | null, sortKey?: string): Document;
  notesFolderDelete(id: string): { deleted: string; reparentedTo: string | null };
  calendarTargets(): CalendarTarget[];
  /** The description of an event on a connected calendar, by the id of its document. */
  calendarNotes(id: string): string;
  calendarCreate(input: RemoteEventCreate): Document | null;
  calendarUpdate(input: RemoteEventUpdate): Document | null;
  calendarDelete(input: RemoteEventRef): void;
  workspacesList(): PublicWorkspace[];
  workspaceState(): WorkspaceState;
  /** Tries again to open the workspace that could not be opened. */
  workspaceRetry(): WorkspaceState;
  workspaceCreate(input: WorkspaceCreateInput): WorkspaceOpenResult;
  workspaceSwitch(id: string): WorkspaceOpenResult;
  /**
   * Sets files aside whose old password is forgotten. The other devices send the workspace again.
   */
  workspaceFetchAnew(id: string): WorkspaceState;
  workspaceNewsRead(text: string): void;
  workspaceUnlock(input: { id: string; password: string; remember?: boolean }): WorkspaceOpenResult;
  workspaceLock(): WorkspaceState;
  workspaceSetPassword(input: {
    currentPassword?: string;
    newPassword: string;
    remember?: boolean;
  }): void;
  workspaceRemovePassword(input: { currentPassword: string }): void;
  workspaceRename(id: string, name: string): PublicWorkspace[];
  workspaceSetIcon(id: string, icon: string): PublicWorkspace[];
  workspaceDelete(id: string): PublicWorkspace[];
  sharedWorkspaceShare(id: string): PublicWorkspace[];
  sharedWorkspaceInvite(id: string, email: string): void;
  sharedWorkspaceMembers(id: string): WorkspaceMember[];
  sharedWorkspaceInvited(id: string): InvitedPerson[];
  /** Withdraws an invite, whether it was accepted or not. */
  sharedWorkspaceUninvite(id: string, email: string): void;
  /** Notes that the user has read that the sharing of this workspace ended. */
  sharedWorkspaceEndedRead(id: string): PublicWorkspace[];
  sharedWorkspaceRemove(id: string, account: string): WorkspaceMember[];
  sharedWorkspaceUnshare(id: string): PublicWorkspace[];
  sharedWorkspaceLeave(id: string): PublicWorkspace[];
  sharedWorkspaceInvites(): WorkspaceInvite[];
  /**
   * If the user has a copy from an earlier time, the others get what is in it only when
   * `sharedCopy` names it.
   */
  sharedWorkspaceAccept(inviteId: string, sharedCopy?: string): PublicWorkspace[];
  sharedWorkspaceDecline(inviteId: string): void;
  sharedWorkspaceReconcile(): PublicWorkspace[];
  updateStatus(): UpdateStatus;
  updateCheck(): UpdateStatus;
  updateDownload(): UpdateStatus;
  updateInstallNow(): void;
  updateOpenDownloadPage(): void;
  consentPending(): PendingConsent | null;
  consentCancel(): void;
  consentReopen(): void;
  appearanceGet(): Appearance;
  appearanceSet(appearance: Appearance): void;
}

export type BridgeKey = keyof BridgeCalls;

export const IPC_CHANNELS = {
  settingsGet: "settings:get",
  settingsUpdate: "settings:update",
  chimePreview: "chime:preview",
  modelsList: "models:list",
  serverModelsRefresh: "models:server-refresh",
  serverKeySet: "models:server-key-set",
  serverKeysList: "models:server-keys",
  formDraftsGet: "form-drafts:get",
  formDraftsKeep: "form-drafts:keep",
  localModelsList: "models:local-list",
  chatSend: "chat:send",
  chatRetry: "chat:retry",
  chatCancel: "chat:cancel",
  chatMayFollow: "chat:may-follow",
  conversationsList: "chat:conversations",
  conversationDelete: "chat:delete",
  conversationRestore: "chat:restore",
  transcriptGet: "chat:transcript",
  taskEvents: "tasks:events",
  uiViews: "ui:views",
  mcpList: "mcp:list",
  mcpCatalog: "mcp:catalog",
  mcpAdd: "mcp:add",
  mcpOAuthConnect: "mcp:oauth-connect",
  mcpConnect: "mcp:connect",
  mcpDisconnect: "mcp:disconnect",
  mcpRemove: "mcp:remove",
  mcpPendingCalendars: "mcp:pending-calendars",
  grantRespond: "grants:respond",
  pluginsList: "plugins:list",
  pluginSetEnabled: "plugins:set-enabled",
  pluginSetCapability: "plugins:set-capability",
  pluginRollback: "plugins:rollback",
  pluginUninstall: "plugins:uninstall",
  accountStatus: "account:status",
  accountRefresh: "account:refresh",
  accountSignInWithGoogle: "account:sign-in-google",
  accountGiveUp: "account:give-up",
  accountDeviceName: "account:device-name",
  accountGoogleAvailable: "account:google-available",
  accountAsksAddress: "account:asks-address",
  accountSetupVault: "account:setup-vault",
  accountUseThisKey: "account:use-this-key",
  accountHasVaultElsewhere: "account:has-vault-elsewhere",
  accountLinkGoogle: "account:link-google",
  accountIdentities: "account:identities",
  accountSignOut: "account:sign-out",
  accountDeleteNotesHere: "account:delete-notes-here",
  accountAdoptKeptKey: "account:adopt-kept-key",
  accountForgetKeyPreview: "account:forget-key-preview",
  accountKeep: "account:keep",
  syncNow: "account:sync-now",
  syncExportBackup: "sync:export-backup",
  syncPickBackup: "sync:pick-backup",
  syncBringBack: "sync:bring-back",
  syncImportBackup: "sync:import-backup",
  syncRelayList: "sync:relay-list",
  syncRelayRequest: "sync:relay-request",
  syncRelayAwait: "sync:relay-await",
  syncRelayServe: "sync:relay-serve",
  pairingStart: "pairing:start",
  pairingPoll: "pairing:poll",
  pairingApprove: "pairing:approve",
  pairingCancel: "pairing:cancel",
  pairingRedeem: "pairing:redeem",
  pairingAwait: "pairing:await",
  pairingPendingLink: "pairing:pending-link",
  vaultRequestAsk: "vaultRequest:ask",
  vaultRequestAwait: "vaultRequest:await",
  vaultRequestsList: "vaultRequest:list",
  syncSocketConnected: "sync:socket-connected",
  vaultRequestApprove: "vaultRequest:approve",
  vaultRequestDeny: "vaultRequest:deny",
  devicesList: "devices:list",
  devicesRename: "devices:rename",
  devicesRemove: "devices:remove",
  shareFolder: "share:folder",
  shareList: "share:list",
  shareTag: "share:tag",
  sharesList: "share:list-all",
  shareAddPerson: "share:add-person",
  shareChangeRole: "share:change-role",
  shareRemovePerson: "share:remove-person",
  sharesReconcile: "share:reconcile",
  sharesIncoming: "share:incoming",
  shareAcceptInvite: "share:accept-invite",
  shareDeclineInvite: "share:decline-invite",
  sharedWithMe: "share:shared-with-me",
  sharesEnded: "share:ended",
  shareEndedRead: "share:ended-read",
  shareIsWithOthers: "share:is-with-others",
  shareCovers: "share:covers",
  shareReaders: "share:readers",
  sharesReceived: "share:received",
  shareLeave: "share:leave",
  sharesBlocked: "share:blocked",
  shareBlockSender: "share:block-sender",
  shareUnblockSender: "share:unblock-sender",
  shareReportSender: "share:report-sender",
  docsList: "docs:list",
  docsCreate: "docs:create",
  docsUpdate: "docs:update",
  docsChange: "docs:change",
  docsDelete: "docs:delete",
  docsTakeBack: "docs:take-back",
  todoSetDone: "todo:set-done",
  todoDelete: "todo:delete",
  todoRenewNext: "todo:renew-next",
  eventDelete: "event:delete",
  eventChange: "event:change",
  docsSearch: "docs:search",
  docsCopyToWorkspace: "docs:copy-to-workspace",
  docsCopyTargets: "docs:copy-targets",
  notesCreate: "notes:create",
  notesWebPicture: "notes:web-picture",
  notesMove: "notes:move",
  notesFolderDelete: "notes:folder-delete",
  calendarTargets: "calendar:targets",
  calendarNotes: "calendar:notes",
  calendarCreate: "calendar:create",
  calendarUpdate: "calendar:update",
  calendarDelete: "calendar:delete",
  workspacesList: "workspaces:list",
  workspaceState: "workspaces:state",
  workspaceRetry: "workspaces:retry",
  workspaceCreate: "workspaces:create",
  workspaceSwitch: "workspaces:switch",
  workspaceFetchAnew: "workspaces:fetch-anew",
  workspaceNewsRead: "workspaces:news-read",
  workspaceUnlock: "workspaces:unlock",
  workspaceLock: "workspaces:lock",
  workspaceSetPassword: "workspaces:set-password",
  workspaceRemovePassword: "workspaces:remove-password",
  workspaceRename: "workspaces:rename",
  workspaceSetIcon: "workspaces:set-icon",
  workspaceDelete: "workspaces:delete",
  sharedWorkspaceShare: "shared-workspaces:share",
  sharedWorkspaceInvite: "shared-workspaces:invite",
  sharedWorkspaceMembers: "shared-workspaces:members",
  sharedWorkspaceInvited: "shared-workspaces:invited",
  sharedWorkspaceUninvite: "shared-workspaces:uninvite",
  sharedWorkspaceEndedRead: "shared-workspaces:ended-read",
  sharedWorkspaceRemove: "shared-workspaces:remove",
  sharedWorkspaceUnshare: "shared-workspaces:unshare",
  sharedWorkspaceLeave: "shared-workspaces:leave",
  sharedWorkspaceInvites: "shared-workspaces:invites",
  sharedWorkspaceAccept: "shared-workspaces:accept",
  sharedWorkspaceDecline: "shared-workspaces:decline",
  sharedWorkspaceReconcile: "shared-workspaces:reconcile",
  updateStatus: "update:status",
  updateCheck: "update:check",
  updateDownload: "update:download",
  updateInstallNow: "update:install",
  updateOpenDownloadPage: "update:open-page",
  consentPending: "consent:pending",
  consentCancel: "consent:cancel",
  consentReopen: "consent:reopen",
  appearanceGet: "appearance:get",
  appearanceSet: "appearance:set",
} as const satisfies Record<BridgeKey, string>;

export type Channel = (typeof IPC_CHANNELS)[BridgeKey];
