// Connects the backend of a workspace with the host: secrets, questions, notifications and sounds.

import { join } from "node:path";
import type { Document } from "../../shared/documents.ts";
import { resolveChime } from "../../shared/chimes.ts";
import { FROM_OTHERS_TEXT, type Deed, type UserQuestion } from "../../shared/grants.ts";
import { excerpt } from "../../shared/text.ts";
import { KeychainCredentialStore, type CredentialStore } from "../connections/credential-store.ts";
import type { GoogleCalendarOAuth } from "../connections/google-calendar-auth.ts";
import { createRemoteOAuthProvider } from "../connections/remote-oauth.ts";
import type { ChimePlayer } from "../dispatch/chime-player.ts";
import { bookmarksPlugin } from "../plugins/bookmarks.ts";
import type { WorkspaceToolsHost } from "../plugins/workspaces.ts";
import type { DesktopShell, SecretBox } from "../shell/types.ts";
import type { BackendAccount, BackendOptions } from "./backend/types.ts";
import type { WorkspaceToOpen } from "../workspaces/lifecycle.ts";
import type { SettingsStore } from "../workspaces/settings-store.ts";

export interface BackendSurroundings {
  /**
   * Narrowed to what is used here, so a caller can pass a smaller object than the whole shell.
   */
  shell: Pick<
    DesktopShell,
    | "dialogs"
    | "notificationsSupported"
    | "notify"
    | "withdrawNotification"
    | "openExternal"
    | "secrets"
  >;
  accountManager: BackendAccount;
  googleCalendarOAuth?: GoogleCalendarOAuth;
  workspaceTools: WorkspaceToolsHost;
  chimes: Pick<ChimePlayer, "playAlarmSound">;
  /** Whether the last window was closed while the application goes on. */
  isWindowless: () => boolean;
  environment: NodeJS.ProcessEnv;
  isShared: () => boolean;
}

export function buildBackendOptions(
  workspace: WorkspaceToOpen,
  surroundings: BackendSurroundings,
): BackendOptions {
  const { id, dataDir, settings, key, pendingDb } = workspace;
  const { shell, accountManager, workspaceTools, googleCalendarOAuth, environment } = surroundings;
  // The interval, the encryption and the plugins are spread in, so one that is absent leaves no
  // property behind. The plugin switch asks just for a value that isn't empty: “0” turns it on
  // too.
  return {
    dataDir,
    workspaceId: id,
    settings,
    accountManager,
    pendingDb,
    ...syncInterval(environment),
    ...(key && { encryption: { key } }),
    credentials: workspaceCredentials(dataDir, shell.secrets),
    googleCalendarOAuth,
    remoteOAuth: (config, credentials, interactive) =>
      createRemoteOAuthProvider(config, credentials, {
        // The arrow function keeps the shell as `this`; the bare method would lose it.
        openBrowser: (url) => shell.openExternal(url),
        interactive,
      }),
    workspaceTools,
    ...(environment.ASSISTANT_EXAMPLE_PLUGINS && { plugins: [bookmarksPlugin] }),
    isShared: surroundings.isShared,
    // The texts are flattened before the way of asking is chosen, so box and window get the same
    // cleaned copy. Whether there is a window is looked up for each question, as it can change
    // while the workspace is open.
    confirmGrant(asked, askInWindow) {
      const request = inPlainLines(asked);
      return surroundings.isWindowless() ? askInBox(shell, request) : askInWindow(request);
    },
    // This calls the function at the end of the file, not itself, and adds the settings and
    // surroundings that the backend doesn't pass.
    fireEffects: (effects, document) => fireEffects(effects, document, settings, surroundings),
    withdrawNotification: (id) => shell.withdrawNotification(id),
  };
}

/**
 * The file is in the workspace's own folder, so two workspaces don't share credentials.
 */
export function workspaceCredentials(dataDir: string, secrets: SecretBox): CredentialStore {
  return new KeychainCredentialStore(join(dataDir, "mcp-credentials.json"), secrets);
}

/** Without a positive number, the timer would run without a pause. */
export function syncInterval(environment: NodeJS.ProcessEnv): { syncIntervalMs?: number } {
  // A missing variable and a word both give NaN, which fails the comparison, as do 0 and negative
  // numbers. “250” gives 250.
  const syncIntervalMs = Number(environment.ASSISTANT_SYNC_INTERVAL_MS);
  return syncIntervalMs > 0 ? { syncIntervalMs } : {};
}

/** Longer texts would push the question itself out of sight. */
const LONGEST_TEXT = 500;

/**
 * Matches the marks that change the direction of writing, and control characters except line
 * breaks and tabs, which a text of several lines needs.
 */
const HIDING = /[\u202a-\u202e\u2066-\u2069]|(?![\n\t])\p{Cc}/gu;

/**
 * Parts of a question may come from other people, or from a page that the assistant has read. They
 * must not look like lines of the question itself, reverse its letters or hide the rest.
 */
function inPlainLines(question: UserQuestion): UserQuestion {
  // `JSON.stringify` calls this for each value at any depth, and array items come with their index
  // as key. An expansion therefore arrives as “0” or “1” and is treated like a description.
  const plain = (key: string, value: unknown): unknown => {
    if (typeof value !== "string") return value;
    // The window shows these in frames of their own, where lines can't be taken for the question's.
    if (key === "before" || key === "after") return value.replace(HIDING, "");
    // A whole run becomes one space: “a”, two line breaks and “b” give “a b”.
    const line = value.replace(/[\s\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu, " ").trim();
    // `text` is put on one line but kept at full length.
    return key === "text" ? line : excerpt(line, LONGEST_TEXT);
  };
  // The round trip builds a new object, so the question that was passed in stays as it was.
  return JSON.parse(JSON.stringify(question, plain)) as UserQuestion;
}

/**
 * A deed “Edit” that turns “teh” into “the” gives: Edit: “teh” → “the”. The box has no frames, so
 * the line breaks that `before` and `after` still have are removed here.
 */
function inOneLine({ deed, changes = [] }: Deed): string {
  const shown = changes.map(({ before, after }) => `“${before}” → “${after}”`);
  return `${deed}${shown.length ? ": " : ""}${shown.join(", ")}.`.replace(/\s+/g, " ");
}

/**
 * Lines are joined here as they come, so the question must have gone through `inPlainLines` first.
 */
export async function askInBox(
  shell: Pick<DesktopShell, "dialogs">,
  question: UserQuestion,
): Promise<boolean> {
  if ("title" in question) {
    const { title, deeds = [], text, action } = question;
    const detail = [...deeds.map(inOneLine), text].join(" ");
    // The action is button 0; another answer counts as a refusal.
    return (await shell.dialogs.ask({ message: title, detail, buttons: [action, "Cancel"] })) === 0;
  }
  const { scriptName, description, expansions, isFromOthers } = question;
  const button = await shell.dialogs.ask({
    message: `Allow script "${scriptName}" these capabilities?`,
    detail: [
      ...(isFromOthers ? [FROM_OTHERS_TEXT] : []),
      description,
      "",
      "It is asking for:",
      ...expansions.map((expansion) => `  •  ${expansion}`),
    ].join("\n"),
    buttons: ["Allow", "Cancel"],
  });
  return button === 0;
}

function fireEffects(
  effects: readonly string[],
  document: Document,
  settings: SettingsStore,
  { shell, chimes }: BackendSurroundings,
): void {
  const { id, type, title, body, data } = document;
  if (effects.includes("system-notification") && shell.notificationsSupported()) {
    // Used in the last branch below, when the document has no body.
    const jobText = data.prompt ? "Read more in Chat." : "Scheduled job ran.";
    // A timer “Tea” without a body shows “Timer” and “Tea”. With a body, as in “Soup” and
    // “Missed”, it goes to the last branch and its title becomes the heading.
    if (type === "timer" && !body) shell.notify("Timer", title || "Timer finished.", id);
    else if (type === "alarm") shell.notify(title || "Alarm", body || "Alarm", id);
    else shell.notify(title, body || jobText, id);
  }
  if (effects.includes("sound")) {
    // What isn't an alarm, a job included, takes the timer's chime.
    const use = type === "alarm" ? "alarm" : "timer";
    const chime = resolveChime(data.sound, use, settings.get().lastChimes);
    const isRing = type === "timer" || type === "alarm";
    // Not waited for: the caller goes on while the sound plays.
    void chimes.playAlarmSound(chime.id, isRing);
  }
}
