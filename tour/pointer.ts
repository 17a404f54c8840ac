// The pointer of a clip. Taps and clicks only leave a raindrop where they land, after the time that
// an eye needs to get there. The pointer itself is only visible while it drags something.

import { EASE, type Run, type Spot } from "./run.ts";

const ARROW =
  '<svg viewBox="0 0 18 24"><path d="M2 2v17l4.4-4 2.9 6.6 3.2-1.4-2.9-6.4 6-.5z"/></svg>';
const DROPS = { finger: { splash: 30, ring: 74 }, cursor: { splash: 22, ring: 52 } };
const RING_EASE = "cubic-bezier(.25,.6,.35,1)";

export class Pointer {
  readonly run: Run;
  readonly kind: "finger" | "cursor";
  /**
   * Undefined until the pointer is first placed, which the wait before a tap depends on.
   */
  x: number | undefined;
  y: number | undefined;
  readonly #element: HTMLElement;

  constructor(run: Run, kind: "finger" | "cursor") {
    this.run = run;
    this.kind = kind;
    this.#element = document.createElement("div");
    this.#element.className = "pointer";
    this.#element.innerHTML = ARROW;
    run.scene.append(this.#element);
  }

  place(x: number, y: number): void {
    this.x = x;
    this.y = y;
    this.#element.style.translate = `${x}px ${y}px`;
  }

  async show(spot: Spot): Promise<void> {
    const { x, y } = this.run.pt(spot);
    // Placed before it becomes visible, so it doesn't appear at its old position first.
    this.place(x, y);
    this.#element.classList.add("show");
    await this.run.sleep(380);
  }

  async hide(): Promise<void> {
    this.#element.classList.remove("show");
    await this.run.sleep(200);
  }

  async press(): Promise<void> {
    this.#element.classList.add("down");
    await this.run.sleep(120);
  }

  async release(): Promise<void> {
    this.#element.classList.remove("down");
    await this.run.sleep(80);
  }

  async move(spot: Spot, ms: number, onMove: (x: number, y: number) => void): Promise<void> {
    // A drag starts from the last place, so show or tap should come first; otherwise it starts at
    // 0, 0.
    const { x: fromX = 0, y: fromY = 0 } = this;
    // Measured once, so the path stays straight even if the dragged element is the target's
    // neighbour and shifts it.
    const target = this.run.pt(spot);
    await this.run.tween(
      ms,
      (eased) => {
        const x = fromX + (target.x - fromX) * eased;
        const y = fromY + (target.y - fromY) * eased;
        this.place(x, y);
        onMove(x, y);
      },
      EASE.inout,
    );
  }

  async tap(spot: Spot): Promise<void> {
    const target = this.run.pt(spot);
    const way =
      this.x === undefined || this.y === undefined
        ? 400
        : Math.hypot(target.x - this.x, target.y - this.y);
    // The wait grows with the distance within limits: 100 pixels give 220 ms, 300 give 390 and 500
    // give 560. A first tap counts as 400 pixels, so 520 ms.
    await this.run.sleep(Math.min(560, Math.max(220, way * 1.3)));
    // Remembered even though the pointer is hidden, since the next tap measures its distance from
    // here.
    this.place(target.x, target.y);
    this.drop(target.x, target.y);
    await this.run.sleep(200);
  }

  /**
   * Starts the animations without waiting for them, so the script goes on while the rings still
   * spread.
   */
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
    // The second ring ends last, after 170 + 900 = 1070 ms against 860 and 560, so the element can
    // go then. Passing the function twice removes it after a failure too.
    const remove = () => drop.remove();
    secondRing().then(remove, remove);
  }
}

function ripple(from: number, later: number): Keyframe[] {
  return [
    { transform: "scale(.12)", opacity: from },
    { opacity: later, offset: 0.6 },
    { transform: "scale(1)", opacity: 0 },
  ];
}
