// Creates all parts of the application, connects them, and closes them at the end.

import { join } from "node:path";
import { AccountManager } from "../account/account-manager.ts";
import { ForgottenAccounts } from "../account/forgotten-accounts.ts";
import { KeychainCredentialStore } from "../connections/credential-store.ts";
import { loadLocalEnv } from "../connections/env-file.ts";
import { onConsentChange } from "../connections/oauth-consent.ts";
import { createChimePlayer } from "../dispatch/chime-player.ts";
import { settledWithin } from "../lib/async.ts";
import type { Timers } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";
import type { WorkspaceToolsHost } from "../plugins/workspaces.ts";
import type { DesktopShell, ShellWindow } from "../shell/types.ts";
import { isMemberWorkspaceId } from "../sync/client/workspace-keyring.ts";
import {
  backgroundPartitions,
  bufferedPartitions,
  materializeWorkspace,
} from "../workspaces/closed-workspaces.ts";
import { wasOpenHere, WorkspaceLifecycle } from "../workspaces/lifecycle.ts";
import { migrateToAccountScoped } from "../workspaces/migrations.ts";
import { ownerOf } from "../workspaces/registry.ts";
import { SettingsStore } from "../workspaces/settings-store.ts";
import { registerAppearanceIpc } from "./appearance.ts";
import {
  askInBox,
  buildBackendOptions,
  syncInterval,
  workspaceCredentials,
} from "./backend-options.ts";
import { DesktopBackend } from "./backend/backend.ts";
import { GrantQuestions } from "./backend/grant-questions.ts";
import { ACCOUNT_SERVER_URL, developmentPage } from "./environment.ts";
import {
  adoptLegacyCalendars,
  asksAddress,
  configureGoogleCalendar,
  configureSignIn,
} from "./google-clients.ts";
import { withJoinedPieces } from "./joined-pieces.ts";
import { applyLoginShellPath } from "./login-shell-path.ts";
import { copyModelKeys } from "./model-keys.ts";
import { PAIR_SCHEMES, PairLinks } from "./pair-links.ts";
import { makePrivateFolder } from "./profile-folder.ts";
import { registerIpc } from "./requests.ts";
import { createUpdater } from "./updater.ts";
import {
  BackgroundResetPolicy,
  createWindow,
  installAppMenu,
  refreshBackend,
  type WindowContext,
} from "./window.ts";

/**
 * What is left out comes from the running process. Passing the values in lets a host run with its
 * own arguments, environment, platform and clock.
 */
interface HostOptions {
  shell: DesktopShell;
  profile: string;
  argv?: string[];
  environment?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  timers?: Timers;
}

/**
 * Delay before the link schemes are registered.
 */
const AFTER_FIRST_SCREEN_MS = 2000;
/** A page that is loading a large picture may need this long to send its unsaved text. */
const BUSY_PAGE_MS = 3000;
/**
 * The longest that quitting waits for the workspaces to end.
 */
const CLOSING_LIMIT_MS = 5000;

/** Resolves when there is a window and the account is open. */
export async function startHost(options: HostOptions): Promise<void> {
  const { shell, profile, argv = process.argv.slice(2) } = options;
  const { environment = process.env, platform = process.platform, timers } = options;
  const isMac = platform === "darwin";

  // Sends an event to every window open at that moment. It isn't kept for later windows, which is
  // why open questions are asked again when a page loads.
  const forwardEvent = withJoinedPieces((event) => {
    for (const window of shell.windows()) window.send(event);
  });
  const updater = createUpdater((status) => forwardEvent({ type: "update-status", status }), {
    app: shell.app,
    loadEngine: () => shell.updates,
    openExternal: (url) => shell.openExternal(url),
    environment,
  });
  const stopConsent = onConsentChange((pending) =>
    forwardEvent({ type: "consent-pending", pending }),
  );

  const pairLinks = new PairLinks(shell, argv);
  installAppMenu(shell, platform);
  if (shell.app.packaged) applyLoginShellPath({ platform }, environment);

  // Must come first, as the credentials and settings below are files in this folder.
  makePrivateFolder(profile);
  const credentialsIn = (file: string) =>
    new KeychainCredentialStore(join(profile, file), shell.secrets);
  const deviceCredentials = credentialsIn("device-install.json");
  // Used while no workspace is open, for example when signed out.
  const deviceSettings = new SettingsStore(
    join(profile, "device-settings.json"),
    ACCOUNT_SERVER_URL,
  );
  try {
    // Runs before anything below reads the account folders. If it fails, the host quits without a
    // window, so nothing works on data that is only partly moved.
    migrateToAccountScoped(profile);
  } catch (error) {
    await shell.dialogs.ask({
      message: "Velmora could not bring your data over from its earlier version.",
      detail: `${errorText(error)}\n\nNothing was lost. Free some disk space if it is short, and start Velmora again.`,
      buttons: ["Quit"],
    });
    return shell.quit();
  }
  await adoptLegacyCalendars(shell, profile);
  // Comes before the sign-in, calendar and sync options, which are taken from the same
  // `environment`.
  loadLocalEnv([join(profile, "assistant.env"), join(process.cwd(), ".env")], environment);
  const signInAtProvider = configureSignIn(shell, environment);
  const googleCalendarOAuth = configureGoogleCalendar(shell, environment);

  const workspaceKeys = credentialsIn("workspace-keys.json");
  const forgotten = new ForgottenAccounts({
    profile,
    credentials: deviceCredentials,
    workspaceKeys,
    forgetPages: () => shell.forgetPages(),
  });
  // The page hears of the change first, then the workspaces follow the account. `workspaces` is
  // declared further down, so this and the other callbacks that use it may only run after that
  // declaration; an earlier call would throw a ReferenceError.
  const followAccount = () => {
    forwardEvent({ type: "account-changed" });
    return workspaces.syncOpenAccount();
  };
  // For callers that don't wait until the workspaces have followed.
  const accountChanged = () => void followAccount();
  const accountQuestions = new GrantQuestions({ emit: forwardEvent });
  // Questions come from two places: those about the account last as long as the host, while the
  // others belong to the open workspace's backend. The list is built on each call because that
  // backend changes with every switch and may be absent.
  const questions = () => {
    const { backend } = workspaces;
    return backend ? [accountQuestions, backend.grants] : [accountQuestions];
  };
  const askAgain = () => {
    for (const waiting of questions()) waiting.askAgain();
  };
  const accountManager = new AccountManager({
    confirm: (question) => accountQuestions.ask(question),
    onKey: () => accountQuestions.withdrawAll(),
    serverUrl: () => ACCOUNT_SERVER_URL,
    credentials: deviceCredentials,
    installCredentials: deviceCredentials,
    keysFile: join(profile, "keys-here.json"),
    forgotten,
    ownerOf: (home) => ownerOf(join(profile, "accounts", home)),
    wasOpenHere: (home) => wasOpenHere(join(profile, "accounts", home)),
    ...syncInterval(environment),
    timers,
    // These three look up the open account when they are called, as it can change while the
    // manager lives on.
    backgroundPartitions: () => backgroundPartitions(workspaces.account),
    bufferedPartitions: () => bufferedPartitions(workspaces.account),
    materializeWorkspace: (id) => materializeWorkspace(workspaces.account, id),
    onNotice(notice) {
      forwardEvent({ type: "sync-notice", notice });
      workspaces.backend?.sharing.handleSyncNotice(notice);
    },
    onReturn: (title) => forwardEvent({ type: "document-returned", title }),
    onRealtimeChange(connected) {
      forwardEvent({ type: "sync-socket", connected });
      workspaces.backend?.sharing.handleRealtimeChange(connected);
    },
    onEvent: followAccount,
  });
  const chimes = createChimePlayer({
    folder: join(shell.app.resources, "chimes"),
    windows: () => shell.windows(),
    beep: () => shell.beep(),
  });
  // True from the moment the last window closes on macOS until the next one opens. Backends read
  // it through a function, so they see the current value and not the one from their creation.
  let isWindowless = false;
  // The type is written out because callbacks inside the initializer refer to `workspaces` itself,
  // which inference can't resolve.
  const workspaces: WorkspaceLifecycle<DesktopBackend> = new WorkspaceLifecycle({
    profile,
    accountServerUrl: ACCOUNT_SERVER_URL,
    account: accountManager,
    forgotten,
    keyStore: workspaceKeys,
    timers,
    // Called for each workspace that opens, while the shell, account manager and chimes are shared
    // by all backends.
    createBackend: (workspace) =>
      DesktopBackend.create(
        buildBackendOptions(workspace, {
          shell,
          accountManager,
          googleCalendarOAuth,
          workspaceTools: workspaceToolsHost(() => workspaces, accountManager, accountChanged),
          chimes,
          isWindowless: () => isWindowless,
          environment,
          isShared: () => isMemberWorkspaceId(workspace.id) || workspace.hadOthers(),
        }),
      ),
    emit(event) {
      forwardEvent(event);
      // The page has dropped the questions of the last workspace, and doesn't know this one's yet.
      if (event.type === "workspace-switched") askAgain();
    },
    copyModelKeys: (from, to, servers) =>
      copyModelKeys(
        workspaceCredentials(from, shell.secrets),
        workspaceCredentials(to, shell.secrets),
        servers,
      ),
    // Lets pages store text that is still being typed while their workspace can take it.
    saveUnsent: () => sendUnsavedText(shell.windows()),
  });
  // The order matters: the account manager is told that the user has gone and the workspaces end
  // while it still works, and it closes last because they depend on it. The time limit keeps a
  // hanging workspace from blocking the quit.
  shell.on("before-quit", async () => {
    updater.stop();
    stopConsent();
    await accountManager.userHasGone();
    await settledWithin(workspaces.end(), CLOSING_LIMIT_MS);
    accountManager.close();
  });

  // Awaited before the requests are registered and the account is opened, so that both start from
  // the restored session.
  await accountManager.resume();

  // Registered before the first window opens, so a page's first requests already find their
  // handlers.
  registerIpc(shell, {
    backend() {
      if (!workspaces.backend) throw new Error("No workspace is open.");
      return workspaces.backend;
    },
    // Settings always have an answer, unlike `backend` above, which throws without an open
    // workspace. A signed-out change of maxSteps therefore lands in device-settings.json.
    settings: () => workspaces.settings ?? deviceSettings,
    account: () => accountManager,
    signInAtProvider,
    asksAddress: asksAddress(environment),
    workspaces,
    // Taking the link clears it, so it is handled once. The window context below only looks at
    // `waiting` and leaves it there.
    takePendingPairLink: () => pairLinks.take(),
    updater,
    previewChime: (id) => void chimes.previewChime(id),
    accountChanged,
    confirm: (question) => accountQuestions.ask(question),
    // An answer carries only the question's id, not where it came from, so both places are offered
    // it.
    answerQuestion(id, approved) {
      for (const waiting of questions()) waiting.respond(id, approved);
    },
  });
  registerAppearanceIpc(shell, profile);

  const windowContext: WindowContext = {
    shell,
    backend: () => workspaces.backend,
    pendingPairLink: () => pairLinks.waiting,
    forwardEvent,
    backgroundReset: new BackgroundResetPolicy(),
    pageUrl: developmentPage(shell.app),
  };
  const openWindow = async () => {
    isWindowless = false;
    const window = await createWindow(windowContext);
    // Fires on reloads too: a newly loaded page knows none of the questions that are still
    // waiting.
    window.on("load", askAgain);
  };
  // Lets "activate" wait until the last departure is finished. It starts resolved, for the case
  // that no window has closed yet.
  let leaving = Promise.resolve();
  shell.on("all-closed", () => {
    // Without macOS, closing the last window ends the application. On macOS it goes on without
    // one, and the steps below prepare for that.
    if (!isMac) return shell.quit();
    isWindowless = true;
    leaving = accountManager.userHasGone();
    // Open questions can now only be asked outside the window.
    for (const waiting of questions()) {
      waiting.askElsewhere((request) => askInBox(shell, request));
    }
  });
  // The account opens while the browser is still starting.
  const opened = Promise.all([openWindow(), workspaces.syncOpenAccount()]);
  updater.start();
  await opened;
  // This starts several programs of the desktop, so it waits for the first screen.
  const registering = setTimeout(() => {
    // A failure is only logged, because everything except opening links still works.
    shell.registerSchemes(PAIR_SCHEMES).catch((error: unknown) => {
      console.error(`[main] links will not open the application: ${errorText(error)}`);
    });
  }, AFTER_FIRST_SCREEN_MS);
  // When quitting within the first two seconds, the waiting timer would otherwise keep the process
  // busy and register the schemes during the shutdown.
  shell.on("before-quit", () => clearTimeout(registering));

  shell.on("activate", async () => {
    await leaving;
    // Counted after the wait, since a window may have opened in the meantime.
    if (shell.windows().length === 0) await openWindow();
  });
  // Connections may not have survived the sleep, so the account reconnects and the backend, if
  // there is one, is refreshed.
  shell.on("resume", () => {
    accountManager.reconnect();
    refreshBackend(workspaces.backend);
  });
}

/** Pages also send it when they close, but by then the workspace is closed. */
function sendUnsavedText(windows: readonly ShellWindow[]): Promise<unknown> {
  // Sends each page the event it would get on closing, so its own saving code runs while the page
  // stays open. allSettled keeps one failing window from cutting the wait for the others short,
  // and the limit does the same for a page that never answers.
  const sent = windows.map((window) => window.run('dispatchEvent(new Event("pagehide"))'));
  return settledWithin(Promise.allSettled(sent), BUSY_PAGE_MS);
}

/**
 * Gives the workspace tools of a backend a narrow view of the host. `workspaces` is a function so
 * that the current state is read on each call.
 */
function workspaceToolsHost(
  workspaces: () => WorkspaceLifecycle<DesktopBackend>,
  account: AccountManager,
  changed: () => void,
): WorkspaceToolsHost {
  return {
    account: () => account,
    list: () => workspaces().list(),
    activeId: () => workspaces().state().activeId,
    // Adds the workspace to the open account's registry and sets it up through
    // materializeWorkspace, without switching to it. The caller gets the id and can switch itself.
    create(input) {
      const open = workspaces().account;
      if (!open) throw new Error("Sign in first.");
      const { id } = open.registry.create(input);
      materializeWorkspace(open, id);
      return id;
    },
    changed,
  };
}
