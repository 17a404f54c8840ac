// Decides when to look for updates, and turns the engine's events into one status.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { UpdateStatus } from "../../shared/app.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";
import type { AppInfo, UpdateEngine, UpdateInfo } from "../shell/types.ts";
import { BUILT_IN_UPDATE_FEED, DOWNLOAD_PAGE } from "../../shared/product.ts";

const INITIAL_CHECK_DELAY_MS = 15_000;
const CHECK_INTERVAL_MS = 21_600_000;
const INSTALL_DELAY_MS = 100;

export interface UpdaterOptions {
  app: AppInfo;
  loadEngine: () => UpdateEngine;
  /** Replaces the platform's engine, and lets any build update. */
  engine?: UpdateEngine;
  openExternal: (url: string) => void;
  environment?: Record<string, string | undefined>;
  timers?: Timers;
  now?: Clock;
}

export type Updater = ReturnType<typeof createUpdater>;

export function createUpdater(emit: (status: UpdateStatus) => void, options: UpdaterOptions) {
  const { app, environment = process.env, timers = systemTimers, now = systemClock } = options;
  const namedFeed = environment.ASSISTANT_UPDATE_FEED;
  const feedUrl = (namedFeed || BUILT_IN_UPDATE_FEED).replace(/\/+$/, "");
  const supported = app.packaged || Boolean(namedFeed) || options.engine !== undefined;

  let status: UpdateStatus = {
    phase: supported ? "idle" : "unsupported",
    currentVersion: (!app.packaged && environment.ASSISTANT_APP_VERSION) || app.version,
    latestVersion: null,
    notes: null,
    percent: null,
    error: null,
    readyToInstall: false,
    checkedAt: null,
  };
  const merge = (change: Partial<UpdateStatus>) => {
    status = { ...status, ...change };
    emit(status);
  };
  const fail = (error: unknown) => {
    const text = errorText(error);
    // The engine reports most failures twice: by an event and to its caller.
    if (status.phase === "error" && status.error === text) return;
    merge({ phase: "error", percent: null, error: text });
  };

  let prepared: UpdateEngine | undefined;
  const engine = () => (prepared ??= prepareEngine());

  function prepareEngine(): UpdateEngine {
    const engine = options.engine ?? options.loadEngine();
    engine.autoDownload = true;
    engine.autoInstallOnAppQuit = true;
    if (!app.packaged) {
      const config = join(app.folder, "dev-app-update.yml");
      if (namedFeed) writeDevelopmentConfig(config, feedUrl);
      engine.useDevelopmentConfig(config);
    }
    engine.setFeed(feedUrl);

    const checkedAt = () => new Date(now()).toISOString();
    engine.on("checking-for-update", () => merge({ phase: "checking", error: null }));
    engine.on("update-available", (info) =>
      merge({
        phase: "available",
        latestVersion: versionOf(info) ?? status.latestVersion,
        notes: notesOf(info),
        percent: null,
        error: null,
        checkedAt: checkedAt(),
      }),
    );
    engine.on("update-not-available", (info) =>
      merge({
        phase: "uptodate",
        latestVersion: versionOf(info) ?? status.currentVersion,
        notes: null,
        percent: null,
        error: null,
        readyToInstall: false,
        checkedAt: checkedAt(),
      }),
    );
    engine.on("download-progress", (progress) =>
      merge({ phase: "downloading", percent: percentOf(progress), error: null }),
    );
    engine.on("update-downloaded", (info) =>
      merge({
        phase: "downloaded",
        percent: 100,
        readyToInstall: true,
        latestVersion: versionOf(info) ?? status.latestVersion,
        notes: notesOf(info) ?? status.notes,
        error: null,
      }),
    );
    engine.on("error", fail);
    return engine;
  }

  async function check(): Promise<UpdateStatus> {
    if (!supported || status.readyToInstall) return status;
    try {
      await engine().checkForUpdates();
    } catch (error) {
      fail(error);
    }
    return status;
  }

  async function download(): Promise<UpdateStatus> {
    if (!supported || status.readyToInstall) return status;
    if (status.latestVersion === null) {
      const { phase, readyToInstall } = await check();
      // If the feed couldn't be read, that says more than that there is nothing to download.
      if (phase === "error" || readyToInstall) return status;
    }
    if (status.phase === "uptodate") return status;
    merge({ phase: "downloading", percent: status.percent ?? 0, error: null });
    try {
      await engine().downloadUpdate();
    } catch (error) {
      fail(error);
    }
    return status;
  }

  let stopTimers: (() => void) | undefined;
  return {
    status: () => status,
    check,
    download,
    installNow() {
      if (!status.readyToInstall) throw new Error("No update has finished downloading yet.");
      // The page gets its answer before the application quits.
      timers.after(INSTALL_DELAY_MS, () => engine().quitAndInstall({ relaunch: true }));
    },
    openDownloadPage: () => options.openExternal(DOWNLOAD_PAGE),
    start() {
      if (!supported || stopTimers) return;
      const cancelFirst = timers.after(INITIAL_CHECK_DELAY_MS, () => void check());
      const cancelRepeat = timers.every(CHECK_INTERVAL_MS, () => void check());
      stopTimers = () => {
        cancelFirst();
        cancelRepeat();
      };
    },
    stop() {
      stopTimers?.();
      stopTimers = undefined;
    },
  };
}

function writeDevelopmentConfig(path: string, feedUrl: string): void {
  const lines = [
    "provider: generic",
    `url: ${feedUrl}`,
    "updaterCacheDirName: velmora-updater-dev",
    "",
  ];
  try {
    writeFileSync(path, lines.join("\n"));
  } catch {
    // The engine also gets the feed directly. Only its cache folder is then the usual one.
  }
}

function versionOf(info: UpdateInfo): string | undefined {
  return typeof info.version === "string" ? info.version : undefined;
}

function notesOf({ releaseNotes }: UpdateInfo): string | null {
  if (typeof releaseNotes === "string") return releaseNotes.trim() || null;
  if (!Array.isArray(releaseNotes)) return null;
  const notes = releaseNotes.flatMap(({ note }) => (typeof note === "string" ? [note] : []));
  return notes.join("\n\n").trim() || null;
}

function percentOf({ percent }: { percent?: number }): number {
  return typeof percent === "number" ? Math.min(100, Math.max(0, Math.floor(percent))) : 0;
}
