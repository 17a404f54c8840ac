// The current weather at a named place, at coordinates, or where the user is.

import { networkErrorText, PluginError } from "../lib/errors.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { choiceOf, textOf } from "../tools/arguments.ts";
import { definePlugin } from "../tools/define-plugin.ts";
import { numberProp, textProp } from "../tools/value-schemas.ts";
import type { Locate, Place } from "./location.ts";
import { getJson, outsideAddresses } from "./outside-services.ts";

/**
 * The spelling matters: the chosen unit goes into the forecast address as it stands.
 */
const UNITS = ["celsius", "fahrenheit"] as const;

/** The weather codes of the WMO table, from the first to the second number. */
const CONDITIONS: [from: number, to: number, text: string][] = [
  [0, 0, "Clear sky"],
  [1, 1, "Mainly clear"],
  [2, 2, "Partly cloudy"],
  [3, 3, "Overcast"],
  [45, 45, "Fog"],
  [48, 48, "Fog"],
  [51, 57, "Drizzle"],
  [61, 67, "Rain"],
  [71, 77, "Snow"],
  [80, 82, "Rain showers"],
  [85, 86, "Snow showers"],
  [95, Infinity, "Thunderstorm"],
];

function describeCode(code: number): string {
  // Codes in the gaps between the ranges, such as 4 or 50, give "Unsettled", while 96 is a
  // thunderstorm because the last range has no upper end.
  return CONDITIONS.find(([from, to]) => code >= from && code <= to)?.[2] ?? "Unsettled";
}

/**
 * A missing value and null both mean "not given". Text, NaN and infinite numbers are refused, so a
 * coordinate from the input is a finite number by the time it reaches an address.
 */
function coordinate(value: unknown, field: string): number | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value === "number" && Number.isFinite(value)) return value;
  throw new PluginError(`${field} must be a number`);
}

/**
 * The locator is passed in, so that this tool and location_current can share one and name the same
 * place.
 */
export function weatherPlugin(locate: Locate, addresses = outsideAddresses()): PluginDefinition {
  // Each request goes through here, so a failure is told as a PluginError that names the step, for
  // example "forecast".
  const ask = async (what: string, url: string) => {
    try {
      return await getJson(url);
    } catch (error) {
      throw new PluginError(`weather is unavailable (${what}): ${networkErrorText(error)}`);
    }
  };

  const geocode = async (place: string): Promise<Place> => {
    const path = `/v1/search?name=${encodeURIComponent(place)}&count=1`;
    const { results } = await ask("geocoding", new URL(path, addresses.geocodeUrl).href);
    // Anything but an array counts as no results, which leads to the refusal below. The cast
    // itself checks nothing.
    const [found] = (Array.isArray(results) ? results : []) as (Place & {
      name: string;
      country?: string;
    })[];
    if (!found) throw new PluginError(`no place found for "${place}"`);
    const { latitude, longitude, name, country } = found;
    return { latitude, longitude, place: country ? `${name}, ${country}` : name };
  };

  // Coordinates win over a name, and a name wins over the current location. With coordinates, the
  // name is only the label in the answer.
  const findSpot = async (input: Record<string, unknown>): Promise<Place> => {
    const latitude = coordinate(input.latitude, "latitude");
    const longitude = coordinate(input.longitude, "longitude");
    const location = textOf(input.location);
    const place = location?.trim() ? location : undefined;
    // Models fill in zeros for what they leave out.
    const isGiven = latitude !== undefined && longitude !== undefined && (latitude || longitude);
    // Only 0 and 0 together count as left out: 0 and 32 still is a place on the equator. If one
    // coordinate is missing, the other is ignored and the name or the current location decides.
    if (isGiven) return { latitude, longitude, place };
    return place === undefined ? locate() : geocode(place);
  };

  return definePlugin(
    {
      id: "weather",
      name: "Weather",
      version: "0.1.0",
      description: "Current conditions from Open-Meteo (no API key)",
    },
    [],
    [
      {
        name: "weather_current",
        description:
          "Get current weather + today's high/low. With no arguments it uses the user's current location (the same one `location_current` reports) — prefer that for the ambient Spotlight card. Optionally pass a location name (geocoded) or latitude+longitude to override.",
        properties: {
          location: textProp(
            'Optional place name, e.g. "San Francisco" (geocoded). Omit to use the current location.',
          ),
          latitude: numberProp("Latitude (with longitude, skips geocoding)"),
          longitude: numberProp("Longitude (with latitude)"),
          units: { enum: UNITS, description: "Temperature unit (default fahrenheit)" },
        },
        async run(input) {
          // Read before the place is looked up, so a wrong unit is refused without any request.
          const unit = choiceOf(input.units, UNITS, "units") ?? "fahrenheit";
          const { latitude, longitude, place } = await findSpot(input);
          const query = [
            `latitude=${encodeURIComponent(latitude)}`,
            `longitude=${encodeURIComponent(longitude)}`,
            "current=temperature_2m,apparent_temperature,weather_code",
            "daily=temperature_2m_max,temperature_2m_min",
            "timezone=auto",
            `temperature_unit=${unit}`,
          ].join("&");
          // The path begins with a slash and so replaces any path in the configured address; only
          // its scheme, host and port are kept.
          const url = new URL(`/v1/forecast?${query}`, addresses.forecastUrl).href;
          const { current, daily } = (await ask("forecast", url)) as Forecast;
          const temperature = current?.temperature_2m;
          const code = current?.weather_code;
          // Tested by type and not by truth, because 0 is both a valid temperature and the code
          // for a clear sky.
          if (typeof temperature !== "number" || typeof code !== "number") {
            throw new PluginError("weather is unavailable (forecast): incomplete response");
          }
          // Temperature and condition are always present, while feelsLike, high and low appear
          // only if the service sent numbers. The daily lists begin with today, hence their first
          // entry.
          return {
            location: place ?? `${latitude},${longitude}`,
            condition: describeCode(code),
            temperature: Math.round(temperature),
            ...rounded("feelsLike", current?.apparent_temperature),
            ...rounded("high", daily?.temperature_2m_max?.[0]),
            ...rounded("low", daily?.temperature_2m_min?.[0]),
            unit: unit === "fahrenheit" ? "°F" : "°C",
          };
        },
      },
    ],
  );
}

/**
 * Each field is optional because the response is only cast to this type; run has to check what it
 * uses.
 */
interface Forecast {
  current?: { temperature_2m?: number; apparent_temperature?: number; weather_code?: number };
  daily?: { temperature_2m_max?: number[]; temperature_2m_min?: number[] };
}

/**
 * Gives an object to spread: 21.6 for "high" becomes { high: 22 }, and a missing value becomes an
 * empty object, so the field is left out.
 */
function rounded(field: string, value: unknown): Record<string, number> {
  return typeof value === "number" ? { [field]: Math.round(value) } : {};
}
