// Where the user is. The device itself tells if it can; otherwise it is the city from which the
// network connection seems to come.

import { networkErrorText, PluginError } from "../lib/errors.ts";
import type { Clock } from "../lib/clock.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { switchOf } from "../tools/arguments.ts";
import { definePlugin } from "../tools/define-plugin.ts";
import { flagProp } from "../tools/value-schemas.ts";
import {
  getJson,
  httpGet,
  outsideAddresses,
  type HttpGet,
  type OutsideAddresses,
} from "./outside-services.ts";

export interface LocationFix {
  latitude: number;
  longitude: number;
  place: string;
  /** With "ip" the place is only guessed from the network connection. */
  source: "device" | "ip";
  accuracyMeters?: number;
}

export interface PreciseFix {
  latitude: number;
  longitude: number;
  place?: string;
  accuracyMeters?: number;
}

export type Locate = (options?: { refresh?: boolean }) => Promise<LocationFix>;

export interface LocatorDeps {
  fetch?: HttpGet;
  /** Returns nothing when the device doesn't know its position. */
  precise?: () => Promise<PreciseFix | null | undefined>;
  addresses?: OutsideAddresses;
  now?: Clock;
}

const DEVICE_TTL_MS = 2 * 60_000;
const IP_TTL_MS = 30 * 60_000;

export function createLocator(deps: LocatorDeps = {}): Locate {
  const { fetch: get = httpGet, precise, addresses = outsideAddresses(), now = Date.now } = deps;
  let cached: { fix: LocationFix; at: number } | undefined;

  const isFresh = ({ fix, at }: { fix: LocationFix; at: number }) =>
    now() - at < (fix.source === "device" ? DEVICE_TTL_MS : IP_TTL_MS);

  const keep = (fix: LocationFix) => {
    cached = { fix, at: now() };
    return fix;
  };

  return async ({ refresh = false } = {}) => {
    if (!refresh && cached && isFresh(cached)) return cached.fix;

    // If the device can't tell, the network does.
    const device = await precise?.().catch(() => undefined);
    if (device) {
      const { latitude, longitude, accuracyMeters } = device;
      const place = device.place || `${latitude},${longitude}`;
      const accuracy = accuracyMeters !== undefined && { accuracyMeters };
      return keep({ latitude, longitude, place, source: "device", ...accuracy });
    }

    try {
      return keep(await locateByIp(get, addresses));
    } catch (error) {
      // An old position is better than none.
      if (cached) return cached.fix;
      throw error;
    }
  };
}

interface IpProvider {
  path: string;
  refuses: (answer: Record<string, unknown>) => boolean;
  countryField: string;
}

/** In the same order as the addresses in the settings. */
const IP_PROVIDERS: readonly IpProvider[] = [
  { path: "/", refuses: ({ success }) => success === false, countryField: "country" },
  { path: "/json/", refuses: ({ error }) => error === true, countryField: "country_name" },
];

async function locateByIp(get: HttpGet, addresses: OutsideAddresses): Promise<LocationFix> {
  const failures: string[] = [];
  for (const [index, provider] of IP_PROVIDERS.entries()) {
    const url = new URL(provider.path, addresses.ipLocationUrls[index]);
    try {
      return readIpAnswer(await getJson(get, url.href), provider);
    } catch (error) {
      failures.push(`${url.hostname}: ${networkErrorText(error)}`);
    }
  }
  throw new PluginError(`couldn't determine your current location (${failures.join("; ")})`);
}

function readIpAnswer(answer: Record<string, unknown>, provider: IpProvider): LocationFix {
  const { latitude, longitude, city, region } = answer;
  if (provider.refuses(answer) || typeof latitude !== "number" || typeof longitude !== "number") {
    throw new Error("unrecognized response");
  }
  const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
  const country = answer[provider.countryField];
  const place =
    [city, region].filter(isText).join(", ") ||
    (isText(country) ? country : `${latitude},${longitude}`);
  return { latitude, longitude, place, source: "ip" };
}

export interface LocationPluginDeps extends LocatorDeps {
  locate?: Locate;
}

export function locationPlugin(deps: LocationPluginDeps = {}): PluginDefinition {
  const { locate = createLocator(deps) } = deps;

  return definePlugin(
    {
      id: "location",
      name: "Location",
      version: "0.1.0",
      description: "Where the user currently is",
    },
    [],
    [
      {
        name: "location_current",
        description:
          'Get the user\'s current location: coordinates plus a place name. Use it for "where am I", and to fill in a place for anything nearby-shaped before asking the user to type one. Check `source` before you commit to the answer: "device" is a GPS-grade fix from the operating system, while "ip" is only the city the network appears to come from — say so rather than stating an IP fix as fact.',
        properties: {
          refresh: flagProp(
            "Force a new reading instead of the cached one. Use when the user may have moved since you last asked.",
          ),
        },
        async run(input) {
          const fix = await locate({ refresh: switchOf(input.refresh, false) });
          const { place, latitude, longitude, source, accuracyMeters } = fix;
          return {
            place,
            latitude,
            longitude,
            source,
            ...(accuracyMeters !== undefined && { accuracyMeters: Math.round(accuracyMeters) }),
          };
        },
      },
    ],
  );
}
