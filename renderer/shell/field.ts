// Slowly moving dots, connected by faint lines when they are close. The picture always starts the
// same. Without a graphics card, drawing the whole window takes 8 ms, so the dots move only about
// once a second. The pulse on a line and the glow around the pointer are smooth, and have small
// canvases of their own.

const SEED = 20260730;
const MINT = "110, 231, 200";
const CORAL = "255, 122, 92";
const CORAL_HEAD = "255, 152, 122";

const POINTER_REACH = 130;
const BORDER_FADE = 48;
const RESIZE_PAUSE_MS = 160;
const DRIFT_EVERY_MS = 800;
const PULSE_EVERY_MS = 60;
const GLOW_EVERY_MS = 100;
const FIRST_PULSE_AFTER_MS = 1_500;
/** If nobody uses the keyboard or pointer for this time, the picture stops moving. */
const QUIET_AFTER_MS = 60_000;
const SIGNS_OF_LIFE = ["pointermove", "pointerdown", "keydown", "wheel"];
const AWAY = { x: -9999, y: -9999 };

interface Point {
  x: number;
  y: number;
}

interface Node extends Point {
  /** In pixels per second. */
  vx: number;
  vy: number;
  radius: number;
  phase: number;
  speed: number;
  /** How bright the dot is because of a near pointer, from 0 to 1. */
  lit: number;
}

interface Edge {
  a: Node;
  b: Node;
  distance: number;
}

function buildNodes(width: number, height: number, next: () => number): Node[] {
  const count = width < 620 ? 30 : width < 1100 ? 46 : 62;
  return Array.from({ length: count }, () => ({
    x: next() * width,
    y: next() * height,
    vx: (next() - 0.5) * 3.2,
    vy: (next() - 0.5) * 3.2,
    radius: 0.9 + next() * 1.6,
    phase: next() * 2 * Math.PI,
    speed: 0.25 + next() * 0.5,
    lit: 0,
  }));
}

function fieldSequence(): () => number {
  let state = SEED;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 4294967296;
  };
}

export interface FieldCanvases {
  /** This canvas covers the window. */
  dots: HTMLCanvasElement;
  /** These two canvases are small and are moved to where something happens. */
  pulse: HTMLCanvasElement;
  glow: HTMLCanvasElement;
}

/** Starts drawing and returns the function that stops it. */
export function startField(canvases: FieldCanvases): () => void {
  const still = window.matchMedia("(prefers-reduced-motion: reduce)").matches;
  let width = 0;
  let height = 0;
  let linkRadius = 0;
  let nodes: Node[] = [];
  let edges: Edge[] = [];
  let next = fieldSequence();
  let pointer: Point = AWAY;
  let lastSignAt = performance.now();
  let nextPulseAt = 0;
  let resizePause: ReturnType<typeof setTimeout> | undefined;

  const drift = repeating(DRIFT_EVERY_MS, () => {
    if (!isWatched()) return rest();
    for (const node of nodes) {
      node.x = wrap(node.x + (node.vx * DRIFT_EVERY_MS) / 1000, width);
      node.y = wrap(node.y + (node.vy * DRIFT_EVERY_MS) / 1000, height);
    }
    drawDots();
    if (performance.now() > nextPulseAt) startPulse();
  });

  function build(): void {
    width = window.innerWidth;
    height = window.innerHeight;
    next = fieldSequence();
    nodes = buildNodes(width, height, next);
    linkRadius = 0.235 * Math.min(width, height);
  }

  function findEdges(): Edge[] {
    return nodes.flatMap((a, i) =>
      nodes.slice(i + 1).flatMap((b) => {
        const distance = Math.hypot(a.x - b.x, a.y - b.y);
        return distance < linkRadius ? [{ a, b, distance }] : [];
      }),
    );
  }

  function borderFade({ x, y }: Point): number {
    return Math.max(0, Math.min(1, Math.min(x, width - x, y, height - y) / BORDER_FADE));
  }

  function lineAlpha({ a, b, distance }: Edge): number {
    return 0.22 * (1 - distance / linkRadius) * Math.min(borderFade(a), borderFade(b));
  }

  function drawDots(): void {
    const context = canvasOver(canvases.dots, { x: 0, y: 0 }, { x: width, y: height });
    if (!context) return;
    edges = findEdges();
    for (const edge of edges) drawLine(context, edge.a, edge.b, MINT, lineAlpha(edge), 1);
    const seconds = performance.now() / 1000;
    for (const node of nodes) {
      const breath = still ? 0.5 : 0.5 + 0.5 * Math.sin(seconds * node.speed + node.phase);
      drawDisc(context, node, node.radius, MINT, (0.28 + 0.34 * breath) * borderFade(node));
    }
  }

  /** Clears the canvas and moves it over this part of the window, whose positions it then uses. */
  function canvasOver(canvas: HTMLCanvasElement, from: Point, to: Point) {
    const scale = Math.min(window.devicePixelRatio || 1, 2);
    const [left, right] = [Math.min(from.x, to.x), Math.max(from.x, to.x)];
    const [top, bottom] = [Math.min(from.y, to.y), Math.max(from.y, to.y)];
    const size = {
      width: Math.ceil((right - left) * scale),
      height: Math.ceil((bottom - top) * scale),
    };
    const context = pictureOf(canvas);
    if (!context) return context;
    if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size);
    else clear(context);
    // As a percentage of the window, which doesn't depend on the text size.
    canvas.style.left = `${(100 * left) / width}%`;
    canvas.style.top = `${(100 * top) / height}%`;
    canvas.style.width = `${(100 * canvas.width) / scale / width}%`;
    canvas.style.height = `${(100 * canvas.height) / scale / height}%`;
    context.setTransform(scale, 0, 0, scale, -left * scale, -top * scale);
    return context;
  }

  // Pulses: from time to time something moves along one of the lines.

  let pulse = { from: AWAY, to: AWAY, startedAt: 0, durationMs: 0 };
  const pulseSteps = repeating(PULSE_EVERY_MS, () => {
    const { from, to, startedAt, durationMs } = pulse;
    const p = (performance.now() - startedAt) / durationMs;
    if (p >= 1) return endPulse();
    const context = pictureOf(canvases.pulse);
    if (!context) return;
    clear(context);
    const ease = p < 0.5 ? 2 * p * p : 1 - (2 - 2 * p) ** 2 / 2;
    const head = { x: from.x + (to.x - from.x) * ease, y: from.y + (to.y - from.y) * ease };
    const strength = Math.sin(p * Math.PI) * Math.min(borderFade(from), borderFade(to));
    drawLine(context, from, head, CORAL, 0.45 * strength, 1.2);
    drawDisc(context, head, 2.2, CORAL_HEAD, 0.85 * strength);
  });

  function startPulse(): void {
    nextPulseAt = performance.now() + 6_000 + next() * 8_000;
    const edge = edges[Math.floor(next() * edges.length)];
    if (!edge) return;
    const [from, to] = [{ ...edge.a }, { ...edge.b }];
    pulse = { from, to, startedAt: performance.now(), durationMs: 700 + next() * 560 };
    const margin = 4;
    canvasOver(
      canvases.pulse,
      { x: Math.min(from.x, to.x) - margin, y: Math.min(from.y, to.y) - margin },
      { x: Math.max(from.x, to.x) + margin, y: Math.max(from.y, to.y) + margin },
    );
    pulseSteps.start();
  }

  function endPulse(): void {
    pulseSteps.stop();
    canvases.pulse.width = 0;
  }

  // The glow of the dots near the pointer, and of the lines between them.

  const glowSteps = repeating(GLOW_EVERY_MS, () => {
    let isChanging = false;
    for (const node of nodes) {
      const distance = Math.hypot(node.x - pointer.x, node.y - pointer.y);
      const target = Math.max(0, 1 - distance / POINTER_REACH);
      if (target === node.lit) continue;
      isChanging = true;
      const isNear = Math.abs(target - node.lit) < 0.06;
      node.lit = isNear ? target : node.lit + (target - node.lit) * 0.55;
    }
    if (isChanging) drawGlow();
    else glowSteps.stop();
  });

  function drawGlow(): void {
    const lit = nodes.filter((node) => node.lit > 0);
    if (!lit.length) return void (canvases.glow.width &&= 0);
    const [xs, ys] = [lit.map(({ x }) => x), lit.map(({ y }) => y)];
    const margin = 5;
    const context = canvasOver(
      canvases.glow,
      { x: Math.min(...xs) - margin, y: Math.min(...ys) - margin },
      { x: Math.max(...xs) + margin, y: Math.max(...ys) + margin },
    );
    if (!context) return;
    for (const edge of edges) {
      const glow = Math.min(edge.a.lit, edge.b.lit);
      if (glow > 0) drawLine(context, edge.a, edge.b, MINT, 2 * lineAlpha(edge) * glow, 1);
    }
    for (const node of lit) {
      drawDisc(
        context,
        node,
        node.radius + 1.1 * node.lit,
        MINT,
        0.6 * node.lit * borderFade(node),
      );
    }
  }

  // Nothing moves behind another window or if nobody is there: that would waste processor time.

  function isWatched(): boolean {
    const isQuiet = performance.now() - lastSignAt > QUIET_AFTER_MS;
    return !document.hidden && document.hasFocus() && !isQuiet;
  }

  function run(): void {
    if (still || drift.isOn() || !isWatched()) return;
    nextPulseAt = performance.now() + FIRST_PULSE_AFTER_MS;
    drift.start();
  }

  /** Stops with a still picture, without a pulse on its way. */
  function rest(): void {
    drift.stop();
    glowSteps.stop();
    endPulse();
  }

  function rebuild(): void {
    endPulse();
    build();
    drawDots();
    drawGlow();
  }

  const listening = new AbortController();
  const options = { signal: listening.signal, passive: true };
  window.addEventListener(
    "resize",
    () => {
      clearTimeout(resizePause);
      resizePause = setTimeout(rebuild, RESIZE_PAUSE_MS);
    },
    options,
  );
  if (!still) {
    const pointTo = (at: Point) => {
      pointer = at;
      if (!glowSteps.isOn()) glowSteps.start();
    };
    const onMove = (event: PointerEvent) => pointTo({ x: event.clientX, y: event.clientY });
    window.addEventListener("pointermove", onMove, options);
    document.documentElement.addEventListener("pointerleave", () => pointTo(AWAY), options);
    const follow = () => {
      if (listening.signal.aborted) return;
      if (isWatched()) run();
      else rest();
    };
    const onSign = () => {
      lastSignAt = performance.now();
      run();
    };
    for (const sign of SIGNS_OF_LIFE) window.addEventListener(sign, onSign, options);
    document.addEventListener("visibilitychange", follow, options);
    window.addEventListener("focus", onSign, options);
    // When a frame inside gets the focus, it takes a moment until the page has lost it.
    window.addEventListener("blur", () => setTimeout(follow), options);
  }

  rebuild();
  run();
  return () => {
    rest();
    clearTimeout(resizePause);
    listening.abort();
  };
}

function repeating(everyMs: number, step: () => void) {
  let timer: ReturnType<typeof setInterval> | undefined;
  return {
    isOn: () => timer !== undefined,
    start() {
      timer ??= setInterval(step, everyMs);
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
  };
}

/** Without this option, each picture is copied once more if there is no graphics card. */
function pictureOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D | null {
  return canvas.getContext("2d", { willReadFrequently: true });
}

function clear(context: CanvasRenderingContext2D): void {
  context.save();
  context.resetTransform();
  context.clearRect(0, 0, context.canvas.width, context.canvas.height);
  context.restore();
}

function drawLine(
  context: CanvasRenderingContext2D,
  from: Point,
  to: Point,
  color: string,
  alpha: number,
  lineWidth: number,
): void {
  if (alpha <= 0) return;
  context.strokeStyle = `rgba(${color}, ${alpha.toFixed(3)})`;
  context.lineWidth = lineWidth;
  context.beginPath();
  context.moveTo(from.x, from.y);
  context.lineTo(to.x, to.y);
  context.stroke();
}

function drawDisc(
  context: CanvasRenderingContext2D,
  at: Point,
  radius: number,
  color: string,
  alpha: number,
): void {
  if (alpha <= 0) return;
  context.fillStyle = `rgba(${color}, ${alpha.toFixed(3)})`;
  context.beginPath();
  context.arc(at.x, at.y, radius, 0, 2 * Math.PI);
  context.fill();
}

/** What leaves at one edge comes back at the opposite one. */
function wrap(value: number, size: number): number {
  if (value < 0) return value + size;
  return value > size ? value - size : value;
}
