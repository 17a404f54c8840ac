// Everything that the application needs from the desktop. Another shell with the same interface could
// replace the one in this folder.

import type { BackendEvent } from "../../bridge/events.ts";

export type ThemeSource = "system" | "light" | "dark";

export interface DesktopShell {
  readonly app: AppInfo;

  /** The open windows; the first one is the main window. */
  windows(): ShellWindow[];
  openWindow(options: WindowOptions): Promise<ShellWindow>;

  /** Handles one kind of request of the page. If the handler throws, the page gets the message. */
  handle(channel: string, handler: ChannelHandler): void;

  readonly dialogs: Dialogs;

  notificationsSupported(): boolean;
  /** With an id, the notification can be withdrawn later. */
  notify(title: string, body: string, id?: string): void;
  /** Without an id, all are withdrawn. */
  withdrawNotification(id?: string): void;
  beep(): void;

  /** Opens a web or mail address in the user's own browser. Other addresses are ignored. */
  openExternal(url: string): void;

  /** Makes this application open links with these schemes ("velmora" for velmora://). */
  registerSchemes(schemes: string[]): Promise<void>;

  setTheme(source: ThemeSource): void;
  installMenu(items: MenuItem[]): void;

  readonly secrets: SecretBox;
  readonly updates: UpdateEngine;

  /** When the pages are closed, deletes everything that the platform has stored about them. */
  forgetPages(): void;

  /** Returns the function that stops listening. */
  on<K extends keyof ShellEvents>(event: K, listener: ShellListener<K>): () => void;

  /**
   * Gives the "before-quit" listeners half a minute to finish, closes all windows, installs an
   * update if one is waiting, and resolves `ended`. Further calls change nothing.
   */
  quit(): Promise<void>;
  /** Resolves when the shell has ended for any reason. */
  readonly ended: Promise<void>;
}

export interface AppInfo {
  version: string;
  /** False if it runs from the sources. */
  packaged: boolean;
  /** The folder with the application's code. */
  folder: string;
  /** The folder with its other files, such as the chimes. */
  resources: string;
}

export type ChannelHandler = (args: unknown[]) => unknown;

export interface ShellEvents {
  /** Somebody has launched the application again, with these arguments. */
  "second-launch": string[];
  /** On macOS, a link with one of our schemes was opened. Elsewhere it is an argument of a launch. */
  "open-url": string;
  /** The user has activated the running application, perhaps without a window (macOS). */
  activate: undefined;
  /** The computer has woken from sleep. */
  resume: undefined;
  "all-closed": undefined;
  /** The shell is about to end. It waits for promises that listeners return. */
  "before-quit": undefined;
}

export type ShellListener<K extends keyof ShellEvents> = (
  payload: ShellEvents[K],
) => void | Promise<void>;

export interface WindowOptions {
  width: number;
  height: number;
  /** Shown before the page's styles are loaded. */
  backgroundColor: string;
  /** Decides whether the page may go to, or open, another address. */
  onNavigate: (url: string, newWindow: boolean) => "allow" | "refuse";
  /** The page of a development server, used instead of the built one. */
  pageUrl?: string;
}

export interface ShellWindow {
  readonly focused: boolean;
  /** False after the window was closed or its page has gone. */
  readonly alive: boolean;
  /** Sends an event to the page. Does nothing if the page has gone. */
  send(event: BackendEvent): void;
  /** Runs a script as if the user had just clicked, and returns its result. */
  run<T = unknown>(script: string): Promise<T>;
  /** Brings the window to the front, and restores it if it was minimised. */
  focus(): void;
  close(): void;
  on(event: WindowEvent, listener: () => void): () => void;
}

/** "load" also comes after each reload of the page. */
export type WindowEvent = "load" | "focus" | "blur" | "closed";

export interface Dialogs {
  /** Asks the user for an existing file; null if they cancel. */
  open(window: ShellWindow, options: OpenDialogOptions): Promise<string | null>;
  /** Asks the user where to save and writes the file; null if they cancel. */
  save(window: ShellWindow, options: SaveDialogOptions): Promise<string | null>;
  /** Returns the index of the pressed button, or of the last one if the box was closed. */
  ask(options: QuestionOptions): Promise<number>;
}

interface FileFilter {
  name: string;
  /** File extensions without the dot; "*" for any. */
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
  /** The first button is the default. */
  buttons: string[];
}

export interface MenuItem {
  label?: string;
  /** One of the platform's standard items or menus, with its usual behaviour. */
  role?: string;
  type?: "separator";
  /** For example "CmdOrCtrl+0". */
  accelerator?: string;
  visible?: boolean;
  click?: () => void;
  submenu?: MenuItem[];
}

/** Encrypts texts with a key from the system's keychain. */
export interface SecretBox {
  available(): boolean;
  /** Throws if there is no keychain. */
  seal(text: string): Uint8Array;
  /** Throws if the text wasn't encrypted with this machine's key. */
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
 * Checks for updates, downloads them in the background and installs them when the application
 * quits. A failure causes the "error" event and also rejects the call.
 */
export interface UpdateEngine {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  /** Allows updates when running from the sources, with the settings in this file. */
  useDevelopmentConfig(path: string): void;
  setFeed(url: string): void;
  checkForUpdates(): Promise<void>;
  downloadUpdate(): Promise<void>;
  /** Quits and installs the update without asking. With `relaunch` the application starts again. */
  quitAndInstall(options: { relaunch: boolean }): void;
  on<K extends keyof UpdateEvents>(event: K, listener: (payload: UpdateEvents[K]) => void): void;
}
