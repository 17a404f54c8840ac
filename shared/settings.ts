// The assistant's settings of one workspace. The host repairs whatever it reads, so
// everyone past the settings store can trust these types.

import type { ModelPricing } from "./agent.ts";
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
  /** Where this device was when its alarms were last set to its own hours. */
  alarmZone?: string;
  /** How far this device's clock was ahead when its alarms last followed it. */
  alarmClockAheadMs?: number;
}

export interface LastChimes {
  timer?: string;
  alarm?: string;
}

export interface ActiveModel {
  serverId: string;
  /** Empty: the server chooses. */
  modelId: string;
}

export interface ModelServer {
  id: string;
  name: string;
  url: string;
  models: ServerModel[];
  /** Outcome of the last refresh of the models; null after a good one. */
  lastError?: string | null;
}

export interface ServerModel {
  id: string;
  /** Added by hand: a refresh keeps it. */
  manual: boolean;
  contextWindow: number | null;
  maxOutputTokens: number | null;
  pricing: ModelPricing | null;
  cacheTtlSeconds: number | null;
  ownedBy?: string;
  kind?: "chat" | "embedding";
  displayPrice?: string;
  displayContext?: string;
}

/** An on-device model in a picker; ready when its file is in place. */
export interface LocalModelRow {
  id: string;
  label: string;
  file: string;
  /** Where the file belongs. */
  folder: string;
  quant: string;
  sizeBytes: number;
  contextSize: number;
  ready: boolean;
}
