// Which part of the host answers which request of the page. The open workspace and the account are
// looked up for each request. If there is none, the request fails with a sentence for the user.

import { readWebPicture } from "./web-picture.ts";
import { IPC_CHANNELS, type BridgeCalls, type BridgeKey } from "../../bridge/channels.ts";
import type { SignOutOutcome } from "../../shared/account.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import type { AccountManager } from "../account/account-manager.ts";
import { SyncPendingError } from "../account/sign-out.ts";
import type { SignInAtProvider } from "../connections/google-identity.ts";
import { cancelConsent, pendingConsent, reopenConsent } from "../connections/oauth-consent.ts";
import type { SharedWorkspaces } from "../sharing/shared-workspaces.ts";
import type { DesktopShell } from "../shell/types.ts";
import type { DesktopBackend } from "./backend/backend.ts";
import { catalogueHere } from "./backend/connection-catalogue.ts";
import { BackupFiles } from "./backup-files.ts";
import { changeSettings } from "./change-settings.ts";
import { computerName } from "./computer-name.ts";
import type { Updater } from "./updater.ts";
import type { SettingsStore } from "../workspaces/settings-store.ts";
import type { WorkspaceLifecycle } from "../workspaces/lifecycle.ts";

/**
 * What the handlers work with. The first three are functions, so that a handler gets what is
 * current at the time of its request and not what was there at registration.
 */
interface RequestTargets {
  backend: () => DesktopBackend;
  /** The settings of the open workspace, or else those of the device. */
  settings: () => SettingsStore;
  /**
   * Not compared with the workspace that the page shows. Handlers that need this go through
   * `accountInUse`.
   */
  account: () => AccountManager;
  /**
   * Undefined if Google sign-in isn't set up. The handlers that need it then fail with a sentence.
   */
  signInAtProvider: SignInAtProvider | undefined;
  /** Whether the window asks for the address, since the account server believes every one. */
  asksAddress: boolean;
  workspaces: WorkspaceLifecycle<DesktopBackend>;
  takePendingPairLink(): string | null;
  updater: Updater;
  previewChime(id: string): void;
  /**
   * Called after a change to invites or shared workspaces has succeeded.
   */
  accountChanged(): void;
  answerQuestion(id: string, approved: boolean): void;
  confirm(question: ActionRequest): Promise<boolean>;
}

/** The two about the appearance are answered in appearance.ts. */
type Handlers = {
  /**
   * A key of the bridge without a handler here is a type error, so a new request can't be
   * forgotten. A handler may answer at once or with a promise.
   */
  [Key in Exclude<BridgeKey, "appearanceGet" | "appearanceSet">]: (
    ...args: Parameters<BridgeCalls[Key]>
  ) => ReturnType<BridgeCalls[Key]> | Promise<ReturnType<BridgeCalls[Key]>>;
};

const NO_GOOGLE =
  "Google sign-in isn't configured in this build, and it is the only way in. Set it up from another device instead.";

const CLOSED = "This workspace isn’t open any more, so nothing was changed.";

/**
 * Connects the page's requests with their handlers. The page sends the place it shows as the first
 * argument. That is kept in `place` while the handler starts, and the lookups in `found` compare
 * it with what the host has open.
 */
export function registerIpc(
  shell: Pick<DesktopShell, "dialogs" | "handle" | "windows">,
  targets: RequestTargets,
): void {
  const { workspaces } = targets;
  // One variable serves all requests. That works because it is set and cleared within one
  // synchronous stretch, in which no other request can run.
  let place: unknown;
  /** The page may still show another workspace, or another list of them, than the host has by now. */
  const checked =
    <Target>(isShown: (place: string) => boolean, find: () => Target) =>
    () => {
      // Without a place there is nothing to compare, and the target is returned unchecked. That
      // also holds for a lookup after an `await`, when `place` is already cleared. So a handler
      // must do its lookup first and keep the result.
      if (typeof place === "string" && !isShown(place)) throw new Error(CLOSED);
      return find();
    };
  const isOpen = (shown: string) => workspaces.isOpenAs(shown);
  // Two kinds of check: what belongs to one workspace needs that workspace to be open, and what
  // works on the list needs the same list.
  const found = {
    backend: checked(isOpen, targets.backend),
    settings: checked(isOpen, targets.settings),
    listed: checked(
      (shown) => workspaces.hasListOf(shown),
      () => workspaces,
    ),
  };
  // `found` is spread last, so its checked `backend` and `settings` replace the plain ones. With
  // the order turned round, requests from an outdated page would reach the workspace that is open
  // now.
  for (const [key, handler] of Object.entries(handlersFor(shell, { ...targets, ...found }))) {
    // `Object.entries` loses the link between a key and its arguments, so the handler is called
    // with whatever the page has sent.
    const answer = handler as (...args: unknown[]) => unknown;
    // The place is taken off here, and handlers see just their own arguments. For `docsList` the
    // page sends the place and the query, and the handler gets the query.
    shell.handle(IPC_CHANNELS[key as BridgeKey], ([shown, ...args]) => {
      place = shown;
      try {
        // Each handler finds its target before it waits for anything.
        return answer(...args);
      } finally {
        // This runs as soon as the handler has returned its promise, not when that promise
        // settles. It also runs if the handler throws, so a failed request leaves no place behind
        // for the next.
        place = undefined;
      }
    });
  }
}

/**
 * Builds the table of handlers once. The helpers at the top decide what a request requires: an
 * open workspace, a current list, or neither.
 */
function handlersFor(
  shell: Pick<DesktopShell, "dialogs" | "windows">,
  targets: RequestTargets & { listed: () => WorkspaceLifecycle<DesktopBackend> },
): Handlers {
  // `listed` and `workspaces` are the same object, but `listed()` first checks that the page's
  // list is current.
  const { backend, settings, listed, account, workspaces, updater } = targets;
  // The list is passed as a function, so it is read when a backup needs it.
  const backups = new BackupFiles(shell, () => workspaces.list());
  /** The account, for requests that are offered only inside an open workspace. */
  const accountInUse = () => {
    // Called for its check alone: it throws if the page's workspace isn't open any more. The
    // result isn't needed.
    backend();
    return account();
  };
  const openWorkspace = () => {
    // As above, the call is there for its check.
    backend();
    return workspaces;
  };
  const sharing = () => accountInUse().sharing();
  const sharedWorkspaces = () => {
    // The list is checked before the account is asked, so an outdated page gets the message about
    // the closed workspace and not the one about signing in.
    listed();
    const shared = account().sharedWorkspaces();
    if (!shared) throw new Error("Sign in and open a workspace first.");
    return shared;
  };
  // For changes after which the page needs the new list. If the change fails, nothing is announced
  // and the page gets the error instead of a list.
  const changingWorkspaces = async (change: (shared: SharedWorkspaces) => Promise<unknown>) => {
    await change(sharedWorkspaces());
    targets.accountChanged();
    return workspaces.list();
  };
  /** Other screens also show how many invites wait for an answer. */
  const changingInvites = async (change: () => Promise<void>) => {
    // The others are told after the change has succeeded, so that they don't read the old number.
    await change();
    targets.accountChanged();
  };
  return {
    settingsGet: () => settings().get(),
    async settingsUpdate(patch) {
      // The store is looked up once and kept. A question to the user may take long, and another
      // workspace may be open by the time it is answered.
      const store = settings();
      return (
        (await changeSettings(store, patch, (question) => targets.confirm(question))) ?? store.get()
      );
    },
    chimePreview: (id) => targets.previewChime(id),

    modelsList: () => backend().chat.modelsList(),
    serverModelsRefresh: (serverId) => backend().chat.refreshServerModels(serverId),
    serverKeySet: ({ serverId, key }) => backend().chat.setServerKey(serverId, key),
    serverKeysList: () => backend().chat.keyedServers(),
    formDraftsGet: () => backend().formDrafts.get(),
    formDraftsKeep: (drafts) => backend().formDrafts.replaceAll(drafts),
    localModelsList: () => backend().chat.localModels(),
    chatSend: (input) => backend().chat.send(input),
    chatRetry: (id) => backend().chat.retry(id),
    chatCancel: (id) => backend().chat.cancel(id),
    chatMayFollow: (id, address) => backend().chat.mayFollow(id, address),
    conversationsList: () => backend().chat.conversations(),
    conversationDelete: (id) => backend().chat.delete(id),
    conversationRestore: (id) => backend().chat.restore(id),
    transcriptGet: (id) => backend().chat.transcript(id),
    taskEvents: (taskId) => backend().taskEvents(taskId),
    uiViews: () => backend().extensions.uiViews(),
    pluginsList: () => backend().extensions.pluginsList(),
    pluginSetEnabled: (id, enabled) => backend().extensions.pluginSetEnabled(id, enabled),
    pluginSetCapability: (input) => backend().extensions.pluginSetCapability(input),
    pluginRollback: (id, version) => backend().extensions.pluginRollback(id, version),
    pluginUninstall: (id) => backend().extensions.pluginUninstall(id),
    // Goes by the id of the question and doesn't depend on the workspace that is shown.
    grantRespond: (id, approved) => targets.answerQuestion(id, approved),

    docsList: (query) => backend().documents.list(query),
    // The body is passed ahead of the write, and the document is created through the `documents`
    // that the callback receives. The same holds for the update below and for new notes.
    docsCreate: (input) =>
      backend().documents.withPictures(input.body, (documents) => documents.create(input)),
    docsUpdate: (id, patch) =>
      backend().documents.withPictures(patch.body, (documents) => documents.update(id, patch)),
    docsChange: (id, before, patch) => backend().documents.change(id, before, patch),
    docsDelete: (id) => backend().documents.delete(id),
    // Taking back steps belongs to planning, unlike the other requests for documents here.
    docsTakeBack: (steps) => backend().planning.docsTakeBack(steps),
    todoSetDone: (id, isDone) => backend().planning.todoSetDone(id, isDone),
    todoDelete: (id, scope) => backend().planning.todoDelete(id, scope),
    todoRenewNext: (id, nextId) => backend().planning.todoRenewNext(id, nextId),
    eventDelete: (rowId, scope) => backend().planning.eventDelete(rowId, scope),
    eventChange: (opened, change, scope) => backend().planning.eventChange(opened, change, scope),
    docsSearch: (query) => backend().documents.search(query),
    // Reads from the web and needs no workspace, so it isn't checked against one.
    notesWebPicture: (address) => readWebPicture(address),
    notesCreate: (input, parentId) =>
      backend().documents.withPictures(input.body, (documents) =>
        documents.createNote(input, parentId),
      ),
    notesMove: (id, parentId, sortKey) => backend().documents.moveNote(id, parentId, sortKey),
    notesFolderDelete: (id) => backend().documents.deleteFolder(id),

    mcpList: () => backend().connections.list(),
    mcpCatalog: catalogueHere,
    mcpAdd: (input) => backend().connections.add(input),
    mcpOAuthConnect: (key) => backend().connections.connectFromCatalogue(key),
    mcpConnect: (id) => backend().connections.connect(id),
    mcpDisconnect: (id) => backend().connections.disconnect(id),
    mcpRemove: (id) => backend().connections.remove(id),
    mcpPendingCalendars: () => backend().connections.pendingCalendars(),
    calendarTargets: () => backend().calendar.targets(),
    calendarNotes: (id) => backend().calendar.notes(id),
    calendarCreate: (input) => backend().calendar.create(input),
    calendarUpdate: (input) => backend().calendar.update(input),
    calendarDelete: (event) => backend().calendar.delete(event),

    // The page needs this also when nobody is signed in or the workspace is locked, so it doesn't
    // ask for an open one.
    accountStatus: () => account().status(),
    accountSignInWithGoogle: async ({ deviceName, email }) => {
      // Checked before anything starts. The function is async, so the page gets this as a failed
      // answer.
      if (!targets.signInAtProvider) throw new Error(NO_GOOGLE);
      return account().signInWithGoogle({ idToken: targets.signInAtProvider(email), deviceName });
    },
    accountGiveUp() {
      // Nobody waits for the end of this, so the page has its answer at once.
      void account().giveUp();
      // Read right after giving up has begun. A signed-in account leaves a running consent alone.
      if (!account().status().signedIn) cancelConsent();
    },
    accountDeviceName: () => computerName(),
    // A provider isn't enough: where the window asks for the address, Google isn't offered.
    accountGoogleAvailable: () => targets.signInAtProvider !== undefined && !targets.asksAddress,
    accountAsksAddress: () => targets.asksAddress,
    // The workspace opens as soon as there is a key.
    accountSetupVault: () => account().setupNewVault({ opensWorkspace: true }),
    accountUseThisKey: () => accountInUse().useThisKey(),
    accountHasVaultElsewhere: () => account().hasVaultElsewhere(),
    accountAdoptKeptKey: () => account().adoptKeptVaultKey(),
    accountForgetKeyPreview: () => account().forgetKeyPreview(),
    accountKeep: () => account().keepAccount(),
    accountRefresh: () => account().refresh(),
    accountLinkGoogle: async () => {
      // Looked up first, so a closed workspace is reported before a missing Google sign-in, and
      // before the user is sent to Google.
      const open = accountInUse();
      const { signInAtProvider, asksAddress } = targets;
      if (!signInAtProvider || asksAddress)
        throw new Error("Google sign-in isn't configured in this build.");
      // No address is passed here, unlike at sign-in, where the page may name the one to use.
      return open.linkGoogle(signInAtProvider());
    },
    accountIdentities: () => accountInUse().identities(),
    docsCopyToWorkspace: (ids, workspaceId) => accountInUse().copyToWorkspace(ids, workspaceId),
    docsCopyTargets: () => accountInUse().copyTargets(),
    // Can also run while no workspace is open, unlike the question about the connection below.
    syncNow: () => account().syncNow(),
    syncSocketConnected: () => accountInUse().realtimeConnected(),
    devicesList: () => accountInUse().listDevices(),
    devicesRename: (deviceId, name) => accountInUse().renameDevice(deviceId, name),
    devicesRemove: (deviceId) => accountInUse().removeDevice(deviceId),
    accountSignOut: (options) => signOut(account(), options),
    accountDeleteNotesHere: () => account().deleteNotesHere(),

    // At the lock screen of a workspace, nobody must be able to add a device or save a copy.
    pairingStart: () => accountInUse().pairing.startDevicePairing(),
    pairingPoll: (id) => accountInUse().pairing.pollDevicePairing(id),
    pairingApprove: (id, code) => accountInUse().pairing.approveDevicePairing(id, code),
    pairingCancel: (id) => accountInUse().pairing.cancelDevicePairing(id),
    pairingRedeem: ({ invite, deviceName }) =>
      account().pairing.redeemPairingInvite(invite, deviceName),
    // Here this device is the one being added. It may have no open workspace yet, so this and
    // `pairingRedeem` use the account directly.
    pairingAwait: (id) => account().pairing.awaitPairingApproval(id),
    pairingPendingLink: () => targets.takePendingPairLink(),
    // The device that lacks the key asks and waits, and can't be expected to have a workspace
    // open. Listing, approving and denying are for a device in use, so those three check for one.
    vaultRequestAsk: (replace) => account().keyRequests.requestVaultKey({ replace }),
    vaultRequestAwait: () => account().keyRequests.awaitVaultKey(),
    vaultRequestsList: () => accountInUse().keyRequests.listVaultKeyRequests(),
    vaultRequestApprove: (id, code) => accountInUse().keyRequests.approveVaultKeyRequest(id, code),
    vaultRequestDeny: (id) => accountInUse().keyRequests.denyVaultKeyRequest(id),
    // The snapshots are taken from the account in use, so no copy can be saved from the lock
    // screen.
    syncExportBackup: (passphrase) => backups.save(accountInUse().snapshots, passphrase),
    syncPickBackup: () => backups.pick(),
    syncBringBack: (path, passphrase) =>
      backups.bringBack(accountInUse().snapshots, path, passphrase),
    // Restoring works without an open workspace, while `syncBringBack` needs one.
    syncImportBackup: (path, passphrase) => backups.restore(account().snapshots, path, passphrase),
    syncRelayList: () => accountInUse().copies.listRelayRequests(),
    syncRelayRequest: (everything) => {
      const { copies } = accountInUse();
      // Just the value `true` asks for everything. Whatever else the page sends, also nothing,
      // leads to the smaller request.
      return everything === true ? copies.requestFullSync() : copies.requestRelayBootstrap();
    },
    syncRelayAwait: (id) => accountInUse().copies.awaitRelayBootstrap(id),
    syncRelayServe: (id) => accountInUse().copies.serveRelayRequest(id),

    shareFolder: (id, people) => sharing().shareFolder(id, people),
    shareList: (id, people) => sharing().shareList(id, people),
    shareTag: (tag, people, space) => sharing().shareTag(tag, people, space),
    sharesList: () => sharing().listShares(),
    shareAddPerson: (collectionId, person) => sharing().addPerson(collectionId, person),
    shareChangeRole: (collectionId, email, role) => sharing().changeRole(collectionId, email, role),
    shareRemovePerson: (collectionId, email, mode) =>
      sharing().removePerson(collectionId, email, mode),
    sharesReconcile: () => sharing().reconcileShares(),
    sharesIncoming: () => sharing().listIncomingInvites(),
    // The invite is looked up and accepted inside the callback, which starts before any waiting,
    // so the page's place is still known.
    shareAcceptInvite: (id) => changingInvites(() => sharing().acceptInvite(id)),
    shareDeclineInvite: (id) => changingInvites(() => sharing().declineInvite(id)),
    sharedWithMe: () => sharing().sharedWithMe(),
    sharesEnded: () => sharing().endedShares(),
    shareEndedRead: (collectionId) => sharing().endedRead(collectionId),
    shareIsWithOthers: (docId) => sharing().isWithOthers(docId),
    shareCovers: (docId) => sharing().isReceived(docId),
    // Finds who else can read a document of the user's own. It collects the shares that cover the
    // document and then the people in them. Received or unknown documents give an empty list,
    // since here the user isn't the one who shares.
    shareReaders: (docId) => {
      // The list is empty if there is no such document, and then `document` is undefined.
      const [document] = backend().documents.list({ ids: [docId] });
      const isOwn = document && !sharing().isReceived(docId);
      const places = isOwn ? sharing().sharesOf(document) : [];
      // A document can be covered by several shares, for example by its folder and by a tag.
      const ids = new Set(places.map(({ collectionId }) => collectionId));
      const shares = sharing().listShares();
      const people = shares.flatMap((share) => (ids.has(share.collectionId) ? share.people : []));
      // People whose access was revoked stay in the list of a share, so they are left out here.
      const present = people.filter(({ status }) => status !== "revoked");
      // Somebody who is in both the folder's share and the tag's share is named once.
      return [...new Set(present.map(({ email }) => email))];
    },
    sharesReceived: () => sharing().receivedShares(),
    shareLeave: (collectionId) => sharing().leaveShare(collectionId),
    sharesBlocked: () => sharing().listBlockedSenders(),
    shareBlockSender: (email) => changingInvites(() => sharing().blockSender(email)),
    shareUnblockSender: (email) => changingInvites(() => sharing().unblockSender(email)),
    shareReportSender: (report) => changingInvites(() => sharing().reportSender(report)),

    sharedWorkspaceShare: (id) => changingWorkspaces((shared) => shared.share(id)),
    // The result of the invitation is dropped, and the page learns only that it worked or failed.
    sharedWorkspaceInvite: async (id, email) => void (await sharedWorkspaces().invite(id, email)),
    sharedWorkspaceMembers: (id) => sharedWorkspaces().members(id),
    sharedWorkspaceInvited: (id) => sharedWorkspaces().invitedPeople(id),
    sharedWorkspaceUninvite: (id, email) => sharedWorkspaces().cancelInvite(id, email),
    // The callback is async so that it gives the promise that `changingWorkspaces` expects.
    sharedWorkspaceEndedRead: (id) => changingWorkspaces(async (shared) => shared.dismissEnded(id)),
    sharedWorkspaceRemove: async (id, member) => {
      await sharedWorkspaces().remove(id, member);
      // Answers with the members as they are after the removal, so the page needn't ask again.
      return sharedWorkspaces().members(id);
    },
    sharedWorkspaceUnshare: (id) => changingWorkspaces((shared) => shared.unshare(id)),
    sharedWorkspaceLeave: (id) => changingWorkspaces((shared) => shared.leave(id)),
    sharedWorkspaceInvites: async () => {
      const invites = await sharedWorkspaces().incomingInvites();
      // The sender's account is taken out before the invite goes to the page.
      return invites.map(({ fromAccount: _, ...invite }) => invite);
    },
    sharedWorkspaceAccept: (inviteId, sharedCopy) =>
      changingWorkspaces((shared) => shared.accept(inviteId, sharedCopy)),
    // Declining works without an open workspace and doesn't return the list.
    sharedWorkspaceDecline: (inviteId) => account().declineInvite(inviteId),
    // The callback ignores its argument, but `changingWorkspaces` has checked the list and the
    // sign-in before it runs.
    sharedWorkspaceReconcile: () => changingWorkspaces(() => account().reconcileSharedWorkspaces()),

    // Reading the list and the state isn't checked. A page that has fallen behind needs these to
    // catch up, and a check would lock it out.
    workspacesList: () => workspaces.list(),
    workspaceState: () => workspaces.stateAfterSwitch(),
    workspaceRetry: () => workspaces.retry(),
    workspaceCreate: (input) => workspaces.create(input),
    // The id comes from the list on the page, so that list must still be the host's. The same goes
    // for fetching anew, renaming, the icon and deleting.
    workspaceSwitch: (id) => listed().switch(id),
    workspaceFetchAnew: (id) => listed().fetchAnew(id),
    workspaceNewsRead: (text) => workspaces.newsRead(text),
    // A locked workspace can't pass the check for an open one, so this goes without it. Locking
    // and changing the password do need it open.
    workspaceUnlock: (input) => workspaces.unlock(input),
    workspaceLock: () => openWorkspace().lock(),
    workspaceSetPassword: (input) => openWorkspace().setPassword(input),
    workspaceRemovePassword: (input) => openWorkspace().removePassword(input),
    workspaceRename: (id, name) => listed().rename(id, name),
    workspaceSetIcon: (id, icon) => listed().setIcon(id, icon),
    workspaceDelete: (id) => listed().delete(id),

    // Updates concern the whole application, so none of these depends on a workspace or an
    // account.
    updateStatus: () => updater.status(),
    updateCheck: () => updater.check(),
    updateDownload: () => updater.download(),
    updateInstallNow: () => updater.installNow(),
    updateOpenDownloadPage: () => updater.openDownloadPage(),
    consentPending: pendingConsent,
    consentCancel: cancelConsent,
    consentReopen: reopenConsent,
  };
}

/**
 * Turns one kind of failure into an answer: changes that aren't synced yet. The page then gets the
 * details as data and not just as an error text.
 */
async function signOut(
  account: AccountManager,
  options: { force?: boolean; forgetKey?: boolean } = {},
): Promise<SignOutOutcome> {
  try {
    // Only an explicit `true` counts, so a missing or odd value never forces the sign-out or
    // forgets the key.
    await account.signOut({ force: options.force === true, forgetKey: options.forgetKey === true });
    return { ok: true };
  } catch (error) {
    // Other errors go on to the page as failures, so it can't take them for unsynced changes.
    if (!(error instanceof SyncPendingError)) throw error;
    return { ok: false, reason: "sync-pending", pending: error.pending, message: error.message };
  }
}
