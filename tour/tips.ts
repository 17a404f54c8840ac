// What a tip is, and the page's list of them. A tip is acted out by a clip: markup of a
// drawn miniature of the application, and a script that moves it.

import type { Kit } from "./verbs.ts";

export type Platform = "desktop" | "both" | "how";

export interface ClipVariant {
  plat: Platform;
  /** Width and height of the scene in design pixels. */
  size: [width: number, height: number];
  /** The clip lights them one after the other. */
  steps: string[];
  /** Replaces the clip's body. */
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

/** The hue gives the stage its ground and the group's name its ink. */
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
