// Plays chimes in a window's page. A looping chime stops by itself when no ring asks for it any
// more. If no page can play, the system beeps instead.

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { chimeById, DEFAULT_CHIME, type Chime } from "../../shared/chimes.ts";

/** How long a looping chime continues after the last request for it. */
const RING_HOLD_MS = 2600;

export interface ChimeWindow {
  readonly focused: boolean;
  readonly alive: boolean;
  /** Runs a script as if the user had just clicked. Browsers only play sounds after a click. */
  run(script: string): Promise<unknown>;
}

export interface ChimePlayerOptions {
  /** The folder with a WAV file for each chime. */
  folder: string;
  windows: () => ChimeWindow[];
  beep: () => void;
}

export interface ChimePlayer {
  playAlarmSound(chimeId: string | undefined, ringing: boolean): Promise<void>;
  /** Plays a chime once. With an empty id, it stops what is playing. */
  previewChime(chimeId: string): Promise<void>;
}

type ChimeMode = "once" | "ring" | "preview";

export function createChimePlayer(options: ChimePlayerOptions): ChimePlayer {
  const { folder, windows, beep } = options;
  const dataUrls = new Map<string, Promise<string | undefined>>();

  /** Reads each file only once, and also remembers if it is missing. */
  const chimeDataUrl = (chime: Chime) => {
    let dataUrl = dataUrls.get(chime.id);
    if (!dataUrl) {
      dataUrl = readFile(join(folder, `${chime.file}.wav`)).then(
        (bytes) => `data:audio/wav;base64,${bytes.toString("base64")}`,
        () => undefined,
      );
      dataUrls.set(chime.id, dataUrl);
    }
    return dataUrl;
  };

  const play = async (chimeId: string, mode: ChimeMode) => {
    const chime = chimeById(chimeId);
    const dataUrl = (await chimeDataUrl(chime)) ?? (await chimeDataUrl(chimeById(DEFAULT_CHIME)));
    const alive = windows().filter((window) => window.alive);
    const window = alive.find((candidate) => candidate.focused) ?? alive[0];
    if (!dataUrl || !window) return beep();

    const played = await window.run(playScript(chime, mode, dataUrl)).catch(() => false);
    if (played !== true) beep();
  };

  return {
    playAlarmSound: (chimeId = "", ringing) => play(chimeId, ringing ? "ring" : "once"),
    async previewChime(chimeId) {
      if (chimeId) return play(chimeId, "preview");
      const alive = windows().filter((window) => window.alive);
      // If a page can't run the script, nothing is playing there either.
      await Promise.allSettled(alive.map((window) => window.run(STOP_SCRIPT)));
    },
  };
}

function playScript(chime: Chime, mode: ChimeMode, dataUrl: string): string {
  const loop = mode === "ring" && chime.kind === "long";
  return `(async () => {
    try {
      const current = window.__velmoraChime;
      const sounding = current && !current.paused && !current.ended;
      window.__velmoraChimeAlive = Date.now();
      if (sounding && ${mode === "ring"} && current.chimeId === ${JSON.stringify(chime.id)}) return true;
      if (sounding) current.pause();
      clearInterval(window.__velmoraChimeWatch);
      const audio = new Audio(${JSON.stringify(dataUrl)});
      audio.volume = 1;
      audio.loop = ${loop};
      audio.chimeId = ${JSON.stringify(chime.id)};
      window.__velmoraChime = audio;
      if (${loop}) {
        const watch = setInterval(() => {
          if (Date.now() - window.__velmoraChimeAlive <= ${RING_HOLD_MS}) return;
          audio.pause();
          clearInterval(watch);
        }, 200);
        window.__velmoraChimeWatch = watch;
      }
      await audio.play();
      return true;
    } catch {
      return false;
    }
  })()`;
}

const STOP_SCRIPT = `(() => {
  clearInterval(window.__velmoraChimeWatch);
  if (window.__velmoraChime) window.__velmoraChime.pause();
})()`;
