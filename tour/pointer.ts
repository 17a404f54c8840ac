// The pointer of a clip. Taps and clicks only leave a raindrop where they land, after the time that
// an eye needs to get there. The pointer itself is only visible while it drags something.

import { EASE, type Ease, type Run, type Spot } from "./run.ts";

const SHAPES = {
  finger: "",
  cursor: '<svg viewBox="0 0 18 24"><path d="M2 2v17l4.4-4 2.9 6.6 3.2-1.4-2.9-6.4 6-.5z"/></svg>',
};

const DROPS = { finger: { splash: 30, ring: 74 }, cursor: { splash: 22, ring: 52 } };
const RING_EASE = "cubic-bezier(.25,.6,.35,1)";

export interface TapOptions {
  /** The pause before the tap lands. When absent, it depends on the distance. */
  ms?: number;
  after?: number;
}

export class Pointer {
  readonly run: Run;
  readonly kind: "finger" | "cursor";
  x: number | undefined;
  y: number | undefined;
  shown = false;
  down = false;
  readonly #element: HTMLElement;

  constructor(run: Run, kind: "finger" | "cursor") {
    this.run = run;
    this.kind = kind;
    this.#element = document.createElement("div");
    this.#element.className = `pointer ${kind}`;
    this.#element.innerHTML = SHAPES[kind];
    run.scene.append(this.#element);
  }

  place(x: number, y: number): void {
    this.x = x;
    this.y = y;
    this.#element.style.translate = `${x}px ${y}px`;
  }

  async show(spot: Spot): Promise<void> {
    const { x, y } = this.run.pt(spot);
    this.place(x, y);
    this.#mark("shown", true);
    await this.run.sleep(220);
  }

  async hide(): Promise<void> {
    this.#mark("down", false);
    if (!this.shown) return;
    this.#mark("shown", false);
    await this.run.sleep(200);
  }

  /** A pointer that isn't pressed just appears there. */
  async move(
    spot: Spot,
    ms?: number,
    onMove: (x: number, y: number, eased: number) => void = () => {},
    ease: Ease = EASE.inout,
  ): Promise<void> {
    if (!this.down) {
      if (this.shown) await this.hide();
      await this.show(spot);
      return this.run.sleep(160);
    }
    const [fromX, fromY] = [this.x ?? 0, this.y ?? 0];
    const target = this.run.pt(spot);
    const way = Math.hypot(target.x - fromX, target.y - fromY);
    await this.run.tween(
      ms ?? clamp(way * 2.2, 260, 900),
      (eased) => {
        const x = fromX + (target.x - fromX) * eased;
        const y = fromY + (target.y - fromY) * eased;
        this.place(x, y);
        onMove(x, y, eased);
      },
      ease,
    );
  }

  async press(): Promise<void> {
    this.#mark("down", true);
    await this.run.sleep(120);
  }

  async release(): Promise<void> {
    this.#mark("down", false);
    await this.run.sleep(80);
  }

  async tap(spot?: Spot | null, { ms, after = 200 }: TapOptions = {}): Promise<void> {
    if (this.shown) await this.hide();
    const target = spot ? this.run.pt(spot) : { x: this.x ?? 0, y: this.y ?? 0 };
    const way =
      this.x === undefined || this.y === undefined
        ? 400
        : Math.hypot(target.x - this.x, target.y - this.y);
    await this.run.sleep(ms ?? clamp(way * 1.3, 220, 560));
    this.place(target.x, target.y);
    this.drop(target.x, target.y);
    await this.run.sleep(after);
  }

  drop(x: number, y: number): void {
    const { splash, ring } = DROPS[this.kind];
    const drop = document.createElement("div");
    drop.className = "raindrop";
    drop.style.translate = `${x}px ${y}px`;
    drop.innerHTML =
      `<i class="splash" style="--size:${splash}px"></i>` +
      `<i class="ring" style="--size:${ring}px;--line:2.5px"></i>` +
      `<i class="ring" style="--size:${ring}px;--line:2px"></i>`;
    this.run.scene.append(drop);
    const [blot, first, second] = [...drop.children] as [Element, Element, Element];

    void this.run.to(
      blot,
      [
        { transform: "scale(.3)", opacity: 1 },
        { opacity: 0.85, offset: 0.5 },
        { transform: "scale(1)", opacity: 0 },
      ],
      560,
      "ease-out",
    );
    void this.run.to(first, ripple(1, 0.9), 860, RING_EASE);
    const secondRing = async () => {
      await this.run.sleep(170);
      await this.run.to(second, ripple(0.8, 0.72), 900, RING_EASE);
    };
    const remove = () => drop.remove();
    secondRing().then(remove, remove);
  }

  #mark(state: "shown" | "down", isOn: boolean): void {
    this[state] = isOn;
    this.#element.classList.toggle(state === "shown" ? "show" : "down", isOn);
  }
}

function ripple(from: number, later: number): Keyframe[] {
  return [
    { transform: "scale(.12)", opacity: from },
    { opacity: later, offset: 0.6 },
    { transform: "scale(1)", opacity: 0 },
  ];
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
