// The phone's bar of spaces is a wheel: the selected one is large and in the middle, if there are
// enough on both sides, and the others fade with distance.

const WHEEL = { stride: 37, len: 254 };

export const WHEEL_LABEL = {
  today: "Today",
  calendar: "Calendar",
  chat: "Chat",
  notes: "Notes",
  todos: "To-dos",
  lists: "Lists",
  timers: "Timers",
  connections: "Connections",
  plugins: "Plugins",
  memory: "Memory",
  workspaces: "Workspaces",
  account: "Account",
  settings: "Settings",
};

export type Space = keyof typeof WHEEL_LABEL;

const SPACES = Object.keys(WHEEL_LABEL) as Space[];

/** All spaces in the order of the wheel: those the user has chosen, then the rest. */
export function chainOf(slots: readonly (Space | "more")[]): Space[] {
  const chosen = slots.filter((slot) => slot !== "more");
  return [...chosen, ...SPACES.filter((space) => !chosen.includes(space))];
}

/** How far a strip of `n` spaces has to move left so that this position is in the middle. */
function wheelShift(position: number, n: number): number {
  const { stride, len } = WHEEL;
  const within = clamp(position, 0, n - 1);
  const pulled = (position - within) * stride;
  const room = n * stride - len;
  if (room <= 0) return room / 2 + pulled;
  return clamp((within + 0.5) * stride - len / 2, 0, room) + pulled;
}

/** Where the centre of the mark over the selected space is. */
export function wheelLit(position: number, n: number): number {
  const within = clamp(position, 0, n - 1);
  return (within + 0.5) * WHEEL.stride - wheelShift(within, n);
}

function stopLook(position: number, n: number, i: number) {
  const distance = Math.abs(position - i);
  const nearness = Math.max(0, 1 - distance);
  const far = distance <= 3 ? 0.75 - 0.15 * (distance - 1) : 0.45;
  return {
    x: i * WHEEL.stride - wheelShift(position, n),
    scale: 0.92 + 0.26 * nearness,
    opacity: distance <= 1 ? 1 - 0.25 * distance : far,
    tint: nearness,
    label: clamp((nearness - 0.5) / 0.5, 0, 1),
  };
}

export function stopCss(position: number, n: number, i: number): string {
  const { x, scale, opacity, tint, label } = stopLook(position, n, i);
  const percent = Math.round(tint * 100);
  return `--x:${x}px;--scale:${scale};--tint:${percent}%;--label:${label};opacity:${opacity}`;
}

const LABEL_PX = 8.5;

/** Shrinks labels that are wider than their place. */
export function fitLabels(scene: HTMLElement): void {
  for (const bar of scene.querySelectorAll(".wheel")) {
    const labels = [...bar.querySelectorAll<HTMLElement>(".stop span")];
    labels.forEach((label, i) => {
      const room = i === 0 || i === labels.length - 1 ? 27 : 36;
      label.style.fontSize = `${LABEL_PX}px`;
      const width = label.offsetWidth;
      if (width > room) label.style.fontSize = `${(LABEL_PX * room) / width}px`;
    });
  }
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
