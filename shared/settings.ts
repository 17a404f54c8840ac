// The assistant's settings of one workspace. The host repairs whatever it reads, so
// everyone past the settings store can trust these types.

import type { ModelInfo } from "./agent.ts";
import type { CalendarHome } from "./calendar.ts";

export const MODEL_PROVIDERS = ["server", "local"] as const;
export const CONTEXT_MODES = ["prioritize-cache", "aggressive-squash", "off"] as const;
export const WEB_SEARCH_PROVIDERS = ["server", "duckduckgo"] as const;

export type ModelProvider = (typeof MODEL_PROVIDERS)[number];
export type ContextMode = (typeof CONTEXT_MODES)[number];
export type WebSearchProvider = (typeof WEB_SEARCH_PROVIDERS)[number];

export interface Settings {
  modelProvider: ModelProvider;
  localModel: string;
  localThinking: boolean;
  servers: ModelServer[];
  activeModel: ActiveModel;
  maxSteps: number;
  contextMode: ContextMode;
  autoContext: boolean;
  defaultCalendarHome: CalendarHome;
  webSearch: { provider: WebSearchProvider };
  lastChimes?: LastChimes;
  /** The time zone in which this device last set its alarms to its own hours. */
  alarmZone?: string;
  /** How far ahead this device's clock was when its alarms were last adjusted to it. */
  alarmClockAheadMs?: number;
}

export interface LastChimes {
  timer?: string;
  alarm?: string;
}

export interface ActiveModel {
  serverId: string;
  /** When empty, the server chooses. */
  modelId: string;
}

export interface ModelServer {
  id: string;
  name: string;
  url: string;
  models: ServerModel[];
  /** Why the last refresh of the models failed; null after a successful one. */
  lastError?: string | null;
}

export interface ServerModel extends Omit<ModelInfo, "ownedBy"> {
  /** The user added it by hand, so a refresh keeps it. */
  manual: boolean;
  ownedBy?: string;
}

/** An on-device model in the menu. It is ready when its file is in place. */
export interface LocalModelRow {
  id: string;
  label: string;
  file: string;
  /** The folder that the model's file has to be put into. */
  folder: string;
  quant: string;
  /** The exact size of the complete file. */
  sizeBytes: number;
  /** In tokens. */
  contextSize: number;
  ready: boolean;
}
