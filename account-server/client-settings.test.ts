/*
 * Runs localClientSettings over typed addresses: those of this computer must give settings with
 * the bare origin, and another host must give none.
 */
import { expect, test } from "vitest";
import { localClientSettings } from "./client-settings.ts";

const cases = [
  { address: "http://127.0.0.1:39085/", server: "http://127.0.0.1:39085" },
  { address: "127.0.0.1:39085", server: "http://127.0.0.1:39085" },
  { address: "localhost:39085", server: "http://localhost:39085" },
  { address: "https://server.example.org", server: undefined },
];
for (const { address, server } of cases) {
  test(`${address} ${server ? "is where one signs in as well" : "brings its own sign-in"}`, () => {
    const settings = localClientSettings(address);
    expect(settings?.ASSISTANT_SERVER_URL).toBe(server);
    // `server && "1"` is undefined for the remote host, which matches the missing settings.
    expect(settings?.ASSISTANT_ASKS_ADDRESS).toBe(server && "1");
  });
}
