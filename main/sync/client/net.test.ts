import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test } from "vitest";
import { causeCode, continuesLog, netFetch, networkError } from "./net.ts";

let server: Server | undefined;
afterEach(() => void server?.close().closeAllConnections());

async function serve(listener: RequestListener): Promise<string> {
  server = createServer(listener);
  await new Promise<void>((resolve) => server!.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const silences: Record<string, RequestListener> = {
  "that never answers": () => {},
  "whose answer stops half-way": (_, response) => void response.write('{"half'),
  "whose answer comes in drops": (_, response) => {
    const timer = setInterval(() => response.write(" "), 10);
    response.on("close", () => clearInterval(timer));
  },
};
for (const [name, listener] of Object.entries(silences)) {
  test(`a server ${name} times out`, async () => {
    const url = await serve(listener);
    await expect(netFetch(url, {}, 60)).rejects.toMatchObject({
      kind: "timeout",
      host: url.slice(7),
      message: `${url.slice(7)} did not answer within 0s — it may be blocked or unreachable from this network.`,
    });
  });
}

test("a long answer may take longer than the limit while it keeps coming", async () => {
  const url = await serve((_, response) => {
    let piece = 0;
    const timer = setInterval(() => {
      response.write("x");
      if (++piece === 8) response.end(() => clearInterval(timer));
    }, 100);
  });
  expect(await (await netFetch(url, {}, 600)).text()).toBe("xxxxxxxx");
});

test("an answer without an end is cut off", async () => {
  const url = await serve((_, response) => {
    const timer = setInterval(() => response.write("x".repeat(1000)), 1);
    response.on("close", () => clearInterval(timer));
  });
  await expect(netFetch(url, {}, 1000, 5000)).rejects.toThrow("the answer is too large");
});

const pages = [
  {
    name: "what follows",
    page: { changes: [{ seq: 6 }, { seq: 9 }], latest: 9 },
    continuesLog: true,
  },
  { name: "nothing new", page: { changes: [], latest: 5, floor: 2 }, continuesLog: true },
  { name: "the same again", page: { changes: [{ seq: 5 }], latest: 9 } },
  { name: "a shuffled log", page: { changes: [{ seq: 8 }, { seq: 7 }], latest: 9 } },
  { name: "more than there is", page: { changes: [{ seq: 99 }], latest: 9 } },
  { name: "a log pruned past its end", page: { changes: [], latest: 9, floor: 10 } },
  { name: "numbers beyond counting", page: { changes: [], latest: 1e300 } },
  { name: "no log", page: { latest: 9 } },
];
test.each(pages)("a page with $name", ({ page, continuesLog: expected = false }) => {
  expect(continuesLog(page, 5)).toBe(expected);
});

test("the message names what went wrong, never the client's wrapper text", () => {
  const refused = Object.assign(new Error("connect"), { code: "ECONNREFUSED" });
  const wrapped = new TypeError("fetch failed", { cause: new AggregateError([refused], "all") });
  expect(networkError("http://a.example:8/x", wrapped, null).message).toBe(
    "Cannot reach a.example:8: ECONNREFUSED",
  );
  expect(networkError("http://a.example", new TypeError("fetch failed"), null).message).toBe(
    "Cannot reach a.example",
  );
  expect(networkError("/v1/x", wrapped, null)).toMatchObject({
    host: null,
    message: "Missing or invalid server address (tried /v1/x) — set it in Settings",
  });
  let deep: Error = refused;
  for (let depth = 0; depth < 8; depth++) deep = new Error("fetch failed", { cause: deep });
  expect(causeCode(deep)).toBeUndefined();
});
