import type { DataPart } from "../../../bridge/long-data.ts";

/** What the host tells the page's script. */
export interface PageConfig {
  /** A name nobody can guess: the binding's, and with "r" behind it the receiver's. */
  key: string;
  /** The one origin whose top page may talk to the host. */
  origin: string;
  /** Menu accelerators to catch here, since the window has no menu of its own. */
  accelerators: string[];
}

export type PageMessage =
  | { id: number; channel: string; args: unknown[] }
  | { tell: "focus" | "blur" }
  | { tell: "navigate"; url: string; newWindow: boolean }
  | { tell: "accelerator"; accelerator: string }
  | DataPart
  /** The rest of letters that the page has only read the name of. */
  | { wants: string; from: number }
  | { forget: string };

export type HostMessage =
  | { id: number; reply: unknown }
  /** The whole of a long message lies at this address, to be read once. */
  | { id: number; address: string }
  | { event: unknown }
  | DataPart
  /** Confirms it. */
  | { forget: string };
