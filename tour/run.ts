// The clock for one playing of a clip (a "pass"). All movements and waits use its virtual time,
// which stands still while the pass is paused. So a clip freezes in the middle of a movement and
// goes on from there. Killing the pass stops its script wherever it is.

/** Thrown by a pass that was killed, and recognised by identity. */
export const CANCEL = Symbol("the pass has ended");

export type Ease = (progress: number) => number;

export const EASE = {
  out: (t: number) => 1 - (1 - t) ** 3,
  inout: (t: number) => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2),
};

const CSS_EASE = "cubic-bezier(.22,.8,.24,1)";

/** If the browser stalls for longer than this, the clip doesn't skip ahead. */
const LONGEST_FRAME_MS = 250;

export interface Point {
  x: number;
  y: number;
}

/** An element or its key, also with a fraction across and down, or coordinates. */
export type Spot = string | Element | [Element | string, number, number] | Point;

/** A movement or wait that is under way. */
interface Running {
  start: number;
  ms: number;
  /** Gets the milliseconds since its start, at most its duration. */
  advance(elapsed: number): void;
  settle(): void;
}

export interface RunSeams {
  now?: () => number;
  requestFrame?: (callback: () => void) => number;
  cancelFrame?: (id: number) => void;
}

export class Run {
  readonly scene: HTMLElement;
  readonly onStep: (step: number) => void;
  dead = false;
  paused = false;
  /** Virtual milliseconds since the pass began. */
  vt = 0;

  readonly #now: () => number;
  readonly #requestFrame: (callback: () => void) => number;
  readonly #cancelFrame: (id: number) => void;
  #tweens: Running[] = [];
  #drives: (Running & { cancel(): void })[] = [];
  #waits: Running[] = [];
  #last: number;
  #frame: number;

  constructor(scene: HTMLElement, onStep: (step: number) => void, seams: RunSeams = {}) {
    this.scene = scene;
    this.onStep = onStep;
    this.#now = seams.now ?? (() => performance.now());
    this.#requestFrame = seams.requestFrame ?? ((callback) => requestAnimationFrame(callback));
    this.#cancelFrame = seams.cancelFrame ?? ((id) => cancelAnimationFrame(id));
    this.#last = this.#now();
    this.#frame = this.#requestFrame(this.#onFrame);
  }

  sleep(ms: number): Promise<void> {
    return this.#enter(this.#waits, (settle) => ({ start: this.vt, ms, advance() {}, settle }));
  }

  /** Calls the function on every frame, and the last time with exactly 1. */
  tween(
    ms: number,
    draw: (eased: number, raw: number) => void,
    ease: Ease = EASE.out,
  ): Promise<void> {
    const duration = Math.max(1, ms);
    return this.#enter(this.#tweens, (settle) => ({
      start: this.vt,
      ms: duration,
      advance(elapsed) {
        try {
          draw(ease(elapsed / duration), elapsed / duration);
        } catch (error) {
          console.error("[tips] a frame failed:", error);
        }
      },
      settle,
    }));
  }

  /** Moves elements through keyframes. They keep the state of the last one. */
  to(
    target: Element | Element[],
    keyframes: Keyframe[] | PropertyIndexedKeyframes,
    ms = 420,
    easing = CSS_EASE,
  ): Promise<void> {
    if (this.dead) return rejected();

    const duration = Math.max(1, ms);
    const animations = [target].flat().map((element) => {
      const animation = element.animate(keyframes, { duration, easing, fill: "forwards" });
      animation.pause();
      animation.currentTime = 0;
      return animation;
    });
    const inPlay = () => animations.filter(({ playState }) => playState !== "idle");
    const cancel = () => animations.forEach((animation) => animation.cancel());
    return this.#enter(this.#drives, (settle) => ({
      start: this.vt,
      ms: duration,
      advance(elapsed) {
        for (const animation of inPlay()) animation.currentTime = elapsed;
      },
      settle() {
        for (const animation of inPlay()) {
          try {
            animation.commitStyles();
          } catch {
            // An element that isn't drawn can't take over the final styles and keeps its own.
          }
        }
        cancel();
        settle();
      },
      cancel,
    }));
  }

  pause(): void {
    this.paused = true;
    this.scene.classList.add("paused");
  }

  resume(): void {
    if (!this.paused) return;
    this.paused = false;
    this.#last = this.#now();
    this.scene.classList.remove("paused");
  }

  /** Ends the pass. What the script waits for never happens, so it goes no further. */
  kill(): void {
    this.dead = true;
    this.#cancelFrame(this.#frame);
    for (const drive of this.#drives) drive.cancel();
    this.#drives = [];
  }

  check(): void {
    // eslint-disable-next-line @typescript-eslint/only-throw-error -- a token, told by identity
    if (this.dead) throw CANCEL;
  }

  /** On-screen pixels for each design pixel. */
  scale(): number {
    return Number(this.scene.dataset.scale) || 1;
  }

  $(key: string): HTMLElement | null {
    return this.scene.querySelector(`[data-k="${CSS.escape(key)}"]`);
  }

  /** The coordinates of a place, in design pixels; the centre unless told otherwise. */
  pt(spot: Spot, across = 0.5, down = 0.5): Point {
    if (Array.isArray(spot)) return this.pt(...spot);
    if (typeof spot === "string") {
      const element = this.$(spot);
      if (!element) throw new Error(`no element [data-k="${spot}"]`);
      return this.pt(element, across, down);
    }
    if (!(spot instanceof Element)) return spot;
    const box = spot.getBoundingClientRect();
    const scene = this.scene.getBoundingClientRect();
    const scale = this.scale();
    return {
      x: (box.left - scene.left + box.width * across) / scale,
      y: (box.top - scene.top + box.height * down) / scale,
    };
  }

  readonly #onFrame = (): void => {
    if (this.dead) return;
    const now = this.#now();
    const passed = Math.min(now - this.#last, LONGEST_FRAME_MS);
    this.#last = now;
    if (!this.paused) {
      this.vt += passed;
      this.#advance(this.#tweens);
      this.#advance(this.#drives);
      this.#advance(this.#waits);
    }
    this.#frame = this.#requestFrame(this.#onFrame);
  };

  #advance(list: Running[]): void {
    for (const entry of [...list]) {
      const elapsed = Math.min(entry.ms, this.vt - entry.start);
      entry.advance(elapsed);
      if (elapsed < entry.ms) continue;
      list.splice(list.indexOf(entry), 1);
      entry.settle();
    }
  }

  #enter<Entry extends Running>(
    list: Entry[],
    entry: (settle: () => void) => Entry,
  ): Promise<void> {
    if (this.dead) return rejected();
    const settled = new Promise<void>((resolve) => list.push(entry(resolve))).then(() =>
      this.check(),
    );
    return swallowed(settled);
  }
}

/** Scripts don't wait for every movement, so killing one must not be an unhandled error. */
function swallowed(work: Promise<void>): Promise<void> {
  work.catch(() => {});
  return work;
}

function rejected(): Promise<void> {
  return swallowed(Promise.reject(CANCEL));
}
