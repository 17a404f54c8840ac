// Updates from a feed: one JSON file that names the newest version, its archive, the
// archive's hash and a signature over both. Nothing is unpacked before hash and signature
// agree with the key this build was made with, so a stolen feed can only offer nothing.

import { execFile } from "node:child_process";
import { createHash, verify } from "node:crypto";
import {
  createWriteStream,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { singleFlight } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { Emitter } from "./emitter.ts";
import type { UpdateEngine, UpdateEvents, UpdateInfo } from "./types.ts";

/** What the shell itself needs of the engine when it quits. */
export interface InstallingUpdateEngine extends UpdateEngine {
  /** Called when the engine wants the application to quit. */
  onQuitRequest(quit: () => void): void;
  /** Installs what has been downloaded, if anything; a failure leaves the old version. */
  installWaiting(): Promise<void>;
}

export interface FeedUpdateOptions {
  currentVersion: string;
  /** PEM of the Ed25519 key that signs releases; without it no update is accepted. */
  publicKey?: string;
  cacheFolder: string;
  /** The folder an update replaces; a run from the sources has none. */
  installFolder?: string;
  relaunch: () => void;
}

interface Release {
  version: string;
  releaseNotes?: UpdateInfo["releaseNotes"];
  /** The archive's address, relative to the feed. */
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
      // The download tells of its own failure.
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
        await replaceFolder(installFolder, archive);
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
    const response = await fetch(this.#address(release.url), {
      signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS),
    });
    if (!response.ok || !response.body) {
      throw new Error(
        `The update could not be downloaded: the server answered ${response.status}.`,
      );
    }
    mkdirSync(this.#cacheFolder, { recursive: true });
    const archive = join(this.#cacheFolder, "update.tar.gz");
    const partial = `${archive}.part`;
    const total = Number(response.headers.get("content-length"));
    const hash = createHash("sha512");
    let received = 0;
    let told = -1;
    const measured = async function* (this: FeedUpdateEngine, source: AsyncIterable<Uint8Array>) {
      for await (const piece of source) {
        hash.update(piece);
        received += piece.length;
        const percent = total ? (received / total) * 100 : 0;
        if (Math.floor(percent) !== told) {
          told = Math.floor(percent);
          void this.#events.emit("download-progress", { percent });
        }
        yield piece;
      }
    };
    const body: AsyncIterable<Uint8Array> = response.body;
    await pipeline(body, measured.bind(this), createWriteStream(partial));
    if (hash.digest("base64") !== release.sha512) {
      rmSync(partial, { force: true });
      throw new Error("The downloaded update is damaged.");
    }
    renameSync(partial, archive);
    return archive;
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

/** What a release's signature covers: the version too, or an old archive could pass as new. */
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

/** The new folder is complete before the old one moves aside, and the old one can come back. */
async function replaceFolder(folder: string, archive: string): Promise<void> {
  const fresh = `${folder}.new`;
  const old = `${folder}.old`;
  rmSync(fresh, { recursive: true, force: true });
  rmSync(old, { recursive: true, force: true });
  mkdirSync(fresh);
  // Loading it takes longer than this whole file, and every start would wait for it.
  const { promisify } = await import("node:util");
  await promisify(execFile)("tar", ["-xzf", archive, "-C", fresh]);
  renameSync(folder, old);
  try {
    renameSync(fresh, folder);
  } catch (error) {
    renameSync(old, folder);
    throw error;
  }
  rmSync(old, { recursive: true, force: true });
}
