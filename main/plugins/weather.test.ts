/*
 * Runs the weather and location tools against local services whose answers each test can replace.
 * The services are started once for all tests and record the path of each request, so a test can
 * check what was asked as well as what came back. Answers and requests are therefore reset before
 * each test. Time comes from a clock set by hand, which lets the age of a known place be tested
 * without waiting.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { startOutsideServices } from "../../tests/stand-ins/outside-services.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { createLocator, locationPlugin } from "./location.ts";
import { outsideAddresses } from "./outside-services.ts";
import { weatherPlugin } from "./weather.ts";

const services = await startOutsideServices();
/**
 * Kept as a deep copy, and copied again before each test, so that changes to the answers cannot
 * reach the originals.
 */
const usual = structuredClone(services.answers);
beforeEach(() => {
  Object.assign(services.answers, structuredClone(usual));
  // Emptying the array in place keeps it the same one that the services hold.
  services.requests.length = 0;
});
afterAll(() => services.close());

/**
 * Both plugins get the same locator, so a place found by one tool is known to the other. Each call
 * of this function makes a new locator that knows no place yet.
 */
async function opened() {
  const clock = { now: 0 };
  const { addresses } = services;
  const locate = createLocator({ addresses, now: () => clock.now });
  const tools = await openTools([weatherPlugin(locate, addresses), locationPlugin(locate)]);
  return { ...tools, clock };
}

test("the weather where the user is asks for the place once", async () => {
  const { call } = await opened();
  expect(await call("location_current")).toEqual({
    place: "Berlin, Berlin State",
    latitude: 52.52,
    longitude: 13.4,
    source: "ip",
  });
  // Models fill in zeros for what they leave out.
  expect(await call("weather_current", { latitude: 0, longitude: 0 })).toEqual({
    location: "Berlin, Berlin State",
    condition: "Rain",
    temperature: 22,
    feelsLike: -2,
    high: 24,
    low: 12,
    unit: "°F",
  });
  // Two tool calls lead to a single request for the place, and the zeros do not appear as
  // coordinates in the forecast address.
  expect(services.requests).toEqual([
    "/",
    "/v1/forecast?latitude=52.52&longitude=13.4&current=temperature_2m,apparent_temperature,weather_code&daily=temperature_2m_max,temperature_2m_min&timezone=auto&temperature_unit=fahrenheit",
  ]);
});

test("a place is looked up unless its coordinates are given", async () => {
  const { call, refusal } = await opened();
  const paris = await call("weather_current", { location: "Paris & co", units: "celsius" });
  expect(paris).toMatchObject({ location: "Paris, France", unit: "°C" });
  // The ampersand is encoded; left as it is, it would end the name and start another parameter.
  expect(services.requests[0]).toBe("/v1/search?name=Paris%20%26%20co&count=1");

  services.requests.length = 0;
  const named = { location: "Home", latitude: 48.85, longitude: 2.35 };
  expect(await call("weather_current", named)).toMatchObject({ location: "Home" });
  // The one request is the forecast: with both coordinates given, "Home" is only a label and is
  // not looked up.
  expect(services.requests).toHaveLength(1);

  // A body without results means that nothing was found. The latitude alone does not count as
  // coordinates, so the name is still looked up.
  services.answers["/v1/search"] = { body: {} };
  expect(await refusal("weather_current", { location: "Nowhere", latitude: 1 })).toBe(
    'no place found for "Nowhere"',
  );
});

test("coordinates and units that are none never reach the service", async () => {
  const { refusal } = await opened();
  // Put into the address unchecked, this text would add a parameter of its own.
  const latitude = "1&timezone=x";
  expect(await refusal("weather_current", { latitude, longitude: 2 })).toBe(
    "latitude must be a number",
  );
  expect(await refusal("weather_current", { units: "kelvin" })).toBe(
    "units must be one of celsius|fahrenheit",
  );
  expect(services.requests).toEqual([]);
});

test("a forecast that fails or says too little is told as that", async () => {
  const { call, refusal } = await opened();
  const at = { latitude: 1, longitude: 2 };
  // Without daily values and a felt temperature, those fields are missing from the answer instead
  // of being empty. Code 96 falls into the open range from 95, and the coordinates serve as the
  // location.
  services.answers["/v1/forecast"] = { body: { current: { temperature_2m: 3, weather_code: 96 } } };
  expect(await call("weather_current", at)).toEqual({
    location: "1,2",
    condition: "Thunderstorm",
    temperature: 3,
    unit: "°F",
  });
  services.answers["/v1/forecast"] = { body: { current: {} } };
  expect(await refusal("weather_current", at)).toBe(
    "weather is unavailable (forecast): incomplete response",
  );
  services.answers["/v1/forecast"] = { status: 502, body: "" };
  expect(await refusal("weather_current", at)).toBe("weather is unavailable (forecast): HTTP 502");
});

test("the second service helps out, then an old fix, and then both reasons are told", async () => {
  const { call, clock } = await opened();
  // The first service refuses in its body, not by its HTTP status, and the second one answers with
  // France.
  services.answers["/"] = { body: { success: false } };
  expect(await call("location_current")).toMatchObject({ place: "France" });

  services.answers["/json/"] = { status: 503, body: "" };
  services.requests.length = 0;
  // After 29 minutes the known place is still used without a request.
  clock.now = 29 * 60_000;
  await call("location_current");
  expect(services.requests).toEqual([]);
  // After 61 minutes, and with refresh, both services are asked again. Both fail, so the old place
  // is given after all.
  clock.now = 61 * 60_000;
  expect(await call("location_current", { refresh: true })).toMatchObject({ place: "France" });
  expect(services.requests).toEqual(["/", "/json/"]);

  // A new locator has no old place to fall back on, so the reasons of both services are told.
  const fresh = await opened();
  expect(await fresh.refusal("location_current")).toBe(
    "couldn't determine your current location (127.0.0.1: unrecognized response; 127.0.0.1: HTTP 503)",
  );
});

test("the addresses are settings", () => {
  const env = { ASSISTANT_FORECAST_URL: "http://127.0.0.1:1", ASSISTANT_IP_LOCATION_URL: "" };
  const { forecastUrl, ipLocationUrls } = outsideAddresses(env);
  expect(forecastUrl).toBe("http://127.0.0.1:1");
  // The URL constructor throws on anything but a full address, so this line also checks that the
  // address can be parsed.
  expect(new URL(ipLocationUrls[0]).protocol).toBe("https:");
});
