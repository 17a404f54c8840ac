// What a tip is. Each is played by a clip: markup that draws the application in small, and a script
// that moves it.

import type { Kit } from "./verbs.ts";

export interface Tip {
  group: keyof typeof GROUPS;
  title: string;
  body: string;
  /** Width and height of the scene in design pixels. */
  size: [width: number, height: number];
  /** The steps listed beside the clip, which highlights them one after the other. */
  steps: string[];
  build(): string;
  run(k: Kit): Promise<void>;
}

/** The hue colours the stage of each tip and the name of its group. */
export const GROUPS = {
  workspaces: { name: "Workspaces & sharing", hue: "teal" },
  todos: { name: "To-dos", hue: "coral" },
  assistant: { name: "Assistant", hue: "purple" },
  time: { name: "Timers & calendar", hue: "red" },
  devices: { name: "Devices & settings", hue: "teal" },
} as const;
