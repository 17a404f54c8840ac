// Where the user is: the city from which the network connection seems to come.

import { networkErrorText, PluginError } from "../lib/errors.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { switchOf } from "../tools/arguments.ts";
import { definePlugin } from "../tools/define-plugin.ts";
import { flagProp } from "../tools/value-schemas.ts";
import { getJson, outsideAddresses, type OutsideAddresses } from "./outside-services.ts";

/**
 * The name is optional in the type, but the lookup below always fills it, if need be with the
 * coordinates.
 */
export interface Place {
  latitude: number;
  longitude: number;
  place?: string;
}

export type Locate = (options?: { refresh?: boolean }) => Promise<Place>;

/**
 * Half an hour.
 */
const TTL_MS = 30 * 60_000;

/**
 * The cached place lives in this closure, so it is shared by all callers of one locator and gone
 * with it. Addresses and clock can be passed in to run it without the network or waiting.
 */
export function createLocator({ addresses = outsideAddresses(), now = Date.now } = {}): Locate {
  let cached: { place: Place; at: number } | undefined;
  return async ({ refresh = false } = {}) => {
    // A reading that is exactly 30 minutes old is already fetched anew.
    if (!refresh && cached && now() - cached.at < TTL_MS) return cached.place;
    try {
      // The cache is replaced only once the lookup has succeeded. A failure leaves the old place
      // and its old time, so an expired one is tried again on the next call.
      cached = { place: await locateByIp(addresses), at: now() };
    } catch (error) {
      // An old position is better than none.
      if (!cached) throw error;
    }
    return cached.place;
  };
}

/**
 * The services differ in how they report a refusal inside an answer and in what they call the
 * country.
 */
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

/**
 * Asks one service after the other and returns the first usable place. Only if all fail does it
 * throw, with one reason per host.
 */
async function locateByIp(addresses: OutsideAddresses): Promise<Place> {
  const failures: string[] = [];
  for (const [index, provider] of IP_PROVIDERS.entries()) {
    // The index pairs a provider with its address, so both lists must keep the same order. The
    // path starts with a slash and so replaces a path in the address.
    const url = new URL(provider.path, addresses.ipLocationUrls[index]);
    try {
      // The await inside the try matters: a failed request, like an answer that readIpAnswer
      // rejects, leads on to the next service.
      return readIpAnswer(await getJson(url.href), provider);
    } catch (error) {
      failures.push(`${url.hostname}: ${networkErrorText(error)}`);
    }
  }
  throw new PluginError(`couldn't determine your current location (${failures.join("; ")})`);
}

function readIpAnswer(answer: Record<string, unknown>, provider: IpProvider): Place {
  const { latitude, longitude, city, region } = answer;
  // Coordinates sent as strings are rejected too, since Place promises numbers.
  if (provider.refuses(answer) || typeof latitude !== "number" || typeof longitude !== "number") {
    throw new Error("unrecognized response");
  }
  const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
  const country = answer[provider.countryField];
  // City and region are joined if both are there, and either can stand alone. Without them comes
  // the country, and without that a text like "53.9,10.7".
  const place =
    [city, region].filter(isText).join(", ") ||
    (isText(country) ? country : `${latitude},${longitude}`);
  return { latitude, longitude, place };
}

export function locationPlugin(locate: Locate): PluginDefinition {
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
          'Get the user\'s current location: coordinates plus a place name. Use it for "where am I", and to fill in a place for anything nearby-shaped before asking the user to type one. It is only the city the network appears to come from — say so rather than stating it as fact.',
        properties: {
          refresh: flagProp(
            "Force a new reading instead of the cached one. Use when the user may have moved since you last asked.",
          ),
        },
        async run(input) {
          // The source tells the model that this is a guess from the network address.
          return { ...(await locate({ refresh: switchOf(input.refresh, false) })), source: "ip" };
        },
      },
    ],
  );
}
