// Slowly drifting dots, joined by faint lines where they come close. A window of one size
// always starts from the same picture: the dots come from a fixed sequence of numbers.

const SEED = 20260730;
const MINT = "110, 231, 200";
const CORAL = "255, 122, 92";
const CORAL_HEAD = "255, 152, 122";

const POINTER_REACH = 130;
const BORDER_FADE = 48;
const RESIZE_PAUSE_MS = 160;
/** Such slow dots look the same at half the frames, and cost half. */
const FRAMES_PER_DRAWING = 2;
/** With nobody at the keys or the pointer, the picture rests: without a graphics card it takes a third of a core. */
const QUIET_AFTER_MS = 8_000;
const SIGNS_OF_LIFE = ["pointermove", "pointerdown", "keydown", "wheel"];
const AWAY = { x: -9999, y: -9999 };

interface Node {
  x: number;
  y: number;
  vx: number;
  vy: number;
  radius: number;
  phase: number;
  speed: number;
  /** Glow of a near pointer, 0 to 1. */
  lit: number;
}

interface Edge {
  a: Node;
  b: Node;
  distance: number;
}

interface Pulse extends Pick<Edge, "a" | "b"> {
  startedAt: number;
  durationMs: number;
}

function buildNodes(width: number, height: number, next: () => number): Node[] {
  const count = width < 620 ? 30 : width < 1100 ? 46 : 62;
  return Array.from({ length: count }, () => ({
    x: next() * width,
    y: next() * height,
    vx: (next() - 0.5) * 0.053,
    vy: (next() - 0.5) * 0.053,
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

/** Draws until it is stopped by the function it gives. */
export function startField(canvas: HTMLCanvasElement): () => void {
  const context = canvas.getContext("2d");
  if (!context) return () => {};

  const still = window.matchMedia("(prefers-reduced-motion: reduce)").matches;
  let width = 0;
  let height = 0;
  let linkRadius = 200;
  let nodes: Node[] = [];
  let pulses: Pulse[] = [];
  let next = fieldSequence();
  let pointer = AWAY;
  let nextPulseAt = 0;
  let frame = 0;
  let lastSignAt = performance.now();
  let resizePause: ReturnType<typeof setTimeout> | undefined;

  function build(): void {
    width = window.innerWidth;
    height = window.innerHeight;
    const scale = Math.min(window.devicePixelRatio || 1, 2);
    canvas.width = Math.round(width * scale);
    canvas.height = Math.round(height * scale);
    context!.setTransform(scale, 0, 0, scale, 0, 0);
    next = fieldSequence();
    nodes = buildNodes(width, height, next);
    linkRadius = 0.235 * Math.min(width, height);
    // They ran between dots that are gone.
    pulses = [];
  }

  function findEdges(): Edge[] {
    const edges: Edge[] = [];
    nodes.forEach((a, i) => {
      for (const b of nodes.slice(i + 1)) {
        const distance = Math.hypot(a.x - b.x, a.y - b.y);
        if (distance < linkRadius) edges.push({ a, b, distance });
      }
    });
    return edges;
  }

  function borderFade({ x, y }: Node): number {
    return Math.max(0, Math.min(1, Math.min(x, width - x, y, height - y) / BORDER_FADE));
  }

  function move(node: Node): void {
    if (!still) {
      node.x = wrap(node.x + node.vx, width);
      node.y = wrap(node.y + node.vy, height);
    }
    const distance = Math.hypot(node.x - pointer.x, node.y - pointer.y);
    const target = distance < POINTER_REACH ? 1 - distance / POINTER_REACH : 0;
    node.lit += (target - node.lit) * 0.12;
  }

  function draw(t: number): void {
    context!.clearRect(0, 0, width, height);
    const edges = findEdges();
    for (const edge of edges) drawLine(edge);
    for (const node of nodes) drawDot(node, t);
    pulses = pulses.filter((pulse) => t - pulse.startedAt < pulse.durationMs);
    for (const pulse of pulses.toReversed()) drawPulse(pulse, t);

    if (still || t <= nextPulseAt) return;
    const edge = edges[Math.floor(next() * edges.length)];
    if (edge) pulses.push({ ...edge, startedAt: t, durationMs: 600 + next() * 560 });
    nextPulseAt = t + 340 + next() * 900;
  }

  function drawLine({ a, b, distance }: Edge): void {
    const fade = Math.min(borderFade(a), borderFade(b));
    if (fade <= 0) return;
    const alpha = 0.22 * (1 - distance / linkRadius) * fade * (1 + 0.9 * Math.max(a.lit, b.lit));
    stroke(a, b, MINT, alpha, 1);
  }

  function drawDot(node: Node, t: number): void {
    const fade = borderFade(node);
    if (fade <= 0) return;
    const breath = still ? 0.5 : 0.5 + 0.5 * Math.sin((t / 1000) * node.speed + node.phase);
    const alpha = (0.28 + 0.34 * breath + 0.5 * node.lit) * fade;
    disc(node, node.radius + 1.1 * node.lit, MINT, alpha);
  }

  function drawPulse({ a, b, startedAt, durationMs }: Pulse, t: number): void {
    const p = Math.max(0, (t - startedAt) / durationMs);
    const ease = p < 0.5 ? 2 * p * p : 1 - (2 - 2 * p) ** 2 / 2;
    const head = { x: a.x + (b.x - a.x) * ease, y: a.y + (b.y - a.y) * ease };
    const strength = Math.sin(p * Math.PI) * Math.min(borderFade(a), borderFade(b));
    stroke(a, head, CORAL, 0.45 * strength, 1.2);
    disc(head, 2.2, CORAL_HEAD, 0.85 * strength);
  }

  function stroke(from: Point, to: Point, color: string, alpha: number, lineWidth: number): void {
    context!.strokeStyle = `rgba(${color}, ${alpha.toFixed(3)})`;
    context!.lineWidth = lineWidth;
    context!.beginPath();
    context!.moveTo(from.x, from.y);
    context!.lineTo(to.x, to.y);
    context!.stroke();
  }

  function disc(at: Point, radius: number, color: string, alpha: number): void {
    context!.fillStyle = `rgba(${color}, ${alpha.toFixed(3)})`;
    context!.beginPath();
    context!.arc(at.x, at.y, radius, 0, 2 * Math.PI);
    context!.fill();
  }

  /** Behind another window, or with nobody there, it would use the processor for nothing. */
  const isWatched = () =>
    !document.hidden &&
    document.hasFocus() &&
    !listening.signal.aborted &&
    performance.now() - lastSignAt < QUIET_AFTER_MS;

  function run(): void {
    if (still || frame || !isWatched()) return;
    nextPulseAt = performance.now() + 300;
    let count = 0;
    const onFrame = (t: number) => {
      if (!isWatched()) return rest();
      nodes.forEach(move);
      if (count++ % FRAMES_PER_DRAWING === 0) draw(t);
      frame = requestAnimationFrame(onFrame);
    };
    frame = requestAnimationFrame(onFrame);
  }

  function pause(): void {
    cancelAnimationFrame(frame);
    frame = 0;
  }

  /** Leaves a still picture, without a pulse stuck on its way. */
  function rest(): void {
    if (!frame) return;
    pause();
    pulses = [];
    nextPulseAt = Infinity;
    draw(performance.now());
  }

  function rebuild(): void {
    build();
    if (!frame) draw(0);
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
    const onMove = (event: PointerEvent) => (pointer = { x: event.clientX, y: event.clientY });
    window.addEventListener("pointermove", onMove, options);
    document.documentElement.addEventListener("pointerleave", () => (pointer = AWAY), options);
    const follow = () => (isWatched() ? run() : rest());
    const onSign = () => {
      lastSignAt = performance.now();
      run();
    };
    for (const sign of SIGNS_OF_LIFE) window.addEventListener(sign, onSign, options);
    document.addEventListener("visibilitychange", follow, options);
    window.addEventListener("focus", onSign, options);
    // When a frame inside takes the focus, the page still has it a moment later.
    window.addEventListener("blur", () => setTimeout(follow), options);
  }

  rebuild();
  run();
  return () => {
    pause();
    clearTimeout(resizePause);
    listening.abort();
  };
}

interface Point {
  x: number;
  y: number;
}

/** Out at one edge, in at the opposite one. */
function wrap(value: number, size: number): number {
  if (value < 0) return value + size;
  return value > size ? value - size : value;
}
