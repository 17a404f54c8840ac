/*
 * Connects a real `McpHost` to a local tool server that requires a sign-in, with
 * `createRemoteOAuthProvider` between them. The provider's `openBrowser` records each address in
 * `opened` and lets the server act as the user, as `behaviour.user` tells it. Credentials live in
 * the `stored` map, which outlasts `restart`, so a test can tell what a new host manages with
 * saved tokens alone. Most checks come down to two questions: how the connection ended, and how
 * many pages were opened for it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { McpServerConfig } from "../../shared/connections.ts";
import { startOAuthToolServer } from "../../tests/stand-ins/oauth-tool-server.ts";
import type { CredentialStore } from "./credential-store.ts";
import { McpHost } from "./mcp-host.ts";
import { createRemoteOAuthProvider } from "./remote-oauth.ts";

let server: Awaited<ReturnType<typeof startOAuthToolServer>>;
let stored: Map<string, string>;
let credentials: CredentialStore;
let opened: string[];
let host: McpHost;
let config: McpServerConfig;
let timeoutMs: number;

beforeEach(async () => {
  server = await startOAuthToolServer();
  stored = new Map();
  credentials = {
    get: async (id) => stored.get(id),
    set: async (id, secret) => void stored.set(id, secret),
    delete: async (id) => void stored.delete(id),
  };
  timeoutMs = 10_000;
  // `restart` hands the current `credentials` to the new host, so they have to be set before it.
  restart();
  config = {
    id: "members",
    label: "Members",
    transport: { type: "http", url: `${server.url}/mcp`, headers: { "x-extra": "plan-7" } },
    auth: { kind: "oauth" },
  };
});

afterEach(async () => {
  await host.closeAll();
  await server[Symbol.asyncDispose]();
});

/**
 * Acts like a new start of the app: the host and the list of opened pages are new, while the
 * server and the stored credentials stay.
 */
function restart() {
  opened = [];
  host = new McpHost({
    credentials,
    // `timeoutMs` is read when a provider is created, so a test can change it between two connects
    // without a new host.
    oauthProvider: (config, credentials, interactive) =>
      createRemoteOAuthProvider(config, credentials, {
        interactive,
        timeoutMs,
        openBrowser(url) {
          opened.push(url);
          void server.browse(url);
        },
      }),
  });
}

const whoami = () => host.get("members")!.callTool("whoami", {});

test("signs in once in the browser, and later without it", async () => {
  await host.connect(config, { interactive: true });
  expect(opened).toHaveLength(1);
  // The server's answer contains its own token, which the assistant must not read.
  expect(await whoami()).toBe("A member with Bearer •••");

  restart();
  await host.connect(config);
  expect(await whoami()).toContain("A member");
  // The access token no longer works, so the next call has to renew it from the stored sign-in.
  // That no page opened and the server still knows one client shows that neither a new sign-in nor
  // a new registration was needed.
  server.expireAccess();
  expect(await whoami()).toContain("A member");
  expect(opened).toEqual([]);
  expect(server.clients.size).toBe(1);
});

test("a dead sign-in opens no page unasked; connecting again signs in anew", async () => {
  await expect(host.connect(config)).rejects.toThrow("wants you to sign in");
  // With nothing stored, `clientInformation` throws `SignInNeeded` before the library can register
  // a client.
  expect(server.clients.size).toBe(0);
  await host.connect(config, { interactive: true });

  server.revokeAll();
  restart();
  await expect(host.connect(config)).rejects.toThrow("wants you to sign in");
  expect(host.get("members")).toMatchObject({ status: "error" });
  expect(opened).toEqual([]);
  await host.connect(config, { interactive: true });
  expect(opened).toHaveLength(1);

  // If access is revoked during a connection, the connection ends too. A tool call must not open a
  // sign-in page at night.
  server.revokeAll();
  await expect(whoami()).rejects.toMatchObject({ permanent: true });
  expect(opened).toHaveLength(1);
  expect(host.get("members")).toMatchObject({ status: "error" });
  expect(host.tools()).toEqual([]);
});

test("a user who declines, or closes the page, can try again", async () => {
  server.behaviour.user = "declines";
  const connect = () => host.connect(config, { interactive: true });
  await expect(connect()).rejects.toThrow("Sign-in failed: access_denied");

  server.behaviour.user = "leaves";
  timeoutMs = 50;
  await expect(connect()).rejects.toThrow("Sign-in timed out");

  // The abandoned attempt now has a minute, so its timeout can't be what ends it. It must be the
  // second `connect` that cancels it.
  timeoutMs = 60_000;
  const left = connect();
  left.catch(() => {});
  // One page from the user who declined, one from the timeout and one from this attempt make
  // three.
  await vi.waitFor(() => expect(opened).toHaveLength(3), 60_000);
  server.behaviour.user = "agrees";
  await connect();
  await expect(left).rejects.toThrow("cancelled");
  expect(host.get("members")!.status).toBe("connected");
});

test("a redirect with a foreign state gets no further and ends nothing", async () => {
  server.behaviour.user = "leaves";
  const connecting = host.connect(config, { interactive: true });
  await vi.waitFor(() => expect(opened).toHaveLength(1), 60_000);
  const redirect = new URL(opened[0]!).searchParams.get("redirect_uri")!;
  // A wrong state with a code, a wrong state with an error, and no state at all. The listener
  // compares the state before it closes or reports anything, so it is still open for the real
  // answer.
  for (const query of ["code=stolen&state=guess", "error=x&state=guess", "code=stolen"]) {
    expect((await fetch(`${redirect}/?${query}`)).status).toBe(400);
  }
  expect((await fetch(`${redirect}/favicon.ico`)).status).toBe(204);
  server.behaviour.user = "agrees";
  await server.browse(opened[0]!);
  await connecting;
});

test("opens web pages only, whatever the server calls its sign-in page", async () => {
  // Plain `http:` is accepted for this computer alone, so `example.org` fails just as `file:` and
  // `ssh:` do. The errors may differ, which is why the empty `opened` is the check that counts.
  for (const page of ["file:///etc/passwd", "ssh://host/x", "http://example.org/sign-in"]) {
    server.behaviour.signInPage = page;
    await expect(host.connect(config, { interactive: true })).rejects.toThrow();
  }
  expect(opened).toEqual([]);
});

test("the connection's own headers go to its own server only", async () => {
  await using other = await startOAuthToolServer();
  server.behaviour.signInPage = undefined;
  const elsewhere = new McpHost({
    credentials: { ...credentials, get: async () => "key-of-mine" },
    // The request really reaches the first server, which records its headers, but the answer is
    // swapped for a redirect to the second one. Had the redirect been followed, `other.seen` would
    // hold a request.
    fetch: async (address, init) => {
      const response = await fetch(address, init);
      if (new URL(address).origin !== server.url) return response;
      return new Response(null, { status: 307, headers: { location: `${other.url}/mcp` } });
    },
  });
  const apiKey: McpServerConfig = { ...config, auth: { kind: "apiKey" } };
  await expect(elsewhere.connect(apiKey)).rejects.toThrow("not followed");
  expect(server.seen[0]).toMatchObject({ authorization: "Bearer key-of-mine", extra: "plan-7" });
  expect(other.seen).toEqual([]);
});
