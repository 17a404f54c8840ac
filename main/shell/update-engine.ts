// Installs updates. A JSON file on the web names the newest version, its archive and a signature.
// Nothing is unpacked unless the signature fits the key in this application.
// The application is started through a link to the folder of its version. An update creates another
// folder beside it and then replaces the link in one step. So even if the power fails, there is
// always a complete application.

import { execFile } from "node:child_process";
import { createHash, verify } from "node:crypto";
import {
  chmodSync,
  createReadStream,
  createWriteStream,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
} from "node:fs";
import { basename, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { singleFlight } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { Emitter } from "./emitter.ts";
import type { UpdateEngine, UpdateEvents, UpdateInfo } from "./types.ts";

export interface InstallingUpdateEngine extends UpdateEngine {
  onQuitRequest(quit: () => void): void;
  /** Installs a downloaded update. If that fails, the old version stays. */
  installWaiting(): Promise<void>;
}

interface FeedUpdateOptions {
  currentVersion: string;
  /** For the signature of releases (Ed25519, PEM). Without it, no update is accepted. */
  publicKey?: string;
  cacheFolder: string;
  /** The installed folder or the link to it. Absent when running from the sources. */
  installFolder?: string;
  relaunch: () => void;
}

interface Release {
  version: string;
  releaseNotes?: UpdateInfo["releaseNotes"];
  /** The archive's address, relative to the JSON file. */
  url: string;
  sha512: string;
  signature: string;
}

const FEED_LIMIT_MS = 30_000;
const DOWNLOAD_LIMIT_MS = 60 * 60_000;

export class FeedUpdateEngine implements InstallingUpdateEngine {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  #options: FeedUpdateOptions;
  #cacheFolder: string;
  #feed = "";
  #development = false;
  #events = new Emitter<UpdateEvents>();
  #newest: Release | undefined;
  #downloaded: string | undefined;
  #installRequested = false;
  #relaunch = false;
  #quit: () => void = () => {};

  constructor(options: FeedUpdateOptions) {
    this.#options = options;
    this.#cacheFolder = options.cacheFolder;
  }

  useDevelopmentConfig(path: string): void {
    this.#development = true;
    if (!existsSync(path)) return;
    const config = Object.fromEntries(
      readFileSync(path, "utf8")
        .split("\n")
        .map((line) => line.split(/:\s*(.*)/, 2)),
    ) as Record<string, string | undefined>;
    if (config.url) this.#feed = config.url;
    const name = config.updaterCacheDirName;
    if (name) this.#cacheFolder = join(this.#options.cacheFolder, "..", name);
  }

  setFeed(url: string): void {
    this.#feed = url;
  }

  on<K extends keyof UpdateEvents>(event: K, listener: (payload: UpdateEvents[K]) => void): void {
    this.#events.on(event, listener);
  }

  onQuitRequest(quit: () => void): void {
    this.#quit = quit;
  }

  checkForUpdates = singleFlight(() =>
    this.#reporting(async () => {
      void this.#events.emit("checking-for-update", undefined);
      const release = await this.#readFeed();
      const info = { version: release.version, releaseNotes: release.releaseNotes };
      if (!isNewer(release.version, this.#options.currentVersion)) {
        this.#newest = undefined;
        void this.#events.emit("update-not-available", info);
        return;
      }
      this.#newest = release;
      void this.#events.emit("update-available", info);
      // The download reports its own failure.
      if (this.autoDownload) this.downloadUpdate().catch(() => {});
    }),
  );

  downloadUpdate = singleFlight(() =>
    this.#reporting(async () => {
      const release = this.#newest;
      if (!release) throw new Error("There is no newer version to download.");
      this.#downloaded = await this.#download(release);
      void this.#events.emit("update-downloaded", {
        version: release.version,
        releaseNotes: release.releaseNotes,
      });
    }),
  );

  quitAndInstall(options: { relaunch: boolean }): void {
    this.#installRequested = true;
    this.#relaunch = options.relaunch;
    this.#quit();
  }

  async installWaiting(): Promise<void> {
    const archive = this.#downloaded;
    if (!archive || !(this.autoInstallOnAppQuit || this.#installRequested)) return;
    this.#downloaded = undefined;
    const { installFolder } = this.#options;
    if (!installFolder) {
      console.error(`[update] a run from the sources replaces nothing; the update is ${archive}`);
    } else {
      try {
        await install(installFolder, archive);
        rmSync(archive, { force: true });
      } catch (error) {
        console.error("[update] the old version stays:", errorText(error));
      }
    }
    if (this.#relaunch) this.#options.relaunch();
  }

  async #reporting(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      const failure = error instanceof Error ? error : new Error(String(error));
      void this.#events.emit("error", failure);
      throw failure;
    }
  }

  async #readFeed(): Promise<Release> {
    const url = this.#address(`latest-${process.platform}-${process.arch}.json`);
    const response = await fetch(url, { signal: AbortSignal.timeout(FEED_LIMIT_MS) });
    if (!response.ok) throw new Error(`The update feed answered ${response.status}.`);
    const release = (await response.json()) as Partial<Release> | null;
    const texts = [release?.version, release?.url, release?.sha512, release?.signature];
    if (!texts.every((text) => typeof text === "string" && text)) {
      throw new Error("The update feed is not readable.");
    }
    return release as Release;
  }

  #address(name: string): URL {
    const url = new URL(name, `${this.#feed}/`);
    if (url.protocol !== "https:" && !this.#development) {
      throw new Error("The update feed must be an https address.");
    }
    return url;
  }

  async #download(release: Release): Promise<string> {
    this.#checkSignature(release);
    this.#checkFolder(release);
    mkdirSync(this.#cacheFolder, { recursive: true });
    const archive = join(this.#cacheFolder, "update.tar.gz");
    // The archive is already here, because it couldn't be installed last time.
    if (existsSync(archive) && (await hashOf(archive)) === release.sha512) return archive;
    const response = await fetch(this.#address(release.url), {
      signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS),
    });
    if (!response.ok || !response.body) {
      throw new Error(
        `The update could not be downloaded: the server answered ${response.status}.`,
      );
    }
    const partial = `${archive}.part`;
    const total = Number(response.headers.get("content-length"));
    const hash = createHash("sha512");
    let received = 0;
    let lastPercent = -1;
    const events = this.#events;
    const measured = async function* (source: AsyncIterable<Uint8Array>) {
      for await (const piece of source) {
        hash.update(piece);
        received += piece.length;
        const percent = total ? (received / total) * 100 : 0;
        if (Math.floor(percent) !== lastPercent) {
          lastPercent = Math.floor(percent);
          void events.emit("download-progress", { percent });
        }
        yield piece;
      }
    };
    const body: AsyncIterable<Uint8Array> = response.body;
    await pipeline(body, measured, createWriteStream(partial));
    if (hash.digest("base64") !== release.sha512) {
      rmSync(partial, { force: true });
      throw new Error("The downloaded update is damaged.");
    }
    renameSync(partial, archive);
    return archive;
  }

  /** Without this, the user might download for an hour, and restart into the old version. */
  #checkFolder({ version }: Release): void {
    const { installFolder } = this.#options;
    if (!installFolder) return;
    try {
      rmdirSync(mkdtempSync(`${installFolder}.`));
    } catch {
      throw new Error(
        `Version ${version} is out, but Velmora may not change the folder that it is installed in (${installFolder}). Open the download page and install it from there.`,
      );
    }
  }

  #checkSignature({ version, sha512, signature }: Release): void {
    const { publicKey } = this.#options;
    if (!publicKey) throw new Error("This build has no key to check updates with.");
    const signed = Buffer.from(signedText(version, sha512));
    if (!verify(null, signed, publicKey, Buffer.from(signature, "base64"))) {
      throw new Error("The update is not signed by the maker of this application.");
    }
  }
}

/** The signature includes the version, so that nobody can offer an old archive as a new one. */
export function signedText(version: string, sha512: string): string {
  return `velmora-update\n${version}\n${sha512}`;
}

function isNewer(version: string, current: string): boolean {
  const parts = (text: string) => text.split(/[-+]/, 1)[0]?.split(".").map(Number) ?? [];
  const [next, now] = [parts(version), parts(current)];
  for (let at = 0; at < 3; at++) {
    const difference = (next[at] ?? 0) - (now[at] ?? 0);
    if (difference) return difference > 0;
  }
  return false;
}

async function hashOf(file: string): Promise<string> {
  const hash = createHash("sha512");
  await pipeline(createReadStream(file), hash);
  return hash.digest("base64");
}

/** The link is changed only when the new folder is completely on the disk. */
async function install(place: string, archive: string): Promise<void> {
  const wasLink = lstatSync(place).isSymbolicLink();
  const before = realpathSync(place);
  const fresh = mkdtempSync(`${place}.`);
  const link = `${fresh}.link`;
  const isWindows = process.platform === "win32";
  try {
    // Loading this module at every start would take longer than loading the rest of this file.
    const { promisify } = await import("node:util");
    const run = promisify(execFile);
    await run("tar", ["-xzf", archive, "-C", fresh]);
    chmodSync(fresh, statSync(before).mode);
    if (!isWindows) await run("sync");
    // A relative link still works after the installation was moved. On Windows that isn't possible.
    symlinkSync(isWindows ? fresh : basename(fresh), link, "junction");
    replaceWithLink(place, link);
  } catch (error) {
    for (const made of [link, fresh]) rmSync(made, { recursive: true, force: true });
    throw error;
  }
  if (wasLink) rmSync(before, { recursive: true, force: true });
  rmSync(`${place}.old`, { recursive: true, force: true });
}

function replaceWithLink(place: string, link: string): void {
  // Windows can't replace a folder or a link by renaming.
  if (lstatSync(place).isSymbolicLink() && process.platform !== "win32") {
    return renameSync(link, place);
  }
  const old = `${place}.old`;
  rmSync(old, { recursive: true, force: true });
  renameSync(place, old);
  try {
    renameSync(link, place);
  } catch (error) {
    renameSync(old, place);
    throw error;
  }
}
