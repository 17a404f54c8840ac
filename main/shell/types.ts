// Everything the application asks of the desktop platform, and nothing of how it is
// done: another shell can take this folder's place without a change elsewhere.

import type { BackendEvent } from "../../bridge/events.ts";

export type ThemeSource = "system" | "light" | "dark";

export interface DesktopShell {
  readonly app: AppInfo;

  /** The open windows; the first is the main one. */
  windows(): ShellWindow[];
  openWindow(options: WindowOptions): Promise<ShellWindow>;

  /**
   * Serves a request channel of the page. The page gets what the handler answers, so
   * wrap operations in `envelope`. The window is the one that asked.
   */
  handle(channel: string, handler: ChannelHandler): void;

  readonly dialogs: Dialogs;

  /** False when this machine can show no notifications; `notify` then does nothing. */
  notificationsSupported(): boolean;
  /** Under its id it can be taken away again. */
  notify(title: string, body: string, id?: string): void;
  withdrawNotice(id: string): void;
  beep(): void;

  /** Opens a web or mail address in the user's own browser; any other address is ignored. */
  openExternal(url: string): void;

  /** Makes this application the one that opens links of these schemes ("velmora" for velmora://). */
  registerSchemes(schemes: string[]): Promise<void>;

  setTheme(source: ThemeSource): void;
  installMenu(items: MenuItem[]): void;

  readonly secrets: SecretBox;
  readonly updates: UpdateEngine;

  /** What this platform keeps of the pages it has shown goes once they are closed, for good. */
  forgetPages(): void;

  /** Returns the way to stop listening. */
  on<K extends keyof ShellEvents>(event: K, listener: ShellListener<K>): () => void;

  /**
   * Asks the "before-quit" listeners to finish (for a few seconds at most), closes every
   * window, installs a waiting update and resolves `ended`. Calling it again changes nothing.
   */
  quit(): Promise<void>;
  /** Resolves when the shell is gone, whoever ended it. */
  readonly ended: Promise<void>;
}

export interface AppInfo {
  name: string;
  version: string;
  /** False in a run from the sources. */
  packaged: boolean;
  /** The folder that holds the application's own code. */
  folder: string;
  /** The folder of files that ship with it, such as the chimes. */
  resources: string;
}

export type ChannelHandler = (args: unknown[], window: ShellWindow) => unknown;

export interface ShellEvents {
  /** Another launch of the application, with its arguments. */
  "second-launch": string[];
  /** macOS asks to open a link of one of our schemes; elsewhere it is an argument of a launch. */
  "open-url": string;
  /** The user brings the application up while it runs, perhaps without a window (macOS). */
  activate: undefined;
  /** The machine woke from sleep. */
  resume: undefined;
  /** The last window closed. */
  "all-closed": undefined;
  /** The shell is about to end; it waits for a promise answered here. */
  "before-quit": undefined;
}

export type ShellListener<K extends keyof ShellEvents> = (
  payload: ShellEvents[K],
) => void | Promise<void>;

export interface WindowOptions {
  width: number;
  height: number;
  /** Painted before the page's styles load. */
  backgroundColor: string;
  /**
   * What may happen when the page wants to go to, or open, another address. The page's
   * own address always may; an unlisted answer is "refuse".
   */
  onNavigate: (url: string, newWindow: boolean) => "allow" | "refuse";
  /** A development server's page instead of the packaged one. */
  pageUrl?: string;
}

export interface ShellWindow {
  readonly focused: boolean;
  /** False once the window is closed or its page is gone. */
  readonly alive: boolean;
  /** Pushes an event to the page; dropped when the page is gone. */
  send(event: BackendEvent): void;
  /** Runs a script in the page as if the user had just clicked, and answers its result. */
  run<T = unknown>(script: string): Promise<T>;
  /** Brings the window to the front, restored when it was minimised. */
  focus(): void;
  close(): void;
  on(event: WindowEvent, listener: () => void): () => void;
}

/** "load" comes again after each reload of the page. */
export type WindowEvent = "load" | "focus" | "blur" | "closed";

export interface Dialogs {
  /** Asks for one existing file; null when the user cancels. */
  open(window: ShellWindow, options: OpenDialogOptions): Promise<string | null>;
  /** Asks for a place and writes the bytes there; null when the user cancels. */
  save(window: ShellWindow, options: SaveDialogOptions): Promise<string | null>;
  /** Answers the index of the button pressed; a dismissed box answers the last one's. */
  ask(options: QuestionOptions): Promise<number>;
}

export interface FileFilter {
  name: string;
  /** Without the dot; "*" for any. */
  extensions: string[];
}

export interface OpenDialogOptions {
  title: string;
  filters: FileFilter[];
}

export interface SaveDialogOptions {
  title: string;
  defaultName: string;
  filters: FileFilter[];
  bytes: Uint8Array;
}

export interface QuestionOptions {
  message: string;
  detail?: string;
  /** The first is the default, the last also stands for dismissing the box. */
  buttons: string[];
}

export interface MenuItem {
  label?: string;
  /** A standard item or menu of the platform, with the platform's own behaviour. */
  role?: string;
  type?: "separator";
  /** "CmdOrCtrl+0" and the like. */
  accelerator?: string;
  visible?: boolean;
  click?: () => void;
  submenu?: MenuItem[];
}

/** Seals texts with a key that the system's keychain holds. */
export interface SecretBox {
  available(): boolean;
  /** The keychain in use; "none" when there is none. */
  backend(): "keychain" | "credential-manager" | "secret-service" | "memory" | "none";
  /** Throws when no keychain is available. */
  seal(text: string): Uint8Array;
  /** Throws when the bytes were not sealed with this machine's key. */
  unseal(sealed: Uint8Array): string;
}

export interface UpdateInfo {
  version?: string;
  releaseNotes?: string | { version?: string; note?: string | null }[] | null;
}

export interface UpdateEvents {
  "checking-for-update": undefined;
  "update-available": UpdateInfo;
  "update-not-available": UpdateInfo;
  "download-progress": { percent: number };
  "update-downloaded": UpdateInfo;
  error: Error;
}

/**
 * Checks a feed, downloads in the background, and installs when the application quits.
 * Failures come as the "error" event and as a rejection of the call.
 */
export interface UpdateEngine {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  /** Lets a run from the sources use the engine, with the settings of this file. */
  useDevelopmentConfig(path: string): void;
  setFeed(url: string): void;
  checkForUpdates(): Promise<void>;
  downloadUpdate(): Promise<void>;
  /** Quits, installs without questions, and starts the application again when asked to. */
  quitAndInstall(options: { relaunch: boolean }): void;
  on<K extends keyof UpdateEvents>(event: K, listener: (payload: UpdateEvents[K]) => void): void;
}
