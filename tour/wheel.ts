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
export function chainOf(chosen: Space[]): Space[] {
  return [...chosen, ...SPACES.filter((space) => !chosen.includes(space))];
}

/** How far a strip of `n` spaces has to move left so that this position is in the middle. */
function wheelShift(position: number, n: number): number {
  const { stride, len } = WHEEL;
  const middle = (position + 0.5) * stride - len / 2;
  return Math.min(n * stride - len, Math.max(0, middle));
}

/** Where the centre of the mark over the selected space is. */
export function wheelLit(position: number, n: number): number {
  return (position + 0.5) * WHEEL.stride - wheelShift(position, n);
}

export function stopCss(position: number, n: number, i: number): string {
  const x = i * WHEEL.stride - wheelShift(position, n);
  const distance = Math.abs(position - i);
  if (distance === 0) return `--x:${x}px;--scale:1.18;--tint:100%;--label:1`;
  const opacity = Math.max(0.45, 0.75 - 0.15 * (distance - 1));
  return `--x:${x}px;--scale:0.92;--tint:0%;--label:0;opacity:${opacity}`;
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
