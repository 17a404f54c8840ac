// The free services behind the weather and location tools. None of them needs a key. Their
// addresses are settings, since any of them may move or close.

import { recordOf } from "../../shared/json.ts";

export interface OutsideAddresses {
  forecastUrl: string;
  geocodeUrl: string;
  /** Two services that guess the place from the network, with answers of different forms. */
  ipLocationUrls: [first: string, second: string];
}

export function outsideAddresses(env: NodeJS.ProcessEnv = process.env): OutsideAddresses {
  return {
    forecastUrl: env.ASSISTANT_FORECAST_URL || "https://api.open-meteo.com",
    geocodeUrl: env.ASSISTANT_GEOCODE_URL || "https://geocoding-api.open-meteo.com",
    ipLocationUrls: [
      env.ASSISTANT_IP_LOCATION_URL || "https://ipwho.is",
      env.ASSISTANT_IP_LOCATION_FALLBACK_URL || "https://ipapi.co",
    ],
  };
}

const REQUEST_TIMEOUT_MS = 10_000;

/** The answer as a record. It contains whatever the service sent. */
export async function getJson(url: string): Promise<Record<string, unknown>> {
  const response = await fetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return recordOf(await response.json());
}
