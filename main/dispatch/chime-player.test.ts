/*
 * Checks the chime player by really running the scripts it makes, in a node:vm context whose
 * Audio, Date and setInterval follow one controlled clock. A page object serves as the player's
 * window and also shows what has sounded, through its played list and sounding(). Tests set
 * refuses or alive to make a page unusable. Time passes where a test advances the clock, so
 * lengths and hold times are exact. The last test calls resolveChime directly, without a page.
 */
import { join } from "node:path";
import { createContext, runInContext } from "node:vm";
import { expect, test } from "vitest";
import { chimeById, resolveChime } from "../../shared/chimes.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { createChimePlayer } from "./chime-player.ts";

const folder = join(import.meta.dirname, "..", "..", "resources", "chimes");

/** A page that runs the player's scripts. Its sounds last as long as their chimes. */
function aPage() {
  const clock = controlledClock(0);
  const played: string[] = [];
  const page = { refuses: false, focused: true, alive: true, played };
  class Audio {
    paused = true;
    loop = false;
    chimeId = "";
    #startedAt = 0;
    /**
     * A looping sound has no end of its own, so a script has to pause it.
     */
    get ended() {
      return !this.loop && clock.now() - this.#startedAt >= chimeById(this.chimeId).seconds * 1000;
    }
    async play() {
      if (page.refuses) throw new Error("not allowed");
      this.paused = false;
      this.#startedAt = clock.now();
      played.push(this.loop ? `${this.chimeId} (loop)` : this.chimeId);
    }
    pause() {
      this.paused = true;
    }
  }
  // Maps each id to the function that cancels its timer. Ids start at 1 and entries stay after
  // clearing, so an id is not given twice, and clearing the undefined id before a first chime does
  // nothing.
  const intervals = new Map<number, () => void>();
  const window = createContext({
    Audio,
    Date: { now: clock.now },
    setInterval(run: () => void, ms: number) {
      intervals.set(intervals.size + 1, clock.timers.every(ms, run));
      return intervals.size;
    },
    clearInterval: (id: number) => intervals.get(id)?.(),
  }) as { __velmoraChime?: Audio; window?: unknown };
  // The scripts reach their state through window, so the global object must refer to itself by
  // that name.
  window.window = window;
  return Object.assign(page, {
    clock,
    run: async (script: string) => runInContext(script, window) as unknown,
    sounding() {
      const audio = window.__velmoraChime;
      return !!audio && !audio.paused && !audio.ended;
    },
  });
}

function playerOn(pages: ReturnType<typeof aPage>[], chimes = folder) {
  let beeps = 0;
  const player = createChimePlayer({ folder: chimes, windows: () => pages, beep: () => beeps++ });
  return { ...player, beeps: () => beeps };
}

test("a ring starts a short chime again only when it has ended, and a long one sounds on until the requests stop", async () => {
  const cases = [
    { id: "ding", played: ["ding", "ding", "ding"] },
    { id: "bell", played: ["bell"] },
    { id: "warhorn", played: ["warhorn (loop)"] },
  ];
  for (const { id, played } of cases) {
    const page = aPage();
    const { playAlarmSound } = playerOn([page]);
    for (let turn = 0; turn < 3; turn++) {
      if (turn) await page.clock.advance(1800);
      await playAlarmSound(id, true);
    }
    expect(page.played).toEqual(played);
    if (id !== "warhorn") continue;
    // The last request came at 3600 ms. At 6200 ms exactly 2600 ms have passed, which the watch
    // still allows; its next check at 6400 ms finds 2800 and pauses.
    await page.clock.advance(2600);
    expect(page.sounding()).toBe(true);
    await page.clock.advance(200);
    expect(page.sounding()).toBe(false);
  }
});

test("a preview plays once in place of what sounds, and can be stopped", async () => {
  const page = aPage();
  const { playAlarmSound, previewChime } = playerOn([page]);
  await playAlarmSound("citadel", true);
  await previewChime("nebula");
  expect(page.played).toEqual(["citadel (loop)", "nebula"]);
  await previewChime("");
  expect(page.sounding()).toBe(false);
});

test("without a page that plays, the system beeps", async () => {
  const refusing = Object.assign(aPage(), { refuses: true });
  const closed = Object.assign(aPage(), { alive: false });
  // Play is refused, no page is alive, there is no page, and neither the chime nor the default has
  // a file.
  for (const { playAlarmSound, beeps } of [
    playerOn([refusing]),
    playerOn([closed]),
    playerOn([]),
    playerOn([aPage()], join(folder, "missing")),
  ]) {
    await playAlarmSound("ding", true);
    expect(beeps()).toBe(1);
  }
});

test("an item's own chime goes before the last chosen one, and that before the default", () => {
  expect(resolveChime("nebula", "alarm", { alarm: "ding" }).id).toBe("nebula");
  expect(resolveChime(undefined, "alarm", { alarm: "ding", timer: "glow" }).id).toBe("ding");
  expect(resolveChime("no such", "timer").id).toBe("bell");
  expect(resolveChime(undefined, "timer", { timer: "no such" }).id).toBe("bell");
});
