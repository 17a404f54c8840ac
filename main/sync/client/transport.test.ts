/*
 * Runs `SyncTransport` against a real HTTP server on the loopback address, so that renewal of
 * tokens, refusals and the exact request lines are tested as they go over the wire. The server,
 * its log of requests and its table of answers are made anew before each test. A test fills
 * `answers`, may change `good`, calls the transport and then compares the result and `asked`.
 * Requests whose token is not `good` get 401, which is what makes the transport renew its tokens.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { KeyRotatedError } from "./net.ts";
import { SyncTransport } from "./transport.ts";

const tokens = (name: string) => ({
  accessToken: name,
  accessExpiresAt: "2025-01-01T00:00:00.000Z",
  refreshToken: `refresh ${name}`,
  refreshExpiresAt: "2025-02-01T00:00:00.000Z",
});

/** What the server was asked, and how it answers each path; an empty object by default. */
let asked: { line: string; body: string; bearer?: string }[];
/**
 * The keys are paths without their query. A status set here counts only if the token is accepted,
 * or on the renewal path. With a wrong token the status is 401, but the body is still this one.
 */
let answers: Record<string, { status?: number; body: unknown }>;
/** The access token that the server accepts. */
let good: string;
let server: Server;
let baseUrl: string;

beforeEach(async () => {
  asked = [];
  answers = {};
  good = "old";
  server = createServer((request, response) => {
    void (async () => {
      let body = "";
      for await (const piece of request) body += String(piece);
      // Without the header this stays undefined, which the first test expects of a renewal.
      const bearer = request.headers.authorization?.slice("Bearer ".length);
      asked.push({ line: `${request.method} ${request.url}`, body, bearer });
      const answer = answers[request.url!.split("?")[0]!] ?? { body: {} };
      // The renewal path takes requests without a valid access token. Otherwise an expired session
      // could never get a new one here.
      const isOpen = request.url === "/v1/auth/refresh";
      const status = isOpen || bearer === good ? (answer.status ?? 200) : 401;
      response.writeHead(status).end(JSON.stringify(answer.body));
    })();
  });
  // Port 0 lets the system choose a free port, so the address can be built only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
// Connections that are kept alive would hold the server open after `close`, so they are ended too.
afterEach(() => void server.close().closeAllConnections());

const lines = () => asked.map(({ line }) => line);

test("three requests with an old token share one renewal, saved before and after", async () => {
  const [beforeRefresh, onTokens] = [vi.fn(async () => {}), vi.fn()];
  const transport = new SyncTransport({ baseUrl, tokens: tokens("old"), beforeRefresh, onTokens });
  // From here on the token "old" gets 401. The three requests start together with it and have to
  // wait for the same renewal.
  good = "new";
  answers["/v1/auth/refresh"] = { body: tokens("new") };
  await Promise.all([transport.me(), transport.me(), transport.clearPushToken()]);

  const renewals = asked.filter(({ line }) => line === "POST /v1/auth/refresh");
  expect(renewals).toEqual([
    { line: expect.any(String), body: '{"refreshToken":"refresh old"}', bearer: undefined },
  ]);
  expect(beforeRefresh).toHaveBeenCalledOnce();
  expect(onTokens).toHaveBeenCalledExactlyOnceWith(tokens("new"));

  // The server now refuses "new" as well, and a renewal brings nothing but "new" again. So `me`
  // fails with 401 after one more renewal instead of trying forever: one from before and one now
  // make 2.
  good = "another";
  await expect(transport.me()).rejects.toMatchObject({ status: 401 });
  expect(lines().filter((line) => line.includes("refresh"))).toHaveLength(2);
});

test("another account server at the same address ends no session, and says what it is", async () => {
  const onEnded = vi.fn();
  // The server accepts "old", so "foreign" gets 401 and leads to a renewal, which is answered with
  // 421.
  const transport = new SyncTransport({ baseUrl, tokens: tokens("foreign"), onEnded });
  answers["/v1/auth/refresh"] = {
    status: 421,
    body: { error: { message: "This device is signed out." } },
  };
  await expect(transport.me()).rejects.toThrow("This device is signed out.");
  expect(onEnded).not.toHaveBeenCalled();
});

test("a network's own sign-in page is no answer, and ends no session", async () => {
  const onEnded = vi.fn();
  // The handler reads this variable at each request, and the loop below assigns to it. So one
  // server plays all three cases.
  let status = 200;
  const portal = createServer((_, response) => {
    response.writeHead(status, { "content-type": "text/html" }).end("<html>Welcome to our hotel");
  });
  await new Promise<void>((resolve) => portal.listen(0, "127.0.0.1", resolve));
  const { port } = portal.address() as AddressInfo;
  const transport = new SyncTransport({
    baseUrl: `http://127.0.0.1:${port}`,
    tokens: tokens("old"),
    onEnded,
  });
  // Even a 401 must not count as a refusal of the tokens when a web page comes with it, because
  // the session would be lost just by joining such a network.
  for (status of [200, 302, 401]) {
    const push = transport.pushChanges([new Uint8Array([97])]);
    await expect(push).rejects.toMatchObject({
      retryable: true,
      message: expect.stringContaining("Your Wi-Fi may want you to sign in to it first."),
    });
    await expect(transport.refresh()).rejects.toMatchObject({ retryable: true });
  }
  expect(onEnded).not.toHaveBeenCalled();
  // `afterEach` closes only the shared server, so this one is closed here.
  portal.close().closeAllConnections();
});

test("partitions are named in the query, the default one and one's own are not", async () => {
  const transport = new SyncTransport({ baseUrl, tokens: tokens("old") });
  const change = { seq: 3, deviceId: "d", data: "YQ==" };
  answers["/v1/sync/changes"] = { body: { changes: [change], latest: 3 } };
  answers["/v1/sync/transfers"] = { body: { id: "t", transfers: [] } };
  await transport.listChanges(0, false, 1);
  // A limit of 0 counts as none and is left out of the query. The space and the slash in the names
  // must arrive escaped.
  const page = await transport.listChanges(2, true, 0, "a b", { owner: "x/y" });
  await transport.pushChanges([new Uint8Array([97])]);
  await transport.createTransfer("_all");
  // "YQ==" is base64 for the single byte 97. The answer names no floor, so 0 is filled in.
  expect(page).toEqual({
    changes: [{ ...change, data: new Uint8Array([97]) }],
    latest: 3,
    floor: 0,
  });
  expect(lines()).toEqual([
    "GET /v1/sync/changes?since=0&limit=1",
    "GET /v1/sync/changes?since=2&exclude=self&workspace=a%20b&owner=x%2Fy",
    "POST /v1/sync/changes",
    "POST /v1/sync/transfers?workspace=_all",
  ]);
  expect(asked[2]!.body).toBe('{"changes":["YQ=="]}');
});

test("a push under an old shared key tells the new one; another conflict does not", async () => {
  const transport = new SyncTransport({ baseUrl, tokens: tokens("old") });
  // Each call replaces the answer for this path, so the second refusal takes the place of the
  // first.
  const refuse = (body: unknown) => (answers["/v1/sync/changes"] = { status: 409, body });
  refuse({ error: { type: "key_rotated" }, keyEpoch: 3 });
  await expect(transport.pushChanges([], "w", { keyEpoch: 2 })).rejects.toMatchObject({
    status: 409,
    keyEpoch: 3,
    message: "The workspace key has changed",
  });
  // This conflict has no type, so it must become a plain error, and not one that makes the caller
  // look for a new key.
  refuse({ error: {} });
  const other = await transport.pushChanges([]).catch((error: unknown) => error);
  expect(other).toMatchObject({ status: 409, message: "HTTP 409" });
  expect(other).not.toBeInstanceOf(KeyRotatedError);
});

/**
 * An undefined outcome means that the answer must be rejected.
 */
const deletions = [
  { name: "a yes", body: { deleted: true }, outcome: { deleted: true } },
  {
    name: "a date",
    body: { deleted: false, scheduledFor: "2025-03-01" },
    outcome: { deleted: false, scheduledFor: "2025-03-01" },
  },
  { name: "a no without a date", body: { deleted: false }, outcome: undefined },
];
for (const { name, body, outcome } of deletions) {
  test(`deleting the account, answered with ${name}`, async () => {
    answers["/v1/auth/account"] = { body };
    const deletion = new SyncTransport({ baseUrl, tokens: tokens("old") }).deleteAccount();
    if (outcome) expect(await deletion).toEqual(outcome);
    else await expect(deletion).rejects.toThrow("made no sense");
  });
}
