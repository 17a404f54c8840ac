// What a tip is, and the list of all tips. Each is played by a clip: markup that draws the
// application in small, and a script that moves it.

import type { Kit } from "./verbs.ts";

export type Platform = "desktop" | "both" | "how";

export interface ClipVariant {
  plat: Platform;
  /** Width and height of the scene in design pixels. */
  size: [width: number, height: number];
  /** The steps listed beside the clip, which highlights them one after the other. */
  steps: string[];
  /** Shown in place of the clip's own text. */
  body?: string;
  build(): string;
  run(k: Kit): Promise<void>;
}

export interface Clip {
  id: string;
  group: GroupId;
  title: string;
  body: string;
  variants: ClipVariant[];
}

/** The hue colours the stage of each tip and the name of its group. */
const GROUPS = {
  workspaces: { name: "Workspaces & sharing", hue: "teal" },
  todos: { name: "To-dos", hue: "coral" },
  assistant: { name: "Assistant", hue: "purple" },
  time: { name: "Timers & calendar", hue: "red" },
  devices: { name: "Devices & settings", hue: "teal" },
} as const;

export type GroupId = keyof typeof GROUPS;

export const TIPS = {
  clips: [] as Clip[],
  add(...clips: Clip[]): void {
    TIPS.clips.push(...clips);
  },
};

export interface TourItem {
  id: string;
  clip: Clip;
  variant: ClipVariant;
  group: (typeof GROUPS)[GroupId];
}

/** "ws-what.desktop" is the desktop variant of the clip "ws-what". */
export function find(id: string): TourItem | undefined {
  const [clipId, platform] = id.split(".");
  const clip = TIPS.clips.find((known) => known.id === clipId);
  const variant = clip?.variants.find((known) => known.plat === platform);
  return clip && variant && { id, clip, variant, group: GROUPS[clip.group] };
}
