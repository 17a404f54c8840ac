// The tips as a strip of slides. Whatever moves the strip (keys, buttons, a hand), a slide
// becomes the active one when most of it is in view, and only the active one plays.

import { grainTile } from "./grain.ts";
import { esc, icon } from "./mockup.ts";
import { CANCEL, Run } from "./run.ts";
import { GROUPS, type Tip } from "./tips.ts";
import { makeKit } from "./verbs.ts";
import { fitLabels } from "./wheel.ts";

export interface TourOptions {
  first: boolean;
  dark: boolean;
  onDone: () => void;
}

/**
 * The share of a slide's own area that must show. Two neighbours as wide as the strip can't both
 * reach 0.6, so a scroll position picks at most one slide.
 */
const IN_VIEW = 0.6;
const FADE_MS = 380;
const HOLD_MS = 1900;

const wantsReducedMotion = matchMedia("(prefers-reduced-motion: reduce)").matches;

export function tour(root: HTMLElement, tips: Tip[], { first, dark, onDone }: TourOptions): void {
  const page = document.documentElement;
  page.dataset.theme = dark ? "dark" : "light";
  page.style.setProperty("--grain", grainTile(dark));

  root.innerHTML = pageMarkup(tips, first);
  const part = (name: string) => root.querySelector(`.${name}`) as HTMLElement;
  const [rail, next, counter] = [part("strip"), part("next"), part("counter")];
  const dots = [...part("dots").children] as HTMLElement[];
  // Slides, tips and dots share one index, which rests on the order in which pageMarkup writes
  // them. The constructor builds each scene, so a slide shows its opening picture before it is
  // played.
  const slides = [...rail.children].map(
    (element, i) => new Page(element as HTMLElement, tips[i] as Tip),
  );
  // No slide yet. With -1, activate(0) gets past its own check, and slides[-1] is undefined, so
  // nothing is stopped.
  let active = -1;
  let isClosed = false;

  // Runs onDone once, however often Escape or the buttons come. The flag also keeps a late call of
  // activate from starting a clip after the stop.
  const close = () => {
    if (isClosed) return;
    isClosed = true;
    for (const slide of slides) slide.stop();
    onDone();
  };
  // Scrolls and nothing more; the observer below then calls activate. The index is clamped: with 5
  // slides, 7 goes to 4 and -1 goes to 0.
  const goTo = (i: number) => {
    const slide = rail.children[Math.min(Math.max(i, 0), slides.length - 1)] as HTMLElement;
    const left = slide.offsetLeft - rail.offsetLeft;
    rail.scrollTo({ left, behavior: wantsReducedMotion ? "instant" : "smooth" });
  };
  const activate = (i: number) => {
    if (isClosed || i === active) return;
    slides[active]?.stop();
    active = i;
    counter.textContent = `${i + 1} of ${slides.length}`;
    dots.forEach((dot, j) => dot.setAttribute("aria-current", String(j === i)));
    const isLast = i === slides.length - 1;
    next.textContent = isLast ? (first ? "Get started" : "Done") : "Next";
    void slides[i]?.play();
  };

  part("close").onclick = close;
  next.onclick = () => (active >= slides.length - 1 ? close() : goTo(active + 1));
  dots.forEach((dot, i) => (dot.onclick = () => goTo(i)));
  window.addEventListener("keydown", (event) => {
    if (event.key === "Escape") return close();
    const way = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!way) return;
    event.preventDefault();
    goTo(active + way);
  });

  const inView = new IntersectionObserver(
    (entries) => {
      // The observer reports a crossing in both directions, so the slide that is leaving arrives
      // here too, and the ratio sorts it out.
      for (const { intersectionRatio, target } of entries) {
        if (intersectionRatio >= IN_VIEW) activate([...rail.children].indexOf(target));
      }
    },
    { root: rail, threshold: IN_VIEW },
  );
  // A ResizeObserver also reports once when it starts to observe. This gives a scale to a scene
  // whose stage had no width when it was built.
  const resized = new ResizeObserver(() => slides.forEach((slide) => slide.layout()));
  for (const { element, stage } of slides) {
    inView.observe(element);
    resized.observe(stage);
  }
  document.addEventListener("visibilitychange", () => slides[active]?.followVisibility());
  // Doesn't wait for the observer, whose first report on slide 0 then finds it active and changes
  // nothing.
  activate(0);
}

/**
 * Owns the scene, the run and the loop of one slide. A scene serves for one pass: clips change its
 * elements directly, so build makes a fresh one instead of undoing that.
 */
class Page {
  readonly element: HTMLElement;
  readonly stage: HTMLElement;
  readonly #tip: Tip;
  readonly #pause: HTMLElement;
  #scene: HTMLElement | undefined;
  #run: Run | undefined;
  /** The number of the present play loop. A loop with an older number stops. */
  #loopId = 0;
  /** The user has paused the clip. It stays paused when they leave the slide and come back. */
  #isPaused = false;

  constructor(element: HTMLElement, tip: Tip) {
    this.element = element;
    this.#tip = tip;
    this.stage = element.querySelector(".stage") as HTMLElement;
    this.#pause = element.querySelector(".pause") as HTMLElement;
    this.#pause.onclick = () => this.togglePause();
    (element.querySelector(".again") as HTMLElement).onclick = () => {
      this.#isPaused = false;
      this.syncPause();
      void this.play();
    };
    this.build();
  }

  build(): HTMLElement {
    this.#run?.kill();
    this.#run = undefined;
    this.#scene?.remove();
    const { size } = this.#tip;
    const scene = document.createElement("div");
    scene.className = "scene";
    // The steps beside the scene say the same, so keyboard and screen reader skip it.
    scene.inert = true;
    scene.style.width = `${size[0]}px`;
    scene.style.height = `${size[1]}px`;
    scene.innerHTML = this.#tip.build();
    this.stage.prepend(scene);
    this.#scene = scene;
    fitLabels(scene);
    this.layout();
    this.step(-1);
    return scene;
  }

  /** Scales the scene to fit the stage, and centres it. */
  layout(): void {
    // An 800×540 scene in a 400×300 stage gets min(0.5, 0.56) = 0.5, so it is 400×270 and moves
    // down by 15. Without a width there is nothing to fit, and the scale would be 0.
    const { clientWidth: width, clientHeight: height } = this.stage;
    if (!this.#scene || !width) return;
    const [w, h] = this.#tip.size;
    const scale = Math.min(width / w, height / h);
    this.#scene.dataset.scale = String(scale);
    const [x, y] = [(width - w * scale) / 2, (height - h * scale) / 2];
    this.#scene.style.transform = `translate(${x}px, ${y}px) scale(${scale})`;
  }

  step(i: number): void {
    this.element.querySelectorAll(".steps li").forEach((item, j) => {
      item.classList.toggle("now", j === i);
      item.classList.toggle("done", j < i);
    });
  }

  syncPause(): void {
    const [name, label] = this.#isPaused ? ["play", "Play"] : ["pause", "Pause"];
    this.#pause.innerHTML = icon(name);
    this.#pause.setAttribute("aria-label", label);
    this.#pause.title = label;
  }

  togglePause(): void {
    this.#isPaused = !this.#isPaused;
    this.followVisibility();
    this.syncPause();
  }

  /**
   * Either reason is enough to pause, so a return to the tab doesn't start a clip that the user
   * paused. Without a run this does nothing, and play calls it again.
   */
  followVisibility(): void {
    if (this.#isPaused || document.hidden) this.#run?.pause();
    else this.#run?.resume();
  }

  /**
   * The number goes up first, so the loop in play finds itself outdated; build then leaves the
   * opening scene. #isPaused is kept.
   */
  stop(): void {
    this.#loopId++;
    this.build();
  }

  /**
   * Taking a new number ends an earlier loop, so Play again during a clip doesn't leave two loops
   * on one slide.
   */
  async play(): Promise<void> {
    const loop = ++this.#loopId;
    for (let isFirst = true; loop === this.#loopId; isFirst = false) {
      const scene = this.build();
      const run = new Run(scene, (i) => this.step(i));
      // Must be set before followVisibility, which acts on #run: in a hidden tab or on a paused
      // slide, the clip begins paused.
      this.#run = run;
      this.followVisibility();
      try {
        if (!isFirst) await run.to(scene, { opacity: [0, 1] }, FADE_MS);
        await run.sleep(isFirst ? 450 : 250);
        await this.#tip.run(makeKit(run));
        await run.sleep(HOLD_MS);
        // One pass is enough here: the return leaves the end of the clip in view, with no fade and
        // no repeat.
        if (wantsReducedMotion) return;
        await run.to(scene, { opacity: [1, 0] }, FADE_MS);
      } catch (error) {
        if (error !== CANCEL) console.error(`[tips] “${this.#tip.title}” failed:`, error);
        // An outdated loop ends here. A clip that failed by itself is tried again on a new scene
        // after 1.2 seconds; the wait keeps a clip that fails at once from repeating without a
        // break.
        if (run.dead || loop !== this.#loopId) return;
        await new Promise((resolve) => setTimeout(resolve, 1200));
        if (loop !== this.#loopId) return;
      }
      run.kill();
    }
  }
}

function pageMarkup(tips: Tip[], first: boolean): string {
  const dots = tips.map((_, i) => `<button aria-label="Tip ${i + 1}"></button>`);
  return `<div class="tips" role="dialog" aria-label="Tips">
    <header><span class="counter" aria-live="polite"></span>
      <button class="close">${first ? "Skip" : "Done"}</button></header>
    <div class="strip" tabindex="0" role="region" aria-roledescription="carousel" aria-label="Tips">
      ${tips.map(pageHTML).join("")}</div>
    <footer><div class="dots">${dots.join("")}</div><button class="next">Next</button></footer>
  </div>`;
}

/**
 * The constructor of Page looks for the classes stage, pause and again in here. The title also
 * goes into a quoted attribute, so its double quotes are replaced there.
 */
function pageHTML(tip: Tip): string {
  const group = GROUPS[tip.group];
  const steps = tip.steps.map((step) => `<li>${esc(step)}</li>`);
  const title = esc(tip.title);
  return `<section class="slide" role="group" aria-roledescription="slide" aria-label="${title.replaceAll('"', "&quot;")}" data-hue="${group.hue}">
    <div class="stage"><div class="stage-buttons">
      <button class="again" aria-label="Play again" title="Play again">${icon("restart")}</button>
      <button class="pause" aria-label="Pause" title="Pause">${icon("pause")}</button></div></div>
    <div class="text"><span class="group">${esc(group.name)}</span><h1>${title}</h1>
      <p>${esc(tip.body)}</p><ol class="steps">${steps.join("")}</ol></div>
  </section>`;
}
