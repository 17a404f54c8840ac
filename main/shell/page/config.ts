import type { DataPart } from "../../../bridge/long-data.ts";

/** What the page's script needs to know from the host. */
export interface PageConfig {
  /**
   * A name that nobody can guess. The page sends messages through the function with this name, and
   * gets them through another with "r" added.
   */
  key: string;
  /** Only the top page with this origin may talk to the host. */
  origin: string;
  /** The menu's keyboard shortcuts. The page has to notice them, since the window has no menu. */
  accelerators: string[];
}

export type PageMessage =
  | { id: number; channel: string; args: unknown[] }
  | { tell: "focus" | "blur" }
  | { tell: "navigate"; url: string; newWindow: boolean }
  | { tell: "accelerator"; accelerator: string }
  | DataPart
  /** Asks for a part of a picture's letters, beginning at `from`. The page only has its name. */
  | { wants: string; from: number }
  | { forget: string };

export type HostMessage =
  | { id: number; reply: unknown }
  /** The message is too long to be sent. The page can read it once at this address. */
  | { id: number; address: string }
  | { event: unknown }
  | DataPart
  /** Confirms that the host has forgotten the picture too. */
  | { forget: string };
