// Simulates the weather and location services on a local port. Each returns what the test has set.

import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { OutsideAddresses } from "../../main/plugins/outside-services.ts";

/**
 * One local server plays all the services, and the path alone decides which answer comes. Tests
 * change the entries of `answers` while it runs; each request looks its entry up anew, so a change
 * counts from the next request on.
 */
export interface ServiceAnswer {
  status?: number;
  body: unknown;
}

export async function startOutsideServices() {
  const answers: Record<string, ServiceAnswer> = {
    "/": { body: { latitude: 52.52, longitude: 13.4, city: "Berlin", region: "Berlin State" } },
    "/json/": { body: { latitude: 48.85, longitude: 2.35, country_name: "France" } },
    "/v1/search": {
      body: { results: [{ name: "Paris", country: "France", latitude: 48.85, longitude: 2.35 }] },
    },
    "/v1/forecast": {
      body: {
        current: { temperature_2m: 21.5, apparent_temperature: -2.5, weather_code: 61 },
        daily: { temperature_2m_max: [24.4], temperature_2m_min: [11.6] },
      },
    },
  };
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const url = request.url ?? "";
    requests.push(url);
    // The query is cut off for the lookup: `/v1/search?name=Paris` finds `/v1/search`. An unknown
    // path gets 404, an entry without a status 200.
    const { status = 200, body } = answers[url.split("?")[0]!] ?? { status: 404, body: {} };
    response.writeHead(status, { "content-type": "application/json" });
    // A string goes out as it is, so a test can also send a body that isn't valid JSON.
    response.end(typeof body === "string" ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const addresses: OutsideAddresses = {
    forecastUrl: url,
    geocodeUrl: url,
    ipLocationUrls: [url, url],
  };
  return {
    addresses,
    answers,
    /** The path and query of each request. */
    requests,
    close() {
      // Connections that are kept alive would delay the end of `close`.
      server.closeAllConnections();
      return new Promise<void>((resolve) => server.close(() => resolve()));
    },
  };
}
